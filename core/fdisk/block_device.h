#pragma once

#include "core/fdisk/disk.h"
#include "platform/uefi/uefi.h"

namespace Fdisk {

// Opens a firmware protocol on a handle for the running image.
class ProtocolHolder {
 public:
  ProtocolHolder(const efi::Guid& protocol, efi::Handle handle)
      : protocol_(protocol), handle_(handle) {}

  void* Open();  // null on failure
  void Close();
  efi::Status LastStatus() const { return status_; }

 private:
  const efi::Guid protocol_;
  const efi::Handle handle_;
  efi::Status status_ = efi::kSuccess;
};

// A disk or a partition of the firmware. A partition's blocks count from its own first one.
//
// It stands for the medium that was there when it was opened. After a change of medium every
// transfer fails with "Media has been changed.", so nothing meant for the old one reaches the new.
class BlockDevice : public SimpleDisk {
 public:
  // After an error the device can only be destroyed.
  BlockDevice(efi::Handle handle, Common::Error& error);
  ~BlockDevice() override;

  // Makes one request to the firmware. Above 4 GiB nothing moves: 0x10D004 "An invalid buffer
  // size.".
  Common::Error IoOp(uint32_t operation, uint64_t first_block, void* buffer, uint64_t block_count,
                     uint32_t extra = 0) override;

 private:
  ProtocolHolder holder_;
  efi::BlockIo* block_io_;
  uint32_t media_id_ = 0;
};

}  // namespace Fdisk
