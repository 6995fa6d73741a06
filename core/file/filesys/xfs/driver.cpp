/*
 * Translates the volume's block and inode numbers into disk blocks and tells whether metadata
 * belongs where it was found. Reads of blocks and inodes go through BlockToSector, which rejects
 * addresses outside the volume. The IsIdentified methods compare UUID, owner and address before
 * the checksum. The driver also keeps track of open files, so that an inode has one File at a
 * time.
 */
#include "core/file/filesys/xfs/driver.h"

#include <cstring>

#include "core/file/filesys/xfs/checks.h"
#include "core/file/filesys/xfs/directory.h"
#include "core/file/filesys/xfs/file.h"

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/driver"};

constexpr uint32_t kAddressUnit = 512;

}  // namespace

// Directories hold inodes.
XFSDriver::~XFSDriver() {
  // Must happen here, while the driver that the cached directories refer to is still whole.
  ClearDirectoryCache();
}

std::unique_ptr<FileSystemDriver::DirectoryObject> XFSDriver::OpenDirById(uint64_t id) {
  return std::make_unique<Directory>(*this, id);
}

void XFSDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = super_.total_blocks * BytesPerBlock();
  *free = super_.free_blocks * BytesPerBlock();
  *available = 0;  // nothing can be written
}

void XFSDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  CopyLabel(buffer, units, super_.volume_name, sizeof(super_.volume_name));
}

void XFSDriver::PrepareToWrite() {
  throw Common::Error(kHere.At(), Common::kReadOnly);
}

uint64_t XFSDriver::BlockToSector(uint64_t block, uint64_t count) const {
  // The high bits give the group, the low ones the block in it. With groups of 1000 blocks and 10
  // low bits, block 2053 is block 5 of group 2, so 2005 in a row; at 8 disk blocks each, it starts
  // at 16040.
  const uint64_t group = block >> super_.log_group_blocks;
  const uint64_t in_group = block & ((uint64_t(1) << super_.log_group_blocks) - 1);
  // `count` is compared with the group's size first, so that the subtraction can't wrap.
  Require(block != 0 && group < super_.group_count && count <= super_.group_blocks &&
              in_group <= super_.group_blocks - count,
          kHere.At());
  const uint64_t linear = group * super_.group_blocks + in_group;
  // The last group may be shorter than the others.
  Require(linear + count <= super_.total_blocks, kHere.At());
  return linear * DiskBlocksPerBlock();
}

FileSystemDriver::BufferRef XFSDriver::ReadBlock(uint64_t block) {
  return GetBuffer(BlockToSector(block, 1), DiskBlocksPerBlock());
}

FileSystemDriver::BufferRef XFSDriver::ReadInodeBlock(uint64_t number, uint32_t& offset) {
  // The low bits pick the record: with 16 inodes of 256 bytes in a block, inode 133 is in block 8
  // at 5 * 256 = 1280.
  offset = uint32_t(number & (super_.inodes_per_block - 1)) * super_.inode_size;
  return ReadBlock(number >> super_.log_inodes_per_block);
}

bool XFSDriver::IsOwnUuid(const uint8_t* uuid) const {
  const uint8_t* own = Incompatible() & kMetadataUuid ? super_.metadata_uuid : super_.uuid;
  return memcmp(uuid, own, sizeof(super_.uuid)) == 0;
}

bool XFSDriver::IsIdentifiedBesidesChecksum(const uint8_t* data, uint64_t disk_block,
                                            uint64_t owner, const Identity& identity) const {
  const auto number = [&](uint8_t position) -> uint64_t {
    return *reinterpret_cast<const big_uint64_t*>(data + position);
  };
  // The stored address counts units of 512 bytes, so disk block 100 of 4096 bytes must read 800.
  return IsOwnUuid(data + identity.uuid) && number(identity.owner) == owner &&
         number(identity.address) == disk_block * (BlockSize() / kAddressUnit);
}

bool XFSDriver::IsIdentified(const void* data, uint32_t size, uint64_t disk_block, uint64_t owner,
                             const Identity& identity) const {
  return IsIdentifiedBesidesChecksum(static_cast<const uint8_t*>(data), disk_block, owner,
                                     identity) &&
         HasValidChecksum(data, size, identity.checksum);
}

bool XFSDriver::IsIdentified(const BufferRef& block, uint64_t owner,
                             const Identity& identity) const {
  // Repeated on each call, since the expected owner may differ; only the checksum's result is
  // remembered.
  if (!IsIdentifiedBesidesChecksum(block.Data(), block.FirstBlock(), owner, identity)) return false;
  uint8_t& verified = block.Notes()[0];  // the position of the checksum that was found right
  if (verified == identity.checksum) return true;
  if (!HasValidChecksum(block.Data(), uint32_t(block.Size()), identity.checksum)) return false;
  // Noted only after success, so a damaged block fails each time, and an identity with its
  // checksum elsewhere is computed anew.
  verified = identity.checksum;
  return true;
}

boost::intrusive_ptr<XFSDriver::File> XFSDriver::OpenFile(const InodeRef& inode) {
  const auto known = open_files_.find(inode->Number());
  if (known != open_files_.end()) return known->second;
  const boost::intrusive_ptr<File> file(new File(*this, inode));
  // The map holds a plain pointer that keeps no file alive, so ForgetFile must remove it before
  // the File is gone.
  open_files_[inode->Number()] = file.get();
  return file;
}
