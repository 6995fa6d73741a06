/*
 * Turns a range of a disk into an open root directory by letting driver constructors try the
 * volume. A probing factory reads the first block once, lends it to its candidates in order and
 * stops at the first that accepts; the other factories go straight to their own driver. A
 * constructor that fails yields null, and the first real error is kept for the caller who asked
 * for a reason. The FileSystemFactory methods differ in how they fill the VolumeSource and in who
 * owns the disk, and all end in Mount.
 */
#include "core/file/filesys/mount/factories.h"

#include "core/file/filesys/extfs/driver.h"
#include "core/file/filesys/fat/driver.h"
#include "core/file/filesys/hfsplus/driver.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/refs/driver.h"
#include "core/file/filesys/refs/driver_v1.h"
#include "core/file/filesys/xfs/driver.h"

namespace {

// A constructor that throws declines.
template <class Driver, class... Arguments>
FileSystemDriverRef TryDriver(const VolumeSource& source, Arguments... arguments) {
  try {
    return new Driver(source.disk, source.start, source.size, source.cache_key, arguments...);
  } catch (const NotThisFileSystem&) {
    // The reason stays untouched, so a foreign volume can be told from one that failed.
    return nullptr;
  } catch (...) {
    // The first error wins: if one driver knew the volume but failed, what later candidates throw
    // doesn't hide it. The caller must pass in a reason with code 0, or nothing is recorded here.
    if (source.reason && source.reason->Code() == 0) *source.reason = CaughtVolumeError();
    return nullptr;
  }
}

using Factory = FileSystemDriverRef (*)(const VolumeSource&);

FileSystemDriverRef ProbeFileSystem(VolumeSource source, std::initializer_list<Factory> factories) {
  // Declared outside the block below because source.first_block points into it until the last
  // candidate has had its try.
  FileSystemBufferHolder::BufferPtr first_block;
  if (!source.first_block) {
    const uint32_t size = source.disk->GetBlockSize();
    first_block = FileSystemBufferHolder::NewBuffer(size, size);
    const Common::Error error = source.disk->IoOp(Fdisk::kRead, source.start, first_block->data, 1);
    if (error.Code() != 0) {
      if (source.reason) *source.reason = error;
      return nullptr;
    }
    source.first_block = first_block->data;
  }
  for (const Factory create : factories) {
    if (FileSystemDriverRef driver = create(source)) return driver;
  }
  return nullptr;
}

// Mounts the volume and opens its root, which alone holds the driver from then on. A disk that
// is given away goes to the driver as soon as there is one.
std::unique_ptr<rio_dir> Mount(const FileSystemFactory& factory, const VolumeSource& source,
                               std::unique_ptr<Fdisk::SimpleDisk>* disk = nullptr) {
  const AllocationGuard guard;
  try {
    const FileSystemDriverRef driver = factory.create(source);
    if (!driver) return nullptr;
    // The disk moves only once a driver exists, so a refused disk stays with the caller. A failure
    // to open the root comes after the move.
    if (disk) driver->OwnDisk(std::move(*disk));
    return driver->OpenRootDirectory();
  } catch (...) {
    return nullptr;
  }
}

// The last block's number is one less than the count: 999 means 1000 blocks.
VolumeSource WholeDisk(Fdisk::SimpleDisk* disk) {
  return {.disk = disk, .start = 0, .size = disk->GetLastBlock() + 1};
}

}  // namespace

// Passes no first block: an ext superblock starts 1024 bytes into the volume, which is behind the
// first block where blocks have 512 bytes.
FileSystemDriverRef CreateExtfsDriver(const VolumeSource& source) {
  return TryDriver<extfs::ExtfsDriver>(source, source.filter, source.filter_size);
}

FileSystemDriverRef CreateFATDriver(const VolumeSource& source) {
  return TryDriver<FATDriver>(source, source.first_block, source.filter, source.filter_size);
}

FileSystemDriverRef CreateHFSPlusDriver(const VolumeSource& source) {
  return TryDriver<hfsplus::HFSPlusDriver>(source, source.filter, source.filter_size);
}

FileSystemDriverRef CreateNTFSDriver(const VolumeSource& source) {
  return TryDriver<ntfs::NTFSDriver>(source, source.first_block, source.filter, source.filter_size);
}

// These drivers know no filter.

FileSystemDriverRef CreateReFSDriver(const VolumeSource& source) {
  // Declining keeps a request with a filter from being met without it.
  if (source.filter_size) return nullptr;
  // The older driver is tried after any failure of the first, whose error, if it was one, remains
  // the reason.
  if (auto driver = TryDriver<refs::ReFSDriver>(source, source.first_block)) return driver;
  return TryDriver<refs::ReFSv1Driver>(source, source.first_block);
}

FileSystemDriverRef CreateXFSDriver(const VolumeSource& source) {
  if (source.filter_size) return nullptr;
  return TryDriver<XFSDriver>(source, source.first_block);
}

FileSystemDriverRef CreateDriverByProbe(const VolumeSource& source) {
  return ProbeFileSystem(source, {CreateFATDriver, CreateNTFSDriver, CreateReFSDriver,
                                  CreateExtfsDriver, CreateXFSDriver, CreateHFSPlusDriver});
}

FileSystemDriverRef CreateWritableDriverByProbe(const VolumeSource& source) {
  return ProbeFileSystem(
      source, {CreateFATDriver, CreateNTFSDriver, CreateExtfsDriver, CreateHFSPlusDriver});
}

// The rows must keep the order of FileSystemFactoryPlace, whose values are their indexes. A
// probing row's mask is the union of its drivers' masks: 0x0071, 0xC001, 0x0181 and 0x0401
// together make 0xC5F1. A driver that gains a type needs the bit in the probing rows that try it,
// too.
constexpr FileSystemFactory FileSystemFactoryTable[] = {
    {CreateDriverByProbe, 0xDFF1}, {CreateWritableDriverByProbe, 0xC5F1},
    {CreateExtfsDriver, 0x0071},   {CreateFATDriver, 0xC001},
    {CreateHFSPlusDriver, 0x0181}, {CreateNTFSDriver, 0x0401},
    {CreateReFSDriver, 0x1801},    {CreateXFSDriver, 0x0201},
};

std::unique_ptr<rio_dir> FileSystemFactory::OpenFileSystemRoot(
    std::unique_ptr<Fdisk::SimpleDisk>& disk, Common::Error* reason) const {
  // WholeDisk asks the disk for its size, so a missing disk must be answered first.
  if (!disk) return nullptr;
  VolumeSource source = WholeDisk(disk.get());
  source.reason = reason;
  return Mount(*this, source, &disk);
}

std::unique_ptr<rio_dir> FileSystemFactory::OpenFilteredFileSystemRoot(Fdisk::SimpleDisk* disk,
                                                                       const uint8_t* filter,
                                                                       uint32_t filter_size) const {
  VolumeSource source = WholeDisk(disk);
  source.filter = filter;
  source.filter_size = filter_size;
  return Mount(*this, source);
}

std::unique_ptr<rio_dir> FileSystemFactory::OpenFileSystemRootInRange(Fdisk::SimpleDisk* disk,
                                                                      uint64_t start, uint64_t size,
                                                                      Common::Error* reason) const {
  return Mount(*this, {.disk = disk, .start = start, .size = size, .reason = reason});
}
