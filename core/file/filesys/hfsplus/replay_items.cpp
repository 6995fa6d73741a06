/*
 * Keeps byte ranges sorted and free of overlap, so that a newer range displaces what it covers and
 * a lookup needs just the neighbours of a position.
 */
#include "core/file/filesys/hfsplus/replay_items.h"

#include <algorithm>

namespace hfsplus {

// Makes two items of the one that reaches over the position, if there is one.
void HFSPlusReplayItemsMap::CutAt(uint64_t position) {
  const auto next = items_.upper_bound(position);
  if (next == items_.begin()) return;
  auto& [start, item] = *std::prev(next);
  const uint64_t before = position - start;
  if (before == 0 || before >= item.length) return;
  // For an item at 100 with length 50 and source 900, a cut at 120 leaves 20 bytes from 900 and
  // adds 30 from 920.
  items_.emplace_hint(next, position, Item{item.length - before, item.source + before});
  item.length = before;
}

void HFSPlusReplayItemsMap::Add(uint64_t start, Item item) {
  if (item.length == 0) return;
  CutAt(start);
  CutAt(start + item.length);
  // After the cuts no item reaches over either end, so erasing by start removes just what is
  // covered.
  items_.erase(items_.lower_bound(start), items_.lower_bound(start + item.length));
  items_.emplace(start, item);
}

HFSPlusReplayItemsMap::Item HFSPlusReplayItemsMap::Find(uint64_t start, uint64_t length) const {
  const auto next = items_.upper_bound(start);
  if (next != items_.begin()) {
    const auto& [item_start, item] = *std::prev(next);
    const uint64_t skipped = start - item_start;
    if (skipped < item.length) {
      return {std::min(length, item.length - skipped), item.source + skipped};
    }
  }
  if (next != items_.end()) length = std::min(length, next->first - start);
  return {length, start};
}

}  // namespace hfsplus
