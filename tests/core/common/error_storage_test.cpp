#include "core/common/error_storage.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/common/error_record.h"
#include "core/common/error_text.h"
#include "core/common/file_errors.h"
#include "tests/simulated/command.h"

namespace {

using Common::Error;

constexpr Common::SourceFile kHere{0x123456789ABC0000, "tests/storage"};

// One error of each kind.
Error MakeChain() {
  Error plain({}, 0xFFF2);
  Error narrow(kHere.Stored(1, "Narrow"), 0x70001, "Caf\xE9");
  narrow.SetInner(plain);
  Error sizes = Common::CreateSectorSizeError(kHere.Stored(2, "Sizes"), {0x7002D, u"Sector size."},
                                              512, 4096, "X");
  sizes.SetInner(narrow);
  Error path = Common::CreateFileAccessDeniedError(kHere.Stored(3, "Path"), u"a\\\u00E9\xD83D");
  path.SetInner(sizes);
  Error context = Common::CreateLoaderContextError(
      kHere.Stored(4, "main"), {0x1480020, u"Context."}, u"loader.err", "GUID", "2024-01-02");
  context.SetInner(path);
  return context;
}

size_t Length(Error error) {
  size_t length = 0;
  for (; error.Code(); error = error.Inner()) ++length;
  return length;
}

Error Read(const std::string& bytes) {
  const std::vector<char> exact(bytes.begin(), bytes.end());  // shows a read behind the end
  return DeserializeErrorChain(exact.data(), int32_t(exact.size()));
}

std::string Stored(const Error& error) {
  const std::vector<uint8_t> bytes = SerializeErrorChain(error);
  return {bytes.begin(), bytes.end()};
}

TEST(ErrorStorage, AnotherReaderUnderstandsTheBytes) {
  // The compiler may know this file by its way from where the program lies.
  const auto here = std::filesystem::read_symlink("/proc/self/exe").replace_filename(__FILE__);
  const std::filesystem::path script = here.parent_path() / "read_stored_errors.py";
  const std::string text = Simulated::RunCommand(
      "PYTHONIOENCODING=utf-8:surrogatepass python3 '" + script.string() + "' in",
      Stored(MakeChain()));
  EXPECT_EQ(text, R"(0x1480020 at 0x123456789abc0004: Context.
  LoaderErrorFile W loader.err
  ErrorGUID A GUID
  DateTime A 2024-01-02
  $module A vantrel_efi32_307
  $file A tests/storage
  $func A main
  $line N 4
0x40014 at 0x123456789abc0003: Access to the file is denied.
  path W a\)"
                  "\xC3\xA9\xED\xA0\xBD"
                  R"(
  $module A vantrel_efi32_307
  $file A tests/storage
  $func A Path
  $line N 3
0x7002d at 0x123456789abc0002: Sector size.
  sourceSectorSize N 512
  targetSectorSize N 4096
  fileSystemType A X
  $module A vantrel_efi32_307
  $file A tests/storage
  $func A Sizes
  $line N 2
0x70001 at 0x123456789abc0001: Caf)"
                  "\xC3\xA9"
                  R"(
  $module A vantrel_efi32_307
  $file A tests/storage
  $func A Narrow
  $line N 1
0xfff2 at 0x0: 
  $module A vantrel_efi32_307
)");
}

TEST(ErrorStorage, CopyTellsTheSame) {
  const Error chain = MakeChain();
  const Error copy = chain.DeepCopy();
  EXPECT_NE(copy.Record(), chain.Record());
  EXPECT_EQ(Common::FormatErrorChain(copy), Common::FormatErrorChain(chain));
  EXPECT_EQ(Stored(copy), Stored(chain));
  EXPECT_EQ(Error().DeepCopy().Record(), nullptr);
  EXPECT_EQ(Stored(Error()), "\x01");
  EXPECT_EQ(Read("\x01").Record(), nullptr);
}

TEST(ErrorStorage, CopyWithoutMemoryIsStillAFailure) {
  Common::ErrorKind kind = Common::NoMessageKind;
  const Error error(Common::NewErrorRecord(kind, {}, 0x40001, sizeof(Common::ErrorRecord)));
  kind.GetMessage = [](std::u16string&, const Common::ErrorRecord*) { throw std::bad_alloc(); };
  EXPECT_TRUE(SerializeErrorChain(error).empty());
  EXPECT_EQ(error.DeepCopy().Code(), 0xFFF2u);
  // Operations on a mounted volume let failed allocations raise an error of their own.
  kind.GetMessage = [](std::u16string&, const Common::ErrorRecord*) { throw Error({}, 0x40006); };
  EXPECT_TRUE(SerializeErrorChain(error).empty());
  EXPECT_EQ(error.DeepCopy().Code(), 0xFFF2u);
}

TEST(ErrorStorage, MemoryOfTheCallerTakesWhatFits) {
  const std::string whole = Stored(MakeChain());
  for (const size_t capacity : {size_t{0}, size_t{100}, whole.size()}) {
    std::vector<char> memory(capacity);
    EXPECT_EQ(SerializeErrorChainStatic(MakeChain(), memory.data(), uint32_t(capacity)),
              whole.size());
    EXPECT_EQ(std::string(memory.begin(), memory.end()), whole.substr(0, capacity));
  }
}

TEST(ErrorStorage, CutDataKeepWhatWasComplete) {
  const std::string whole = Stored(MakeChain());
  size_t complete = 0;
  for (size_t size = 0; size <= whole.size(); ++size) {
    const size_t length = Length(Read(whole.substr(0, size)));
    EXPECT_GE(length, complete);
    complete = length;
  }
  EXPECT_EQ(complete, 5u);
  EXPECT_EQ(Length(Read(whole.substr(0, whole.size() - 1))), 4u);
}

TEST(ErrorStorage, ChangedBytesDoNoHarm) {
  const std::string whole = Stored(MakeChain());
  for (size_t i = 0; i < whole.size(); ++i) {
    for (const char value : {'\0', ',', 'A', 'N', 'W', '\xFF'}) {
      std::string damaged = whole;
      damaged[i] = value;
      const Error error = Read(damaged);
      EXPECT_LE(Length(error), 7u);
      Common::FormatErrorChain(error);  // looks at every property
    }
  }
}

TEST(ErrorStorage, OddPropertiesAreReadAsWritten) {
  using namespace std::string_literals;
  const std::string head =
      "\x01\x02\x00\x04\x00"
      "ABCDEFGHmessage\0"s;
  const auto text = [&](const std::string& properties) {
    return Common::FormatErrorChain(Read(head + properties));
  };
  const std::u16string start = u"Error 0x40002: message\n| line: 0x4847464544434241";
  EXPECT_EQ(text("\0"s), start);
  EXPECT_EQ(text("$line\0Atext\0\0"s), start + u"\n| $line: text");
  EXPECT_EQ(text("a\0Nxxxxxxxxa\0Asecond\0\0"s).substr(0, start.size()), start);
  EXPECT_EQ(text("a,b\0Atext\0\0"s), u"Success");
  EXPECT_EQ(text("a\0W\xFF\0\0"s), u"Success");
  EXPECT_EQ(text("a\0Btext\0\0"s), u"Success");
}

}  // namespace
