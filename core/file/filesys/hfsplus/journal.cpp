#include "core/file/filesys/hfsplus/journal.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/journal"};

constexpr uint64_t kSmallestJournal = 8 << 20;
constexpr uint64_t kLargestJournal = 512 << 20;
constexpr uint32_t kSmallestBlockList = 4096;
constexpr uint32_t kLargestBlockList = 128 << 10;
constexpr uint32_t kUnit = 512;  // the smallest sector of any disk
constexpr uint32_t kBytesAtOnce = 32 << 10;

class JournalChecksum {
 public:
  void Add(const void* data, size_t size) {
    for (const auto *byte = static_cast<const uint8_t*>(data), *end = byte + size; byte != end;)
      sum_ = (sum_ + *byte++) ^ sum_ << 8;
  }
  uint32_t Value() const { return ~sum_; }

 private:
  uint32_t sum_ = 0;
};

// Calculates the checksum of a header. The field that holds it counts as 0.
template <class Header>
uint32_t CalculateJournalChecksum(Header header) {
  header.checksum = 0;
  JournalChecksum checksum;
  checksum.Add(&header, sizeof(header));
  return checksum.Value();
}

}  // namespace

bool IsFromJournalKeeper(const VolumeHeader& header) {
  constexpr std::string_view kMark = "HFSJ";
  return std::equal(kMark.begin(), kMark.end(), header.last_mounted_version);
}

HFSPlusJournal::HFSPlusJournal(HFSPlusDriver& driver, const VolumeHeader& header,
                               HFSPlusReplayItemsMap& items)
    : driver_(driver) {
  ReadInfo(header);
  // A new journal holds nothing yet, not even a header.
  if (IsNew()) return;
  ReadHeader();
  Replay(items);
}

void HFSPlusJournal::MarkEmpty() {
  if (IsNew()) return SetUp();
  if (header_.start == header_.end) return;
  JournalHeader header = header_;
  header.start = header.end;
  WriteHeader(header);
}

// Gives a new journal its header, unless the last writer kept none: no data show whether it's still
// there.
void HFSPlusJournal::SetUp() {
  if (!IsFromJournalKeeper(*driver_.Header())) return;
  JournalHeader header{};
  header.magic = kJournalMagic;
  header.endian = kJournalEndian;
  header.size = info_.size;
  header.block_list_size = kLargestBlockList;
  header.header_size = driver_.BlockSize();
  header.start = header.end = header.header_size;
  WriteHeader(header);
  JournalInfoBlock info = info_;
  info.flags &= ~kJournalNeedsInitialisation;
  driver_.WriteVolume(&info, info_place_, sizeof(info));
  info_ = info;
}

// What the driver knows of the journal changes only when the disk has changed: after a refused
// write, all of this must run again.
void HFSPlusJournal::WriteHeader(JournalHeader header) {
  header.checksum = CalculateJournalChecksum(header);
  driver_.WriteVolume(&header, info_.offset, sizeof(header));
  header_ = header;
}

void HFSPlusJournal::ReadInfo(const VolumeHeader& header) {
  Require(header.journal_info_block != 0, kHere.At());
  Require(header.journal_info_block < header.total_blocks, kHere.At());
  info_place_ = uint64_t(header.journal_info_block) * header.block_size;
  driver_.ReadBytes(&info_, info_place_, sizeof(info_), driver_.DiskBlocksPerBlock(), 0);
  const uint64_t volume_size = uint64_t(header.total_blocks) * header.block_size;
  const auto is_outside = [&](uint64_t bytes) {
    return bytes < header.block_size || bytes >= volume_size;
  };
  const bool has_flags = info_.flags != 0 && info_.flags <= kAllJournalFlags;
  if ((is_outside(info_.offset) && is_outside(info_.size)) ||
      (!has_flags && !IsFromJournalKeeper(header))) {
    throw NoJournal(kHere.At());
  }
  if (info_.flags & kJournalOnOtherDevice) throw Common::Error(kHere.At(), Common::kNotSupported);
  Require(info_.flags & kJournalInVolume, kHere.At());
  Require(!is_outside(info_.offset), kHere.At());
  Require(info_.size <= kLargestJournal && info_.size < volume_size - info_.offset, kHere.At());
  if (info_.size < kSmallestJournal) throw Common::Error(kHere.At(), Common::kNotSupported);
}

