#pragma once

#include "core/file/filesys/fat/format.h"

namespace fat {

// Where things lie on a volume. Sectors are blocks of the disk, counted from the volume's start.
// Clusters count from 2; each table has an entry for each, and two unused ones before.
struct VolumeLayout {
  uint32_t entry_bits;   // 12, 16 or 32: the width of the tables' entries
  uint32_t table_start;  // where the table in use begins
  uint32_t table_sectors;
  // What is written of the tables: all copies alike, or the one in use alone.
  uint32_t first_copy_start;
  uint32_t table_copies;
  // The root directory's first cluster on FAT32. On others this is 0, and the directory is an area
  // of so many sectors right before the clusters.
  uint32_t root_cluster;
  uint32_t root_sectors;
  uint32_t first_data_sector;
  uint32_t sectors_per_cluster;
  uint32_t cluster_count;
  uint32_t fs_info_sector;  // 0 when there is none

  uint32_t EndCluster() const { return cluster_count + 2; }
  bool IsCluster(uint32_t cluster) const { return cluster >= 2 && cluster < EndCluster(); }
  uint64_t FirstSector(uint32_t cluster) const {
    return first_data_sector + uint64_t(cluster - 2) * sectors_per_cluster;
  }
  uint32_t ClusterAt(uint64_t sector) const {
    return uint32_t((sector - first_data_sector) / sectors_per_cluster) + 2;
  }
  // The cluster where the entry's data begin. It isn't one of the volume when there are no data.
  uint32_t FirstCluster(const ShortEntry& entry) const {
    const uint32_t high = root_cluster ? uint32_t(entry.cluster_high) : 0;
    return high << 16 | entry.cluster;
  }
};

// Reads where all lies. Raises "The file is corrupted." unless all of it is a sound FAT volume's
// and fits into `volume_size` blocks.
VolumeLayout ReadLayout(const BootSector& boot, uint32_t block_size, uint64_t volume_size);

}  // namespace fat
