#pragma once

#include <vector>

#include "core/file/filesys/fat/driver.h"

// Follows a chain from its first cluster on, run by run.
class ClusterChain {
 public:
  ClusterChain(FATDriver::FATHandler& table, uint32_t first_cluster)
      : table_(table), run_{.next = first_cluster} {}

  // Goes on to the next run. Returns false when there is none. Raises "The file is corrupted." when
  // the chain runs in a circle.
  bool Next();
  const ClusterRun& Run() const { return run_; }

 private:
  FATDriver::FATHandler& table_;
  ClusterRun run_;
  uint64_t runs_ = 0;
  uint64_t clusters_ = 0;
  uint32_t mark_ = 0;  // the start of an earlier run, to which a circle leads back
};

// The volume's file allocation table. It tells of each cluster which one follows it in its file.
class FATDriver::FATHandler {
 public:
  // Makes the handler for the width that the entries of the volume's table have. The table is read
  // when somebody needs it.
  static std::unique_ptr<FATHandler> Create(FATDriver& driver);
  explicit FATHandler(FATDriver& driver) : driver_(driver), layout_(driver.Layout()) {}
  virtual ~FATHandler() = default;

  // Replaces the run by the one that begins with its `next`, as far as the table shows it at once:
  // another one may go right on from its end. Returns false, and leaves the run as it is, when the
  // chain ends there.
  virtual bool NextRun(ClusterRun& run) = 0;
  // Finds the next free clusters from the cursor on, which goes once around the table. Returns
  // false, and leaves the run as it is, when none is free.
  virtual bool FindFreeRun(FreeRun& run) = 0;
  virtual uint32_t CountFree() = 0;
  // `next` is the cluster that follows, kEndOfChain or kFree. The table's width cuts the value.
  virtual void SetEntry(uint32_t cluster, uint32_t next) = 0;
  // Reads the part of the table for these clusters. While somebody holds it, nothing can fail
  // there.
  virtual std::vector<BufferRef> Hold(uint32_t first_cluster, uint32_t count) = 0;
  // Whether the table says that the volume needs no check. One with 12 bits never does.
  virtual bool IsMarkedSound() { return false; }
  virtual void MarkSound(bool) {}

  // Makes a free cluster a chain of its own.
  void Take(uint32_t cluster);
  // Lets a chain go on in a cluster that was just taken. `is_new` says that nothing on the disk
  // leads to the chain's end.
  void Link(uint32_t last, uint32_t cluster, bool is_new = false);

  static constexpr uint32_t kFree = 0;
  static constexpr uint32_t kEndOfChain = 0xFFFFFFFF;

  const fat::VolumeLayout& Layout() const { return layout_; }

 protected:
  FATDriver& driver_;
  const fat::VolumeLayout& layout_;
};
