#pragma once

#include <cstdint>
#include <map>

namespace hfsplus {

// Knows which parts of the volume have newer contents in the journal, and where these are. All
// positions are in bytes from the start of the volume.
class HFSPlusReplayItemsMap {
 public:
  struct Item {
    uint64_t length;
    uint64_t source;  // the position of the newer contents
  };

  // Adds an item for the part that begins at `start`. It takes the place of older ones wherever it
  // overlaps them.
  void Add(uint64_t start, Item item);
  void Clear() { items_.clear(); }
  bool IsEmpty() const { return items_.empty(); }
  // The items are in the order of their parts, which don't overlap.
  const std::map<uint64_t, Item>& Items() const { return items_; }

  // Tells where to read what belongs at `start`: the position, and how many bytes, but not more
  // than `length`, lie there in one piece. This is the place itself for what the journal hasn't.
  Item Find(uint64_t start, uint64_t length) const;

 private:
  void CutAt(uint64_t position);

  std::map<uint64_t, Item> items_;
};

}  // namespace hfsplus
