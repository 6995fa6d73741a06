/*
 * Answers questions about the volume from its system records and hands out file records and cached
 * pieces of clusters. GetRecord is the way to each record: it returns the object that somebody
 * already holds, or reads, checks and registers a new one. The bytes come from the file table, so
 * that must be open first. The free space is counted from the bitmap once and then kept as a
 * number, and the security descriptors are opened when first needed.
 */
#include "core/file/filesys/ntfs/driver.h"

#include <algorithm>
#include <bit>
#include <boost/smart_ptr/make_shared.hpp>
#include <cstring>

#include "core/file/filesys/ntfs/directory.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/secure_storage.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/driver"};

// "SYPR" tells or sets whether files of the system count as not existing.
struct ProtectionRequest : ioctl_request {
  uint8_t set;
  uint8_t value;
};

}  // namespace

std::unique_ptr<FileSystemDriver::DirectoryObject> NTFSDriver::OpenDirById(uint64_t id) {
  return std::make_unique<NTFSDirectory>(*this, id);
}

// An id is a whole file reference, so the record is opened to learn the bits above its number.
uint64_t NTFSDriver::GetRootId() {
  return OpenSystemRecord(kRootRecord)->GetFileReference();
}

void NTFSDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  // Counted once, since this reads the whole bitmap. TakeClusters and FreeClusters adjust the
  // number from then on.
  if (!free_clusters_) free_clusters_ = CountFreeClusters();
  *total = cluster_count_ * cluster_size_;
  *free = *available = *free_clusters_ * cluster_size_;
}

uint64_t NTFSDriver::CountFreeClusters() {
  constexpr uint32_t kPiece = 1 << 20;
  const AttributeRef bitmap = OpenSystemRecord(kBitmapRecord)->NeedAttribute(kData);
  const BufferPtr piece = NewBuffer(kPiece, BlockSize());
  uint64_t used = 0;
  for (uint64_t cluster = 0; cluster < cluster_count_; cluster += 8 * kPiece) {
    // A piece of 1 MiB covers 8388608 clusters. With 8388618 clusters the second pass has 10 bits
    // left, reads 2 bytes and keeps the low 2 bits of the last one.
    const auto bits = uint32_t(std::min<uint64_t>(cluster_count_ - cluster, 8 * kPiece));
    const uint32_t bytes = bits / 8 + (bits % 8 != 0);
    uint32_t done = 0;
    bitmap->ReadData(piece->data, cluster / 8, bytes, &done);
    Require(done == bytes, kHere.At());
    // The bits behind the last cluster are set.
    if (bits % 8) piece->data[bytes - 1] &= (1 << bits % 8) - 1;
    for (uint32_t i = 0; i < bytes; ++i) used += std::popcount(piece->data[i]);
  }
  return cluster_count_ - used;
}

void NTFSDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  uint32_t read = 0;
  if (const auto label = OpenSystemRecord(kVolumeRecord)->GetAttribute(kVolumeName)) {
    // `units` counts the closing zero too: a buffer of 32 gets at most 31 letters, or 62 bytes.
    // Without a label nothing is read and the string is empty.
    read = label->Read(0, 2 * (units - 1), buffer);
  }
  buffer[read / 2] = 0;
}

int NTFSDriver::CompareNames(const file_identifier& a, const file_identifier& b) {
  return upcase_->Compare(a.Name(), b.Name(), false);
}

void NTFSDriver::NormalizeName(std::u16string& name) {
  for (char16_t& letter : name) letter = upcase_->Upcase(letter);
}

void NTFSDriver::IOCTL(ioctl_request* request) {
  if (request->code != RequestCode("SYPR")) return FileSystemDriverWindows::IOCTL(request);
  // Only the code tells that the request is this longer struct, so whoever sends it must pass all
  // of it.
  auto& protection = static_cast<ProtectionRequest&>(*request);
  if (protection.set) {
    protects_system_files_ = protection.value;
  } else {
    protection.value = protects_system_files_;
  }
}

// Reads all pieces of a cluster at once.
FileSystemDriver::BufferRef NTFSDriver::GetPiece(uint64_t block, uint32_t size, bool no_read) {
  const uint32_t count = size / BlockSize();
  const uint32_t sectors = SectorsPerCluster();
  // Reading the whole cluster gains nothing if the piece is a cluster, is about to be overwritten
  // or is cached already.
  if (count == sectors || no_read || FindBuffer(block)) return GetBuffer(block, count, no_read);
  // `block` must be the start of a piece, or no piece matches it below. With 8 sectors to a
  // cluster and pieces of 2, block 20 gives the start 16 and the pieces 16, 18, 20 and 22.
  const uint64_t start = block / sectors * sectors;
  const BufferPtr cluster = NewBuffer(cluster_size_, BlockSize());
  ReadNoCache(cluster->data, start, sectors, sectors, 0);
  BufferRef wanted;
  for (uint32_t i = 0; i < sectors; i += count) {
    // A piece in the cache may hold changes that the disk doesn't have yet, so it isn't replaced.
    if (FindBuffer(start + i)) continue;
    BufferPtr piece = NewBuffer(size, BlockSize());
    memcpy(piece->data, cluster->data + i * BlockSize(), size);
    BufferRef inserted = InsertBuffer(std::move(piece), start + i, count);
    if (start + i == block) wanted = std::move(inserted);
  }
  return wanted;
}

RecordBytes NTFSDriver::ReadFileRecord(uint64_t number) {
  Require(!!mft_, kHere.At());  // the table must be found by its own first record
  return mft_->Read(number);
}

FileRecordRef NTFSDriver::GetRecord(uint64_t number) {
  const auto known = records_.find(number);
  // The map holds bare pointers that keep no record alive. An entry must go, through ForgetRecord,
  // before its record does.
  if (known != records_.end()) return known->second->shared_from_this();
  RecordBytes bytes = ReadFileRecord(number);
  CheckRecord(bytes, 0);
  const auto record = boost::make_shared<BaseFileRecord>(*this, number, std::move(bytes));
  Require(record->HasName(), kHere.At());
  records_[number] = record.get();
  return record;
}

FileRecordRef NTFSDriver::OpenFileRecord(uint64_t reference) {
  FileRecordRef record = GetRecord(reference & kRecordNumber);
  // The number alone would also match a later file in the same record. The upper bits, which
  // change when a record is used again, tell them apart.
  Require(record->GetFileReference() == reference, kHere.At());
  return record;
}

SecureStorage& NTFSDriver::GetSecureStorage() {
  if (!secure_storage_) {
    Require(version_ >= kVersion3, kHere.At());
    secure_storage_ = std::make_unique<SecureStorage>(OpenSystemRecord(kSecureRecord));
  }
  return *secure_storage_;
}

bool NTFSDriver::IsExcluded(uint64_t reference) const {
  // The list is compared with whole references, the bitmap below with record numbers alone.
  // Without a filter the list is empty and nothing is excluded.
  if (filter_.bits == 0) return std::ranges::binary_search(filter_.hidden, reference);
  const uint64_t number = reference & kRecordNumber;
  // A set bit shows the file: number 19 is bit 3 of byte 2. Records behind the end of the bitmap,
  // such as later ones, are hidden.
  return number >= filter_.bits || !(filter_.bitmap[number / 8] >> number % 8 & 1);
}

}  // namespace ntfs
