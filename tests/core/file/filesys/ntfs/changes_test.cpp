/*
 * Changes small NTFS images through the driver and checks what comes of it. NtfsVolume makes an
 * image from a shell script, Mount() gives its root directory, and the changes end up in
 * volume.disk.bytes. Tests that hand these bytes to RunNtfsTools keep the root in an inner block,
 * so that it and its files are destroyed before the bytes are read. The others check error codes,
 * sizes and free space while the volume is mounted.
 */
#include <gtest/gtest.h>

#include <boost/endian/arithmetic.hpp>

#include "core/file/filesys/framework/directory_handle.h"
#include "core/file/filesys/framework/windows.h"
#include "core/file/filesys/ntfs/format.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/volume_access.h"

// What the driver writes must satisfy the real tools, and read back by them as it was meant.

namespace {

// A file with all that other lists of the volume tell of it, and what the driver makes of such.
TEST(NtfsChanges, KeepWhatTheVolumeListsOfAFile) {
  NtfsVolume volume(
      "make 6M -c 4096; mkdir -p tree/links\n"
      "for i in $(seq 150); do ln -s x tree/links/$i; done; fill");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    // From the last one on, the list is read for what takes an entry's place.
    for (int i = 150; i != 0; --i) {
      root->Remove(Simulated::ToUtf16("links/" + std::to_string(i)).c_str());
      ASSERT_EQ(root->TakeError().Code(), 0u) << i;
    }
    root->RemoveDir(u"links");
    root->CreateDir(u"dir");
    for (const char16_t* name : {u"a long file name", u"gone"}) {
      const std::unique_ptr<rio_file> file(root->Create(name, false));
      file->Write("text", 4);
    }
    root->CreateHardLink(u"dir/link", u"a long file name");
    root->CreateSymLink(u"junction", u"C:\\dir");
    // Of two junctions one goes again, and the index of reparse points must follow: the tools have
    // to count one key in it, not two.
    root->CreateSymLink(u"gone junction", u"C:\\dir");
    root->RemoveDir(u"gone junction");
    root->Remove(u"gone");
    EXPECT_EQ(root->TakeError().Code(), 0u);
    // The short name makes a pair with the long one, DOS and Win32, while the hard link stays
    // POSIX. The tools must list these three.
    SetShortNameRequest request{{RequestCode("SSFN")}, u"a long file name", u"ALONGF~1"};
    root->IOCTL(&request);
    EXPECT_EQ(root->TakeError().Code(), 0u);
    root->Rename(u"dir/link", u"renamed");
    EXPECT_EQ(root->TakeError().Code(), 0u);
  }
  // The file's text has no line end, so the first line of ls follows it directly, as "texta long
  // file name".
  EXPECT_EQ(RunNtfsTools(R"(cat >v.img; check
      ntfsinfo -f -v -F '$Extend/$Reparse' v.img | grep -c 'Key reparse tag'
      ntfsinfo -f -F 'a long file name' v.img | sed -nE 's/.*(Filename|Namespace):\s*//p' | sort
      extract; cat tree/renamed; ls tree)",
                         volume.disk.bytes),
            "1\n'ALONGF~1'\n'a long file name'\n'renamed'\nDOS\nPOSIX\nWin32\n"
            "texta long file name\ndir\njunction\nrenamed\n");
}

// Other systems give files a short name beside the long one, and both go together.
TEST(NtfsChanges, ReplaceFilesByAnyOfTheirNames) {
  NtfsVolume volume("make 6M -c 4096");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const auto make = [&](const char16_t* name, const char* text) {
      std::unique_ptr<rio_file>(root->Create(name, false))->Write(text, 1);
    };
    const char16_t* const short_names[] = {u"LONGNA~1", u"LONGNA~2", u"LONGNA~3", u"LONGNA~4"};
    for (int i = 0; i < 4; ++i) {
      const std::u16string name = std::u16string(u"long name ") + char16_t(u'1' + i);
      make(name.c_str(), "o");
      SetShortNameRequest request{{RequestCode("SSFN")}, name.c_str(), short_names[i]};
      root->IOCTL(&request);
    }
    for (const char16_t* name : {u"new 1", u"new 2", u"new 4", u"new 5"}) make(name, "n");
    make(u"link", "l");
    root->CreateHardLink(u"other link", u"link");
    root->CreateHardLink(u"third link", u"link");
    // Here the long name is given, in the next line the short one. Either way the old file must
    // lose both: "long name 2" isn't in the result, but LONGNA~2 is.
    root->Rename(u"new 1", u"long name 1");
    root->Rename(u"new 2", u"LONGNA~2");
    // The target is a name of the file itself, which must not be deleted as the one to replace:
    // its "o" survives under the short name alone.
    root->Rename(u"long name 3", u"LONGNA~3");
    root->Rename(u"new 4", u"LONG NAME 4");
    // Both are names of one file, so the data stay and "link" vanishes. The next line then
    // replaces just the third name, and "other link" still reads "l".
    root->Rename(u"link", u"other link");
    root->Rename(u"new 5", u"third link");
    EXPECT_EQ(root->TakeError().Code(), 0u);
  }
  EXPECT_EQ(
      RunNtfsTools("cat >v.img; check; extract; cd tree; grep -r . | sort", volume.disk.bytes),
      "LONG NAME 4:n\nLONGNA~2:n\nLONGNA~3:o\nlong name 1:n\nother link:l\nthird link:n\n");
}

