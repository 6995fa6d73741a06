#include "core/fdisk/block_device.h"

#include <bit>

#include "core/fdisk/efi_status.h"
#include "platform/system.h"

namespace Fdisk {
namespace {

constexpr Common::SourceFile kHere{0x2831B12FC3D5C170, "core/fdisk/ver2/arch/efi/efi_inc"};

}  // namespace

void* ProtocolHolder::Open() {
  void* interface = nullptr;
  status_ = Platform::boot_services->OpenProtocol(
      handle_, &protocol_, &interface, Platform::image_handle, nullptr, efi::kOpenByHandleProtocol);
  return status_ == efi::kSuccess ? interface : nullptr;
}

void ProtocolHolder::Close() {
  status_ =
      Platform::boot_services->CloseProtocol(handle_, &protocol_, Platform::image_handle, nullptr);
}

BlockDevice::BlockDevice(efi::Handle handle, Common::Error& error)
    : holder_(efi::kBlockIoGuid, handle), block_io_(static_cast<efi::BlockIo*>(holder_.Open())) {
  efi::Status status = holder_.LastStatus();
  if (block_io_) {
    const efi::BlockIoMedia& media = *block_io_->Media;
    media_id_ = media.MediaId;
    SetSize(media.BlockSize, media.LastBlock);
    // An empty drive has blocks of no size. All that reads volumes relies on a power of two.
    if (std::has_single_bit(media.BlockSize)) {
      error = Common::NoError;
      return;
    }
    status = media.BlockSize ? efi::kDeviceError : efi::kNoMedia;
  }
  error = StatusError(kHere.Stored(372), status);
}

BlockDevice::~BlockDevice() {
  if (block_io_) holder_.Close();
}

Common::Error BlockDevice::IoOp(uint32_t operation, uint64_t first_block, void* buffer,
                                uint64_t block_count, uint32_t) {
  const bool fits = block_count <= UINT32_MAX / GetBlockSize();
  const auto size = efi::Uintn(block_count * GetBlockSize());
  const auto answer = [](uint32_t line, efi::Status status) {
    return status == efi::kSuccess ? Common::NoError
                                   : StatusError(kHere.Stored(line, "IoOp"), status);
  };
  switch (operation) {
    case kRead:
      return answer(419,
                    fits ? block_io_->ReadBlocks(block_io_, media_id_, first_block, size, buffer)
                         : efi::kBadBufferSize);
    case kWrite:
      return answer(426,
                    fits ? block_io_->WriteBlocks(block_io_, media_id_, first_block, size, buffer)
                         : efi::kBadBufferSize);
    case kFlush:
      return answer(433, block_io_->FlushBlocks(block_io_));
    case 5:  // hints, which the firmware has no use for
    case 6:
      return Common::NoError;
    default:
      return Common::Error(kHere.Stored(398), 0x10D01E, u"An invalid disk operation.");
  }
}

}  // namespace Fdisk
