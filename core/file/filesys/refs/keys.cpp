/*
 * Steers searches in the volume's trees: each comparison holds what is wanted and tells on which
 * side of a given key it lies. The order here has to be that of the records in the tree, or a
 * search would turn the wrong way.
 */
#include "core/file/filesys/refs/keys.h"

#include <algorithm>

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/keys"};

int Compare(uint64_t wanted, uint64_t found) {
  return wanted < found ? -1 : wanted > found;
}

template <class Key>
const Key& WholeKey(Bytes key) {
  Require(key.size() == sizeof(Key), kHere.At());
  return At<Key>(key);
}

int CompareType(DirectoryKeyType wanted, Bytes key) {
  return Compare(wanted, At<DirectoryKey>(key).type);
}

}  // namespace

int QWordComparison::operator()(Bytes key) const {
  return Compare(wanted_, WholeKey<little_uint64_t>(key));
}

int TreeIDComparison::operator()(Bytes key) const {
  struct TableKey {
    little_uint64_t high;
    little_uint64_t table;
  };
  const auto& found = WholeKey<TableKey>(key);
  // Wanted numbers have no high half, so a key with one stands behind them all.
  return found.high != 0 ? -1 : Compare(table_, found.table);
}

int RegionComparison::operator()(Bytes key) const {
  const auto& found = WholeKey<RegionKey>(key);
  // This has to come first, or the difference below would wrap. A region of 10 from 100 on gives
  // -1 for 99, 0 for 109 and 1 for 110.
  if (position_ < found.start) return -1;
  return position_ - found.start >= found.length;
}

FileNameComparison::FileNameComparison(std::u16string name, const UpcaseTable& upcase)
    : name_(std::move(name)), upcase_(upcase) {
  ToUpper(name_, upcase_);
}

int FileNameComparison::operator()(Bytes key) const {
  // The kind isn't compared, so files and links are both found. Type and kind take the room of two
  // units: a key of 10 bytes holds a name of 3.
  if (const int order = CompareType(kNameKey, key)) return order;
  const size_t length = key.size() / sizeof(char16_t) - 2;
  for (size_t i = 0; i < std::min(length, name_.size()); ++i) {
    const uint16_t unit = At<little_uint16_t>(key, sizeof(DirectoryKey) + i * sizeof(char16_t));
    if (const int order = name_[i] - upcase_[unit]) return order;
  }
  return Compare(name_.size(), length);
}

int DirectorySelfComparison::operator()(Bytes key) const {
  return CompareType(kSelfKey, key);
}

int DirectoryHardlinkComparison::operator()(Bytes key) const {
  // The type goes first because keys of other types may have other sizes, which WholeKey would
  // refuse.
  if (const int order = CompareType(kHardLinkKey, key)) return order;
  return Compare(file_, WholeKey<HardLinkKey>(key).file);
}

int SlabComparison::operator()(Bytes key) const {
  const auto& found = WholeKey<SlabKey>(key);
  // The type decides first although it stands last in the key.
  if (const int order = Compare(wanted_.type, found.type)) return order;
  if (const int order = Compare(wanted_.container, found.container)) return order;
  return Compare(wanted_.part, found.part);
}

void ToUpper(std::u16string& text, const UpcaseTable& upcase) {
  for (char16_t& unit : text) unit = upcase[unit];
}

}  // namespace refs
