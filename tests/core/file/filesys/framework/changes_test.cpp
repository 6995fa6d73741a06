// What callers change through the handles of a volume, in both path styles.
#include <gtest/gtest.h>

#include "core/file/directory_tree.h"
#include "core/file/filesys/framework/backup.h"
#include "core/file/filesys/framework/directory_handle.h"
#include "tests/simulated/disk.h"
#include "tests/simulated/small_driver.h"

namespace {

using Simulated::MemoryDisk;
using Simulated::SmallDriver;
using Simulated::SmallTree;

// The errors that the backup targets below make up themselves carry this as their place.
constexpr Common::SourceFile kHere{"tests/changes_test"};

// /boot/grub (empty), /boot/kernel, /old and /new
SmallTree Tree() {
  // The second value is the parent: 0 is the root and n the n-th entry counted from one, so grub
  // and kernel lie in boot. The pairs are first sector and length: kernel's 2000 bytes lie in
  // sectors 8 to 11, old starts at 12 and new at 16. No run goes beyond sector 19.
  return {{{u"boot", 0, kDirectory},
           {u"grub", 1, kDirectory},
           {u"kernel", 1, kPlainFile, 2000, {{8, 4}}},
           {u"old", 0, kPlainFile, 3, {{12, 4}}},
           {u"new", 0, kPlainFile, 3, {{16, 4}}}}};
}

std::string Contents() {
  std::string bytes(256 * 512, 0);
  // i * 7 alone repeats every 256 bytes and would make the sectors alike. Adding the sector's
  // number tells them apart, so a read from the wrong one shows.
  for (size_t i = 8 * 512; i < 12 * 512; ++i) bytes[i] = char(i * 7 + i / 512);
  bytes.replace(12 * 512, 3, "old");
  bytes.replace(16 * 512, 3, "new");
  return bytes;
}

// Members are destroyed in reverse order: root, then the driver, then the disk it works on.
template <class Style>
struct VolumeChanges : testing::Test {
  MemoryDisk disk{Contents()};
  boost::intrusive_ptr<SmallDriver<Style>> driver{new SmallDriver<Style>(&disk, 0, 256, Tree())};
  std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();

