#include "core/file/filesys/ntfs/run_list.h"

#include <algorithm>

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/run_list"};

// Decodes a signed little-endian number.
int64_t DecodeNumber(Bytes field) {
  uint64_t number = field.back() & 0x80 ? ~uint64_t(0) : 0;
  for (size_t i = field.size(); i-- > 0;) number = number << 8 | field[i];
  return int64_t(number);
}

// Adds a number in as few bytes as tell it, and returns how many.
uint8_t EncodeNumber(int64_t number, std::vector<uint8_t>& to) {
  uint8_t size = 0;
  while (true) {
    const auto byte = uint8_t(number);
    to.push_back(byte);
    ++size;
    number >>= 8;
    if (number == (byte & 0x80 ? -1 : 0)) return size;
  }
}

}  // namespace

const Run& RunList::Find(uint64_t vcn) const {
  const auto behind = std::ranges::upper_bound(runs_, vcn, {}, &Run::vcn);
  return *std::prev(behind);
}

void RunList::Append(uint64_t lcn, uint64_t length) {
  if (!runs_.empty()) {
    Run& last = runs_.back();
    if (last.IsHole() ? lcn == kHole : last.lcn + last.length == lcn) {
      last.length += length;
      return;
    }
  }
  runs_.push_back({lcn, End(), length});
}

std::vector<Run> RunList::Cut(uint64_t end) {
  std::vector<Run> rest;
  while (!runs_.empty() && runs_.back().End() > end) {
    Run& last = runs_.back();
    const uint64_t kept = end > last.vcn ? end - last.vcn : 0;
    rest.push_back(
        {last.IsHole() ? last.lcn : last.lcn + kept, last.vcn + kept, last.length - kept});
    last.length = kept;
    if (kept == 0) runs_.pop_back();
  }
  return rest;
}

std::vector<uint8_t> RunList::Encode(uint64_t& vcn, size_t room) const {
  constexpr uint64_t kLongestRun = 0xFFFFFFFF;
  std::vector<uint8_t> pairs;
  uint64_t last_lcn = 0;
  while (vcn < End()) {
    const Run& run = Find(vcn);
    const uint64_t length = std::min(run.End() - vcn, kLongestRun);
    std::vector<uint8_t> pair(1);
    pair[0] = EncodeNumber(int64_t(length), pair);
    if (!run.IsHole()) {
      const uint64_t lcn = run.lcn + (vcn - run.vcn);
      pair[0] |= EncodeNumber(int64_t(lcn - last_lcn), pair) << 4;
      last_lcn = lcn;
    }
    if (pairs.size() + pair.size() + 1 > room) break;
    pairs.insert(pairs.end(), pair.begin(), pair.end());
    vcn += length;
  }
  pairs.push_back(0);
  return pairs;
}

// A pair is a byte with the sizes of two numbers, the run's length and its distance from the run
// before. Holes have no distance.
void RunList::Decode(Bytes pairs, uint64_t end, uint64_t clusters) {
  constexpr uint32_t kMostBytes = 8;
  Require(end >= End(), kHere.At());
  if (end == 0) return;  // other systems leave the old pairs in files that they empty
  uint64_t missing = end - End();
  std::vector<std::pair<uint64_t, uint64_t>> found;
  int64_t lcn = 0;
  while (true) {
    Require(!pairs.empty(), kHere.At());
    if (pairs[0] == 0) break;
    const uint32_t length_size = pairs[0] & 15;
    const uint32_t lcn_size = pairs[0] >> 4;
    Require(length_size && length_size <= kMostBytes && lcn_size <= kMostBytes, kHere.At());
    Require(length_size + lcn_size < pairs.size(), kHere.At());
    const int64_t length = DecodeNumber(pairs.subspan(1, length_size));
    Require(length >= 0 && uint64_t(length) <= missing, kHere.At());
    if (lcn_size) {
      const int64_t distance = DecodeNumber(pairs.subspan(1 + length_size, lcn_size));
      Require(!__builtin_add_overflow(lcn, distance, &lcn) && lcn >= 0, kHere.At());
      Require(uint64_t(lcn) + uint64_t(length) <= clusters, kHere.At());
    }
    if (length) found.emplace_back(lcn_size ? uint64_t(lcn) : kHole, length);
    missing -= uint64_t(length);
    pairs = pairs.subspan(1 + length_size + lcn_size);
  }
  Require(missing == 0, kHere.At());
  // The runs come into the list only now, and with room for all, so that nobody reads by a damaged
  // one or by half of one.
  const size_t wanted = runs_.size() + found.size();
  if (runs_.capacity() < wanted) runs_.reserve(std::max(wanted, 2 * runs_.size()));
  for (const auto& [start, length] : found) Append(start, length);
}

}  // namespace ntfs
