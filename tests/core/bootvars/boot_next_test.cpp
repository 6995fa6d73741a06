#include "core/bootvars/boot_next.h"

#include "core/bootvars/boot_order.h"
#include "tests/core/bootvars/boot_machine.h"
#include "tests/simulated/calls.h"

namespace {

using Uefi::BootEntry;
using Uefi::CreateBootEntry;
using Uefi::CreateBootNext;

class BootNextOfAMachine : public BootMachine {
 protected:
  // Does the same again and again, and each time another call of the service fails. Returns how
  // many there were.
  template <auto Service, typename Operation>
  size_t FailEachCall(const Operation& change) {
    const auto before = firmware.variables.all;
    for (size_t nth = 1;; ++nth) {
      size_t calls_made = 0;
      {
        Simulated::Calls<Service> calls(firmware.runtime);
        calls.Fail(nth, efi::kDeviceError);
        change();
        calls_made = calls.made.size();
      }
      std::u16string order;
      EXPECT_EQ(Uefi::BootOrder().ToString(order).Code(), 0u);
      std::erase_if(order, [](char16_t c) { return c == u'1' || c == u'4' || c == u' '; });
      EXPECT_EQ(order, u"(023)") << nth;
      for (const Simulated::Variable& variable : before) {
        if (variable.name == u"Boot0000" || variable.name == u"Boot0002" ||
            variable.name == u"Boot0003") {
          EXPECT_EQ(Value(variable.name.c_str()), variable.value) << nth;
        }
      }
      firmware.variables.all = before;
      if (calls_made < nth) return nth - 1;
    }
  }
};

TEST_F(BootNextOfAMachine, TheFirmwaresOwnChoiceIsItsVariable) {
  const auto next = CreateBootNext(true);
  boost::shared_ptr<BootEntry> entry;
  const Common::Error missing = next->Read(entry);
  EXPECT_EQ(missing.Code(), 0x12F0008u);
  EXPECT_EQ(next->Write(CreateBootEntry(0x102)).Code(), 0u);
  EXPECT_EQ(Value(u"BootNext"), FromHex("0201"));
  EXPECT_EQ(next->Remove().Code(), 0u);
  EXPECT_EQ(CreateBootNext(true)->Read(entry).Code(), 0u);
  EXPECT_EQ(entry->GetNumber(), 0x102u);

  Add(u"BootCurrent", "04");
  EXPECT_EQ(Uefi::BootCurrent().Read(entry).Code(), 0x12F000Du);
  firmware.variables.Find(u"BootCurrent")->value = FromHex("0400");
  EXPECT_EQ(Uefi::BootCurrent().Read(entry).Code(), 0u);
  EXPECT_EQ(entry->GetNumber(), 4u);
}

TEST_F(BootNextOfAMachine, ATemporaryEntryComesFirstAndGoesAgain) {
  const auto next = CreateBootNext(false);
  const std::string info = Value(u"Boot0004");
  boost::shared_ptr<BootEntry> entry;
  EXPECT_EQ(next->Read(entry).Code(), 0x12F0008u);
  EXPECT_EQ(next->Remove().Code(), 0u);
  for (int i = 0; i < 2; ++i) {  // the second time it is its own predecessor
    EXPECT_EQ(next->Write(CreateBootEntry(4)).Code(), 0u);
    EXPECT_EQ(Value(u"Boot0004"), info + "Fake_tag");
    EXPECT_EQ(Value(u"BootOrder"), FromHex("04000000010002000300"));
    EXPECT_EQ(Value(u"BootNext"), FromHex("0400"));
  }
  EXPECT_EQ(next->Write(CreateBootEntry(1)).Code(), 0u);
  EXPECT_TRUE(Value(u"Boot0001")
                  .ends_with("\x59\xB2"
                             "Fake_tag"));
  EXPECT_EQ(Value(u"BootOrder"), FromHex("0100000002000300"));
  EXPECT_FALSE(firmware.variables.Find(u"Boot0004"));
  EXPECT_EQ(next->Read(entry).Code(), 0u);
  EXPECT_EQ(entry->GetNumber(), 1u);

  EXPECT_EQ(next->Remove().Code(), 0u);
  EXPECT_EQ(Value(u"BootOrder"), FromHex("000002000300"));
  EXPECT_FALSE(firmware.variables.Find(u"Boot0001"));
}

TEST_F(BootNextOfAMachine, AnEntryThatCannotStartDoesNotCostTheEarlierOne) {
  const auto next = CreateBootNext(false);
  EXPECT_EQ(next->Write(CreateBootEntry(4)).Code(), 0u);
  Add(u"Boot0006", "0100000000000000");
  const auto before = firmware.variables.all;
  EXPECT_EQ(next->Write(CreateBootEntry(5)).Code(), 0x12F0008u);
  EXPECT_EQ(next->Write(CreateBootEntry(6)).Code(), 0x12F000Du);
  for (const auto& variable : before) EXPECT_EQ(Value(variable.name.c_str()), variable.value);
}

// Whichever call of the firmware fails: entries that have no part in it stay as they are, and so do
// their places in the order.
TEST_F(BootNextOfAMachine, FailuresTouchNothingElse) {
  EXPECT_EQ(CreateBootNext(false)->Write(CreateBootEntry(4)).Code(), 0u);
  for (const bool write : {true, false}) {
    const auto change = [&] {
      const auto next = CreateBootNext(false);
      write ? next->Write(CreateBootEntry(1)) : next->Remove();
    };
    EXPECT_GT(FailEachCall<&efi::RuntimeServices::GetVariable>(change), 2u);
    EXPECT_GT(FailEachCall<&efi::RuntimeServices::SetVariable>(change), 1u);
    if (write) {
      EXPECT_GT(FailEachCall<&efi::RuntimeServices::GetNextVariableName>(change), 5u);
    }
  }
}

}  // namespace
