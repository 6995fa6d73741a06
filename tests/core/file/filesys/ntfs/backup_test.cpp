/*
 * Restores files from backup streams, saves them again and compares the bytes, with the streams
 * put together by hand from small helpers. The fixture mounts a fresh NTFS volume, feeds streams
 * to the driver in pieces of a chosen size and collects what it gives back. Check then lets go of
 * the driver and has external tools judge the volume, so it comes last in a test. Further tests
 * feed damaged, unsupported and oversized input, copy a whole volume with a script, and compare an
 * encrypted file with its expected raw form.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "core/file/filesys/framework/backup.h"
#include "core/file/filesys/ntfs/driver.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

namespace {

using namespace std::string_literals;

// One stream without any outer header: Restore hands the kind to the driver beside the bytes. The
// comparison lets tests match whole lists of streams at once.
struct Stream {
  uint32_t kind;
  std::string bytes;

  friend bool operator==(const Stream&, const Stream&) = default;
};

// Takes the lowest `size` bytes, at most 8, as a little-endian machine stores them: Number(0x100,
// 4) gives 00 01 00 00.
std::string Number(uint64_t value, size_t size) {
  return {reinterpret_cast<const char*>(&value), size};
}

std::string Text(const std::u16string& text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

// The header takes 20 bytes: 4 for the id, 4 for the attributes, 8 for the size and 4 for the
// length of the name in bytes. The size is passed apart from the data, so that a test can promise
// 6 bytes and deliver 5.
std::string Record(uint32_t id, uint32_t attributes, uint64_t size, const std::u16string& name = {},
                   const std::string& data = {}) {
  return Number(id, 4) + Number(attributes, 4) + Number(size, 8) + Number(2 * name.size(), 4) +
         Text(name) + data;
}

std::string Record(uint32_t id, const std::string& data, const std::u16string& name = {}) {
  return Record(id, 0, data.size(), name, data);
}

// The size includes the 8 bytes of the offset, so three bytes of data make a size of 11.
std::string SparseBlock(uint64_t offset, const std::string& data, const std::u16string& name = {}) {
  return Record(9, 8, 8 + data.size(), name, Number(offset, 8) + data);
}

// The owner and the group are the administrators, who may do everything, and that is said often.
// ntfssecaudit fails now and then unless the last descriptor is the longest.
const std::string kAdministrators = "\1\2\0\0\0\0\0\5\x20\0\0\0\x20\2\0\0"s;
// The offsets in the 20-byte header follow from the 16 bytes of each identifier: owner at 0x14,
// group at 0x24, access list at 0x34. The list's size 0xF8 is its own 8 bytes and 10 entries of
// 24, which makes 300 bytes in all. Whoever changes the number of entries must change the size and
// the count, too.
const std::string kDescriptor = [] {
  std::string bytes = "\1\0\4\x80\x14\0\0\0\x24\0\0\0\0\0\0\0\x34\0\0\0"s + kAdministrators +
                      kAdministrators + "\2\0\xF8\0\x0A\0\0\0"s;
  for (int i = 0; i < 10; ++i) bytes += "\0\0\x18\0\xFF\1\x1F\0"s + kAdministrators;
  return bytes;
}();
const std::string kSecurity = Record(3, 2, kDescriptor.size(), {}, kDescriptor);

// The second number leaves out itself and the tag before it. For the symbolic link to ..\dir it is
// 24: 12 bytes of fields, with the flags, and 12 of text. A junction has no flags, so its fields
// take 8.
std::string Link(uint32_t tag, const std::u16string& target) {
  const std::string flags = tag == 0xA000000C ? Number(1, 4) : "";  // a relative one
  const std::string names = Number(0, 2) + Number(2 * target.size(), 2) + Number(0, 4) + flags;
  return Number(tag, 4) + Number(names.size() + 2 * target.size(), 4) + names + Text(target);
}

class NtfsBackup : public testing::Test {
 protected:
  void Mount(const std::string& commands) {
    volume_ = std::make_unique<NtfsVolume>(commands);
    const uint64_t size = volume_->disk.GetLastBlock() + 1;
    // The driver works on the disk inside volume_. That member is declared first, so it is
    // destroyed after the driver.
    driver_ = new ntfs::NTFSDriver(&volume_->disk, 0, size, 0, nullptr, nullptr, 0);
  }
  FileSystemDriver::DirectoryObject& Root() { return *driver_->OpenCachedDirectory(0); }

  // Gives the streams to the driver in pieces of this size. Returns the error.
  uint32_t Restore(const std::u16string& name, const std::vector<Stream>& streams,
                   size_t piece_size = 262'144, uint32_t options = 0) {
    // Errors arrive in two ways: Run returns those from opening the target, while Write and End
    // throw theirs. Both end up as a code, and 0 means that all went well.
    try {
      std::unique_ptr<file_restore_object> target;
      // Whether to make a directory must be known before anything is written, so it is read from
      // the attributes, which have to be the first stream. Without them the target is a file.
      const bool is_directory = streams[0].kind == 1 && streams[0].bytes[0] & 0x10;
      const Common::Error error = driver_->Run([&] {
        target = VolumeTree::OpenRestoreTarget(*driver_, Root(), name, is_directory, options);
      });
      if (error.Code()) return error.Code();
      for (const auto& [kind, bytes] : streams) {
        // An empty stream leads to no call of Write at all.
        for (size_t place = 0; place < bytes.size(); place += piece_size) {
          const std::string piece = bytes.substr(place, piece_size);
          target->Write(kind, piece.data(), uint32_t(piece.size()));
        }
      }
      target->End();
      return 0;
    } catch (const Common::Error& error) {
      return error.Code();
    }
  }

  std::vector<Stream> Save(const std::u16string& name, uint32_t options = 0) {
    std::vector<Stream> streams;
    const Common::Error error = driver_->Run([&] {
      const auto entry = Root().GetIterator(name);
      std::unique_ptr<FileSystemDriver::BackupObject> backup;
      // A file is opened for its backup, a link is saved through its entry in the parent, since
      // there is nothing to open behind it, and a directory is looked up by its path.
      if (entry->FileType() == kPlainFile) {
        backup = Root().Open(name)->Backup(options);
      } else if (entry->FileType() < kDirectory) {
        backup = Root().Backup(entry.get(), options);
      } else {
        backup = driver_->LookupDirectory(u"/" + name)->Backup(nullptr, options);
      }
      // A kind of 0 marks the end.
      while (const uint32_t kind = backup->kind) {
        const auto buffer = FileSystemBufferHolder::NewBuffer(backup->size, backup->alignment);
        const uint32_t size = backup->Read(buffer->data, 0);
        // Pieces of the same kind that follow each other are joined, so the result doesn't depend
        // on where the driver cuts them.
        if (streams.empty() || streams.back().kind != kind) streams.push_back({kind, ""});
        streams.back().bytes.append(reinterpret_cast<char*>(buffer->data), size);
      }
    });
    // Unlike Restore, this throws, so a test that expects a failure has to catch it.
    if (error.Code()) throw error;
    return streams;
  }

  void Check(const std::string& commands = "") {
    // The driver goes first, so that whatever it still writes on closing is in the bytes that the
    // tools get.
    driver_.reset();
    RunNtfsTools("cat >v.img; check; " + commands, volume_->disk.bytes);
  }

  std::unique_ptr<NtfsVolume> volume_;
  FileSystemDriverRef driver_;
};

// Save must return exactly this, so the records stand in the order in which the driver gives them,
// not in one that a test may choose freely. The second time is negative, to see that its sign
// survives.
const std::vector<Stream> kFile = {
    {1, Number(0x21, 4)},
    {5, Number(1'000'000'000'123, 8) + Number(uint64_t(-5'000'000'000), 8)},
    {2, kSecurity + Record(1, std::string(5000, 'd')) + Record(4, "", u":empty:$DATA") +
            Record(4, "text", u":x:$DATA")},
};

TEST_F(NtfsBackup, HasEachByteWhereverItIsCut) {
  Mount("make 4M");
  // Restored before each round, with longer contents and the named streams the other way round.
  // Anything left over from it would show in the comparison.
  const std::vector<Stream> longer = {
      {2, Record(4, std::string(9000, 'l'), u":x:$DATA") + Record(4, "old", u":empty:$DATA")}};
  // Pieces of one byte cut through each field of each header, while the largest holds any of these
  // streams whole.
  for (const size_t piece_size : {1, 7, 4096, 262'144}) {
    EXPECT_EQ(Restore(u"file", longer), 0u);
    EXPECT_EQ(Restore(u"file", kFile, piece_size), 0u);
    EXPECT_EQ(Save(u"file"), kFile) << piece_size;
    EXPECT_EQ(Root().GetIterator(u"file")->Size(), 5000u);
  }
  std::vector<Stream> without_data = kFile;
  without_data[2].bytes = Record(4, "", u":empty:$DATA") + Record(4, "text", u":x:$DATA");
  // Option 1 leaves out the security and 4 the data, so the named streams alone remain in the
  // third stream.
  EXPECT_EQ(Save(u"file", 1 | 4), without_data) << "and without security";

  // With option 2 the restored file doesn't take its times from the stream.
  EXPECT_EQ(Restore(u"own times", kFile, 9, 2), 0u);
  EXPECT_NE(Save(u"own times")[1], kFile[1]);
  Check();
}

// As other systems save them: what the driver has no use for, holes, and data without a frame.
TEST_F(NtfsBackup, TakesStreamsFromElsewhere) {
  Mount("make 4M");
  const std::string unknown = Record(7, std::string(64, 'i')) + Record(99, "unknown", u"name");
  // The main record announces no data itself; the blocks behind it bring them with their offsets.
  // The empty block at 20,000 just sets the size, as the one at 2 does for the named stream.
  const std::vector<Stream> sparse = {
      {1, Number(0, 4)},
      {2, unknown + Record(1, 8, 0) + SparseBlock(3, "abc") + SparseBlock(9000, "def") +
              SparseBlock(20'000, "") + Record(4, 8, 0, u":y:$DATA") +
              SparseBlock(2, "", u":y:$DATA")},
      {7, "extended attributes"}};
  std::string data(20'000, '\0');
  data.replace(3, 3, "abc").replace(9000, 3, "def");
  for (const size_t piece_size : {1, 262'144}) {
    EXPECT_EQ(Restore(u"sparse", sparse, piece_size), 0u);
    // The holes come back as plain zeros in ordinary records, and the unknown records are gone.
    EXPECT_EQ(Save(u"sparse", 1).back().bytes, Record(1, data) + Record(4, "\0\0"s, u":y:$DATA"));
    EXPECT_EQ(Root().GetIterator(u"sparse")->Size(), 20'000u);
  }

  // The bytes of kind 4 have no record around them, but are saved as an ordinary data record.
  EXPECT_EQ(Restore(u"plain", {{4, std::string(3000, 'p')}}, 1000), 0u);
  EXPECT_EQ(Save(u"plain", 1).back().bytes, Record(1, std::string(3000, 'p')));
  EXPECT_EQ(Root().GetIterator(u"plain")->Size(), 3000u);
  Check();
}

TEST_F(NtfsBackup, RestoresLinks) {
  Mount("make 4M; mkdir -p tree/made-elsewhere; fill");
  const std::string junction = Link(0xA0000003, u"\\??\\C:\\dir");
  const std::string symlink = Link(0xA000000C, u"..\\dir");
  const auto type = [&](const char16_t* name) { return Root().GetIterator(name)->FileType(); };
  EXPECT_EQ(Restore(u"file", {{1, Number(0x400, 4)}, {2, Record(8, symlink)}}), 0u);
  EXPECT_EQ(type(u"file"), uint32_t(kSymbolicLink));
  // A link that is a file also brings an empty data record, which a link that is a directory
  // doesn't.
  EXPECT_EQ(Save(u"file", 1).back().bytes, Record(8, symlink) + Record(1, ""));

  // The volume lists each link once, also after a change of its kind.
  for (const std::string& link : {junction, symlink, junction}) {
    // The attributes 0x12 include 0x10, so this is restored as a directory over the one that the
    // tools made.
    EXPECT_EQ(Restore(u"made-elsewhere", {{1, Number(0x12, 4)}, {2, Record(8, link)}}), 0u);
    EXPECT_EQ(type(u"made-elsewhere"), link == junction ? kMountPoint : kDirectoryLink);
    EXPECT_EQ(Save(u"made-elsewhere", 1).back().bytes, Record(8, link));
  }
  EXPECT_EQ(Root().GetIterator(u"made-elsewhere")->SymbolicLinkTarget(), u"C:\\dir"s);
  // Two entries are expected, one for each name, although the second name was restored three
  // times.
  Check("[ $(ntfsinfo -f -v -F '$Extend/$Reparse' v.img | grep -c 'Key reparse tag') = 2 ]");
}

TEST_F(NtfsBackup, RefusesWhatIsDamaged) {
  Mount("make 4M");
  struct Row {
    const char* what;
    Stream stream;
    uint32_t error = Common::kFileCorrupted.code;
  };
  // Rows without a code of their own expect the one for corrupted files. The header is cut after
  // 19 of its 20 bytes, and the name after 10 of its 16. "Half a letter" gives a name 3 bytes
  // long, which can't be UTF-16.
  const Row kRows[] = {
      {"encrypted", {3, "any"}, Common::kDecipherFailed.code},
      {"cut off in a header", {2, kSecurity + kSecurity.substr(0, 19)}},
      {"cut off in a name", {2, Record(4, "", u":x:$DATA").substr(0, 30)}},
      {"cut off in the data", {2, Record(1, 0, 6, {}, "short")}},
      {"cut off times", {5, "short"}},
      {"a name without a type", {2, Record(4, "", u":x")}},
      {"a name without a start", {2, Record(4, "", u"x:$DATA")}},
      {"a name of another type", {2, Record(4, "", u":x:$INDEX")}},
      {"a name with a colon", {2, Record(4, "", u":a:b:$DATA")}},
      {"a name that no file has room for",
       {2, Record(4, "", u":" + std::u16string(256, 'x') + u":$DATA")}},
      {"half a letter", {2, Number(1, 4) + std::string(12, '\0') + Number(3, 4) + "abc"}},
      {"an endless name", {2, Number(1, 4) + std::string(12, '\0') + Number(0xFFFFFFFE, 4)}},
      {"an endless descriptor", {2, Record(3, 2, 0x40000 - 19)}},
      {"a descriptor that is none", {2, Record(3, std::string(50, 'x'))}},
      {"an endless link", {2, Record(8, 0, 16385)}},
      {"a link without a tag", {2, Record(8, "1234567")}},
      {"a place behind everything", {2, SparseBlock(~0ull, "x")}, Common::kDiskFull.code},
  };
  for (const Row& row : kRows) EXPECT_EQ(Restore(u"file", {row.stream}), row.error) << row.what;
  // The same data record that suits a file is an error in a directory.
  EXPECT_EQ(Restore(u"dir", {{1, Number(0x10, 4)}, {2, Record(1, "data")}}),
            Common::kFileCorrupted.code);
  Check();
}

// They have no contents, or contents in a form that nothing here reads.
TEST_F(NtfsBackup, RefusesWhatWouldComeBackEmpty) {
  Mount("make 4M");
  // The first number is the size of the whole, 4 + 4 + 12 = 20, and the type follows it.
  const auto posix = [](uint32_t type) {
    return Stream{6, Number(20, 4) + Number(type, 4) + std::string(12, '\0')};
  };
  // The length of the name counts the zero behind it: "com.apple.decmpfs" gives 18, and with a
  // value of 4 bytes the whole takes 2 + 8 + 18 + 4 = 32.
  const auto attribute = [](const std::string& name, const std::string& value) {
    return Number(name.size() + 1, 2) + Number(value.size(), 8) + name + '\0' + value;
  };
  const std::string compressed = attribute("com.apple.decmpfs", "fpmc");
  // The value of user.x looks just like the attribute that is refused. It must pass, as it is a
  // value and not an entry of the list.
  const std::string others = attribute("", "") + attribute("user.x", compressed);
  const std::pair<Stream, uint32_t> kRows[] = {
      {posix(kPlainFile), 0},
      {posix(kSymbolicLink), Common::kNotSupported.code},
      {posix(kFifo), Common::kNotSupported.code},
      {{7, others + others}, 0},
      {{7, others + compressed}, Common::kNotSupported.code},
  };
  for (const size_t piece_size : {1, 13, 262'144}) {
    for (const auto& [stream, error] : kRows) {
      EXPECT_EQ(Restore(u"file", {{1, Number(0, 4)}, stream}, piece_size), error);
    }
    EXPECT_EQ(Restore(u"dir", {{1, Number(0x10, 4)}, posix(kDirectory)}, piece_size), 0u);
  }
}

TEST_F(NtfsBackup, TellsWhenTheVolumeIsFull) {
  Mount("make 3M");
  // Less than the 3 MiB of the volume, but too much beside the file system's own structures.
  const std::string data(3'000'000, 'x');
  for (const Stream& stream :
       {Stream{4, data}, Stream{2, Record(1, data)}, Stream{2, Record(4, data, u":x:$DATA")},
        Stream{2, Record(1, 8, 0) + SparseBlock(3'000'000, "")}}) {
    // The last of the four has no data, only a size, and still doesn't fit.
    EXPECT_EQ(Restore(u"file", {stream}), Common::kDiskFull.code);
  }
  // After the failures the same name must still take a file that fits.
  EXPECT_EQ(Restore(u"file", kFile), 0u);
  EXPECT_EQ(Save(u"file"), kFile);
  Check();
}

TEST_F(NtfsBackup, SurvivesDamagedStreams) {
  Mount("make 4M");
  std::vector<Stream> streams = kFile;
  // A link and a sparse stream are added so that the damage reaches their records as well.
  streams[2].bytes += Record(8, Link(0xA0000003, u"\\??\\C:\\dir")) + Record(4, 8, 0, u":y:$DATA") +
                      SparseBlock(500, "abc", u":y:$DATA");
  // The fixed seed repeats the same damage in each run.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::vector<Stream> damaged = streams;
    for (int changes = 1 + random() % 4; changes; --changes) {
      std::string& bytes = damaged[random() % damaged.size()].bytes;
      // Most of the data in the middle don't matter.
      const size_t place = random() % std::min<size_t>(bytes.size(), 200);
      // Hits one of the first or last 200 bytes, or any byte of a shorter stream. Bytes are
      // replaced and not removed, so the sizes stay the same.
      bytes[random() % 2 ? place : bytes.size() - 1 - place] = char(random());
    }
    // The result doesn't matter, as some damage is harmless. With 20 names for 300 rounds, each is
    // restored 15 times over what earlier rounds left.
    Restore(std::u16string(1, u'a' + round % 20), damaged, 1 + random() % 9000);
  }
  Check();
}

// Fills volume a with holes, packed files, named streams, a junction and unusual attributes, then
// copies it entry by entry to b with the driver's own tool. Both must be unmounted while that tool
// works on the images. Restoring an entry that is cut short has to fail. In the end the system's
// driver mounts both to compare contents, times, security and attributes, and b becomes v.img, the
// name under which the check expects it.
constexpr char kCopyAll[] = R"(
    for image in a b; do make 24M -c 4096; mv v.img $image.img; mkdir $image; done
    mount_both() {
      ntfs-3g -o $1,compression,streams_interface=windows a.img a 2>log || { echo skip; exit; }
      ntfs-3g -o $1,streams_interface=windows b.img b
    }
    unmount() { fusermount -u a; fusermount -u b; }
    trap 'unmount 2>log || true' EXIT

    mount_both rw
    mkdir a/dir a/packed a/junction
    seq 90000 >a/plain; echo small >a/small; : >a/empty
    truncate -s 300001 a/all-hole
    head -c 128K /dev/urandom | dd of=a/first-hole bs=64K seek=8 status=none
    head -c 64K /dev/urandom | tee a/middle-hole | dd of=a/middle-hole bs=64K seek=9 status=none
    cp --sparse=always a/middle-hole a/last-hole; truncate -s 1000001 a/last-hole
    setfattr -h -n system.ntfs_attrib_be -v 0x00000800 a/packed
    { seq 50000; head -c 200000 /dev/zero; seq 9; } >a/packed/file
    echo 1 >a/dir:name; seq 30000 >a/plain:Long; echo 2 >a/plain:another
    setfattr -h -n system.ntfs_object_id -v 0x000102030405060708090a0b0c0d0e0f a/small
    setfattr -h -n system.ntfs_attrib_be -v 0x00002127 a/small
    setfattr -h -n system.ntfs_attrib_be -v 0x00000002 a/dir
    acl=0x010004801400000024000000000000003000000001020000000000052000000020020000
    acl=${acl}0101000000000005120000000200f8000c000000
    acl=$acl$(printf '00001400ff011f00010100000000000512000000%.0s' $(seq 12))
    setfattr -h -n system.ntfs_acl -v $acl a/dir
    setfattr -h -n system.ntfs_acl -v $acl a/small
    touch -d '1965-03-04 5:06:07.089' a/empty
    link_folder a/junction
    unmount

    volume list a.img | cut -d' ' -f4- | while IFS= read -r path; do
      volume save a.img "$path" >entry
      volume restore b.img "$path" <entry
    done
    volume save a.img small >entry
    for left in 0 13 38 $(($(stat -c %s entry) - 1)); do  # cut off behind whole streams, too
      head -c $left entry | volume restore b.img small 2>log && fail
    done
    volume list a.img >listed; volume list b.img | diff listed - >&2

    mount_both ro
    diff -r -x junction a b >&2
    describe() (
      cd $1
      for file in . * packed/* dir:name plain:Long plain:another; do
        echo "$file"
        [ -d "$file" ] || [ -L "$file" ] || md5sum <"$file"
      done
      for file in *; do
        times=$(getfattr -h -e hex -n system.ntfs_times_be "$file" | sed -n 's/.*=0x//p')
        for place in 1-16 17-32; do  # when it was made and changed, to the millisecond
          echo $((0x$(echo $times | cut -c$place) / 10000))
        done
      done
      getfattr -h -e hex -n system.ntfs_acl *
      getfattr -h -e hex -n system.ntfs_reparse_data junction
      getfattr -h -e hex -n system.ntfs_attrib_be small dir | grep -o '=0x\|....$'
    )
    describe a >listed; describe b | diff listed - >&2
    unmount
    mv b.img v.img; check)";

TEST(NtfsBackups, MakeEqualCopies) {
  // The script prints its own word for skipping when mounting fails, so that a machine without
  // this ability doesn't count as a failure.
  if (RunNtfsTools(kCopyAll) == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
}

// 10,000 bytes, behind which the last block is filled up, and the keys of nobody.
constexpr char kEncrypt[] = R"(
    make 4M
    mkdir mnt
    ntfs-3g -o efs_raw v.img mnt 2>log || { echo skip; exit; }
    { seq 3000 | head -c 10240; printf '\360\0'; } >mnt/secret
    zeros() { printf '00%.0s' $(seq $1); }
    setfattr -n system.ntfs_efsinfo -v 0x50$(zeros 63)48$(zeros 15) mnt/secret
    fusermount -u mnt)";

TEST_F(NtfsBackup, SavesEncryptedFilesAsTheyAreStored) {
  // This first run only finds out whether mounting works; the next line builds the volume that is
  // used.
  if (RunNtfsTools(kEncrypt) == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  Mount(kEncrypt);
  const std::string stored = RunNtfsTools("seq 3000 | head -c 10240");
  // The same 0x50 bytes that the script sets: 0x50, 63 zeros, 0x48 and 15 zeros.
  std::string keys(0x50, '\0');
  keys[0] = 0x50;
  keys[0x40] = 0x48;
  const std::string name = Text(u"::$DATA");
  // The length counts this header of 512 bytes and the 10,240 stored behind it. The true size is
  // 10,000, as the two bytes that the script appends, 0xF0 and 0, tell of 240 bytes of filling.
  std::string block = Number(512 + 10240, 4) + Text(u"GURE") + Number(0, 4) + Number(0, 8) +
                      Number(512 - 16, 4) + Number(10'000, 4) + Number(10'000, 4) + Number(0, 2) +
                      "\x0C\x0C\x0C\1\1\0"s + Number(10240, 4);  // clusters of 4 KiB, one unit
  block.resize(512);
  // Each length counts itself: 30 is 4 + 8 + 12 + 4 + 2, the keys add 16 to their 0x50, and the
  // name adds 28 to its 14.
  const Stream expected = {3, Number(0x100, 4) + Text(u"ROBS") + Number(0, 8) +  //
                                  Number(30, 4) + Text(u"NTFS") + std::string(12, '\0') +
                                  Number(2, 4) + "\x10\x19" +                                   //
                                  Number(0x50 + 16, 4) + Text(u"GURE") + Number(0, 4) + keys +  //
                                  Number(28 + 14, 4) + Text(u"NTFS") + std::string(12, '\0') +
                                  Number(14, 4) + name + block + stored};
  const std::vector<Stream> streams = Save(u"secret");
  EXPECT_EQ(streams.back(), expected);
  // The second byte holds bit 0x4000 of the attributes, which marks an encrypted file.
  EXPECT_TRUE(streams[0].bytes[1] & 0x40);
  EXPECT_EQ(streams.size(), 4u);
  try {
    // Option 2 asks for the contents in the clear, which must fail without a key.
    Save(u"secret", 2);
    ADD_FAILURE() << "nobody has the key";
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.Code(), Common::kAccessDenied.code);
  }
}

}  // namespace
