#include "core/file/filesys/framework/space_to_free.h"

#include <iterator>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/framework/space_to_free"};

}  // namespace

void SpaceToFree::Add(uint64_t first, uint64_t count) {
  if (count == 0) return;
  const uint64_t end = first + count;
  auto next = runs_.lower_bound(first);
  const auto before = next == runs_.begin() ? runs_.end() : std::prev(next);
  if (end < first || (next != runs_.end() && next->first < end) ||
      (before != runs_.end() && before->second > first)) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  if (before != runs_.end() && before->second == first) {
    before->second = end;
  } else {
    next = std::next(runs_.emplace_hint(next, first, end));
  }
  count_ += count;
  if (next == runs_.end() || next->first != end) return;
  std::prev(next)->second = next->second;
  runs_.erase(next);
}