  // Taking the error clears it, so a second call gives 0.
  uint32_t Code() { return root->TakeError().Code(); }
  // Or the error's code.
  std::string Read(const char16_t* path) {
    // Opened without sharing, so a writer that is still open turns the result into an error code.
    const std::unique_ptr<ri_file> file(root->Open(path, false));
    if (!file) return std::to_string(Code());
    std::string data(file->GetSize(), 0);
    file->Read(data.data(), uint32_t(data.size()));
    return file->HasError() ? std::to_string(file->TakeError().Code()) : data;
  }
  std::string List() {
    std::string names;
    const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
    // The cursor reports the end of the directory as an error, which ends the loop. Each name is
    // followed by a space, the last one too.
    for (; !entry->HasError(); entry->Next()) {
      std::string name;
      Common::Utf16ToUtf8(name, entry->FileName());
      names += name + " ";
    }
    return names;
  }
};
using Styles = testing::Types<FileSystemDriverPosix, FileSystemDriverWindows>;
TYPED_TEST_SUITE(VolumeChanges, Styles);

const std::string kMissing = std::to_string(Common::kFileNotFound.code);

// All of it must be there before, but others needn't be saved.
TYPED_TEST(VolumeChanges, AFileTakesAnothersPlace) {
  // Overwrites the first byte of a file and hands back the writer, so the caller decides when it
  // is closed and thereby saved.
  const auto write = [&](const char16_t* path) {
    std::unique_ptr<rio_file> file(this->root->Open(updating{}, path, true));
    file->Write("N", 1);
    return file;
  };
  // Stays open with its byte unsaved during both renames.
  const auto other = write(u"boot/kernel");
  auto file = write(u"new");
  // What was written to new can't be saved, so the rename has to stop while both names are still
  // there.
  this->driver->refuse_file_flush = true;
  this->root->Rename(u"new", u"old");
  EXPECT_EQ(this->Code(), Common::kWriteFailed.code);
  EXPECT_EQ(this->List(), "boot old new ");
  this->driver->refuse_file_flush = false;
  file.reset();
  // Closing its only writer has saved new. Refusing the flush again shows that this rename doesn't
  // touch kernel: one that saved all files would fail here.
  this->driver->refuse_file_flush = true;
  this->root->Rename(u"new", u"old");
  EXPECT_EQ(this->Code(), 0u);
  this->driver->refuse_file_flush = false;
  EXPECT_EQ(this->Read(u"old"), "New");
  EXPECT_EQ(this->List(), "boot old ");
}

TYPED_TEST(VolumeChanges, AFailedRenameLosesNothing) {
  // The driver turns down the replacement itself. Both files must keep their names and contents,
  // not just the one that was to move.
  this->driver->refuses_replacing = true;
  this->root->Rename(u"new", u"old");
  EXPECT_EQ(this->Code(), Common::kWriteFailed.code);
  EXPECT_EQ(this->List(), "boot old new ");
  EXPECT_EQ(this->Read(u"old") + this->Read(u"new"), "oldnew");
}

TYPED_TEST(VolumeChanges, DirectoriesStayATree) {
  rio_dir& root = *this->root;
  // This would put boot beneath itself, cut off from the root.
  root.Rename(u"boot", u"boot/grub/boot");
  EXPECT_EQ(this->Code(), Common::kRenameFailed.code);
  root.Rename(u"old", u"boot");
  EXPECT_EQ(this->Code(), Common::kDeleteFailed.code) << "a file never replaces a directory";
  root.RemoveDir(u"boot");
  EXPECT_EQ(this->Code(), Common::kDeleteFailed.code) << "it has entries";

  // What was known of a moved or removed directory is forgotten.
  EXPECT_EQ(this->Read(u"boot/kernel").size(), 2000u);
  // The read just before made the volume look up boot/kernel. If that lookup outlived the rename,
  // the old path would still open.
  root.Rename(u"boot", u"other");
  EXPECT_EQ(this->Read(u"boot/kernel"), kMissing);
  // An error code is far shorter than 2000 characters, so the size alone tells success.
  EXPECT_EQ(this->Read(u"other/kernel").size(), 2000u);
  {
    const std::unique_ptr<rio_dir> other(root.OpenDir(u"other"));
    const std::unique_ptr<i_dir::iterator> entry(other->GetIterator());
    // grub is the first entry, so the fresh cursor stands on it. The block ends before the next
    // RemoveDir() in order to give this handle back.
    const std::unique_ptr<rio_dir> grub(other->OpenDir(entry.get()));
    root.RemoveDir(u"other/grub");
    EXPECT_EQ(this->Code(), Common::kDeleteFailed.code) << "somebody holds it";
  }
  root.RemoveDir(u"other/grub");
  EXPECT_EQ(this->Code(), 0u);
  EXPECT_EQ(this->Read(u"other/grub/x"), kMissing);
}

TYPED_TEST(VolumeChanges, ATreeComesAndGoes) {
  // A handle may name a path that isn't there yet; a and b are then created through it.
  const std::unique_ptr<rio_dir> deep(this->root->OpenDir(u"boot/grub/a/b"));
  EXPECT_EQ(CreateDirectoryWithParents(deep.get()).Code(), 0u);
  const std::unique_ptr<rio_dir> boot(this->root->OpenDir(u"boot"));
  EXPECT_EQ(RemoveDirectoryTree(boot.get(), false).Code(), 0u);
  EXPECT_EQ(this->List(), "old new ");
}

// The streams of a backup as the caller keeps them.
struct Streams {
  struct Stream {
    uint32_t kind;
    std::string data;
  };
  // In the order in which the backup opened them.
  std::vector<Stream> streams;

