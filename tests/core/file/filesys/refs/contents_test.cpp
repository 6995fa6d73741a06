#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>

#include "core/common/error_text.h"
#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/refs_volume.h"

// Volumes must show exactly what was put in, however it lies on them.

namespace {

using Simulated::RefsEntry;
using Simulated::RefsOptions;
using Simulated::RefsVolume;

std::string Utf8(const char16_t* text) {
  std::string result;
  Common::Utf16ToUtf8(result, text);
  return result;
}

void ExpectNoError(file_object& object) {
  EXPECT_FALSE(object.HasError()) << Utf8(Common::FormatErrorChain(object.TakeError()).c_str());
}

std::string RandomBytes(size_t size) {
  static std::mt19937 random(size_t(4711));
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = char(random());
  return bytes;
}

// Text that repeats itself after a while, so that it can be packed.
std::string Text(size_t size) {
  std::string text;
  for (size_t i = 0; text.size() < size; ++i) text += std::to_string(i * i % 9999) + '\n';
  text.resize(size);
  return text;
}

std::string ReadAt(ri_file& file, uint64_t offset, size_t size) {
  std::string bytes(size + 1, '\0');
  uint32_t got = 0;
  file.Seek(offset);
  file.Read(bytes.data() + 1, uint32_t(size), &got);  // into memory that isn't aligned
  ExpectNoError(file);
  return bytes.substr(1, got);
}

void ExpectContent(ri_file& file, const std::string& content) {
  const size_t size = content.size();
  ASSERT_EQ(file.GetSize(), size);
  ASSERT_TRUE(ReadAt(file, 0, size + 1) == content);
  for (size_t piece = size / 7 + 1, i = 0; i < size; i += piece) {
    ASSERT_TRUE(ReadAt(file, i, piece) == content.substr(i, piece)) << "in order, at " << i;
  }
  for (size_t piece = size / 5 + 13, end = size; end != 0; end -= std::min(end, piece)) {
    const size_t start = end - std::min(end, piece);
    ASSERT_TRUE(ReadAt(file, start, end - start) == content.substr(start, end - start))
        << "backwards, at " << start;
  }
  for (size_t i = 0; i < 30 && size; ++i) {
    const size_t start = i * 7654321 % size;
    ASSERT_TRUE(ReadAt(file, start, 999) == content.substr(start, 999)) << "at " << start;
  }
}

void ExpectEntries(rio_dir& root, const std::vector<RefsEntry>& entries) {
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
    EXPECT_EQ(entry->TakeError().Code(), Common::kEndOfFile.code);
    EXPECT_EQ(found, expected);
  }
}

std::vector<RefsEntry> Entries(const RefsOptions& options) {
  const uint32_t cluster = options.version == 1 ? 16384 : options.cluster_size;
  std::string holes(20 * cluster, '\0');
  for (size_t i = 0; i < 20; i += 3) holes[i * cluster + 99] = 'x';
  std::string unwritten = RandomBytes(3 * cluster + 1234);
  unwritten.resize(7 * cluster + 17);

  std::vector<RefsEntry> entries{
      {u"boot", RefsEntry::kFolder},
      {u"boot/Größe und Ключ", RefsEntry::kFolder},
      {u"boot/Größe und Ключ/VMLinuz", {}, RandomBytes(3000000)},
      {u"empty"},
      {.path = u"boot/tiny", .content = "timeout=5", .is_inline = options.version != 1},
      {.path = u"boot/odd", .content = RandomBytes(77777), .extent_size = 2},
      {.path = u"unwritten", .content = unwritten, .valid_size = 3 * cluster + 1234},
      {.path = u"sums", .content = RandomBytes(500001), .extent_size = 7, .checksum_size = 8},
  };
  if (options.version != 1) {
    entries.push_back({.path = u"holes", .content = holes, .has_holes = true});
    entries.push_back({.path = u"holes2", .content = holes, .checksum_size = 4, .has_holes = true});
    entries.push_back({.path = u"sums4", .content = Text(500001), .checksum_size = 4});
    entries.push_back(
        {.path = u"boot/once", .content = RandomBytes(5000), .second_path = u"twice"});
  }
  return entries;
}

struct Volume {
  const char* name;
  RefsOptions options;
};

void PrintTo(const Volume& volume, std::ostream* out) {
  *out << volume.name;
}

class RefsContents : public testing::TestWithParam<Volume> {};

TEST_P(RefsContents, AreWhatWasPutIn) {
  const RefsOptions& options = GetParam().options;
  const std::vector<RefsEntry> entries = Entries(options);
  RefsVolume volume(entries, options);
  Common::Error reason;
  const FileSystemDriverRef driver = CreateReFSDriver(
      {.disk = &volume, .start = 0, .size = volume.GetLastBlock() + 1, .reason = &reason});
  ASSERT_TRUE(driver) << Utf8(Common::FormatErrorChain(reason).c_str());
  ExpectEntries(*driver->OpenRootDirectory(), entries);
}

const Volume kVolumes[] = {
    {"Clusters4K", {}},
    {"Clusters64K", {.cluster_size = 65536, .is_late = true}},
    {"Scattered", {.is_late = true, .is_scattered = true, .keys_are_starts = true}},
    {"Version1", {.version = 1}},
};

INSTANTIATE_TEST_SUITE_P(, RefsContents, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