void HFSPlusJournal::ReadHeader() {
  driver_.ReadBytes(&header_, info_.offset, sizeof(header_), driver_.DiskBlocksPerBlock(), 0);
  // Older machines have left journals with the other byte order.
  if (header_.magic == __builtin_bswap32(kJournalMagic)) {
    throw Common::Error(kHere.At(), Common::kNotSupported);
  }
  if (header_.magic != kJournalMagic && header_.endian != kJournalEndian) {
    throw NoJournal(kHere.At());
  }
  Require(header_.magic == kJournalMagic && header_.endian == kJournalEndian, kHere.At());
  Require(header_.checksum == CalculateJournalChecksum(header_), kHere.At());
  Require(header_.size == info_.size, kHere.At());
  Require(
      header_.block_list_size >= kSmallestBlockList && header_.block_list_size <= kLargestBlockList,
      kHere.At());
  Require(header_.header_size != 0 && header_.header_size % kUnit == 0 &&
              header_.header_size < header_.size,
          kHere.At());
  for (const uint64_t position : {header_.start, header_.end}) {
    Require(position >= header_.header_size && position < header_.size, kHere.At());
  }
}

void HFSPlusJournal::Replay(HFSPlusReplayItemsMap& items) {
  uint64_t walked = 0;
  for (uint64_t position = header_.start; position != header_.end;) {
    const uint64_t length = ReplayTransaction(position, items);
    if (length == 0) return;
    walked += length;
    Require(walked < RingSize(), kHere.At());
    position = Behind(position, length);
  }
}

// Notes what the transaction changed, and returns its length. When it didn't reach the disk whole,
// the volume is in the state before it, and the length is 0.
uint64_t HFSPlusJournal::ReplayTransaction(uint64_t position, HFSPlusReplayItemsMap& items) {
  BlockListHeader list;
  Read(&list, position, sizeof(list));
  Require(list.checksum == CalculateJournalChecksum(list), kHere.At());
  Require(list.block_count != 0 &&
              sizeof(list) + (list.block_count - 1) * sizeof(BlockInfo) <= header_.block_list_size,
          kHere.At());
  std::vector<BlockInfo> blocks(list.block_count - 1);
  Read(blocks.data(), Behind(position, sizeof(list)), blocks.size() * sizeof(BlockInfo));

  uint64_t length = header_.block_list_size;
  for (const BlockInfo& block : blocks) length += block.size;
  Require(length < RingSize(), kHere.At());
  uint64_t data = Behind(position, header_.block_list_size);
  if (list.flags & kBlocksHaveChecksums && !HasValidBlocks(blocks, data)) return 0;

  for (const BlockInfo& block : blocks) {
    if (block.number != kCancelledBlock) {
      const uint64_t volume_size = driver_.VolumeSize() * driver_.BlockSize();
      Require(block.number <= volume_size / header_.header_size, kHere.At());
      const uint64_t place = block.number * header_.header_size;
      Require(block.size <= volume_size - place, kHere.At());
      for (uint64_t done = 0; done < block.size;) {
        const auto piece = At(Behind(data, done), block.size - done);
        items.Add(place + done, piece);
        done += piece.length;
      }
    }
    data = Behind(data, block.size);
  }
  return length;
}

bool HFSPlusJournal::HasValidBlocks(const std::vector<BlockInfo>& blocks, uint64_t position) {
  const auto data = std::make_unique<uint8_t[]>(kBytesAtOnce);
  for (const BlockInfo& block : blocks) {
    JournalChecksum checksum;
    for (uint32_t done = 0; block.number != kCancelledBlock && done < block.size;) {
      const uint32_t size = std::min(block.size - done, kBytesAtOnce);
      Read(data.get(), Behind(position, done), size);
      checksum.Add(data.get(), size);
      done += size;
    }
    if (block.number != kCancelledBlock && checksum.Value() != block.checksum) return false;
    position = Behind(position, block.size);
  }
  return true;
}

HFSPlusReplayItemsMap::Item HFSPlusJournal::At(uint64_t position, uint64_t length) const {
  return {std::min<uint64_t>(length, header_.size - position), info_.offset + position};
}

uint64_t HFSPlusJournal::Behind(uint64_t position, uint64_t length) const {
  const uint64_t in_ring = (position - header_.header_size + length) % RingSize();
  return header_.header_size + in_ring;
}

void HFSPlusJournal::Read(void* to, uint64_t position, uint64_t length) {
  auto* bytes = static_cast<uint8_t*>(to);
  while (length) {
    const auto piece = At(position, length);
    driver_.ReadBytes(bytes, piece.source, piece.length, driver_.DiskBlocksPerBlock(), 0);
    bytes += piece.length;
    length -= piece.length;
    position = Behind(position, piece.length);
  }
}

}  // namespace hfsplus
