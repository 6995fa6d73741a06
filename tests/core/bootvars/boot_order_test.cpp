#include "core/bootvars/boot_order.h"

#include "core/bootvars/boot_entries_enumerator.h"
#include "tests/core/bootvars/boot_machine.h"
#include "tests/simulated/calls.h"

namespace {

using Uefi::BootEntriesEnumerator;
using Uefi::BootEntry;
using Uefi::BootOrder;
using Uefi::CreateBootEntry;

class BootOrderOfAMachine : public BootMachine {
 protected:
  std::u16string Existing() {
    std::u16string text;
    EXPECT_EQ(BootEntriesEnumerator().ToString(text).Code(), 0u);
    return text;
  }
};

TEST_F(BootOrderOfAMachine, ChangesAreWritten) {
  firmware.variables.Find(u"BootOrder")->value += 'x';  // half a number
  BootOrder order;
  std::u16string text = u"Order ";
  EXPECT_EQ(order.ToString(text).Code(), 0u);
  EXPECT_EQ(text, u"Order (0 1 2 4 3 )");
  EXPECT_EQ(order.Insert(order.Begin(), CreateBootEntry(4)).Code(), 0u);
  EXPECT_EQ(Value(u"BootOrder"), FromHex("04000000010002000300"));
  EXPECT_EQ(order.Insert(order.End(), CreateBootEntry(0x102)).Code(), 0u);
  EXPECT_EQ(Value(u"BootOrder"), FromHex("040000000100020003000201"));
  EXPECT_EQ(order.Remove(**std::next(order.Begin())).Code(), 0u);
  EXPECT_EQ(Value(u"BootOrder"), FromHex("04000100020003000201"));
}

TEST_F(BootOrderOfAMachine, AllEntriesAreWrittenAgainAsTheyWere) {
  Add(u"Boot0005", "0100000000000000");  // has no description
  Add(u"Boot0006",
      "0100000008000000"
      "7FFF0400"
      "AABB");  // damaged
  const auto before = firmware.variables.all;
  Simulated::Calls<&efi::RuntimeServices::SetVariable> writes(firmware.runtime);
  std::vector<std::u16string> names;
  static std::vector<std::u16string>* written;
  written = &names;
  static const auto set = firmware.runtime.SetVariable;
  firmware.runtime.SetVariable = [](const char16_t* name, const efi::Guid* vendor,
                                    uint32_t attributes, efi::Uintn size, const void* data) {
    written->push_back(name);
    return set(name, vendor, attributes, size, data);
  };
  writes.Fail(2, efi::kDeviceError);
  EXPECT_EQ(Uefi::RewriteBootEntries().Code(), 1u);
  EXPECT_EQ(names, (std::vector<std::u16string>{u"Boot0000", u"Boot0001", u"Boot0002", u"Boot0004",
                                                u"Boot0003", u"Boot0005"}));
  for (const auto& variable : before) EXPECT_EQ(Value(variable.name.c_str()), variable.value);
}

TEST_F(BootOrderOfAMachine, WhatCannotBeReadIsNotWritten) {
  const std::string before = Value(u"BootOrder");
  Simulated::Calls<&efi::RuntimeServices::GetVariable> reads(firmware.runtime);
  reads.Fail(1, efi::kDeviceError);
  BootOrder order;
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(order.Insert(order.Begin(), CreateBootEntry(4)).Code(), 1u);
    EXPECT_EQ(order.Remove(BootEntry(4)).Code(), 1u);
  }
  EXPECT_EQ(Value(u"BootOrder"), before);
}

TEST_F(BootOrderOfAMachine, AMissingOneIsEmpty) {
  std::erase_if(firmware.variables.all, [](const auto& v) { return v.name == u"BootOrder"; });
  EXPECT_FALSE(Uefi::IsBootOrderAvailable());
  std::u16string text;
  EXPECT_EQ(BootEntriesEnumerator().ToString(text).Code(), 0x12F0006u);
  BootOrder order;
  EXPECT_EQ(order.ToString(text).Code(), 0x12F0008u);
  EXPECT_EQ(order.Insert(order.Begin(), CreateBootEntry(4)).Code(), 0u);
  EXPECT_EQ(Value(u"BootOrder"), FromHex("0400"));
  EXPECT_EQ(firmware.variables.Find(u"BootOrder")->attributes, 7u);
  EXPECT_EQ(order.Remove(BootEntry(4)).Code(), 0u);
  EXPECT_FALSE(firmware.variables.Find(u"BootOrder"));
}

TEST_F(BootOrderOfAMachine, ListedAndExistingEntriesAreDifferentThings) {
  firmware.variables.Find(u"BootOrder")->value = FromHex("0100000007000300");
  Add(u"Boot0006", "0100000000000000");
  Add(u"BootNext", "0100");
  Add(u"Boot12", "00");
  boost::shared_ptr<BootEntry> entry;
  EXPECT_EQ(Existing(), u"(0 1 2 3 4 6 )");
  EXPECT_EQ(BootOrder().CreateNew(entry).Code(), 0u);
  EXPECT_EQ(entry->GetNumber(), 2u);
  EXPECT_EQ(BootEntriesEnumerator().CreateNew(entry).Code(), 0u);
  EXPECT_EQ(entry->GetNumber(), 5u);
}

TEST_F(BootOrderOfAMachine, OnlyTheLastVariableEndsTheList) {
  Add(std::u16string(3000, u'x').c_str(), "00");
  Add(u"Boot0005", "0100000000000000");
  EXPECT_EQ(Existing(), u"(0 1 2 3 4 5 )");

  Simulated::Calls<&efi::RuntimeServices::GetNextVariableName> names(firmware.runtime);
  names.Fail(3, efi::kDeviceError);
  boost::shared_ptr<BootEntry> entry;
  EXPECT_EQ(BootEntriesEnumerator().CreateNew(entry).Code(), 0x12F0010u);
  EXPECT_FALSE(entry);

  // Firmware that answers the first name for ever.
  firmware.runtime.GetNextVariableName = [](efi::Uintn*, char16_t* name, efi::Guid*) {
    name[0] = u'x';
    return efi::kSuccess;
  };
  EXPECT_EQ(BootEntriesEnumerator().Obtain().Code(), 1u);
}

TEST_F(BootOrderOfAMachine, SecureBootIsAskedForOnce) {
  Add(u"SecureBoot", "01");
  EXPECT_TRUE(Uefi::IsSecureBootEnabled());
  firmware.variables.Find(u"SecureBoot")->value = FromHex("00");
  EXPECT_TRUE(Uefi::IsSecureBootEnabled());
}

}  // namespace
