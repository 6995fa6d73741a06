#pragma once

#include <array>

#include "core/fdisk/disk.h"

namespace resizer {

// The types of file systems that the engine tells apart. Type 0 is a partition without one that
// anybody knows, or whose contents don't matter.
constexpr uint32_t kTypeCount = 24;
const char* GetTypeName(uint32_t type);  // such as "EXT4FS"; "UNKNOWN" for what is no type

// Where a partition lies, and what is known of the file system on it. Where nothing else is said, a
// field is carried between a processor and its description without a meaning here.
struct Drive {
  Fdisk::SimpleDisk* disk = nullptr;  // null: no drive
  uint32_t sector_size = 0;           // 0: the disk's block size
  uint64_t start = 0;
  uint64_t sectors = 0;
  uint64_t placement_extra = 0;
  const uint8_t* cancel_flag = nullptr;  // not 0: stop; null: nobody cancels

  uint32_t type = 0;
  uint32_t type_mask = 0;  // bit n: type n may be tried

  uint32_t processor_word = 0;
  uint64_t file_system_sectors = 0;       // what may be read and written
  uint64_t file_system_sectors_copy = 0;  // always the same
  uint32_t sectors_per_block = 0;
  uint64_t block_count = 0;  // below 2^32
  uint64_t available_blocks = 0;
  uint32_t leading_sectors = 0;  // FAT: before the first table; exFAT: before the data
  uint32_t sectors_per_table = 0;
  uint8_t table_count = 0;
  uint32_t root_directory_sectors = 0;
  std::array<uint8_t, 512> information{};
  std::array<uint8_t, 16> volume_identifier{};
  uint8_t information_valid = 0;  // a processor of this type wrote the fields above
  uint64_t processor_value = 0;
  uint64_t used_blocks = 0;
  std::array<uint64_t, 2> processor_counts{};

  Common::Error error = {};  // of the last request for this drive
};

// Lets a description stand for a whole disk as long as it lives.
class SetDrive {
 public:
  SetDrive(Drive& drive, Fdisk::SimpleDisk* disk);
  SetDrive(const SetDrive&) = delete;
  SetDrive& operator=(const SetDrive&) = delete;
  ~SetDrive();

 private:
  Drive& drive_;
  Fdisk::SimpleDisk* const disk_;
  const uint64_t start_;
  const uint64_t sectors_;
};

}  // namespace resizer
