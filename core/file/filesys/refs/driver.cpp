/*
 * Finds tables, entries and file data on a 3.x volume. Virtual cluster numbers go through the
 * sorted container map, and nodes are checked before a cursor may walk them. Other tables are
 * reached by looking up their root in the object table, and a directory's records then lead to a
 * file's attributes and its data. The cursors for containers and slab chunks are shared, so a
 * record they gave lasts only until the next question.
 */
#include "core/file/filesys/refs/driver.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/refs/extent_file.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/driver"};

bool IsDirectory(const LinkRecord& link) {
  return link.file == 0 || link.attributes & kDirectoryEntry;
}

}  // namespace

// With 4 KiB clusters a container has 16384 of them and 32768 numbers. Cluster 100000 is then
// number 1696 of container 3, and lies at that container's first cluster plus 1696.
uint64_t ReFSDriver::RemapBlockNumber(uint64_t cluster, uint64_t count) const {
  const uint64_t id = ContainerOf(cluster);
  const uint64_t first = InContainer(cluster);
  // The first test keeps the subtraction from wrapping. Together they refuse a range that reaches
  // into the unused upper half of a container's numbers.
  Require(first <= ClustersPerContainer() && count <= ClustersPerContainer() - first, kHere.At());
  const auto container =
      std::lower_bound(containers_.begin(), containers_.end(), id,
                       [](const Container& other, uint64_t wanted) { return other.id < wanted; });
  // The search gives the first id that isn't smaller, which may belong to another container.
  Require(container != containers_.end() && container->id == id, kHere.At());
  return container->first_cluster == kUnmapped ? kUnmapped : container->first_cluster + first;
}

TreeNode ReFSDriver::LoadNode(Bytes bytes, uint64_t table) {
  Require(IsReferenceSize(bytes.size(), sizeof(NodeReference)), kHere.At());
  const auto& reference = At<NodeReference>(bytes);
  // Unused places at the end are zero. Clusters 8 and 9 followed by zeros count as two in one
  // piece, 8 and 12 as two pieces, while a zero between others is refused below.
  uint32_t count = std::size(reference.clusters);
  while (count > 1 && reference.clusters[count - 1] == 0) --count;
  bool in_one_piece = true;
  for (uint32_t i = 0; i < count; ++i) {
    Require(reference.clusters[i] != 0, kHere.At());
    if (i && reference.clusters[i] != reference.clusters[i - 1] + 1) in_one_piece = false;
  }
  const auto load = [&](uint64_t cluster, uint64_t clusters) {
    // The container table is what the map is made from, so its own clusters are already places on
    // the disk.
    if (table != kContainerTable) cluster = RemapBlockNumber(cluster, clusters);
    return GetClusters(cluster, clusters);
  };

  // The node's bytes point into one of the two members, so this has to travel with the node that
  // is returned.
  HeldMemory memory;
  Bytes node;
  if (in_one_piece) {
    memory.run = load(reference.clusters[0], count);
    node = {memory.run.Data(), size_t(memory.run.Size())};
    VerifyChecksum(reference.checksum, memory.run);
  } else {
    const size_t size = size_t(count) * BytesPerCluster();
    // The checksum covers the whole node, so scattered clusters are first joined in a copy. Each
    // is mapped by itself, as they may belong to different containers.
    memory.copy.reset(new uint8_t[size]);
    for (uint32_t i = 0; i < count; ++i) {
      memcpy(memory.copy.get() + i * BytesPerCluster(), load(reference.clusters[i], 1).Data(),
             BytesPerCluster());
    }
    node = {memory.copy.get(), size};
    VerifyChecksum(reference.checksum, node);
  }
  const auto& header = At<NodeHeader>(node);
  // The node names its own cluster and table. This catches a node that is sound in itself but
  // isn't the one the reference meant.
  Require(memcmp(header.signature, "MSB+", sizeof(header.signature)) == 0 &&
              header.cluster == reference.clusters[0] && header.table_high == 0 &&
              (table == kAnyTable || header.table == table),
          kHere.At());
  return {TreeNode::Layout::kV3, node.subspan(sizeof(NodeHeader)), std::move(memory)};
}

TreeNode ReFSDriver::FindTreeRoot(uint64_t table) {
  constexpr uint32_t kReferenceOffset = 32;
  const auto found = object_table_->Find(TreeIDComparison(table));
  // A table that doesn't exist is reported as not found rather than as corruption, so a wrong
  // directory id ends here.
  if (!found) throw Common::Error(kHere.At(), Common::kFileNotFound);
  return LoadNode(Part(found->value, kReferenceOffset, sizeof(NodeReference)), table);
}

