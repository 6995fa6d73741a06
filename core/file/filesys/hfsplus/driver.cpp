#include "core/file/filesys/hfsplus/driver.h"

#include "core/file/filesys/hfsplus/checks.h"
#include "core/file/filesys/hfsplus/directory.h"
#include "core/file/filesys/hfsplus/file.h"
#include "core/file/filesys/hfsplus/journal.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/driver"};

}  // namespace

HFSPlusDriver::HFSPlusDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start,
                             uint64_t partition_size, uint32_t cache_key, const uint8_t*,
                             uint32_t filter_size)
    : FileSystemDriverPosix(disk, partition_start, partition_size, cache_key) {
  // Nothing can be read through the journal before this is known, the header's newest state
  // neither.
  const VolumeHeader header = ReadVolumeHeader(false);
  if (HFSPlusVolumeHeader::IsSignatureInvalid(header)) throw NotThisFileSystem(kHere.At());
  Require(!HFSPlusVolumeHeader::IsBlockSizeInvalid(header, BlockSize()), kHere.At());
  disk_blocks_per_block_ = header.block_size / BlockSize();
  if (header.attributes & kJournaled) HFSPlusJournal(*this, header, replay_items_);

  header_ = std::make_unique<HFSPlusVolumeHeader>(*this, false);
  Require(Header()->block_size == header.block_size, kHere.At());
  HFSPlusVolumeHeader(*this, true);
  if (filter_size != 0 && uint64_t(filter_size) * 8 < Header()->total_blocks) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  allocation_ = std::make_unique<AllocationFile>(*this);
  extents_overflow_ = std::make_unique<ExtentsOverflowFile>(*this);
  catalog_ = std::make_unique<CatalogFile>(*this);
  catalog_->CompleteExtents();
  attributes_ = std::make_unique<AttributesFile>(*this);
  attributes_->CompleteExtents();
}

HFSPlusDriver::~HFSPlusDriver() {
  ClearDirectoryCache();
}

// The disk's blocks that hold the header can overlap those of the first allocation block, so they
// don't stay cached.
VolumeHeader HFSPlusDriver::ReadVolumeHeader(bool is_alternate) {
  const uint64_t volume_size = VolumeSize() * BlockSize();
  Require(volume_size >= 2 * kVolumeHeaderOffset, kHere.At());
  const uint64_t offset = is_alternate ? volume_size - kVolumeHeaderOffset : kVolumeHeaderOffset;
  const uint64_t in_block = offset % BlockSize();
  const BufferPtr block = NewBuffer(BlockSize(), BlockSize());
  ReadVolume(block->data, offset - in_block, BlockSize());
  VolumeHeader header;
  memcpy(&header, block->data + in_block, sizeof(header));
  return header;
}

void HFSPlusDriver::ReadVolume(void* to, uint64_t offset, uint64_t count, uint32_t* done) {
  auto* bytes = static_cast<uint8_t*>(to);
  while (count) {
    const auto piece = replay_items_.Find(offset, count);
    ReadBytes(bytes, piece.source, piece.length, DiskBlocksPerBlock(), 0, done);
    bytes += piece.length;
    offset += piece.length;
    count -= piece.length;
  }
}

void HFSPlusDriver::WriteVolume(const void* from, uint64_t offset, uint64_t count) {
  const uint64_t before = offset % BlockSize();
  const uint64_t blocks = (before + count + BlockSize() - 1) / BlockSize();
  if (before + count == blocks * BlockSize() && before == 0) {
    return WriteNoCache(from, offset / BlockSize(), blocks);
  }
  const BufferPtr whole = NewBuffer(blocks * BlockSize(), BlockSize());
  ReadNoCache(whole->data, offset / BlockSize(), blocks, 1, 0);
  memcpy(whole->data + before, from, count);
  WriteNoCache(whole->data, offset / BlockSize(), blocks);
}

// Calls `move` with each piece of the volume that holds some of these bytes, and their count.
template <class Move>
void HFSPlusDriver::ForEachPiece(const ExtentsArray& extents, uint64_t offset, uint64_t count,
                                 Move&& move) {
  const uint64_t block_size = BytesPerBlock();
  while (count) {
    const BlockArea area = extents.ExtractExtentPartByBlockIndex(offset / block_size);
    const uint64_t in_block = offset % block_size;
    const uint64_t length = std::min(count, area.count * block_size - in_block);
    move(area.first * block_size + in_block, length);
    offset += length;
    count -= length;
  }
}

void HFSPlusDriver::ReadFork(const ExtentsArray& extents, void* to, uint64_t offset, uint64_t count,
                             uint32_t* done) {
  auto* bytes = static_cast<uint8_t*>(to);
  ForEachPiece(extents, offset, count, [&](uint64_t place, uint64_t length) {
    ReadVolume(bytes, place, length, done);
    bytes += length;
  });
}

void HFSPlusDriver::WriteFork(const ExtentsArray& extents, const void* from, uint64_t offset,
                              uint64_t count) {
  auto* bytes = static_cast<const uint8_t*>(from);
  ForEachPiece(extents, offset, count, [&](uint64_t place, uint64_t length) {
    WriteVolume(bytes, place, length);
    bytes += length;
  });
}

std::unique_ptr<FileSystemDriver::DirectoryObject> HFSPlusDriver::OpenDirById(uint64_t id) {
  return std::make_unique<HFSPlusDirectoryObject>(*this, id);
}

void HFSPlusDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = uint64_t(Header()->total_blocks) * BytesPerBlock();
  *free = *available = uint64_t(Header()->free_blocks) * BytesPerBlock();
}

// The root folder has the volume's name.
void HFSPlusDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  if (units == 0) return;
  const std::u16string label = Catalog().FindThread(kRootFolderId).name;
  buffer[label.copy(buffer, units - 1)] = 0;
}

// Nothing writes yet.
void HFSPlusDriver::PrepareToWrite() {
  throw Common::Error(kHere.At(), Common::kReadOnly);
}

boost::intrusive_ptr<HFSPlusFileObject> HFSPlusDriver::OpenFileObject(
    const CatalogFileRecord& record) {
  if (IsHardLinkFile(record)) return OpenFileObject(Catalog().FindIndirectNodeFileFor(record));
  const auto open = open_files_.find(record.id);
  if (open != open_files_.end()) return open->second;
  const boost::intrusive_ptr<HFSPlusFileObject> file(new HFSPlusFileObject(*this, record));
  open_files_.emplace(record.id, file.get());
  return file;
}

}  // namespace hfsplus
