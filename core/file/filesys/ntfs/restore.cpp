/*
 * Puts a saved file back from pieces that may be cut at any byte. RestoreObject::Write sorts them
 * by kind; Collect gathers headers and small values across calls, and nothing is applied until
 * such a value is whole. RestoreWinStreams goes through records in turns of Begin, Take and
 * Finish, and sends stream contents through RestoredData, which keeps the position. End must come
 * last, to refuse values and records that broke off.
 */
#include "core/file/filesys/ntfs/restore.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <cstring>

#include "core/file/filesys/ntfs/backup_format.h"
#include "core/file/filesys/ntfs/descriptor.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/names.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/filesys/ntfs/secure_storage.h"
#include "core/file/filesys/ntfs/times.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/restore"};

constexpr uint32_t kLongestName = 1024;  // of a stream as it's saved, in bytes
constexpr uint32_t kDropped = 0;         // in place of a record's id

// Moves bytes from the front of `from` to `to` until that has `wanted`, as far as there are any.
// Returns whether it has them.
bool Collect(std::vector<uint8_t>& to, size_t wanted, Bytes& from) {
  // The inner minimum keeps the difference from wrapping when `to` already has more than is
  // wanted. So callers can repeat their steps from the start on each call: with 5 of 8 bytes
  // there, 3 more are moved.
  const size_t moved = std::min(wanted - std::min(wanted, to.size()), from.size());
  to.insert(to.end(), from.begin(), from.begin() + moved);
  from = from.subspan(moved);
  return to.size() >= wanted;
}

// Returns the name of a data stream that was saved as ":name:$DATA", or nothing for the unnamed
// one.
std::u16string ExtractDataStreamName(const std::u16string& saved_name) {
  constexpr std::u16string_view kType = u":$DATA";
  if (saved_name.empty()) return {};
  // ":$DATA" alone passes the tests for beginning and end, but is too short for both colons.
  // "::$DATA" is accepted, and gives the unnamed stream.
  Require(saved_name.starts_with(u':') && saved_name.size() > kType.size() &&
              saved_name.ends_with(kType),
          kHere.At());
  // ":name:$DATA" has 11 letters, so 11 - 6 - 1 = 4 are taken from the second on.
  const std::u16string name = saved_name.substr(1, saved_name.size() - kType.size() - 1);
  Require(name.find(u':') == name.npos && name.size() <= kMaxNameLength, kHere.At());
  return name;
}

}  // namespace

RestoredData::RestoredData(NTFSFileObject& file, const std::u16string& saved_name) : file_(file) {
  const std::u16string name = ExtractDataStreamName(saved_name);
  is_unnamed_ = name.empty();
  // A directory can't take unnamed data, but named streams are accepted.
  Require(!is_unnamed_ || !file.Record().IsDirectory(), kHere.At());
  data_ = file.Record().GetAttribute(kData, name);
  if (!data_) data_ = file.Record().CreateAttribute(kData, name);
}

void RestoredData::Clear() {
  if (data_->Size() == 0) return;
  data_->SetSize(0);
  TellSize();
}

void RestoredData::Seek(uint64_t position) {
  position_ = position;
  // Moving past the end makes the stream longer, even if nothing is written there: with 100 bytes,
  // Seek(4096) leaves a size of 4096. Moving back never shortens it.
  if (position <= data_->Size()) return;
  data_->SetSize(position);
  TellSize();
}

void RestoredData::Write(Bytes bytes) {
  if (bytes.empty()) return;
  uint32_t done = 0;
  data_->WriteData(bytes.data(), position_, uint32_t(bytes.size()), &done);
  // Position and size take in what was written before a short write raises.
  position_ += done;
  TellSize();
  if (done < bytes.size()) throw Common::Error(kHere.At(), Common::kDiskFull);
}

// Directories tell the size of the unnamed stream only.
void RestoredData::TellSize() {
  if (is_unnamed_) file_.UpdateDataInfo(*data_);
}

