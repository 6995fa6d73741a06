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

// The key of each record tells the fork's block at which it begins: where the records before it
// end.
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

// Returns the keys of the fork's records from this block on.
BTree::Keys ExtentsOverflowFile::KeysFrom(uint32_t file_id, ForkType fork_type,
                                          uint32_t start_block) {
  const ExtentsKey first = MakeExtentsKey(file_id, fork_type, start_block);
  return BTree::KeysFrom(BytesOf(first), [&](Bytes bytes) {
    const auto& key = StartOf<ExtentsKey>(bytes);
    return key.file_id == file_id && key.fork_type == fork_type;
  });
}

// The records of a fork follow each other, so that each split of a leaf makes room for half a node
// of them. The nodes above have room for far more records, and each split adds one there.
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

// Changes that take extents from forks and changes that add some go to the disk at different times,
// see write_order.h. So before the first change of one kind, those of the other are written.
void ExtentsOverflowFile::FlushOtherChanges(bool loses_extents) {
  if (IsChanged() && loses_extents != loses_extents_) driver_.FlushBuffers();
  loses_extents_ = loses_extents;
}

void ExtentsOverflowFile::PrepareToDeleteAll(uint32_t file_id, ForkType fork_type) {
  const Keys keys = KeysFrom(file_id, fork_type, 0);
  if (!keys.empty()) FlushOtherChanges(true);
  LoadForChange(keys);
}

void ExtentsOverflowFile::SaveExtents(uint32_t file_id, ForkType fork_type,
                                      const ExtentsArray& extents, HFSPlusForkData& fork,
                                      uint32_t unchanged) {
  const uint32_t count = extents.RecordCount();
  const uint32_t first = std::max(unchanged, 1u);  // since the record 0 lies in `fork`
  const auto key_of = [&](uint32_t i) {
    const ExtentsKey key = MakeExtentsKey(
        file_id, fork_type, i < count ? extents.StartBlockForRecord(i) : extents.TotalBlocks());
    return std::vector<uint8_t>(BytesOf(key).begin(), BytesOf(key).end());
  };
  Keys gone = KeysFrom(file_id, fork_type, StartOf<ExtentsKey>(key_of(first)).start_block);
  uint32_t known = first;  // the first record that doesn't keep its key
  while (known < count && known - first < gone.size() && gone[known - first] == key_of(known)) {
    ++known;
  }
  ReserveRecords(std::max(count, known) - known);
  if (!gone.empty() || first < count) {
    FlushOtherChanges(extents.TotalBlocks() <= fork.total_blocks);
    const HeldNodes held(driver_);
    LoadForChange(gone);
    if (first < count) LoadForChange({key_of(first)});
    gone.erase(gone.begin(), gone.begin() + (known - first));
    driver_.Complete([&] {
      for (const auto& key : gone) DeleteRecord(key);
      for (uint32_t i = first; i < count; ++i) {
        HFSPlusExtentRecord record;
        extents.ExtentRecordByIndex(i, record);
        if (i < known) {
          UpdateRecord(FindRecord(key_of(i)), BytesOf(record));
        } else {
          AddRecord(key_of(i), BytesOf(record));
        }
      }
    });
  }
  extents.ExtentRecordByIndex(0, fork.extents);
  fork.total_blocks = extents.TotalBlocks();
}

}  // namespace hfsplus
