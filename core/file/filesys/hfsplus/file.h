#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/decmpfs.h"

namespace hfsplus {

// An open file. The driver has a list of these, so that a file is never open twice.
class HFSPlusFileObject : public FileSystemDriver::FileObject {
 public:
  HFSPlusFileObject(HFSPlusDriver& driver, const CatalogFileRecord& record);
  ~HFSPlusFileObject() override;

  uint64_t Size() override;
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> Backup(uint32_t options) override;
  void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  void Truncate(uint64_t size) override;
  void SetTime(int64_t modification, int64_t creation, int64_t access) override;
  void Flush() override;

 private:
  void CheckWritable();
  uint64_t BlocksFor(uint64_t size) const;
  void Extend(uint64_t size, uint64_t least);
  void SaveExtents(uint32_t known);

  HFSPlusDriver& driver_;
  CatalogFileRecord record_;                       // from the time of opening, but with the size
  ExtentsArray extents_;                           // of the data fork, as the volume has them
  std::unique_ptr<CompressedContent> compressed_;  // null for a file that isn't compressed
  bool is_writable_ = false;                       // once that has been checked
  bool accessed_ = false;                          // since the last Flush
  bool changed_ = false;                           // since the last Flush
};

}  // namespace hfsplus