// Can stop at any byte, as start_, left_ and has_begun_ hold the state until the next call.
void RestoreWinStreams::Write(Bytes bytes) {
  while (!bytes.empty()) {
    if (!has_begun_) {
      if (!Collect(start_, sizeof(WinStreamHeader), bytes)) return;
      const uint32_t name_size = At<WinStreamHeader>(start_, 0, kHere.At()).name_size;
      // Checked before the name is collected, so a damaged size can't make start_ grow without
      // limit.
      Require(name_size <= kLongestName && name_size % sizeof(char16_t) == 0, kHere.At());
      if (!Collect(start_, sizeof(WinStreamHeader) + name_size, bytes)) return;
      Begin();
    }
    // A record without contents comes here with an empty piece and is finished at once, even if no
    // bytes are left.
    const Bytes piece = bytes.first(size_t(std::min<uint64_t>(left_, bytes.size())));
    Take(piece);
    left_ -= piece.size();
    bytes = bytes.subspan(piece.size());
    if (left_ == 0) Finish();
  }
}

void RestoreWinStreams::Begin() {
  const WinStreamHeader& header = At<WinStreamHeader>(start_, 0, kHere.At());
  id_ = header.id;
  // Take and Finish do nothing for a dropped record, but left_ still counts its bytes, so the next
  // header is found.
  if (id_ == kSecurityData && options_ & kOwnSecurity) id_ = kDropped;
  std::u16string name(header.name_size / sizeof(char16_t), 0);
  memcpy(name.data(), &header + 1, header.name_size);
  switch (id_) {
    case kPlainData:
    case kAlternateData:
      data_.emplace(file_, name);
      data_->Clear();
      break;
    // The block may continue a stream that an earlier record began, so that isn't cleared. Its
    // contents start with 8 bytes of position, which is why they can't be shorter.
    case kSparseBlock:
      Require(header.size >= sizeof(uint64_t), kHere.At());
      data_.emplace(file_, name);
      break;
    case kSecurityData:
      // Descriptors and reparse data are gathered whole in memory, so their sizes are limited
      // before the first byte is taken.
      Require(header.size <= kMaxDescriptorSize, kHere.At());
      break;
    case kReparseData:
      Require(header.size >= sizeof(ReparseHeader) && header.size <= kMaxReparseSize, kHere.At());
      break;
  }
  left_ = header.size;
  has_begun_ = true;
}

void RestoreWinStreams::Take(Bytes bytes) {
  switch (id_) {
    case kSparseBlock:
      // The position may itself come in parts. Once value_ has its 8 bytes, later pieces go
      // straight to the data.
      if (value_.size() < sizeof(uint64_t)) {
        if (!Collect(value_, sizeof(uint64_t), bytes)) return;
        data_->Seek(boost::endian::load_little_u64(value_.data()));
      }
      [[fallthrough]];
    case kPlainData:
    case kAlternateData:
      return data_->Write(bytes);
    case kSecurityData:
    case kReparseData:
      value_.insert(value_.end(), bytes.begin(), bytes.end());
  }
}

// Descriptors and reparse data are applied only here, when they are complete; stream contents have
// been written already. Clearing everything readies the object for the next record's header.
void RestoreWinStreams::Finish() {
  if (id_ == kSecurityData) {
    Require(value_.empty() || IsSecurityDescriptor(value_), kHere.At());
    file_.SetSecurityDescriptor(value_);
  }
  if (id_ == kReparseData) file_.SetReparsePoint(value_);
  start_.clear();
  value_.clear();
  data_.reset();
  has_begun_ = false;
}

