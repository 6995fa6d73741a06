#include "loader/efi/chain_load.h"

#include "tests/loader/efi/loader_machine.h"

namespace {

using ChainLoading = LoaderMachine;

TEST_F(ChainLoading, TellsWhereAnImageFailed) {
  const auto start = [] { EfiLoader::ExecuteFile(u"a.efi"); };
  volume.Add(u"a.efi", "");
  EXPECT_EQ(Codes(ErrorOf(start)), (std::vector<uint32_t>{0x1480001}));
  volume.Add(u"a.efi", "no image");
  EXPECT_EQ(Codes(ErrorOf(start)), (std::vector<uint32_t>{0x1480001, 0x10D003}));

  volume.Add(u"a.efi", "MZ");
  {
    Simulated::Calls<&efi::BootServices::StartImage> starts(firmware.boot);
    starts.Fail(1, efi::kAborted);
    EXPECT_EQ(Codes(ErrorOf(start)), (std::vector<uint32_t>{0x1480001, 0x10D015}));
  }
  volume.file.Read = [](efi::File*, efi::Uintn*, void*) { return efi::kDeviceError; };
  EXPECT_EQ(Codes(ErrorOf(start)), (std::vector<uint32_t>{0x1480001, 0x40001, 0x10D007}));
}

TEST_F(ChainLoading, RefusesFilesThatMemoryCannotHold) {
  volume.Add(u"a.efi", "MZ");
  volume.file.GetPosition = [](efi::File*, uint64_t* position) {
    *position = (uint64_t{1} << 32) + 2;
    return efi::kSuccess;
  };
  EXPECT_EQ(ErrorOf([] { EfiLoader::ExecuteFile(u"a.efi"); }).Code(), 0x1480001u);
  EXPECT_TRUE(firmware.children.empty());
}

TEST_F(ChainLoading, EndsAChainOfImagesThatStartEachOther) {
  const auto start = [] { EfiLoader::ExecuteFile(u"a.efi"); };
  volume.Add(u"a.efi", "MZ");
  efi::LoadedImage parents[15]{};
  efi::LoadedImage* first = &firmware.image;
  for (efi::LoadedImage& parent : parents) {
    EXPECT_EQ(ErrorOf(start).Code(), 0u);
    first->ParentHandle = firmware.Install(efi::kLoadedImageGuid, &parent);
    first = &parent;
  }
  EXPECT_EQ(ErrorOf(start).Code(), 0x1480001u);
}

}  // namespace
