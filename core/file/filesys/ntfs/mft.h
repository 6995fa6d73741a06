#pragma once

#include <optional>
#include <utility>

#include "core/file/filesys/ntfs/bitmap.h"
#include "core/file/filesys/ntfs/joint_write.h"
#include "core/file/filesys/ntfs/record.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {

// The master file table: the records of all files, those that continue others among them.
class Mft {
 public:
  Mft(NTFSDriver& driver, AttributeRef data, uint32_t record_size);

  RecordBytes Read(uint64_t number);

  // --- Changes

  // Adds a record to a write, and gives it the update sequence number that it's stored with.
  void Add(JointWrite& write, uint64_t number, RecordBytes& record);
  void Write(uint64_t number, RecordBytes& record);
  // Makes the copy of the first records equal to them. Other systems refuse the volume where a
  // power cut has come between the two.
  void RenewMirror();
  // Takes a free record. Returns its number, and an image without attributes that isn't written
  // yet. Records that continue the table's own one must be readable without them: `first_own` is
  // the first.
  std::pair<uint64_t, RecordBytes> Take(bool own = false, bool first_own = false);
  void GiveBack(uint64_t number);  // when nothing came of it
  void GiveBackSpare();            // at the end
  void Free(uint64_t first, uint64_t count);
  // Tells whether nothing on the disk leads to the record yet.
  bool IsNew(uint64_t number) { return data_->IsNew(number * record_size_); }
  // Gives a record that has changed a later place in the order of writing, and its copy the one
  // right before.
  void WriteLater(uint64_t number, WriteOrder order);

 private:
  void OpenForChanges();
  RecordHeader ReadHeader(uint64_t number);
  bool IsInUse(uint64_t number) { return ReadHeader(number).flags & kRecordInUse; }
  bool HasCopy(uint64_t number) const { return number < mirror_->Size() / record_size_; }
  WriteOrder OrderOf(uint64_t number, const RecordBytes& record);
  std::optional<uint64_t> FindFree();
  uint64_t NeedFree();
  uint64_t FindReserved();
  void Grow();
  RecordBytes Format(uint64_t number);

  NTFSDriver& driver_;
  const AttributeRef data_;
  const uint32_t record_size_;
  AttributeRef mirror_;            // a copy of the first records
  std::optional<Bitmap> bitmap_;   // of the records in use
  std::optional<uint64_t> spare_;  // kept free, for when the table's own record is full
  uint64_t next_reserved_;         // likewise, but by every system
};

}  // namespace ntfs