  struct Piece : BackupBuffer {
    // One byte more than asked for, with data one byte into it: the backup can't rely on the
    // alignment of data and has to choose start. As data points into memory, a Piece must stay
    // where it was made.
    explicit Piece(uint32_t size) : memory(size + 1, 0) {
      data = reinterpret_cast<uint8_t*>(memory.data()) + 1;
    }
    std::string memory;
  };
  struct Output : BackupStream {
    Output(std::string& to, bool refuses) : to(to), refuses(refuses) {}
    std::unique_ptr<BackupBuffer> NewBuffer(uint32_t size) override {
      return std::make_unique<Piece>(size);
    }
    void Write(std::unique_ptr<BackupBuffer> piece) override {
      EXPECT_EQ(reinterpret_cast<uintptr_t>(piece->data + piece->start) % 512, 0u);
      to.append(reinterpret_cast<char*>(piece->data + piece->start), piece->size);
      // The bytes are kept before the error is set, so a full target still has the piece it
      // complained about.
      if (refuses) lastError = Common::Error(kHere.At(), Common::kDiskFull);
    }
    std::string& to;
    bool refuses;
  };
  struct Target : BackupTarget {
    explicit Target(Streams& to) : to(to) {}
    std::unique_ptr<BackupStream> OpenStream(uint32_t kind) override {
      if (kind == refused_kind) {
        lastError = Common::Error(kHere.At(), Common::kAccessDenied);
        return nullptr;
      }
      // The Output refers to a string inside the vector. The next push_back may move it, so a
      // stream has to be finished before another one is opened.
      to.streams.push_back({kind, ""});
      return std::make_unique<Output>(to.streams.back().data, kind == full_kind);
    }
    Streams& to;
    // 0 turns this off, as the backups here use kinds 1 and 2.
    uint32_t refused_kind = 0;
    uint32_t full_kind = 0;
  };
  struct Input : i_file {
    explicit Input(const std::string& data) : left(data) {}
    // At the end it gives 0 bytes and no error. With 8 bytes left and a count of 5, the calls give
    // 5, 3 and 0.
    void Read(void* to, uint32_t count, uint32_t* got) override {
      *got = uint32_t(left.copy(static_cast<char*>(to), count));
      left.remove_prefix(*got);
    }
    std::string_view left;
  };
  struct Source : RestoreSource {
    explicit Source(const Streams& from) : from(from) {}
    std::unique_ptr<i_file> NextStream(uint32_t* kind) override {
      // Null without an error means that all streams were handed out.
      if (next == from.streams.size()) return nullptr;
      *kind = from.streams[next].kind;
      // The Input only views the data, so the Streams must outlive it.
      return std::make_unique<Input>(from.streams[next++].data);
    }
    const Streams& from;
    size_t next = 0;
  };
};

struct CancelAfter : TransferProgress {
  explicit CancelAfter(uint64_t bytes) : limit(bytes) {}
  // The value is taken as the total so far, so it replaces moved and isn't added to it.
  void Report(uint64_t bytes) override { moved = bytes; }
  bool IsCanceled() override { return moved >= limit; }
  uint64_t limit;
  uint64_t moved = 0;
};

template <class Style>
struct Backups : VolumeChanges<Style> {
  // The entry of the root, or the root itself.
  uint32_t Save(const char16_t* name, Streams::Target& target,
                TransferProgress* progress = nullptr) {
    BackupRequest request{{RequestCode("BKUP")}, &target, progress, 0, nullptr};
    std::unique_ptr<rio_dir> parent;
    std::unique_ptr<file_identifier> identifier;
    if (const std::unique_ptr<i_dir::iterator> entry{this->root->GetIterator(name)}) {
      // Owned out here because the request uses it after the cursor is gone. Without an
      // identifier, entry stays null and means the directory itself.
      identifier.reset(entry->GetIdentifier());
    }
    request.entry = identifier.get();
    this->root->IOCTL(&request);
    return this->Code();
  }
  uint32_t Restore(const char16_t* name, const Streams& from,
                   TransferProgress* progress = nullptr) {
    // A Source can be used up once, so each restore gets its own.
    Streams::Source source(from);
    RestoreRequest request{{RequestCode("RSTR")}, &source, progress, 0, name};
    this->root->IOCTL(&request);
    return this->Code();
  }
};
TYPED_TEST_SUITE(Backups, Styles);

TYPED_TEST(Backups, BringAnEqualEntryBack) {
  Streams streams;
  Streams::Target target(streams);
  const std::unique_ptr<rio_dir> boot(this->root->OpenDir(u"boot"));
  const std::unique_ptr<rio_dir> kernel(boot->OpenDir(u"kernel"));  // a path may name a file
  BackupRequest request{{RequestCode("BKUP")}, &target, nullptr, 0, nullptr};
  kernel->IOCTL(&request);
  EXPECT_FALSE(kernel->HasError());
  ASSERT_EQ(streams.streams.size(), 2u);
  // The data ends with the file at 2000 bytes, not with its four sectors at 2048.
  EXPECT_EQ(streams.streams[1].data, Contents().substr(8 * 512, 2000));

  // "old" was shorter once, and longer: nothing of it is left.
  std::unique_ptr<rio_file> old(this->root->Create(u"old", false));
  // old goes from 3 bytes to 5000 and then to the 2000 of kernel, so a leftover of the longer
  // contents would show in the comparison.
  old->Write(Contents().data(), 5000);
  EXPECT_EQ(this->Restore(u"old", streams), Common::kOpenFailed.code) << "somebody writes it";
  old.reset();
  EXPECT_EQ(this->Restore(u"old", streams), 0u);
  EXPECT_EQ(this->Read(u"old"), streams.streams[1].data);

  // A directory may exist already, and keeps what it has.
  Streams directory;
  Streams::Target directory_target(directory);
  EXPECT_EQ(this->Save(u"boot", directory_target), 0u);
  EXPECT_EQ(this->Restore(u"boot", directory), 0u);
  EXPECT_EQ(this->Restore(u"copy", directory), 0u);
  EXPECT_EQ(this->Read(u"boot/kernel").size(), 2000u);
  // boot kept its place in the list, while old was created again and now follows new.
  EXPECT_EQ(this->List(), "boot new old copy ");
}

TYPED_TEST(Backups, EndWithTheErrorThatStoppedThem) {
  Streams sound;
  // A good backup of old, for the restores below that have to fail for other reasons.
  Streams::Target sound_target(sound);
  ASSERT_EQ(this->Save(u"old", sound_target), 0u);

  Streams streams;
  Streams::Target target(streams);
  target.refused_kind = 2;
  EXPECT_EQ(this->Save(u"old", target), Common::kAccessDenied.code);
  target.refused_kind = 0;
  target.full_kind = 1;
  // The refused backup can have left its first stream here, which would spoil the count below.
  streams.streams.clear();
  this->driver->FreeLater(0, 100);
  // This error comes from the target, not from the volume. A second try would open kind 1 again
  // and leave two streams.
  EXPECT_EQ(this->Save(u"old", target), Common::kDiskFull.code);
  EXPECT_EQ(streams.streams.size(), 1u) << "nobody wants the same streams again";
  target.full_kind = 0;
  CancelAfter cancel(8);
  EXPECT_EQ(this->Save(u"old", target, &cancel), Common::kCanceled.code);
  // The next request to the disk fails. new hasn't been read in this test yet, so its data has to
  // come from there.
  this->disk.Fail(1);
  EXPECT_EQ(this->Save(u"new", target), Common::kReadFailed.code);

  EXPECT_EQ(this->Restore(u"x", {}), Common::kFileCorrupted.code) << "no stream";
  EXPECT_EQ(this->Restore(u"x", {{{1, "abc"}}}), Common::kFileCorrupted.code);
  EXPECT_EQ(this->Restore(u"a/b", sound), Common::kFileNotFound.code);
  // The length is given because the bytes start with a zero, where a plain literal would end.
  EXPECT_EQ(this->Restore(u"new", {{{1, std::string("\0\x40\0\0", 4)}}}),
            Common::kDecipherFailed.code);
  // A fresh one, since cancel is past its limit already and would stop this restore at its start.
  CancelAfter cancel_restore(8);
  EXPECT_EQ(this->Restore(u"new", sound, &cancel_restore), Common::kCanceled.code);
  Streams cut = sound;
  cut.streams.pop_back();
  EXPECT_EQ(this->Restore(u"new", cut), Common::kFileCorrupted.code) << "the driver misses data";
  // A restored file is saved before it takes the place of new, so a refused flush leaves new as it
  // was.
  this->driver->refuse_file_flush = true;
  EXPECT_EQ(this->Restore(u"new", sound), Common::kWriteFailed.code);
  this->driver->refuse_file_flush = false;
  // There was no half before, and the list below shows that neither attempt leaves one behind.
  EXPECT_EQ(this->Restore(u"half", cut), Common::kFileCorrupted.code);
  EXPECT_EQ(this->Restore(u"half", {{{1, std::string("\x10\0\0\0", 4)}}}),
            Common::kFileCorrupted.code);
  EXPECT_EQ(this->Read(u"new"), "new");
  EXPECT_EQ(this->List(), "boot old new ") << "all is as it was";

  // Nothing is held afterwards.
  this->root->Remove(u"old");
  EXPECT_EQ(this->Code(), 0u);
  // Failed restores were aimed at x. Opening it without sharing would fail if one of them still
  // held it.
  EXPECT_TRUE(std::unique_ptr<rio_file>(this->root->Create(u"x", false)));
  this->root.reset();
  EXPECT_EQ(this->driver->References(), 1u);
}

// A disk that can't be written refuses each operation before anything changes, in memory too.
TYPED_TEST(VolumeChanges, AskTheDiskFirst) {
  rio_dir& root = *this->root;
  // What the changes need is opened while the disk can still be written, so that each failure
  // below comes from the change itself.
  const std::unique_ptr<rio_file> file(root.Open(updating{}, u"new", true));
  const std::unique_ptr<i_dir::iterator> entry(root.GetIterator(u"old"));
  NoCacheDirectoryRequest past_the_cache{{RequestCode("NCDR")}, nullptr};
  root.IOCTL(&past_the_cache);
  // Eight zero bytes describe a complete file without data, so nothing but the disk can stop this
  // restore.
  const Streams file_streams{{{1, std::string(8, 0)}}};
  // Takes the request by value, as IOCTL() wants an address and a temporary has none to take.
  const auto send = [](auto& to, auto request) { to.IOCTL(&request); };
  std::vector<std::pair<const char*, std::function<void()>>> changes{
      {"Create", [&] { root.Create(u"x", false); }},
      {"OpenNoCache", [&] { past_the_cache.directory->OpenNoCache(u"x", 0, false); }},
      {"Remove", [&] { root.Remove(u"old"); }},
      {"RemoveEntry", [&] { root.RemoveEntry(entry.get()); }},
      {"CreateDir", [&] { root.CreateDir(u"x"); }},
      {"RemoveDir", [&] { root.RemoveDir(u"boot/grub"); }},
      {"Rename", [&] { root.Rename(u"old", u"x"); }},
      {"CreateHardLink", [&] { root.CreateHardLink(u"x", u"old"); }},
      {"CreateSymLink", [&] { root.CreateSymLink(u"x", u"old"); }},
      {"security",
       [&] {
         send(root, SetSecurityRequest{{RequestCode("SRSQ")}, u"old", "", 0});
       }},
      {"restore",
       [&] {
         Streams::Source source(file_streams);
         send(root, RestoreRequest{{RequestCode("RSTR")}, &source, nullptr, 0, u"x"});
       }},
      {"Write",
       [&] {
         uint32_t done;
         // Even with a count to report through, the refusal has to arrive as an error.
         file->Write("x", 1, &done);
       }},
      {"Truncate", [&] { file->Truncate(0); }},
      {"time",
       [&] {
         send(*file, SetTimesRequest{{RequestCode("SFTM")}, 0, 0, 0});
       }},
  };
  if (std::is_same_v<TypeParam, FileSystemDriverWindows>) {
    changes.push_back({"short name", [&] {
                         send(root, SetShortNameRequest{{RequestCode("SSFN")}, u"old", u"x"});
                       }});
  }
  this->disk.write_protected = true;
  for (const auto& [name, change] : changes) {
    change();
    // Changes made through file leave their error there, the others in root. Taking it leaves
    // nothing over for the next change.
    const Common::Error error = file->HasError() ? file->TakeError() : root.TakeError();
    EXPECT_EQ(error.Code(), Common::kReadOnly.code) << name;
    EXPECT_EQ(error.Inner().Code(), 0x10D008u) << name << " didn't ask the disk";
    EXPECT_EQ(this->List(), "boot old new ") << name;
  }
}

// The object alone keeps the file open and the volume mounted.
TEST(RestoreTargets, HoldWhatTheyNeed) {
  MemoryDisk disk(Contents());
  boost::intrusive_ptr driver(new SmallDriver<FileSystemDriverWindows>(&disk, 0, 256, Tree()));
  std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  OpenRestoreRequest request{{RequestCode("OREO")}, u"old", false, 0, nullptr};
  root->IOCTL(&request);
  ASSERT_TRUE(request.object);
  EXPECT_EQ(root->Open(u"old", false), nullptr) << "it isn't shared";
  root->TakeError();
  // From here on, the object is all that keeps the driver.
  root.reset();
  driver.reset();
  const uint32_t attributes[] = {0, 4};
  request.object->Write(1, attributes, sizeof(attributes));
  // With these attributes the file isn't complete before stream 2 has brought its data. The failed
  // End() spoils nothing: the object still takes the data and can be ended afterwards.
  EXPECT_THROW(request.object->End(), Common::Error);
  request.object->Write(2, "data", 4);
  request.object->End();
  // Lets the volume go, so that what was still in memory is on the disk when its bytes are
  // compared.
  request.object.reset();
  // Sector 20 is the first one behind the runs of Tree(): the data went beside the old file and
  // not over it.
  EXPECT_EQ(disk.bytes.substr(20 * 512, 4), "data");
}

TEST(RestoreTargets, StayWithoutEndWhenAllWentWell) {
  MemoryDisk disk(Contents());
  boost::intrusive_ptr driver(new SmallDriver<FileSystemDriverWindows>(&disk, 0, 256, Tree()));
  const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  for (const bool directory : {false, true}) {
    for (const bool fails : {false, true}) {
      const char16_t* const name = directory ? u"directory" : u"file";
      OpenRestoreRequest request{{RequestCode("OREO")}, name, directory, 0, nullptr};
      root->IOCTL(&request);
      const uint32_t attributes[] = {0, 0};
      request.object->Write(1, attributes, sizeof(attributes));
      if (fails) {
        // Kind 3 is refused here, and this failure alone decides what becomes of the entry.
        EXPECT_THROW(request.object->Write(3, "data", 4), Common::Error);
      }
      request.object.reset();
      // The entry is missing exactly when a write failed, though End() was called in neither case.
      EXPECT_EQ(!std::unique_ptr<i_dir::iterator>(root->GetIterator(name)), fails) << directory;
      root->TakeError();
      // The round with the failure comes next under the same name and would find this entry.
      if (!fails) directory ? root->RemoveDir(name) : root->Remove(name);
    }
  }
}

}  // namespace
