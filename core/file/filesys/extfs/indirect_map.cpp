#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/indirect_map"};

constexpr uint32_t kDirectBlocks = 12;

}  // namespace

uint64_t LegacyLocationProcessor::GetFirstBlock(const ExtfsInode& inode) {
  for (const uint32_t block : inode.Record().block_area) {
    if (block) return block;
  }
  return 0;
}

BlockRun LegacyLocationProcessor::Lookup(ExtfsInode& inode, uint64_t block) {
  const uint32_t per_block = driver_.BytesPerBlock() / sizeof(little_uint32_t);
  // The node in hand: entries that cover `span` blocks of the file each. The block wanted is the
  // one number `index` in it.
  const little_uint32_t* entries = inode.Record().block_area;
  const little_uint32_t* end = entries + kDirectBlocks;
  uint64_t span = 1;
  uint64_t index = block;
  if (index >= kDirectBlocks) {
    index -= kDirectBlocks;
    span = per_block;
    for (entries = end; index >= span; span *= per_block) {
      index -= span;
      if (++entries == std::end(inode.Record().block_area)) {
        throw Common::Error(kHere.At(), Common::kSeekFailed);
      }
    }
    end = entries + 1;
  }

  FileSystemBufferHolder::BufferRef node;
  for (uint32_t level = 0;; ++level) {
    const little_uint32_t* entry = entries + index / span;
    index %= span;
    uint64_t count = 1;
    if (*entry == 0) {
      while (entry + count != end && entry[count] == 0) ++count;
      return {kHole, count * span - index};
    }
    if (span == 1) {
      while (entry + count != end && entry[count] == *entry + count) ++count;
      return {*entry, count};
    }
    node = inode.Path().GetIndirect(*entry, level);
    entries = &node.At<little_uint32_t>(0);
    end = entries + per_block;
    span /= per_block;
  }
}

}  // namespace extfs
