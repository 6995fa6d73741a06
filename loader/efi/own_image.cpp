#include "loader/efi/own_image.h"

#include <cstring>

#include "core/common/file_errors.h"
#include "loader/efi/errors.h"
#include "loader/efi/network_file.h"
#include "loader/efi/run_state.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/own_image"};

// Answers the text of a file node, which may lie at an odd address and lack its terminator.
std::u16string GetPathName(const efi::DevicePath* node) {
  const auto* name = reinterpret_cast<const efi::FilePathNode*>(node)->PathName;
  std::u16string text;
  for (size_t i = 0; i < (node->Length - sizeof(efi::DevicePath)) / 2 && name[i] != 0; i++)
    text += char16_t(name[i]);
  return text;
}

// Joins the texts of the nodes. They bring their separators or not: exactly one stands between two
// of them afterwards.
std::u16string MakePath(const efi::DevicePath* path) {
  std::u16string result;
  for (const efi::DevicePath* node = path; node && node->Type != efi::kEndNode;) {
    if (node->Type != efi::kMediaNode || node->SubType != efi::kFilePathSubType ||
        node->Length < sizeof(efi::DevicePath))
      throw Common::Error(kHere.At(), kRuntimeError);
    std::u16string part = GetPathName(node);
    while (part.size() > 1 && part.back() == u'\\') part.pop_back();
    if (node != path) part.erase(0, part.find_first_not_of(u'\\'));
    if (!part.empty()) {
      if (!result.empty() && result.back() != u'\\') result += u'\\';
      result += part;
    }
    node = reinterpret_cast<const efi::DevicePath*>(reinterpret_cast<const char*>(node) +
                                                    node->Length);
  }
  if (result.empty()) throw Common::Error(kHere.At(), kRuntimeError);
  return result;
}

// Takes the boot file name from the DHCP answer, each byte a character.
std::u16string GetBootFileName(efi::Handle device) {
  const auto& packet = GetDhcpv4Packet(GetPxeBaseCodeProtocol(device));
  std::u16string name;
  for (const uint8_t character : GetDhcpOption(packet, kBootFileNameOption)) {
    if (character == 0) break;
    name += character;
  }
  if (name.empty()) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return name;
}

void AppendNode(std::string& path, uint8_t type, uint8_t subtype, const std::u16string& text) {
  const size_t bytes = text.empty() ? 0 : (text.size() + 1) * sizeof(char16_t);
  efi::DevicePath header{type, subtype, uint16_t(sizeof(header) + bytes)};
  if (header.Length != sizeof(header) + bytes)
    throw Common::Error(kHere.At(), Common::kOpenFailed);  // no node holds such a long name
  path.append(reinterpret_cast<const char*>(&header), sizeof(header));
  path.append(reinterpret_cast<const char*>(text.c_str()), bytes);
}

void AppendFilePathNode(std::string& path, const std::u16string& text) {
  if (!text.empty()) AppendNode(path, efi::kMediaNode, efi::kFilePathSubType, text);
}

}  // namespace

efi::LoadedImage* GetImageProtocol(efi::Handle image) {
  return GetProtocol<efi::LoadedImage>(image, efi::kLoadedImageGuid, kHere.At(),
                                       Common::kOpenFailed);
}

const std::u16string& GetSelfPath() {
  if (run_state.self_path.empty()) {
    const efi::LoadedImage* image = GetImageProtocol();
    try {
      run_state.self_path = GetBootFileName(image->DeviceHandle);
    } catch (const Common::Error&) {  // the loader didn't come over the network
      run_state.self_path = MakePath(image->FilePath);
    }
  }
  return run_state.self_path;
}

const std::u16string& GetDeviceText() {
  if (!run_state.device_text.empty()) return run_state.device_text;
  void* path = nullptr;
  void* converter = nullptr;
  Platform::boot_services->HandleProtocol(GetImageProtocol()->DeviceHandle, &efi::kDevicePathGuid,
                                          &path);
  Platform::boot_services->LocateProtocol(&efi::kDevicePathToTextGuid, nullptr, &converter);
  if (path && converter) {
    const PoolPointer<char16_t> text(
        static_cast<efi::DevicePathToText*>(converter)->ConvertDevicePathToText(
            static_cast<efi::DevicePath*>(path), false, false));
    if (text) run_state.device_text = text.get();
  }
  return run_state.device_text;
}

PoolPointer<efi::DevicePath> MakeDevicePath(const std::u16string& path) {
  const size_t separator = path.rfind(u'\\');
  std::string nodes;
  if (separator != path.npos) AppendFilePathNode(nodes, path.substr(0, separator));
  AppendFilePathNode(nodes, path.substr(separator + 1));
  AppendNode(nodes, efi::kEndNode, efi::kEndEntireSubType, u"");

  void* memory = nullptr;
  const efi::Status status =
      Platform::boot_services->AllocatePool(efi::kLoaderData, efi::Uintn(nodes.size()), &memory);
  if (efi::IsError(status) || !memory) throw Common::Error(kHere.At(), Common::kNotEnoughMemory);
  memcpy(memory, nodes.data(), nodes.size());
  return PoolPointer<efi::DevicePath>(static_cast<efi::DevicePath*>(memory));
}

}  // namespace EfiLoader
