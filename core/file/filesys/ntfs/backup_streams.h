#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/record.h"

// What backups of files and directories are put together from.
namespace ntfs {

// A record that is kept until it's asked for.
class BackupRecord : public FileSystemDriver::BackupObject {
 public:
  BackupRecord(uint32_t piece_kind, std::vector<uint8_t> bytes);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  const std::vector<uint8_t> bytes_;
};

// Makes a stream in the form of Windows' own backups.
std::vector<uint8_t> MakeWinStream(uint32_t id, uint32_t attributes, Bytes data);

// A data stream without its holes.
class BackupDataStream : public FileSystemDriver::BackupObject {
 public:
  // Reads data of the stream, as FileObject::Read does.
  using Source = std::function<void(void* to, uint64_t offset, uint32_t count, uint32_t* done)>;

  // The ranges are those that hold data. Memory that begins at a multiple of `block_size` suits the
  // source best.
  BackupDataStream(const std::u16string& name, uint64_t length, std::map<uint64_t, uint64_t> ranges,
                   uint32_t block_size, Source source);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  void Announce();

  const std::u16string name_;            // as it's saved
  std::map<uint64_t, uint64_t> ranges_;  // those to come
  const uint32_t block_size_;
  const Source source_;
  bool is_sparse_;
  std::vector<uint8_t> header_;  // to be read before the data from `position_` to `end_`
  uint64_t position_ = 0;
  uint64_t end_ = 0;
};

// Makes what the backup of encrypted data begins with: the keys, each in a form for one user.
std::vector<uint8_t> MakeEFSFile(Bytes keys);

// A data stream of an encrypted file, as it's stored.
class BackupEFSDataStream : public FileSystemDriver::BackupObject {
 public:
  BackupEFSDataStream(BaseFileRecord& record, const std::u16string& name);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  void Announce();
  void DescribeBlock(uint8_t* to) const;

  const AttributeRef data_;
  const std::map<uint64_t, uint64_t> ranges_;  // that hold data
  const uint32_t block_size_;                  // of the disk
  uint64_t unit_size_ = 0;                     // of data with holes
  std::vector<uint8_t> header_;                // to be read first
  // The next block of the backup: data, or a hole.
  uint64_t position_ = 0;
  uint64_t length_ = 0;
  bool is_hole_ = false;
};

}  // namespace ntfs
