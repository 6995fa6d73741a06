/*
 * Lets Linux or the NTFS tools make volumes, uses their files through the driver, and compares
 * what is found afterwards with fixed results. Where files are changed, the root is closed before
 * the disk's bytes go back to the tools, which check the volume and read it on their own. Scripts
 * that mount a volume give kSkipped where this isn't possible, and their tests are skipped then.
 * States that such a mount isn't used for are written into the bytes by hand.
 */
#include <gtest/gtest.h>

#include "core/file/filesys/framework/windows.h"
#include "tests/core/file/filesys/ntfs/ntfs_records.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

// Files that another system made and changed must stay what they are when the driver changes them.

namespace {

// What the root tells of each entry: its name, attributes, size and size on the disk.
constexpr char kListRoot[] = R"(cat >v.img; check
    ntfsinfo -f -v -F / v.img | awk '
      /Allocated Size:/ { allocated = $3 }
      /Data Size:/ { size = $3 }
      /File attributes:/ { attributes = substr($NF, 2, 10) }
      /Filename:/ { sub(/.*Filename:[^\047]*/, ""); print $0, attributes, size, allocated }' |
      grep -v "^'[.$]")";

// Opens the file without emptying it, so the text replaces just as many bytes at its start:
// "hidden" still has 13893 bytes after "text" is written.
void Write(rio_dir& root, const char16_t* name, const std::string& text) {
  const std::unique_ptr<rio_file> file(root.Open(updating{}, name, false));
  file->Write(text.data(), uint32_t(text.size()));
}

// Other systems only keep the directory's copy up to date, not that beside the name in the file.
TEST(ForeignNtfsFiles, KeepWhatTheirDirectoryTellsOfThem) {
  NtfsVolume volume(R"(make 8M -c 4096; attach
      cd mnt; mkdir junction packed sub; seq 300 >plain; ln plain linked
      seq 3000 >hidden; setfattr -n system.ntfs_attrib_be -v 0x00000003 hidden
      setfattr -n system.ntfs_attrib_be -v 0x00000800 packed
      seq 20000 >packed/file; mv packed/file compressed; rmdir packed
      truncate -s 1M holes; echo 1 >>holes
      seq 30 >'a long name'; seq 400 >moved
      link_folder junction
      cd ..; detach)");
  if (volume.disk.bytes == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    // Setting 0 must not clear the bits that tell how a file is stored: the list below still shows
    // 0x800 for "compressed", 0x200 for "holes" and 0x400 for "junction".
    for (const char16_t* name : {u"plain", u"compressed", u"holes", u"junction"}) {
      root->SetDOSAttributes(name, 0);
    }
    Write(*root, u"hidden", "text");
    root->Rename(u"moved", u"sub/moved");
    root->Rename(u"sub/moved", u"new name");
    SetShortNameRequest request{{RequestCode("SSFN")}, u"a long name", u"ALONGN~1"};
    root->IOCTL(&request);
    EXPECT_EQ(root->TakeError().Code(), 0u);
    const std::unique_ptr<i_dir::iterator> junction(root->GetIterator(u"junction"));
    EXPECT_EQ(junction->FileType(), uint32_t(kMountPoint));
  }
  // "plain" and "linked" are one file, so its new attributes must show under both names. The 81
  // bytes of "a long name" lie in its record and take 88 there, the next multiple of 8.
  EXPECT_EQ(RunNtfsTools(kListRoot, volume.disk.bytes),
            "'a long name' 0x00000020 81 88\n"
            "'ALONGN~1' 0x00000020 81 88\n"
            "'compressed' 0x00000800 108894 69632\n"
            "'hidden' 0x00000003 13893 16384\n"
            "'holes' 0x00000200 1048578 4096\n"
            "'junction' 0x10000400 0 0\n"
            "'linked' 0x00000000 1092 4096\n"
            "'new name' 0x00000020 1492 4096\n"
            "'plain' 0x00000000 1092 4096\n"
            "'sub' 0x10000020 0 0\n");
}

