/*
 * Builds, changes and removes inodes on ext2, ext3 and ext4 volumes. Changes go into the record
 * that Change() returns, while the block map is altered through Map(), the processor for the
 * inode's kind of map. Free() and SetSymbolicLinkTarget() gather the blocks that leave a map in an
 * ExtentList, lower the block count by its total, and only then give the blocks up with
 * FreeLater(). Truncate() ties the parts together: it checks the new size, frees or zeroes blocks,
 * and writes the size last, because Free() measures its range against the old one.
 */
#include <algorithm>
#include <cstring>
#include <optional>

#include "core/common/clock.h"
#include "core/common/file_errors.h"
#include "core/file/filesys/extfs/attributes.h"
#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/extfs/write_order.h"
#include "core/file/filesys/framework/errors.h"

namespace extfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/extfs/inode_changes"};

constexpr uint32_t kMostLinks = 32000;
constexpr uint32_t kMostLinksExt4 = 65000;
constexpr uint32_t kUncounted = 1;  // stands for more links than a directory can count

// What new inodes take over from the directory's flags.
constexpr uint32_t kDirectoryFlags = 0x6201C4CF;
// Each mask is a part of the one before: plain files lose the bits 0x60010000 that directories
// pass on, and other types keep 0xC0 alone.
constexpr uint32_t kFileFlags = 0x0200C4CF;
constexpr uint32_t kOtherFlags = 0x000000C0;

uint16_t ConvertToFileMode(uint32_t type) {
  switch (type) {
    case kPlainFile:
      return 0x8000;
    case kCharacterDevice:
      return 0x2000;
    case kBlockDevice:
      return 0x6000;
    case kFifo:
      return 0x1000;
    case kSocket:
      return 0xC000;
    case kSymbolicLink:
      return 0xA000;
    case kDirectory:
      return 0x4000;
    default:
      throw Common::Error(kHere.At(), Common::kNotSupported);
  }
}

uint16_t DefaultPermissions(uint32_t type) {
  return type == kDirectory ? 0755 : type == kSymbolicLink ? 0777 : 0644;
}

// The getters in InodeFields read the second word only if the first is zero, so exactly one word
// is filled here. Device 8:1 gives 0x0801 in the first. Major 0x103 with minor 0x12345 gives
// 0x12310345 in the second, with the minor's upper twelve bits above the major.
void SetDeviceNumbers(InodeRecord& record, uint32_t major, uint32_t minor) {
  if (major <= 0xFF && minor <= 0xFF) {
    record.block_area[0] = major << 8 | minor;
  } else {
    record.block_area[1] = (minor & 0xFF) | major << 8 | (minor & 0xFFF00) << 12;
  }
}

bool IsDevice(uint32_t type) {
  return type == kCharacterDevice || type == kBlockDevice;
}

}  // namespace

void NewInode::Check() const {
  // Called for its exception alone, which refuses types that have no mode.
  ConvertToFileMode(type);
  Require(!IsDevice(type) || ((major || minor) && major <= 0xFFF && minor <= 0xFFFFF), kHere.At());
}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint64_t index, const InodeFields& parent,
                       const NewInode& what)
    : InodeFields(driver), index_(uint32_t(index)), path_(driver) {
  InodeRecord& record = Change();
  const uint32_t permissions = what.permissions == kDefaultPermissions
                                   ? DefaultPermissions(what.type)
                                   : what.permissions & 0xFFF;
  // A directory with default permissions gets 0x4000 | 0755, which is 0x41ED.
  record.mode = uint16_t(ConvertToFileMode(what.type) | permissions);

  const bool has_data = what.type == kDirectory || what.type == kPlainFile;
  const uint32_t inherited = parent.Record().flags;
  record.flags = inherited & (what.type == kDirectory   ? kDirectoryFlags
                              : what.type == kPlainFile ? kFileFlags
                                                        : kOtherFlags);
  // This has to precede InitBlockMap(), as the flags tell which kind of map the inode has.
  if (has_data && driver.Super().incompatible & kExtents) record.flags |= kHasExtents;
  // HasRoom() goes by extra_size. While that is zero, only the first 128 bytes count as used, so
  // the project and the extra time fields below would be skipped if this came later.
  if (driver.InodeSize() > offsetof(InodeRecord, extra_size) && driver.IsExt4()) {
    record.extra_size = driver.Super().read_only & kExtraInodeSize
                            ? uint16_t(driver.Super().wanted_extra_inode_size)
                            : 32;
  }
  // The parent's own flags are tested, not the masked copy, so the mask for the new type has no
  // say in this.
  if (inherited & kInheritsProject && HasRoom(record.project)) {
    record.project = parent.GetProjectId();
  }
  if (driver.HasMetadataChecksums()) checksum_seed_ = driver.InodeChecksumSeed(index_, 0);
  // A device has no map: its numbers take the place of one in block_area.
  if (IsDevice(what.type)) {
    SetDeviceNumbers(record, what.major, what.minor);
  } else {
    Map().InitBlockMap(record);
  }

  const int64_t now = GetCurrentTimeMs();
  SetTimes(now, now, now);
  MarkChanged();
}

