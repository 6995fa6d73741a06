#include "core/file/filesys/ntfs/backup_streams.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/file/filesys/ntfs/backup_format.h"
#include "core/file/filesys/ntfs/driver.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/backup_streams"};

constexpr uint64_t kLargestPiece = 2 << 20;

void AppendText(std::vector<uint8_t>& bytes, const std::u16string& text) {
  for (const char16_t unit : text) Append(bytes, little_uint16_t(unit));
}

std::u16string MakeDataStreamName(const std::u16string& name) {
  return u":" + name + u":$DATA";
}

std::vector<uint8_t> MakeHeader(uint32_t id, uint32_t attributes, uint64_t size,
                                const std::u16string& name) {
  WinStreamHeader header{};
  header.id = id;
  header.attributes = attributes;
  header.size = size;
  header.name_size = uint32_t(name.size() * sizeof(char16_t));
  std::vector<uint8_t> bytes;
  Append(bytes, header);
  AppendText(bytes, name);
  return bytes;
}

uint8_t Log2(uint64_t size) {
  return uint8_t(std::bit_width(size) - 1);
}

}  // namespace

BackupRecord::BackupRecord(uint32_t piece_kind, std::vector<uint8_t> bytes)
    : bytes_(std::move(bytes)) {
  kind = piece_kind;
  size = uint32_t(bytes_.size());
}

uint32_t BackupRecord::Read(void* buffer, uint32_t) {
  std::ranges::copy(bytes_, static_cast<uint8_t*>(buffer));
  kind = 0;
  return size;
}

std::vector<uint8_t> MakeWinStream(uint32_t id, uint32_t attributes, Bytes data) {
  std::vector<uint8_t> record = MakeHeader(id, attributes, data.size(), {});
  record.insert(record.end(), data.begin(), data.end());
  return record;
}

BackupDataStream::BackupDataStream(const std::u16string& name, uint64_t length,
                                   std::map<uint64_t, uint64_t> ranges, uint32_t block_size,
                                   Source source)
    : name_(name.empty() ? name : MakeDataStreamName(name)),
      ranges_(std::move(ranges)),
      block_size_(block_size),
      source_(std::move(source)) {
  // An empty range tells the length of a stream that ends in a hole.
  if (ranges_.empty() || ranges_.rbegin()->first + ranges_.rbegin()->second != length) {
    ranges_[length] = 0;
  }
  is_sparse_ = ranges_.size() > 1 || ranges_.begin()->first != 0;
  header_ = MakeHeader(name.empty() ? kPlainData : kAlternateData, is_sparse_ * kSparseStream,
                       is_sparse_ ? 0 : length, name_);
  Announce();
}

void BackupDataStream::Announce() {
  if (header_.empty() && position_ == end_ && !ranges_.empty()) {
    const auto [start, length] = *ranges_.begin();
    ranges_.erase(ranges_.begin());
    position_ = start;
    end_ = start + length;
    if (is_sparse_) {
      header_ = MakeHeader(kSparseBlock, kSparseStream, sizeof(uint64_t) + length, name_);
      Append(header_, little_uint64_t(start));
    }
  }
  kind = header_.empty() && position_ == end_ ? 0 : uint32_t(kWinStreamsPiece);
  size = header_.empty() ? uint32_t(std::min(end_ - position_, kLargestPiece))
                         : uint32_t(header_.size());
  alignment = header_.empty() ? block_size_ : 1;
}

uint32_t BackupDataStream::Read(void* buffer, uint32_t) {
  uint32_t done = 0;
  if (!header_.empty()) {
    done = uint32_t(header_.size());
    std::ranges::copy(std::exchange(header_, {}), static_cast<uint8_t*>(buffer));
  } else {
    source_(buffer, position_, size, &done);
    if (done == 0) throw Common::Error(kHere.At(), Common::kReadFailed);
    position_ += done;
  }
  Announce();
  return done;
}

