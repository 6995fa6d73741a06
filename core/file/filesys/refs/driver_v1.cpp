/*
 * Mounts a first-generation volume and reads its files. Cluster numbers are used as places on the
 * disk directly, with no map between. Mounting goes in a fixed order: geometry, checkpoint, object
 * table, and then the volume table with the label and the upcase table, each step resting on those
 * before it. A file walks its extents with a cursor of its own and remembers the last one, from
 * which it answers with stretches of the disk.
 */
#include "core/file/filesys/refs/driver_v1.h"

#include <algorithm>
#include <cstring>

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/driver_v1"};

constexpr uint32_t kClusterSize = 16384;

// An attribute's key is the length of its value, then this.
constexpr uint8_t kDataKey[] = {0, 0, 0, 0, 0x80, 0, 0, 0, 0, 0};
constexpr uint8_t kLinkKey[] = {0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0};

// The length that begins the key is skipped without being compared with the value. The size test
// comes first, so that the key is long enough to be cut.
bool IsAttribute(Bytes key, Bytes wanted) {
  return key.size() == sizeof(little_uint32_t) + wanted.size() &&
         std::ranges::equal(key.subspan(sizeof(little_uint32_t)), wanted);
}

}  // namespace

ReFSv1Driver::ReFSv1Driver(Fdisk::SimpleDisk* disk, uint64_t partition_start,
                           uint64_t partition_size, uint32_t cache_key, const uint8_t* first_block)
    : ReFSVolume(disk, partition_start, partition_size, cache_key) {
  const BootSector boot = ReadBootSector(first_block, 1);
  // The boot sector must tell of 64 KiB clusters, such as 128 sectors of 512 bytes, yet everything
  // here is counted in units of 16 KiB. The geometry is therefore set with `kClusterSize`.
  Require(uint64_t(boot.sectors_per_cluster) * BlockSize() == 65536, kHere.At());
  SetGeometry(boot, kClusterSize);

  const BufferRef run = FindCheckpoint<SuperBlockV1, CheckpointV1>();
  const auto& checkpoint = run.At<CheckpointV1>(0);
  // The offset of the object table's reference may not point back into the checkpoint's fixed
  // fields.
  Require(checkpoint.root_count == 6 && checkpoint.object_root >= CheckpointV1::kFieldsEnd,
          kHere.At());
  const Bytes root =
      Part({run.Data(), size_t(run.Size())}, checkpoint.object_root, sizeof(NodeReferenceV1));
  // This must be set before any other table is opened, because `FindTreeRoot` searches it for
  // their roots.
  object_table_.emplace(*this, LoadNode(root, kObjectTable), kObjectTable);

  TreeCursor volume_table = OpenTable(kVolumeTable);
  // A volume may lack a label, but the upcase table is required, since names are compared with it.
  if (const auto label = volume_table.Find(QWordComparison(kLabelKey))) {
    label_ = ReadText(label->value);
  }
  ReadUpcaseTable(volume_table);
}

// The table lies in one piece, and a record of its own tells where.
void ReFSv1Driver::ReadUpcaseTable(TreeCursor& volume_table) {
  constexpr uint32_t kClusters = sizeof(upcase_) / kClusterSize;
  const auto found = volume_table.Find(QWordComparison(kUpcaseKeyV1));
  Require(found.has_value(), kHere.At());
  // The record's value is itself a small tree of extents. Only its first record is read, and it
  // must cover the whole table.
  TreeCursor extents = volume_table.Inside(found->value);
  const auto first = extents.Next();
  Require(first && first->key.size() == sizeof(RegionKey), kHere.At());
  const auto& key = At<RegionKey>(first->key);
  const auto& extent = At<ExtentRecordV1>(first->value);
  // The start is compared with the end before it is subtracted, so the room left can't wrap.
  // Nothing may be missing at the front, and there must be one 8-byte checksum for each cluster.
  Require(key.start == 0 && key.length == kClusters && extent.file_cluster == 0 &&
              extent.cluster_count == kClusters && extent.first_cluster != 0 &&
              extent.first_cluster < EndOfClusters() &&
              kClusters <= EndOfClusters() - extent.first_cluster &&
              extent.checksum_kind == kCrc64OfBlocks &&
              extent.checksum_bytes == kClusters * sizeof(uint64_t),
          kHere.At());
  // These bytes belong to the record under `extents`, so that cursor has to stay where it is until
  // the read is done.
  const Bytes checksums = Part(first->value, sizeof(ExtentRecordV1), extent.checksum_bytes);
  uint32_t done = 0;
  ReadUnits(reinterpret_cast<uint8_t*>(upcase_), extent.first_cluster * kClusterSize, 0,
            sizeof(upcase_), {kCrc64, checksums}, &done);
}

// A node is a single cluster here, so only the first number of the reference is used. The node
// must name that same cluster and the wanted table, and there is no way to load one for an unknown
// table.
TreeNode ReFSv1Driver::LoadNode(Bytes bytes, uint64_t table) {
  Require(IsReferenceSize(bytes.size(), sizeof(NodeReferenceV1)), kHere.At());
  const auto& reference = At<NodeReferenceV1>(bytes);
  const uint64_t cluster = reference.clusters[0];
  Require(cluster != 0 && cluster < EndOfClusters() && reference.checksum.kind == kCrc64,
          kHere.At());
  HeldMemory memory{GetClusters(cluster, 1), {}};
  const auto& header = memory.run.At<NodeHeaderV1>(0);
  Require(header.cluster == cluster && header.table_high == 0 && header.table == table, kHere.At());
  VerifyChecksum(reference.checksum, memory.run);
  // The body points into the run, which the returned node keeps alive.
  const Bytes body(memory.run.Data() + sizeof(NodeHeaderV1), kClusterSize - sizeof(NodeHeaderV1));
  return {TreeNode::Layout::kV1, body, std::move(memory)};
}

