#include "core/file/filesys/extfs/hashed_index.h"

#include <algorithm>
#include <span>

#include "core/file/filesys/extfs/checks.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/name_hash.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/hashed_index"};

constexpr uint8_t kMostLevels = 1;

using BufferRef = FileSystemBufferHolder::BufferRef;

// The entries of an index block, sorted by hash. `most` of them fit behind the offset.
std::span<const IndexEntry> ReadEntries(ExtfsDriver& driver, const ExtfsInode& directory,
                                        const BufferRef& block, uint32_t offset, uint32_t most) {
  const auto& limits = block.At<IndexLimits>(offset);
  const bool has_checksums = driver.HasMetadataChecksums();
  Require(limits.limit == most || (has_checksums && limits.limit + 1u == most), kHere.At());
  Require(limits.count != 0 && limits.count <= limits.limit, kHere.At());
  const uint32_t size = limits.count * sizeof(IndexEntry);
  block.CheckRange(offset, size);

  // A block without room for a checksum has none.
  const uint64_t tail_offset = offset + limits.limit * sizeof(IndexEntry);
  if (has_checksums && !IsBufferVerified(block) &&
      tail_offset + sizeof(IndexTail) <= block.Size()) {
    IndexTail tail = block.At<IndexTail>(tail_offset);
    const uint32_t stored = std::exchange(tail.checksum, 0);
    const uint32_t sum = Crc32c(directory.ChecksumSeed(), block.Data(), offset + size);
    Require(stored == Crc32c(sum, &tail, sizeof(tail)), kHere.At());
    MarkBufferVerified(block);
  }
  return {&block.At<IndexEntry>(offset), limits.count};
}

// Adds the blocks that can hold the hash.
void SearchDXEntries(std::span<const IndexEntry> entries, uint32_t hash,
                     std::vector<uint32_t>& blocks) {
  // The first entry has no hash: its block begins where its parent's entry does.
  auto next = std::upper_bound(entries.begin() + 1, entries.end(), hash,
                               [](uint32_t hash, const IndexEntry& e) { return hash < e.hash; });
  blocks.push_back(next[-1].block);
  for (; next != entries.end() && next->hash == (hash | 1); ++next) blocks.push_back(next->block);
}

HashVersion ChooseHashVersion(uint8_t version) {
  Require(version <= 2, kHere.At());
  if (version == 0) throw Common::Error(kHere.At(), Common::kNotSupported);
  return HashVersion(version);
}

}  // namespace

std::vector<uint32_t> LookupInDXTree(ExtfsDriver& driver, ExtfsInode& directory,
                                     std::string_view name) {
  const uint32_t block_size = driver.BytesPerBlock();
  const BufferRef root_block = directory.GetBlock(0);
  const auto& root = root_block.At<IndexRoot>(0);
  Require(root.dot.Length() == 12 && root.dot_dot.Length() == block_size - 12, kHere.At());
  const auto entries =
      ReadEntries(driver, directory, root_block, sizeof(root),
                  uint32_t(block_size - 24 - root.info_length) / sizeof(IndexEntry));
  const HashVersion version = ChooseHashVersion(root.hash_version);
  if (root.levels > kMostLevels) throw Common::Error(kHere.At(), Common::kNotSupported);

  const SuperBlock& super = driver.Super();
  const bool unsigned_bytes = super.flags & kUnsignedHash || super.default_hash_version >= 3;
  const uint32_t hash = GetDirEntryHash(name, version, unsigned_bytes, super.hash_seed);
  std::vector<uint32_t> blocks;
  SearchDXEntries(entries, hash, blocks);
  if (root.levels == 0) return blocks;

  std::vector<uint32_t> leaves;
  for (const uint32_t block : blocks) {
    const BufferRef node = directory.GetBlock(block);
    const auto& header = node.At<EntryHeader>(0);
    Require(header.inode == 0 && header.Length() == block_size && header.name_length == 0 &&
                header.type == 0,
            kHere.At());
    SearchDXEntries(ReadEntries(driver, directory, node, sizeof(header),
                                uint32_t(block_size - sizeof(header)) / sizeof(IndexEntry)),
                    hash, leaves);
    // A damaged index can name the same blocks over and over.
    Require(leaves.size() <= directory.GetSize() / block_size, kHere.At());
  }
  return leaves;
}

}  // namespace extfs
