#include "core/bootvars/boot_entry.h"

#include "core/common/error_record.h"
#include "tests/core/bootvars/boot_machine.h"
#include "tests/simulated/calls.h"

namespace {

using Uefi::BootEntry;
using Uefi::Bytes;
using Uefi::LoadOptions;

class BootEntryOfAMachine : public BootMachine {
 protected:
  boost::shared_ptr<LoadOptions> Options(BootEntry& entry) {
    boost::shared_ptr<LoadOptions> options;
    EXPECT_EQ(entry.GetLoadOptions(options).Code(), 0u);
    return options;
  }
};

TEST_F(BootEntryOfAMachine, ChangesReachTheFirmwareOnCommit) {
  firmware.variables.Find(u"Boot0001")->attributes = 3;
  const std::string before = Value(u"Boot0001");
  BootEntry entry(1);
  Bytes info;
  EXPECT_EQ(entry.GetAdditionalInfo(info).Code(), 0u);
  EXPECT_EQ(info, ToBytes(before.substr(before.size() - 16)));
  EXPECT_EQ(entry.SetAdditionalInfo(ToBytes("new")).Code(), 0u);
  EXPECT_EQ(Value(u"Boot0001"), before);
  EXPECT_EQ(entry.Commit().Code(), 0u);
  EXPECT_EQ(Value(u"Boot0001"), before.substr(0, before.size() - 16) + "new");
  EXPECT_EQ(firmware.variables.Find(u"Boot0001")->attributes, 3u);
}

TEST_F(BootEntryOfAMachine, ChangesToAnEntryWithoutAPathAreKept) {
  Add(u"Boot0005",
      "01000000000041000000"
      "AA");
  BootEntry entry(5);
  Options(entry)->SetDescription(u"B");
  EXPECT_EQ(entry.SetAdditionalInfo({0xBB}).Code(), 0u);
  EXPECT_EQ(entry.Commit().Code(), 0u);
  EXPECT_EQ(Value(u"Boot0005"), FromHex("01000000000042000000"
                                        "BB"));
}

TEST_F(BootEntryOfAMachine, ANewOneIsFilledBeforeItExists) {
  BootEntry entry(0x2B);
  Bytes info;
  const Common::Error missing = entry.GetAdditionalInfo(info);
  EXPECT_EQ(missing.Code(), 0x12F0008u);
  std::u16string message;
  missing.Record()->kind->GetMessage(message, missing.Record());
  EXPECT_EQ(message, u"Boot entry 'Boot002b' cannot be found.");
  EXPECT_EQ(entry.Remove().Code(), 0x12F0008u);

  EXPECT_EQ(entry.SetAdditionalInfo({0xBB}).Code(), 0u);
  EXPECT_EQ(entry.Commit().Code(), 0x12F000Du);  // it still lacks a description
  Options(entry)->SetDescription(u"B");
  EXPECT_FALSE(entry.IsExist());
  EXPECT_EQ(entry.Commit().Code(), 0u);
  EXPECT_TRUE(entry.IsExist());
  EXPECT_EQ(Value(u"Boot002B"), FromHex("01000000000042000000"
                                        "BB"));
  EXPECT_EQ(firmware.variables.Find(u"Boot002B")->attributes, 7u);

  EXPECT_EQ(entry.Remove().Code(), 0u);
  EXPECT_FALSE(entry.IsExist());
  EXPECT_FALSE(firmware.variables.Find(u"Boot002B"));
}

TEST_F(BootEntryOfAMachine, CopiesAreIndependent) {
  const std::string original = Value(u"Boot0004");
  BootEntry entry(4);
  BootEntry copy(5);
  BootEntry other(6);
  EXPECT_EQ(entry.CloneData(copy).Code(), 0u);
  EXPECT_EQ(other.SetLoadOptions(*Options(entry)).Code(), 0u);
  Options(copy)->SetPath(u"\\other.efi");
  Options(other)->SetPartitionNumber(7);
  EXPECT_EQ(entry.Commit().Code(), 0u);
  EXPECT_EQ(copy.Commit().Code(), 0u);
  EXPECT_EQ(Value(u"Boot0004"), original);
  EXPECT_NE(Value(u"Boot0005"), original);
  EXPECT_EQ(BootEntry(9).CloneData(copy).Code(), 0x12F000Fu);
}

TEST_F(BootEntryOfAMachine, LowerCaseNamesAreFoundSecond) {
  Add(u"Boot000a", "01000000000041000000");
  BootEntry lower(10);
  EXPECT_TRUE(lower.GetCaseVariants().empty());
  EXPECT_EQ(lower.SetAdditionalInfo({0xBB}).Code(), 0u);
  EXPECT_EQ(lower.Commit().Code(), 0u);
  EXPECT_EQ(Value(u"Boot000a"), FromHex("01000000000041000000"
                                        "BB"));
  EXPECT_FALSE(firmware.variables.Find(u"Boot000A"));

  Add(u"Boot000A", "01000000000042000000");
  BootEntry upper(10);
  const Uefi::BootEntries variants = upper.GetCaseVariants();
  ASSERT_EQ(variants.size(), 1u);
  EXPECT_EQ(Options(upper)->GetDescription(), u"B");
  EXPECT_EQ(Options(*variants.front())->GetDescription(), u"A");
}

TEST_F(BootEntryOfAMachine, DamagedOnesAreNeverWritten) {
  Add(u"Boot0005",
      "0100000008000000"
      "7FFF0400"
      "AABBCC");
  BootEntry entry(5);
  Simulated::Calls<&efi::RuntimeServices::SetVariable> writes(firmware.runtime);
  EXPECT_EQ(entry.SetAdditionalInfo({}).Code(), 0x12F000Du);
  EXPECT_EQ(entry.Commit().Code(), 0x12F000Du);
  EXPECT_EQ(entry.Rewrite().Code(), 0u);
  EXPECT_EQ(writes.made.size(), 0u);
}

// Each kind of variable is read in this way.
TEST_F(BootEntryOfAMachine, LargeValuesAreReadWhileTheirSizeGrows) {
  Simulated::Calls<&efi::RuntimeServices::GetVariable> reads(firmware.runtime);
  const std::string head = FromHex("01000000000041000000");
  firmware.variables.all.push_back(
      {u"Boot0005", efi::kGlobalVariableGuid, 7, head + std::string(5000, 'x')});
  Bytes info;
  EXPECT_EQ(BootEntry(5).GetAdditionalInfo(info).Code(), 0u);
  EXPECT_EQ(info.size(), 5000u);
  EXPECT_EQ(reads.made.size(), 2u);

  reads.Fail(1, efi::kBufferTooSmall);  // without a larger size
  EXPECT_EQ(BootEntry(4).GetAdditionalInfo(info).Code(), 1u);
  EXPECT_EQ(reads.made.size(), 3u);
}

TEST_F(BootEntryOfAMachine, AFailedWriteIsNotTakenForTheFirmwaresValue) {
  Simulated::Calls<&efi::RuntimeServices::SetVariable> writes(firmware.runtime);
  const Bytes before = ToBytes(Value(u"Boot0004"));
  BootEntry entry(4);
  EXPECT_EQ(entry.SetAdditionalInfo(ToBytes("new")).Code(), 0u);
  writes.Fail(1, efi::kOutOfResources);
  EXPECT_EQ(entry.Commit().Code(), 0x12F000Eu);
  Bytes value;
  EXPECT_EQ(entry.GetRawData(value).Code(), 0u);
  EXPECT_EQ(value, before);
  writes.Fail(1, efi::kDeviceError);
  EXPECT_EQ(entry.Remove().Code(), 1u);
  EXPECT_TRUE(entry.IsExist());
  EXPECT_EQ(entry.Commit().Code(), 0u);
  EXPECT_TRUE(Value(u"Boot0004").ends_with("new"));
}

TEST_F(BootEntryOfAMachine, IsShownAsText) {
  std::u16string text;
  EXPECT_EQ(BootEntry(4).Dump(text).Code(), 0u);
  EXPECT_TRUE(
      text.starts_with(u"---- 4 ----\r\n"
                       u"Description: Temp entry\r\n"
                       u"Path: \\loader.efi\r\n"
                       u"GUID: 11223344-5566-7788-99AA-BBCCDDEEFF00\r\n"
                       u"Partition number: 1\r\n"
                       u"Begin: 2048\r\n"
                       u"Partition Size: 100000\r\n"
                       u"\r\n----------------\r\n\r\n"
                       u"Hex dump:\r\n01 00 00 00 5C 00 "));
  EXPECT_TRUE(text.ends_with(u" 7F FF 04 00 \r\n"));
  text.clear();
  EXPECT_EQ(BootEntry(0).Dump(text).Code(), 0u);
  EXPECT_NE(text.find(u"Path: Unknown\r\nGUID: Unknown\r\nPartition number: Unknown\r\n"
                      u"Begin: Unknown\r\nPartition Size: Unknown\r\n"),
            text.npos);
  text.clear();
  EXPECT_EQ(BootEntry(9).Dump(text).Code(), 0x12F0008u);
}

}  // namespace
