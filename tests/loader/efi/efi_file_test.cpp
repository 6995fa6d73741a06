#include "loader/efi/efi_file.h"

#include "loader/efi/loader_file.h"
#include "tests/loader/efi/loader_machine.h"

namespace {

class FirmwareFile : public LoaderMachine {
 protected:
  std::unique_ptr<rio_file> Open(std::string_view content) {
    volume.Add(u"file", content);
    return EfiLoader::OpenLoaderEfiFile(u"file", EfiLoader::kUpdateFile);
  }
};

TEST_F(FirmwareFile, ReadsLargePiecesWithoutAFurtherCallAtTheEnd) {
  const std::string content = std::string(3 << 20, 'a') + "12345";
  static std::vector<efi::Uintn> sizes;
  static efi::Status (*read)(efi::File*, efi::Uintn*, void*);
  sizes.clear();
  read = volume.file.Read;
  volume.file.Read = [](efi::File* self, efi::Uintn* size, void* buffer) {
    sizes.push_back(*size);
    return read(self, size, buffer);
  };
  const auto file = Open(content);
  std::string bytes(content.size() + 10, 0);
  uint32_t got = 0;
  file->Read(bytes.data(), uint32_t(content.size()), &got);
  EXPECT_EQ(sizes, (std::vector<efi::Uintn>{1 << 20, 1 << 20, 1 << 20, 5}));
  EXPECT_EQ(bytes.substr(0, got), content);

  file->SeekEnd(-3);
  file->Read(bytes.data(), 10, &got);
  EXPECT_EQ(bytes.substr(0, got), "345");
  EXPECT_FALSE(file->HasError());
  file->Read(bytes.data(), 1);
  EXPECT_EQ(file->TakeError().Code(), 0x40002u);
}

TEST_F(FirmwareFile, KeepsItsPositionWhenAskedForItsSize) {
  const auto file = Open("0123456789");
  EXPECT_EQ(file->Seek(4), 4u);
  EXPECT_EQ(file->GetSize(), 10u);
  EXPECT_EQ(file->SeekCur(-1), 3u);
}

TEST_F(FirmwareFile, RefusesPositionsThatTheFirmwareReadsAsTheEnd) {
  const auto file = Open("0123456789");
  EXPECT_EQ(file->Seek(~uint64_t{0}), ~uint64_t{0});
  EXPECT_EQ(Codes(file->TakeError()), (std::vector<uint32_t>{0x40005}));
  EXPECT_EQ(file->SeekEnd(-11), ~uint64_t{0});
  EXPECT_EQ(file->TakeError().Code(), 0x40005u);
}

TEST_F(FirmwareFile, KeepsTheFirmwaresReasonOfAFailure) {
  volume.file.Read = [](efi::File*, efi::Uintn*, void*) { return efi::kDeviceError; };
  volume.file.Write = [](efi::File*, efi::Uintn*, const void*) { return efi::kVolumeFull; };
  volume.file.Flush = [](efi::File*) { return efi::kMediaChanged; };
  volume.file.SetPosition = [](efi::File*, uint64_t) { return efi::kNoMedia; };
  const auto file = Open("0123456789");
  char bytes[4] = {};
  const std::pair<std::function<void()>, std::vector<uint32_t>> cases[] = {
      {[&] { file->Read(bytes, 4); }, {0x40001, 0x10D007}},
      {[&] { file->Write(bytes, 4); }, {0x40003, 0x10D00B}},
      {[&] { file->Flush(); }, {0x40003, 0x10D00D}},
      {[&] { file->Seek(1); }, {0x40005, 0x10D00C}},
      {[&] { file->SeekEnd(0); }, {0x40005, 0x10D00C}},
      {[&] { file->Truncate(0); }, {0x4000E}},
  };
  for (const auto& [operation, codes] : cases) {
    operation();
    EXPECT_EQ(Codes(file->TakeError()), codes);
  }
}

}  // namespace
