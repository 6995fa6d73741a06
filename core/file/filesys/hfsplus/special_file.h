#pragma once

#include "core/file/filesys/hfsplus/extents.h"

namespace hfsplus {

class HFSPlusDriver;

// One of the files in which the volume keeps its own structures. The volume header describes it.
class SpecialFile {
 public:
  // The file knows only its first eight extents until CompleteExtents is called.
  SpecialFile(HFSPlusDriver& driver, uint32_t id);
  SpecialFile(const SpecialFile&) = delete;
  SpecialFile& operator=(const SpecialFile&) = delete;
  virtual ~SpecialFile() = default;

  uint32_t Id() const { return id_; }
  const HFSPlusForkData& Fork() const;
  uint64_t Size() const { return Fork().logical_size; }  // in bytes
  const ExtentsArray& Extents() const { return extents_; }

  // Takes the other extents from the extents overflow file, which must be open. Raises "The file is
  // corrupted." when all don't add up to the file's blocks.
  void CompleteExtents();

 protected:
  // Both raise "The file is corrupted." past the end.
  void Read(void* to, uint64_t offset, uint64_t count);
  void Write(const void* from, uint64_t offset, uint64_t count);

  HFSPlusDriver& driver_;
  ExtentsArray extents_;

 private:
  const uint32_t id_;
};

}  // namespace hfsplus
