#include <gtest/gtest.h>

#include <vector>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"

namespace {

struct Stream {
  uint32_t kind;
  std::string bytes;

  friend bool operator==(const Stream&, const Stream&) = default;
};

// Pieces of one kind that follow each other are one stream.
std::vector<Stream> ReadAll(FileSystemDriver::BackupObject& backup) {
  std::vector<Stream> streams;
  while (const uint32_t kind = backup.kind) {
    const auto buffer = FileSystemBufferHolder::NewBuffer(backup.size, backup.alignment);
    const uint32_t size = backup.Read(buffer->data, 0);
    if (streams.empty() || streams.back().kind != kind) streams.push_back({kind, ""});
    streams.back().bytes.append(reinterpret_cast<char*>(buffer->data), size);
  }
  return streams;
}

std::string FromHex(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i < text.size(); i += 2) {
    if (text[i] == ' ') ++i;
    bytes += char(std::stoul(std::string(text.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

class HFSPlusBackup : public testing::Test {
 protected:
  void Mount(const std::string& arguments) {
    volume_ = std::make_unique<HFSPlusVolume>(arguments);
    driver_ = new hfsplus::HFSPlusDriver(&volume_->disk, 0, volume_->disk.GetLastBlock() + 1, 0);
    root_ = driver_->OpenRootDirectory();
  }

  std::vector<Stream> Save(const char16_t* name, uint32_t options = 0) {
    const auto directory = driver_->OpenDirById(0);
    const auto entry = directory->GetIterator(std::u16string(name));
    return ReadAll(*directory->Backup(entry.get(), options));
  }

  std::unique_ptr<HFSPlusVolume> volume_;
  FileSystemDriverRef driver_;
  std::unique_ptr<rio_dir> root_;
};

TEST_F(HFSPlusBackup, DescribesAFileToTheByte) {
  Mount("2");
  std::unique_ptr<rio_file>(root_->Create(u"file", false))->Write("hello", 5);
  root_->SetUnixOwner(u"file", 501, 20);
  SetEntryTimesRequest times{
      {RequestCode("STME")}, u"file", 1'000'000'000'000, 1'000'000'000'000, 0};
  root_->IOCTL(&times);
  root_->CreateHardLink(u"link", u"file");
  ASSERT_EQ(root_->TakeError().Code(), 0u);

  std::string finder_info(32, '\0');
  finder_info.replace(4, 4, "hfs+");
  const std::vector<Stream> expected = {
      {1, FromHex("00000000")},
      {4, "hello"},
      {6, FromHex("14000000 00000000 F5010000 14000000 A4810000")},
      {5, FromHex("0010A5D4E8000000 0010A5D4E8000000")},
      {7, FromHex("1500 2000000000000000") + std::string("com.apple.FinderInfo", 21) + finder_info},
  };
  EXPECT_EQ(Save(u"file"), expected);
  EXPECT_EQ(Save(u"link"), expected);
  EXPECT_EQ(Save(u"file", 4).size(), 4u) << "without contents";
}

TEST_F(HFSPlusBackup, HasTheContentsOfCompressedFilesAndTheTargetsOfLinks) {
  Mount("2 compressed=1");
  const std::unique_ptr<ri_file> file(root_->Open(u"chunks", true));
  std::string contents(file->GetSize(), '\0');
  file->Read(contents.data(), uint32_t(contents.size()));
  const std::vector<Stream> chunks = Save(u"chunks");
  EXPECT_EQ(chunks.at(1), (Stream{4, contents}));
  EXPECT_EQ(chunks.back().bytes.find("decmpfs"), std::string::npos);
  // Nobody here knows how it's compressed, so the attribute is all there is.
  EXPECT_NE(Save(u"newer").back().bytes.find("com.apple.decmpfs"), std::string::npos);

  root_->CreateSymLink(u"symbolic", u"to");
  EXPECT_EQ(Save(u"symbolic").at(1).bytes,
            FromHex("1C000000 05000000 63000000 63000000 A4A10000 0400 7400 6F00 0000"));
}

}  // namespace
