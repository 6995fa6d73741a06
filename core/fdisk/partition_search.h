#pragma once

#include <memory>

#include "core/fdisk/disk.h"
#include "platform/uefi/base.h"

// The firmware's disks and partitions. Every call asks the firmware anew, so numbers change when
// devices come and go. What a call opens belongs to the caller.

Common::Error SbGetVolumeCnt(uint32_t& count);

// Opens a disk or a partition by its number, which counts from 1.
Common::Error SbOpenVolume(uint32_t index, std::unique_ptr<Fdisk::SimpleDisk>& disk);

// Opens the partition that bears this GUID in its GPT. Answers 0x10D00E "Failed to find." when none
// does.
Common::Error OpenVolumeByGuid(const efi::Guid& partition,
                               std::unique_ptr<Fdisk::SimpleDisk>& disk);
