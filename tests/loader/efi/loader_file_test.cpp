#include "loader/efi/loader_file.h"

#include "tests/loader/efi/loader_machine.h"

namespace {

using EfiLoader::OpenLoaderEfiFile;
using EfiLoader::OpenLoaderFile;

using LoaderFile = LoaderMachine;

TEST_F(LoaderFile, TellsWhatTheDeviceKnowsOfAMissingFile) {
  EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u"missing"); })),
            (std::vector<uint32_t>{0x40007, 0x10D00E}));
  EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u""); })), (std::vector<uint32_t>{0x40007}));
  volume.Add(u"folder\\file", "");
  EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u"folder"); })), (std::vector<uint32_t>{0x40007}));
  firmware.image.DeviceHandle = firmware.Install(efi::kDevicePathGuid, nullptr);
  EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u"file"); })), (std::vector<uint32_t>{0x40007}));
}

// File information that fails, says nothing or would take the whole memory.
TEST_F(LoaderFile, ClosesWhatItCannotUse) {
  volume.Add(u"file", "content");
  static efi::Status status;
  static efi::Uintn size;
  volume.file.GetInfo = [](efi::File*, const efi::Guid*, efi::Uintn* needed, void* buffer) {
    *needed = size;
    return buffer ? efi::kDeviceError : status;
  };
  const std::tuple<efi::Status, efi::Uintn, std::vector<uint32_t>> cases[] = {
      {efi::kDeviceError, 100, {0x40007, 0x10D007}},
      {efi::kSuccess, 100, {0x40007}},
      {efi::kBufferTooSmall, 0, {0x40007}},
      {efi::kBufferTooSmall, 100, {0x40007, 0x10D007}},
  };
  for (const auto& [answer, needed, codes] : cases) {
    status = answer;
    size = needed;
    EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u"file"); })), codes);
    EXPECT_EQ(volume.open_files, 0);
  }
}

TEST_F(LoaderFile, TakesWholeFilesFromADeviceWithoutVolume) {
  static std::string asked;
  static efi::Status first_answer;
  first_answer = efi::kBufferTooSmall;
  efi::LoadFile device{[](efi::LoadFile*, const efi::DevicePath* path, efi::Boolean,
                          efi::Uintn* size, void* buffer) {
    asked.assign(reinterpret_cast<const char*>(path), 4 + 2 * 10 + 4 + 2 * 6 + 4);
    *size = 3;
    if (!buffer) return first_answer;
    memcpy(buffer, "abc", 3);
    return efi::kSuccess;
  }};
  firmware.image.DeviceHandle = firmware.Install(efi::kLoadFileGuid, &device);

  const auto file = OpenLoaderFile(u"a.xml");  // beside the loader
  EXPECT_EQ(file->GetSize(), 3u);
  EXPECT_EQ(asked, Simulated::DevicePath().File(u"\\EFI\\BOOT").File(u"a.xml").Bytes());
  first_answer = efi::kSuccess;
  EXPECT_EQ(Codes(ErrorOf([] { OpenLoaderFile(u"a.xml"); })), (std::vector<uint32_t>{0x40007}));
}

}  // namespace