// No path leads to what lies in the junction itself.
TEST(ForeignNtfsFiles, AreNeverHiddenBehindAJunction) {
  NtfsVolume volume(R"(make 8M -c 4096; attach
      mkdir mnt/junction mnt/full; echo 1 >mnt/file; echo 2 >mnt/full/file
      link_folder mnt/junction; detach)");
  if (volume.disk.bytes == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    // Taking the error after each step ties a code to the step just before it.
    const auto code = [&] { return root->TakeError().Code(); };
    EXPECT_FALSE(std::unique_ptr<rio_file>(root->Create(u"junction/new", false)));
    EXPECT_EQ(code(), Common::kCreateFailed.code);
    root->CreateDir(u"junction/new");
    EXPECT_EQ(code(), Common::kCreateFailed.code);
    root->Rename(u"file", u"junction/new");
    EXPECT_EQ(code(), Common::kCreateFailed.code);
    root->CreateHardLink(u"junction/new", u"file");
    EXPECT_EQ(code(), Common::kCreateFailed.code);

    // A saved junction, restored over a folder.
    OpenRestoreRequest request{{RequestCode("OREO")}, u"full", true, 0, nullptr};
    root->IOCTL(&request);
    ASSERT_TRUE(request.object);
    const std::string junction("\10\0\0\0\0\0\0\0\10\0\0\0\0\0\0\0\0\0\0\0\3\0\0\xA0\0\0\0\0", 28);
    try {
      // The folder still holds a file, which a junction in its place would hide, so the write must
      // throw. ADD_FAILURE is reached if it doesn't.
      request.object->Write(2, junction.data(), uint32_t(junction.size()));
      ADD_FAILURE();
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), Common::kCreateFailed.code);
    }
  }
  EXPECT_EQ(
      RunNtfsTools("cat >v.img; check; attach; cat mnt/file mnt/full/file", volume.disk.bytes),
      "1\n2\n");
}

