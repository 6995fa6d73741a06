/*
 * Names file system types and lets a Drive describe a whole disk for a time. SetDrive saves the
 * place of the partition and restores it when destroyed, so the Drive must outlive it.
 */
#include "core/resizer/drive.h"

#include <iterator>

#include "core/resizer/errors.h"

namespace resizer {
namespace {

constexpr Common::SourceFile kHere{"core/resizer/generic/iface"};

constexpr const char* kTypeNames[] = {
    "NONE",  "REISER4",   "REISERFS", "JFS",    "EXT4FS",    "EXT3FS",   "EXT2FS",    "HFSPLUS",
    "HFSX",  "XFS",       "NTFS",     "REFS",   "REFS_V1",   "HPFS",     "FAT16",     "FAT32",
    "EXFAT", "LINUXSWAP", "GFS2",     "LVM_PV", "ORACLEASM", "VINUM_VM", "BITLOCKER", "APFS"};
static_assert(std::size(kTypeNames) == kTypeCount);

}  // namespace

const char* GetTypeName(uint32_t type) {
  return type < kTypeCount ? kTypeNames[type] : "UNKNOWN";
}

SetDrive::SetDrive(Drive& drive, Fdisk::SimpleDisk* disk)
    : drive_(drive), disk_(drive.disk), start_(drive.start), sectors_(drive.sectors) {
  // This must precede the changes below: after a throwing constructor no destructor runs to undo
  // them.
  if (!disk) {
    throw Common::Error(kHere.At(), kInternalError.code, "Internal error: drive not specified");
  }
  drive.disk = disk;
  drive.start = 0;
  // Blocks count from 0, so last block 999 means 1000 sectors.
  drive.sectors = disk->GetLastBlock() + 1;
}

SetDrive::~SetDrive() {
  drive_.disk = disk_;
  drive_.start = start_;
  drive_.sectors = sectors_;
}

}  // namespace resizer
