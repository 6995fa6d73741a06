#pragma once

#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/directory.h"

// "DFRG" to a file: brings its first bytes into one piece.
struct DefragmentRequest : ioctl_request {
  uint64_t size;
};

// An open file. It reads and writes run by run: what lies in one piece on the disk is one request.
//
// Its size and the end of its chain are ahead of the directory until a flush.
class FATDriver::FATFile : public FileObject {
 public:
  // Raises "Error occurred while opening the file." when the entry isn't a file's.
  FATFile(FATDirectory& directory, size_t place);
  ~FATFile() override { directory_->Forget(*this); }

  size_t Place() const { return place_; }

  uint64_t Size() override { return size_; }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  void Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  void Truncate(uint64_t size) override;
  void SetTime(int64_t modification, int64_t creation, int64_t access) override;
  void Flush() override;
  void IOCTL(ioctl_request* request) override;

  // Tells the file where its entry has been moved.
  void SetPlace(size_t place) { place_ = place; }

 private:
  uint32_t RunEnd() const { return run_place_ + run_.Length(); }
  bool FollowChain(uint32_t wanted, uint32_t last);
  void SeekToCluster(uint32_t wanted, uint32_t last);
  uint32_t ClustersOf(uint64_t size) const;
  void TakeClusters(uint32_t wanted, uint32_t last);
  void CutChain(uint32_t clusters);
  void AppendZeros(uint64_t size);
  void SetFirstCluster(uint32_t cluster);
  void Defragment(uint64_t size);

  FATDriver& driver_;
  const boost::intrusive_ptr<FATDirectory> directory_;
  size_t place_;
  uint32_t size_;
  uint32_t first_cluster_;
  bool changed_ = false;      // the entry doesn't show the size and times yet
  bool chain_rests_ = false;  // the chain may be longer than the size needs
  uint32_t grown_after_ = 0;  // the number of write-backs when the chain got its last cluster

  // The clusters used last, as far as they lie together, and how many of the file's come before
  // them.
  ClusterRun run_;
  uint32_t run_place_ = 0;
};
