#include "loader/efi/loader_file.h"

#include <algorithm>
#include <vector>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/memory_file.h"
#include "loader/efi/efi_file.h"
#include "loader/efi/errors.h"
#include "loader/efi/network_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/loader_file"};

constexpr uint32_t kNotFound = 0x10D00E;  // the disk layer's code for the firmware's "not found"
constexpr uint32_t kCopyBuffer = 0x8000;

OwnedFile OpenVolume(efi::Handle device, const Common::ErrorLocation& at) {
  auto* volume = GetProtocol<efi::SimpleFileSystem>(device, efi::kSimpleFileSystemGuid, at,
                                                    Common::kOpenFailed);
  efi::File* root = nullptr;
  const efi::Status status = volume->OpenVolume(volume, &root);
  CheckObject(status, root, at, Common::kOpenFailed);
  return OwnedFile(root);
}

OwnedFile OpenIn(const OwnedFile& folder, const std::u16string& path, uint64_t mode,
                 const Common::ErrorLocation& at) {
  efi::File* file = nullptr;
  const efi::Status status = folder->Open(folder.get(), &file, path.c_str(), mode, 0);
  CheckObject(status, file, at, Common::kOpenFailed);
  return OwnedFile(file);
}

struct FileDescription {
  uint64_t attributes;
  uint64_t size;
  std::u16string name;  // without its folder, as the volume has it
};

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

std::unique_ptr<rio_file> OpenLoaderFileUsingFileSystemProtocol(efi::Handle device,
                                                                const std::u16string& path,
                                                                uint64_t mode) {
  const auto at = kHere.At();
  OwnedFile file = OpenIn(OpenVolume(device, at), path, mode, at);
  if (Describe(file, at).attributes & efi::kFileAttributeDirectory)
    throw Common::Error(at, Common::kOpenFailed);
  return std::make_unique<EfiFile>(std::move(file));
}

std::unique_ptr<ri_file> OpenFromVolume(efi::Handle device, const std::u16string& path) {
  return OpenLoaderFileUsingFileSystemProtocol(device, path, kReadFile);
}

std::unique_ptr<ri_file> LoadWholeFile(efi::Handle device, const std::u16string& path) {
  const auto at = kHere.At("OpenLoaderFile");
  auto* loader = GetProtocol<efi::LoadFile>(device, efi::kLoadFileGuid, at, Common::kOpenFailed);
  std::u16string full_path = path;
  if (path[0] != u'\\') {
    const std::u16string& own = GetSelfPath();
    full_path.insert(0, own, 0, own.rfind(u'\\') + 1);
  }
  const auto device_path = MakeDevicePath(full_path);

  efi::Uintn size = 0;
  efi::Status status = loader->LoadFile(loader, device_path.get(), false, &size, nullptr);
  if (status != efi::kBufferTooSmall) {
    CheckStatus(status, at, Common::kOpenFailed);
    throw Common::Error(at, Common::kOpenFailed);
  }
  auto content = AllocateBuffer(size, at, Common::kOpenFailed);
  status = loader->LoadFile(loader, device_path.get(), false, &size, content.get());
  CheckStatus(status, at, Common::kOpenFailed);
  return std::make_unique<buf_ifile<unsigned char>>(std::move(content), size);
}

bool HasProtocol(efi::Handle device, const efi::Guid& protocol) {
  void* interface = nullptr;
  return !efi::IsError(Platform::boot_services->HandleProtocol(device, &protocol, &interface)) &&
         interface;
}

// The path in the names that the volume itself gives, in one letter case.
std::u16string GetVolumePath(const std::u16string& path) {
  const auto at = kHere.At();
  OwnedFile entry = OpenVolume(GetImageProtocol()->DeviceHandle, at);
  std::u16string result;
  for (size_t begin = 0; begin < path.size();) {
    const size_t end = std::min(path.find_first_of(u"\\/", begin), path.size());
    const std::u16string name = path.substr(begin, end - begin);
    begin = end + 1;
    if (name.empty() || name == u".") continue;
    entry = OpenIn(entry, name, kReadFile, at);
    if (name == u"..")
      result.erase(std::min(result.rfind(u'\\'), result.size()));
    else
      result += u'\\' + Describe(entry, at).name;
  }
  Common::ToLower(result);
  return result;
}

}  // namespace

