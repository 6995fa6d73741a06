#pragma once

#include "core/file/filesys/framework/driver_objects.h"

// Requests that a stream on a mounted volume answers itself.

// "GSEC": the blocks in which the current position lies.
struct FileLocationRequest : ioctl_request {
  uint64_t first_block;  // or kHole
  uint64_t block_count;
  bool flag;  // always false
};

// "ADVS": the range will be read in order, so a disk that can may read ahead.
struct ReadAheadRequest : ioctl_request {
  uint64_t offset;
  uint64_t length;
  uint32_t mode;  // 1
};

// The stream through which callers read and write a file on a mounted volume. It keeps the position
// and the sharing rules; the file object does the rest. The volume stays mounted as long as it
// lives.
class FileSystemDriver::FileReference : public rio_file {
 public:
  // Only CreateFileReference makes them. Raises kOpenFailed when another stream on the file, or
  // this one, doesn't share.
  FileReference(FileSystemDriver& driver, FilePtr file, bool write, bool shareWrite);
  ~FileReference() override;

  using i_file::Read;
  using o_file::Write;
  void Read(void* to, uint32_t count, uint32_t* got) override;
  void Write(const void* from, uint32_t count, uint32_t* written) override;
  void Flush() override;  // the whole volume
  void Truncate(uint64_t size) override;
  uint64_t GetSize() override;  // 0 on a failure
  uint64_t Seek(uint64_t position) override;
  uint64_t SeekCur(int64_t delta) override;
  uint64_t SeekEnd(int64_t delta) override;
  void IOCTL(ioctl_request* request) override;

 private:
  // Does nothing while an error is pending.
  template <class Operation>
  void Run(Operation&& operation);
  void ScheduleReadAhead(uint64_t offset, uint64_t length);

  const FileSystemDriverRef driver_;
  FilePtr file_;
  const bool write_;
  const bool share_write_;
  uint64_t position_ = 0;
  // What was announced and isn't ordered yet: the disk takes one run of the file at a time.
  uint64_t ahead_start_ = 0;
  uint64_t ahead_length_ = 0;
};
