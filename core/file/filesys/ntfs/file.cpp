/*
 * Serves reads and changes of an open file's unnamed data, and hands times, backup and restore on
 * to other classes. Data opens the attributes on first use and decides whether the overlay filter
 * holds the contents; reads then go through a resource reader, while writes are refused. Writes
 * only mark the file as changed, and Flush brings the recorded data information up to date.
 */
#include "core/file/filesys/ntfs/file.h"

#include <cstring>

#include "core/file/filesys/ntfs/backup.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/restore.h"
#include "core/file/filesys/ntfs/times.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/file"};

}  // namespace

NTFSFile::NTFSFile(FileRecordRef record) : NTFSFileObject(std::move(record)) {
  Record().Driver().OpenedObjects()[Record().Number()] = this;
}

NTFSFile::~NTFSFile() {
  Record().Driver().OpenedObjects().erase(Record().Number());
}

// A file that stands for something else has no data that anybody could read, except for those of
// the overlay filter.
Attribute& NTFSFile::Data() {
  if (!data_) {
    // Since data_ is set last, a call that throws here leaves it empty, and the next call checks
    // again.
    if (Record().GetAttribute(kReparsePoint)) {
      wof_data_ = Record().GetAttribute(kData, kWofStream);
      if (!wof_data_) throw Common::Error(kHere.At(), Common::kUnsupportedFileType);
    }
    data_ = Record().NeedAttribute(kData);
  }
  return *data_;
}

void NTFSFile::GetPhysLocation(uint64_t offset, uint64_t* first_block, uint64_t* block_count) {
  Attribute& data = Data();
  // This can only be tested after Data, which sets wof_data_.
  if (wof_data_) throw Common::Error(kHere.At(), Common::kNotSupported);
  data.GetPhysLocation(offset, first_block, block_count);
}

void NTFSFile::Read(void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  Attribute& data = Data();
  if (!wof_data_) return data.ReadData(buffer, offset, count, done);
  if (!resource_reader_) {
    resource_reader_ =
        GetWofResourceReader(*Record().NeedAttribute(kReparsePoint), wof_data_, data.Size());
  }
  resource_reader_->Read(buffer, offset, count, done);
}

Attribute& NTFSFile::DataForChange() {
  Attribute& data = Data();
  if (wof_data_) throw Common::Error(kHere.At(), Common::kUnsupportedFileType);
  return data;
}

void NTFSFile::Write(const void* buffer, uint64_t offset, uint32_t count, uint32_t* done) {
  Attribute& data = DataForChange();
  // Set before writing, so that a write that fails halfway still has its information updated by
  // the next Flush.
  changed_ = true;
  data.WriteData(buffer, offset, count, done);
}

void NTFSFile::Truncate(uint64_t size) {
  // The present size is accepted even for a file of the overlay filter, as DataForChange comes
  // later.
  if (size == Size()) return;
  DataForChange().SetSize(size);
  changed_ = true;
  Flush();
}

void NTFSFile::SetTime(int64_t modification, int64_t creation, int64_t access) {
  // Called only for its check, which throws before any time is changed.
  DataForChange();
  NTFSFileObject::SetTime(FromMilliseconds(modification), FromMilliseconds(creation),
                          FromMilliseconds(access));
}

void NTFSFile::Flush() {
  if (!changed_) return;
  UpdateDataInfo(Data());
  // Cleared last: if the update throws, the next Flush tries again.
  changed_ = false;
}

// "IBSI" says that all but the file's data is wanted soon.
void NTFSFile::IOCTL(ioctl_request* request) {
  if (request->code != RequestCode("IBSI")) return FileObject::IOCTL(request);
  Record().ReadAllAttributes();
}

std::unique_ptr<FileSystemDriver::BackupObject> NTFSFile::Backup(uint32_t options) {
  return std::make_unique<BackupObject>(*this, options);
}

std::unique_ptr<file_restore_object> NTFSFile::Restore(uint32_t options) {
  return std::make_unique<RestoreObject>(*this, options);
}

std::unique_ptr<uint8_t[]> NTFSFile::GetAllocationMap(uint64_t offset, uint64_t length) {
  const std::map<uint64_t, uint64_t> ranges = Data().GetAllocationMap(offset, length);
  const auto count = uint32_t(ranges.size());
  // The count takes the first 4 bytes, the next 4 stay zero, and each range adds 16 bytes in
  // ascending order of start: two ranges need 40 bytes.
  auto map = std::make_unique<uint8_t[]>(8 + 16 * ranges.size());
  memcpy(map.get(), &count, sizeof(count));
  uint8_t* to = map.get() + 8;
  for (const auto& [start, size] : ranges) {
    memcpy(to, &start, 8);
    memcpy(to + 8, &size, 8);
    to += 16;
  }
  return map;
}

}  // namespace ntfs
