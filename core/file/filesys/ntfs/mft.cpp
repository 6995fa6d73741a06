#include "core/file/filesys/ntfs/mft.h"

#include <algorithm>
#include <cstring>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/joint_write.h"
#include "core/file/filesys/ntfs/update_sequence.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/mft"};

constexpr uint64_t kFirstFree = 24;  // those before it are kept for the system
constexpr uint64_t kGrowth = 64;     // records

RecordHeader& ChangeHeader(RecordBytes& record) {
  return *reinterpret_cast<RecordHeader*>(record.data());
}

// Makes a record without attributes. The old one's sequence number lives on.
RecordBytes MakeRecord(uint32_t size, uint16_t sequence_number, uint16_t flags) {
  RecordBytes record(size);
  RecordHeader& header = ChangeHeader(record);
  const uint32_t count = size / 512 + 1;
  memcpy(header.magic, "FILE", sizeof(header.magic));
  header.update_sequence_offset = sizeof(header);
  header.update_sequence_count = uint16_t(count);
  header.sequence_number = sequence_number ? sequence_number : 1;
  header.first_attribute = uint16_t((sizeof(header) + 2 * count + 7) / 8 * 8);
  header.flags = flags;
  header.used = header.first_attribute + sizeof(kRecordEnd);
  header.allocated = size;
  const little_uint64_t end(kRecordEnd);
  memcpy(&record[header.first_attribute], &end, sizeof(end));
  return record;
}

}  // namespace

Mft::Mft(NTFSDriver& driver, AttributeRef data, uint32_t record_size)
    : driver_(driver),
      data_(std::move(data)),
      record_size_(record_size),
      next_reserved_(kFirstUserRecord) {}

RecordBytes Mft::Read(uint64_t number) {
  RecordBytes record(record_size_);
  Require(number < data_->Size() / record_size_, kHere.At());
  data_->Read(number * record_size_, record_size_, record.data());
  UnpatchRecord(record, sizeof(RecordHeader));
  return record;
}

void Mft::OpenForChanges() {
  if (bitmap_) return;
  mirror_ = driver_.OpenSystemRecord(kMirrorRecord)->NeedAttribute(kData);
  // Both are walked to their ends, which must have a place on the disk.
  for (const AttributeRef& records : {data_, mirror_}) records->GetPosition(records->Size() - 1);
  const AttributeRef bits = driver_.OpenSystemRecord(kMftRecord)->NeedAttribute(kBitmap);
  bitmap_.emplace(bits, std::min(data_->Size() / record_size_, 8 * bits->Size()), kFirstFree);
}

RecordHeader Mft::ReadHeader(uint64_t number) {
  RecordHeader header{};
  data_->Read(number * record_size_, sizeof(header), &header);
  return header;
}

// Nothing leads yet to a record that was free, nor to that of a new file without a name.
WriteOrder Mft::OrderOf(uint64_t number, const RecordBytes& record) {
  const uint64_t base = HeaderOf(record).base_record;
  if (base != 0 && (base & kRecordNumber) == kMftRecord) return kWriteTableParts;
  const RecordHeader old = ReadHeader(number);
  const bool has_owner = old.links != 0 || old.base_record != 0;
  if (!(old.flags & kRecordInUse) || !has_owner) return FileSystemDriver::kWriteFirst;
  return HasCopy(number) ? kWriteTable : FileSystemDriver::kWriteNormally;
}

void Mft::Add(JointWrite& write, uint64_t number, RecordBytes& record) {
  OpenForChanges();
  const WriteOrder order = OrderOf(number, record);
  PatchRecord(record);
  write.Add(*data_, number * record_size_, record, order);
  if (HasCopy(number)) {
    write.Add(*mirror_, number * record_size_, record, kWriteTableCopy);
  }
  UnpatchRecord(record, sizeof(RecordHeader));
}

void Mft::Write(uint64_t number, RecordBytes& record) {
  JointWrite write;
  Add(write, number, record);
  write.Write();
}

// What can't be read stays as it is: of a torn record, the copy may be all that's left.
void Mft::RenewMirror() {
  OpenForChanges();
  const uint64_t count = std::min(mirror_->Size(), data_->Size()) / record_size_;
  for (uint64_t number = 0; number < count; ++number) {
    try {
      Read(number);
      RecordBytes record(record_size_);
      RecordBytes copy(record_size_);
      data_->Read(number * record_size_, record_size_, record.data());
      mirror_->Read(number * record_size_, record_size_, copy.data());
      if (copy != record) mirror_->Write(number * record_size_, record, kWriteTableCopy);
    } catch (const Common::Error& error) {
      const uint32_t code = error.Code();
      if (code != Common::kFileCorrupted.code && code != Common::kReadFailed.code) throw;
    }
  }
}

