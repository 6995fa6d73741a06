/*
 * Builds small volumes that hold one file whose times all differ, and checks that each time is
 * read from its own field and written back to it. Each maker returns the bytes of a volume with
 * the known times already in them, either stamped over a mark or set by a tool. The test mounts
 * those bytes and compares, then sets times a year later where the volume can be written, and
 * mounts again to see what reached the disk. The table at the end ties each maker to what its file
 * system can do.
 */
#include <gtest/gtest.h>

#include <boost/endian/arithmetic.hpp>

#include "tests/core/file/filesys/extfs/extfs_volume.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/core/file/filesys/xfs/xfs_volume.h"

// Which of a file's times is which. Those on ReFS are tested with its other entries.
namespace {

using namespace std::string_literals;
using boost::endian::big_uint32_t;
using boost::endian::little_uint64_t;

// In seconds. FAT keeps even ones, and only the day of the last access.
constexpr int64_t kCreated = 1'000'000'000;
constexpr int64_t kModified = 1'100'000'000;
constexpr int64_t kChanged = 1'200'000'000;
// A whole number of days, 1,296,000,000 seconds, so that a file system which keeps the day alone
// still gives it back exactly. Adding kYear, also whole days, keeps that true.
constexpr int64_t kAccessed = 15'000 * 86'400;
constexpr int64_t kYear = 365 * 86'400;

// Puts the times `distance` bytes behind the start of each mark on the volume.
template <class Times>
std::string Stamp(std::string volume, const std::string& mark, size_t distance,
                  const Times& times) {
  size_t at = volume.find(mark);
  // A volume without the mark is reported here, and not just through wrong times later on.
  EXPECT_NE(at, volume.npos);
  for (; at != volume.npos; at = volume.find(mark, at + 1)) {
    volume.replace(at + distance, sizeof(times), reinterpret_cast<const char*>(&times),
                   sizeof(times));
  }
  return volume;
}

// The name fills the first 11 bytes of the entry, and the times begin 14 bytes into it. Each pair
// of bytes is a little-endian field: 0x0DD4 splits into 1, 46 and 20, with seconds in twos, which
// is 01:46:40, and 0x2B29 into 21, 9 and 9, with years from 1980.
std::string MakeFat() {
  const FatVolume volume("1M", "-F 12", "touch file; mcopy -i f.img file ::FILE");
  // 2001-09-09 01:46:40, 2011-01-26, the cluster's high half, and 2004-11-09 11:33:20.
  constexpr uint8_t kTimes[] = {0xD4, 0x0D, 0x29, 0x2B, 0x3A, 0x3E, 0, 0, 0x2A, 0x5C, 0x69, 0x31};
  return Stamp(volume.disk.bytes, "FILE       ", 14, kTimes);
}

std::string MakeNtfs() {
  // NTFS counts steps of 100 nanoseconds from 1601, which began 11,644,473,600 seconds before
  // 1970.
  const auto time = [](int64_t seconds) {
    return little_uint64_t(uint64_t(seconds + 11'644'473'600) * 10'000'000);
  };
  const NtfsVolume volume("make 4M; mkdir tree; touch -d @" + std::to_string(kYear) +
                          " tree/file; fill");
  const little_uint64_t old[] = {time(kYear), time(kYear)};
  // Four times go where the mark matched two, so 32 bytes are replaced from its start.
  const little_uint64_t times[] = {time(kCreated), time(kModified), time(kChanged),
                                   time(kAccessed)};
  return Stamp(volume.disk.bytes, {reinterpret_cast<const char*>(old), sizeof(old)}, 0, times);
}

std::string MakeHFSPlus() {
  // Seconds from 1904. The last access becomes 3,378,844,800, which needs all 32 bits without a
  // sign.
  const auto time = [](int64_t seconds) { return big_uint32_t(uint32_t(seconds + 2'082'844'800)); };
  HFSPlusVolume volume("4");
  delete volume.Mount()->Create(u"file", false);
  const big_uint32_t times[] = {time(kCreated), time(kModified), time(kChanged), time(kAccessed)};
  // The mark is the name in big-endian UTF-16 and the type of a file's record. The times lie
  // behind the 8 bytes of the name and the first 12 of the record.
  return Stamp(volume.disk.bytes, "\0f\0i\0l\0e\0\2"s, 8 + 12, times);
}

std::string MakeExt() {
  // Inodes of 256 bytes have room for the creation time, which the classic 128 bytes lack.
  return ExtfsVolume("mkdir tree; touch tree/file; make -t ext4 -I 256 -d tree image 4M; echo '" +
                     ("sif file crtime @" + std::to_string(kCreated)) +
                     ("\nsif file mtime @" + std::to_string(kModified)) +
                     ("\nsif file ctime @" + std::to_string(kChanged)) +
                     ("\nsif file atime @" + std::to_string(kAccessed)) + "' | edit")
      .disk.bytes;
}

std::string MakeXfs() {
  // Without bigtime a time has separate seconds, which can be set as eight hexadecimal digits:
  // 1,000,000,000 is #3b9aca00.
  return XFSVolume(std::string("mkdir tree; touch tree/file; make 16M -m bigtime=0\n") +
                   "set_time() { edit 'path /file' $1.sec $(printf '#%08x' $2); }" +
                   ("\nset_time v3.crtime " + std::to_string(kCreated)) +
                   ("\nset_time core.mtime " + std::to_string(kModified)) +
                   ("\nset_time core.ctime " + std::to_string(kChanged)) +
                   ("\nset_time core.atime " + std::to_string(kAccessed)))
      .disk.bytes;
}

struct Volume {
  const char* name;
  std::string (*make)();
  bool has_change_time = true;
  bool is_writable = true;
};

class FileTimes : public testing::TestWithParam<Volume> {};

TEST_P(FileTimes, AreReadAndSetEachInItsPlace) {
  Simulated::MemoryDisk disk(GetParam().make());
  const auto mount = [&] {
    return FileSystemFactoryTable[kAnyFactory].OpenFileSystemRootInRange(&disk, 0,
                                                                         disk.GetLastBlock() + 1);
  };
  // Mounts the volume anew, and tells when the status was changed.
  const auto expect_times = [&](int64_t later) {
    const std::unique_ptr<i_dir::iterator> file(mount()->GetIterator(u"file"));
    EXPECT_EQ(file->CreationTime(), (kCreated + later) * 1000);
    EXPECT_EQ(file->ModificationTime(), (kModified + later) * 1000);
    EXPECT_EQ(file->AccessTime(), (kAccessed + later) * 1000);
    return file->StatusChangeTime();
  };
  EXPECT_EQ(expect_times(0), GetParam().has_change_time ? kChanged * 1000 : 0);
  if (!GetParam().is_writable) return;

  // The request takes the modification before the creation, unlike the order on most of these
  // volumes.
  SetTimesRequest request{{RequestCode("SFTM")},
                          (kModified + kYear) * 1000,
                          (kCreated + kYear) * 1000,
                          (kAccessed + kYear) * 1000};
  std::unique_ptr<rio_file> file(mount()->Open(updating(), u"file", false));
  file->IOCTL(&request);
  EXPECT_EQ(file->TakeError().Code(), 0u);
  // The file has to be closed before the next mount reads the disk. The time of the status change
  // is ignored then, as none was asked for.
  file.reset();
  expect_times(kYear);
}

constexpr Volume kVolumes[] = {
    {"Fat", MakeFat, false},       {"Ntfs", MakeNtfs}, {"Ext", MakeExt}, {"HFSPlus", MakeHFSPlus},
    {"Xfs", MakeXfs, true, false},
};

INSTANTIATE_TEST_SUITE_P(, FileTimes, testing::ValuesIn(kVolumes),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
