/*
 * Opens, reads, lists, writes and shares files through the handles of a small volume, and checks
 * which error each misuse leaves behind. The typed tests run once with Posix and once with Windows
 * paths, on a fixture that stacks a disk in memory, a driver on top of it and the root handle. An
 * error stays in the object whose method failed until TakeError() fetches and clears it, or a
 * later success of a directory drops it. Counters in the driver and the disk show how much work a
 * call caused, and a few switches make flushes or requests fail.
 */
#include <gtest/gtest.h>

#include "core/common/error_record.h"
#include "core/file/filesys/framework/file_reference.h"
#include "core/resizer/snapshot_emulation.h"
#include "tests/simulated/disk.h"
#include "tests/simulated/small_driver.h"
#include "tests/simulated/volume_access.h"

namespace {

using Simulated::MemoryDisk;
using Simulated::SmallDriver;
using Simulated::SmallTree;

// /boot/vmlinuz in two pieces, /boot/grub (empty) and /note
SmallTree Tree() {
  // The second value is the parent, counted from one, with 0 for the root. vmlinuz has 5 * 512 +
  // 100 = 2660 bytes: 2048 in sectors 8 to 11 and the other 612 in the run at 20, of which they
  // need two sectors.
  return {{{u"boot", 0, kDirectory},
           {u"vmlinuz", 1, kPlainFile, 5 * 512 + 100, {{8, 4}, {20, 4}}},
           {u"grub", 1, kDirectory},
           {u"note", 0, kPlainFile, 10, {{4, 4}}}}};
}

std::string Contents() {
  std::string bytes;
  // The sector's number is added because i * 31 alone repeats every 256 bytes, and then all
  // sectors would be equal.
  for (int i = 0; i < 64 * 512; ++i) bytes += char(i * 31 + i / 512);
  return bytes;
}

// What the tests expect where the styles differ.
struct Posix {
  using Style = FileSystemDriverPosix;
  static constexpr char16_t kRoot[] = u"/", kBoot[] = u"/boot/", kRootName[] = u"/";
  // These are places in the code, the second half of what Taken() returns. Each style raises these
  // errors at a place of its own.
  static constexpr uint32_t kMissingName = 333, kNoFile = 189, kNoLabel = 596;
};

struct Windows {
  using Style = FileSystemDriverWindows;
  // The path of the root ends with a separator, its name doesn't.
  static constexpr char16_t kRoot[] = u"C:\\", kBoot[] = u"C:\\boot\\", kRootName[] = u"C:";
  static constexpr uint32_t kMissingName = 322, kNoFile = 178, kNoLabel = 584;
};

template <class Names>
struct DirectoryHandles : testing::Test {
  using Driver = SmallDriver<typename Names::Style>;

  // The order matters: root and driver are destroyed before the disk they use.
  MemoryDisk disk{Contents()};
  boost::intrusive_ptr<Driver> driver{new Driver(&disk, 0, 64, Tree())};
  std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();

