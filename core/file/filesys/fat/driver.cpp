#include "core/file/filesys/fat/driver.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/fat/allocation_table.h"
#include "core/file/filesys/fat/directory.h"
#include "core/file/filesys/framework/errors.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/driver"};

}  // namespace

FATDriver::FATDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
                     uint32_t cache_key, const uint8_t* first_block, const uint8_t* filter,
                     uint32_t filter_size)
    : FileSystemDriverWindows(disk, partition_start, volume_size, cache_key),
      filter_(filter),
      filter_size_(filter_size) {
  if (BlockSize() < 512) throw NotThisFileSystem(kHere.At());
  const BufferPtr boot = CopyFirstBlock(first_block);
  layout_ = fat::ReadLayout(*reinterpret_cast<const fat::BootSector*>(boot->data), BlockSize(),
                            VolumeSize());
  table_ = FATHandler::Create(*this);
}

FATDriver::~FATDriver() {
  ClearDirectoryCache();
  if (FlushAtEnd()) RunAtEnd([&] { MarkUnmounted(); });
}

// Refuses to change a volume with a filter: a name that is hidden could be given twice, and what is
// new could vanish.
void FATDriver::PrepareToWrite() {
  if (filter_size_) throw Common::Error(kHere.At(), Common::kReadOnly);
  if (!table_->IsMarkedSound()) return;
  TestWriting();
  MarkSound(false);
  marked_in_use_ = true;
}

// Changes the mark on the disk too. That is done before all other changes, or after them.
void FATDriver::MarkSound(bool sound) {
  table_->MarkSound(sound);
  try {
    FlushBuffers();
    FlushDisk();
  } catch (...) {
    table_->MarkSound(!sound);
    throw;
  }
}

// Marks the volume as sound once all has reached the disk. A volume that others have left marked as
// in use stays so.
void FATDriver::MarkUnmounted() {
  if (!marked_in_use_ || NeedsCheck()) return;
  MarkSound(true);
  marked_in_use_ = false;
  EndChanges();
}

void FATDriver::EndChain(uint32_t last, uint32_t next) {
  table_->SetEntry(last, FATHandler::kEndOfChain);
  old_links_[last] = next;
}

void FATDriver::WriteBack() {
  ++write_backs_;
  if (!old_links_.empty()) WriteNewSizes();
  FileSystemDriver::WriteBack();
}

// Brings the sizes of shorter files to the disk while it still has their old chains.
void FATDriver::WriteNewSizes() {
  for (const auto& [last, next] : old_links_) table_->SetEntry(last, next);
  Common::FirstFailure failure;
  failure.Try([&] {
    WriteBuffers();
    FlushDisk();
  });
  for (const auto& [last, next] : old_links_) table_->SetEntry(last, FATHandler::kEndOfChain);
  failure.Raise();
  old_links_.clear();
}

// Writes what belongs to the table to all its copies.
void FATDriver::WriteBlocks(const uint8_t* from, uint64_t block, uint64_t count) {
  const uint64_t table_end = uint64_t(layout_.table_start) + layout_.table_sectors;
  while (count) {
    const bool in_table = block >= layout_.table_start && block < table_end;
    const uint64_t end = in_table            ? table_end
                         : block < table_end ? layout_.table_start
                                             : UINT64_MAX;
    const uint64_t moved = std::min(count, end - block);
    // Other systems read the first copy, which is therefore written last.
    for (uint32_t copy = in_table ? layout_.table_copies : 1; copy-- > 0;) {
      const uint64_t place = in_table ? layout_.first_copy_start +
                                            uint64_t(copy) * layout_.table_sectors +
                                            (block - layout_.table_start)
                                      : block;
      FileSystemDriver::WriteBlocks(from, place, moved);
    }
    from += moved * BlockSize();
    block += moved;
    count -= moved;
  }
}

void FATDriver::IOCTL(ioctl_request* request) {
  if (request->code == RequestCode("MKFF")) {
    const auto& files = static_cast<MakeFilesFirstRequest&>(*request);
    BeginChange();
    MakeFilesFirst(files.first, files.second);
  } else {
    FileSystemDriver::IOCTL(request);
    if (request->code == RequestCode("DMNT")) MarkUnmounted();
  }
}

std::unique_ptr<FileSystemDriver::DirectoryObject> FATDriver::OpenDirById(uint64_t id) {
  const auto cluster = uint32_t(id);
  if (id != 0 && !layout_.IsCluster(cluster)) throw Common::Error(kHere.At(), Common::kOpenFailed);
  return std::make_unique<FATDirectory>(*this, cluster);
}

void FATDriver::GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) {
  *total = layout_.FirstSector(layout_.EndCluster()) * BlockSize();
  *free = *available = uint64_t(GetAvailableClusters()) * ClusterSize();
}

// Takes the label from the root directory, if it has one: the one in the boot sector is often
// older.
void FATDriver::GetVolumeLabel(char16_t* buffer, uint32_t units) {
  fat::ShortName name;
  auto& root = static_cast<FATDirectory&>(*OpenCachedDirectory(0));
  if (const fat::ShortEntry* entry = root.FindLabel()) {
    name = entry->name;
  } else {
    const BufferRef sector = GetBuffer(0, 1);
    const auto& boot = sector.At<fat::BootSector>(0);
    memcpy(name.data(), layout_.root_cluster ? boot.fat32.label : boot.fat16.label, name.size());
  }
  std::replace(name.begin(), name.end(), '\0', ' ');
  std::u16string label;
  Common::FatToUnicode(label, name.data(), name.size());
  label.resize(label.find_last_not_of(u' ') + 1);
  buffer[label.copy(buffer, units - 1)] = 0;
}

int FATDriver::CompareNames(const file_identifier& a, const file_identifier& b) {
  const bool a_is_own = a.Size() == sizeof(fat::ShortName);
  const bool b_is_own = b.Size() == sizeof(fat::ShortName);
  if (!a_is_own || !b_is_own) return a_is_own - b_is_own;
  const int order = memcmp(a.Data(), b.Data(), sizeof(fat::ShortName));
  return (order > 0) - (order < 0);
}

void FATDriver::NormalizeName(std::u16string& name) {
  Common::ToUpper(name);
}

bool FATDriver::PassesFilter(const fat::ShortEntry& entry) const {
  if (filter_size_ == 0) return true;
  if (entry.size == 0 && !(entry.attributes & fat::kDirectoryAttribute)) return true;
  const uint32_t cluster = layout_.FirstCluster(entry);
  if (cluster < 2) return true;
  const uint32_t bit = cluster - 2;
  return bit < filter_size_ && filter_[bit / 8] >> bit % 8 & 1;
}
