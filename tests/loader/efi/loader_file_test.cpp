#include "loader/efi/loader_file.h"

#include "core/file/xml.h"
#include "loader/efi/jobs.h"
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

class Rename : public LoaderMachine {
 protected:
  static Common::Error Move(std::u16string_view source, std::u16string_view target) {
    xml_node element("Rename");
    element.SetAttribute("FileNameSource", source);
    element.SetAttribute("FileNameTarget", target);
    return EfiLoader::RenameJob(&element).Execute();
  }
};

TEST_F(Rename, MovesFilesOfAnySizeOverAnOldOne) {
  for (const size_t size : {0, 1, 0x8000, 0x8001, 3'000'000}) {
    const std::string content(size, 'n');
    volume.Add(u"EFI\\new", content);
    volume.Add(u"EFI\\old", std::string(100'000, 'o'));
    EXPECT_EQ(Move(u"\\EFI\\new", u"\\EFI\\old").Code(), 0u);
    ASSERT_TRUE(volume.Find(u"EFI\\old"));
    EXPECT_EQ(*volume.Find(u"EFI\\old"), content);
    EXPECT_FALSE(volume.Find(u"EFI\\new"));
  }
}

TEST_F(Rename, LeavesAFileAloneThatHasTheNameAlready) {
  volume.Add(u"EFI\\File", "content");
  for (const auto* target : {u"EFI\\File", u"\\efi\\FILE"}) {
    EXPECT_EQ(Move(u"\\EFI\\File", target).Code(), 0u);
    ASSERT_TRUE(volume.Find(u"EFI\\File"));
    EXPECT_EQ(*volume.Find(u"EFI\\File"), "content");
  }
}

TEST_F(Rename, TouchesNothingWhileItDoesNotKnowBothFiles) {
  volume.Add(u"old", "old");
  EXPECT_EQ(Codes(Move(u"missing", u"old")), (std::vector<uint32_t>{0x40007, 0x10D00E}));
  volume.Add(u"new", "new");
  static efi::Status (*open)(efi::File*, efi::File**, const char16_t*, uint64_t, uint64_t);
  open = volume.file.Open;
  volume.file.Open = [](efi::File* self, efi::File** file, const char16_t* name, uint64_t mode,
                        uint64_t attributes) {
    if (std::u16string_view(name) == u"old") return efi::kVolumeCorrupted;
    return open(self, file, name, mode, attributes);
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40007, 0x10D00A}));
  EXPECT_EQ(*volume.Find(u"old"), "old");
  EXPECT_EQ(*volume.Find(u"new"), "new");
}

TEST_F(Rename, DoesNotWriteOverATargetThatItCannotDelete) {
  volume.Add(u"old", "long and old");
  volume.Add(u"new", "new");
  volume.file.Delete = [](efi::File* self) {
    self->Close(self);
    return efi::kWarnDeleteFailure;
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40008, 0x10D01A}));
  EXPECT_EQ(*volume.Find(u"old"), "long and old");
  EXPECT_TRUE(volume.Find(u"new"));
}

TEST_F(Rename, KeepsTheSourceUntilTheTargetIsOnTheDisk) {
  volume.Add(u"new", "new");
  volume.file.Flush = [](efi::File*) { return efi::kVolumeFull; };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40003, 0x10D00B}));
  EXPECT_TRUE(volume.Find(u"new"));
}

}  // namespace
