#pragma once

#include <span>
#include <vector>

#include "core/file/filesys/extfs/format.h"
#include "core/file/filesys/framework/driver_objects.h"

namespace extfs {

class ExtfsDriver;

// What an inode says of its file, in a copy of the whole record: what this driver doesn't know in
// it stays as it was.
class InodeFields {
 public:
  explicit InodeFields(ExtfsDriver& driver);  // all zeros

  // Fields that `extra_size` doesn't reach hold something else; the getters know.
  const InodeRecord& Record() const { return *reinterpret_cast<const InodeRecord*>(bytes_.data()); }

  FileTypeCode GetFileType() const;
  // Whether it's a directory with a hash tree.
  bool IsIndexed() const { return Record().flags & kIndexedDirectory; }
  uint64_t GetSize() const;        // in bytes
  uint64_t GetSizeOnDisk() const;  // in bytes
  // Counts the data, their map and a block of extended attributes.
  uint64_t GetBlockCount() const;
  uint64_t GetAttributeBlock() const;  // 0 for none
  bool HasDataBlocks() const;
  uint64_t GetStartSector() const;  // the disk's block, or 0 without data
  uint32_t GetLinkCount() const;
  uint32_t GetOwnerId() const { return Record().owner_high << 16 | Record().owner; }
  uint32_t GetGroupId() const { return Record().group_high << 16 | Record().group; }
  uint32_t GetProjectId() const;
  uint32_t GetDeviceMajor() const;
  uint32_t GetDeviceMinor() const;

  // Times are in milliseconds since 1970.
  int64_t GetModificationTime() const;
  int64_t GetChangeTime() const;
  int64_t GetAccessTime() const;
  int64_t GetCreationTime() const;  // 0 when the record has no room for it

  // Returns what follows the record's fields: perhaps extended attributes.
  std::span<const uint8_t> GetInlineAttributes() const;

 protected:
  template <class Field>
  bool HasRoom(const Field& field) const {
    return reinterpret_cast<const uint8_t*>(&field + 1) <= bytes_.data() + UsedSize();
  }

  ExtfsDriver& driver_;
  std::vector<uint8_t> bytes_;  // at least an InodeRecord

 private:
  uint32_t UsedSize() const;
  int64_t GetTime(const little_int32_t& seconds, const little_uint32_t& extra) const;
};

}  // namespace extfs
