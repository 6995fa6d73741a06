#include "core/file/filesys/hfsplus/backup.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/framework/backup_records.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/backup"};

using boost::endian::little_uint16_t;

constexpr uint32_t kPieceSize = 64 << 10;
constexpr uint32_t kLongestTarget = 1024;        // of a link, in bytes as stored and as saved
constexpr uint32_t kLongestAttributeName = 127;  // in bytes of UTF-8
constexpr uint32_t kLargestInline = 32768;       // value of an attribute without a fork

[[noreturn]] void RaiseBackupFailed(const Common::ErrorLocation& at) {
  throw Common::Error(at, Common::kBackupFailed);
}

}  // namespace

HFSPlusBackupObject::HFSPlusBackupObject(HFSPlusDriver& driver, uint32_t id, uint32_t options)
    : driver_(driver) {
  CatalogFileRecord record = driver.Catalog().FindByFileID(id);
  if (IsHardLinkFile(record)) record = driver.Catalog().FindIndirectNodeFileFor(record);

  std::vector<uint8_t> attributes;
  Append(attributes, little_uint32_t(IsFolder(record) ? kSavedDirectory : 0));
  Add(kAttributesPiece, std::move(attributes));

  std::unique_ptr<CompressedFile> compressed;
  if (!IsFolder(record) && !IsSymbolicLink(record) && !IsDeviceNode(record)) {
    if (IsCompressionLost(driver, record)) throw Common::Error(kHere.At(), Common::kFileNotFound);
    compressed = ReadCompressionHeader(driver, record);
    // A file that was compressed in a way unknown here is saved as it lies on the volume.
    if (compressed && compressed->type == 0) compressed.reset();
    if (!(options & kWithoutData)) AddContents(record, compressed.get());
  }
  AddPosixAttributes(record);

  std::vector<uint8_t> times;
  Append(times, FileTimes{little_uint64_t(uint64_t(FromHFSTime(record.content_mod_date))),
                          little_uint64_t(uint64_t(FromHFSTime(record.create_date)))});
  Add(kFileTimesPiece, std::move(times));
  AddExtendedAttributes(record, compressed != nullptr);
  Announce();
}

void HFSPlusBackupObject::Add(uint32_t item_kind, std::vector<uint8_t> bytes) {
  if (bytes.empty()) return;
  const uint64_t bytes_size = bytes.size();
  items_.push_back({item_kind, std::move(bytes), bytes_size, {}, {}});
}

// Adds a fork. It's read by whole blocks into a buffer of one piece, so that a block may not be
// larger.
void HFSPlusBackupObject::AddFork(uint32_t item_kind, ExtentsArray extents, uint64_t fork_size) {
  if (fork_size == 0) return;
  if (driver_.BytesPerBlock() > kPieceSize) RaiseBackupFailed(kHere.At());
  Require(fork_size <= uint64_t(extents.TotalBlocks()) * driver_.BytesPerBlock(), kHere.At());
  items_.push_back({item_kind, {}, fork_size, std::move(extents), {}});
}

void HFSPlusBackupObject::AddContents(const CatalogFileRecord& record,
                                      const CompressedFile* compressed) {
  if (!compressed) {
    return AddFork(kPlainStreamsPiece,
                   driver_.ExtentsOverflow().ExtentsForFile(record.id, kDataFork, record.data_fork),
                   record.data_fork.logical_size);
  }
  auto content = std::make_unique<CompressedContent>(driver_, record, *compressed);
  const uint64_t content_size = content->Size();
  if (content_size == 0) return;
  items_.push_back({kPlainStreamsPiece, {}, content_size, {}, std::move(content)});
}

void HFSPlusBackupObject::AddPosixAttributes(const CatalogFileRecord& record) {
  std::vector<uint8_t> bytes(sizeof(PosixRecord));
  if (IsDeviceNode(record)) {
    Append(bytes, little_uint32_t(record.permissions.special >> 16));
    Append(bytes, little_uint32_t(record.permissions.special & 0xFFFF));
  } else if (IsSymbolicLink(record)) {
    const std::u16string target = ReadLinkTarget(record);
    Append(bytes, little_uint16_t(uint16_t(target.size() * sizeof(char16_t))));
    for (const char16_t unit : target) Append(bytes, little_uint16_t(unit));
    Append(bytes, little_uint16_t(0));
  }
  auto& posix = *reinterpret_cast<PosixRecord*>(bytes.data());
  posix.length = uint32_t(bytes.size());
  // The type of a folder doesn't come from its mode, which may never have been set.
  posix.type = IsFolder(record) ? kDirectory : PosixFileType(record.permissions.file_mode);
  posix.owner = record.permissions.owner_id;
  posix.group = record.permissions.group_id;
  posix.permissions = record.permissions.file_mode;
  Add(kPosixPiece, std::move(bytes));
}

