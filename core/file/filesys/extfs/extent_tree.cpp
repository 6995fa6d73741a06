#include <algorithm>
#include <span>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/extent_tree"};

constexpr uint64_t kMostBlocks = uint64_t(1) << 32;

// The node that fills a piece of memory of this size.
const ExtentHeader& ValidateHeader(const void* node, uint32_t size) {
  const auto& header = *static_cast<const ExtentHeader*>(node);
  Require(header.magic == kExtentMagic && header.count <= header.limit, kHere.At());
  Require(sizeof(header) + header.limit * sizeof(Extent) <= size, kHere.At());
  Require(header.depth == 0 || header.count != 0, kHere.At());
  return header;
}

const ExtentHeader& Root(const ExtfsInode& inode) {
  return ValidateHeader(inode.Record().block_area, sizeof(InodeRecord::block_area));
}

template <class Entry>
std::span<const Entry> Entries(const ExtentHeader& header) {
  return {reinterpret_cast<const Entry*>(&header + 1), header.count};
}

// The first entry that begins behind the block.
template <class Entry>
auto FindNext(std::span<const Entry> entries, uint64_t block) {
  return std::upper_bound(entries.begin(), entries.end(), block,
                          [](uint64_t at, const Entry& entry) { return at < entry.first; });
}

template <class Entry>
uint64_t BlockOf(const Entry& entry) {
  return (uint64_t(entry.block_high) << 32) + entry.block;
}

}  // namespace

uint64_t ExtentsLocationProcessor::GetFirstBlock(const ExtfsInode& inode) {
  const ExtentHeader& root = Root(inode);
  if (root.count == 0) return 0;
  return root.depth ? BlockOf(Entries<ExtentIndex>(root)[0]) : BlockOf(Entries<Extent>(root)[0]);
}

BlockRun ExtentsLocationProcessor::Lookup(ExtfsInode& inode, uint64_t block) {
  if (block >= kMostBlocks) throw Common::Error(kHere.At(), Common::kSeekFailed);
  FileSystemBufferHolder::BufferRef node;
  const ExtentHeader* header = &Root(inode);  // of the node in hand
  uint64_t end = kMostBlocks;                 // of the blocks that it covers
  for (uint32_t level = 0; header->depth != 0; ++level) {
    const auto entries = Entries<ExtentIndex>(*header);
    auto next = FindNext(entries, block);
    if (next == entries.begin()) ++next;  // the first child has all that lies before the others
    if (next != entries.end()) end = next->first;

    const uint32_t parent_depth = header->depth;
    node = inode.Path().GetIndirect(BlockOf(next[-1]), level);
    header = &ValidateHeader(node.Data(), driver_.BytesPerBlock());
    Require(header->depth < parent_depth, kHere.At());
    if (driver_.HasMetadataChecksums() && !IsBufferVerified(node)) {
      const uint32_t size = uint32_t(sizeof(*header) + header->limit * sizeof(Extent));
      const uint32_t checksum = node.At<little_uint32_t>(size);
      Require(checksum == Crc32c(inode.ChecksumSeed(), node.Data(), size), kHere.At());
      MarkBufferVerified(node);
    }
  }

  const auto extents = Entries<Extent>(*header);
  const auto next = FindNext(extents, block);
  if (next != extents.begin()) {
    const Extent& extent = next[-1];
    // Neither occurs on a sound volume, and a damaged file must not read as zeros.
    Require(extent.length != 0 && BlockOf(extent) != 0, kHere.At());
    const bool written = extent.length <= kLongestExtent;
    const uint64_t length = extent.length - (written ? 0 : kLongestExtent);
    const uint64_t skipped = block - extent.first;
    if (skipped < length) return {written ? BlockOf(extent) + skipped : kHole, length - skipped};
  }
  if (next != extents.end()) end = next->first;
  Require(block < end, kHere.At());
  return {kHole, end - block};
}

}  // namespace extfs