void DroppedAttributes::Write(Bytes bytes) {
  // macOS marks compressed files with this attribute. Dropping it would lose the contents without
  // notice, so such files are refused.
  constexpr char kCompressedContents[] = "com.apple.decmpfs";
  // The loop ends only when the bytes run out or an attribute is refused. Values are skipped
  // without being stored, across calls if need be.
  while (true) {
    const auto skipped = size_t(std::min<uint64_t>(value_left_, bytes.size()));
    value_left_ -= skipped;
    bytes = bytes.subspan(skipped);
    if (!Collect(start_, sizeof(ExtendedAttributeHeader), bytes)) return;
    // A copy, not a reference: collecting the name makes start_ grow, which can move its buffer.
    const auto header = At<ExtendedAttributeHeader>(start_, 0, kHere.At());
    if (!Collect(start_, sizeof(header) + header.name_size, bytes)) return;
    // The saved name is compared as a C string, so it gets a closing zero.
    start_.push_back(0);
    if (strcmp(reinterpret_cast<char*>(&start_[sizeof(header)]), kCompressedContents) == 0) {
      throw Common::Error(kHere.At(), Common::kNotSupported);
    }
    value_left_ = header.value_size;
    start_.clear();
  }
}

RestoreObject::RestoreObject(const NTFSFileObject& file, uint32_t options)
    : file_(file), options_(options), win_streams_(file_, options) {
  if (!(options & kOwnTimes)) file_.KeepTimes();
}

// Returns how many bytes were used. Attributes that come as 3 bytes and 3 more give 3, then 1, and
// are set in the second call; what follows gives 0.
uint32_t RestoreObject::Write(uint32_t kind, const void* data, uint32_t count) {
  Bytes bytes{static_cast<const uint8_t*>(data), count};
  switch (kind) {
    case kAttributesPiece:
      if (attributes_.size() < sizeof(uint32_t) && Collect(attributes_, sizeof(uint32_t), bytes)) {
        file_.SetDOSAttributes(boost::endian::load_little_u32(attributes_.data()));
      }
      return count - uint32_t(bytes.size());
    case kFileTimesPiece:
      // Times are collected even if they won't be set, so the returned count and the check in End
      // are the same either way.
      if (times_.size() < sizeof(FileTimes) && Collect(times_, sizeof(FileTimes), bytes) &&
          !(options_ & kOwnTimes)) {
        const auto& times = *reinterpret_cast<const FileTimes*>(times_.data());
        const auto time = [](uint64_t saved) {
          // Zero is passed on as zero, not converted like a time.
          return saved ? FromMilliseconds(int64_t(saved)) : 0;
        };
        file_.SetTime(time(times.modification), time(times.creation), 0);
      }
      return count - uint32_t(bytes.size());
    case kWinStreamsPiece:
      win_streams_.Write(bytes);
      return count;
    case kEFSStreamsPiece:
      // Only the system that encrypted the file could take it back.
      throw Common::Error(kHere.At(), Common::kDecipherFailed);
    case kPosixPiece:
      // Links and devices of other systems would become empty files.
      if (posix_record_.size() < sizeof(PosixRecord) &&
          Collect(posix_record_, sizeof(PosixRecord), bytes)) {
        const uint32_t type = At<PosixRecord>(posix_record_, 0, kHere.At()).type;
        if (type != kPlainFile && type != kDirectory) {
          throw Common::Error(kHere.At(), Common::kNotSupported);
        }
      }
      return 0;
    case kExtendedAttributesPiece:
      dropped_attributes_.Write(bytes);
      return 0;
    case kPlainStreamsPiece:
      if (file_.Record().IsDirectory()) return 0;
      // Stays open between calls, so each piece goes on where the last one ended.
      if (!plain_data_) plain_data_.emplace(file_, u"");
      plain_data_->Write(bytes);
      return count;
    default:
      return 0;
  }
}

// What came must have come whole.
void RestoreObject::End() {
  // Collect never goes beyond the full size, so a remainder of zero means that the value came
  // whole or not at all.
  Require(attributes_.size() % sizeof(uint32_t) == 0 && times_.size() % sizeof(FileTimes) == 0 &&
              !win_streams_.IsInRecord(),
          kHere.At());
}

}  // namespace ntfs