TEST(ForeignNtfsFiles, StayReadableWhenTheyAreEmptied) {
  NtfsVolume volume(R"(make 8M -c 4096; attach
      mkdir mnt/packed; setfattr -n system.ntfs_attrib_be -v 0x00000800 mnt/packed
      seq 20000 >mnt/packed/text; seq 9 >mnt/packed/small
      truncate -s 1M mnt/holes; echo 1 >>mnt/holes; detach)");
  if (volume.disk.bytes == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const char16_t* name : {u"packed/text", u"holes"}) {
      const std::unique_ptr<rio_file> file(root->Open(updating{}, name, false));
      file->Truncate(0);
      file->Write("new\n", 4);
      EXPECT_FALSE(file->HasError());
    }
    // One byte replaces the first "1" and the other lines stay, so this file isn't emptied and
    // must remain compressed.
    Write(*root, u"packed/small", "A");
  }
  // The attributes come in the order small, text, holes: small keeps 0x800, while the two emptied
  // files have lost their 0x800 and 0x200. Linux must also be able to append to one of these.
  EXPECT_EQ(RunNtfsTools(R"(cat >v.img; check; attach; cd mnt
                            cat packed/text holes; head -n 1 packed/small
                            echo more >>packed/text; cat packed/text
                            getfattr -e hex -n system.ntfs_attrib_be packed/* holes | grep -o 0x.*)",
                         volume.disk.bytes),
            "new\nnew\nA\nnew\nmore\n0x00000820\n0x00000020\n0x00000020\n");
}

// Linux leaves a file that it has emptied with its clusters' old places, here those of `other`, and
// with the old flags.
void MakeEmptied(std::string& bytes, const std::u16string& name, uint16_t flags) {
  const size_t from = FindAttribute(bytes, FindRecord(bytes, u"other"), ntfs::kData);
  const size_t record = FindRecord(bytes, name);
  const size_t to = FindAttribute(bytes, record, ntfs::kData);
  const uint32_t length = At<ntfs::AttributeHeader>(bytes, from).length;
  // The empty data attribute is shorter than that of `other`. The record grows by the difference,
  // so that the copy, with its header and list of clusters, doesn't run into what follows.
  Insert(bytes, record, to, length - At<ntfs::AttributeHeader>(bytes, to).length);
  memcpy(&bytes[to], &bytes[from], length);
  auto& data = At<ntfs::NonresidentHeader>(bytes, to);
  data.flags = flags;
  // A highest VCN of -1 says that the attribute has no clusters, though its list still names those
  // of `other`. Whoever freed them by the list alone would harm `other`.
  data.highest_vcn = ~uint64_t(0);
  data.allocated = data.size = data.initialized = 0;
}

TEST(ForeignNtfsFiles, StayUsableWhenLinuxHasEmptiedThem) {
  NtfsVolume volume(R"(make 4M -c 4096; mkdir tree; cd tree
      touch removed replaced written compressed sparse; seq 3000 >other; echo 1 >file; cd ..; fill)");
  for (const char16_t* name : {u"removed", u"replaced", u"written"}) {
    MakeEmptied(volume.disk.bytes, name, 0);
  }
  MakeEmptied(volume.disk.bytes, u"compressed", 1);
  MakeEmptied(volume.disk.bytes, u"sparse", ntfs::kSparse);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    // Remove, and Rename onto an existing name, both give a file up. Neither may free the clusters
    // in its old list.
    root->Remove(u"removed");
    root->Rename(u"file", u"replaced");
    EXPECT_FALSE(root->HasError());
    for (const char16_t* name : {u"written", u"compressed", u"sparse"}) {
      const std::unique_ptr<rio_file> file(root->Open(updating{}, name, false));
      file->Write("text\n", 5);
      EXPECT_FALSE(file->HasError());
    }
  }
  // cmp prints nothing if `other` is unchanged. It is deleted then, so that grep shows just the
  // small files, with the "1" of `file` now in `replaced`.
  EXPECT_EQ(RunNtfsTools(R"(cat >v.img; check; extract; cd tree; seq 3000 | cmp - other; rm other
                            grep . *)",
                         volume.disk.bytes),
            "compressed:text\nreplaced:1\nsparse:text\nwritten:text\n");
}

// Where a file has extended attributes, as all have that Linux makes, its names tell their size in
// the place of what it stands for.
TEST(ForeignNtfsFiles, AreLinksAlsoWithExtendedAttributes) {
  NtfsVolume volume("make 4M -c 4096; mkdir tree; ln -s target tree/link; fill");
  std::string& bytes = volume.disk.bytes;
  const std::string letters("l\0i\0n\0k\0", 8);
  // A name's characters follow right behind its FileName, which therefore starts sizeof(FileName)
  // before them. The check of the attributes passes over matches that aren't names of the link.
  for (size_t place = 0; (place = bytes.find(letters, place)) != bytes.npos; ++place) {
    auto& name = At<ntfs::FileName>(bytes, place - sizeof(ntfs::FileName));
    if (name.attributes & ntfs::kReparseAttribute) name.reparse_tag = 45;
  }
  const std::unique_ptr<rio_dir> root = volume.Mount();
  // The names now give 45, which is no link's tag, so the type has to come from the file itself.
  const std::unique_ptr<i_dir::iterator> link(root->GetIterator(u"link"));
  EXPECT_EQ(link->FileType(), uint32_t(kSymbolicLink));
  EXPECT_EQ(link->SymbolicLinkTarget(), std::u16string(u"target"));
}

TEST(ForeignNtfsFiles, BringAllButTheirDataIntoTheCacheWhenAsked) {
  NtfsVolume volume("make 8M -c 4096; attach; seq 50000 | tee mnt/file >mnt/file:stream; detach");
  if (volume.disk.bytes == kSkipped) GTEST_SKIP() << "NTFS can't be mounted here";
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<ri_file> file(root->Open(u"file", false));
  const uint64_t size = file->GetSize();
  const auto count = [&] {
    const uint64_t before = volume.disk.bytes_moved;
    ioctl_request request{RequestCode("IBSI")};
    file->IOCTL(&request);
    EXPECT_FALSE(file->HasError());
    return volume.disk.bytes_moved - before;
  };
  const uint64_t read = count();
  // The stream is as large as the file's data, 288894 bytes. Reading it moves at least that much,
  // while reading the data as well would move twice as much, beyond the limit of one and a half.
  // The second request must find it in the cache and move nothing.
  EXPECT_GE(read, size);
  EXPECT_LT(read, size * 3 / 2);
  EXPECT_EQ(count(), 0u);
}

}  // namespace
