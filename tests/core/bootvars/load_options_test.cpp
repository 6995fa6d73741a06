#include "core/bootvars/load_options.h"

#include "tests/core/bootvars/boot_machine.h"

namespace {

using Uefi::ByteReader;
using Uefi::Bytes;
using Uefi::LoadOptions;

constexpr efi::Guid kPartition{
    0x11223344, 0x5566, 0x7788, {0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF, 0x00}};

Common::Error Read(LoadOptions& options, const std::string& value) {
  const Bytes bytes = ToBytes(value);
  ByteReader reader(bytes);
  return options.Fill(reader);
}

class LoadOptionsOfRealEntries : public BootMachine {};

TEST_F(LoadOptionsOfRealEntries, ComeBackByteForByte) {
  // Some firmware leaves bytes behind the path that are still part of its list.
  Add(u"Boot0005",
      "01000000070041000000"
      "7FFF0400"
      "AABBCC");
  for (const auto& variable : firmware.variables.all) {
    if (variable.name == u"BootOrder") continue;
    const Bytes value = ToBytes(variable.value);
    ByteReader reader(value);
    LoadOptions options;
    Bytes written;
    EXPECT_EQ(options.Fill(reader).Code(), 0u);
    EXPECT_EQ(options.Serialize(written).Code(), 0u);
    written.insert(written.end(), reader.Rest().begin(), reader.Rest().end());
    EXPECT_EQ(written, value);
  }
}

TEST_F(LoadOptionsOfRealEntries, TellFileAndPartition) {
  LoadOptions options;
  ASSERT_EQ(Read(options, Value(u"Boot0004")).Code(), 0u);
  std::u16string path;
  efi::Guid guid;
  uint64_t start = 0;
  uint64_t size = 0;
  uint32_t number = 0;
  uint32_t type = 0;
  EXPECT_EQ(options.GetDescription(), u"Temp entry");
  EXPECT_EQ(options.GetPath(path).Code(), 0u);
  EXPECT_EQ(path, u"\\loader.efi");
  EXPECT_EQ(options.GetPartitionGUID(guid).Code(), 0u);
  EXPECT_EQ(guid, kPartition);
  EXPECT_EQ(options.GetPartitionNumber(number).Code(), 0u);
  EXPECT_EQ(number, 1u);
  EXPECT_EQ(options.GetPartitionStart(start).Code(), 0u);
  EXPECT_EQ(start, 2048u);
  EXPECT_EQ(options.GetPartitionSize(size).Code(), 0u);
  EXPECT_EQ(size, 100'000u);
  EXPECT_EQ(options.GetDiskType(type).Code(), 0u);
  EXPECT_EQ(type, Uefi::kGptDisk);
  EXPECT_EQ(options.GetNtSignature(number).Code(), 0x12F0007u);
  EXPECT_EQ(options.Verify().Code(), 0u);
}

TEST_F(LoadOptionsOfRealEntries, AreBuiltFromTheSameFacts) {
  LoadOptions options;
  options.SetDescription(u"Temp entry");
  options.SetPartitionNumber(1);
  options.SetPartitionStart(2048);
  options.SetPartitionSize(100'000);
  options.SetPartitionGUID(kPartition);
  options.SetPath(u"\\a longer name that is replaced");
  options.SetPath(u"\\loader.efi");
  Bytes written;
  EXPECT_EQ(options.Serialize(written).Code(), 0u);
  // The firmware finds the disk by its partition, so the nodes that lead to it aren't needed.
  std::string expected = Value(u"Boot0004");
  expected.erase(expected.find("\x02\x01\x0C"), 18);
  expected[4] -= 18;
  EXPECT_EQ(written, ToBytes(expected));
}

TEST(LoadOptions, DamageIsFound) {
  const struct {
    const char* record;
    uint32_t code;
  } cases[] = {
      {"010000", 0x12F000D},            // no header
      {"0100000000004100", 0x12F000D},  // a description without end
      {"01000000000041000000", 0},      // no path
      {"0100000004000000"
       "7FFF0400",
       0},  // an empty one
      {"0100000004000000"
       "7FFF04",
       0x12F000D},  // a node without its header
      {"0100000004000000"
       "02010C00D041030A",
       0x12F000D},  // … without its end
      {"0100000003000000"
       "7FFF0400",
       0x12F0005},  // longer than the list
      {"0100000002000000"
       "7FFF0200",
       0x12F000D},  // shorter than its header
      {"0100000002000000"
       "02010200",
       0x12F000D},  //
      {"0100000006000000"
       "040406004100",
       0x12F000D},  // a file name without end
      {"0100000004000000"
       "04040400",
       0x12F000D},  // no file name
      {"0100000008000000"
       "0401080001000000",
       0x12F000D},  // a partition cut short
      {"0100000008000000"
       "7FFF0400"
       "AABBCC",
       0x12F000D},  // a list cut short
      {"010000000C000000"
       "7FFF0400"
       "02010200"
       "7FFF0400",
       0},  // no node behind a whole path
  };
  for (const auto& [record, code] : cases) {
    LoadOptions options;
    EXPECT_EQ(Read(options, FromHex(record)).Code(), code) << record;
  }
}

TEST(LoadOptions, ThatCannotStartAreRefused) {
  LoadOptions options;
  std::u16string path;
  uint32_t number;
  EXPECT_EQ(options.GetPath(path).Code(), 0x12F0005u);
  EXPECT_EQ(options.GetPartitionNumber(number).Code(), 0x12F0005u);
  EXPECT_EQ(options.Verify().Code(), 0x12F000Du);  // no description
  options.SetDescription(u"Disk");
  EXPECT_EQ(options.Verify().Code(), 0u);

  LoadOptions mbr = options;
  options.SetPartitionNumber(2);
  options.SetPath(u"");
  EXPECT_EQ(options.Verify().Code(), 0x12F000Du);
  options.SetPath(u"\\a.efi");
  EXPECT_EQ(options.Verify().Inner().Code(), 0x12F0007u);  // a GPT partition without its GUID
  options.SetPartitionGUID(kPartition);
  EXPECT_EQ(options.Verify().Code(), 0u);

  mbr.SetNtSignature(0x12345678);
  mbr.SetPath(u"\\a.efi");
  EXPECT_EQ(mbr.Verify().Code(), 0u);
  EXPECT_EQ(mbr.GetNtSignature(number).Code(), 0u);
  EXPECT_EQ(number, 0x12345678u);
  EXPECT_EQ(mbr.FixHardDriveDevicePathFromTemplate(options).Code(), 0u);
  efi::Guid guid;
  EXPECT_EQ(mbr.GetPartitionGUID(guid).Code(), 0u);
  EXPECT_EQ(guid, kPartition);
  EXPECT_EQ(mbr.FixHardDriveDevicePathFromTemplate({}).Code(), 0x12F0005u);
}

TEST(LoadOptions, PathsThatDoNotFitTheirLengthAreRefused) {
  LoadOptions options;
  Bytes written;
  options.SetPath(std::u16string(32'762, u'a'));  // with the path's end 65,534 bytes
  EXPECT_EQ(options.Serialize(written).Code(), 0u);
  LoadOptions read;
  ByteReader reader(written);
  EXPECT_EQ(read.Fill(reader).Code(), 0u);
  written.clear();
  for (const size_t length : {32'763, 32'766, 70'000}) {
    options.SetPath(std::u16string(length, u'a'));
    EXPECT_EQ(options.Serialize(written).Code(), 0x12F000Du);
  }
  EXPECT_TRUE(written.empty());
}

}  // namespace
