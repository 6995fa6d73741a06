#include "core/file/filesys/hfsplus/iterator.h"

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/hfsplus/dates.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/hfsplus/file.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/iterator"};

constexpr uint64_t kLongestTarget = 64 << 10;  // of a symbolic link

}  // namespace

HFSPlusIteratorObject::HFSPlusIteratorObject(HFSPlusDriver& driver, uint32_t folder_id)
    : driver_(driver), folder_id_(folder_id), changes_(driver.Catalog().Changes()) {
  // After a power cut the folder's record may be older or newer than its entries.
  if (driver.WasCutOff()) return;
  left_ = driver.Catalog().FindByFileID(folder_id).valence;
}

HFSPlusIteratorObject::HFSPlusIteratorObject(HFSPlusDriver& driver, uint32_t folder_id,
                                             const std::u16string& name,
                                             const CatalogFileRecord& record)
    : driver_(driver),
      folder_id_(folder_id),
      stored_name_(ConvertFrom(name)),
      name_(name),
      record_(record) {}

// The folder's record says how many entries there are. A walk that finds another number fails,
// since it would show too little.
bool HFSPlusIteratorObject::Next() {
  CatalogFile& catalog = driver_.Catalog();
  do {
    if (changes_ != catalog.Changes()) {
      changes_ = catalog.Changes();
      position_ = {};
      left_.reset();
    }
    position_ = position_ ? catalog.GetNextFor(position_)
                          : catalog.FindEntryBehind(folder_id_, stored_name_);
    const bool found = position_ && StartOf<CatalogKey>(position_.Key()).parent_id == folder_id_;
    if (left_) {
      Require(found == (*left_ != 0), kHere.At());
      --*left_;
    }
    if (!found) return false;
    stored_name_ = ToText(NameBehind(StartOf<CatalogKey>(position_.Key())));
  } while (driver_.IsHiddenRootItem(stored_name_, folder_id_));
  name_ = ConvertToComponent(stored_name_);
  record_ = CopyRecord(position_);
  target_.reset();
  return true;
}

// Returns the record that the entry shows: for a hard link, that of the file behind it. A link that
// leads nowhere shows itself, so that the other entries can be listed.
const CatalogFileRecord& HFSPlusIteratorObject::Target() {
  if (!target_) target_ = driver_.Catalog().FindFileBehind(record_);
  return target_ ? *target_ : record_;
}

std::unique_ptr<file_identifier> HFSPlusIteratorObject::GetIdentifier() {
  return std::make_unique<the_identifier>(name_.c_str(), nullptr, 0);
}

uint64_t HFSPlusIteratorObject::Size() {
  const CatalogFileRecord& target = Target();
  if (HFSPlusFileObject* open = driver_.FindFileObject(target.id)) return open->Size();
  const auto compressed = ReadCompressionHeader(driver_, target);
  return compressed ? compressed->size : uint64_t(target.data_fork.logical_size);
}

uint64_t HFSPlusIteratorObject::SizeOnDisk() {
  const CatalogFileRecord& target = Target();
  return (uint64_t(target.data_fork.total_blocks) + target.resource_fork.total_blocks) *
         driver_.BytesPerBlock();
}

uint64_t HFSPlusIteratorObject::StartSector() {
  return uint64_t(Target().data_fork.extents[0].start_block) * driver_.DiskBlocksPerBlock();
}

// The mode tells the type of a file, also of a symbolic link that has hard links. The mode of a
// folder may never have been set.
uint32_t HFSPlusIteratorObject::FileType() {
  return IsFolder(record_) ? kDirectory : PosixFileType(Target().permissions.file_mode);
}

int64_t HFSPlusIteratorObject::ModificationTime() {
  return FromHFSTime(Target().content_mod_date);
}

int64_t HFSPlusIteratorObject::StatusChangeTime() {
  return FromHFSTime(Target().attribute_mod_date);
}

int64_t HFSPlusIteratorObject::CreationTime() {
  return FromHFSTime(Target().create_date);
}

int64_t HFSPlusIteratorObject::AccessTime() {
  return FromHFSTime(Target().access_date);
}

bool HFSPlusIteratorObject::IsHidden() {
  return name_.starts_with(u'.') || Target().finder_flags & kInvisible;
}

uint32_t HFSPlusIteratorObject::GetRawSecurity(std::unique_ptr<uint8_t[]>& data) {
  data.reset();
  const Permissions& permissions = Target().permissions;
  data = std::make_unique<uint8_t[]>(sizeof(permissions));
  memcpy(data.get(), &permissions, sizeof(permissions));
  return sizeof(permissions);
}

uint32_t HFSPlusIteratorObject::HardLinkCount() {
  const uint32_t count = Target().permissions.special;
  if (!target_) return 1;
  Require(count != 0, kHere.At());
  return count;
}

uint32_t HFSPlusIteratorObject::DeviceNumbers() {
  if (!IsDeviceNode(record_)) throw Common::Error(kHere.At(), Common::kNotSupported);
  return record_.permissions.special;
}

const char16_t* HFSPlusIteratorObject::SymbolicLinkTarget() {
  if (!IsSymbolicLink(Target())) throw Common::Error(kHere.At(), Common::kNotSupported);
  const auto file = driver_.OpenFileObject(Target());
  const uint64_t size = file->Size();
  Require(size != 0 && size <= kLongestTarget, kHere.At());
  std::string text(size, '\0');
  uint32_t done = 0;
  file->Read(text.data(), 0, uint32_t(size), &done);
  Common::Utf8ToUtf16(link_target_, text.c_str());
  return link_target_.c_str();
}

}  // namespace hfsplus
