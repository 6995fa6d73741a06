#include "loader/efi/own_image.h"

#include "tests/loader/efi/loader_machine.h"

namespace {

using EfiLoader::GetSelfPath;
using EfiLoader::MakeDevicePath;
using Simulated::DevicePath;

class OwnImage : public LoaderMachine {
 protected:
  Common::Error PathError(DevicePath path) {
    firmware.SetImagePath(std::move(path));
    return ErrorOf(GetSelfPath);
  }
};

TEST_F(OwnImage, JoinsTheNodesOfItsPath) {
  const std::pair<DevicePath, const char16_t*> cases[] = {
      {DevicePath().File(u"\\EFI\\BOOT\\loader.efi"), u"\\EFI\\BOOT\\loader.efi"},
      {DevicePath().File(u"\\EFI\\BOOT\\").File(u"\\loader.efi"), u"\\EFI\\BOOT\\loader.efi"},
      {DevicePath().File(u"\\").File(u"EFI").File(u"\\\\").File(u"boot.efi"), u"\\EFI\\boot.efi"},
      {DevicePath().File(u"\\"), u"\\"},
  };
  for (const auto& [path, text] : cases) {
    EfiLoader::run_state = {};
    firmware.SetImagePath(path);
    EXPECT_EQ(GetSelfPath(), text);
  }
}

TEST_F(OwnImage, RefusesPathsThatNameNoFile) {
  EXPECT_EQ(PathError(DevicePath().Sata(0).File(u"a.efi")).Code(), 0x1480001u);
  EXPECT_EQ(PathError(DevicePath()).Code(), 0x1480001u);
  EXPECT_EQ(PathError(DevicePath().File(u"")).Code(), 0x1480001u);
  DevicePath endless;  // a node that leads to itself
  endless.File(u"a.efi").Get()->Length = 0;
  EXPECT_EQ(PathError(endless).Code(), 0x1480001u);
  firmware.image.FilePath = nullptr;
  EXPECT_EQ(ErrorOf(GetSelfPath).Code(), 0x1480001u);
}

TEST_F(OwnImage, AsksTheFirmwareForItsPathOnce) {
  GetSelfPath();
  Simulated::Calls<&efi::BootServices::HandleProtocol> calls(firmware.boot);
  EXPECT_EQ(GetSelfPath(), u"\\EFI\\BOOT\\BOOTIA32.EFI");
  EXPECT_TRUE(calls.made.empty());
}

TEST_F(OwnImage, MakesDevicePathsOfFolderAndName) {
  const std::pair<const char16_t*, DevicePath> cases[] = {
      {u"\\EFI\\BOOT\\grub.efi", DevicePath().File(u"\\EFI\\BOOT").File(u"grub.efi")},
      {u"\\grub.efi", DevicePath().File(u"grub.efi")},
      {u"grub.efi", DevicePath().File(u"grub.efi")},
      {u"\\EFI\\", DevicePath().File(u"\\EFI")},
  };
  for (const auto& [text, path] : cases) {
    const auto made = MakeDevicePath(text);
    const std::string& bytes = path.Bytes();
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(made.get()), bytes.size()), bytes);
  }
  EXPECT_NE(ErrorOf([] { MakeDevicePath(std::u16string(40'000, u'a')); }).Code(), 0u);
}

}  // namespace
