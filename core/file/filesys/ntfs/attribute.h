#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <map>
#include <string>
#include <vector>

#include "core/file/filesys/ntfs/format.h"
#include "core/file/filesys/ntfs/run_list.h"

namespace ntfs {

class BaseFileRecord;
class NTFSDriver;

// An attribute of a file, with its whole value: small ones lie in the file's record, others in
// clusters. The runs of these are read as far as they're needed.
class Attribute {
 public:
  // From its first record.
  Attribute(BaseFileRecord& record, uint32_t type, const std::u16string& name,
            const AttributeHeader& header);

  uint64_t Size() const { return resident_ ? value_.size() : size_; }
  uint64_t SizeOnDisk() const { return resident_ ? value_.size() : allocated_; }
  bool IsResident() const { return resident_; }

  // What the driver itself works with, through the cache, cluster by cluster. Delivers less than
  // `count` only at the end.
  uint32_t Read(uint64_t offset, uint32_t count, void* buffer);
  // All of a short one; more than `most` bytes are damage.
  std::vector<uint8_t> ReadAll(uint32_t most);
  // File data, as FileObject::Read.
  void ReadData(void* buffer, uint64_t offset, uint32_t count, uint32_t* done);

  // As in FileObject, and the first block of the data, or 0.
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count);
  uint64_t GetFirstSector();
  // The byte ranges that aren't holes.
  std::map<uint64_t, uint64_t> GetAllocationMap(uint64_t offset, uint64_t length);

 private:
  bool IsCompressed() const { return flags_ & kCompressed; }
  const Run& FindRun(uint64_t vcn);
  void ReadRuns(uint8_t* to, uint64_t offset, uint64_t count, uint32_t* done, bool cached);
  void ReadClusters(uint8_t* to, uint64_t position, uint64_t count);
  uint64_t CountStored(uint64_t vcn, uint64_t most);
  void ReadUnits(uint8_t* to, uint64_t offset, uint32_t count, uint32_t* done);
  void ReadCompressedUnit(uint64_t start, uint64_t stored, std::span<uint8_t> target);

  BaseFileRecord& record_;
  NTFSDriver& driver_;
  const uint32_t type_;
  const std::u16string name_;
  uint16_t flags_;
  bool resident_;
  std::vector<uint8_t> value_;

  RunList runs_;
  size_t parts_read_ = 0;  // of the attribute records that tell the runs
  bool reading_part_ = false;
  uint64_t allocated_ = 0;
  uint64_t size_ = 0;
  uint64_t initialized_ = 0;
  uint64_t unit_size_ = 0;          // of what is compressed together, in bytes
  std::vector<uint8_t> kept_unit_;  // the one that was last read in part
  uint64_t kept_start_ = 0;
};

using AttributeRef = boost::shared_ptr<Attribute>;

}  // namespace ntfs
