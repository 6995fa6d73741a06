/*
 * Finds a file of the $Extend directory by name and opens one of its indexes, whose entries are
 * bare keys without data; if the volume lacks the directory's index or the file, the tree stays
 * unset, so Exists must be asked before the other methods.
 */
#include "core/file/filesys/ntfs/extend_index.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/names.h"

namespace ntfs {

// The tag fills bytes 0 to 3 and the reference bytes 4 to 11, so the key counts as three 32-bit
// words.
std::vector<uint8_t> MakeReparseKey(uint32_t tag, uint64_t reference) {
  std::vector<uint8_t> key(12);
  boost::endian::store_little_u32(&key[0], tag);
  boost::endian::store_little_u64(&key[4], reference);
  return key;
}

ExtendIndex::ExtendIndex(NTFSDriver& driver, const std::u16string& file,
                         const std::u16string& index, uint32_t words)
    : collation_(kWordsOrder, words) {
  const FileRecordRef extend = driver.OpenSystemRecord(kExtendRecord);
  if (!extend->GetAttribute(kIndexRoot, u"$I30")) return;
  const NameCollation names(driver.Upcase());
  ITreeT directory(*extend, u"$I30", names);
  const auto position = directory.FindNode(MakeName({}, file));
  if (!position) return;
  record_ = driver.OpenFileRecord(directory.Entry(position).file_reference);
  tree_.emplace(*record_, index, collation_);
}

void ExtendIndex::Insert(Bytes key) {
  if (tree_->FindNode(key)) return;
  // Rounds up to a multiple of 8: a 16-byte header and a 12-byte key make 28, so 32.
  LooseEntry entry((sizeof(IndexEntry) + key.size() + 7) / 8 * 8);
  auto& header = *reinterpret_cast<IndexEntry*>(entry.data());
  header.file_reference = sizeof(IndexEntry) + key.size();  // where data would lie
  header.length = uint16_t(entry.size());
  header.key_length = uint16_t(key.size());
  std::ranges::copy(key, entry.begin() + sizeof(header));
  tree_->Insert(entry);
}

void ExtendIndex::Remove(Bytes key) {
  const auto position = tree_->FindNode(key);
  if (position) tree_->Delete(position);
}

}  // namespace ntfs
