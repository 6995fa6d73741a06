#pragma once

#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/refs/bytes.h"
#include "core/file/filesys/refs/format.h"

// The checksums that guard a volume's metadata, and a file's data if it wants them.
namespace refs {

// CRC-64/NVME.
uint64_t Crc64(const void* data, uint64_t length);

// Raises "The file is corrupted." unless the bytes have the checksum; so does one of an unknown
// kind.
void VerifyChecksum(const Checksum& checksum, Bytes bytes);
// The same for a whole cached run. What was computed is noted with it, so that the next time costs
// nothing.
void VerifyChecksum(const Checksum& checksum, const FileSystemBufferHolder::BufferRef& run);

// Whether a page with a checksum of itself is sound. Its reference to itself lies at `place`, not
// before `least_offset`, and takes `reference_size` bytes or the long form.
bool HasOwnChecksum(Bytes page, const OwnChecksumPlace& place, uint32_t least_offset,
                    uint64_t own_cluster, uint32_t reference_size);

// The checksums of an extent's data: one for each unit of them, counted from the extent's start.
struct UnitChecksums {
  ChecksumKind kind = kNoChecksums;
  Bytes values;

  Checksum Of(uint64_t unit) const;  // raises for a unit without one
};

}  // namespace refs