std::unique_ptr<ri_file> OpenLoaderFile(const std::u16string& path) {
  struct Way {
    const efi::Guid& protocol;
    std::unique_ptr<ri_file> (*open)(efi::Handle device, const std::u16string& path);
  };
  static constexpr Way kWays[] = {{efi::kPxeBaseCodeGuid, DownloadFile},
                                  {efi::kSimpleFileSystemGuid, OpenFromVolume},
                                  {efi::kLoadFileGuid, LoadWholeFile}};

  if (path.empty()) throw Common::Error(kHere.At(), Common::kOpenFailed);
  const efi::Handle device = GetImageProtocol()->DeviceHandle;
  Common::Error failure;
  for (const Way& way : kWays) {
    if (!HasProtocol(device, way.protocol)) continue;
    try {
      return way.open(device, path);
    } catch (const Common::Error& error) {
      // The first way that the device really offers tells why; the others can't know the file.
      if (failure.Code() != Common::kOpenFailed.code) failure = error;
    }
  }
  // Which file it was matters more than the way on which it failed.
  Common::Error named = Common::CreatePathError(kHere.At(), Common::kOpenFailed, path.c_str());
  named.SetInner(failure.Code() == Common::kOpenFailed.code ? failure.Inner() : failure);
  throw named;
}

std::unique_ptr<rio_file> OpenLoaderEfiFile(const std::u16string& path, uint64_t mode) {
  if (path.empty()) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return OpenLoaderFileUsingFileSystemProtocol(GetImageProtocol()->DeviceHandle, path, mode);
}

bool FileExists(const std::u16string& path) {
  try {
    OpenLoaderEfiFile(path, kReadFile);
    return true;
  } catch (const Common::Error& error) {
    if (error.Inner().Code() == kNotFound) return false;
    throw;
  }
}

bool IsSameFile(const std::u16string& path, const std::u16string& other) {
  return GetVolumePath(path) == GetVolumePath(other);
}

void DeleteFile(const std::u16string& path) {
  const auto stream = OpenLoaderEfiFile(path, kUpdateFile);
  static_cast<EfiFile&>(*stream).Delete();
}

void CheckRoom(const std::u16string& source, const std::u16string& target) {
  const auto at = kHere.At();
  const OwnedFile root = OpenVolume(GetImageProtocol()->DeviceHandle, at);
  alignas(efi::FileSystemInfo) uint8_t memory[sizeof(efi::FileSystemInfo) + 512];
  efi::Uintn size = sizeof(memory);
  if (efi::IsError(root->GetInfo(root.get(), &efi::kFileSystemInfoGuid, &size, memory))) return;
  const auto& volume = *reinterpret_cast<const efi::FileSystemInfo*>(memory);
  const uint64_t unit = std::max(1u, volume.BlockSize);
  const auto space_of = [&](const std::u16string& path) {
    return (Describe(OpenIn(root, path, kReadFile, at), at).size + unit - 1) / unit * unit;
  };
  const uint64_t room = volume.FreeSpace + (FileExists(target) ? space_of(target) : 0);
  const uint64_t entries = unit;  // a folder that is full takes one more
  if (room < space_of(source) + entries) throw Common::Error(at, Common::kDiskFull);
}

void MoveFile(const std::u16string& source, const std::u16string& target) {
  {
    const auto from = OpenLoaderFile(source);
    const auto to = OpenLoaderEfiFile(target, kCreateFile);
    const uint64_t size = from->GetSize();
    const auto buffer = std::make_unique<char[]>(kCopyBuffer);
    uint64_t copied = 0;
    for (;;) {
      uint32_t got = 0;
      from->Read(buffer.get(), kCopyBuffer, &got);
      if (from->HasError()) throw from->TakeError();
      if (got == 0) break;
      to->Write(buffer.get(), got);
      if (to->HasError()) throw to->TakeError();
      copied += got;
    }
    to->Flush();
    if (to->HasError()) throw to->TakeError();
    if (copied != size) throw Common::Error(kHere.At(), Common::kEndOfFile);
  }
  DeleteFile(source);
}

}  // namespace EfiLoader
