#pragma once

#include "core/file/filesys/framework/driver.h"

// Finds the driver for a volume. There is no separate detection: each driver's constructor looks at
// the volume and throws when it isn't of its file system.

// A range of a disk that may hold a file system, in the disk's blocks.
struct VolumeSource {
  Fdisk::SimpleDisk* disk;
  uint64_t start;
  uint64_t size;
  uint32_t cache_key = 0;                // drivers with the same key share one block cache
  const uint8_t* first_block = nullptr;  // when it has been read already
  const uint8_t* filter = nullptr;       // what it says is the driver's affair
  uint32_t filter_size = 0;
  // Receives why the volume can't be mounted, if a driver knows its file system or the disk fails.
  Common::Error* reason = nullptr;
};

// Null when the volume isn't of this file system, or can't be mounted.
FileSystemDriverRef CreateExtfsDriver(const VolumeSource& source);
FileSystemDriverRef CreateFATDriver(const VolumeSource& source);
FileSystemDriverRef CreateHFSPlusDriver(const VolumeSource& source);
FileSystemDriverRef CreateNTFSDriver(const VolumeSource& source);
FileSystemDriverRef CreateReFSDriver(const VolumeSource& source);
FileSystemDriverRef CreateXFSDriver(const VolumeSource& source);

// The first driver that takes the volume. The writable ones are those that can change it.
FileSystemDriverRef CreateDriverByProbe(const VolumeSource& source);
FileSystemDriverRef CreateWritableDriverByProbe(const VolumeSource& source);

struct FileSystemFactory {
  FileSystemDriverRef (*create)(const VolumeSource&);
  uint16_t types;  // bit n: makes drivers for type n of the resize engine

  // Mount the volume and open its root directory, or answer null; then `reason` tells why, if a
  // driver knows the file system or the disk fails.

  // The disk goes over to the driver that takes it; else it stays with the caller.
  std::unique_ptr<rio_dir> OpenFileSystemRoot(std::unique_ptr<Fdisk::SimpleDisk>& disk,
                                              Common::Error* reason = nullptr) const;
  // The disk stays the caller's and outlives everything opened on it.
  std::unique_ptr<rio_dir> OpenFilteredFileSystemRoot(Fdisk::SimpleDisk* disk,
                                                      const uint8_t* filter,
                                                      uint32_t filter_size) const;
  std::unique_ptr<rio_dir> OpenFileSystemRootInRange(Fdisk::SimpleDisk* disk, uint64_t start,
                                                     uint64_t size,
                                                     Common::Error* reason = nullptr) const;
};

// The places of the factories in the table.
enum FileSystemFactoryPlace {
  kAnyFactory,  // tries all drivers
  kAnyWritableFactory,
  kExtfsFactory,
  kFATFactory,
  kHFSPlusFactory,
  kNTFSFactory,
  kReFSFactory,
  kXFSFactory,
};
extern const FileSystemFactory FileSystemFactoryTable[kXFSFactory + 1];
