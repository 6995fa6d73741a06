#pragma once

#include "core/file/filesys/refs/volume.h"

namespace refs {

// An open plain file. The volume keeps a register of them.
class ReFSFile : public FileSystemDriver::FileObject {
 public:
  // The value describes the data, or holds them. The cursor stands on its record.
  ReFSFile(ReFSVolume& volume, const TreeCursor& cursor, Bytes value)
      : volume_(volume), value_(value), memory_(cursor.Memory()) {}
  ~ReFSFile() override { volume_.ForgetFile(value_.data()); }

  virtual uint64_t GetStartSector() = 0;  // the first block of the data

 protected:
  ReFSVolume& volume_;
  const Bytes value_;

 private:
  const HeldMemory memory_;
};

// A file whose data lie in extents.
class ReFSMappedFile : public ReFSFile {
 public:
  using ReFSFile::ReFSFile;

  uint64_t Size() override { return size_; }
  void GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) override;
  void Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) override;
  uint64_t GetStartSector() override;

 protected:
  // A stretch of the file that's read in one way. All in bytes.
  struct Stretch {
    uint64_t start;  // in the file
    uint64_t end;
    enum { kHole, kOnDisk, kInMemory } kind = kHole;
    uint64_t position = 0;          // where it starts on the volume
    const uint8_t* data = nullptr;  // or in memory
    uint64_t extent_start = 0;      // in the file; the checksums count from there
    UnitChecksums checksums = {};
  };

  // Takes the sizes from the record `offset` bytes into the value.
  void ReadSizes(uint32_t offset);
  // The stretch with this byte, which lies before the valid size.
  virtual Stretch FindStretch(uint64_t offset) = 0;

 private:
  void CopyChecked(uint8_t* to, const Stretch& stretch, uint64_t offset, uint64_t count) const;

  uint64_t size_ = 0;
  uint64_t valid_size_ = 0;  // the rest was never written: it's zeros, whatever the disk holds
};

}  // namespace refs