// Each refused call must set the error that belongs to it. Names compare without case, so "FILE"
// and "Dir" meet what is there as "file" and "dir".
TEST(NtfsChanges, RefuseWhatCantBe) {
  NtfsVolume volume("make 4M -c 4096; mkdir -p tree/dir/full; echo 1 >tree/file; fill");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const auto code = [&] { return root->TakeError().Code(); };
  root->CreateDir(u"FILE");
  EXPECT_EQ(code(), Common::kAlreadyExists.code);
  EXPECT_FALSE(std::unique_ptr<rio_file>(root->Create(u"Dir", false)));
  EXPECT_EQ(code(), Common::kAlreadyExists.code);
  root->Remove(u"dir");
  EXPECT_EQ(code(), Common::kDeleteFailed.code);
  root->RemoveDir(u"dir");
  EXPECT_EQ(code(), Common::kDeleteFailed.code) << "not empty";
  root->CreateHardLink(u"link", u"dir");
  EXPECT_EQ(code(), Common::kCreateFailed.code);
  for (const char16_t* name : {u"$MFT", u"$Extend", u"$Bitmap"}) {
    root->Remove(name);
    EXPECT_NE(code(), 0u);
    root->Rename(name, u"mine");
    EXPECT_NE(code(), 0u);
  }
}

// In folders that are to be compressed, small files count as compressed although nothing is done to
// them. When they grow they must not be taken for it.
TEST(NtfsChanges, GrowSmallFilesInCompressedFolders) {
  NtfsVolume volume(
      "make 4M -c 4096; mkdir -p tree/folder; printf 'a small file' >tree/file; fill");
  std::string& bytes = volume.disk.bytes;
  constexpr size_t kFlagsToValue = 12;  // of an attribute in a record
  // A resident attribute without a name has its flags at byte 12 and its value at byte 24, so 12
  // back from the text are the flags, where 1 means compressed.
  bytes[bytes.find("a small file") - kFlagsToValue] = 1;
  // Rounds down to the start of a 1024-byte record: 5000 would give 4096. The name stands in the
  // parent's index too, so the next line makes sure that a record was hit.
  const size_t folder = bytes.find(std::string("f\0o\0l\0d\0e\0r", 11)) / 1024 * 1024;
  ASSERT_EQ(bytes.substr(folder, 4), "FILE");
  // The name of a resident attribute begins at byte 24 too, so the same distance applies.
  // Three-digit octal escapes keep the 3 and the 0 of $I30 out of them.
  bytes[bytes.find(std::string("$\0I\0003\0000", 7), folder) - kFlagsToValue] = 1;
  // Too much for a record, so the data must move out into five clusters of 4096 bytes.
  const std::string data(20'000, 'x');
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
    file->Write(data.data(), uint32_t(data.size()));
    EXPECT_FALSE(file->HasError());
    std::unique_ptr<rio_file>(root->Create(u"folder/new", false));
  }
  EXPECT_EQ(RunNtfsTools(R"(cat >v.img; check; extract; stat -c %s tree/file; tr -d x <tree/file
                            ntfsinfo -f -F folder v.img | grep -A7 INDEX_ROOT | grep -o 'te flags.*')",
                         bytes),
            "20000\nte flags:\t 0x0001\n");
}

TEST(NtfsChanges, KeepToTheSizesThatTheVolumeAllows) {
  NtfsVolume volume("make 4M -c 4096");
  const size_t place = volume.disk.bytes.find(std::string("$\0D\0A\0T\0A\0\0", 11));
  auto& data = reinterpret_cast<ntfs::AttributeDefinition&>(volume.disk.bytes.at(place));
  ASSERT_EQ(data.type, uint32_t(ntfs::kData));
  data.least_size = 16;
  data.largest_size = 100;
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<rio_file> file(root->Create(u"file", false));
  // Even a new file begins at the least size, and cutting it to 3 bytes below leaves 16.
  EXPECT_EQ(file->GetSize(), 16u);
  const std::string text(101, 'x');
  file->Write(text.data(), 100);
  EXPECT_FALSE(file->HasError());
  file->Seek(0);
  file->Write(text.data(), 101);
  EXPECT_EQ(file->TakeError().Code(), Common::kDiskFull.code);
  file->Truncate(3);
  EXPECT_EQ(file->GetSize(), 16u);
}