std::u16string HFSPlusBackupObject::ReadLinkTarget(const CatalogFileRecord& record) {
  const uint64_t target_size = record.data_fork.logical_size;
  if (target_size == 0) RaiseBackupFailed(kHere.At());
  Require(target_size <= kLongestTarget, kHere.At());
  std::string text(target_size, '\0');
  driver_.ReadFork(driver_.ExtentsOverflow().ExtentsForFile(record.id, kDataFork, record.data_fork),
                   text.data(), 0, text.size());
  std::u16string target;
  Common::Utf8ToUtf16(target, text.c_str());
  if (target.empty() || target.size() * sizeof(char16_t) > kLongestTarget) {
    RaiseBackupFailed(kHere.At());
  }
  return target;
}

void HFSPlusBackupObject::AddAttributeHeader(const std::u16string& name, uint64_t value_size) {
  std::string text;
  Common::Utf16ToUtf8(text, name.data(), uint32_t(name.size()));
  if (text.size() > kLongestAttributeName) RaiseBackupFailed(kHere.At());
  std::vector<uint8_t> bytes;
  Append(bytes, ExtendedAttributeHeader{little_uint16_t(uint16_t(text.size() + 1)),
                                        little_uint64_t(value_size)});
  bytes.insert(bytes.end(), text.c_str(), text.c_str() + text.size() + 1);
  Add(kExtendedAttributesPiece, std::move(bytes));
}

void HFSPlusBackupObject::AddExtendedAttributes(const CatalogFileRecord& record,
                                                bool is_compressed) {
  // The Finder has 16 bytes for all kinds of entries, and 16 that each kind uses in its own way.
  constexpr size_t kFinderInfo = offsetof(CatalogRecord, finder_type);
  constexpr size_t kFinderInfoSize = offsetof(CatalogRecord, text_encoding) - kFinderInfo;
  AddAttributeHeader(u"com.apple.FinderInfo", kFinderInfoSize);
  const Bytes finder_info = BytesOf(record).subspan(kFinderInfo, kFinderInfoSize);
  Add(kExtendedAttributesPiece, {finder_info.begin(), finder_info.end()});

  // The resource fork of a compressed file may hold its contents, which are saved already.
  if (record.resource_fork.total_blocks != 0 && !is_compressed) {
    const HFSPlusForkData& fork = record.resource_fork;
    AddAttributeHeader(u"com.apple.ResourceFork", fork.logical_size);
    AddFork(kExtendedAttributesPiece,
            driver_.ExtentsOverflow().ExtentsForFile(record.id, kResourceFork, fork),
            fork.logical_size);
  }

  AttributesFile& attributes = driver_.Attributes();
  for (const std::u16string& name : attributes.GetAttributeNamesForFileId(record.id)) {
    if (is_compressed && name == kCompressionAttribute) continue;
    const RecordPosition attribute = attributes.GetAttributeForFileIdByName(record.id, name);
    Require(bool(attribute), kHere.At());
    if (attribute.As<big_uint32_t>() == kInlineAttribute) {
      const uint32_t value_size = attribute.As<InlineAttributeRecord>().size;
      Require(value_size <= kLargestInline, kHere.At());
      attribute.CheckSize(sizeof(InlineAttributeRecord) + value_size);
      AddAttributeHeader(name, value_size);
      const Bytes value = attribute.Data().subspan(sizeof(InlineAttributeRecord), value_size);
      Add(kExtendedAttributesPiece, {value.begin(), value.end()});
    } else {
      ExtentsArray extents = attributes.GetAttributeExtents(attribute);
      const uint64_t value_size = attribute.As<ForkAttributeRecord>().fork.logical_size;
      AddAttributeHeader(name, value_size);
      AddFork(kExtendedAttributesPiece, std::move(extents), value_size);
    }
  }
}

// Tells the reader what the next piece will be.
void HFSPlusBackupObject::Announce() {
  kind = items_.empty() ? 0 : items_.front().kind;
  if (kind == 0) return;
  const Item& item = items_.front();
  const bool is_fork = item.extents.Count() != 0;
  size = item.bytes.empty() ? kPieceSize : uint32_t(item.bytes.size());
  alignment = is_fork ? driver_.BytesPerBlock() : 1;
}

uint32_t HFSPlusBackupObject::Read(void* buffer, uint32_t) {
  if (items_.empty()) RaiseBackupFailed(kHere.At());
  Item& item = items_.front();
  uint64_t length = std::min<uint64_t>(item.size - position_, size);
  if (!item.bytes.empty()) {
    memcpy(buffer, item.bytes.data(), length);
  } else if (item.compressed) {
    uint32_t done = 0;
    item.compressed->Read(buffer, position_, length, &done);
  } else {
    // Whole blocks go from the disk straight into the buffer.
    const uint64_t block_size = driver_.BytesPerBlock();
    const BlockArea area = item.extents.ExtractExtentPartByBlockIndex(position_ / block_size);
    length = std::min(length, area.count * block_size);
    const uint64_t disk_blocks = (length + driver_.BlockSize() - 1) / driver_.BlockSize();
    driver_.ReadVolume(buffer, area.first * block_size, disk_blocks * driver_.BlockSize());
  }
  position_ += length;
  if (position_ == item.size) {
    items_.pop_front();
    position_ = 0;
  }
  Announce();
  return uint32_t(length);
}

}  // namespace hfsplus
