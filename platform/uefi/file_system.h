#pragma once

#include "platform/uefi/tables.h"

// Files as the firmware serves them: volumes with directories, and the older protocol that hands
// out whole files by device path.
namespace efi {

constexpr uint64_t kFileModeRead = 1;
constexpr uint64_t kFileModeWrite = 2;
constexpr uint64_t kFileModeCreate = 0x8000000000000000;

constexpr uint64_t kFileAttributeReadOnly = 1;
constexpr uint64_t kFileAttributeHidden = 2;
constexpr uint64_t kFileAttributeSystem = 4;
constexpr uint64_t kFileAttributeDirectory = 0x10;
constexpr uint64_t kFileAttributeArchive = 0x20;

constexpr uint64_t kEndOfFilePosition = ~uint64_t{0};  // for SetPosition

struct FileIoToken;

// An open file or directory.
struct File {
  alignas(8) uint64_t Revision;
  Status (*Open)(File* self, File** opened, const char16_t* name, uint64_t mode,
                 uint64_t attributes);
  Status (*Close)(File* self);
  Status (*Delete)(File* self);  // closes the file in any case
  Status (*Read)(File* self, Uintn* size, void* buffer);
  Status (*Write)(File* self, Uintn* size, const void* buffer);
  Status (*GetPosition)(File* self, uint64_t* position);
  Status (*SetPosition)(File* self, uint64_t position);
  Status (*GetInfo)(File* self, const Guid* type, Uintn* size, void* buffer);
  Status (*SetInfo)(File* self, const Guid* type, Uintn size, const void* buffer);
  Status (*Flush)(File* self);

  // From revision 2 on.
  Status (*OpenEx)(File* self, File** opened, const char16_t* name, uint64_t mode,
                   uint64_t attributes, FileIoToken* token);
  Status (*ReadEx)(File* self, FileIoToken* token);
  Status (*WriteEx)(File* self, FileIoToken* token);
  Status (*FlushEx)(File* self, FileIoToken* token);
};
static_assert(LiesAt(offsetof(File, Open), 8));
static_assert(LiesAt(offsetof(File, Flush), 44));

constexpr uint64_t kFileRevision = 0x10000;

struct FileInfo {
  alignas(8) uint64_t Size;  // of this structure with the name
  alignas(8) uint64_t FileSize;
  alignas(8) uint64_t PhysicalSize;
  Time CreateTime;
  Time LastAccessTime;
  Time ModificationTime;
  alignas(8) uint64_t Attribute;
  char16_t FileName[];
};
static_assert(offsetof(FileInfo, Attribute) == 72 && offsetof(FileInfo, FileName) == 80);

struct FileSystemInfo {
  alignas(8) uint64_t Size;  // of this structure with the label
  Boolean ReadOnly;
  alignas(8) uint64_t VolumeSize;
  alignas(8) uint64_t FreeSpace;
  uint32_t BlockSize;
  char16_t VolumeLabel[];
};
static_assert(offsetof(FileSystemInfo, FreeSpace) == 24);
static_assert(offsetof(FileSystemInfo, VolumeLabel) == 36);

struct SimpleFileSystem {
  alignas(8) uint64_t Revision;
  Status (*OpenVolume)(SimpleFileSystem* self, File** root);
};
static_assert(LiesAt(offsetof(SimpleFileSystem, OpenVolume), 8));

struct LoadFile {
  Status (*LoadFile)(efi::LoadFile* self, const DevicePath* path, Boolean boot_policy,
                     Uintn* buffer_size, void* buffer);
};

constexpr Guid kSimpleFileSystemGuid{
    0x964E5B22, 0x6459, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};
constexpr Guid kFileInfoGuid{
    0x09576E92, 0x6D3F, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};
constexpr Guid kFileSystemInfoGuid{
    0x09576E93, 0x6D3F, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};
constexpr Guid kLoadFileGuid{
    0x56EC3091, 0x954C, 0x11D2, {0x8E, 0x3F, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};

}  // namespace efi
