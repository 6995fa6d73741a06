#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/fdisk/disk.h"
#include "core/hosted/file_disk.h"

namespace Simulated {

// A disk below a file-system driver, which records what it's asked for and can misbehave.
class Disk : public Fdisk::SimpleDisk {
 public:
  struct Request {
    uint32_t operation;
    uint64_t first_block;
    uint64_t block_count;

    friend bool operator==(const Request&, const Request&) = default;
  };
  std::vector<Request> requests;  // flushes too
  uint64_t bytes_moved = 0;

  bool write_protected = false;
  uint64_t bad_block = UINT64_MAX;  // refuses each write that reaches it
  // The nth request from here on (the next is 1) fails with a device error, or that one and all
  // after it. A torn one has moved the first half of its blocks by then.
  void Fail(size_t nth, bool and_all_after = false) {
    failures_[requests.size() + nth] = false;
    if (and_all_after) fails_from_ = requests.size() + nth;
  }
  void Tear(size_t nth) { failures_[requests.size() + nth] = true; }
  // Of the writes alone, the nth from here on is refused, or that one and all after it: a power
  // cut.
  void RefuseWrite(size_t nth, bool and_all_after = false) {
    refused_write_ = writes_ + nth;
    refuse_all_after_ = and_all_after;
  }

  // The log of what reached the disk, for a copy of the volume on which the power was cut between
  // two writes.
  struct LoggedWrite {
    uint64_t offset;
    std::string bytes;
  };
  bool logs_writes = false;
  std::vector<LoggedWrite> log;

  Common::Error IoOp(uint32_t operation, uint64_t first_block, void* buffer, uint64_t block_count,
                     uint32_t extra = 0) override;

 protected:
  virtual Common::Error Read(uint64_t offset, void* to, size_t count) = 0;
  virtual Common::Error Write(uint64_t offset, const void* from, size_t count) = 0;
  virtual Common::Error Flush() { return Common::NoError; }

 private:
  std::map<size_t, bool> failures_;
  size_t fails_from_ = SIZE_MAX;
  size_t writes_ = 0;
  size_t refused_write_ = 0;
  bool refuse_all_after_ = false;
};

class MemoryDisk : public Disk {
 public:
  explicit MemoryDisk(std::string contents, uint32_t block_size = 512);

  std::string bytes;

 private:
  Common::Error Read(uint64_t offset, void* to, size_t count) override;
  Common::Error Write(uint64_t offset, const void* from, size_t count) override;
};

// Calls `check` with what a disk holds after each of the writes that changed it from this state,
// and how many these are: what a power cut leaves. It returns whether to go on.
template <class Check>
void CutPower(MemoryDisk disk, const std::vector<Disk::LoggedWrite>& log, Check&& check) {
  for (size_t i = 0; i < log.size(); ++i) {
    disk.bytes.replace(log[i].offset, log[i].bytes.size(), log[i].bytes);
    if (!check(disk, i + 1)) return;
  }
}

// What becomes of a disk that itself stays as it is. So many can begin with the same large one.
class ChangedDisk : public Disk {
 public:
  explicit ChangedDisk(const MemoryDisk& before);

  std::string Bytes() const;

 private:
  static constexpr size_t kPiece = 4096;

  Common::Error Read(uint64_t offset, void* to, size_t count) override;
  Common::Error Write(uint64_t offset, const void* from, size_t count) override;

  const std::string& before_;
  std::map<uint64_t, std::string> pieces_;  // that have changed, by offset
};

// An image file or a device.
class ImageDisk : public Disk {
 public:
  explicit ImageDisk(const std::string& path, uint32_t block_size = 512);

 private:
  Common::Error Read(uint64_t offset, void* to, size_t count) override;
  Common::Error Write(uint64_t offset, const void* from, size_t count) override;
  Common::Error Flush() override;

  Hosted::FileDisk file_;
};

}  // namespace Simulated
