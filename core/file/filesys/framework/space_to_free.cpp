/*
 * Keeps runs of numbers in a map from the first number to the one behind the last, ordered and
 * without overlaps, and joins neighbours that touch as they are added.
 */
#include "core/file/filesys/framework/space_to_free.h"

#include <iterator>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/space_to_free"};

}  // namespace

uint64_t SpaceToFree::Count() const {
  uint64_t count = 0;
  for (const auto& [first, end] : runs_) count += end - first;
  return count;
}

bool SpaceToFree::HasAny(uint64_t first, uint64_t count) const {
  const auto next = runs_.lower_bound(first);
  // The next run is tested by its distance, so no sum can wrap here. The run before overlaps if it
  // ends behind first.
  return (next != runs_.end() && next->first - first < count) ||
         (next != runs_.begin() && std::prev(next)->second > first);
}

void SpaceToFree::Add(uint64_t first, uint64_t count) {
  if (count == 0) return;
  const uint64_t end = first + count;
  if (end < first || HasAny(first, count)) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  auto next = runs_.lower_bound(first);
  const auto before = next == runs_.begin() ? runs_.end() : std::prev(next);
  if (before != runs_.end() && before->second == first) {
    before->second = end;
  } else {
    next = std::next(runs_.emplace_hint(next, first, end));
  }
  // With 10-19 and 25-29 held, Add(20, 5) has just stretched the former to 10-24 and now takes in
  // the latter: 10-29.
  if (next == runs_.end() || next->first != end) return;
  std::prev(next)->second = next->second;
  runs_.erase(next);
}
