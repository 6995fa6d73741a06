#include <gtest/gtest.h>
#include <zlib.h>

#include "core/file/gzip_input.h"
#include "core/file/xz_input.h"
#include "tests/core/file/packed_data.h"
#include "tests/simulated/command.h"

namespace {

using Simulated::RunCommand;

const std::string kGzipHeader("\x1F\x8B\x08\0\0\0\0\0\0\x03", 10);

struct Format {
  const char* command;
  unpacking_file* (*open)(i_file* source);
  uint32_t trailer;  // bytes behind the packed data that belong to it

  friend void PrintTo(const Format& format, std::ostream* out) { *out << format.command; }
};

class Unpacking : public testing::TestWithParam<Format> {};

INSTANTIATE_TEST_SUITE_P(, Unpacking,
                         testing::Values(Format{"gzip -1", InputZStream, 8},
                                         Format{"gzip -6", InputZStream, 8},
                                         Format{"gzip -9", InputZStream, 8},
                                         Format{"xz --check=none", InputXZStream, 0},
                                         Format{"xz --check=crc32", InputXZStream, 0},
                                         Format{"xz --check=crc64", InputXZStream, 0},
                                         Format{"xz --check=sha256", InputXZStream, 0},
                                         Format{"xz --x86 --lzma2=preset=6", InputXZStream, 0},
                                         Format{"xz --block-size=65536", InputXZStream, 0}));

TEST_P(Unpacking, DeliversTheFirstPartAndFindsWhatFollows) {
  for (const size_t size : {0, 1, 300000}) {
    const std::string text = MakeText(size);
    const std::string packed = RunCommand(GetParam().command, text);
    const std::string both = packed + RunCommand(GetParam().command, "second part");
    for (const uint32_t piece : {1u, 997u, 65536u, 300000u, 400000u}) {
      if (piece == 1 && size > 1) continue;
      buf_ifile<char> source = Source(both);
      const std::unique_ptr<unpacking_file> file(GetParam().open(&source));
      EXPECT_TRUE(ReadAll(*file, piece) == text) << size << " in pieces of " << piece;
      EXPECT_FALSE(file->HasError());
      EXPECT_TRUE(file->ReachedEnd());
      EXPECT_EQ(source.SeekCur(0) - file->UnusedInput() + GetParam().trailer, packed.size());
    }
  }
}

TEST_P(Unpacking, ReportsASourceThatEndsEarly) {
  const std::string text = MakeText(300000);
  const std::string packed = RunCommand(GetParam().command, text);
  const std::string half = packed.substr(0, packed.size() / 2);
  buf_ifile<char> source = Source(half);
  const std::unique_ptr<unpacking_file> file(GetParam().open(&source));
  const std::string read = ReadAll(*file, 1000);
  EXPECT_TRUE(text.starts_with(read));
  EXPECT_GT(read.size(), 50000u);
  EXPECT_FALSE(file->ReachedEnd());
  EXPECT_EQ(ReadAll(*file, 1000), "");
  const Common::Error error = file->TakeError();
  EXPECT_EQ(error.Code(), 0x40001u);
  EXPECT_EQ(error.Inner().Code(), 0x40002u);
}

// Every truncation is told. Other damage may give an error or other data, but always an end.
TEST(UnpackingDamage, Ends) {
  const std::string text = MakeText(3000);
  for (const Format& format :
       {Format{"gzip", InputZStream, 8}, Format{"xz -0", InputXZStream, 0}}) {
    const std::string packed = RunCommand(format.command, text);
    std::mt19937 random(2);
    for (size_t i = 0; i < packed.size() + 2000; ++i) {
      const bool cut = i < packed.size();
      std::string damaged = packed.substr(0, i);
      if (!cut) damaged[random() % packed.size()] ^= char(1 << random() % 8);
      buf_ifile<char> source = Source(damaged);
      try {
        const std::unique_ptr<unpacking_file> file(format.open(&source));
        const std::string read = ReadAll(*file, 4000);
        EXPECT_NE(file->HasError(), file->ReachedEnd());
        if (cut) {
          EXPECT_TRUE(text.starts_with(read));
          EXPECT_EQ(file->ReachedEnd(), i + format.trailer >= packed.size());
        }
      } catch (const Common::Error& error) {
        EXPECT_TRUE(error.Code() == 0x40002 || (!cut && error.Code() == 0x4000D));
      }
    }
  }
}

TEST(GzipInput, SkipsEveryOptionalField) {
  const std::string text = MakeText(5000);
  const std::string extra(32750, 'x');  // the name goes past the first buffer
  std::string header = kGzipHeader;
  header[3] = 0x1F;
  header += char(extra.size() & 0xFF);
  header += char(extra.size() >> 8);
  header += extra + std::string("a longer name\0a comment\0", 24);
  const uLong crc = crc32(0, reinterpret_cast<const Bytef*>(header.data()), header.size());
  header += char(crc & 0xFF);
  header += char(crc >> 8 & 0xFF);
  const std::string packed = header + RunCommand("gzip -n", text).substr(10);
  EXPECT_EQ(RunCommand("gzip -dc", packed), text);
  buf_ifile<char> source = Source(packed);
  const std::unique_ptr<unpacking_file> file(InputZStream(&source));
  EXPECT_EQ(ReadAll(*file, 1000), text);
}

TEST(GzipInput, RefusesWhatIsNoGzipFile) {
  const struct {
    std::string source;
    uint32_t code;
  } cases[] = {
      {"", 0x40002},
      {"\x1F", 0x40002},
      {"BZ", 0x4000D},
      {std::string("\x1F\x8B\x07\0\0\0\0\0\0\0", 10), 0x4000D},
      {std::string("\x1F\x8B\x08\x20\0\0\0\0\0\0", 10), 0x4000D},
      {std::string("\x1F\x8B\x08\x08\0\0\0\0\0\0name", 14), 0x40002},
  };
  for (const auto& row : cases) {
    buf_ifile<char> source = Source(row.source);
    try {
      delete InputZStream(&source);
      ADD_FAILURE() << "taken";
    } catch (const Common::Error& error) {
      EXPECT_EQ(error.Code(), row.code);
    }
  }
}

TEST(XzInput, TellsDamageFromWhatItCannotRead) {
  const std::string packed = RunCommand("xz --check=crc32", MakeText(1000));
  std::string damaged = packed;
  damaged[damaged.size() / 2] ^= 1;
  // Check 2 is reserved: the flags in header and footer name it, with their own checksums mended.
  std::string unknown_check = packed;
  const auto name_check = [&](size_t flags, size_t checksum, size_t from, size_t length) {
    unknown_check[flags + 1] = 2;
    const uint32_t crc =
        uint32_t(crc32(0, reinterpret_cast<const Bytef*>(&unknown_check[from]), length));
    memcpy(&unknown_check[checksum], &crc, 4);
  };
  name_check(6, 8, 6, 2);
  name_check(packed.size() - 4, packed.size() - 12, packed.size() - 8, 6);
  const struct {
    std::string source;
    uint32_t code;
  } cases[] = {{damaged, 0x4000D}, {unknown_check, 0x4000E}, {"no such data at all", 0x4000E}};
  for (const auto& row : cases) {
    buf_ifile<char> source = Source(row.source);
    const std::unique_ptr<unpacking_file> file(InputXZStream(&source));
    ReadAll(*file, 1000);
    EXPECT_EQ(file->TakeError().Code(), row.code);
  }
}

}  // namespace
