#pragma once

#include <string>

#include "core/file/filesys/xfs/extents.h"

// Describes one entry. Its inode is read when a question needs it.
class XFSDriver::StatIterator : public IteratorObject {
 public:
  static constexpr uint32_t kLongestTarget = 1024;  // in bytes

  explicit StatIterator(XFSDriver& driver) : driver_(driver) {}
  StatIterator(XFSDriver& driver, const InodeRef& inode)
      : driver_(driver), inode_number_(inode->Number()), inode_(inode) {}

  // The type is the directory's own, 0 when it doesn't tell.
  void SetCurrent(std::u16string name, uint64_t inode, uint8_t type);
  const InodeRef& LoadInode();
  FilePtr OpenFile();  // kOpenFailed for what isn't a plain file

  bool Next() override { return false; }
  std::unique_ptr<file_identifier> GetIdentifier() override;
  const char16_t* FileName() override { return name_.c_str(); }
  uint64_t Size() override { return Record().size; }
  uint64_t SizeOnDisk() override { return Record().blocks * driver_.BytesPerBlock(); }
  uint32_t FileType() override;
  int64_t ModificationTime() override { return LoadInode()->Time(Record().modification_time); }
  int64_t StatusChangeTime() override { return LoadInode()->Time(Record().change_time); }
  int64_t CreationTime() override;
  int64_t AccessTime() override { return LoadInode()->Time(Record().access_time); }
  bool IsHidden() override { return name_.starts_with(u'.'); }
  uint64_t InodeId() override { return inode_number_; }
  uint64_t StartSector() override;
  uint32_t UnixPermissions() override { return Record().mode & 0xFFF; }
  uint32_t HardLinkCount() override { return LoadInode()->LinkCount(); }
  uint32_t OwnerID() override { return Record().owner; }
  uint32_t GroupID() override { return Record().group; }
  uint32_t DeviceMajor() override { return LoadInode()->DeviceNumber() >> 18; }
  uint32_t DeviceMinor() override { return LoadInode()->DeviceNumber() & 0x3FFFF; }
  const char16_t* SymbolicLinkTarget() override;

 protected:
  // Takes an entry as it's stored.
  void SetCurrent(std::string_view name, uint64_t inode, uint8_t type);

  XFSDriver& driver_;

 private:
  const xfs::InodeRecord& Record() { return LoadInode()->Record(); }
  std::string ReadRemoteTarget(uint32_t size);

  std::u16string name_;
  std::u16string target_;
  uint64_t inode_number_ = 0;
  uint8_t type_ = 0;
  InodeRef inode_;  // that was loaded last, perhaps for the entry before
};

// Walks a directory that lies in its inode.
class XFSDriver::LocalIterator : public StatIterator {
 public:
  LocalIterator(XFSDriver& driver, const InodeRef& directory);
  bool Next() override;

 private:
  const InodeRef directory_;
  std::span<const uint8_t> rest_;
  uint32_t entries_left_;
  uint32_t number_size_;  // of an inode's number
};

// Walks a directory that has blocks of its own: a single one, which holds its hashes too, or
// several. Each block tells which of the two it is.
class XFSDriver::BlockIterator : public StatIterator {
 public:
  BlockIterator(XFSDriver& driver, const InodeRef& directory);
  bool Next() override;

 private:
  bool ReadNextBlock();
  void CheckHeader(uint64_t disk_block);

  const ExtentLocator locator_;
  uint64_t next_block_ = 0;  // of the directory, in blocks of the volume
  std::vector<uint8_t> block_;
  uint32_t position_ = 0;  // in the block
  uint32_t end_ = 0;       // of its entries
};