std::vector<uint8_t> MakeEFSFile(Bytes keys) {
  EFSFileHeader file{};
  file.version = 0x100;
  file.letters = kEFSFile;
  EFSStreamHeader stream{};
  stream.length = sizeof(stream) + sizeof(kEFSKeysName);
  stream.letters = kEFSStream;
  stream.name_size = sizeof(kEFSKeysName);
  EFSDataHeader data{};
  data.length = uint32_t(sizeof(data) + keys.size());
  data.letters = kEFSData;
  std::vector<uint8_t> bytes;
  Append(bytes, file);
  Append(bytes, stream);
  Append(bytes, little_uint16_t(kEFSKeysName));
  Append(bytes, data);
  bytes.insert(bytes.end(), keys.begin(), keys.end());
  return bytes;
}

BackupEFSDataStream::BackupEFSDataStream(BaseFileRecord& record, const std::u16string& name)
    : data_(record.NeedAttribute(kData, name)),
      ranges_(data_->GetAllocationMap(0, data_->Size())),
      block_size_(record.Driver().BlockSize()) {
  if (ranges_ != std::map<uint64_t, uint64_t>{{0, data_->Size()}}) {
    const auto& first = static_cast<const NonresidentHeader&>(*record.GetPart(kData, name, 0));
    Require(first.compression_unit < 32, kHere.At());
    unit_size_ = uint64_t(data_->ClusterSize()) << first.compression_unit;
  }
  const std::u16string saved_name = MakeDataStreamName(name);
  EFSStreamHeader header{};
  header.letters = kEFSStream;
  header.name_size = uint32_t(saved_name.size() * sizeof(char16_t));
  header.length = sizeof(header) + header.name_size;
  Append(header_, header);
  AppendText(header_, saved_name);
  Announce();
}

void BackupEFSDataStream::Announce() {
  kind = kEFSStreamsPiece;
  if (!header_.empty()) {
    size = uint32_t(header_.size());
    return;
  }
  if (position_ >= data_->Size()) {
    kind = 0;
    return;
  }
  const auto next = ranges_.upper_bound(position_);
  uint64_t end = next == ranges_.end() ? data_->Size() : next->first;
  is_hole_ = true;
  if (next != ranges_.begin()) {
    const auto& [start, length] = *std::prev(next);
    is_hole_ = position_ >= start + length;
    if (!is_hole_) end = start + length;
  }
  const uint64_t blocks = (end - position_ + block_size_ - 1) / block_size_;
  length_ = std::min(blocks * block_size_, kLargestPiece);
  // The header has room for so many units.
  const uint64_t most_units = (block_size_ - sizeof(EFSBlockHeader)) / sizeof(uint32_t);
  if (unit_size_) length_ = std::min(length_, most_units * unit_size_);
  size = block_size_ + (is_hole_ ? 0 : uint32_t(length_));
  alignment = block_size_;
}

void BackupEFSDataStream::DescribeBlock(uint8_t* to) const {
  EFSBlockHeader header{};
  header.length = size;
  header.letters = kEFSData;
  header.offset = position_;
  header.data_offset = block_size_ - sizeof(EFSDataHeader);
  header.size = header.size_again = uint32_t(std::min(length_, data_->Size() - position_));
  header.cluster_shift = Log2(data_->ClusterSize());
  header.unit_shift = header.unit_shift_again =
      unit_size_ ? Log2(unit_size_) : header.cluster_shift;
  header.version = 1;
  std::vector<little_uint32_t> units;
  if (unit_size_ == 0) {
    units.emplace_back(uint32_t(length_));
  } else {
    units.resize(length_ / unit_size_, little_uint32_t(is_hole_ ? 0 : uint32_t(unit_size_)));
    if (length_ % unit_size_) units.emplace_back(uint32_t(length_ % unit_size_));
  }
  header.units = uint16_t(units.size());
  memset(to, 0, block_size_);
  memcpy(to, &header, sizeof(header));
  memcpy(to + sizeof(header), units.data(), units.size() * sizeof(units[0]));
}

uint32_t BackupEFSDataStream::Read(void* buffer, uint32_t) {
  auto* const to = static_cast<uint8_t*>(buffer);
  const uint32_t done = size;
  if (!header_.empty()) {
    std::ranges::copy(std::exchange(header_, {}), to);
  } else {
    DescribeBlock(to);
    if (!is_hole_) data_->ReadSectors(to + block_size_, position_, uint32_t(length_));
    position_ += length_;
  }
  Announce();
  return done;
}

}  // namespace ntfs
