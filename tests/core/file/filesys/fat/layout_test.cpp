/*
 * Checks how a boot sector becomes a volume's layout, without a disk or a mount. Two helpers build
 * sound boot sectors, and a third changes a copy, mostly in a single field, so that a case differs
 * from a sound one just where it matters. The tests compare the type, the number of clusters and
 * the places of the tables, and expect an exception for a boot sector that doesn't hold together.
 */
#include "core/file/filesys/fat/layout.h"

#include <gtest/gtest.h>

#include "core/common/error.h"

namespace {

using fat::BootSector;

constexpr uint32_t kVolumeSize = 300'000;

// 32 sectors before the data and one sector a cluster.
BootSector Fat16(uint32_t clusters, uint16_t table_sectors = 0) {
  BootSector boot{};
  boot.jump = 0xEB;
  boot.sector_size = 512;
  boot.sectors_per_cluster = 1;
  boot.reserved_sectors = 1;
  boot.table_count = 1;
  boot.root_entries = 16;
  boot.table_sectors = table_sectors ? table_sectors : 256;
  // The 2 are the reserved sector and the root directory, whose 16 entries of 32 bytes fill one
  // sector. The usual 256 table sectors hold 65,536 entries of 16 bits, enough for every number of
  // clusters tried here.
  boot.sectors = 2 + boot.table_sectors + clusters;
  return boot;
}

BootSector Fat32() {
  BootSector boot{};
  boot.jump = 0xE9;
  boot.sector_size = 512;
  boot.sectors_per_cluster = 4;
  boot.reserved_sectors = 32;
  boot.table_count = 2;
  // The data starts at 32 + 2 * 600 = 1232. The last 3 sectors are less than a cluster and must
  // not count. Clusters are numbered from 2, so the root at 70,001 is in the last one.
  boot.sectors = 32 + 2 * 600 + 4 * 70'000 + 3;
  boot.fat32.table_sectors = 600;
  boot.fat32.root_cluster = 70'001;
  boot.fat32.fs_info_sector = 1;
  return boot;
}

BootSector With(BootSector boot, void (*change)(BootSector&)) {
  change(boot);
  return boot;
}

// Up to 4084 clusters mean 12 bits, and up to 65,524 + 1 still 16 here. Two table entries belong
// to no cluster, hence the - 2: 547 sectors of 128 entries allow 70,014 clusters, though the space
// would do for 70,027.
TEST(FatLayout, TellsTheTypeByTheNumberOfClusters) {
  const struct {
    BootSector boot;
    uint32_t entry_bits;
    uint32_t clusters;
  } cases[] = {
      {Fat16(4084), 12, 4084},
      {Fat16(4085), 16, 4085},
      {Fat16(65525), 16, 65525},
      {Fat32(), 32, 70'000},
      // A short table counts, not the space.
      {Fat16(4000, 11), 12, 11 * 512 * 2 / 3 - 2},
      {Fat16(60'000, 17), 16, 17 * 256 - 2},
      {With(Fat32(), [](BootSector& boot) { boot.fat32.table_sectors = 547; }), 32, 547 * 128 - 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.clusters);
    const fat::VolumeLayout layout = ReadLayout(c.boot, 512, kVolumeSize);
    EXPECT_EQ(layout.entry_bits, c.entry_bits);
    EXPECT_EQ(layout.cluster_count, c.clusters);
  }
}

TEST(FatLayout, FindsTheTableInUse) {
  BootSector boot = Fat32();
  EXPECT_EQ(ReadLayout(boot, 512, kVolumeSize).table_start, 32u);
  EXPECT_EQ(ReadLayout(boot, 512, kVolumeSize).first_data_sector, 1232u);
  EXPECT_EQ(ReadLayout(boot, 512, kVolumeSize).fs_info_sector, 1u);
  // Bit 0x80 says that only one table is kept up, and the low bits that it's table 1, at 32 + 600
  // = 632.
  boot.fat32.flags = 0x81;
  boot.fat32.fs_info_sector = 0xFFFF;
  EXPECT_EQ(ReadLayout(boot, 512, kVolumeSize).table_start, 632u);
  EXPECT_EQ(ReadLayout(boot, 512, kVolumeSize).fs_info_sector, 0u);
}

TEST(FatLayout, RefusesWhatIsntSound) {
  const struct {
    const char* what;
    BootSector boot;
  } cases[] = {
      {"no jump", With(Fat16(4000), [](BootSector& boot) { boot.jump = 0x33; })},
      {"another sector size", With(Fat32(), [](BootSector& boot) { boot.sector_size = 4096; })},
      {"cluster of 0", With(Fat16(4000), [](BootSector& boot) { boot.sectors_per_cluster = 0; })},
      {"cluster of 3", With(Fat16(4000), [](BootSector& boot) { boot.sectors_per_cluster = 3; })},
      {"no reserved", With(Fat16(4000), [](BootSector& boot) { boot.reserved_sectors = 0; })},
      {"no table", With(Fat16(4000), [](BootSector& boot) { boot.table_count = 0; })},
      {"128 tables", With(Fat16(4000), [](BootSector& boot) { boot.table_count = -128; })},
      {"no root", With(Fat16(4000), [](BootSector& boot) { boot.root_entries = 0; })},
      {"half a sector", With(Fat16(4000), [](BootSector& boot) { boot.root_entries = 24; })},
      {"no cluster", Fat16(0)},
      {"too many", Fat16(65526)},
      {"a table for FAT12", Fat16(60'000, 15)},
      {"past the end", With(Fat16(4000),
                            [](BootSector& boot) {
                              // 128 * 4000 = 512,000 sectors are more than the 300,000 of the
                              // volume.
                              boot.sectors_per_cluster = 128;
                              boot.sectors = 128 * 4000;
                            })},
      {"version 1", With(Fat32(), [](BootSector& boot) { boot.fat32.version = 1; })},
      {"empty table", With(Fat32(), [](BootSector& boot) { boot.fat32.table_sectors = 0; })},
      {"sums beyond 32 bits",
       With(Fat32(), [](BootSector& boot) { boot.fat32.table_sectors = 0x8000'0000; })},
      {"no root", With(Fat32(), [](BootSector& boot) { boot.fat32.root_cluster = 1; })},
      {"root outside", With(Fat32(), [](BootSector& boot) { boot.fat32.root_cluster = 70'002; })},
      {"a third table", With(Fat32(), [](BootSector& boot) { boot.fat32.flags = 2; })},
  };
  for (const auto& c : cases) {
    EXPECT_THROW(ReadLayout(c.boot, 512, kVolumeSize), Common::Error) << c.what;
  }
}

}  // namespace
