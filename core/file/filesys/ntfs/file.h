#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/file_object.h"
#include "core/file/filesys/ntfs/wof.h"

namespace ntfs {

// An open file: its unnamed data, or what Windows' overlay filter made of them.
class NTFSFile : public FileSystemDriver::FileObject, public NTFSFileObject {
 public:
  explicit NTFSFile(FileRecordRef record);
  ~NTFSFile() override;

  uint64_t Size() override { return Data().Size(); }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;
  void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  void Truncate(uint64_t size) override;
  void SetTime(int64_t modification, int64_t creation, int64_t access) override;
  void Flush() override;
  void IOCTL(ioctl_request* request) override;
  std::unique_ptr<FileSystemDriver::BackupObject> Backup(uint32_t options) override;
  std::unique_ptr<file_restore_object> Restore(uint32_t options) override;

 private:
  Attribute& Data();
  Attribute& DataForChange();

  AttributeRef data_;      // opened by the first question
  AttributeRef wof_data_;  // only files of the overlay filter have it
  std::unique_ptr<ResourceReader> resource_reader_;
  bool changed_ = false;  // since the last flush
};

}  // namespace ntfs
