#include "core/file/filesys/hfsplus/file.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/backup.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/file"};

}  // namespace

HFSPlusFileObject::HFSPlusFileObject(HFSPlusDriver& driver, const CatalogFileRecord& record)
    : driver_(driver), record_(record) {
  if (const auto compressed = ReadCompressionHeader(driver, record)) {
    compressed_ = std::make_unique<CompressedContent>(driver, record, *compressed);
  } else if (IsCompressionLost(driver, record)) {
    throw Common::Error(kHere.At(), Common::kFileNotFound);
  } else {
    extents_ = driver.ExtentsOverflow().ExtentsForFile(record.id, kDataFork, record.data_fork);
  }
}

HFSPlusFileObject::~HFSPlusFileObject() {
  try {
    Flush();
  } catch (...) {
    driver_.KeepFailure(CaughtVolumeError());
  }
  driver_.ForgetFileObject(record_.id);
}

uint64_t HFSPlusFileObject::Size() {
  return compressed_ ? compressed_->Size() : uint64_t(record_.data_fork.logical_size);
}

void HFSPlusFileObject::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  const uint64_t size = Size();
  if (offset >= size) return;
  const uint64_t wanted = std::min<uint64_t>(count, size - offset);
  if (compressed_) {
    compressed_->Read(buffer, offset, wanted, done);
  } else {
    driver_.ReadFork(extents_, buffer, offset, wanted, done);
  }
}

void HFSPlusFileObject::GetPhysLocation(uint64_t offset, uint64_t* first_block,
                                        uint64_t* block_count) {
  if (compressed_) throw Common::Error(kHere.At(), Common::kNotSupported);
  if (offset >= Size() || offset % driver_.BlockSize() != 0) {
    throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  const uint64_t skipped = offset % driver_.BytesPerBlock() / driver_.BlockSize();
  const BlockArea area = extents_.ExtractExtentPartByBlockIndex(offset / driver_.BytesPerBlock());
  *first_block = uint64_t(area.first) * driver_.DiskBlocksPerBlock() + skipped;
  *block_count = uint64_t(area.count) * driver_.DiskBlocksPerBlock() - skipped;
}

std::unique_ptr<uint8_t[]> HFSPlusFileObject::GetAllocationMap(uint64_t offset, uint64_t length) {
  const uint64_t size = Size();
  if (compressed_ || length == 0 || offset >= size) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  struct Piece {
    uint64_t offset;
    uint64_t length;
  };
  std::vector<Piece> pieces;
  extents_.ForEachPiece(driver_.BytesPerBlock(), offset, std::min(length, size - offset),
                        [&](uint64_t, uint64_t piece) {
                          pieces.push_back({offset, piece});
                          offset += piece;
                        });

  const uint32_t count = uint32_t(pieces.size());
  auto map = std::make_unique<uint8_t[]>(sizeof(uint64_t) + count * sizeof(Piece));
  memcpy(map.get(), &count, sizeof(count));
  memcpy(map.get() + sizeof(uint64_t), pieces.data(), count * sizeof(Piece));
  return map;
}

std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusFileObject::Backup(uint32_t options) {
  Flush();
  return std::make_unique<HFSPlusBackupObject>(driver_, record_.id, options);
}

}  // namespace hfsplus
