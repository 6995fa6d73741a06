#include "loader/efi/volume.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/common/file_errors.h"
#include "loader/efi/firmware.h"

namespace EfiLoader {

OwnedFile OpenVolume(efi::Handle device, const Common::ErrorLocation& at) {
  auto* volume = GetProtocol<efi::SimpleFileSystem>(device, efi::kSimpleFileSystemGuid, at,
                                                    Common::kOpenFailed);
  efi::File* root = nullptr;
  const efi::Status status = volume->OpenVolume(volume, &root);
  CheckObject(status, root, at, Common::kOpenFailed);
  return OwnedFile(root);
}

OwnedFile OpenIn(const OwnedFile& folder, const std::u16string& path, uint64_t mode,
                 const Common::ErrorLocation& at, uint64_t attributes) {
  efi::File* file = nullptr;
  const efi::Status status = folder->Open(folder.get(), &file, path.c_str(), mode, attributes);
  CheckObject(status, file, at, Common::kOpenFailed);
  return OwnedFile(file);
}

FileDescription Describe(const OwnedFile& file, const Common::ErrorLocation& at) {
  efi::Uintn size = 0;
  efi::Status status = file->GetInfo(file.get(), &efi::kFileInfoGuid, &size, nullptr);
  if (status != efi::kBufferTooSmall || size < sizeof(efi::FileInfo)) {
    CheckStatus(status == efi::kBufferTooSmall ? efi::kSuccess : status, at, Common::kOpenFailed);
    throw Common::Error(at, Common::kOpenFailed);
  }
  const auto memory = AllocateBuffer(size, at, Common::kOpenFailed);
  efi::Uintn written = size;
  status = file->GetInfo(file.get(), &efi::kFileInfoGuid, &written, memory.get());
  CheckStatus(status, at, Common::kOpenFailed);
  const auto* info = reinterpret_cast<const efi::FileInfo*>(memory.get());
  const size_t room = (size - offsetof(efi::FileInfo, FileName)) / sizeof(char16_t);
  const char16_t* end = std::find(info->FileName, info->FileName + room, u'\0');
  return {info->Attribute, info->FileSize, {info->FileName, end}};
}

void Redescribe(const OwnedFile& file, const FileDescription& description,
                const Common::ErrorLocation& at, const Common::Failure& failure) {
  const size_t name_size = (description.name.size() + 1) * sizeof(char16_t);
  const auto size = efi::Uintn(offsetof(efi::FileInfo, FileName) + name_size);
  const auto memory = AllocateBuffer(size, at, failure);
  auto* info = new (memory.get()) efi::FileInfo{};  // times that are 0 stay as they are
  info->Size = size;
  info->FileSize = description.size;
  info->Attribute = description.attributes;
  memcpy(info->FileName, description.name.c_str(), name_size);
  CheckStatus(file->SetInfo(file.get(), &efi::kFileInfoGuid, size, info), at, failure);
}

}  // namespace EfiLoader
