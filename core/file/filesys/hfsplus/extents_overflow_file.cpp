#include "core/file/filesys/hfsplus/extents_overflow_file.h"

#include <tuple>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/extents_overflow_file"};

ExtentsKey MakeExtentsKey(uint32_t file_id, ForkType fork_type, uint32_t start_block) {
  return {big_uint16_t(sizeof(ExtentsKey) - sizeof(big_uint16_t)), fork_type, 0,
          big_uint32_t(file_id), big_uint32_t(start_block)};
}

auto OrderOf(Bytes key) {
  const auto& parts = StartOf<ExtentsKey>(key);
  return std::tuple(parts.file_id.value(), parts.fork_type, parts.start_block.value());
}

}  // namespace

int ExtentsOverflowFile::CompareKeys(Bytes a, Bytes b) const {
  const auto order = OrderOf(a) <=> OrderOf(b);
  return order < 0 ? -1 : order > 0;
}

bool ExtentsOverflowFile::IsKeyValid(Bytes key) const {
  return key.size() == sizeof(ExtentsKey);
}

// Each record begins where the ones before it end, so that one more search finds it.
ExtentsArray ExtentsOverflowFile::ExtentsForFile(uint32_t file_id, ForkType fork_type,
                                                 const HFSPlusForkData& fork) {
  const uint32_t volume_blocks = driver_.Header()->total_blocks;
  ExtentsArray extents;
  extents.Add(fork.extents, volume_blocks);
  Require(extents.TotalBlocks() <= fork.total_blocks, kHere.At());
  RecordPosition position;
  while (extents.TotalBlocks() < fork.total_blocks) {
    const uint32_t known = extents.TotalBlocks();
    const ExtentsKey key = MakeExtentsKey(file_id, fork_type, known);
    const Bytes bytes = BytesOf(key);
    position = position ? GetNextFor(position) : FindPositionByKey(bytes);
    Require(position && CompareKeys(position.Key(), bytes) == 0, kHere.At());
    extents.Add(position.As<HFSPlusExtentRecord>(), volume_blocks);
    Require(extents.TotalBlocks() > known, kHere.At());
  }
  // After a power cut, a special file's record can name blocks that the volume header doesn't
  // count.
  extents.Shrink(fork.total_blocks);
  return extents;
}

// The first one, or none.
RecordPosition ExtentsOverflowFile::FindRecordPositionByFileID(uint32_t file_id,
                                                               ForkType fork_type) {
  const ExtentsKey key = MakeExtentsKey(file_id, fork_type, 0);
  const RecordPosition position = FindPositionByKey(BytesOf(key));
  if (!position) return {};
  const auto& found = StartOf<ExtentsKey>(position.Key());
  return found.file_id == file_id && found.fork_type == fork_type ? position : RecordPosition();
}

// A fork's records follow each other, so that a split makes room for half a node of them. The nodes
// above take far more records, of which each split needs one.
void ExtentsOverflowFile::ReserveRecords(uint32_t records) {
  if (records == 0) return;
  if (NodeSize() == 0) throw Common::Error(kHere.At(), Common::kNotSupported);
  constexpr uint32_t kRecordSize =
      sizeof(ExtentsKey) + sizeof(HFSPlusExtentRecord) + sizeof(big_uint16_t);
  const uint32_t in_half_node = std::max(1u, Header().node_size / kRecordSize / 2);
  const uint32_t leaves = records / in_half_node + 1;
  const uint32_t levels_above = std::max(1u, uint32_t(Header().tree_depth));
  ReserveNodes(leaves + (leaves / in_half_node + 1) * levels_above);
}

// The disk gets both kinds of changes at different times, so they don't mix.
void ExtentsOverflowFile::BeginChange(bool loses_extents) {
  if (IsChanged() && loses_extents != loses_extents_) driver_.FlushBuffers();
  loses_extents_ = loses_extents;
}

std::vector<NodeRef> ExtentsOverflowFile::PrepareToDeleteAll(uint32_t file_id, ForkType fork_type) {
  if (FindRecordPositionByFileID(file_id, fork_type)) BeginChange(true);
  return HoldRecords(file_id, fork_type, 0);
}

// The nodes that SaveExtents may change when the fork's extents before this block stay. The leaf
// where the block belongs can be the one before the fork's records, which takes new ones when those
// behind it are gone.
std::vector<NodeRef> ExtentsOverflowFile::HoldRecords(uint32_t file_id, ForkType fork_type,
                                                      uint32_t start_block) {
  if (NodeSize() == 0) return {};
  const ExtentsKey first = MakeExtentsKey(file_id, fork_type, start_block);
  std::vector<NodeRef> held = Hold(BytesOf(first));
  NodeRef leaf = held.empty() ? NodeRef() : held.front();
  for (auto position = FindPositionByKey(BytesOf(first)); position;
       position = GetNextFor(position)) {
    const auto& key = StartOf<ExtentsKey>(position.Key());
    if (key.file_id != file_id || key.fork_type != fork_type) break;
    if (position.node == leaf) continue;
    leaf = position.node;
    const std::vector<NodeRef> nodes = Hold(position.Key());
    Require(nodes.front() == leaf, kHere.At());
    held.insert(held.end(), nodes.begin(), nodes.end());
  }
  return held;
}

// Forks change mostly at their end, so the records before that stay as they are.
void ExtentsOverflowFile::SaveExtents(uint32_t file_id, ForkType fork_type,
                                      const ExtentsArray& extents, HFSPlusForkData& fork) {
  const uint32_t count = extents.RecordCount();
  uint32_t unchanged = 1;  // the first record lies in the fork's data
  uint32_t known = 1;      // that have the right key at least
  std::vector<ExtentsKey> gone;
  for (auto position = FindRecordPositionByFileID(file_id, fork_type); position;
       position = GetNextFor(position)) {
    const auto& key = StartOf<ExtentsKey>(position.Key());
    if (key.file_id != file_id || key.fork_type != fork_type) break;
    if (known >= count || !gone.empty() || key.start_block != extents.StartBlockForRecord(known)) {
      gone.push_back(key);
      continue;
    }
    HFSPlusExtentRecord record;
    extents.ExtentRecordByIndex(known, record);
    const bool is_same = memcmp(&position.As<HFSPlusExtentRecord>(), &record, sizeof(record)) == 0;
    if (is_same && unchanged == known) ++unchanged;
    ++known;
  }
  ReserveRecords(std::max(count, known) - known);
  if (!gone.empty() || unchanged < count) {
    BeginChange(extents.TotalBlocks() <= fork.total_blocks);
    const uint32_t start = count ? extents.StartBlockForRecord(unchanged - 1) : 0;
    const auto held = HoldRecords(file_id, fork_type, start);
    driver_.Complete([&] {
      for (const ExtentsKey& key : gone) DeleteRecord(BytesOf(key));
      for (uint32_t i = unchanged; i < count; ++i) {
        HFSPlusExtentRecord record;
        extents.ExtentRecordByIndex(i, record);
        const ExtentsKey key = MakeExtentsKey(file_id, fork_type, extents.StartBlockForRecord(i));
        if (i < known) {
          UpdateRecord(FindRecord(BytesOf(key)), BytesOf(record));
        } else {
          AddRecord(BytesOf(key), BytesOf(record));
        }
      }
    });
  }
  extents.ExtentRecordByIndex(0, fork.extents);
  fork.total_blocks = extents.TotalBlocks();
}

}  // namespace hfsplus
