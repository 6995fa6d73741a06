#pragma once

#include <cstdint>
#include <map>

namespace hfsplus {

// Which parts of the volume have newer contents in the journal, and where. All positions are bytes
// from the start of the volume.
class HFSPlusReplayItemsMap {
 public:
  struct Item {
    uint64_t length;
    uint64_t source;  // in the journal
  };

  // The newest item wins wherever it overlaps older ones.
  void Add(uint64_t start, Item item);
  void Clear() { items_.clear(); }
  bool IsEmpty() const { return items_.empty(); }
  const std::map<uint64_t, Item>& Items() const { return items_; }  // by start, without overlaps

  // Where to read what belongs at `start`: a place and how many bytes, at most `length`, lie there
  // in one piece. What the journal hasn't is read from its own place.
  Item Find(uint64_t start, uint64_t length) const;

 private:
  void CutAt(uint64_t position);

  std::map<uint64_t, Item> items_;
};

}  // namespace hfsplus