void ExtfsInode::WriteDeleted(ExtfsDriver& driver, uint32_t index) {
  // The blank parent passes on no flags and no project, and the link count stays 0.
  ExtfsInode deleted(driver, index, InodeFields(driver), {.type = kPlainFile});
  // Small numbers would stand for the next inode in a list of those to be removed.
  deleted.Change().deletion_time =
      uint32_t(std::max<int64_t>(GetCurrentTimeMs() / 1000, driver.Super().inodes_count));
  deleted.WriteBack();
}

void ExtfsInode::CheckSize(uint64_t size) const {
  const uint64_t block_size = driver_.BytesPerBlock();
  uint64_t most = Map().GetMaxBlocks();
  if (!(driver_.Super().read_only & kHugeFiles)) {
    // Data and map are counted together, in 32 bits. The map is taken for a full tree.
    const uint64_t all = UINT32_MAX / (block_size / 512);
    const uint64_t per_block = block_size / sizeof(little_uint32_t);
    uint64_t data = all;
    // Takes off one index block per `span` data blocks for each of three levels, rounded up. With
    // blocks of 4096 bytes, `all` is 536870911 and the levels cost 524288, 512 and 1, which leaves
    // 536346110 blocks for data.
    for (uint64_t span = per_block; span <= per_block * per_block * per_block; span *= per_block) {
      data -= (all + span - 1) / span;
    }
    most = std::min(most, data);
  }
  if (size > most * block_size) throw Common::Error(kHere.At(), Common::kSeekFailed);
}

void ExtfsInode::SetSize(uint64_t size) {
  const bool plain = GetFileType() == kPlainFile;
  // Other types have only the low 32 bits. GetSize() ignores size_high for them, so it isn't
  // written either.
  Require(plain || size <= UINT32_MAX, kHere.At());
  if (plain && size > INT32_MAX) driver_.SetRoCompatFeature(kLargeFiles);
  Change().size = uint32_t(size);
  if (plain) Change().size_high = uint32_t(size >> 32);
}

