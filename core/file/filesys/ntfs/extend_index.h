#pragma once

#include <optional>

#include "core/file/filesys/ntfs/index.h"

namespace ntfs {

inline constexpr uint32_t kObjectIdSize = 16;

// Makes the key of a file in the list of reparse points.
std::vector<uint8_t> MakeReparseKey(uint32_t tag, uint64_t reference);

// One of the lists that the volume keeps of all files with a certain attribute. It lies in a file
// of the directory $Extend.
class ExtendIndex {
 public:
  // The keys of this index have so many 32-bit words.
  ExtendIndex(NTFSDriver& driver, const std::u16string& file, const std::u16string& index,
              uint32_t words);

  bool Exists() const { return tree_.has_value(); }
  bool Find(Bytes key) { return bool(tree_->FindNode(key)); }
  void Insert(Bytes key);  // unless it's there
  void Remove(Bytes key);  // if it's there
  ITreeT& Tree() { return *tree_; }

 private:
  const WordCollation collation_;
  FileRecordRef record_;
  std::optional<ITreeT> tree_;
};

}  // namespace ntfs
