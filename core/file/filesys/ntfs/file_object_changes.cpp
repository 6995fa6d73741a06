/*
 * Changes what a file tells about itself: its times, attributes, security descriptor and reparse
 * point. Changes of times and attributes go through SetInfo, which first writes the standard
 * information and then fills the file's names and the directories' copies from it, so that order
 * matters. A descriptor goes to an attribute of the file or to the volume's secure storage, and a
 * new file gets one built from its directory's. SetTime clears updates_times_, after which SetInfo
 * drops the times that other changes bring.
 */
#include <cstring>

#include "core/common/clock.h"
#include "core/file/filesys/ntfs/directory.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/extend_index.h"
#include "core/file/filesys/ntfs/joint_change.h"
#include "core/file/filesys/ntfs/reparse_format.h"
#include "core/file/filesys/ntfs/secure_storage.h"
#include "core/file/filesys/ntfs/security_format.h"
#include "core/file/filesys/ntfs/times.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/file_object_changes"};

// Builds a new object's descriptor from the parts of its directory's.
class InheritedDescriptor {
 public:
  // The parent must hold a whole header, which the caller checks, and must outlive this object,
  // which only views it. The copies are appended behind room for the header. With a header of 20
  // bytes, no system list, an access list of 52, an owner of 16 and a group of 12, they land at
  // 20, 72 and 88, and 100 bytes come out.
  InheritedDescriptor(Bytes parent, bool is_directory)
      : parent_(parent), is_directory_(is_directory), bytes_(sizeof(DescriptorHeader)) {
    const auto& from = *reinterpret_cast<const DescriptorHeader*>(parent.data());
    DescriptorHeader header{};
    header.revision = from.revision;
    header.control = from.control;
    header.system_list = CopyList(from.system_list);
    header.access_list = CopyList(from.access_list);
    header.owner = CopyId(from.owner);
    header.group = CopyId(from.group);
    // Goes in last, when the offsets of the copies are known.
    memcpy(bytes_.data(), &header, sizeof(header));
  }

  // The view is good as long as this object lives.
  Bytes Result() const { return bytes_; }

 private:
  // Both return where the copy lies, or 0 when there's nothing to copy.
  uint32_t CopyList(uint32_t offset) {
    // Adds in 64 bits, so that a huge offset can't wrap around and pass.
    if (offset == 0 || offset + uint64_t(sizeof(AccessList)) >= parent_.size()) return 0;
    AccessList list = *reinterpret_cast<const AccessList*>(&parent_[offset]);
    if (list.size < sizeof(list) || list.size > parent_.size() - offset) return 0;
    const Bytes entries = parent_.subspan(offset + sizeof(list), list.size - sizeof(list));
    const auto start = uint32_t(bytes_.size());
    bytes_.resize(start + sizeof(list));
    uint16_t copied = 0;
    // Stops at the first entry that doesn't fit and keeps those before it. An entry is at least as
    // long as its fixed part, so the position moves on, and it can't pass the end, so the
    // subtraction below can't wrap.
    for (size_t at = 0; copied < list.count; ++copied) {
      if (entries.size() - at < sizeof(AccessEntry)) break;
      AccessEntry entry = *reinterpret_cast<const AccessEntry*>(&entries[at]);
      if (entry.size < sizeof(entry) || entry.size > entries.size() - at) break;
      constexpr uint8_t kNotInheritance = 0xE0;
      constexpr uint8_t kOnlyToChildren = kToDirectories | kNoFurther;
      // A file hands nothing down, so its entries lose the lower five flag bits: 0x83 becomes
      // 0x80. In a directory this happens to entries that have both flags, and the others keep
      // theirs for the next level.
      if (!is_directory_ || (entry.flags & kOnlyToChildren) == kOnlyToChildren) {
        entry.flags &= kNotInheritance;
      }
      const size_t place = bytes_.size();
      bytes_.insert(bytes_.end(), &entries[at], &entries[at] + entry.size);
      memcpy(&bytes_[place], &entry, sizeof(entry));
      at += entry.size;
    }
    // Fewer entries than the parent's list claimed may have been copied. The copy is no longer
    // than the original, so its size still fits the field.
    list.count = copied;
    list.size = uint16_t(bytes_.size() - start);
    memcpy(&bytes_[start], &list, sizeof(list));
    return start;
  }