  // The error that an operation left behind, as code and line.
  std::pair<uint32_t, uint32_t> Taken(file_object& object) {
    const Common::Error error = object.TakeError();
    // The record is looked at only when there is an error; without one the result is {0, 0}.
    return {error.Code(), error.Code() ? error.Record()->location.line : 0};
  }
};
using Styles = testing::Types<Posix, Windows>;
TYPED_TEST_SUITE(DirectoryHandles, Styles);

TYPED_TEST(DirectoryHandles, ReadAFileAsTheLoaderDoes) {
  const char16_t* path = u"boot/vmlinuz";
  // Moves path forward to the last name, so the same pointer can be passed on to Open() of the
  // parent.
  const std::unique_ptr<rio_dir> boot(this->root->OpenParentDir(&path));
  ASSERT_TRUE(boot);
  EXPECT_EQ(std::u16string(path), u"vmlinuz");
  EXPECT_EQ(std::u16string(boot->GetPath()), TypeParam::kBoot);

  std::unique_ptr<ri_file> file(boot->Open(path, false));
  ASSERT_TRUE(file);
  EXPECT_EQ(file->GetSize(), 2660u);
  // Six sectors, aligned, so there is room for the whole file and 412 bytes more.
  alignas(512) char data[3072];
  uint32_t got = 0;
  this->disk.requests.clear();
  file->Read(data, sizeof(data), &got);
  const std::string bytes = Contents();
  EXPECT_EQ(std::string(data, got), bytes.substr(8 * 512, 2048) + bytes.substr(20 * 512, 612));
  EXPECT_EQ(this->disk.requests.size(), 2u) << "one for each piece";
  // This equals both runs in full, 4 + 4 sectors, though the file ends in the second sector of the
  // latter.
  EXPECT_EQ(this->disk.bytes_moved, 8 * 512u);

  EXPECT_EQ(file->SeekEnd(-10), 2650u);
  file->Read(data, sizeof(data), &got);
  // 2650 lies 602 bytes into the second piece, as the first one has 2048.
  EXPECT_EQ(std::string(data, got), bytes.substr(20 * 512 + 602, 10));
  // With a count pointer the end of the file is no error, just a count of 0. Without one, as in
  // the third read, missing bytes are an error.
  file->Read(data, sizeof(data), &got);
  EXPECT_EQ(got, 0u);
  EXPECT_FALSE(file->HasError());
  file->Read(data, 1);
  EXPECT_EQ(file->TakeError().Code(), 0x40002u);

  // The stream alone keeps the volume mounted.
  this->root.reset();
  this->driver.reset();
  // The error was taken above; a stream that still has one reads nothing.
  file->Rewind();
  file->Read(data, 1, &got);
  EXPECT_EQ(got, 1u);
}

TYPED_TEST(DirectoryHandles, ListADirectory) {
  const std::unique_ptr<rio_dir> boot(this->root->OpenDir(u"boot"));
  const std::unique_ptr<i_dir::iterator> entry(boot->GetIterator());
  EXPECT_EQ(std::u16string(entry->FileName()), u"vmlinuz");
  EXPECT_EQ(entry->ModificationTime(), -1);
  const std::unique_ptr<ri_file> file(boot->Open(entry.get(), false));
  EXPECT_TRUE(file);
  entry->Next();
  EXPECT_EQ(std::u16string(entry->FileName()), u"grub");
  EXPECT_EQ(entry->FileType(), kDirectory);

  const std::unique_ptr<rio_dir> grub(boot->OpenDir(entry.get()));
  const std::unique_ptr<i_dir::iterator> nothing(grub->GetIterator());
  // An empty directory gives a cursor that is spent from the start, while a missing one gives no
  // cursor at all.
  EXPECT_EQ(this->Taken(*nothing), std::make_pair(0x40002u, 355u));

  entry->Next();
  EXPECT_EQ(this->Taken(*entry), std::make_pair(0x40002u, 1493u));
  // Asking a spent cursor for its name gives null and leaves an error from another place than
  // Next() does.
  EXPECT_EQ(entry->FileName(), nullptr);
  EXPECT_EQ(this->Taken(*entry), std::make_pair(0x40002u, 1578u));
  EXPECT_TRUE(entry->IsHidden());
  // A spent cursor has no name to open.
  entry->TakeError();
  EXPECT_EQ(boot->OpenDir(entry.get()), nullptr);
  EXPECT_EQ(boot->TakeError().Code(), 0x40007u);
  // The cursor's own error is dropped before each attempt, so what boot reports comes from the
  // cursor being spent and not from something pending.
  entry->TakeError();
  EXPECT_EQ(boot->Open(entry.get(), false), nullptr);
  EXPECT_EQ(this->Taken(*boot), std::make_pair(0x40002u, 1472u));
}

TYPED_TEST(DirectoryHandles, ShowTheirOwnEntry) {
  const std::unique_ptr<i_dir::iterator> root(this->root->GetSelfIterator());
  EXPECT_EQ(std::u16string(root->FileName()), TypeParam::kRootName);
  EXPECT_EQ(root->InodeId(), 500u);
  EXPECT_EQ(root->FileType(), 131u);
  // The root's own entry is a directory, so it can't be opened as a file.
  EXPECT_EQ(this->root->Open(root.get(), false), nullptr);
  EXPECT_EQ(this->Taken(*this->root), std::make_pair(0x40007u, TypeParam::kNoFile));

  const std::unique_ptr<rio_dir> grub(this->root->OpenDir(u"boot/grub"));
  const std::unique_ptr<i_dir::iterator> entry(grub->GetSelfIterator());
  EXPECT_EQ(std::u16string(entry->FileName()), u"grub");
}

TYPED_TEST(DirectoryHandles, ReportWhatIsMissingOrWrong) {
  rio_dir& root = *this->root;
  const std::unique_ptr<rio_dir> missing(root.OpenDir(u"missing"));
  ASSERT_TRUE(missing) << "the first use tells";
  EXPECT_EQ(missing->GetIterator(), nullptr);
  EXPECT_EQ(missing->TakeError().Code(), 0x40011u);
  EXPECT_EQ(root.Open(u"boot/missing", false), nullptr);
  EXPECT_EQ(root.TakeError().Code(), 0x40011u);
  // note exists but isn't a directory, which is a different error from a missing name.
  EXPECT_EQ(root.Open(u"note/x", false), nullptr);
  EXPECT_EQ(root.TakeError().Code(), 0x40007u);
  EXPECT_EQ(root.Open(u"", false), nullptr);
  EXPECT_EQ(root.OpenDir(u""), nullptr);
  EXPECT_EQ(root.TakeError().Code(), 0x40007u);
  // GetIterator() takes the name of one entry: no path, no dot and nothing empty.
  for (const char16_t* name : {u".", u"a/b", u""}) {
    EXPECT_EQ(root.GetIterator(name), nullptr);
    EXPECT_EQ(this->Taken(root), std::make_pair(0x40007u, TypeParam::kMissingName));
  }

  // A pending error stops nothing and goes with the next success.
  root.Open(u"missing", false);
  EXPECT_TRUE(std::unique_ptr<ri_file>(root.Open(u"note", false)));
  EXPECT_FALSE(root.HasError());

  // Another volume's cursor means nothing here.
  MemoryDisk disk(Contents());
  // The same tree on a second driver: its note looks just like ours, so only the volume can tell
  // the cursors apart.
  const FileSystemDriverRef other = new typename TestFixture::Driver(&disk, 0, 64, Tree());
  const std::unique_ptr<rio_dir> other_root = other->OpenRootDirectory();
  const std::unique_ptr<i_dir::iterator> stranger(other_root->GetIterator(u"note"));
  EXPECT_EQ(root.Open(stranger.get(), false), nullptr);
  EXPECT_EQ(this->Taken(root), std::make_pair(0x40007u, TypeParam::kNoFile));
  EXPECT_EQ(root.GetRelation(other_root.get()), 2);
}

TYPED_TEST(DirectoryHandles, AnswerForTheVolume) {
  rio_dir& root = *this->root;
  EXPECT_EQ(std::u16string(root.GetPath()), TypeParam::kRoot);
  // Room for three characters and the end, so the label is cut to fit.
  char16_t label[4];
  root.GetVolumeLabel(label, 4);
  EXPECT_EQ(std::u16string(label), u"SMA");
  FileSystemTypeRequest type{{RequestCode("GFST")}, {}};
  root.IOCTL(&type);
  EXPECT_EQ(std::u16string(type.name), u"Small");
  uint64_t total = 0, free = 0, available = 0;
  root.GetDriveSize(&total, &free, &available);
  EXPECT_EQ(total, 64 * 512u);
  EXPECT_FALSE(root.HasError());

  const std::unique_ptr<rio_dir> boot(root.OpenDir(u"boot"));
  const std::unique_ptr<rio_dir> grub(boot->OpenDir(u"grub/."));
  // Needn't exist, as no handle is looked up before its first use. It begins with the letters of
  // boot but doesn't lie beneath it.
  const std::unique_ptr<rio_dir> similar(root.OpenDir(u"boots"));
  // From boot/grub this goes up to the root and down again to boot.
  const std::unique_ptr<rio_dir> again(grub->OpenDir(u"../../boot/"));
  // 1 means that the other one lies beneath, 0 that both are the same directory, and 2 anything
  // else: a parent, another volume or null.
  EXPECT_EQ(root.GetRelation(grub.get()), 1);
  EXPECT_EQ(boot->GetRelation(grub.get()), 1);
  EXPECT_EQ(boot->GetRelation(again.get()), 0);
  EXPECT_EQ(boot->GetRelation(similar.get()), 2);
  EXPECT_EQ(boot->GetRelation(&root), 2);
  EXPECT_EQ(boot->GetRelation(nullptr), 2);
  boot->GetVolumeLabel(label, 4);
  // Only the root has a label. The failure also empties the buffer, which still held the last one.
  EXPECT_EQ(label[0], 0);
  EXPECT_EQ(this->Taken(*boot), std::make_pair(0x4000Eu, TypeParam::kNoLabel));
}

TYPED_TEST(DirectoryHandles, RememberPathsAndDirectories) {
  const std::unique_ptr<rio_dir> grub(this->root->OpenDir(u"boot/grub"));
  delete grub->GetIterator();
  // One lookup for boot in the root and one for grub in boot. The second cursor needs neither
  // again, and the three directories opened are the root, boot and grub.
  EXPECT_EQ(this->driver->lookups, 2);
  delete grub->GetIterator();
  EXPECT_EQ(this->driver->lookups, 2);
  EXPECT_EQ(this->driver->directories_opened, 3);
}

TYPED_TEST(DirectoryHandles, ShareFilesByTheRules) {
  // How a stream is open already, and whether another one may join it. The first letter tells
  // reading from writing, the second sharing with writers from denying them.
  struct {
    std::string first;
    // For instance, a reader that denies writers can't join ws, since somebody writes already, and
    // ws can't join rd.
    std::string may_join;
  } const cases[] = {{"rs", "rs rd ws"}, {"rd", "rs rd"}, {"ws", "rs ws"}, {"wd", ""}};
  const auto open = [&](const std::string& mode) -> std::unique_ptr<rio_file> {
    const bool share = mode[1] == 's';
    if (mode[0] == 'w') {
      return std::unique_ptr<rio_file>(this->root->Open(updating{}, u"note", share));
    }
    // The cast only gives both ways of opening one type. A refused open is null before and after
    // it.
    return std::unique_ptr<rio_file>(dynamic_cast<rio_file*>(this->root->Open(u"note", share)));
  };
  for (const auto& [first, may_join] : cases) {
    // Stays open for the whole inner loop, while each second stream is closed at once and can't
    // disturb the next.
    const auto held = open(first);
    ASSERT_TRUE(held);
    for (const std::string second : {"rs", "rd", "ws", "wd"}) {
      EXPECT_EQ(bool(open(second)), may_join.find(second) != std::string::npos)
          << first << " " << second;
    }
  }
}

TYPED_TEST(DirectoryHandles, WriteThroughTheCache) {
  // Shares, or the reader below couldn't join it.
  std::unique_ptr<rio_file> file(this->root->Open(updating{}, u"note", true));
  file->Write("hello", 5);
  const std::unique_ptr<ri_file> reader(this->root->Open(u"note", true));
  char data[6] = {};
  reader->Read(data, 5);
  EXPECT_STREQ(data, "hello");
  uint32_t written = 0;
  // As long as the whole volume, so it can't fit beside the other files.
  const std::string too_long(64 * 512, 'x');
  file->Write(too_long.data(), uint32_t(too_long.size()), &written);
  // Nothing of it is written, not even the part that would have fitted.
  EXPECT_EQ(written, 0u);
  EXPECT_FALSE(file->HasError()) << "the count tells of a full disk";
  file->Write(too_long.data(), uint32_t(too_long.size()));
  // The error of the write before is still pending, so this byte is turned down too; otherwise it
  // would land where the lost data belongs.
  file->Write("x", 1, &written);
  EXPECT_EQ(written, 0u) << "not behind a gap";
  EXPECT_EQ(file->TakeError().Code(), 0x40004u);

  file.reset();
  EXPECT_EQ(this->driver->file_flushes, 1) << "with the last writer";
  this->driver->Flush();
  // note starts in sector 4.
  EXPECT_EQ(this->disk.bytes.substr(4 * 512, 5), "hello");
}

TYPED_TEST(DirectoryHandles, FlushAllAndTellOfEachFailureOnce) {
  const auto flush = [&] { return Simulated::Flush(*this->root); };
  std::unique_ptr<rio_file> file(this->root->Open(updating{}, u"note", true));
  file->Write("a", 1);
  this->driver->refuse_file_flush = true;
  EXPECT_EQ(flush(), 0x40003u);
  EXPECT_EQ(this->disk.bytes[4 * 512], 'a') << "one file must not keep the rest off the disk";
  // The disk is flushed too, and last, after the data has reached it.
  EXPECT_EQ(this->disk.requests.back().operation, Fdisk::kFlush);

  file.reset();  // fails with nobody to tell
  this->driver->refuse_file_flush = false;
  // The flush works by now. The error is the one from closing the file, which the driver kept for
  // the next caller who asks.
  EXPECT_EQ(flush(), 0x40003u);
  EXPECT_EQ(flush(), 0u);
}

// The driver's object alone has what the disk didn't take.
TYPED_TEST(DirectoryHandles, KeepAFileUntilItIsSaved) {
  const auto write = [&] {
    this->driver->refuse_file_flush = true;
    // Opened without sharing, which works the second time only because no stream is left from the
    // first.
    const std::unique_ptr<rio_file> file(this->root->Open(updating{}, u"note", false));
    file->Write("a", 1);
  };
  write();
  write();  // nobody has it open
  EXPECT_EQ(this->driver->files_opened, 1) << "it's still the same object";
  // With this set, the file can't be removed as long as its flush is refused. Once the flush is
  // allowed again, it goes.
  this->driver->keeps_open_files = true;
  this->root->Remove(u"note");
  EXPECT_EQ(this->root->TakeError().Code(), Common::kDeleteFailed.code);
  this->driver->refuse_file_flush = false;
  this->root->Remove(u"note");
  EXPECT_EQ(this->root->TakeError().Code(), 0u);

  // The unmount gives up.
  std::unique_ptr<rio_file>(this->root->Create(u"note", false))->Write("b", 1);
  // Leaves unsaved data behind once more, with the flush still refused. The test passes if
  // dropping root and driver comes to an end all the same.
  write();
  this->root.reset();
  this->driver.reset();
}

// As on a volume that Linux wrote: the way leads through the directory that was spelled.
TYPED_TEST(DirectoryHandles, FindNamesAsTheyWereSpelled) {
  SmallTree tree = Tree();
  tree.entries.push_back({u"Boot", 0, kDirectory});
  // 5 is Boot, which was just added behind the four entries of Tree().
  tree.entries.push_back({u"other", 5, kDirectory});
  const FileSystemDriverRef driver = new typename TestFixture::Driver(&this->disk, 0, 64, tree);
  const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  // The names differ only in case, and the exact spelling decides in the Windows style too.
  for (const auto& [path, name] : {std::pair{u"boot", u"vmlinuz"}, {u"Boot", u"other"}}) {
    const std::unique_ptr<rio_dir> directory(root->OpenDir(path));
    const std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
    EXPECT_EQ(std::u16string(entry->FileName()), name);
  }
}

TYPED_TEST(DirectoryHandles, KeepAStreamsErrorUntilItIsTaken) {
  const std::unique_ptr<ri_file> file(this->root->Open(u"boot/vmlinuz", false));
  alignas(512) char data[8 * 512];
  uint32_t got = 0;
  this->disk.Fail(2);  // the second piece
  file->Read(data, sizeof(data), &got);
  // The first piece was read before the failure, so its 2048 bytes count and the position stands
  // behind them.
  EXPECT_EQ(got, 2048u);
  EXPECT_EQ(file->SeekCur(0), 2048u);
  // Nothing is read while the error is pending, though the disk would answer again. The size can
  // still be asked for.
  file->Read(data, 1, &got);
  EXPECT_EQ(got, 0u);
  EXPECT_EQ(file->GetSize(), 2660u);
  EXPECT_EQ(file->TakeError().Code(), 0x40001u);
  file->Read(data, 1, &got);
  EXPECT_EQ(got, 1u);
}

// A disk that reads ahead is told of each piece of a file once, before it's read.
TEST(ReadAhead, OrdersOneRunAfterTheOther) {
  struct Prefetching : resizer::SnapshotEmulation {
    using SnapshotEmulation::SnapshotEmulation;
    std::vector<std::pair<uint64_t, uint64_t>> orders;
    // Claims to have taken all that was ordered, so none of it has to be ordered again.
    uint64_t Prefetch(uint64_t first_block, uint64_t count) override {
      orders.emplace_back(first_block, count);
      return count;
    }
  };
  MemoryDisk memory(Contents());
  Prefetching disk(memory);
  // With a hole between two pieces.
  const SmallTree tree{{{u"file", 0, kPlainFile, 13 * 512 + 4, {{8, 4}, {kHole, 8}, {20, 4}}}}};
  // The file needs 14 sectors: 4 from the first piece, 8 of the hole and 2 of the last piece, for
  // its remaining 516 bytes.
  const FileSystemDriverRef driver = new SmallDriver<FileSystemDriverPosix>(&disk, 0, 64, tree);
  const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  const std::unique_ptr<ri_file> file(root->Open(u"file", false));
  ReadAheadRequest request{{RequestCode("ADVS")}, 0, file->GetSize(), 1};
  file->IOCTL(&request);
  // Filled with x, so that a hole which isn't written as zeros shows.
  std::string data(file->GetSize(), 'x');
  // 180 divides the size of 6660 into 37 whole reads, but not a sector, so reads cross the borders
  // of sectors and pieces.
  for (size_t i = 0; i < data.size(); i += 180) file->Read(&data[i], 180);
  EXPECT_FALSE(file->HasError());
  EXPECT_EQ(data, Contents().substr(8 * 512, 4 * 512) + std::string(8 * 512, 0) +
                      Contents().substr(20 * 512, 516));
  // The hole is never ordered, and the last order covers only the 2 sectors that the file uses,
  // not all 4 of the run.
  EXPECT_EQ(disk.orders, (std::vector<std::pair<uint64_t, uint64_t>>{{8, 4}, {20, 2}}));
}

// Looking for the file's place can fail, and then the stream would.
TEST(ReadAhead, AsksNothingForADiskThatDoesNotDoIt) {
  MemoryDisk disk(Contents());
  const boost::intrusive_ptr driver(new SmallDriver<FileSystemDriverPosix>(&disk, 0, 64, Tree()));
  const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  const std::unique_ptr<ri_file> file(root->Open(u"boot/vmlinuz", false));
  ReadAheadRequest request{{RequestCode("ADVS")}, 0, file->GetSize(), 1};
  file->IOCTL(&request);
  // The request alone must not make the driver look for the file's sectors.
  EXPECT_EQ(driver->location_lookups, 0);
}

TEST(WindowsHandles, KnowOnlyTheirOwnVolume) {
  MemoryDisk disk(Contents());
  const FileSystemDriverRef driver = new SmallDriver<FileSystemDriverWindows>(&disk, 0, 64, Tree());
  // Windows allows no < in a name, so there isn't even a handle.
  EXPECT_EQ(driver->OpenDirectory(u"a<b"), nullptr);
  for (const char16_t* path : {u"D:\\boot", u"\\\\server\\share\\x", u"\\\\?\\UNC"}) {
    // These are well-formed but lie elsewhere: the handle exists, and each use of it fails anew.
    const std::unique_ptr<rio_dir> elsewhere = driver->OpenDirectory(path);
    EXPECT_EQ(elsewhere->GetIterator(), nullptr);
    EXPECT_EQ(elsewhere->TakeError().Code(), 0x40007u);
    EXPECT_EQ(elsewhere->GetSelfIterator(), nullptr);
    EXPECT_EQ(elsewhere->TakeError().Code(), 0x40007u);
  }
}

}  // namespace