// It lets `users` users do everything; the number tells it from others.
std::string MakeDescriptor(uint32_t number, uint16_t users) {
  using boost::endian::little_uint16_t;
  using boost::endian::little_uint32_t;
  // 20 bytes long, since these Boost types need no alignment and leave no gaps. With 16 bytes for
  // an id, the owner lies at 20, the group at 36 and the list at 52, so the parts must be joined
  // in that order.
  struct {
    uint8_t revision = 1, unused = 0;
    little_uint16_t control{0x8004};
    little_uint32_t owner{20}, group{36}, system_list{0}, access_list{52};
  } header;
  struct {
    uint8_t revision = 1, count = 2, authority[6] = {0, 0, 0, 0, 0, 5};
    little_uint32_t parts[2];
  } id;
  struct {
    little_uint16_t revision{2}, size, count;
    little_uint16_t unused{0};
  } list;
  struct {
    little_uint16_t type{0}, size{24};
    little_uint32_t rights{0x1F01FF};
  } entry;
  id.parts[0] = 32;
  id.parts[1] = number;
  list.count = users;
  // The list's header has 8 bytes, and each entry 8 and an id of 16. Two users give 56, and the
  // whole descriptor 20 + 16 + 16 + 56 = 108 bytes.
  list.size = uint16_t(sizeof(list) + 24 * users);
  const auto text = [](const auto& structure) {
    return std::string(reinterpret_cast<const char*>(&structure), sizeof(structure));
  };
  std::string descriptor = text(header) + text(id) + text(id) + text(list);
  while (users--) descriptor += text(entry) + text(id);
  return descriptor;
}

// On a volume with hardly any room for them: one that's refused must leave no trace.
TEST(NtfsChanges, StoreSecurityDescriptorsWholeOrNotAtAll) {
  NtfsVolume volume("make 4M -c 512");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    std::unique_ptr<rio_file>(root->Create(u"file", false));
    const std::unique_ptr<rio_file> filler(root->Create(u"filler", false));
    // More than the volume holds, so the write stops when it's full, and `written` tells how far
    // it came.
    const std::string data(5'000'000, 'x');
    uint32_t written = 0;
    filler->Write(data.data(), uint32_t(data.size()), &written);
    uint32_t refused = 0;
    for (uint32_t number = 0; number < 400; ++number) {
      // The number makes each descriptor a new one. With 2, 4, 6 or 8 users they take 108, 156,
      // 204 or 252 bytes, so the room can run out at different points.
      const std::string descriptor = MakeDescriptor(number, 2 + number % 4 * 2);
      SetSecurityRequest request{
          {RequestCode("SRSQ")}, u"file", descriptor.data(), uint32_t(descriptor.size())};
      root->IOCTL(&request);
      if (const uint32_t code = root->TakeError().Code()) {
        EXPECT_EQ(code, Common::kDiskFull.code);
        ++refused;
        // Gives back one cluster, so that a later descriptor may fit, or fail at another step.
        filler->Truncate(written -= 512);
      }
    }
    EXPECT_GT(refused, 20u);
  }
  EXPECT_NO_THROW(RunNtfsTools("cat >v.img; check", volume.disk.bytes));
}

// Their records serve the next ones, so that the table doesn't grow with each.
TEST(NtfsChanges, MakeAndRemoveAnyNumberOfFiles) {
  NtfsVolume volume("make 8M -c 4096");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const auto free_space = [&] {
    uint64_t total, free, available;
    root->GetDriveSize(&total, &free, &available);
    return free;
  };
  const uint64_t before = free_space();
  for (int i = 0; i < 1000; ++i) {
    std::unique_ptr<rio_file>(root->Create(u"file", false));
    root->Remove(u"file");
    ASSERT_EQ(root->TakeError().Code(), 0u) << i;
  }
  // A table that grew by a 1024-byte record for each file would take about 1,000,000 bytes, far
  // beyond this margin.
  EXPECT_GT(free_space(), before - 300'000);
}

// It reads on to its end, and is gone when it's closed.
TEST(NtfsChanges, FreeARemovedFileWhenItIsClosed) {
  NtfsVolume volume("make 6M -c 4096");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const auto free_space = [&] {
    uint64_t total, free, available;
    root->GetDriveSize(&total, &free, &available);
    return free;
  };
  const std::string data(1'000'000, 'x');
  // Made before measuring, so that what a first file may take for good doesn't spoil the exact
  // comparison at the end.
  std::unique_ptr<rio_file>(root->Create(u"other", false));
  const uint64_t before = free_space();
  std::unique_ptr<rio_file> file(root->Create(u"file", false));
  file->Write(data.data(), uint32_t(data.size()));
  root->Remove(u"file");
  EXPECT_EQ(root->TakeError().Code(), 0u);
  // The name is gone but the file is open, so its clusters must stay taken.
  EXPECT_LT(free_space(), before);
  file->Seek(0);
  std::string read(data.size(), 0);
  file->Read(read.data(), uint32_t(read.size()));
  EXPECT_TRUE(read == data);
  EXPECT_FALSE(file->HasError());
  file.reset();
  EXPECT_EQ(free_space(), before);
}

}  // namespace
