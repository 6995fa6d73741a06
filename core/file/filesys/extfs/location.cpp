/*
 * Keeps one index block per level, and replaces it when another block is asked for at that level.
 */
#include "core/file/filesys/extfs/location.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/location"};

constexpr uint32_t kMostLevels = 16;

}  // namespace

FileSystemBufferHolder::BufferRef PathCache::GetIndirect(uint64_t block, uint32_t level) {
  // Bounds the level before it sizes the vector, so a damaged map can't make it grow without end.
  Require(level < kMostLevels, kHere.At());
  if (level >= slots_.size()) slots_.resize(level + 1);
  Slot& slot = slots_[level];
  if (!slot.buffer || slot.block != block) slot = {block, driver_.GetBlockBuffer(block)};
  return slot.buffer;
}

}  // namespace extfs
