#include "loader/efi/chain_load.h"

#include "core/xml/xml.h"
#include "loader/efi/errors.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/chain_load"};

// Images that start each other share the firmware's one stack, and a configuration may start the
// loader itself, again and again.
constexpr int kMostRunningImages = 16;

bool MayStartAnother() try {
  efi::Handle image = Platform::image_handle;
  for (int count = 0; count < kMostRunningImages; count++)
    image = GetImageProtocol(image)->ParentHandle;
  return false;
} catch (const Common::Error&) {  // the firmware tells of no more
  return true;
}

}  // namespace

ChainLoad::ChainLoad(const xml_node& element) : path_(element.GetAttribute("Executable", u"")) {}

void ChainLoad::Execute() {
  if (!path_.empty()) ExecuteFile(path_);
}

void ExecuteFile(const std::u16string& path) {
  const auto at = [](uint32_t line) { return kFileSource.Stored(line, "ExecuteFile"); };
  efi::BootServices* firmware = Platform::boot_services;
  Require(MayStartAnother(), kHere.At(), kRuntimeError);

  std::unique_ptr<ri_file> file = OpenLoaderFile(path);
  const uint64_t size = file->GetSize();
  if (size == 0) throw Common::Error(at(573), kRuntimeError);
  if (file->HasError()) throw Common::Error(at(578), kRuntimeError, file->TakeError());
  const auto content = AllocateBuffer(size, at(578), kRuntimeError);
  file->Read(content.get(), uint32_t(size));
  if (file->HasError()) throw Common::Error(at(578), kRuntimeError, file->TakeError());
  file.reset();

  efi::Handle image = nullptr;
  const auto device_path = MakeDevicePath(path);
  CheckStatus(firmware->LoadImage(false, Platform::image_handle, device_path.get(), content.get(),
                                  uint32_t(size), &image),
              at(585), kRuntimeError);

  // An image from memory has no device of its own; with ours it finds the files beside it.
  efi::LoadedImage* child = GetImageProtocol(image);
  child->DeviceHandle = GetImageProtocol()->DeviceHandle;
  CheckStatus(firmware->ReinstallProtocolInterface(image, &efi::kLoadedImageGuid, child, child),
              at(596), kRuntimeError);
  CheckStatus(firmware->StartImage(image, nullptr, nullptr), at(600), kRuntimeError);
}

}  // namespace EfiLoader
