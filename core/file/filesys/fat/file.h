#pragma once

#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/directory.h"

// An open file. Reads run by run: what lies in one piece on the disk is one request.
class FATDriver::FATFile : public FileObject {
 public:
  // Raises "Error occurred while opening the file." when the entry isn't a file's.
  FATFile(FATDirectory& directory, size_t place);
  ~FATFile() override { directory_->Forget(*this); }

  size_t Place() const { return place_; }

  uint64_t Size() override { return size_; }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;

 private:
  uint32_t RunEnd() const { return run_place_ + run_.Length(); }
  void SeekToCluster(uint32_t wanted, uint32_t last);

  FATDriver& driver_;
  const boost::intrusive_ptr<FATDirectory> directory_;
  const size_t place_;
  const uint32_t size_;
  const uint32_t first_cluster_;

  // The clusters used last, as far as they lie together, and how many of the file come before.
  ClusterRun run_;
  uint32_t run_place_ = 0;
};
