/*
 * Describes files and folders as RefsEntry values, has a ReFS volume made from them and mounted,
 * and compares what the driver shows with the same values. Each row of the table pairs the options
 * of a volume with a function that makes entries to suit them. ExpectEntries then opens each file
 * by each of its names and lists the folders, while ExpectContent reads every file in several
 * patterns.
 */
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>

#include "core/common/file_errors.h"
#include "tests/core/file/filesys/refs/refs_mount.h"

// Volumes must show exactly what was put in, however it lies on them.

namespace {

using Simulated::RefsEntry;
using Simulated::RefsOptions;

// The error is taken only if the check fails, since the message isn't evaluated otherwise.
void ExpectNoError(file_object& object) {
  EXPECT_FALSE(object.HasError()) << TellChain(object.TakeError());
}

std::string RandomBytes(size_t size) {
  // The fixed seed makes runs repeatable. All calls share the generator, so each file gets other
  // bytes, which depend on the calls before it.
  static std::mt19937 random(4711);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = char(random());
  return bytes;
}

// Cheaper for large files. No piece of it is like another.
std::string Numbers(size_t size) {
  std::string bytes(size, ' ');
  // Every block of 512 bytes starts with its own number, such as 10000002 at offset 1024, so a
  // misplaced block shows. The condition keeps the last number from making the string longer.
  for (size_t i = 0; i + 8 <= size; i += 512)
    bytes.replace(i, 8, std::to_string(10000000 + i / 512));
  return bytes;
}

// Text that repeats itself after a while, so that it can be packed.
std::string Text(size_t size) {
  std::string text;
  // The lines repeat after 9999 rounds, as the squares then have the same remainders. The last
  // line may go past the size and is cut.
  for (size_t i = 0; text.size() < size; ++i) text += std::to_string(i * i % 9999) + '\n';
  text.resize(size);
  return text;
}

// Whether the file holds these bytes there, read into memory that isn't aligned.
bool Holds(ri_file& file, uint64_t offset, std::string_view expected, size_t more = 0) {
  // Kept between calls and never shrunk, to save allocations. The extra byte leaves room for the
  // shift by one.
  static std::string memory;
  memory.resize(std::max(memory.size(), expected.size() + more + 1));
  uint32_t got = 0;
  file.Seek(offset);
  file.Read(memory.data() + 1, uint32_t(expected.size() + more), &got);
  ExpectNoError(file);
  // With more than 0, the read asks for bytes behind the expected ones and must not get them: for
  // the 9 bytes of "timeout=5" and one more, it asks for 10 and must get 9.
  return std::string_view(memory).substr(1, got) == expected;
}

void ExpectContent(ri_file& file, std::string_view content) {
  const size_t size = content.size();
  ASSERT_EQ(file.GetSize(), size);
  ASSERT_TRUE(Holds(file, 0, content, 1)) << "as a whole";
  // The + 1 keeps the step above 0 for small files. 70001 bytes are read as seven pieces of up to
  // 10001, and substr shortens the last.
  for (size_t piece = size / 7 + 1, i = 0; i < size; i += piece) {
    ASSERT_TRUE(Holds(file, i, content.substr(i, piece))) << "in order, at " << i;
  }
  for (size_t piece = size / 5 + 13, end = size, start; end != 0; end = start) {
    start = end - std::min(end, piece);
    ASSERT_TRUE(Holds(file, start, content.substr(start, end - start)))
        << "backwards, at " << start;
  }
  // Jumps to every cluster, and into the middle of extents.
  for (size_t start = size & ~size_t(4095); start; start -= 4096) {
    // Nine bytes before the boundary and up to 90 behind it. Files below 4096 bytes never get
    // here.
    ASSERT_TRUE(Holds(file, start - 9, content.substr(start - 9, 99))) << "at " << start - 9;
  }
}

void ExpectEntries(rio_dir& root, const std::vector<RefsEntry>& entries) {
  // Folder to the names in it, with "." for the root: "boot/tiny" puts "tiny" under "boot".
  std::map<std::u16string, std::set<std::string>> names;
  for (const RefsEntry& entry : entries) {
    for (const std::u16string& path : {entry.path, entry.second_path}) {
      if (path.empty()) continue;
      const size_t end = path.rfind(u'/');
      names[end == path.npos ? u"." : path.substr(0, end)].insert(
          Utf8(path.substr(end + 1).c_str()));
      if (entry.kind != RefsEntry::kFile) continue;
      SCOPED_TRACE(Utf8(path.c_str()));
      const std::unique_ptr<ri_file> file(root.Open(path.c_str(), true));
      ExpectNoError(root);
      if (file) ExpectContent(*file, entry.content);
    }
  }
  for (const auto& [path, expected] : names) {
    const std::unique_ptr<rio_dir> directory(root.OpenDir(path.c_str()));
    const std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
    std::set<std::string> found;
    for (; !entry->HasError(); entry->Next()) found.insert(Utf8(entry->FileName()));
    // The iterator reports its end as an error too, so the code tells a complete listing from a
    // broken one.
    EXPECT_EQ(entry->TakeError().Code(), Common::kEndOfFile.code);
    EXPECT_EQ(found, expected);
  }
}

uint32_t ClusterSize(const RefsOptions& options) {
  // Version 1 has clusters of 16384 bytes here, whatever the options say.
  return options.version == 1 ? 16384 : options.cluster_size;
}

std::vector<RefsEntry> SomeEntries(const RefsOptions& options) {
  const uint32_t cluster = ClusterSize(options);
  std::string holes(20 * cluster, '\0');
  // Clusters 0, 3, 6 and so on up to 18 get one letter, and the two between them stay zero.
  for (size_t i = 0; i < 20; i += 3) holes[i * cluster + 99] = 'x';
  // Only the first part is valid and the rest must read as zeros. With clusters of 4096 that is
  // 13522 bytes of 28689.
  std::string unwritten = RandomBytes(3 * cluster + 1234);
  unwritten.resize(7 * cluster + 17);

  std::vector<RefsEntry> entries{
      {u"boot", RefsEntry::kFolder},
      {u"boot/Größe und Ключ", RefsEntry::kFolder},
      {u"boot/Größe und Ключ/VMLinuz", {}, RandomBytes(3000000)},
      {u"empty"},
      {.path = u"boot/tiny", .content = "timeout=5", .is_inline = options.version != 1},
      {.path = u"unwritten", .content = unwritten, .valid_size = 3 * cluster + 1234},
      {.path = u"sums", .content = RandomBytes(500001), .extent_size = 7, .checksum_size = 8},
  };
  // Holes, checksums of four bytes and second names are tried only on the later versions.
  if (options.version != 1) {
    entries.push_back({.path = u"holes", .content = holes, .has_holes = true});
    entries.push_back(
        {.path = u"holes with sums", .content = holes, .checksum_size = 4, .has_holes = true});
    entries.push_back({.path = u"short sums", .content = Text(500001), .checksum_size = 4});
    entries.push_back(
        {.path = u"boot/once", .content = RandomBytes(5000), .second_path = u"twice"});
  }
  return entries;
}

// So many that their tables have branches.
std::vector<RefsEntry> ManyEntries(const RefsOptions& options) {
  // The file gets 3000 extents either way. The 99 bytes taken from its size leave the last cluster
  // partly used.
  const uint32_t extent_size = options.version == 1 ? 1 : 2;
  std::vector<RefsEntry> entries{
      {.path = u"pieces",
       .content = Numbers(3000 * extent_size * ClusterSize(options) - 99),
       .extent_size = extent_size},
      {u"many", RefsEntry::kFolder}};
  for (int i = 0; i < 5000; ++i) {
    const std::string name = "many/name-" + std::to_string(i);
    entries.push_back({std::u16string(name.begin(), name.end())});
  }
  return entries;
}

// Each container holds two files, which are packed well and not at all.
std::vector<RefsEntry> PackedEntries(const RefsOptions& options) {
  std::vector<RefsEntry> entries;
  // Slabs count from 1, so the first holds "rb" and "tb".
  for (uint32_t slab = 1; slab <= options.slabs.size(); ++slab) {
    const auto number = char16_t(u'a' + slab);
    // The checksum sizes change with the slab: for slabs 1, 2 and 3 the random file has 4, 8 and 0
    // bytes, the text 4, 0 and 8. As the table repeats its slabs in threes, each kind of packing
    // always meets the same sizes.
    entries.push_back({.path = {u'r', number},
                       .content = RandomBytes(70001),
                       .extent_size = 3,
                       .checksum_size = slab % 3 * 4,
                       .slab = slab});
    entries.push_back({.path = {u't', number},
                       .content = Text(200000 + slab * 777),
                       .extent_size = 9,
                       .checksum_size = 8 - slab % 3 * 4,
                       .slab = slab});
  }
  return entries;
}

struct Volume {
  const char* name;
  // A function rather than a list, because the entries depend on the options and are large; they
  // are made when the test runs.
  std::vector<RefsEntry> (*entries)(const RefsOptions&);
  RefsOptions options;
};

void PrintTo(const Volume& volume, std::ostream* out) {
  *out << volume.name;
}

class RefsContents : public testing::TestWithParam<Volume> {};

TEST_P(RefsContents, AreWhatWasPutIn) {
  const RefsOptions& options = GetParam().options;
  const std::vector<RefsEntry> entries = GetParam().entries(options);
  MountedRefs mounted(entries, options);
  ASSERT_TRUE(mounted.root) << TellChain(mounted.reason);
  ExpectEntries(*mounted.root, entries);
  // Once more, now that the cache holds what it can.
  if (!options.slabs.empty()) ExpectEntries(*mounted.root, entries);
}

// These must stand before kVolumes, which copies them when the program starts.
const Simulated::RefsSlab kStored{}, kLz4{.compression = 1},
    kZstd{.compression = 2, .chunk_clusters = 16, .chunks_per_record = 2, .range_count = 5};

// Each row changes little from the defaults, so a failing name points to the layout at fault.
const Volume kVolumes[] = {
    {"Clusters4K", SomeEntries, {}},
    {"Clusters64K", SomeEntries, {.cluster_size = 65536, .is_late = true}},
    {"Sectors4K", SomeEntries, {.sector_size = 4096}},
    {"ScatteredNodes", SomeEntries, {.is_late = true, .is_scattered = true}},
    {"Version1", SomeEntries, {.version = 1}},
    {"ManyEntries", ManyEntries, {}},
    {"ManyEntriesWithStartsAsKeys", ManyEntries, {.is_late = true, .keys_are_starts = true}},
    {"ManyEntriesInVersion1", ManyEntries, {.version = 1}},
    {"Packed",
     PackedEntries,
     {.slabs = {kStored, kLz4, kZstd, kStored, kLz4, kZstd, kStored, kLz4, kZstd, kStored}}},
    {"PackedClusters64K", PackedEntries, {.cluster_size = 65536, .slabs = {kStored, kLz4, kZstd}}},
};

INSTANTIATE_TEST_SUITE_P(, RefsContents, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
