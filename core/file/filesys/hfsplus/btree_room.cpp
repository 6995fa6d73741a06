#include <map>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/btree.h"

// How many nodes a change can take is counted before the change, for the keys in question. On a
// full disk, a few free nodes are enough for most changes, and none of these may stop halfway.

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/btree_room"};

// Other systems refuse even to remove a file unless the catalog has about so many free nodes for
// each of its levels. On a full disk, it can't get them any more.
constexpr uint32_t kNodesLeftPerLevel = 2;

// What a change does to the records of a node.
struct NodeChange {
  size_t path;             // to a leaf, that leads through the node
  uint32_t records = 0;    // counts those that come, go or become others
  uint32_t longer = 0;     // counts those that need more room
  size_t growth = 0;       // adds up the room that they need
  size_t longest_key = 0;  // of the records that come
  bool has_first = false;  // tells whether the node gets another first record

  void Add(uint32_t index, size_t bytes) {
    records += 1;
    longer += bytes != 0;
    growth += bytes;
    has_first |= index == 0;
  }
};

size_t RoundToEven(size_t size) {
  return size + size % 2;
}

// Returns the length of the longest key among the node's first records.
size_t LongestKey(const NodeBlock& node, uint32_t records) {
  size_t longest = 0;
  for (uint32_t i = 0; i < std::min(records, node.NumRecords()); ++i) {
    longest = std::max(longest, node.RecordKey(i).size());
  }
  return longest;
}

}  // namespace

void BTree::Reserve(const std::vector<RecordChange>& changes) {
  if (NodeSize() == 0) throw Common::Error(kHere.At(), Common::kNotSupported);
  const uint32_t depth = Header().tree_depth;
  // An empty tree needs its first leaf, and then each record can split one.
  if (depth == 0) return ReserveNodes(uint32_t(changes.size()) + 1);
  Require(Header().root_node != 0, kHere.At());

  std::vector<Path> paths;
  std::map<uint32_t, NodeChange> level;  // by node
  int64_t more_records = 0;
  for (const auto& [key, data_size] : changes) {
    more_records += data_size ? 1 : -1;
    const NodeBlock& leaf = *paths.emplace_back(FindPath(key)).front();
    const uint32_t index = FirstRecord(leaf, key, false);
    const bool exists = index < leaf.NumRecords() && CompareKeys(leaf.RecordKey(index), key) == 0;
    const size_t old_size = exists ? leaf.NodeRecord(index).size() : 0;
    const size_t size = data_size ? RoundToEven(key.size()) + RoundToEven(data_size) : 0;
    NodeChange& change = level[leaf.Index()];
    change.path = paths.size() - 1;
    change.Add(index, size > old_size ? size - old_size + sizeof(big_uint16_t) : 0);
    if (data_size) change.longest_key = std::max(change.longest_key, key.size());
  }

  // A node without room for all that comes can be split for each of these records. In the level
  // above, each new node gets a record, and a node that loses its first key gets another one.
  uint32_t nodes = 0;
  uint32_t levels = depth;
  for (uint32_t height = 0; height < depth; ++height) {
    std::map<uint32_t, NodeChange> above;
    for (const auto& [index, change] : level) {
      const NodeBlock& node = *paths[change.path][height];
      const uint32_t splits = node.HasRoomFor(change.growth) ? 0 : change.longer;
      const bool is_root = height + 1 == depth;
      const bool adds_level = is_root && splits;
      nodes += splits + adds_level;
      levels += adds_level;
      if (is_root || !(splits || change.has_first)) continue;

      // The first key of a new node can be any, and else only one from the node's beginning.
      const uint32_t candidates = splits ? node.NumRecords() : change.records + 1;
      const size_t longest_key = std::max(change.longest_key, LongestKey(node, candidates));
      const NodeBlock& parent = *paths[change.path][height + 1];
      NodeChange& next = above[parent.Index()];
      next.path = change.path;
      next.longest_key = std::max(next.longest_key, longest_key);
      if (change.has_first) {
        next.Add(FirstRecord(parent, node.RecordKey(0), false),
                 longest_key - std::min(longest_key, node.RecordKey(0).size()));
      }
      for (uint32_t i = 0; i < splits; ++i) {
        next.Add(UINT32_MAX,
                 RoundToEven(longest_key) + sizeof(big_uint32_t) + sizeof(big_uint16_t));
      }
    }
    level = std::move(above);
  }
  ReserveNodes(nodes + (more_records > 0 ? levels * kNodesLeftPerLevel : 0));
}

}  // namespace hfsplus