void ExtfsInode::Truncate(uint64_t size) {
  const uint64_t old_size = GetSize();
  if (size == old_size) return;
  CheckSize(size);
  const uint64_t block_size = driver_.BytesPerBlock();
  // Rounds up: 5000 bytes in blocks of 4096 need 2 blocks, and the last holds 904 of them.
  const uint64_t end = (size + block_size - 1) / block_size;

  // The block in which the data end holds anything behind them, or will show it later.
  const uint64_t shorter = std::min(size, old_size);
  const uint64_t in_block = shorter % block_size;
  FileSystemBufferHolder::BufferRef last;
  if (in_block) {
    // Looked up and read before anything is changed, so a failure here leaves the file as it was.
    // A hole needs no clearing.
    const uint64_t block = Lookup(shorter / block_size).block;
    if (block != kHole) last = driver_.GetBlockBuffer(block);
  }
  const uint64_t old_end = (old_size + block_size - 1) / block_size;
  if (size < old_size) {
    // Runs even if both ends lie in the same block. The count is then 0, but Free() still drops
    // blocks mapped behind the old end.
    Free(end, old_end - end);
    // A check clears an index block that leads behind the file's end. So the disk cuts that first.
    const auto& root = reinterpret_cast<const ExtentHeader&>(Record().block_area);
    if (Record().flags & kHasExtents && root.depth > 1) driver_.FreeSpace();
  }
  // Blocks can lie behind the old end too.
  for (uint64_t block = old_end; block < end;) {
    // This loop does nothing when the file shrinks. When it grows, holes are skipped, since they
    // read as zeros already.
    const FileRun run = Lookup(block);
    const uint64_t count = std::min(run.count, end - block);
    if (run.block != kHole) driver_.ZeroBlocks(run.block, count);
    block += count;
  }
  // Until the disk knows the new end, what lies behind it belongs to the file.
  const auto order = size < old_size ? FileSystemBufferHolder::kWriteNormally
                                     : FileSystemBufferHolder::kWriteFirst;
  if (last) memset(last.Change(order) + in_block, 0, block_size - in_block);
  SetSize(size);
  MarkModified();
}

void ExtfsInode::Free(uint64_t first, uint64_t count) {
  const uint64_t block_size = driver_.BytesPerBlock();
  const uint64_t blocks = (GetSize() + block_size - 1) / block_size;
  Require(HasMap() && first <= blocks && count <= blocks - first, kHere.At());
  // A range that reaches the file's last block is extended without limit, so blocks mapped behind
  // the end go too. In a file of 10 blocks, first 4 and count 6 free everything from block 4 on,
  // while count 5 stops before block 9.
  const uint64_t end = first + count == blocks ? UINT64_MAX : first + count;
  ExtentList released(driver_, GetBlockCount());
  Map().Free(*this, first, end, released);
  // The cache may hold index blocks that were just released, so it is emptied before they are
  // given up.
  path_.Clear();
  // The total includes index blocks. Were it larger than the count, the difference would wrap
  // around and SetBlockCount() would refuse it.
  SetBlockCount(GetBlockCount() - released.Total());
  released.FreeLater();
}

AllocatedBlocks ExtfsInode::Allocate(uint64_t block, uint64_t wanted) {
  // May return fewer blocks than wanted, as one call covers no more than the map can take in one
  // step. Callers have to go on from where the run ends.
  return AllocatedBlocks(driver_, std::min(wanted, Map().MostAtOnce(block)));
}

void ExtfsInode::MapBlocks(uint64_t block, AllocatedBlocks& taken, bool are_filled) {
  Map().MapBlocks(*this, block, taken.Run(), are_filled ? kFilledBlocks : kEmptyBlocks);
  // Reached only if the map took the run; after an exception the blocks stay unkept.
  taken.Keep();
}

// These blocks belong to the file already, so nothing is allocated or kept here.
void ExtfsInode::MapUnwritten(uint64_t block, const BlockRun& filled) {
  Map().MapBlocks(*this, block, filled, kOwnBlocks);
}

void ExtfsInode::SetBlockCount(uint64_t count) {
  Require(count < driver_.BlocksCount(), kHere.At());
  const bool huge_files = driver_.Super().read_only & kHugeFiles;
  // The record counts units of 512 bytes: 10 blocks of 4096 bytes are stored as 80. From 2^48
  // units on, the field of 48 bits can't hold them, so whole blocks are stored and kCountsBlocks
  // says so. GetBlockCount() reverses this.
  uint64_t units = count * (driver_.BytesPerBlock() / 512);
  const bool in_blocks = units >> 48 != 0;
  if (in_blocks) units = count;
  if (units > UINT32_MAX && !huge_files) throw Common::Error(kHere.At(), Common::kNotSupported);

  InodeRecord& record = Change();
  record.flags = in_blocks ? record.flags | kCountsBlocks : record.flags & ~kCountsBlocks;
  record.sectors = uint32_t(units);
  if (huge_files) record.sectors_high = uint16_t(units >> 32);
}

