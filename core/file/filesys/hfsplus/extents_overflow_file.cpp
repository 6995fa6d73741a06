#include "core/file/filesys/hfsplus/extents_overflow_file.h"

#include <tuple>

#include "core/file/filesys/hfsplus/checks.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/extents_overflow_file"};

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
  RecordPosition position;
  while (extents.TotalBlocks() < fork.total_blocks) {
    const uint32_t known = extents.TotalBlocks();
    const ExtentsKey key{big_uint16_t(sizeof(ExtentsKey) - sizeof(big_uint16_t)), fork_type, 0,
                         big_uint32_t(file_id), big_uint32_t(known)};
    const Bytes bytes(reinterpret_cast<const uint8_t*>(&key), sizeof(key));
    position = position ? GetNextFor(position) : FindPositionByKey(bytes);
    Require(position && CompareKeys(position.Key(), bytes) == 0, kHere.At());
    extents.Add(position.As<HFSPlusExtentRecord>(), volume_blocks);
    Require(extents.TotalBlocks() > known, kHere.At());
  }
  Require(extents.TotalBlocks() == fork.total_blocks, kHere.At());
  return extents;
}

}  // namespace hfsplus