void Mft::WriteLater(uint64_t number, WriteOrder order) {
  const auto change = [&](Attribute& records, WriteOrder wanted) {
    for (uint32_t offset = 0; offset < record_size_; offset += records.PieceSize()) {
      records.GetPiece(number * record_size_ + offset).Change(wanted);
    }
  };
  change(*data_, order);
  if (HasCopy(number)) change(*mirror_, WriteOrder(order - 1));
}

std::optional<uint64_t> Mft::FindFree() {
  while (true) {
    const std::vector<Bitmap::Extent> found = bitmap_->Find(1);
    if (found.empty()) return std::nullopt;
    const uint64_t number = found[0].first;
    if (!IsInUse(number)) return number;
    bitmap_->Take(number);  // it stays as it is, although its bit said otherwise
  }
}

uint64_t Mft::NeedFree() {
  std::optional<uint64_t> number = FindFree();
  // Files that are made and removed in turns would make the table grow for good.
  if (!number && driver_.FreeRecords(kGrowth)) number = FindFree();
  if (!number) {
    try {
      Grow();
    } catch (const Common::Error& error) {
      if (error.Code() != Common::kDiskFull.code) throw;
    }
    number = FindFree();  // on a full disk perhaps one that was waiting to become free
  }
  if (!number) throw Common::Error(kHere.At(), Common::kDiskFull);
  return *number;
}

// Finds one of the records that every system keeps free. The table needs it when it must grow
// before there is a spare one: when another system has used them all.
uint64_t Mft::FindReserved() {
  for (; next_reserved_ < kFirstFree; ++next_reserved_) {
    if (!IsInUse(next_reserved_)) return next_reserved_;
  }
  throw Common::Error(kHere.At(), Common::kDiskFull);
}

void Mft::Grow() {
  const uint64_t present = data_->Size() / record_size_;
  const AttributeRef bits = driver_.OpenSystemRecord(kMftRecord)->NeedAttribute(kBitmap);
  const auto grow_by = [&](uint64_t count) {
    constexpr uint64_t kBitmapStep = 8;
    while (8 * bits->Size() < present + count) {
      bits->Write(bits->Size(), std::vector<uint8_t>(kBitmapStep));
    }
    std::vector<uint8_t> added;
    for (uint64_t i = 0; i < count; ++i) {
      RecordBytes record = MakeRecord(record_size_, 1, 0);
      PatchRecord(record);
      added.insert(added.end(), record.begin(), record.end());
    }
    data_->Write(present * record_size_, added);
    bitmap_->SetCount(present + count);
  };
  const uint64_t least = std::max<uint64_t>(1, driver_.ClusterSize() / record_size_);
  try {
    grow_by(std::max(least, kGrowth));
  } catch (const Common::Error& error) {
    if (error.Code() != Common::kDiskFull.code) throw;
    grow_by(least);
  }
}

RecordBytes Mft::Format(uint64_t number) {
  RecordBytes old(record_size_);
  data_->Read(number * record_size_, record_size_, old.data());
  return MakeRecord(record_size_, HeaderOf(old).sequence_number, kRecordInUse);
}

std::pair<uint64_t, RecordBytes> Mft::Take(bool own, bool first_own) {
  OpenForChanges();
  if (first_own && own) return {kMftExtensionRecord, Format(kMftExtensionRecord)};
  uint64_t number;
  if (own) {
    number = spare_ ? *spare_ : FindReserved();
  } else {
    if (!spare_) {
      const uint64_t spare = NeedFree();
      bitmap_->Take(spare);
      spare_ = spare;
    }
    number = NeedFree();
  }
  RecordBytes record = Format(number);
  bitmap_->Take(number);
  if (own) spare_.reset();
  if (number < kFirstFree) next_reserved_ = number + 1;
  return {number, std::move(record)};
}

void Mft::GiveBack(uint64_t number) {
  if (number >= kFirstUserRecord) next_reserved_ = std::min(next_reserved_, number);
  bitmap_->Free(number);
}

void Mft::GiveBackSpare() {
  if (spare_) GiveBack(*spare_);
  spare_.reset();
}

// Marks records as free. That may be repeated after a failure.
void Mft::Free(uint64_t first, uint64_t count) {
  OpenForChanges();
  for (uint64_t number = first; number < first + count; ++number) {
    if (number < kFirstUserRecord || !IsInUse(number)) continue;
    RecordBytes record = Read(number);
    RecordHeader& header = ChangeHeader(record);
    header.flags = header.flags & ~kRecordInUse;
    header.sequence_number = header.sequence_number + 1;
    Write(number, record);
  }
  const uint64_t start = std::max(first, kFirstFree);
  if (start < first + count) bitmap_->Free(start, first + count - start);
}

}  // namespace ntfs
