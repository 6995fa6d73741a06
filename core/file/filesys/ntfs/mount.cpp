#include <algorithm>
#include <bit>
#include <boost/endian/conversion.hpp>
#include <boost/smart_ptr/make_shared.hpp>
#include <cstring>

#include "core/file/filesys/ntfs/bitmap.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/extend_index.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/secure_storage.h"
#include "core/file/filesys/ntfs/update_sequence.h"

// What is checked and read before a volume counts as mounted.

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/mount"};

constexpr uint64_t kMaxClusterSize = 0x200000;
constexpr uint32_t kMaxUpcaseSize = 0x20000;

// Decodes the size of records or index blocks.
uint32_t DecodeSize(int8_t stored, uint64_t cluster_size) {
  Require(stored != 0 && stored >= -16, kHere.At());
  const uint64_t size = stored > 0 ? stored * cluster_size : uint64_t(1) << -stored;
  Require(std::has_single_bit(size) && size >= 512 && size <= 65536, kHere.At());
  return uint32_t(size);
}

}  // namespace

NTFSDriver::Filter::Filter(const uint8_t* data, uint32_t size) : bits(size) {
  constexpr uint8_t kListMark[] = {0x00, 0x6B, 0x41, 0x86};
  constexpr uint32_t kMarkBits = 8 * sizeof(kListMark);
  if (bits < kMarkBits || memcmp(data, kListMark, sizeof(kListMark)) != 0) {
    bitmap = {data, bits / 8 + (bits % 8 != 0)};
    return;
  }
  Require((bits - kMarkBits) % 64 == 0, kHere.At());
  hidden.resize((bits - kMarkBits) / 64);
  for (size_t i = 0; i < hidden.size(); ++i) {
    hidden[i] = boost::endian::load_little_u64(data + sizeof(kListMark) + 8 * i);
    Require(i == 0 || hidden[i] > hidden[i - 1], kHere.At());
  }
  bits = 0;
}

NTFSDriver::NTFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
                       uint32_t cache_key, const uint8_t* first_block, const uint8_t* filter,
                       uint32_t filter_size)
    : FileSystemDriverWindows(disk, partition_start, volume_size, cache_key),
      filter_(filter, filter_size) {
  if (BlockSize() < 512) throw NotThisFileSystem(kHere.At());
  ReadBootSector(*reinterpret_cast<const BootSector*>(CopyFirstBlock(first_block)->data));
  OpenMft();
  ReadUpcaseTable();
  const auto volume = OpenSystemRecord(kVolumeRecord)->NeedAttribute(kVolumeInformation);
  const std::vector<uint8_t> value = volume->ReadAll(record_size_);
  const auto& information = At<VolumeInformation>(value, 0, kHere.At());
  version_ = information.major_version << 8 | information.minor_version;
}

void NTFSDriver::ReadBootSector(const BootSector& boot) {
  if (memcmp(boot.system, "NTFS    ", sizeof(boot.system)) != 0) {
    throw NotThisFileSystem(kHere.At());
  }
  Require(boot.sector_size == BlockSize(), kHere.At());
  const uint32_t stored = boot.sectors_per_cluster;
  const uint64_t sectors = stored <= 224 ? stored : uint64_t(1) << (256 - stored);
  Require(std::has_single_bit(sectors) && sectors * BlockSize() <= kMaxClusterSize, kHere.At());
  cluster_size_ = uint32_t(sectors * BlockSize());
  cluster_count_ = boot.sectors / sectors;
  Require(cluster_count_ <= VolumeSize() / sectors, kHere.At());
  record_size_ = DecodeSize(boot.record_size, cluster_size_);
  index_block_size_ = DecodeSize(boot.index_block_size, cluster_size_);

  mft_cluster_ = boot.mft_cluster;
  const uint64_t mirror = boot.mirror_cluster;
  Require(mft_cluster_ && mirror && mft_cluster_ != mirror, kHere.At());
  const uint64_t record_clusters = (record_size_ + cluster_size_ - 1) / cluster_size_;
  Require(mft_cluster_ < cluster_count_ && record_clusters <= cluster_count_ - mft_cluster_,
          kHere.At());
}

// The table's first record tells where the table lies.
void NTFSDriver::OpenMft() {
  RecordBytes first(record_size_);
  const uint32_t piece_size = PieceSize(record_size_);
  for (uint32_t offset = 0; offset < record_size_; offset += piece_size) {
    const uint64_t block = mft_cluster_ * SectorsPerCluster() + offset / BlockSize();
    memcpy(&first[offset], GetPiece(block, piece_size, false).Data(),
           std::min(piece_size, record_size_ - offset));
  }
  UnpatchRecord(first, sizeof(RecordHeader));
  CheckRecord(first, 0);
  const auto record = boost::make_shared<BaseFileRecord>(*this, kMftRecord, std::move(first));
  records_[kMftRecord] = record.get();
  mft_ = std::make_unique<Mft>(*this, record->NeedAttribute(kData), record_size_);
}

void NTFSDriver::ReadUpcaseTable() {
  const AttributeRef data = OpenSystemRecord(kUpcaseRecord)->NeedAttribute(kData);
  Require(data->Size() <= kMaxUpcaseSize, kHere.At());
  std::vector<char16_t> letters(data->Size() / 2);
  uint32_t done = 0;
  data->ReadData(letters.data(), 0, uint32_t(2 * letters.size()), &done);
  upcase_.emplace(std::move(letters));
}

}  // namespace ntfs
