#pragma once

#include <memory>
#include <vector>

#include "core/file/filesys/hfsplus/decmpfs_format.h"
#include "core/file/filesys/hfsplus/extents.h"

namespace hfsplus {

class HFSPlusDriver;

// What the attribute of a compressed file says.
struct CompressedFile {
  uint64_t size;              // of the uncompressed contents
  uint32_t type;              // or 0 when nothing here can read it
  std::vector<uint8_t> data;  // that follow the header
};

// Reads the attribute. Returns nothing for a file that isn't compressed, whose data fork holds the
// contents.
std::unique_ptr<CompressedFile> ReadCompressionHeader(HFSPlusDriver& driver,
                                                      const CatalogFileRecord& record);

// Whether a compressed file has lost its attribute.
bool IsCompressionLost(HFSPlusDriver& driver, const CatalogFileRecord& record);

// The uncompressed contents of a compressed file.
class CompressedContent {
 public:
  // Checks how the file is stored. When it was compressed in a way unknown here, its size is known
  // all the same, but each Read raises kNotSupported.
  CompressedContent(HFSPlusDriver& driver, const CatalogFileRecord& record,
                    const CompressedFile& file);

  uint64_t Size() const { return size_; }
  void Read(void* to, uint64_t offset, uint64_t count, uint32_t* done);

 private:
  void LoadCompressedFileMap(const HFSPlusForkData& fork);
  void LoadChunk(uint32_t index);
  uint32_t ChunkLength(uint32_t index) const;

  HFSPlusDriver& driver_;
  const uint64_t size_;
  const uint32_t type_;
  ExtentsArray extents_;                 // of the resource fork
  std::vector<CompressedChunk> chunks_;  // with offsets from the fork's start
  std::vector<uint8_t> chunk_;           // uncompressed, as it was read last
  uint64_t chunk_index_ = UINT64_MAX;
};

}  // namespace hfsplus
