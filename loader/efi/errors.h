#pragma once

#include "core/common/file_errors.h"

// Failures and source names of the loader. Readers of stored last-error files know a raise by its
// source's constant and line, so the sources keep their names and constants when code moves to
// another file.
namespace EfiLoader {

inline constexpr Common::StoredSource kMainSource{0xD25E8D437AAD23A3, "loader/efi/main"};
inline constexpr Common::StoredSource kConfigSource{0x76DF0D19C4C85456, "loader/efi/config"};
inline constexpr Common::StoredSource kMiscSource{0xED270A07D75ABCA0, "loader/efi/misc"};
inline constexpr Common::StoredSource kFileSource{0xCE2309C6F8869195, "loader/efi/file"};
inline constexpr Common::StoredSource kMemorySource{"loader/efi/memory"};

inline constexpr Common::Failure kRuntimeError{0x1480001, u"An EFI runtime error."};
inline constexpr Common::Failure kCorruptedKernel{0x1480002, u"The kernel is corrupted."};
inline constexpr Common::Failure kUnsupportedKernel{0x1480003, u"An unsupported kernel version."};
inline constexpr Common::Failure kNoGraphics{0x1480004,
                                             u"Failed to detect the graphic output mode."};
inline constexpr Common::Failure kNoFramebuffer{
    0x1480005, u"The current video mode does not support the linear framebuffer."};
inline constexpr Common::Failure kBadFramebuffer{0x1480006,
                                                 u"The video framebuffer parameters are invalid."};
inline constexpr Common::Failure kBadPixelFormat{0x1480007, u"An unsupported pixel format."};
inline constexpr Common::Failure kNoPartitionFile{
    0x1480008, u"Cannot get file \"{0}\" from the partition with GUID {1}."};
inline constexpr Common::Failure kBadConfiguration{
    0x1480009, u"The configuration file has an incorrect format."};
inline constexpr Common::Failure kCanceled{0x148000C, u"Canceled"};
inline constexpr Common::Failure kPartitionNotMounted{0x148000E, u"Failed to mount the partition."};
inline constexpr Common::Failure kNoMemory{0x148000F, nullptr};
inline constexpr Common::Failure kWrongSize{
    0x1480010, u"The file size from the signature does not match the real file size."};
inline constexpr Common::Failure kWrongSignature{0x1480011, u"An invalid file signature."};
inline constexpr Common::Failure kWrongKernel{0x1480012, u"An incorrect kernel hash."};
inline constexpr Common::Failure kWrongNode{0x1480013,
                                            u"The RAM disk contains a node of an unexpected type."};
inline constexpr Common::Failure kWrongText{0x1480014, u"Data in the signature file is incorrect."};
inline constexpr Common::Failure kFileNotRead{0x1480016, u"Failed to read the file."};
inline constexpr Common::Failure kNotVerified{0x1480017, u"Failed to verify the file signatures."};
inline constexpr Common::Failure kVolumeNotOpened{0x1480018, u"Failed to open the volume by GUID."};
inline constexpr Common::Failure kFolderNotOpened{0x1480019,
                                                  u"Failed to open the directory of the file."};
inline constexpr Common::Failure kFileNotOpened{0x148001A, u"Failed to open the file."};
inline constexpr Common::Failure kConfigurationFiles{
    0x148001B, u"The RAM disk contains an unexpected ConfigurationFiles directory."};
inline constexpr Common::Failure kRelativePath{
    0x148001C, u"The RAM disk contains an unexpected relative path."};
inline constexpr Common::Failure kNoLoaderName{0x148001E, u"The loader file name is invalid."};
inline constexpr Common::Failure kContext{0x1480020, u"The loader error context."};

// Answers the error that was thrown, inside a `catch (...)`. Whatever is no `Common::Error` can
// only be exhausted memory.
Common::Error CaughtError();

}  // namespace EfiLoader
