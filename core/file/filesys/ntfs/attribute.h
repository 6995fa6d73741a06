#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <map>
#include <string>
#include <vector>

#include "core/file/filesys/framework/driver.h"
#include "core/file/filesys/ntfs/format.h"
#include "core/file/filesys/ntfs/run_list.h"

namespace ntfs {

class BaseFileRecord;
class FileLayout;
class NTFSDriver;

// An attribute of a file, with its whole value: small ones lie in the file's record, others in
// clusters. The runs of these are read as far as they're needed.
class Attribute {
 public:
  // The header is that of the attribute's first record.
  Attribute(BaseFileRecord& record, uint32_t type, const std::u16string& name,
            const AttributeHeader& header);

  uint64_t Size() const { return resident_ ? value_.size() : size_; }
  // The size that directories tell: without holes, and of small values the room that they take.
  uint64_t SizeOnDisk() const { return resident_ ? (value_.size() + 7) / 8 * 8 : held_; }
  bool IsResident() const { return resident_; }
  uint16_t Flags() const { return flags_; }  // AttributeFlags
  uint32_t ClusterSize() const;              // the volume's

  // Reads what the driver itself works with, through the cache and cluster by cluster. Delivers
  // less than `count` only at the end.
  uint32_t Read(uint64_t offset, uint32_t count, void* buffer);
  // Reads all of a short value. More than `most` bytes raise "The file is corrupted.".
  std::vector<uint8_t> ReadAll(uint32_t most);
  // Reads file data, as FileObject::Read does.
  void ReadData(void* buffer, uint64_t offset, uint32_t count, uint32_t* done);

  // Reads encrypted data as they're stored, by whole blocks of the disk, the last one too.
  void ReadSectors(void* buffer, uint64_t offset, uint32_t count);

  // GetPhysLocation tells the same as that of FileObject, and GetFirstSector where the data begin,
  // or 0.
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count);
  uint64_t GetFirstSector();
  // Returns the byte ranges that aren't holes, with the length of each.
  std::map<uint64_t, uint64_t> GetAllocationMap(uint64_t offset, uint64_t length);

  // The size of the pieces in which the cache has a value that lies in clusters: whole ones, or
  // what is written by itself, such as a record.
  uint32_t PieceSize() const { return piece_size_; }
  FileSystemDriver::BufferRef GetPiece(uint64_t offset, bool no_read = false);
  // Tells whether nothing on the disk leads to the piece yet.
  bool IsNew(uint64_t offset);
  // Returns where the byte lies on the volume. Raises "The file is corrupted." for a hole.
  uint64_t GetPosition(uint64_t offset);

  // --- Changes

  // Writes what the driver itself works with, through the cache. The value grows when the bytes
  // don't lie within it. When it raises, nothing has changed.
  void Write(uint64_t offset, Bytes bytes,
             FileSystemDriver::WriteOrder order = FileSystemDriver::kWriteFirst);
  // Writes file data, as FileObject::Write does. On a full volume it may write less.
  void WriteData(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done);
  // Makes the value shorter, or longer by bytes that count as zeros. When it raises, nothing has
  // changed.
  void SetSize(uint64_t size);

  // Takes what the first part says after a change of the file's record.
  void Refresh(const AttributeHeader& header);

 private:
  bool IsCompressed() const { return flags_ & kCompressed; }
  const Run& FindRun(uint64_t vcn);
  bool ReadPart();
  void ReadAllRuns();
  void ReadRuns(uint8_t* to, uint64_t offset, uint64_t count, uint32_t* done, bool cached,
                uint64_t filled);
  uint64_t FindBlock(uint64_t offset);  // where the piece begins that holds the byte
  void ReadPieces(uint8_t* to, uint64_t position, uint64_t count);
  uint64_t CountStored(uint64_t vcn, uint64_t most);
  void ReadUnits(uint8_t* to, uint64_t offset, uint32_t count, uint32_t* done);
  void ReadCompressedUnit(uint64_t start, uint64_t stored, std::span<uint8_t> target);
  void TakeHeader(const AttributeHeader& header);

  uint32_t LargestResident() const;
  const AttributeDefinition& Definition() const;
  void CheckGrowth(uint64_t size) const;
  void RefuseChange(const Common::Failure& failure) const;
  void StoreValue(Bytes value);
  void LeaveRecord();
  void AddClusters(uint64_t size, bool partly);
  void StoreRuns(FileLayout& layout, RunList runs, uint64_t size);
  void StoreSizes(uint64_t size, uint64_t initialized);
  void FillUpTo(uint64_t offset);

  BaseFileRecord& record_;
  NTFSDriver& driver_;
  const uint32_t type_;
  const std::u16string name_;
  const uint32_t piece_size_;
  uint16_t flags_ = 0;
  bool resident_ = true;
  std::vector<uint8_t> value_;

  RunList runs_;
  size_t parts_read_ = 0;      // of the attribute records that tell the runs
  bool reading_part_ = false;  // or the keys of encrypted data
  uint64_t allocated_ = 0;
  uint64_t held_ = 0;  // without holes
  uint64_t size_ = 0;
  uint64_t initialized_ = 0;
  uint64_t unit_size_ = 0;          // of what is compressed together, in bytes
  std::vector<uint8_t> kept_unit_;  // the one that was last read in part
  uint64_t kept_start_ = 0;
};

using AttributeRef = boost::shared_ptr<Attribute>;

}  // namespace ntfs
