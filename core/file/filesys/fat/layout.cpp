/*
 * Checks a boot sector and works out where the tables, the root directory and the clusters lie.
 * ReadLayout first adds up what comes before the data, then counts the clusters, whose number
 * tells FAT12 from FAT16, and ends with what FAT32 alone has. Its checks go through Require, which
 * throws, so a layout is returned only when they all hold.
 */
#include "core/file/filesys/fat/layout.h"

#include <algorithm>
#include <bit>

#include "core/file/filesys/framework/driver.h"

namespace fat {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/layout"};

// FAT has no mark of its own, and NTFS begins with the same byte, so whatever is wrong here may
// mean another file system.
void Require(bool condition, uint32_t line = __builtin_LINE()) {
  // As a default argument, the line is the caller's, so the error tells which check failed.
  if (!condition) throw NotThisFileSystem(kHere.At("FATDriver", line));
}

// Tells FAT12 from FAT16: there is no other mark of the type than the number of clusters.
uint32_t EntryBits(uint64_t cluster_count) {
  return cluster_count < 4085 ? 12 : 16;
}

}  // namespace

VolumeLayout ReadLayout(const BootSector& boot, uint32_t block_size, uint64_t volume_size) {
  Require(boot.jump == 0xEB || boot.jump == 0xE9);
  Require(boot.sector_size == block_size);
  // This refuses 0 too, by which the number of clusters would be divided below.
  Require(std::has_single_bit(boot.sectors_per_cluster));
  Require(boot.reserved_sectors != 0 && boot.table_count > 0);

  VolumeLayout layout{};
  layout.sectors_per_cluster = boot.sectors_per_cluster;
  layout.table_start = layout.first_copy_start = boot.reserved_sectors;
  layout.table_copies = uint32_t(boot.table_count);
  const bool is_fat32 = boot.table_sectors == 0;
  if (is_fat32) {
    Require(boot.fat32.version == 0 && boot.fat32.table_sectors != 0);
    layout.table_sectors = boot.fat32.table_sectors;
  } else {
    const uint32_t entries_per_sector = block_size / sizeof(ShortEntry);
    // The root directory must fill whole sectors: with blocks of 512 bytes, 512 entries make 32
    // sectors.
    Require(boot.root_entries != 0 && boot.root_entries % entries_per_sector == 0);
    layout.root_sectors = boot.root_entries / entries_per_sector;
    layout.table_sectors = boot.table_sectors;
  }

  const uint32_t sectors = boot.sectors ? boot.sectors : boot.sectors_small;
  const uint64_t first_data_sector = boot.reserved_sectors +
                                     uint64_t(boot.table_count) * layout.table_sectors +
                                     layout.root_sectors;
  // Keeps the subtraction below from wrapping around.
  Require(first_data_sector < sectors);
  layout.first_data_sector = uint32_t(first_data_sector);
  uint64_t clusters = (sectors - first_data_sector) / layout.sectors_per_cluster;
  Require(clusters >= 1 && clusters <= (is_fat32 ? 0x0FFFFFEE : 0xFFF5));
  layout.entry_bits = is_fat32 ? 32 : EntryBits(clusters);

  // Clusters for which the table has no entries are out of reach.
  const uint64_t table_bits = uint64_t(layout.table_sectors) * block_size * 8;
  // The two unused entries are taken off: a FAT16 table of one 512-byte sector has 256 entries and
  // serves 254 clusters.
  clusters = std::min(clusters, table_bits / layout.entry_bits - 2);
  // The smaller number must not change the type. 5000 clusters mean 16 bits, but a table with room
  // for 2558 of them would mean 12.
  Require(is_fat32 || layout.entry_bits == EntryBits(clusters));
  Require(first_data_sector + clusters * layout.sectors_per_cluster <= volume_size);
  layout.cluster_count = uint32_t(clusters);

  if (is_fat32) {
    Require(layout.IsCluster(boot.fat32.root_cluster));
    layout.root_cluster = boot.fat32.root_cluster;
    const uint32_t table = boot.fat32.flags & 0xF;
    Require(table < uint32_t(boot.table_count));
    layout.table_start += table * layout.table_sectors;
    constexpr uint32_t kOneTableInUse = 0x80;
    // Without this bit the first copy stays at the first table and all copies are written,
    // whichever of them is read.
    if (boot.fat32.flags & kOneTableInUse) {
      layout.first_copy_start = layout.table_start;
      layout.table_copies = 1;
    }
    if (boot.fat32.fs_info_sector < boot.reserved_sectors) {
      layout.fs_info_sector = boot.fat32.fs_info_sector;
    }
  }
  return layout;
}

}  // namespace fat
