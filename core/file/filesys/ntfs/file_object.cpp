#include "core/file/filesys/ntfs/file_object.h"

#include <cstring>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/secure_storage.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/file_object"};

// What counts for files without a descriptor of their own: the system and its administrators may do
// everything.
constexpr uint8_t kDefaultDescriptor[] = {
    // Where its parts lie.
    1, 0, 0x04, 0x80, 20, 0, 0, 0, 36, 0, 0, 0, 0, 0, 0, 0, 48, 0, 0, 0,
    // The owner, which is the group of administrators.
    1, 2, 0, 0, 0, 0, 0, 5, 32, 0, 0, 0, 0x20, 2, 0, 0,
    // The group, which is the system.
    1, 1, 0, 0, 0, 0, 0, 5, 18, 0, 0, 0,
    // The list of who may do what, with two entries.
    2, 0, 52, 0, 2, 0, 0, 0,
    // The system may do everything.
    0, 0, 20, 0, 0xFF, 1, 0x1F, 0, 1, 1, 0, 0, 0, 0, 0, 5, 18, 0, 0, 0,
    // Administrators may, too.
    0, 0, 24, 0, 0xFF, 1, 0x1F, 0, 1, 2, 0, 0, 0, 0, 0, 5, 32, 0, 0, 0, 0x20, 2, 0, 0};
static_assert(sizeof(kDefaultDescriptor) == 100);

}  // namespace

StandardInformation NTFSFileObject::GetStandardInformation() const {
  const AttributeRef attribute = record_->NeedAttribute(kStandardInformation);
  StandardInformation information{};
  const uint32_t read = attribute->Read(0, sizeof(information), &information);
  Require(read >= kOldStandardSize, kHere.At());
  return information;
}

uint32_t NTFSFileObject::GetReparseTag() const {
  little_uint32_t tag(0);
  if (const AttributeRef point = record_->GetAttribute(kReparsePoint)) {
    point->Read(0, sizeof(tag), &tag);
  }
  return tag;
}

std::vector<uint8_t> NTFSFileObject::SecurityDescriptor() const {
  if (const uint32_t id = GetStandardInformation().security_id) {
    return record_->Driver().GetSecureStorage().ReadSecurityDescriptor(id);
  }
  if (const AttributeRef own = record_->GetAttribute(kSecurityDescriptor)) {
    return own->ReadAll(kMaxDescriptorSize);
  }
  return {std::begin(kDefaultDescriptor), std::end(kDefaultDescriptor)};
}

// Takes nothing from the name that the file itself tells. Its copy may be years old: other systems
// only keep that of the directory up to date.
void NTFSFileObject::DescribeIn(FileName& name) const {
  const StandardInformation information = GetStandardInformation();
  name.creation = information.creation;
  name.modification = information.modification;
  name.change = information.change;
  name.access = information.access;
  name.attributes =
      (information.attributes & ~kIndexAttributes) | (name.attributes & kIndexAttributes);
  const AttributeRef data = record_->IsDirectory() ? nullptr : record_->GetAttribute(kData);
  if (data) {
    name.size = data->Size();
    name.allocated = data->SizeOnDisk();
  }
  if (const uint32_t tag = GetReparseTag()) name.reparse_tag = tag;
}

}  // namespace ntfs
