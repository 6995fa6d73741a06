#pragma once

#include <vector>

#include "core/file/filesys/xfs/driver.h"

// A file, directory, link or device: a checked copy of its record. It lives as long as an InodeRef
// to it.
class XFSDriver::Inode : public Common::ReferenceCount {
 public:
  // One of the two areas behind the record's fixed fields: for the data, and for the extended
  // attributes.
  struct Fork {
    xfs::ForkFormat format;
    const uint8_t* data;
    uint32_t size;     // 0 for an inode without attributes
    uint64_t extents;  // how many the whole fork has
  };

  // Raises "The file is corrupted." for what isn't a sound inode.
  Inode(XFSDriver& driver, uint64_t number);

  uint64_t Number() const { return number_; }
  // Without the fields that only version 3 has, unless it has that version.
  const xfs::InodeRecord& Record() const {
    return *reinterpret_cast<const xfs::InodeRecord*>(bytes_.data());
  }
  FileTypeCode FileType() const { return PosixFileType(Record().mode); }
  const Fork& Data() const { return data_; }
  const Fork& Attributes() const { return attributes_; }

  // Milliseconds since 1970 of one of the record's times.
  int64_t Time(const uint8_t (&stored)[8]) const;
  int64_t CreationTime() const;  // 0 where it isn't kept
  uint32_t LinkCount() const;
  uint32_t DeviceNumber() const;  // 0 for what isn't a device
  uint32_t LinuxFlags() const;    // as the "GUFL" request tells them

  friend void intrusive_ptr_release(Inode* inode) {
    if (--inode->references_ == 0) delete inode;
  }

 private:
  void ReadForks();
  void CheckDataFork() const;
  void CheckAttributeFork() const;

  const uint64_t number_;
  const bool big_times_;
  std::vector<uint8_t> bytes_;
  Fork data_{};
  Fork attributes_{};
};
