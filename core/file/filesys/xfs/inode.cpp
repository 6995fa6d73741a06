#include "core/file/filesys/xfs/inode.h"

#include "core/file/filesys/xfs/checks.h"

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/inode"};

constexpr uint32_t kMostLevels = 16;  // no tree of 2^54 blocks needs more
constexpr uint32_t kLeastLocalAttributes = 4;

// Big times count nanoseconds from the first second that the old form could tell.
constexpr int64_t kFirstBigTime = -2147483648'000;

bool HasSoundExtents(const XFSDriver::Inode::Fork& fork) {
  const uint64_t fitting = fork.size / sizeof(ExtentRecord);
  if (fork.format == ForkFormat::kExtents) return fork.extents <= fitting;
  if (fork.format != ForkFormat::kTree || fork.extents <= fitting) return false;
  if (fork.size < sizeof(TreeRoot)) return false;
  const auto& root = *reinterpret_cast<const TreeRoot*>(fork.data);
  return root.level != 0 && root.level <= kMostLevels && root.count != 0 &&
         root.count <= (fork.size - sizeof(TreeRoot)) / 16;
}

}  // namespace

XFSDriver::Inode::Inode(XFSDriver& driver, uint64_t number)
    : number_(number), big_times_(driver.HasBigTimes()) {
  uint32_t offset;
  const BufferRef block = driver.ReadInodeBlock(number, offset);
  block.CheckRange(offset, driver.InodeSize());
  const uint8_t* stored = block.Data() + offset;
  bytes_.assign(stored, stored + driver.InodeSize());

  const InodeRecord& record = Record();
  Require(record.magic == kInodeMagic, kHere.At());
  if (driver.IsVersion5()) {
    Require(
        record.version == 3 && record.number == number && driver.IsOwnUuid(record.uuid) &&
            HasValidChecksum(bytes_.data(), driver.InodeSize(), offsetof(InodeRecord, checksum)),
        kHere.At());
  } else {
    Require(record.version == 1 || record.version == 2, kHere.At());
  }
  Require(record.size <= INT64_MAX, kHere.At());
  ReadForks();
  CheckDataFork();
  CheckAttributeFork();
}

void XFSDriver::Inode::ReadForks() {
  const InodeRecord& record = Record();
  const uint32_t core = record.version == 3 ? sizeof(InodeRecord) : kOldInodeCore;
  const uint32_t room = uint32_t(bytes_.size()) - core;
  const uint32_t offset = record.attribute_offset * 8;
  Require(offset < room, kHere.At());

  data_ = {record.data_format, &bytes_[core], offset ? offset : room, record.data_extents};
  attributes_ = {record.attribute_format, &bytes_[core + offset], offset ? room - offset : 0,
                 record.attribute_extents};
  if (record.version == 3 && record.flags2 & kHasBigExtentCounts) {
    data_.extents = record.big_data_extents;
    attributes_.extents = record.data_extents;
  }
  Require(data_.extents <= record.blocks && attributes_.extents <= record.blocks - data_.extents,
          kHere.At());
}

void XFSDriver::Inode::CheckDataFork() const {
  const InodeRecord& record = Record();
  switch (record.mode & 0xF000) {
    case 0x1000:
    case 0x2000:
    case 0x6000:
    case 0xC000:
      return Require(data_.format == ForkFormat::kDevice && data_.size >= sizeof(big_uint32_t),
                     kHere.At());
    case 0x4000:
    case 0xA000:
      if (data_.format == ForkFormat::kLocal) return Require(record.size <= data_.size, kHere.At());
      [[fallthrough]];
    case 0x8000:
      return Require(HasSoundExtents(data_), kHere.At());
    default:
      Require(false, kHere.At());
  }
}

void XFSDriver::Inode::CheckAttributeFork() const {
  if (attributes_.size == 0) return;
  if (attributes_.format != ForkFormat::kLocal) {
    return Require(HasSoundExtents(attributes_), kHere.At());
  }
  Require(attributes_.size >= kLeastLocalAttributes, kHere.At());
  const uint32_t used = *reinterpret_cast<const big_uint16_t*>(attributes_.data);
  Require(used >= kLeastLocalAttributes && used <= attributes_.size, kHere.At());
}

int64_t XFSDriver::Inode::Time(const uint8_t (&stored)[8]) const {
  if (big_times_ && Record().version == 3 && Record().flags2 & kHasBigTimes) {
    const uint64_t nanoseconds = *reinterpret_cast<const big_uint64_t*>(stored);
    return int64_t(nanoseconds / 1'000'000) + kFirstBigTime;
  }
  const int64_t seconds = *reinterpret_cast<const big_int32_t*>(stored);
  const uint32_t nanoseconds = *reinterpret_cast<const big_uint32_t*>(stored + 4);
  return seconds * 1000 + nanoseconds / 1'000'000;
}

int64_t XFSDriver::Inode::CreationTime() const {
  return Record().version == 3 ? Time(Record().creation_time) : 0;
}

uint32_t XFSDriver::Inode::LinkCount() const {
  return Record().version == 1 ? uint32_t(Record().old_links) : uint32_t(Record().links);
}

uint32_t XFSDriver::Inode::DeviceNumber() const {
  const FileTypeCode type = FileType();
  if (type != kCharacterDevice && type != kBlockDevice) return 0;
  return *reinterpret_cast<const big_uint32_t*>(data_.data);
}

uint32_t XFSDriver::Inode::LinuxFlags() const {
  constexpr struct {
    uint16_t stored;
    uint8_t shown;
  } kFlags[] = {{kImmutable, 0x10},
                {kAppendOnly, 0x20},
                {kSynchronous, 0x08},
                {kNoAccessTime, 0x80},
                {kNoDump, 0x40}};
  uint32_t flags = 0;
  for (const auto& flag : kFlags) {
    if (Record().flags & flag.stored) flags |= flag.shown;
  }
  return flags;
}
