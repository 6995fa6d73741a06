#include "core/fdisk/disk.h"

namespace Fdisk {
namespace {

constexpr Common::SourceFile kHere{0xBED755F9DE1E7F5B, "core/include/fdisk/ver2/simpdisk"};

}  // namespace

Common::Error SimpleDisk::GetPlatformHandle() {
  return Common::Error(kHere.Stored(94), 0x100401, u"The code is not implemented.");
}

void SimpleDisk::SetSize(uint32_t block_size, uint64_t last_block) {
  block_size_ = block_size;
  last_block_ = last_block;
  geometry_.last_cylinder = last_block / (16 * 63);
}

}  // namespace Fdisk