EntryDetails ReFSDriver::Describe(uint64_t directory, const Record& entry) {
  if (const auto* file = GetFileRecord<FileRecord>(entry)) {
    EntryDetails details(*file);
    details.inode = PackInode(file->file, directory);
    return details;
  }
  // What is neither a file nor a link gets default details.
  const LinkRecord* link = GetLink(entry);
  if (!link) return {};
  EntryDetails details(*link);
  if (details.attributes & kDirectoryEntry) {
    // The bit that marks a directory in the record is swapped for the one that callers expect
    // among the attributes.
    details.attributes = (details.attributes & ~kDirectoryEntry) | kDirectoryAttribute;
  }
  details.is_directory = IsDirectory(*link);
  if (details.is_directory) {
    // Formats differ in which of the two fields holds the directory.
    details.directory = link->directory ? link->directory : link->file;
    details.inode = PackInode(0, details.directory);
  } else {
    // The link record isn't asked for a count; 2 is a fixed answer that tells callers there is
    // more than one name.
    details.name_count = 2;
    details.inode = PackInode(link->file, link->directory);
  }
  return details;
}

// A file's own record has the tree in its value. A link only gives a file number and a directory,
// so that directory's table is searched for the record. A link to a directory gives nothing.
std::optional<TreeCursor> ReFSDriver::GetFileBTree(const TreeCursor& cursor, const Record& entry) {
  if (IsName(entry, kFileName)) return cursor.Inside(entry.value);
  const LinkRecord* link = GetLink(entry);
  if (!link || IsDirectory(*link)) return {};
  // One directory holds the record of a file with several names.
  const uint64_t table = DirectoryTable(link->directory);
  TreeCursor directory = OpenTable(table);
  const auto file = directory.Find(DirectoryHardlinkComparison(link->file));
  // The search goes by the file number alone, so the directory in the key is compared afterwards.
  Require(file && DirectoryTable(At<HardLinkKey>(file->key).directory) == table, kHere.At());
  return directory.Inside(file->value);
}

// A file's data stand in one attribute. Its key begins with the length of its value; the rest tells
// its form.
FilePtr ReFSDriver::OpenData(TreeCursor& tree) {
  static constexpr uint8_t kExtents[] = {0, 0, 0, 0, 0x80, 0, 0, 0, 0, 0};
  // The array is longer than its list. The bytes left out are zero and are compared too, so a
  // matching form has exactly 36 bytes.
  static constexpr uint8_t kExtentsMoved[36] = {0, 0, 0,    0, 2, 0, 0, 0x80, 0x80, 0, 0x0E,
                                                0, 0, 0x10, 0, 0, 0, 0, 0,    0,    8};
  static constexpr uint8_t kInline[] = {0, 0, 0, 0, 1, 0, 0, 0x80, 0x80, 0, 0, 0};
  static constexpr uint8_t kInlineToo[] = {0, 0, 0, 0, 1, 0, 0, 0x80, 0x80, 0, 0x0E, 0};

  // The cursor may have been moved before, and the attribute can stand anywhere.
  tree.Reset();
  while (const auto attribute = tree.Next()) {
    const Bytes value = attribute->value;
    if (attribute->key.size() < sizeof(little_uint32_t)) continue;
    // An attribute whose key and value disagree on the length is skipped, not refused.
    if (At<little_uint32_t>(attribute->key) != value.size()) continue;
    const Bytes form = attribute->key.subspan(sizeof(little_uint32_t));
    const auto is = [&](Bytes other) { return std::ranges::equal(form, other); };
    if (is(kExtents)) return OpenOnce<ReFSExtentFile>(*this, tree, value, 0);
    if (is(kExtentsMoved)) return OpenOnce<ReFSExtentFile>(*this, tree, value, 4);
    if (is(kInline) || is(kInlineToo)) return OpenOnce<ReFSInlineFile>(*this, tree, value);
  }
  return nullptr;
}

std::optional<Record> ReFSDriver::FindContainer(uint64_t container) {
  SlabKey key{};
  key.container = container;
  key.type = kContainerType;
  return container_table_->Find(SlabComparison(key));
}

// Chunks are read in their order, so the record wanted is often the next.
std::optional<Record> ReFSDriver::GetSlabIndexEntry(const SlabKey& key) {
  const auto is_kept = [&](uint32_t part) {
    if (!slab_record_) return false;
    const auto& kept = At<SlabKey>(slab_record_->key);
    return kept.container == key.container && kept.type == key.type && kept.part == part;
  };
  if (is_kept(key.part)) return slab_record_;
  // After part 5, part 6 takes one step of the cursor, while part 9 needs a search. Part 0 has
  // none before it, and the test keeps the subtraction from wrapping.
  const bool may_be_next = key.part != 0 && is_kept(key.part - 1);
  slab_record_.reset();  // it ends as soon as the cursor moves
  if (may_be_next) slab_record_ = slab_index_->Next();
  // The step may have led to another container or to the end, and then the search decides. If that
  // finds nothing either, nothing is kept and the next call searches again.
  if (!is_kept(key.part)) {
    slab_record_.reset();
    slab_record_ = slab_index_->Find(SlabComparison(key));
  }
  return slab_record_;
}

}  // namespace refs
