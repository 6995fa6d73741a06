#pragma once

#include "core/file/filesys/framework/backup_records.h"
#include "core/file/filesys/xfs/attributes.h"
#include "core/file/filesys/xfs/iterator.h"

// Saves one inode: whether it's a directory, owner and permissions with the device numbers or the
// target, extended attributes, times and flags.
class XFSDriver::Backupper : public BackupObject {
 public:
  Backupper(XFSDriver& driver, const InodeRef& inode);
  uint32_t Read(void* buffer, uint32_t argument) override;

 protected:
  void Expect(BackupPieceKind next, uint32_t bytes, uint32_t boundary = 1);
  void ExpectPosix();

  const InodeRef inode_;

 private:
  std::string DescribePosix();
  void ExpectTimes() { Expect(kFileTimesPiece, sizeof(FileTimes)); }
  uint32_t ReadExtendedAttributes(char* buffer);

  StatIterator entry_;
  std::unique_ptr<XAttrBackupper> attributes_;
  std::string next_attribute_;  // a record that the last piece had no room for
};

// Saves a plain file's contents too, without its holes.
class XFSDriver::FileBackupper : public Backupper {
 public:
  FileBackupper(XFSDriver& driver, const InodeRef& inode);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  std::string BeginRun();
  uint32_t ReadRun(uint8_t* buffer);
  void ExpectRun();

  XFSDriver& driver_;
  const ExtentLocator locator_;
  const uint64_t end_;  // of the file, in blocks
  bool begun_ = false;
  uint64_t position_ = 0;  // the next block
  uint64_t run_end_ = 0;   // of the blocks without a hole between them
};