void ExtfsInode::CheckLinkCount() const {
  const bool ext4 = driver_.IsExt4();
  // Directories on ext4 have no limit, because IncLinkCount() stops counting them instead.
  if (ext4 && GetFileType() == kDirectory) return;
  // The limit itself can be reached: on ext3 a file with 31999 links gets one more, and one with
  // 32000 doesn't.
  if (Record().links >= (ext4 ? kMostLinksExt4 : kMostLinks)) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
}

void ExtfsInode::IncLinkCount() {
  CheckLinkCount();
  InodeRecord& record = Change();
  if (GetFileType() != kDirectory) {
    record.links += 1;
  } else if (record.links == 0) {
    record.links = 2;  // its name and its own "."
  } else if (record.links >= kMostLinksExt4) {
    // The feature has to be set along with the count of 1, since GetLinkCount() accepts a
    // directory with that count only if the volume has it.
    driver_.SetRoCompatFeature(kManyLinks);
    record.links = kUncounted;
  } else if (record.links != kUncounted) {
    record.links += 1;
  }
  MarkChanged();
}

// A count that was too low mustn't make a directory vanish.
void ExtfsInode::DecLinkCount() {
  // This also leaves kUncounted as it is, so a directory that stopped counting never starts again.
  if (Record().links > 2) Change().links -= 1;
  MarkChanged();
}

void ExtfsInode::LoseName() {
  driver_.Inodes().AddOldName(index_);
  Change();
}

bool ExtfsInode::HasMap() const {
  const FileTypeCode type = GetFileType();
  // For other inodes block_area holds device numbers or a short link's text, which must not be
  // taken for block numbers and freed.
  return type == kPlainFile || type == kDirectory || (type == kSymbolicLink && HasDataBlocks());
}

void ExtfsInode::Remove(const std::function<void()>& clear_entry) {
  const bool directory = GetFileType() == kDirectory;
  const uint32_t links = Record().links;
  // A directory has two links of its own, and each subdirectory adds one through its "..". More
  // than 2 therefore means that it isn't empty. A count of kUncounted passes this test.
  if (directory ? links > 2 : links > 1) {
    if (directory) throw Common::Error(kHere.At(), Common::kDeleteFailed);
    return driver_.Complete([&] {
      clear_entry();
      Change().links -= 1;
      LoseName();
      MarkChanged();
    });
  }

  // The disk keeps the inode with its map, so only this object forgets what it has.
  driver_.GetInodeAllocator().CheckInUse(index_, 1);
  ExtentList released(driver_, GetBlockCount());
  FileSystemBufferHolder::BufferRef shared_attributes;
  if (const uint64_t block = GetAttributeBlock()) {
    shared_attributes = ReadAttributeBlock(driver_, block);
    // The last user frees the attribute block with the file's own. Otherwise the buffer is kept,
    // and the count of references falls below.
    if (shared_attributes.At<AttributeHeader>(0).references == 1) {
      shared_attributes.Release();
      released.Append(block);
    }
  }
  if (HasMap()) {
    Map().Free(*this, 0, UINT64_MAX, released);
  } else {
    released.Check();
  }

  // Whatever could refuse the removal, such as reading the attributes or walking the map, has been
  // done by now. The entry, link count, inode and blocks change together in this step.
  driver_.Complete([&] {
    clear_entry();
    if (shared_attributes) {
      shared_attributes.Change<AttributeHeader>(0).references -= 1;
      CommitAttributeBlock(driver_, shared_attributes);
    }
    Change().links = 0;
    driver_.Inodes().ForgetOldNames(index_);
    if (directory) driver_.GetInodeAllocator().CountDirectory(index_, -1);
    driver_.FreeLater(kFreedInodes, index_);
    released.FreeLater();
  });
}

