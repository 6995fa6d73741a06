/*
 * Finds the directory blocks that can hold a name by walking a tree of hashes, with at most one
 * level of nodes below the root. LookupInDXTree hashes the name as the root and the superblock
 * prescribe, and SearchDXEntries narrows the search at each level. Index blocks pass through
 * ReadEntries, which checks layout, limits and, once per buffer, the checksum. The entries that it
 * returns point into the buffer, whose reference must outlive them.
 */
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

// Returns the checksum's place, behind the room for entries, which begin at the offset. 0 for a
// block that has no room for one.
uint64_t FindTail(const BufferRef& block, uint32_t offset) {
  // The limits share the first entry's bytes and take no room of their own. In a node of 4096
  // bytes, a limit of 510 puts the tail at 8 + 510 * 8 = 4088; with 511 nothing is left for it.
  const uint64_t tail = offset + block.At<IndexLimits>(offset).limit * sizeof(IndexEntry);
  return tail + sizeof(IndexTail) <= block.Size() ? tail : 0;
}

uint32_t Checksum(const ExtfsInode& directory, const BufferRef& block, uint32_t offset) {
  IndexTail tail = block.At<IndexTail>(FindTail(block, offset));
  tail.checksum = 0;
  // Entries between the count and the limit aren't summed, so leftovers there don't matter.
  const uint32_t size = offset + block.At<IndexLimits>(offset).count * sizeof(IndexEntry);
  block.CheckRange(0, size);
  return Crc32c(Crc32c(directory.ChecksumSeed(), block.Data(), size), &tail, sizeof(tail));
}

// The entries of an index block, sorted by hash.
std::span<const IndexEntry> ReadEntries(const ExtfsDriver& driver, const ExtfsInode& directory,
                                        const BufferRef& block, bool is_root) {
  const uint32_t block_size = driver.BytesPerBlock();
  uint32_t offset = sizeof(EntryHeader);
  uint32_t room = block_size - offset;
  if (is_root) {
    const auto& root = block.At<IndexRoot>(0);
    // The entry for the parent spans the rest of the block, so a plain walk through the directory
    // sees two entries and passes over the index.
    Require(root.dot.Length() == 12 && root.dot_dot.Length() == block_size - 12, kHere.At());
    offset = sizeof(root);
    room = block_size - 24 - root.info_length;
  } else {
    Require(IsIndexNode(driver, block), kHere.At());
  }
  const auto& limits = block.At<IndexLimits>(offset);
  const uint32_t most = room / sizeof(IndexEntry);
  const bool has_checksums = driver.HasMetadataChecksums();
  // A root of 4096 bytes with an info length of 8 has room for 4064 / 8 = 508 entries, or 507
  // beside a checksum.
  Require(limits.limit == most || (has_checksums && limits.limit + 1u == most), kHere.At());
  // SearchDXEntries relies on a first entry being there.
  Require(limits.count != 0 && limits.count <= limits.limit, kHere.At());
  block.CheckRange(offset, limits.count * sizeof(IndexEntry));

  if (const uint64_t tail = FindTail(block, offset);
      tail && has_checksums && !IsBufferVerified(block)) {
    Require(block.At<IndexTail>(tail).checksum == Checksum(directory, block, offset), kHere.At());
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
  // With entries at 0x100 and 0x200, a hash of 0x180 leads to the block of 0x100, and one below
  // 0x100 to the first entry's.
  blocks.push_back(next[-1].block);
  // An odd hash marks a block that goes on with names of the hash before it. For 0x100, an entry
  // of 0x101 adds its block too.
  for (; next != entries.end() && next->hash == (hash | 1); ++next) blocks.push_back(next->block);
}

HashVersion ChooseHashVersion(uint8_t version) {
  Require(version <= 2, kHere.At());
  if (version == 0) throw Common::Error(kHere.At(), Common::kNotSupported);
  return HashVersion(version);
}

}  // namespace

bool IsIndexNode(const ExtfsDriver& driver, const BufferRef& block) {
  const auto& header = block.At<EntryHeader>(0);
  return header.inode == 0 && header.Length() == driver.BytesPerBlock() &&
         header.name_length == 0 && header.type == 0;
}

void VerifyDXBlock(const ExtfsDriver& driver, const ExtfsInode& directory, const BufferRef& block,
                   bool is_root) {
  ReadEntries(driver, directory, block, is_root);
}

void CommitIndexRoot(const ExtfsDriver& driver, const ExtfsInode& directory, BufferRef& root) {
  const uint64_t tail = FindTail(root, sizeof(IndexRoot));
  if (!tail || !driver.HasMetadataChecksums()) return;
  // The sum covers the entry for the parent, which must have its new value by now.
  root.Change<IndexTail>(tail).checksum = Checksum(directory, root, sizeof(IndexRoot));
}

std::vector<uint32_t> LookupInDXTree(ExtfsDriver& driver, ExtfsInode& directory,
                                     std::string_view name) {
  const BufferRef root_block = directory.GetBlock(0);
  const auto entries = ReadEntries(driver, directory, root_block, true);
  const auto& root = root_block.At<IndexRoot>(0);
  const HashVersion version = ChooseHashVersion(root.hash_version);
  if (root.levels > kMostLevels) throw Common::Error(kHere.At(), Common::kNotSupported);

  const SuperBlock& super = driver.Super();
  const bool unsigned_bytes = super.flags & kUnsignedHash || super.default_hash_version >= 3;
  const uint32_t hash = GetDirEntryHash(name, version, unsigned_bytes, super.hash_seed);
  std::vector<uint32_t> blocks;
  SearchDXEntries(entries, hash, blocks);
  if (root.levels == 0) return blocks;

  std::vector<uint32_t> leaves;
  // Names with the same hash can run on into the next node, whose first entry then leads to more
  // of them.
  for (const uint32_t block : blocks) {
    const BufferRef node = directory.GetBlock(block);
    SearchDXEntries(ReadEntries(driver, directory, node, false), hash, leaves);
    // A damaged index can name the same blocks over and over.
    Require(leaves.size() <= directory.GetSize() / driver.BytesPerBlock(), kHere.At());
  }
  return leaves;
}

}  // namespace extfs
