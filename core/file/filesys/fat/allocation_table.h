#pragma once

#include <vector>

#include "core/file/filesys/fat/driver.h"

// Follows a chain from its first cluster on, run by run.
class ClusterChain {
 public:
  ClusterChain(FATDriver::FATHandler& table, uint32_t first_cluster)
      : table_(table), run_{.next = first_cluster} {}

  // False at the end. Raises "The file is corrupted." when the chain runs in a circle.
  bool Next();
  const ClusterRun& Run() const { return run_; }

 private:
  FATDriver::FATHandler& table_;
  ClusterRun run_;
  uint64_t runs_ = 0;
  uint64_t clusters_ = 0;
  uint32_t mark_ = 0;  // the start of an earlier run
};

// The volume's file allocation table: for each cluster the one that follows it in its file.
class FATDriver::FATHandler {
 public:
  // Reads nothing yet.
  static std::unique_ptr<FATHandler> Create(FATDriver& driver);
  explicit FATHandler(FATDriver& driver) : driver_(driver), layout_(driver.Layout()) {}
  virtual ~FATHandler() = default;

  // Replaces the run by the one that begins with its `next`, as long as the table shows it at once;
  // another may go right on from its end. False, and the run stays, when the chain ends there.
  virtual bool NextRun(ClusterRun& run) = 0;
  // The next free clusters from the cursor on, which goes once around the table. False, and the run
  // stays, when none is free.
  virtual bool FindFreeRun(FreeRun& run) = 0;
  virtual uint32_t CountFree() = 0;
  // The cluster that follows, kEndOfChain or kFree. The table's width cuts the value.
  virtual void SetEntry(uint32_t cluster, uint32_t next) = 0;
  // The part of the table for these clusters. Nothing can fail there while somebody holds it.
  virtual std::vector<BufferRef> Hold(uint32_t first_cluster, uint32_t count) = 0;
  // Whether the volume needs no check, as far as the table can tell: never with 12 bits.
  virtual bool IsMarkedSound() { return false; }
  virtual void MarkSound(bool) {}

  // A free cluster becomes a chain of its own.
  void Take(uint32_t cluster);
  // A chain goes on in a cluster that was just taken. `is_new`: nothing on the disk leads to its
  // end.
  void Link(uint32_t last, uint32_t cluster, bool is_new = false);

  static constexpr uint32_t kFree = 0;
  static constexpr uint32_t kEndOfChain = 0xFFFFFFFF;

  const fat::VolumeLayout& Layout() const { return layout_; }

 protected:
  FATDriver& driver_;
  const fat::VolumeLayout& layout_;
};