void ExtfsInode::WriteTime(little_int32_t& seconds, little_uint32_t& extra, int64_t time) {
  // Two bits of the extra field continue the seconds.
  const bool has_extra = HasRoom(extra);
  const int64_t most_seconds = INT32_MAX + (has_extra ? int64_t(3) << 32 : 0);
  time = std::clamp(time, int64_t(INT32_MIN) * 1000, most_seconds * 1000 + 999);
  // Division rounds towards zero, so times before 1970 need one second less. For -1 ms the seconds
  // become -1 and the nanoseconds 999000000, which are never negative.
  const int64_t whole = time / 1000 - (time % 1000 < 0);
  seconds = int32_t(whole);
  if (!has_extra) return;
  const uint32_t nanoseconds = uint32_t(time - whole * 1000) * 1'000'000;
  // The difference is what the signed 32 bits lost. Second 2147483648 is stored as -2147483648
  // with 1 in the two low bits, and GetTime() adds 2^32 for that.
  extra = nanoseconds << 2 | uint32_t((whole - int32_t(whole)) >> 32);
}

// Leaves the change time alone; callers that need it set call MarkChanged() too.
void ExtfsInode::SetTimes(int64_t modification, int64_t creation, int64_t access) {
  InodeRecord& record = Change();
  WriteTime(record.modification_time, record.modification_time_extra, modification);
  WriteTime(record.access_time, record.access_time_extra, access);
  if (!HasRoom(record.creation_time_extra)) return;
  WriteTime(record.creation_time, record.creation_time_extra, creation);
}

void ExtfsInode::MarkChanged() {
  const int64_t now = GetCurrentTimeMs();
  InodeRecord& record = Change();
  WriteTime(record.change_time, record.change_time_extra, now);
  WriteTime(record.access_time, record.access_time_extra, now);
}

void ExtfsInode::MarkModified() {
  MarkChanged();
  InodeRecord& record = Change();
  WriteTime(record.modification_time, record.modification_time_extra, GetCurrentTimeMs());
}

void ExtfsInode::SetPermissions(uint32_t permissions) {
  // The upper four bits are the file's type and must survive.
  Change().mode = uint16_t((Record().mode & 0xF000) | (permissions & 0xFFF));
  MarkChanged();
}

void ExtfsInode::SetOwner(uint32_t user, uint32_t group) {
  InodeRecord& record = Change();
  // An id is split into halves: 70000 is stored as 4464 here and 1 in owner_high.
  record.owner = uint16_t(user);
  record.owner_high = uint16_t(user >> 16);
  record.group = uint16_t(group);
  record.group_high = uint16_t(group >> 16);
  MarkChanged();
}

// A target that leaves room for a terminator there lies in the inode's record.
void ExtfsInode::SetSymbolicLinkTarget(const std::string& target) {
  if (target.empty() || target.size() >= driver_.BytesPerBlock()) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  std::optional<AllocatedBlocks> taken;
  if (target.size() >= sizeof(InodeRecord::block_area)) {
    taken.emplace(driver_, 1);
    // The number goes into a single word of 32 bits in block_area.
    if (taken->Run().block > UINT32_MAX) throw Common::Error(kHere.At(), Common::kDiskFull);
    auto block = driver_.GetBlockBuffer(taken->Run().block, true);
    memset(block.Change(), 0, driver_.BytesPerBlock());
    memcpy(block.Change(), target.data(), target.size());
  }
  ExtentList released(driver_, GetBlockCount());
  // The old map has to be walked while flags and block_area still describe it; both are
  // overwritten below.
  if (HasMap()) Map().Free(*this, 0, UINT64_MAX, released);
  SetBlockCount(GetBlockCount() - released.Total() + taken.has_value());

  InodeRecord& record = Change();
  // The block's number is stored directly in the first word, not in an extent.
  record.flags &= ~kHasExtents;
  memset(record.block_area, 0, sizeof(record.block_area));
  if (taken) {
    record.block_area[0] = uint32_t(taken->Run().block);
    taken->Keep();
  } else {
    memcpy(record.block_area, target.data(), target.size());
  }
  record.size = uint32_t(target.size());
  MarkModified();
  released.FreeLater();
}

}  // namespace extfs
