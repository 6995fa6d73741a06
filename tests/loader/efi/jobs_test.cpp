#include "loader/efi/jobs.h"

#include "tests/core/bootvars/boot_machine.h"
#include "tests/simulated/calls.h"

namespace {

class BootNextJob : public BootMachine {};

TEST_F(BootNextJob, RemovesTheTemporaryEntryAndNeverFails) {
  EfiLoader::RemoveFakeBootNextJob job;
  job.Execute();  // there is none
  firmware.variables.Find(u"Boot0004")->value += "Fake_tag";
  {
    Simulated::Calls<&efi::RuntimeServices::SetVariable> writes(firmware.runtime);
    writes.Fail(1, efi::kDeviceError);
    writes.Fail(2, efi::kDeviceError);
    job.Execute();
  }
  EXPECT_EQ(firmware.variables.all.size(), 6u);
  job.Execute();
  EXPECT_FALSE(firmware.variables.Find(u"Boot0004"));
  EXPECT_EQ(Value(u"BootOrder"), FromHex("0000010002000300"));
}

}  // namespace
