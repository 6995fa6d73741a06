/*
 * Answers questions about directory entries from the entry itself where it can, and from a copy of
 * the inode otherwise. Describe() sets the current entry and drops the last one's copy, and
 * Fields() fetches a new one on demand.
 */
#include "core/file/filesys/extfs/iterator.h"

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/extfs/driver.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/iterator"};

}  // namespace

ExtfsBaseIterator::ExtfsBaseIterator(ExtfsDriver& driver, uint64_t directory_id,
                                     const DirectoryEntry& entry)
    : driver_(driver), directory_id_(directory_id) {
  Describe(entry);
}

void ExtfsBaseIterator::Describe(const DirectoryEntry& entry) {
  entry_ = entry;
  Common::Utf8ToUtf16(name_, entry_.name.data(), uint32_t(entry_.name.size()));
  fields_.reset();
}

const InodeFields& ExtfsBaseIterator::Fields() {
  // Copies the fields out of the opened inode, so later answers don't change with it.
  if (!fields_) fields_.emplace(*driver_.OpenInode(entry_.inode_index));
  return *fields_;
}

bool ExtfsBaseIterator::Next() {
  throw Common::Error(kHere.At(), Common::kNotSupported);
}

// The identifier holds the number of the directory's block, the stored name and four zero bytes.
std::unique_ptr<file_identifier> ExtfsBaseIterator::GetIdentifier() {
  const little_uint32_t block(entry_.block);
  std::string data(reinterpret_cast<const char*>(&block), sizeof(block));
  // The name is kept as stored, not as converted to UTF-16. For "a.txt" the data take 4 + 5 + 4 =
  // 13 bytes.
  data.append(entry_.name).append(4, '\0');
  return std::make_unique<the_identifier>(name_.c_str(), data.data(), uint32_t(data.size()));
}

uint32_t ExtfsBaseIterator::FileType() {
  // Asks the inode only if the entry doesn't tell the type, which spares a read for each file
  // listed.
  return entry_.type == kUnknownType ? Fields().GetFileType() : entry_.type;
}

const char16_t* ExtfsBaseIterator::SymbolicLinkTarget() {
  if (Fields().GetFileType() != kSymbolicLink) return nullptr;
  const std::string target = driver_.OpenInode(entry_.inode_index)->GetSymbolicLinkTarget();
  Common::Utf8ToUtf16(target_, target.c_str());
  return target_.c_str();
}

bool ExtfsIterator::Next() {
  // At the end, the last entry stays described.
  if (!scan_.Next(true)) return false;
  Describe(scan_.Entry());
  return true;
}

}  // namespace extfs
