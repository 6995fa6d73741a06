#pragma once

#include <cstdint>
#include <vector>

namespace extfs {

class ExtfsDriver;

// Blocks that follow each other on the volume.
struct BlockRun {
  uint64_t block;
  uint64_t count;
};

// The blocks that a file gives up. On a damaged volume a map can name blocks that there aren't, or
// one of them many times: that raises "The file is corrupted.".
class ExtentList {
 public:
  // Takes at most so many blocks in all.
  ExtentList(ExtfsDriver& driver, uint64_t most) : driver_(driver), most_(most) {}

  void Append(uint64_t block, uint64_t count = 1);
  uint64_t Total() const { return total_; }  // of blocks
  // Makes sure, before the file loses them, that nothing can keep them from becoming free.
  void Check();
  void FreeLater() const;

 private:
  ExtfsDriver& driver_;
  const uint64_t most_;
  uint64_t total_ = 0;
  std::vector<BlockRun> runs_;
};

}  // namespace extfs
