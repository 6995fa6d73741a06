#include "core/file/filesys/hfsplus/attributes_file.h"

#include <gtest/gtest.h>

#include <random>

#include "core/common/file_errors.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"

namespace {

using hfsplus::Bytes;

struct Key {
  uint32_t file_id;
  std::u16string name;
  uint32_t start_block;
};

TEST(HFSPlusAttributes, AreOrderedByFileNameAndBlock) {
  const struct {
    Key a;
    Key b;
    int binary;
    int folding;
  } kOrders[] = {
      {{16, u"b", 0}, {17, u"a", 0}, -1, -1}, {{16, u"Foo", 0}, {16, u"foo", 0}, -1, 0},
      {{16, u"B", 0}, {16, u"a", 0}, -1, 1},  {{16, u"a", 9}, {16, u"b", 0}, -1, -1},
      {{16, u"A", 9}, {16, u"a", 8}, -1, 1},  {{16, u"a", 8}, {16, u"a", 8}, 0, 0},
  };
  const auto make = [](const Key& key) {
    hfsplus::AttributeKey fixed{};
    fixed.file_id = key.file_id;
    fixed.start_block = key.start_block;
    return hfsplus::MakeNamedKey(fixed, key.name);
  };
  for (const auto& order : kOrders) {
    const auto a = make(order.a);
    const auto b = make(order.b);
    for (const bool is_binary : {true, false}) {
      const int expected = is_binary ? order.binary : order.folding;
      EXPECT_EQ(hfsplus::CompareAttributeKeys(a, b, is_binary), expected);
      EXPECT_EQ(hfsplus::CompareAttributeKeys(b, a, is_binary), -expected);
    }
  }
}

std::vector<uint8_t> MakeValue(uint32_t size, uint32_t seed) {
  std::vector<uint8_t> value(size);
  std::mt19937 random(seed);
  for (uint8_t& byte : value) byte = uint8_t(random());
  return value;
}

// So many large ones, in no order, that nodes are split wherever they can be.
TEST(HFSPlusAttributes, StayAsTheyWereAdded) {
  constexpr uint32_t kCount = 120;
  constexpr uint32_t kLargest = 4048;  // with a name of four units
  constexpr uint32_t kForkSize = 70'000;
  const auto name = [](uint32_t i) { return WidenBytes(std::to_string(1000 + i * 7 % kCount)); };
  const auto size = [](uint32_t i) { return i % 3 ? 1 + i * 997 % kLargest : kLargest; };
  const std::u16string kForkName = u"in pieces";
  HFSPlusVolume volume("8 compressed=1");
  const std::string listing = volume.Listing();

  uint32_t id;
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    hfsplus::CatalogFileRecord record = hfsplus::MakeFolderRecord();
    driver->Catalog().Create({hfsplus::kRootFolderId, u"folder"}, record);
    id = record.id;
    hfsplus::AttributesFile& attributes = driver->Attributes();
    for (uint32_t i = 0; i < kCount; ++i) {
      attributes.AddInlineAttributeDataForFileId(id, name(i), MakeValue(size(i), i));
    }
    const auto code = [&](uint32_t file_id, const std::u16string& new_name, uint32_t value_size) {
      try {
        attributes.AddInlineAttributeDataForFileId(file_id, new_name, MakeValue(value_size, 0));
      } catch (const Common::Error& error) {
        return error.Code();
      }
      return 0u;
    };
    EXPECT_EQ(code(id, u"long", kLargest + 1), Common::kNotSupported.code);
    EXPECT_EQ(code(id, u"none", 0), Common::kNotSupported.code);
    EXPECT_EQ(code(id, std::u16string(128, u'a'), 1), Common::kNotSupported.code);
    EXPECT_EQ(code(id, name(5), 1), Common::kAlreadyExists.code);
    EXPECT_EQ(code(id + 1, u"new", 1), Common::kFileNotFound.code);

    hfsplus::ExtentsArray pieces, between;
    while (pieces.TotalBlocks() * driver->BytesPerBlock() < kForkSize) {
      pieces.Add(driver->Allocation().Allocate(1));
      between.Add(driver->Allocation().Allocate(1));
    }
    driver->Allocation().Free(between);
    driver->WriteFork(pieces, MakeValue(kForkSize, kCount).data(), 0, kForkSize);
    attributes.AddAttributeDataForkForFileId(id, kForkName, pieces, kForkSize);
  }
  EXPECT_EQ(volume.Listing(), "d folder\n" + listing);

  {
    const auto driver = volume.MountDriver();
    hfsplus::AttributesFile& attributes = driver->Attributes();
    EXPECT_EQ(attributes.GetAttributeNamesForFileId(id).size(), kCount + 1);
    for (uint32_t i = 0; i < kCount; ++i) {
      const auto position = attributes.GetAttributeForFileIdByName(id, name(i));
      ASSERT_TRUE(position) << i;
      ASSERT_EQ(position.As<hfsplus::InlineAttributeRecord>().size, size(i));
      const Bytes value = position.Data().subspan(sizeof(hfsplus::InlineAttributeRecord), size(i));
      ASSERT_EQ(std::vector<uint8_t>(value.begin(), value.end()), MakeValue(size(i), i));
    }
    std::vector<uint8_t> value(kForkSize);
    const auto position = attributes.GetAttributeForFileIdByName(id, kForkName);
    driver->ReadFork(attributes.GetAttributeExtents(position), value.data(), 0, kForkSize);
    EXPECT_EQ(value, MakeValue(kForkSize, kCount));

    driver->BeginChange();
    driver->OpenDirById(0)->RemoveDir(u"folder");
  }
  EXPECT_EQ(volume.Listing(), listing);
}

// Those of the file fill more nodes than stay in memory, and its number and the link's are both
// looked for once more while it goes.
TEST(HFSPlusAttributes, GoWithTheLastOfAFilesNames) {
  HFSPlusVolume volume("8 compressed=1");
  const std::string listing = volume.Listing();
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    const auto root = driver->OpenDirById(0);
    for (const char16_t* name : {u"file", u"other"}) {
      root->Create(name);
      const auto id = uint32_t(root->GetIterator(name)->InodeId());
      for (uint32_t i = 0; i < 80; ++i) {
        driver->Attributes().AddInlineAttributeDataForFileId(id, WidenBytes(std::to_string(i)),
                                                             MakeValue(4000, i));
      }
    }
    root->CreateHardLink(u"link", root.get(), u"file");
    for (const char16_t* name : {u"file", u"link", u"other"}) root->Remove(name);
  }
  EXPECT_EQ(volume.Listing(), listing);
}

}  // namespace
