/*
 * Declares a cursor that shows one directory entry at a time. Its state is a place in the
 * directory and the texts made for that place, which change together in MoveTo.
 */
#pragma once

#include "core/file/filesys/fat/directory.h"

// The cursor over a directory. It makes its texts anew for each entry.
class FATDriver::FATIterator : public IteratorObject {
 public:
  FATIterator(FATDirectory& directory, size_t place);

  const FATDirectory& Directory() const { return *directory_; }
  size_t Place() const { return place_; }

  bool Next() override;
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override { return Entry().size; }
  uint64_t SizeOnDisk() override;
  uint32_t FileType() override;
  int64_t ModificationTime() override;
  int64_t CreationTime() override;
  int64_t AccessTime() override;
  bool IsHidden() override { return Entry().attributes & fat::kHiddenAttribute; }
  uint64_t InodeId() override { return directory_->BytePosition(place_); }
  uint64_t StartSector() override;
  const char16_t* ShortName() override;  // null for an entry without a long name
  uint32_t DOSAttributes() override { return Entry().attributes; }

 private:
  const fat::ShortEntry& Entry() const { return directory_->EntryAt(place_); }
  void MoveTo(size_t place);

  // The counted reference keeps the directory alive as long as the cursor.
  const boost::intrusive_ptr<FATDirectory> directory_;
  size_t place_;
  bool has_long_name_;
  std::u16string name_;
  // Belongs to the current entry only while has_long_name_ is true. Otherwise it may still hold an
  // earlier entry's text, which is why ShortName() tests the flag.
  std::u16string short_name_;
};
