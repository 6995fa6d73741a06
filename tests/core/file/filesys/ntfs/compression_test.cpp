/*
 * Checks that decompressors give back what was stored, and that damaged data lead to nothing worse
 * than wrong bytes or Common::kFileCorrupted. The XPRESS and LZX tests send Contents() through a
 * Python script in Store() and read the result by way of a ResourceReader, in whole and in pieces.
 * The LZNT1 tests decode chunks written by hand or at random. Random numbers begin from a fixed
 * seed, so a failure repeats.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/common/file_errors.h"
#include "core/file/filesys/ntfs/lznt1.h"
#include "core/file/filesys/ntfs/resource_reader.h"
#include "tests/core/file/packed_data.h"
#include "tests/simulated/command.h"

namespace {

using namespace std::string_literals;
using ntfs::ResourceReader;

// As a compressor likes it, as it doesn't, and with calls as programs have them.
const std::string& Contents() {
  static const std::string contents = [] {
    std::string calls;
    // Eight bytes each: E8, a little-endian number from 0x300 to 0x3FF, and "abc". The number's
    // low byte wraps after 255.
    for (int i = 0; i < 20000; ++i) calls += "\xE8" + std::string(1, char(i)) + "\x03\0\0abc"s;
    return MakeText(300'000) + std::string(70'000, 'x') + MakeNoise(50'000) + calls + "end";
  }();
  return contents;
}

std::span<uint8_t> Bytes(std::string& text) {
  return {reinterpret_cast<uint8_t*>(text.data()), text.size()};
}

struct Format {
  const char* name;
  uint32_t chunk_size;
  std::unique_ptr<ntfs::WofDecompressor> (*create)();
};

// googletest finds this by its name, and PrintToStringParamName() makes the test names with it, so
// format names must keep to letters, digits and underscores.
void PrintTo(const Format& format, std::ostream* out) {
  *out << format.name;
}

// The reader's callback refers to `stored`, so that string must outlive the reader. The callback
// checks no bounds: the reader is told stored.size() and has to keep to it.
ResourceReader Reader(const Format& format, uint64_t size, const std::string& stored) {
  return {size, format.chunk_size, format.create(), stored.size(),
          [&](void* to, uint64_t offset, uint32_t count) {
            memcpy(to, stored.data() + offset, count);
          }};
}

std::string Read(ResourceReader& reader, uint64_t offset, uint32_t count) {
  std::string bytes(count, '?');
  uint32_t done = 0;
  reader.Read(bytes.data(), offset, count, &done);
  return bytes.substr(0, done);
}

class WofFormats : public testing::TestWithParam<Format> {
 protected:
  static std::string Store(const std::string& contents) {
    return Simulated::RunCommand(
        "python3 '" + Simulated::SourceFolder() + "/wof_data.py' " + GetParam().name, contents);
  }
};

TEST_P(WofFormats, ReadWhatAnotherCompressorStored) {
  const std::string& contents = Contents();
  const std::string stored = Store(contents);
  ResourceReader reader = Reader(GetParam(), contents.size(), stored);
  // Asks for one byte more than there is, to see that the reader stops at the end.
  EXPECT_TRUE(Read(reader, 0, uint32_t(contents.size()) + 1) == contents);
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    const uint32_t offset = random() % contents.size();
    const uint32_t count = random() % 100'000;
    EXPECT_TRUE(Read(reader, offset, count) == contents.substr(offset, count));
  }
  EXPECT_EQ(Read(reader, contents.size(), 1), "");
}

TEST_P(WofFormats, SurviveDamage) {
  const std::string contents = Contents().substr(280'000, 100'000);
  const std::string stored = Store(contents);
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    std::string damaged = stored;
    for (int changes = 1 + random() % 3; changes; --changes) {
      // About half of the changes go to the first 1000 bytes, so that the start, which tells where
      // the chunks lie, is hit often.
      damaged[random() % (random() % 2 ? 1000 : damaged.size())] = char(random());
    }
    if (random() % 4 == 0) damaged.resize(1 + random() % damaged.size());
    try {
      ResourceReader reader = Reader(GetParam(), contents.size(), damaged);
      // Damage may go unnoticed and give other bytes, but not fewer of them without an error.
      EXPECT_EQ(Read(reader, 0, uint32_t(contents.size())).size(), contents.size());
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), Common::kFileCorrupted.code);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(All, WofFormats,
                         testing::Values(Format{"XPRESS4K", 4096, ntfs::CreateXpressDecompressor},
                                         Format{"XPRESS8K", 8192, ntfs::CreateXpressDecompressor},
                                         Format{"XPRESS16K", 16384, ntfs::CreateXpressDecompressor},
                                         Format{"LZX", 32768, ntfs::CreateLzxDecompressor}),
                         testing::PrintToStringParamName());

struct Unit {
  const char* what;
  std::string stored;
  size_t size;
  std::string contents;  // zeros follow; "damaged" when it is
};

// A chunk's first two bytes tell its length - 1, and 0xB that it is compressed. Then come 8 tokens
// at a time, behind a byte that tells which are copies.
TEST(LZNT1, Decodes) {
  const std::string letters = "abcdefghijklmnopq";
  // In "repeats a byte", 02 marks the second token as a copy. Its value 0x0002 means 2 + 3 bytes
  // from 0 + 1 back, which makes six a's. Up to 16 bytes into a chunk the distance has 4 bits,
  // then 5: 0xF000 goes 16 back, 0x8000 goes 17. Some literals are split because a hex escape
  // would swallow the "a" behind it.
  const Unit kUnits[] = {
      {"nothing", "", 10, ""},
      {"only an end", "\0\0\0\0"s, 10, ""},
      {"ends between tokens", "\x03\xB0\0abc"s, 10, "abc"},
      {"repeats a byte", "\x03\xB0\x02"s + "a\x02\0"s, 10, "aaaaaa"},
      {"no more than is wanted", "\x03\xB0\x02"s + "a\x02\0"s, 3, "aaa"},
      {"16 letters back with 4 bits",
       "\x14\xB0\0"s + letters.substr(0, 8) + '\0' + letters.substr(8, 8) + "\x01\0\xF0"s, 20,
       letters.substr(0, 16) + "abc"},
      {"17 letters back with 5 bits",
       "\x15\xB0\0"s + letters.substr(0, 8) + '\0' + letters.substr(8, 8) + "\x02q\0\x80"s, 20,
       letters + "abc"},
      {"a chunk goes on after a short one", "\x01\xB0\0a\x01\xB0\0b"s, 4098,
       "a" + std::string(4095, '\0') + "b"},
      {"stored", "\xFF\x3F" + std::string(4096, 's') + "\x01\xB0\0b"s, 5000,
       std::string(4096, 's') + "b"},
      {"stored, and short at the end", "\x02\x30xyz\0\0\0"s, 10, "xyz"},
      {"stored, and short before another", "\x02\x30xyz\x01\xB0\0b"s, 5000, "damaged"},
      {"damage behind what is wanted", "\x02\x30xyz\x01\xB0\0b"s, 3, "xyz"},
      {"copies from before the chunk", "\x03\xB0\x02"s + "a\x02\x10"s, 10, "damaged"},
      {"half a copy", "\x02\xB0\x02"s + "a\x02"s, 10, "damaged"},
      {"longer than what is stored", "\x04\xB0\0abc"s, 10, "damaged"},
  };
  for (Unit unit : kUnits) {
    std::string decoded(unit.size, '?');
    try {
      ntfs::DecompressLZNT1(Bytes(unit.stored), Bytes(decoded));
      // Pads with zeros only if nothing was thrown. After an error `decoded` says "damaged", which
      // equals the contents just where that was expected.
      unit.contents.resize(unit.size);
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), Common::kFileCorrupted.code);
      decoded = "damaged";
    }
    EXPECT_TRUE(decoded == unit.contents) << unit.what;
  }
}

TEST(LZNT1, SurvivesAnything) {
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    std::string stored;
    while (stored.size() < 5000 && random() % 8) {
      const uint32_t length = random() % (random() % 2 ? 4096 : 30);
      // The low 12 bits hold the length - 1: 0x123 gives the bytes 23 B1, and the loop below adds
      // 0x124 bytes.
      stored += {char(length), char(0xB0 | length >> 8)};
      // Few bits in the first bytes make few copies, most of them near enough.
      for (uint32_t byte = 0; byte <= length; ++byte)
        stored += char(random() & random() & random());
    }
    // No room, a single byte, one chunk, and sixteen of them. The output isn't compared; what
    // counts is which error comes, if one does.
    std::string decoded(std::array{0, 1, 4096, 65536}[i % 4], '?');
    try {
      ntfs::DecompressLZNT1(Bytes(stored), Bytes(decoded));
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), Common::kFileCorrupted.code);
    }
  }
}

}  // namespace
