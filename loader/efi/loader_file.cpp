#include "loader/efi/loader_file.h"

#include "core/common/file_errors.h"
#include "core/fdisk/efi_status.h"
#include "core/file/memory_file.h"
#include "loader/efi/errors.h"
#include "loader/efi/network_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/loader_file"};

std::unique_ptr<EfiFile> OpenLoaderFileUsingFileSystemProtocol(efi::Handle device,
                                                               const std::u16string& path,
                                                               uint64_t mode,
                                                               uint64_t attributes = 0) {
  const auto at = kHere.At();
  OwnedFile file = OpenIn(OpenVolume(device, at), path, mode, at, attributes);
  if (Describe(file, at).attributes & efi::kFileAttributeDirectory)
    throw Common::Error(at, Common::kOpenFailed);
  return std::make_unique<EfiFile>(std::move(file));
}

std::unique_ptr<ri_file> OpenFromVolume(efi::Handle device, const std::u16string& path) {
  return OpenLoaderFileUsingFileSystemProtocol(device, path, kReadFile);
}

// Names the file in the error; that matters more than the way on which it failed.
[[noreturn]] void ThrowNamed(const std::u16string& path, const Common::Error& failure,
                             const Common::ErrorLocation& at) {
  Common::Error named = Common::CreatePathError(at, Common::kOpenFailed, path.c_str());
  named.SetInner(failure.Code() == Common::kOpenFailed.code ? failure.Inner() : failure);
  throw named;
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
  ThrowNamed(path, failure, kHere.At());
}

std::unique_ptr<EfiFile> OpenLoaderEfiFile(const std::u16string& path, uint64_t mode,
                                           uint64_t attributes) {
  if (path.empty()) throw Common::Error(kHere.At(), Common::kOpenFailed);
  const efi::Handle device = GetImageProtocol()->DeviceHandle;
  try {
    return OpenLoaderFileUsingFileSystemProtocol(device, path, mode, attributes);
  } catch (const Common::Error& failure) {
    ThrowNamed(path, failure, kHere.At());
  }
}

bool FileExists(const std::u16string& path) {
  try {
    OpenLoaderEfiFile(path, kReadFile);
    return true;
  } catch (const Common::Error& error) {
    if (error.Inner().Code() == Fdisk::EfiStatusToCode(efi::kNotFound)) return false;
    throw;
  }
}

}  // namespace EfiLoader
