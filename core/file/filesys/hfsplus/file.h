#pragma once

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/decmpfs.h"

namespace hfsplus {

// An open file. The driver keeps a register of them.
class HFSPlusFileObject : public FileSystemDriver::FileObject {
 public:
  HFSPlusFileObject(HFSPlusDriver& driver, const CatalogFileRecord& record);
  ~HFSPlusFileObject() override;

  uint64_t Size() override;
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  std::unique_ptr<uint8_t[]> GetAllocationMap(uint64_t offset, uint64_t length) override;

 private:
  HFSPlusDriver& driver_;
  CatalogFileRecord record_;
  ExtentsArray extents_;                           // of the data fork
  std::unique_ptr<CompressedContent> compressed_;  // null for most files
};

}  // namespace hfsplus