  uint32_t CopyId(uint32_t offset) {
    constexpr uint32_t kLeast = 12;
    if (offset == 0 || offset + uint64_t(kLeast) > parent_.size()) return 0;
    // The second byte counts the parts of four bytes that follow eight fixed ones, so a count of 2
    // makes 16 bytes.
    const uint32_t size = 8 + 4 * parent_[offset + 1];
    if (size > parent_.size() - offset) return 0;
    const auto start = uint32_t(bytes_.size());
    bytes_.insert(bytes_.end(), &parent_[offset], &parent_[offset] + size);
    return start;
  }

  const Bytes parent_;
  const bool is_directory_;
  std::vector<uint8_t> bytes_;
};

}  // namespace

void NTFSFileObject::SetInfo(FileInfoChange change) {
  // Attributes still count when the times are dropped.
  if (!updates_times_) change.creation = change.modification = change.access = std::nullopt;
  SetStdInfo(change);
  UpdateNames();
}

void NTFSFileObject::SetStdInfo(const FileInfoChange& change) {
  const StandardInformation old = GetStandardInformation();
  StandardInformation information = old;
  if (change.creation) information.creation = *change.creation;
  if (change.modification) information.modification = information.change = *change.modification;
  if (change.access) information.access = *change.access;
  if (change.attributes) {
    // The index bits stay as the file has them, whatever the caller passes.
    information.attributes =
        (*change.attributes & ~kIndexAttributes) | (old.attributes & kIndexAttributes);
  }
  if (memcmp(&old, &information, sizeof(old)) == 0) return;
  // Stops after 48 bytes, before the fields that came with version 3. On older volumes the value
  // may end there, and writing the rest would put zeros behind it.
  record_->NeedAttribute(kStandardInformation)
      ->Write(0, {reinterpret_cast<const uint8_t*>(&information), kOldStandardSize});
}

// Renews what the file's names tell, except for a removed file that's still open: it has none. A
// directory's copy that can't be changed is no reason to fail: it's only a copy.
void NTFSFileObject::UpdateNames() {
  const std::vector<NameValue> old = record_->FileNames();
  if (old.empty()) return;
  std::vector<NameValue> names = old;
  for (NameValue& name : names) DescribeIn(NameOf(name));
  // Saves writing the record when nothing differs. The directories are still gone through below,
  // as their copies may lag behind the record's.
  if (names != old) record_->SetFileNames(names);
  NTFSDriver& driver = record_->Driver();
  for (const NameValue& name : names) {
    // Stands inside the loop, so that a failure in one directory doesn't keep the others from
    // being updated.
    try {
      driver.OpenParent(NameOf(name).parent)->UpdateIndexEntry(*this, name);
    } catch (const Common::Error&) {
    }
  }
}

// Data that have become plain must not be listed as compressed: other systems would fail to read
// them.
void NTFSFileObject::UpdateDataInfo(const Attribute& data) {
  const uint64_t now = FromMilliseconds(GetCurrentTimeMs());
  uint32_t attributes = DOSAttributes();
  // Only takes bits away: for plain data 0xA20 becomes 0x20, while compressed or sparse data keep
  // what was listed.
  if (!(data.Flags() & (kCompressed | kSparse))) attributes &= ~kPackedAttributes;
  SetInfo({.modification = now, .access = now, .attributes = attributes});
}

