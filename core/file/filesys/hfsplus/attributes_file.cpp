#include "core/file/filesys/hfsplus/attributes_file.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/attributes_file"};

constexpr uint32_t kLongestAttributeName = 127;

std::vector<uint8_t> MakeAttributeKey(uint32_t file_id, const std::u16string& name) {
  if (name.size() > kLongestAttributeName) throw Common::Error(kHere.At(), Common::kNotSupported);
  return MakeNamedKey(AttributeKey{{}, {}, big_uint32_t(file_id), {}, {}}, name);
}

}  // namespace

int AttributesFile::CompareKeys(Bytes a, Bytes b) const {
  const auto& in_a = StartOf<AttributeKey>(a);
  const auto& in_b = StartOf<AttributeKey>(b);
  if (in_a.file_id != in_b.file_id) return in_a.file_id < in_b.file_id ? -1 : 1;
  if (const int order = CompareNamesBinary(NameBehind(in_a), NameBehind(in_b))) return order;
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

void AttributesFile::DeleteAllNamedForksForFileId(uint32_t file_id) {
  const std::vector<uint8_t> first = MakeAttributeKey(file_id, u"");
  ExtentsArray blocks;
  std::vector<std::vector<uint8_t>> keys;
  for (auto position = FindPositionByKey(first); position; position = GetNextFor(position)) {
    const Bytes key = position.Key();
    if (StartOf<AttributeKey>(key).file_id != file_id) break;
    keys.emplace_back(key.begin(), key.end());
    if (position.As<big_uint32_t>() == kForkAttribute) blocks.Add(GetAttributeExtents(position));
  }
  if (keys.empty()) return;
  ReserveForRemoval(uint32_t(keys.size()));
  driver_.Allocation().Free(blocks);
  for (const auto& key : keys) DeleteRecord(key);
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
