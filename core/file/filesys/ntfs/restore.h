#pragma once

#include <optional>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/ntfs/file_object.h"

namespace ntfs {

// A data stream that is made anew.
class RestoredData {
 public:
  // Finds the stream by its name as it's saved, or creates it.
  RestoredData(NTFSFileObject& file, const std::u16string& saved_name);

  void Clear();
  // Goes on at this position. The stream becomes at least so long.
  void Seek(uint64_t position);
  // Writes all of the bytes, or raises 0x40004 "The disk is full.".
  void Write(Bytes bytes);

 private:
  void TellSize();

  NTFSFileObject& file_;
  AttributeRef data_;
  bool is_unnamed_;
  uint64_t position_ = 0;
};

// Takes records in the form of Windows' own backups. They may be cut anywhere.
class RestoreWinStreams {
 public:
  RestoreWinStreams(NTFSFileObject& file, uint32_t options) : file_(file), options_(options) {}

  void Write(Bytes bytes);
  bool IsInRecord() const { return !start_.empty(); }

 private:
  void Begin();
  void Take(Bytes bytes);
  void Finish();

  NTFSFileObject& file_;
  const uint32_t options_;
  std::vector<uint8_t> start_;  // of the record: its header and name
  bool has_begun_ = false;      // with its data
  uint32_t id_ = 0;
  uint64_t left_ = 0;
  std::optional<RestoredData> data_;
  std::vector<uint8_t> value_;  // what must be there whole before it has an effect
};

// Looks through the extended attributes that other systems save. They have no place here, but one
// of them can be all that there is of a file's contents: that is refused with kNotSupported.
class DroppedAttributes {
 public:
  void Write(Bytes bytes);

 private:
  std::vector<uint8_t> start_;  // of the record: its header and name
  uint64_t value_left_ = 0;     // of the record before
};

// Gives a file or directory what a backup tells of it.
class RestoreObject : public file_restore_object {
 public:
  RestoreObject(const NTFSFileObject& file, uint32_t options);

  uint32_t Write(uint32_t kind, const void* data, uint32_t count) override;
  void End() override;

 private:
  NTFSFileObject file_;
  const uint32_t options_;
  std::vector<uint8_t> attributes_;
  std::vector<uint8_t> times_;
  RestoreWinStreams win_streams_;
  std::vector<uint8_t> posix_record_;
  DroppedAttributes dropped_attributes_;
  std::optional<RestoredData> plain_data_;
};

}  // namespace ntfs
