#pragma once

#include <map>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/joint_write.h"
#include "core/file/filesys/ntfs/placement.h"

namespace ntfs {

// A change of a file's attributes. It takes them all, lets them be replaced, finds a place for each
// in the file's records, adds such records when they're full, and brings the result to the master
// file table. What fails before the end of Store leaves the file and the volume as they were.
class FileLayout {
 public:
  FileLayout(const Placement& placement, BaseFileRecord& file);
  ~FileLayout();
  FileLayout(const FileLayout&) = delete;

  // Puts other records in the place of an attribute's, except for the first `kept` ones. They may
  // be more or fewer. An attribute that the file lacks is added.
  void Replace(uint32_t type, const std::u16string& name, size_t kept,
               std::vector<AttributeRecord> records);
  // Returns the first record of an attribute, to change what doesn't concern its length.
  AttributeRecord& First(uint32_t type, const std::u16string& name);

  // Sets an attribute's value. It changes together with the records, also where it lies in
  // clusters.
  void SetValue(uint32_t type, const std::u16string& name, const std::vector<uint8_t>& value);
  void MoveToClusters(uint32_t type, const std::u16string& name);

  // Takes clusters for a value, which are given back unless the change succeeds. Raises "The disk
  // is full." when there are fewer than `least`. Blocks of `block_size` bytes lie in one piece if
  // possible.
  std::vector<Run> TakeClusters(uint64_t count, uint64_t least, uint32_t block_size = 1);
  // Frees clusters when the change has succeeded. Raises "The file is corrupted." when something
  // else has given them up, too.
  void FreeLater(const std::vector<Run>& runs);

  void SetFileNames(const std::vector<std::vector<uint8_t>>& names);

  void Store();
  // The two halves of Store, for a change that others belong to: all that can fail, and what
  // follows when everything is written. More may change after Prepare, and then it's called again.
  void Prepare(JointWrite& write);
  void Finish();

 private:
  static constexpr uint64_t kNowhere = ~uint64_t(0);

  struct Part {
    uint64_t record;  // number of the one that it lies in
    bool numbered;    // has its instance there
    AttributeRecord bytes;

    uint32_t Type() const { return AttributeOf(bytes).type; }
    uint32_t Length() const { return uint32_t(bytes.size()); }
    bool IsResident() const { return !AttributeOf(bytes).nonresident; }
  };
  using Usage = std::map<uint64_t, uint32_t>;  // bytes of the attributes in each record

  Part& FindFirst(uint32_t type, const std::u16string& name);
  bool IsMft() const;
  RunList RunsOf(const Part& part) const;
  uint32_t Capacity(uint64_t record) const;
  Usage CountUsage() const;
  void Place();
  void ReturnList();
  void SizeList();
  void Relieve(uint64_t record);
  bool Move(Part& part);
  void SplitMftData(Part& part);
  uint64_t FindRoom(const Part& part);
  uint64_t TakeRecord();
  void MoveToClusters(Part& part);
  void SetRuns(Part& part, const RunList& runs, uint64_t size);
  void RenewClusters(Part& part, uint64_t size);
  bool IsNew(const RunList& runs) const;
  void Sort();
  void NumberInstances();
  void RenewRecords();
  void Write(JointWrite& write, const Part& part, Bytes value);
  std::vector<uint8_t> MakeList() const;
  RecordBytes MakeImage(uint64_t record) const;
  bool IsEmptied(uint64_t record, uint32_t used) const;

  const Placement& placement_;
  BaseFileRecord& file_;
  NTFSDriver& driver_;
  std::vector<Part> parts_;
  std::map<uint64_t, RecordBytes> records_;  // those that the file has or gets
  std::vector<uint64_t> new_records_;
  std::vector<Run> taken_;
  SpaceToFree freed_;
  std::map<BaseFileRecord::Key, std::vector<uint8_t>> values_;  // that change in their clusters
};

}  // namespace ntfs
