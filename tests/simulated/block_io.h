#pragma once

#include <string>

#include "platform/uefi/uefi.h"

namespace Simulated {

// A disk or a partition behind the firmware's block protocol, with its bytes in memory. Requests
// that real firmware refuses are refused.
class BlockIoDisk : public efi::BlockIo {
 public:
  explicit BlockIoDisk(std::string bytes, uint32_t block_size = 512);
  BlockIoDisk(const BlockIoDisk&) = delete;

  std::string bytes;
  efi::BlockIoMedia media{};

 private:
  efi::Status Check(uint32_t media_id, uint64_t first_block, efi::Uintn size,
                    const void* buffer) const;
};

}  // namespace Simulated
