#include "core/file/filesys/hfsplus/driver.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/directory.h"
#include "core/file/filesys/hfsplus/file.h"
#include "core/file/filesys/hfsplus/journal.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/driver"};

constexpr uint32_t kSmallestCatalogNode = 4096;

// Whether the journal has the volume's last changes. Systems that don't know the journal write past
// it, and it would undo their changes. But when its header is the newer one, another system has
// kept it since.
bool IsJournalCurrent(const VolumeHeader& on_disk, const VolumeHeader& in_journal) {
  return IsFromJournalKeeper(on_disk) ||
         (IsFromJournalKeeper(in_journal) && in_journal.modify_date >= on_disk.modify_date);
}

}  // namespace

HFSPlusDriver::HFSPlusDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start,
                             uint64_t partition_size, uint32_t cache_key, const uint8_t*,
                             uint32_t filter_size)
    : FileSystemDriverPosix(disk, partition_start, partition_size, cache_key) {
  // This header tells where the journal is, which may hold a newer one.
  const VolumeHeader header = ReadVolumeHeader(false);
  if (HFSPlusVolumeHeader::IsSignatureInvalid(header)) throw NotThisFileSystem(kHere.At());
  Require(!HFSPlusVolumeHeader::IsBlockSizeInvalid(header, BlockSize()), kHere.At());
  disk_blocks_per_block_ = header.block_size / BlockSize();
  bool is_journal_current = false;
  if (header.attributes & kJournaled) {
    try {
      journal_ = std::make_unique<HFSPlusJournal>(*this, header, replay_items_);
      is_journal_current = IsJournalCurrent(header, ReadVolumeHeader(false));
      if (!is_journal_current) replay_items_.Clear();
    } catch (const NoJournal&) {
      // Systems that don't know the journal let its file be deleted.
      if (IsFromJournalKeeper(header)) throw;
    }
  }

  header_ = std::make_unique<HFSPlusVolumeHeader>(*this, false);
  Require(Header()->block_size == header.block_size, kHere.At());
  HFSPlusVolumeHeader(*this, true);
  if (filter_size != 0 && uint64_t(filter_size) * 8 < Header()->total_blocks) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  // The journal makes up for the missing mark of an unmount, but not for a change that isn't in it.
  const uint32_t attributes = Header()->attributes;
  read_only_ = filter_size != 0 || attributes & (kHardwareLock | kSoftwareLock | kInconsistent) ||
               !(attributes & kUnmounted || is_journal_current);
  allocation_ = std::make_unique<AllocationFile>(*this);
  extents_overflow_ = std::make_unique<ExtentsOverflowFile>(*this);
  catalog_ = std::make_unique<CatalogFile>(*this);
  catalog_->CompleteExtents();
  // The format doesn't allow smaller nodes. They may have no room for a record after a split.
  read_only_ |= catalog_->NodeSize() < kSmallestCatalogNode;
  attributes_ = std::make_unique<AttributesFile>(*this);
  attributes_->CompleteExtents();
}

// Reads the disk block that holds the header past the cache, where it could overlap the first
// allocation block.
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

void HFSPlusDriver::ReadFork(const ExtentsArray& extents, void* to, uint64_t offset, uint64_t count,
                             uint32_t* done) {
  auto* bytes = static_cast<uint8_t*>(to);
  extents.ForEachPiece(BytesPerBlock(), offset, count, [&](uint64_t place, uint64_t length) {
    ReadVolume(bytes, place, length, done);
    bytes += length;
  });
}

std::unique_ptr<FileSystemDriver::DirectoryObject> HFSPlusDriver::OpenDirById(uint64_t id) {
  return std::make_unique<HFSPlusDirectoryObject>(*this, id);
}

void HFSPlusDriver::RemoveFile(uint32_t id) {
  if (!Catalog().FindRecord(MakeCatalogKey(id, u""))) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  Require(!IsFolder(Catalog().FindByFileID(id)), kHere.At());
  const CatalogPlace place = Catalog().FindPlace(id);
  // The file behind hard links goes only with the last of them.
  if (place.parent_id == Catalog().PrivateDataDirectoryID()) {
    throw Common::Error(kHere.At(), Common::kDeleteFailed);
  }
  HFSPlusDirectoryObject(*this, place.parent_id).Remove(ConvertToComponent(place.name));
}

void HFSPlusDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = uint64_t(Header()->total_blocks) * BytesPerBlock();
  *free = *available = uint64_t(Header()->free_blocks) * BytesPerBlock();
}

// The root folder has the volume's name.
void HFSPlusDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  if (units == 0) return;
  const std::u16string label = Catalog().FindPlace(kRootFolderId).name;
  buffer[label.copy(buffer, units - 1)] = 0;
}

boost::intrusive_ptr<HFSPlusFileObject> HFSPlusDriver::OpenFileObject(
    const CatalogFileRecord& record) {
  if (IsHardLinkFile(record)) return OpenFileObject(Catalog().FindIndirectNodeFileFor(record));
  if (HFSPlusFileObject* open = FindFileObject(record.id)) return open;
  const boost::intrusive_ptr<HFSPlusFileObject> file(new HFSPlusFileObject(*this, record));
  open_files_.emplace(record.id, file.get());
  return file;
}

}  // namespace hfsplus
