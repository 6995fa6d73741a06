#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "core/file/filesys/framework/file_reference.h"
#include "core/file/filesys/framework/iterator_reference.h"
#include "tests/core/file/filesys/refs/refs_mount.h"

// What a volume tells of its entries, in both generations.

namespace {

using Simulated::RefsEntry;
using Simulated::RefsOptions;

constexpr RefsEntry::Kind kFile = RefsEntry::kFile, kFolder = RefsEntry::kFolder,
                          kLink = RefsEntry::kLink, kFolderLink = RefsEntry::kFolderLink,
                          kMountPoint = RefsEntry::kMountPoint;

std::string Describe(i_dir::iterator& entry) {
  std::string text = Utf8(entry.FileName());
  for (const uint64_t number : {uint64_t(entry.FileType()), entry.Size(), entry.SizeOnDisk(),
                                uint64_t(entry.DOSAttributes()), uint64_t(entry.HardLinkCount())}) {
    text += ' ' + std::to_string(number);
  }
  char inode[20];
  snprintf(inode, sizeof(inode), " %llx", (unsigned long long)entry.InodeId());
  return text + inode;
}

std::vector<std::string> List(i_dir& directory) {
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  std::vector<std::string> lines;
  for (; !entry->HasError(); entry->Next()) lines.push_back(Describe(*entry));
  EXPECT_EQ(entry->TakeError().Code(), Common::kEndOfFile.code);
  return lines;
}

TEST(RefsEntries, TellTheirAttributes) {
  const std::vector<RefsEntry> entries{
      {u"b", kFolder},
      {.path = u"b/first name", .content = "x", .second_path = u"d"},
      {u"C", {}, "hello"},
      {u"a", kLink, "", u"C"},
      {u"e", kFolderLink, "", u"\\??\\C:\\b"},
      {u"f", kMountPoint, "", u"\\??\\C:\\b"},
  };
  // Name, type, size, size on the disk, attributes, number of names, identifier.
  const std::vector<std::string> expected{
      "a 5 0 1 1056 1 3000000000003600",   "b 128 0 1 16 1 3000000000000701",
      "C 0 5 6 32 1 3000000000002600",     "d 0 1 2 32 2 3000000000001701",
      "e 151 0 1 1040 1 3000000000000702", "f 150 0 1 1040 1 3000000000000703"};
  EXPECT_EQ(List(*MountedRefs(entries).root), expected);
  EXPECT_EQ(List(*MountedRefs(entries, {.is_late = true}).root), expected);

  // Here folders have no size, and files are numbered another way round.
  EXPECT_EQ(List(*MountedRefs({entries[0], entries[2], entries[3]}, {.version = 1}).root),
            (std::vector<std::string>{"a 5 0 1 1056 1 1000000000006002",
                                      "b 128 0 0 16 1 3000000000000701",
                                      "C 0 5 6 32 1 1000000000006001"}));
}

class RefsVersions : public testing::TestWithParam<uint32_t> {
 protected:
  const RefsOptions options_{.version = GetParam()};
};

INSTANTIATE_TEST_SUITE_P(, RefsVersions, testing::Values(1, 3));

TEST_P(RefsVersions, TellTimes) {
  constexpr int64_t kHour = 3600000, kNever = -11644473600000;
  MountedRefs mounted({{.path = u"new", .time = 1766448000123},
                       {.path = u"old", .time = -5000},
                       {.path = u"folder", .kind = kFolder, .time = kNever + kHour}},
                      options_);
  const std::unique_ptr<i_dir::iterator> entry(mounted.root->GetIterator(u"new"));
  EXPECT_EQ(entry->CreationTime(), 1766448000123 - kHour);
  EXPECT_EQ(entry->ModificationTime(), 1766448000123);
  EXPECT_EQ(entry->StatusChangeTime(), 1766448000123 + kHour);
  EXPECT_EQ(entry->AccessTime(), 1766448000123 + 2 * kHour);
  const std::unique_ptr<i_dir::iterator> old(mounted.root->GetIterator(u"old"));
  EXPECT_EQ(old->ModificationTime(), -5000);
  const std::unique_ptr<i_dir::iterator> folder(mounted.root->GetIterator(u"folder"));
  EXPECT_EQ(folder->CreationTime(), kNever);
}

TEST_P(RefsVersions, TellWhereLinksLead) {
  const struct {
    const char16_t* stored;
    bool is_relative;
    const char* target;
  } links[] = {
      {u"..\\boot\\vmlinuz", true, "..\\boot\\vmlinuz"},
      {u"\\??\\C:\\dir", false, "C:\\dir"},
      {u"\\??\\d:", false, "d:\\"},
      {u"\\??\\Volume{1}\\dir", false, "\\\\?\\Volume{1}\\dir"},
      {u"C:\\dir", false, "(none)"},
      {u"", true, "(none)"},
  };
  for (const auto& link : links) {
    for (const auto kind : {kLink, kFolderLink, kMountPoint}) {
      if (kind == kMountPoint && link.is_relative) continue;
      MountedRefs mounted({{u"link", kind, "", link.stored, link.is_relative}}, options_);
      const std::unique_ptr<i_dir::iterator> entry(mounted.root->GetIterator(u"link"));
      EXPECT_EQ(Utf8(entry->SymbolicLinkTarget()), link.target) << kind;
      EXPECT_FALSE(entry->HasError());
    }
  }
}

TEST_P(RefsVersions, AreSearchedInAnyLetterCase) {
  MountedRefs mounted({{u"Größe", kFolder}, {u"Größe/Ключ.TXT", {}, "x"}}, options_);
  const std::unique_ptr<i_dir> folder(mounted.root->OpenDir(u"gRÖSSE"));
  EXPECT_FALSE(std::unique_ptr<i_dir::iterator>(folder->GetIterator()));
  const std::unique_ptr<i_dir> found(mounted.root->OpenDir(u"gRößE"));
  const std::unique_ptr<i_dir::iterator> entry(found->GetIterator(u"кЛЮч.txt"));
  ASSERT_TRUE(entry);
  EXPECT_EQ(Utf8(entry->FileName()), "Ключ.TXT");
  const std::unique_ptr<i_dir> stored(mounted.root->OpenDir(u"Größe"));
  EXPECT_EQ(found->GetRelation(stored.get()), 0);

  const auto compare = [&](const char16_t* a, const char16_t* b) {
    const int order =
        mounted.root->CompareNames(the_identifier(a, nullptr, 0), the_identifier(b, nullptr, 0));
    return (order > 0) - (order < 0);
  };
  EXPECT_EQ(compare(u"ключ", u"КЛЮЧ"), 0);
  EXPECT_EQ(compare(u"abc", u"ABCD"), -1);
  EXPECT_EQ(compare(u"b", u"A"), 1);
}

TEST_P(RefsVersions, TellTheirLabelAndSize) {
  MountedRefs mounted({}, options_);
  EXPECT_EQ(mounted.Label(), "Größe 3");
  char16_t label[4] = u"???";
  mounted.root->GetVolumeLabel(label, 3);
  EXPECT_EQ(Utf8(label), "Gr");
  uint64_t total, free, available;
  mounted.root->GetDriveSize(&total, &free, &available);
  EXPECT_EQ(total, 512u << 20);
  EXPECT_EQ(free, 0u);
  EXPECT_STREQ(mounted.driver->FSType(), "ReFS");
  EXPECT_FALSE(std::unique_ptr<i_dir::iterator>(mounted.root->GetIterator())->FileName());
}

TEST_P(RefsVersions, RefuseWhatCantBe) {
  MountedRefs mounted({{u"folder", kFolder}, {u"file", {}, "x"}}, options_);
  rio_dir& root = *mounted.root;
  const auto code = [](file_object& object) { return object.TakeError().Code(); };
  EXPECT_EQ(root.Open(u"missing", true), nullptr);
  EXPECT_EQ(code(root), Common::kFileNotFound.code);
  EXPECT_EQ(root.Open(u"folder", true), nullptr);
  EXPECT_EQ(code(root), Common::kOpenFailed.code);
  EXPECT_EQ(root.Open(u"file\\below", true), nullptr);
  EXPECT_EQ(code(root), Common::kFileNotFound.code);

  EXPECT_EQ(root.Create(u"new", true), nullptr);
  EXPECT_EQ(code(root), Common::kReadOnly.code);
  root.CreateDir(u"new");
  EXPECT_EQ(code(root), Common::kReadOnly.code);
  root.Remove(u"file");
  EXPECT_EQ(code(root), Common::kReadOnly.code);
  root.Rename(u"file", u"new");
  EXPECT_EQ(code(root), Common::kReadOnly.code);
  const std::unique_ptr<rio_file> file(root.Open(updating{}, u"file", true));
  file->Write("y", 1);
  EXPECT_EQ(code(*file), Common::kReadOnly.code);
  for (const auto& request : mounted.volume.requests) {
    ASSERT_EQ(request.operation, uint32_t(Fdisk::kRead));
  }
}

// "first block, count" for an offset into the file, or the error.
std::string Locate(MountedRefs& mounted, const char16_t* path, uint64_t offset) {
  const std::unique_ptr<ri_file> file(mounted.root->Open(path, true));
  FileLocationRequest location{{RequestCode("GSEC")}, 0, 0, true};
  file->Seek(offset);
  file->IOCTL(&location);
  if (const uint32_t code = file->TakeError().Code()) return "error " + std::to_string(code & 0xFF);
  const auto first = int64_t(location.first_block);
  return std::to_string(first) + ", " + std::to_string(location.block_count);
}

std::string Start(MountedRefs& mounted, const char16_t* name) {
  const std::unique_ptr<i_dir::iterator> entry(mounted.root->GetIterator(name));
  EntryLocationRequest location{{RequestCode("GPHL")}, 0};
  entry->IOCTL(&location);
  if (const uint32_t code = entry->TakeError().Code())
    return "error " + std::to_string(code & 0xFF);
  return std::to_string(location.first_block);
}

TEST_P(RefsVersions, TellWhereFilesLie) {
  const uint32_t cluster = GetParam() == 1 ? 16384 : 4096;
  std::string half(4 * cluster, 'x');
  half.replace(1536, half.npos, half.size() - 1536, '\0');
  MountedRefs mounted({{u"folder", kFolder},
                       {u"empty"},
                       {.path = u"file", .content = std::string(3 * cluster - 700, 'x')},
                       {.path = u"half", .content = half, .valid_size = 1536},
                       {.path = u"odd", .content = half, .valid_size = 1537}},
                      options_);
  const uint64_t place = mounted.volume.Place("file") / 512;
  const uint64_t blocks = 3 * cluster / 512 - 1;
  EXPECT_EQ(Locate(mounted, u"file", 0), std::to_string(place) + ", " + std::to_string(blocks));
  EXPECT_EQ(Locate(mounted, u"file", cluster + 512),
            std::to_string(place + cluster / 512 + 1) + ", " +
                std::to_string(blocks - cluster / 512 - 1));
  EXPECT_EQ(Locate(mounted, u"file", 100), "error 2") << "no block begins there";
  EXPECT_EQ(Locate(mounted, u"file", 3 * cluster), "error 2") << "behind the end";
  EXPECT_EQ(Locate(mounted, u"half", 1536), "-1, " + std::to_string(4 * cluster / 512 - 3));
  EXPECT_EQ(Locate(mounted, u"odd", 0), "error 14") << "a block holds old data too";

  EXPECT_EQ(Start(mounted, u"file"), std::to_string(place));
  EXPECT_EQ(Start(mounted, u"empty"), GetParam() == 1 ? "error 14" : "0");
  EXPECT_EQ(Start(mounted, u"folder"), GetParam() == 1 ? "error 7" : "0");
}

TEST(RefsFiles, TellWhereTheirPiecesLie) {
  std::string content(4096 * 8, '\0');
  content[4096 * 3] = content[4096 * 4] = 'x';
  MountedRefs mounted({{.path = u"holes", .content = content, .has_holes = true},
                       {.path = u"inline", .content = "x", .is_inline = true},
                       {.path = u"moved", .content = content, .extent_size = 1, .slab = 1},
                       {.path = u"packed", .content = content, .slab = 2}},
                      {.slabs = {{}, {.compression = 1}}});
  EXPECT_EQ(Locate(mounted, u"holes", 512), "-1, 23");
  EXPECT_EQ(Locate(mounted, u"holes", 4096 * 6), "-1, 16");
  EXPECT_EQ(Locate(mounted, u"inline", 0), "error 14");
  EXPECT_EQ(Locate(mounted, u"packed", 0), "error 14");
  EXPECT_EQ(Start(mounted, u"inline"), "0");

  // Clusters that were moved have a place too.
  for (const char16_t* name : {u"holes", u"moved"}) {
    const std::string place = Locate(mounted, name, 4096 * 3);
    EXPECT_EQ(mounted.volume.At(std::stoull(place) * 512), 'x') << place;
  }
}

// What the disk moves when a file is read, request by request, in blocks.
std::vector<uint64_t> RequestsFor(MountedRefs& mounted, const char16_t* path, size_t piece) {
  const std::unique_ptr<ri_file> file(mounted.root->Open(path, true));
  const std::unique_ptr<char, decltype(&free)> memory(
      static_cast<char*>(aligned_alloc(4096, (piece + 4095) & ~size_t(4095))), free);
  mounted.volume.requests.clear();
  for (uint32_t got = 1; got;) file->Read(memory.get(), uint32_t(piece), &got);
  EXPECT_FALSE(file->HasError());
  std::vector<uint64_t> blocks;
  for (const auto& request : mounted.volume.requests) blocks.push_back(request.block_count);
  return blocks;
}

TEST(RefsFiles, AreReadInFewRequests) {
  const std::string content(4 << 20, 'x');
  for (const uint32_t version : {1, 3}) {
    MountedRefs mounted(
        {{u"file", {}, content}, {.path = u"sums", .content = content + 'x', .checksum_size = 8}},
        {.version = version});
    EXPECT_EQ(RequestsFor(mounted, u"file", 4 << 20), std::vector<uint64_t>{8192});
    EXPECT_LE(RequestsFor(mounted, u"sums", 5 << 20).size(), 13u)
        << "one for each extent, one for the last byte, one for a node";
  }
  // Each chunk is read and unpacked once, whatever the pieces.
  MountedRefs mounted({{.path = u"packed", .content = content, .slab = 1}},
                      {.slabs = {{.compression = 1, .chunk_clusters = 256, .range_count = 1}}});
  EXPECT_LE(RequestsFor(mounted, u"packed", 1000).size(), 12u)
      << "four chunks, each in up to three";
}

}  // namespace
