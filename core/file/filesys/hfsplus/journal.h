#pragma once

#include <vector>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/format.h"
#include "core/file/filesys/hfsplus/journal_format.h"
#include "core/file/filesys/hfsplus/replay_items.h"

namespace hfsplus {

class HFSPlusDriver;

// Whether the system that wrote the header keeps the journal. Such a system leaves this mark.
bool IsFromJournalKeeper(const VolumeHeader& header);

// Thrown when other data lie where the journal should be, and not just a damaged one, which may
// hold changes.
class NoJournal : public Common::Error {
 public:
  explicit NoJournal(const Common::ErrorLocation& at) : Error(at, Common::kFileCorrupted) {}
};

// The volume's journal. What it holds counts as written: it's read from the journal, and brought to
// its own place before the volume's first change. The driver adds nothing to the journal.
class HFSPlusJournal {
 public:
  // Reads the transactions and notes in `items` what they changed. Writes nothing. Raises NoJournal
  // before it notes anything.
  HFSPlusJournal(HFSPlusDriver& driver, const VolumeHeader& header, HFSPlusReplayItemsMap& items);

  // Notes in the journal that it holds nothing. Called after all that it held has reached its own
  // place.
  void MarkEmpty();

 private:
  // Whether it has no header yet.
  bool IsNew() const { return info_.flags & kJournalNeedsInitialisation; }
  void SetUp();
  void WriteHeader(JournalHeader header);
  void ReadInfo(const VolumeHeader& header);
  void ReadHeader();
  void Replay(HFSPlusReplayItemsMap& items);
  uint64_t ReplayTransaction(uint64_t position, HFSPlusReplayItemsMap& items);
  bool HasValidBlocks(const std::vector<BlockInfo>& blocks, uint64_t position);

  uint64_t RingSize() const { return header_.size - header_.header_size; }
  // These two work with positions in the journal. They count from its start, and stay in the ring.
  HFSPlusReplayItemsMap::Item At(uint64_t position, uint64_t length) const;
  uint64_t Behind(uint64_t position, uint64_t length) const;
  void Read(void* to, uint64_t position, uint64_t length);

  HFSPlusDriver& driver_;
  uint64_t info_place_ = 0;
  JournalInfoBlock info_{};
  JournalHeader header_{};
};

}  // namespace hfsplus
