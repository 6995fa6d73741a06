#include "loader/efi/file_changes.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/memory_file.h"
#include "core/file/stream_copy.h"
#include "loader/efi/efi_file.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/file_changes"};

constexpr uint32_t kCopyBuffer = 0x8000;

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
  auto content = OpenLoaderFile(source);
  const uint64_t size = content->GetSize();
  if (content->HasError()) throw content->TakeError();
  if (FileExists(target)) {
    // A failing disk may deliver the source only once, and neither file would be left then.
    auto memory = AllocateBuffer(size, kHere.At(), Common::kReadFailed);
    content->Read(memory.get(), uint32_t(size));
    if (content->HasError()) throw content->TakeError();
    content = std::make_unique<buf_ifile<unsigned char>>(std::move(memory), uint32_t(size));
    DeleteFile(target);
  }
  {
    const auto file = OpenLoaderEfiFile(target, kCreateFile);
    uint64_t copied = 0;
    const Common::Error error = SimpleCopyFile(content.get(), file.get(), &copied, kCopyBuffer);
    if (error.Code() != 0) throw error;
    if (copied != size) throw Common::Error(kHere.At(), Common::kEndOfFile);
    file->Flush();
    if (file->HasError()) throw file->TakeError();
  }
  content.reset();
  DeleteFile(source);
}

}  // namespace EfiLoader
