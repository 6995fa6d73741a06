#pragma once

#include <gtest/gtest.h>

#include "core/common/error.h"
#include "loader/efi/run_state.h"
#include "tests/simulated/file_system.h"
#include "tests/simulated/firmware.h"

// A machine that has just started the loader from \EFI\BOOT\BOOTIA32.EFI on a disk.
class LoaderMachine : public testing::Test {
 protected:
  LoaderMachine() {
    EfiLoader::run_state = {};
    firmware.Install(efi::kSimpleFileSystemGuid, static_cast<efi::SimpleFileSystem*>(&volume),
                     firmware.device);
  }
  ~LoaderMachine() override { EXPECT_EQ(volume.open_files, 0); }

  Simulated::Firmware firmware;
  Simulated::Volume volume;
};

// What the operation throws; success when it throws nothing.
template <typename Operation>
Common::Error ErrorOf(Operation&& operation) {
  try {
    operation();
    return Common::NoError;
  } catch (const Common::Error& error) {
    return error;
  }
}

// The codes of a chain, the outermost first.
inline std::vector<uint32_t> Codes(Common::Error error) {
  std::vector<uint32_t> codes;
  for (; error.Code() != 0; error = error.Inner()) codes.push_back(error.Code());
  return codes;
}
