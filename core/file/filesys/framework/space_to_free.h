#pragma once

#include <cstdint>
#include <map>

// Runs of blocks, or of other things that a volume numbers, which are to be free soon.
class SpaceToFree {
 public:
  bool IsEmpty() const { return runs_.empty(); }
  uint64_t Count() const;
  bool HasAny(uint64_t first, uint64_t count) const;  // of them
  // Raises "The file is corrupted." before any change when one of them is in it already.
  void Add(uint64_t first, uint64_t count);
  // Calls `visit(first, count)` for each run.
  template <class Operation>
  void ForEach(Operation&& visit) const {
    for (const auto& [first, end] : runs_) visit(first, end - first);
  }
  // Calls `free(first, count)` for each run and forgets those for which it succeeds.
  template <class Operation>
  void FreeAll(Operation&& free) {
    while (!runs_.empty()) {
      const auto [first, end] = *runs_.begin();
      free(first, end - first);
      runs_.erase(runs_.begin());
    }
  }

 private:
  std::map<uint64_t, uint64_t> runs_;  // the first number, and the one behind the last
};
