#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <utility>

// Where the names of a directory lie, by their hashes. Without it, a large directory would be
// searched whole for each new name. What a place is, the driver says; a name that has left its
// place does no harm, since whoever finds the place looks there.
class DirectoryNames {
 public:
  void Add(size_t hash, uint64_t place) { places_.emplace(hash, place); }
  void Remove(size_t hash, uint64_t place) { places_.erase({hash, place}); }
  void Clear() { places_.clear(); }

  // The first place known for the hash that `matches`, or nothing. `read_on` adds more of the
  // directory's names, such as those of its next block, and is false when there are none.
  template <class Matches, class ReadOn>
  std::optional<uint64_t> Find(size_t hash, const Matches& matches, const ReadOn& read_on) const {
    do {
      for (auto known = places_.lower_bound({hash, 0}); known != places_.end(); ++known) {
        if (known->first != hash) break;
        if (matches(known->second)) return known->second;
      }
    } while (read_on());
    return {};
  }

 private:
  std::set<std::pair<size_t, uint64_t>> places_;
};