void NTFSFileObject::SetTime(uint64_t modification, uint64_t creation, uint64_t access) {
  const auto given = [](uint64_t time) { return time ? std::optional(time) : std::nullopt; };
  // Lets this one call through, even when KeepTimes or an earlier SetTime has shut the times off.
  updates_times_ = true;
  SetInfo(
      {.creation = given(creation), .modification = given(modification), .access = given(access)});
  updates_times_ = false;
}

void NTFSFileObject::SetDOSAttributes(uint32_t attributes) {
  const uint64_t now = FromMilliseconds(GetCurrentTimeMs());
  // Bits that users can't set survive, and asking for them does nothing: with 0x420 before, a
  // request for 0x1 gives 0x401.
  const uint32_t kept = DOSAttributes() & ~kSettableAttributes;
  SetInfo({.modification = now,
           .access = now,
           .attributes = (attributes & kSettableAttributes) | kept});
}

void NTFSFileObject::SetSecurityDescriptor(Bytes descriptor) {
  const AttributeRef own = record_->GetAttribute(kSecurityDescriptor);
  NTFSDriver& driver = record_->Driver();
  if (own) {
    own->Write(0, descriptor);
    // Cuts off what is left of a longer descriptor.
    return own->SetSize(descriptor.size());
  }
  if (driver.Version() < kVersion3) {
    record_->CreateAttribute(kSecurityDescriptor, {}, descriptor);
    return;
  }
  // The id lies behind the 48 bytes that SetStdInfo writes, so the whole structure is written
  // here, with its other fields as they were read.
  StandardInformation information = GetStandardInformation();
  information.security_id = driver.GetSecureStorage().WriteSecurityDescriptor(descriptor);
  record_->NeedAttribute(kStandardInformation)
      ->Write(0, {reinterpret_cast<const uint8_t*>(&information), sizeof(information)});
}

void NTFSFileObject::SetReparsePoint(Bytes data) {
  ExtendIndex* const points = record_->Driver().ReparsePoints();
  if (!points) return;
  const uint32_t tag = At<ReparseHeader>(data, 0, kHere.At()).tag;
  // No path would lead to the entries any more.
  if (tag & kLeadsElsewhere && record_->IsDirectory() && HasEntries(*record_)) {
    throw Common::Error(kHere.At(), Common::kCreateFailed);
  }
  // The volume's index of reparse points and the file's attribute change together, so that they
  // agree on the tag.
  record_->Driver().MakeChange(*record_, [&](Placement& placement) {
    JointChange change(placement, record_->Driver());
    change.Begin(points->Tree());
    // The old key comes from the tag that the record still has, so it must be made before the new
    // value is stored.
    points->Remove(MakeReparseKey(GetReparseTag(), GetFileReference()));
    points->Insert(MakeReparseKey(tag, GetFileReference()));
    FileLayout& layout = change.LayoutOf(*record_);
    if (record_->GetAttribute(kReparsePoint)) {
      layout.SetValue(kReparsePoint, {}, {data.begin(), data.end()});
    } else {
      layout.Replace(kReparsePoint, {}, 0, {MakeResident(kReparsePoint, {}, 0, data)});
    }
    change.Store();
  });
  // Has to follow the change, since DescribeIn takes the tag for the names from the stored
  // attribute. No times are given, so they stay.
  SetInfo({.attributes = DOSAttributes() | kReparseAttribute});
}

void NTFSFileObject::InheritSecurity(const NTFSFileObject& parent, bool is_directory) {
  const std::vector<uint8_t> descriptor = parent.SecurityDescriptor();
  // InheritedDescriptor reads the header unchecked and takes its fields as offsets, which they are
  // only in the self-relative form. Otherwise the file is left as it is.
  if (descriptor.size() <= sizeof(DescriptorHeader)) return;
  const auto& header = *reinterpret_cast<const DescriptorHeader*>(descriptor.data());
  if (header.revision != 1 || !(header.control & kSelfRelative)) return;
  SetSecurityDescriptor(InheritedDescriptor(descriptor, is_directory).Result());
}

}  // namespace ntfs
