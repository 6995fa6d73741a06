/*
 * Mounts a 3.x volume in the order in which each step makes the next one possible. The boot sector
 * gives the geometry, the checkpoint the places of the root nodes, and the container table the
 * places of containers. Only then are the other trees opened, and through them the label and the
 * upper-case table are read.
 */
#include <cstring>

#include "core/file/filesys/refs/driver.h"

// What a 3.x volume is read for before it counts as mounted.

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/mount"};

}  // namespace

ReFSDriver::ReFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t partition_size,
                       uint32_t cache_key, const uint8_t* first_block)
    : ReFSVolume(disk, partition_start, partition_size, cache_key) {
  const BootSector boot = ReadBootSector(first_block, 3);
  // Multiplied in 64 bits, so that a huge count can't wrap to a size that passes before it is
  // narrowed. With blocks of 512 bytes, 8 sectors make 4096.
  const uint64_t cluster_size = uint64_t(boot.sectors_per_cluster) * BlockSize();
  Require(cluster_size == 4096 || cluster_size == 65536, kHere.At());
  SetGeometry(boot, uint32_t(cluster_size));
  chunks_.emplace(GetFileSystemCache(cache_key), BytesPerCluster());

  const BufferRef checkpoint = FindCheckpoint<SuperBlock, Checkpoint>();
  Require(checkpoint.At<Checkpoint>(0).root_count == kRootCount, kHere.At());
  const Bytes roots = FindRoots(checkpoint);
  const auto open = [&](RootPosition position, uint64_t table) {
    // Position 7, for instance, reads the offset at bytes 28 to 31 of the list. It counts from the
    // page's start, not from the list.
    const uint32_t offset = At<little_uint32_t>(roots, position * sizeof(little_uint32_t));
    const Bytes page(checkpoint.Data(), size_t(checkpoint.Size()));
    return TreeCursor(*this, LoadNode(Part(page, offset, sizeof(NodeReference)), table), table);
  };
  // This table goes first because its nodes alone are referred to by the clusters where they lie;
  // the others are numbered through the containers read from it.
  container_table_.emplace(open(kContainerRoot, kContainerTable));
  ReadContainers();
  slab_index_.emplace(open(kSlabIndexRoot, kSlabIndexTable));
  object_table_.emplace(open(kObjectRoot, kObjectTable));

  ReadLabel();
  ReadUpcaseTable();
}

// In later formats the roots lie elsewhere, and the checkpoint tells that place where they began
// before.
Bytes ReFSDriver::FindRoots(const BufferRef& checkpoint) {
  constexpr uint32_t kSize = kRootCount * sizeof(little_uint32_t);
  const Bytes page(checkpoint.Data(), size_t(checkpoint.Size()));
  // A place counts as the list only if all 13 offsets in it point behind its own 52 bytes and
  // leave room for a reference of the long form.
  const auto lie_behind = [&](uint64_t place) {
    for (uint32_t i = 0; i < kRootCount; ++i) {
      const uint64_t root = At<little_uint32_t>(page, place + i * sizeof(little_uint32_t));
      if (root < place + kSize || root > page.size() - kLongReferenceSize) return false;
    }
    return true;
  };
  const uint32_t here = offsetof(Checkpoint, roots);
  const uint32_t there = At<little_uint32_t>(page, here);
  if (there >= Checkpoint::kFieldsEnd && there <= page.size() - kSize && lie_behind(there)) {
    return Part(page, there, kSize);
  }
  Require(lie_behind(here), kHere.At());
  return Part(page, here, kSize);
}

void ReFSDriver::ReadContainers() {
  // Containers must have numbers from 2 on, each greater than the one before, so containers_ ends
  // up sorted and without duplicates.
  uint64_t last = 1;
  while (const auto found = container_table_->Next()) {
    Require(found->key.size() == sizeof(SlabKey), kHere.At());
    const auto& key = At<SlabKey>(found->key);
    // The table is sorted by type first: smaller types are passed over, and a greater one means
    // that no container follows.
    if (key.type < kContainerType) continue;
    if (key.type > kContainerType) break;
    const auto& record = At<ContainerRecord>(found->value);
    const uint64_t size =
        sizeof(ContainerRecord) + record.range_count * uint64_t(sizeof(ClusterRange));
    Require(key.part == 0 && key.container > last && memcmp(&record.key, &key, sizeof(key)) == 0 &&
                found->value.size() >= sizeof(ContainerRecord) + sizeof(ClusterRange) &&
                found->value.size() >= size,
            kHere.At());
    last = key.container;

    // A range that doesn't begin where containers do lies in others.
    const auto& range = At<ClusterRange>(found->value, found->value.size() - sizeof(ClusterRange));
    // With 16384 clusters to a container, a single unpacked range of that length is in place from
    // cluster 32768 on, but not from 33000 on. What isn't in place is kept as kUnmapped.
    const bool is_in_place = record.compression == kUncompressed && record.range_count == 1 &&
                             range.cluster_count == ClustersPerContainer() &&
                             range.first_cluster % ClustersPerContainer() == 0 &&
                             range.first_cluster < ClusterCount();
    containers_.push_back({last, is_in_place ? uint64_t(range.first_cluster) : kUnmapped});
  }
}

void ReFSDriver::ReadLabel() {
  TreeCursor table = OpenTable(kVolumeTable);
  // A volume without this record still mounts, and label_ stays as it was.
  if (const auto found = table.Find(QWordComparison(kLabelKey))) label_ = ReadText(found->value);
}

// The table comes in pieces, behind two records that nobody needs.
void ReFSDriver::ReadUpcaseTable() {
  TreeCursor table = OpenTable(kUpcaseTable);
  auto* to = reinterpret_cast<uint8_t*>(upcase_);
  size_t missing = sizeof(upcase_);
  // Keys have to count up from 0 without a gap, also for the two that are skipped. Pieces may
  // differ in size; the last is cut to what upcase_ still lacks, and a table that ends too early
  // is refused.
  for (uint32_t i = 0; missing; ++i) {
    const auto found = table.Next();
    Require(found && found->key.size() == sizeof(little_uint32_t) &&
                At<little_uint32_t>(found->key) == i,
            kHere.At());
    if (i < 2) continue;
    const size_t size = std::min(missing, found->value.size());
    memcpy(to, found->value.data(), size);
    to += size;
    missing -= size;
  }
}

}  // namespace refs
