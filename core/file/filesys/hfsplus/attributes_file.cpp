#include "core/file/filesys/hfsplus/attributes_file.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/attributes_file"};

constexpr uint32_t kLongestAttributeName = 127;

std::vector<uint8_t> MakeAttributeKey(uint32_t file_id, const std::u16string& name,
                                      uint32_t start_block = 0) {
  if (name.size() > kLongestAttributeName) throw Common::Error(kHere.At(), Common::kNotSupported);
  return MakeNamedKey(AttributeKey{{}, {}, big_uint32_t(file_id), big_uint32_t(start_block), {}},
                      name);
}

}  // namespace

int CompareAttributeKeys(Bytes a, Bytes b, bool case_sensitive) {
  const auto& in_a = StartOf<AttributeKey>(a);
  const auto& in_b = StartOf<AttributeKey>(b);
  if (in_a.file_id != in_b.file_id) return in_a.file_id < in_b.file_id ? -1 : 1;
  const auto compare = case_sensitive ? CompareNamesBinary : CompareNamesCaseFolding;
  if (const int order = compare(NameBehind(in_a), NameBehind(in_b))) return order;
  if (in_a.start_block != in_b.start_block) return in_a.start_block < in_b.start_block ? -1 : 1;
  return 0;
}

bool AttributesFile::IsKeyValid(Bytes key) const {
  return key.size() >= sizeof(AttributeKey) &&
         sizeof(AttributeKey) + NameBehind(StartOf<AttributeKey>(key)).size_bytes() <= key.size();
}

RecordPosition AttributesFile::GetAttributeForFileIdByName(uint32_t file_id,
                                                           const std::u16string& name) {
  return FindRecord(MakeAttributeKey(file_id, name));
}

std::vector<std::u16string> AttributesFile::GetAttributeNamesForFileId(uint32_t file_id) {
  std::vector<std::u16string> names;
  for (auto position = FindPositionByKey(MakeAttributeKey(file_id, u"")); position;
       position = GetNextFor(position)) {
    const auto& key = StartOf<AttributeKey>(position.Key());
    if (key.file_id != file_id) break;
    // An attribute with a fork can have several records.
    if (std::u16string name = ToText(NameBehind(key)); names.empty() || names.back() != name) {
      names.push_back(std::move(name));
    }
  }
  return names;
}

