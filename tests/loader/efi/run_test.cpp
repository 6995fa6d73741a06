#include "loader/efi/run.h"

#include "core/common/error_record.h"
#include "core/common/error_storage.h"
#include "tests/loader/efi/loader_machine.h"

namespace {

class Run : public LoaderMachine {
 protected:
  Run() { volume.Add(u"EFI\\BOOT\\BOOTIA32.xml", "<a><Chainload Executable='missing'/></a>"); }

  Common::Error SavedError() const {
    const std::string* file = volume.Find(u"EFI\\BOOT\\BOOTIA32.err");
    return file ? DeserializeErrorChain(file->data(), int32_t(file->size())) : Common::NoError;
  }
  bool Shown(std::string_view text) const {
    return firmware.screen.text.find(text) != std::string::npos;
  }
};

TEST_F(Run, ShowsAndSavesAFailureAndLeavesTimeToReadIt) {
  volume.Add(u"EFI\\BOOT\\BOOTIA32.err", std::string(10'000, 'x'));
  EfiLoader::Run();
  EXPECT_TRUE(firmware.screen.text.starts_with("Starting IA32 UEFI loader (v.1.1.307)...\n"));
  EXPECT_TRUE(Shown("):\nError 0x40007: Error occurred while opening the file.\n"));
  EXPECT_FALSE(Shown("Cannot save"));
  EXPECT_EQ(firmware.clock.Milliseconds(), 10'000u);

  const Common::Error saved = SavedError();
  EXPECT_EQ(Codes(saved), (std::vector<uint32_t>{0x1480020, 0x40007, 0x10D00E}));
  const std::string guid = saved.Record()->kind->GetString(saved.Record(), "ErrorGUID");
  EXPECT_TRUE(Shown(":Runtime error(" + guid + "):\n"));
}

TEST_F(Run, IsSilentWhenTheStartedImageComesBack) {
  volume.Add(u"missing", "MZ");
  volume.Add(u"EFI\\BOOT\\BOOTIA32.err", "old");
  EfiLoader::Run();
  EXPECT_EQ(firmware.screen.text, "Starting IA32 UEFI loader (v.1.1.307)...\n");
  EXPECT_EQ(firmware.clock.now, 0u);
  EXPECT_FALSE(volume.Find(u"EFI\\BOOT\\BOOTIA32.err"));
  EXPECT_EQ(firmware.children.front().image.DeviceHandle, firmware.image.DeviceHandle);
}

TEST_F(Run, SaysWhenTheErrorCannotBeSaved) {
  volume.read_only = true;
  EfiLoader::Run();
  EXPECT_TRUE(Shown("Cannot save last error to '\\EFI\\BOOT\\BOOTIA32.err', device '"));
}

TEST_F(Run, DoesNotWriteOverAnOldErrorThatItCannotDelete) {
  volume.Add(u"EFI\\BOOT\\BOOTIA32.err", std::string(10'000, 'x'));
  volume.file.Delete = [](efi::File* self) {
    self->Close(self);
    return efi::kWarnDeleteFailure;
  };
  EfiLoader::Run();
  EXPECT_TRUE(Shown("Cannot save"));
  EXPECT_EQ(*volume.Find(u"EFI\\BOOT\\BOOTIA32.err"), std::string(10'000, 'x'));
}

TEST_F(Run, HasNoOtherFilesWithoutADotInItsName) {
  firmware.SetImagePath(Simulated::DevicePath().File(u"\\loader"));
  EfiLoader::Run();
  EXPECT_TRUE(Shown("Error 0x148001e: The loader file name is invalid.\n"));
  EXPECT_FALSE(Shown("Cannot save"));
}

// Exceptions that are no errors of ours end the run in the same way.
TEST_F(Run, SurvivesExhaustedMemory) {
  volume.file.Read = [](efi::File*, efi::Uintn*, void*) -> efi::Status { throw std::bad_alloc(); };
  EfiLoader::Run();
  EXPECT_TRUE(Shown("Error 0xfff2\n"));
  EXPECT_EQ(Codes(SavedError()), (std::vector<uint32_t>{0x1480020, 0xFFF2}));
}

}  // namespace
