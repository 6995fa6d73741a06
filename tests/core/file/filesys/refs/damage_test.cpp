#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>

#include "core/common/file_errors.h"
#include "core/file/filesys/refs/checksum.h"
#include "tests/core/file/filesys/refs/refs_mount.h"

// Nothing on a volume is trusted, whatever its checksums say.

namespace {

using Simulated::RefsEntry;
using Simulated::RefsOptions;

constexpr uint32_t kNotFound = 0x40011, kCorrupted = 0x4000D;

TEST(RefsChecksums, AreThePublishedOnes) {
  EXPECT_EQ(refs::Crc64("123456789", 9), 0xAE8B14860A799888u);
  EXPECT_EQ(Simulated::RefsCrc64("123456789"), 0xAE8B14860A799888u);
  EXPECT_EQ(Simulated::RefsCrc32c("123456789"), 0xE3069283u);
}

TEST(RefsChecksums, OfOneKindDontAnswerForAnother) {
  MountedRefs mounted({});
  const auto run = mounted.driver->GetBuffer(0, 1);
  const std::string bytes(reinterpret_cast<const char*>(run.Data()), run.Size());
  refs::Checksum crc32c;
  crc32c.kind = refs::kCrc32c;
  crc32c.length = 4;
  crc32c.value = Simulated::RefsCrc32c(bytes);
  refs::Checksum crc64 = crc32c;
  crc64.kind = refs::kCrc64;
  crc64.length = 8;
  for (int i = 0; i < 2; ++i) {  // once computed, once noted
    EXPECT_NO_THROW(refs::VerifyChecksum(crc32c, run));
    EXPECT_THROW(refs::VerifyChecksum(crc64, run), Common::Error);
  }
}

// What opens the volume and reads all of it comes to: the label, then the first error's code.
std::string ReadAll(MountedRefs& mounted) {
  if (!mounted.root) {
    const uint32_t code = mounted.reason.Code();
    return code ? "refused " + std::to_string(code & 0xFF) : "not ReFS";
  }
  std::string result = mounted.Label();
  const auto check = [&](file_object& object, uint32_t usual = 0) {
    const uint32_t code = object.TakeError().Code();
    if (code != usual && result == mounted.Label()) result += " " + std::to_string(code & 0xFF);
  };
  const std::function<void(i_dir&, int)> walk = [&](i_dir& directory, int depth) {
    const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
    check(directory);
    if (!entry) return;
    for (; !entry->HasError(); entry->Next()) {
      entry->SymbolicLinkTarget();
      check(*entry);
      if (entry->FileType() >= kDirectory) {
        const std::unique_ptr<i_dir> inner(directory.OpenDir(entry.get()));
        check(directory);
        if (inner && depth < 3) walk(*inner, depth + 1);
        continue;
      }
      const std::unique_ptr<ri_file> file(directory.Open(entry.get(), true));
      check(directory);
      std::string content(100000, ' ');
      uint32_t got = 0;
      if (file) file->Read(content.data(), uint32_t(content.size()), &got);
      if (file) check(*file);
    }
    check(*entry, Common::kEndOfFile.code);
  };
  walk(*mounted.root, 0);
  return result;
}

using Change = std::function<void(std::string& page)>;

template <class T>
Change Put(size_t offset, T value) {
  return [=](std::string& page) { memcpy(&page.at(offset), &value, sizeof(value)); };
}

// Puts other bytes in the place of the first ones like these.
template <class T>
Change Replace(T from, T to) {
  return [=](std::string& page) {
    const size_t found = page.find(std::string(reinterpret_cast<const char*>(&from), sizeof(from)));
    if (found != page.npos) Put(found, to)(page);
  };
}

struct Pair {
  uint64_t first, second;
};

// Changes the value that begins with its own key.
template <class T>
Change PutInValue(Pair key, size_t offset, T value) {
  return [=](std::string& page) {
    std::string bytes(reinterpret_cast<const char*>(&key), sizeof(key));
    const size_t found = page.find(bytes + bytes);
    if (found != page.npos) Put(found + sizeof(key) + offset, value)(page);
  };
}

// A page is changed before its checksum is taken. Without a change one of its bytes gets damaged
// afterwards.
struct Damage {
  const char* what;
  const char* pages;  // how their names begin
  const char* result;
  Change change;
  uint32_t damaged_byte = 200;
};

void PrintTo(const Damage& damage, std::ostream* out) {
  *out << damage.what;
}

std::string ReadDamaged(const Damage& damage, uint32_t version) {
  RefsOptions options{.version = version};
  std::vector<RefsEntry> entries{
      {u"folder", RefsEntry::kFolder},
      {.path = u"folder/sums", .content = std::string(50000, 'x'), .checksum_size = 8}};
  if (version == 3) {
    entries.push_back({.path = u"moved", .content = std::string(50000, 'x'), .slab = 1});
    options.slabs = {{.compression = 1}};
  }
  options.change = [&](const std::string& name, uint64_t, std::string& page) {
    if (name.starts_with(damage.pages) && damage.change) damage.change(page);
  };
  MountedRefs mounted(entries, options);
  if (!damage.change) {
    mounted.volume.At(mounted.volume.Place(damage.pages) + damage.damaged_byte) ^= 1;
    mounted.Mount();
  }
  return ReadAll(mounted);
}

class DamagedRefs : public testing::TestWithParam<Damage> {};
class DamagedRefsV1 : public testing::TestWithParam<Damage> {};

TEST_P(DamagedRefs, IsFoundOut) {
  EXPECT_EQ(ReadDamaged(GetParam(), 3), GetParam().result);
}
TEST_P(DamagedRefsV1, IsFoundOut) {
  EXPECT_EQ(ReadDamaged(GetParam(), 1), GetParam().result);
}

constexpr char kSound[] = "Größe 3", kOlder[] = "Older", kRefused[] = "refused 13",
               kMissing[] = "refused 17", kForeign[] = "not ReFS", kUnreadable[] = "Größe 3 13";
constexpr uint64_t kSectors = 1 << 20;
// Records on the packed container.
constexpr Pair kPacked{10, 1ull << 32}, kPresence{10, 3ull << 32}, kChunks{10, 7ull << 32};

const Damage kDamages[] = {
    {"jump", "boot", kSound, {}, 1},
    {"boot checksum", "boot", kRefused, {}, 22},
    {"boot sector", "boot", kRefused, {}},
    {"name", "boot", kForeign, Put(3, 'X')},
    {"bytes behind the name", "boot", kForeign, Put(7, 'X')},
    {"identifier", "boot", kForeign, Put(16, 'X')},
    {"version", "boot", kForeign, Put(40, '\2')},
    {"sector size", "boot", kRefused, Put(32, 4096u)},
    {"cluster size", "boot", kRefused, Put(36, 4u)},
    {"huge cluster size", "boot", kRefused, Put(36, 0x800008u)},
    {"less than 512 MiB", "boot", kRefused, Put(24, kSectors - 131072)},
    {"no whole containers", "boot", kRefused, Put(24, kSectors - 8)},
    {"larger than the partition", "boot", kRefused, Put(24, kSectors + 131072)},
    {"short header", "boot", kRefused, Put(20, uint16_t(87))},
    {"long header", "boot", kRefused, Put(20, uint16_t(513))},

    {"first superblock", "superblock 0", kSound, {}},
    {"both superblocks", "superblock", kRefused, Put(0, 'X')},
    {"superblocks of another cluster", "superblock", kRefused, Put(32, uint64_t(5))},
    {"one checkpoint", "superblock", kRefused, Put(116, 1u)},
    {"too many checkpoints", "superblock", kRefused, Put(116, 0x20000001u)},
    {"checkpoint 0", "superblock", kRefused, Put(200, uint64_t(0))},
    {"checkpoint behind the end", "superblock", kRefused, Put(200, kSectors / 8 - 3)},

    {"newest checkpoint", "checkpoint 0", kOlder, {}},
    {"equal sequences", "checkpoint", kOlder, Put(96, uint64_t(7))},
    {"both checkpoints", "checkpoint", kRefused, Put(0, 'X')},
    {"12 roots", "checkpoint 0", kRefused, Put(144, 12u)},
    {"root outside", "checkpoint 0", kRefused, Put(148 + 12 * 4, 4000u)},

    {"object table", "node 2", kRefused, {}},
    {"another table's node", "node 2", kRefused, Put(72, uint64_t(3))},
    {"another node", "node 2", kRefused, Put(32, uint64_t(3))},
    {"no label table", "node 2", kMissing, Replace<Pair>({0, 0x500}, {0, 0x501})},
    {"no upcase table", "node 2", kMissing, Replace<Pair>({0, 7}, {0, 8})},
    {"missing folder", "node 2", "Größe 3 17", Replace<Pair>({0, 0x701}, {0, 0x702})},
    {"order of containers", "node b", kRefused, Replace<Pair>({3, 1ull << 32}, {2, 1ull << 32})},

    {"index outside", "node 600", kUnreadable, Put(80, 0x4000u)},
    {"slots outside", "node 600", kUnreadable, Put(88 + 16, 0x4000u)},
    {"too many slots", "node 600", kUnreadable, Put(88 + 20, 0x40000001u)},
    {"records outside", "node 600", kUnreadable, Put(88 + 4, 0x4000u)},
    {"record outside", "node 600", kUnreadable, Put(88 + 36, 0x4000u)},
    {"key inside the header", "node 600", kUnreadable, Put(88 + 36 + 4, uint16_t(15))},
    {"value outside", "node 600", kUnreadable, Put(88 + 36 + 12, 0x4000u)},

    {"data", "folder/sums", kUnreadable, {}},
    {"data that may not be there", "node 600", "Größe 3 14", Replace<uint64_t>(0x180050, 0x180040)},
    {"unknown compression", "node b", kUnreadable, PutInValue(kPacked, 48, 3u)},
    {"chunks of no size", "node b", kUnreadable, PutInValue(kPacked, 52, 0u)},
    {"huge chunks", "node b", kUnreadable, PutInValue(kPacked, 52, 0x80000000u)},
    {"range that lies nowhere", "node b", kUnreadable, PutInValue(kPacked, 144, uint64_t(1) << 40)},
    {"range of the container itself", "node b", kUnreadable,
     PutInValue(kPacked, 144, uint64_t(10 * 2 * 16384))},
    {"presence bits that end before the file", "node e", kUnreadable,
     // The value's length, which the record tells in front of the key.
     Replace<std::array<uint32_t, 5>>({48 + 2048, 10, 0, 0, 3}, {48 + 1, 10, 0, 0, 3})},
    {"cluster without data", "node e", kUnreadable, PutInValue(kPresence, 49, '\x7F')},
    {"empty chunk", "node e", kUnreadable, PutInValue(kChunks, 64 + 4, 0u)},
    {"chunk longer than its contents", "node e", kUnreadable, PutInValue(kChunks, 64 + 4, 99999u)},
    {"too many chunks", "node e", kUnreadable, PutInValue(kChunks, 52, 0x40000003u)},
    {"chunk that unpacks to more", "node e", kUnreadable, PutInValue(kChunks, 24, uint64_t(40000))},
};

INSTANTIATE_TEST_SUITE_P(, DamagedRefs, testing::ValuesIn(kDamages));

const Damage kDamagesV1[] = {
    {"boot checksum", "boot", kRefused, {}, 22},
    {"cluster size", "boot", kRefused, Put(36, 8u)},
    {"first superblock", "superblock 0", kSound, {}},
    {"both superblocks", "superblock", kRefused, Put(0, 'X')},
    {"checkpoint behind the end", "superblock", kRefused, Put(168, kSectors / 32 - 3)},
    {"newest checkpoint", "checkpoint 0", kOlder, {}},
    {"equal sequences", "checkpoint", kOlder, Put(64, uint64_t(7))},
    {"kind of the newest checkpoint", "checkpoint 0", kRefused, Put(88, 5u)},
    {"place of the root", "checkpoint 0", kRefused, Put(92, 16361u)},
    {"another table's node", "node 2", kRefused, Put(24, uint64_t(3))},
    {"no volume table", "node 2", kMissing, Replace<Pair>({0, 0x500}, {0, 0x501})},
    {"no upcase table", "node 500", kRefused, Replace<uint64_t>(0x530, 0x531)},
    {"slot with high bits", "node 600", kUnreadable,
     [](std::string& page) { page[page.find_last_not_of('\0') + 2] = 1; }},
    {"data", "folder/sums", kUnreadable, {}},
    {"extent behind the end", "node 701", kUnreadable, PutInValue({0, 4}, 16, kSectors / 32 - 6)},
    {"checksums of another length", "node 701", kUnreadable, PutInValue({0, 4}, 28, 24u)},
    {"hole in a file", "node 701", kUnreadable,
     [](std::string& page) {
       PutInValue({0, 4}, 0, uint64_t(1))(page);
       Replace<Pair>({0, 4}, {1, 4})(page);
     }},
};

INSTANTIATE_TEST_SUITE_P(, DamagedRefsV1, testing::ValuesIn(kDamagesV1));

// For a long hunt, run it with --gtest_shuffle --gtest_repeat=1000: each round has other damage.
TEST(RefsDamage, AtRandomEndsInAnError) {
  std::mt19937 random(uint32_t(testing::UnitTest::GetInstance()->random_seed()));
  for (int round = 0; round < 60; ++round) {
    RefsOptions options{.version = round % 3 ? 3u : 1u, .is_late = round % 2 != 0};
    options.slabs = {{.compression = 1}};
    std::string content(60000, 'x');
    content.replace(20000, 20000, 20000, '\0');
    std::vector<RefsEntry> entries{
        {u"folder", RefsEntry::kFolder},
        {u"folder/link", RefsEntry::kLink, "", u"\\??\\C:"},
        {u"mount", RefsEntry::kMountPoint, "", u"\\??\\C:"},
        {.path = u"sums", .content = content, .extent_size = 1, .checksum_size = 8}};
    if (options.version == 3) {
      entries.push_back({.path = u"twice", .content = "x", .second_path = u"b", .is_inline = true});
      entries.push_back({.path = u"holes", .content = content, .has_holes = true});
      entries.push_back({.path = u"packed", .content = content, .slab = 1});
    }
    options.change = [&](const std::string&, uint64_t, std::string& page) {
      if (random() % 12) return;
      const size_t used = page.find_last_not_of('\0') + 1;
      const char changes[] = {0, 1, -1, '\x7F', char(random())};
      // Most of what matters lies in front.
      page[random() % (random() % 2 ? used : std::min<size_t>(used, 400))] = changes[random() % 5];
    };
    MountedRefs mounted(entries, options);
    ReadAll(mounted);
  }
}

// Sets four bytes so that the page gets this CRC-32C: each of their bits changes it in a way of its
// own.
void ForceCrc32c(std::string& page, size_t place, uint32_t wanted) {
  Put(place, 0u)(page);
  const uint32_t base = Simulated::RefsCrc32c(page);
  std::vector<Pair> bits;  // what they change, and which they are; each with a top bit of its own
  uint32_t missing = base ^ wanted;
  uint32_t found = 0;
  for (uint32_t i = 0; i < 32; ++i) {
    Put(place, 1u << i)(page);
    Pair bit{Simulated::RefsCrc32c(page) ^ base, 1u << i};
    for (const Pair& other : bits) {
      if ((bit.first ^ other.first) < bit.first) {
        bit.first ^= other.first;
        bit.second ^= other.second;
      }
    }
    bits.push_back(bit);
    std::sort(bits.begin(), bits.end(), [](auto& a, auto& b) { return a.first > b.first; });
  }
  for (const Pair& bit : bits) {
    if ((missing ^ bit.first) < missing) {
      missing ^= uint32_t(bit.first);
      found ^= uint32_t(bit.second);
    }
  }
  Put(place, found)(page);
}

// With right checksums all the way.
TEST(RefsLoop, EndsWhereANodeLeadsBackToItself) {
  constexpr uint32_t kCrc = 0x12345678;
  std::vector<RefsEntry> entries{{u"folder", RefsEntry::kFolder}};
  for (int i = 0; i < 200; ++i) {
    const std::string name = "folder/" + std::to_string(i);
    entries.push_back({std::u16string(name.begin(), name.end())});
  }
  int branches = 0;
  MountedRefs mounted(entries,
                      {.change = [&](const std::string& name, uint64_t cluster, std::string& page) {
                        const size_t record = 88 + 36;
                        if (name != "node 701" || page[record + 8] != 2) return;
                        ++branches;
                        const size_t reference = record + uint8_t(page[record + 10]);
                        for (uint64_t i = 0; i < 4; ++i) Put(reference + i * 8, cluster + i)(page);
                        Put(reference + 40, uint64_t(kCrc))(page);
                        ForceCrc32c(page, 40, kCrc);
                        ASSERT_EQ(Simulated::RefsCrc32c(page), kCrc);
                      }});
  EXPECT_EQ(branches, 1);
  EXPECT_EQ(ReadAll(mounted), "Größe 3 13");
}

}  // namespace