// Checks whether the attribute can be added, and notes in the catalog that the file has some: other
// systems look for attributes only then.
void AttributesFile::PrepareToAdd(uint32_t file_id, const std::u16string& name,
                                  const std::vector<RecordChange>& records) {
  CatalogFileRecord record = driver_.Catalog().FindByFileID(file_id);
  if (GetAttributeForFileIdByName(file_id, name)) {
    throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
  Reserve(records);
  LoadForChange({MakeAttributeKey(file_id, name)});
  record.flags |= kHasAttributes;
  driver_.Catalog().UpdateRecordFor(record);
}

void AttributesFile::AddInlineAttributeDataForFileId(uint32_t file_id, const std::u16string& name,
                                                     Bytes value) {
  const std::vector<uint8_t> key = MakeAttributeKey(file_id, name);
  const size_t size = sizeof(InlineAttributeRecord) + value.size();
  // A node must have room for two records beside what it needs itself, or it couldn't be split.
  const size_t room = NodeSize() - sizeof(NodeDescriptor) - sizeof(big_uint16_t);
  if (value.empty() || key.size() + size + size % 2 + sizeof(big_uint16_t) > room / 2) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  const HeldNodes held(driver_);
  PrepareToAdd(file_id, name, {{key, size}});
  std::vector<uint8_t> record(size);
  const InlineAttributeRecord start{big_uint32_t(kInlineAttribute), {}, big_uint32_t(value.size())};
  memcpy(record.data(), &start, sizeof(start));
  std::copy(value.begin(), value.end(), record.begin() + sizeof(start));
  AddRecord(key, record);
}

void AttributesFile::AddAttributeDataForkForFileId(uint32_t file_id, const std::u16string& name,
                                                   const ExtentsArray& extents, uint64_t size) {
  std::vector<RecordChange> records{{MakeAttributeKey(file_id, name), sizeof(ForkAttributeRecord)}};
  for (uint32_t i = 1; i < extents.RecordCount(); ++i) {
    records.push_back({MakeAttributeKey(file_id, name, extents.StartBlockForRecord(i)),
                       sizeof(AttributeExtentsRecord)});
  }
  const HeldNodes held(driver_);
  PrepareToAdd(file_id, name, records);
  ForkAttributeRecord record{};
  record.record_type = kForkAttribute;
  record.fork.logical_size = size;
  record.fork.total_blocks = extents.TotalBlocks();
  extents.ExtentRecordByIndex(0, record.fork.extents);
  driver_.Complete([&] {
    AddRecord(MakeAttributeKey(file_id, name), BytesOf(record));
    for (uint32_t i = 1; i < extents.RecordCount(); ++i) {
      AttributeExtentsRecord more{};
      more.record_type = kAttributeExtents;
      extents.ExtentRecordByIndex(i, more.extents);
      AddRecord(MakeAttributeKey(file_id, name, extents.StartBlockForRecord(i)), BytesOf(more));
    }
  });
}

// Returns the keys of all records that the file's attributes have, in their order.
BTree::Keys AttributesFile::KeysForFileId(uint32_t file_id) {
  return KeysFrom(MakeAttributeKey(file_id, u""),
                  [&](Bytes key) { return StartOf<AttributeKey>(key).file_id == file_id; });
}

// Returns the blocks of those among these attributes that have a fork.
ExtentsArray AttributesFile::BlocksOf(const Keys& keys) {
  ExtentsArray blocks;
  for (const auto& key : keys) {
    const RecordPosition position = FindRecord(key);
    if (position.As<big_uint32_t>() == kForkAttribute) blocks.Add(GetAttributeExtents(position));
  }
  return blocks;
}

void AttributesFile::PrepareToDeleteAll(const std::vector<uint32_t>& file_ids) {
  Keys keys;
  for (const uint32_t id : file_ids) std::ranges::move(KeysForFileId(id), std::back_inserter(keys));
  driver_.CheckInUse(BlocksOf(keys));
  std::vector<RecordChange> removals;
  for (const auto& key : keys) removals.push_back({key});
  if (!removals.empty()) Reserve(removals);
  LoadForChange(keys);
}

void AttributesFile::DeleteAllNamedForksForFileId(uint32_t file_id) {
  const auto keys = KeysForFileId(file_id);
  const ExtentsArray blocks = BlocksOf(keys);
  for (const auto& key : keys) DeleteRecord(key);
  driver_.FreeBlocksLater(blocks);
}

ExtentsArray AttributesFile::GetAttributeExtents(const RecordPosition& attribute) {
  const uint32_t volume_blocks = driver_.Header()->total_blocks;
  const auto& record = attribute.As<ForkAttributeRecord>();
  Require(record.record_type == kForkAttribute, kHere.At());
  ExtentsArray extents;
  extents.Add(record.fork.extents, volume_blocks);

  std::vector<uint8_t> key(attribute.Key().begin(), attribute.Key().end());
  RecordPosition position = attribute;
  while (extents.TotalBlocks() < record.fork.total_blocks) {
    const uint32_t known = extents.TotalBlocks();
    reinterpret_cast<AttributeKey*>(key.data())->start_block = known;
    position = GetNextFor(position);
    Require(position && CompareKeys(position.Key(), key) == 0, kHere.At());
    const auto& next = position.As<AttributeExtentsRecord>();
    Require(next.record_type == kAttributeExtents, kHere.At());
    extents.Add(next.extents, volume_blocks);
    Require(extents.TotalBlocks() > known, kHere.At());
  }
  Require(extents.TotalBlocks() == record.fork.total_blocks, kHere.At());
  return extents;
}

}  // namespace hfsplus