TreeNode ReFSv1Driver::FindTreeRoot(uint64_t table) {
  const auto found = object_table_->Find(TreeIDComparison(table));
  if (!found) throw Common::Error(kHere.At(), Common::kFileNotFound);
  // The reference stands at the very start of the value, unlike in the 3.x formats.
  return LoadNode(Part(found->value, 0, sizeof(NodeReferenceV1)), table);
}

EntryDetails ReFSv1Driver::Describe(uint64_t, const Record& entry) {
  if (const auto* file = GetFileRecord<FileRecordV1>(entry)) {
    EntryDetails details(*file);
    details.inode = PackInode(file->directory, file->file);
    return details;
  }
  // A link leads only to a directory in this format, so its file number is the directory's table.
  const LinkRecord* link = GetLink(entry);
  if (!link) return {};
  EntryDetails details(*link);
  // The constructor copied the sizes from the record, but a directory reports none.
  details.size = details.size_on_disk = 0;
  details.attributes = (details.attributes & ~kDirectoryEntry) | kDirectoryAttribute;
  details.is_directory = true;
  details.directory = link->file;
  details.inode = PackInode(0, details.directory);
  return details;
}

std::optional<TreeCursor> ReFSv1Driver::GetFileBTree(const TreeCursor& cursor,
                                                     const Record& entry) {
  // A file's tree is in its own record. Anything else gives nothing, which ends in a failed open.
  if (!IsName(entry, kFileName)) return {};
  return cursor.Inside(entry.value);
}

FilePtr ReFSv1Driver::OpenData(TreeCursor& tree) {
  tree.Reset();
  while (const auto attribute = tree.Next()) {
    if (IsAttribute(attribute->key, kDataKey)) {
      return OpenOnce<ReFSv1File>(*this, tree, attribute->value);
    }
  }
  return nullptr;
}

bool ReFSv1Driver::IsLinkAttribute(Bytes key) {
  return IsAttribute(key, kLinkKey);
}

ReFSv1File::ReFSv1File(ReFSv1Driver& driver, const TreeCursor& cursor, Bytes value)
    : ReFSMappedFile(driver, cursor, value), driver_(driver), extents_(cursor.Inside(value)) {
  ReadSizes(0);
}

// Extents follow each other without holes.
void ReFSv1File::FindExtent(uint64_t cluster) {
  // The range is empty at first and after a failure, so such a call always goes on to look.
  if (start_ <= cluster && cluster < end_) return;
  // After clusters 0 to 7, asking for 8 steps to the next record, while asking for 3 later needs a
  // search. Cluster 0 is taken from the top of the tree.
  const bool is_next = cluster == end_;  // reading in order costs no search
  if (cluster == 0) extents_.Reset();
  // The old record's bytes end when the cursor moves. Clearing the range as well means that an
  // error below leaves nothing stale, and that the next call doesn't take the cursor's place for
  // granted.
  extent_ = {};
  start_ = end_ = 0;
  const auto found =
      is_next || cluster == 0 ? extents_.Next() : extents_.Find(RegionComparison(cluster));
  // A cluster without an extent is an error, not a hole.
  Require(found && found->key.size() == sizeof(RegionKey), kHere.At());
  const auto& key = At<RegionKey>(found->key);
  const auto& extent = At<ExtentRecordV1>(found->value);
  const uint64_t start = key.start;
  const uint64_t count = key.length;
  const uint64_t first = extent.first_cluster;
  Require(extent.file_cluster == start && extent.cluster_count == count, kHere.At());
  // An empty extent would cover nothing, and the end is checked before the subtraction so that it
  // can't wrap.
  Require(first != 0 && first < driver_.EndOfClusters() && count != 0 &&
              count <= driver_.EndOfClusters() - first,
          kHere.At());
  // A record reached by stepping must begin exactly where the last one ended.
  Require(start <= cluster && cluster - start < count && (!is_next || start == cluster),
          kHere.At());
  Require(extent.checksum_bytes <= found->value.size() - sizeof(ExtentRecordV1), kHere.At());
  if (extent.checksum_kind == kCrc64OfBlocks) {
    // One checksum of 8 bytes stands for each cluster, so an extent of 5 has 40 bytes of them.
    Require(extent.checksum_bytes == count * sizeof(uint64_t), kHere.At());
  } else {
    Require(extent.checksum_kind == kNoChecksums && extent.checksum_bytes == 0, kHere.At());
  }
  // The extent is kept only after every check has passed.
  extent_ = found->value;
  start_ = start;
  end_ = start + count;
}

// The stretch is the whole extent, not just what follows the offset. Offset 40000 is in cluster 2;
// if its extent has file clusters 2 to 5 and begins at disk cluster 100, the stretch runs from
// 32768 to 98304 and its position is 1638400.
ReFSMappedFile::Stretch ReFSv1File::FindStretch(uint64_t offset) {
  FindExtent(offset / kClusterSize);
  const auto& extent = At<ExtentRecordV1>(extent_);
  Stretch stretch{.start = start_ * kClusterSize, .end = end_ * kClusterSize};
  stretch.kind = Stretch::kOnDisk;
  stretch.position = extent.first_cluster * kClusterSize;
  stretch.extent_start = stretch.start;
  if (extent.checksum_kind == kCrc64OfBlocks) {
    stretch.checksums = {kCrc64, extent_.subspan(sizeof(ExtentRecordV1))};
  }
  return stretch;
}

}  // namespace refs
