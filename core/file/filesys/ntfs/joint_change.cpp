#include "core/file/filesys/ntfs/joint_change.h"

#include <algorithm>
#include <utility>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/index.h"

namespace ntfs {

JointChange::~JointChange() {
  for (ITreeT* index : indexes_) index->DropChange();
}

// Before blocks change where they lie, the disk gets what was prepared until then: together they
// could want the same blocks in different orders.
void JointChange::Begin(ITreeT& index) {
  if (placement_.IsInPlace(index.Record()) && !indexes_.empty()) PrepareFirst();
  placement_.GoOnWith(index.Record());
  if (std::ranges::count(indexes_, &index)) return;
  indexes_.push_back(&index);
  index.JoinChange(placement_);
}

FileLayout& JointChange::LayoutOf(BaseFileRecord& file) {
  return layouts_.try_emplace(&file, placement_, file).first->second;
}

// Prepares what the disk gets before the rest.
void JointChange::PrepareFirst() {
  Prepare();
  for (ITreeT* index : indexes_) index->TakeBlocks();
}

void JointChange::Prepare() {
  JointWrite& write = writes_.emplace_back();
  for (ITreeT* index : indexes_) {
    placement_.GoOnWith(index->Record());
    index->Prepare(*this, write);
  }
  for (auto& [file, layout] : layouts_) {
    placement_.GoOnWith(*file);
    layout.Prepare(write);
  }
}

// Dropped blocks may still be in use on the disk until all others are there. Were they marked as
// free before, a power cut could let new names take the place of old ones.
void JointChange::Store() {
  if (std::ranges::any_of(indexes_, &ITreeT::HasBlocksToGiveUp)) PrepareFirst();
  Prepare();
  driver_.Complete([&] {
    for (JointWrite& write : writes_) {
      if (&write != &writes_.front()) driver_.FlushBuffers();
      write.Write();
    }
    for (auto& [file, layout] : layouts_) layout.Finish();
    for (ITreeT* index : std::exchange(indexes_, {})) index->FinishChange();
  });
}

}  // namespace ntfs
