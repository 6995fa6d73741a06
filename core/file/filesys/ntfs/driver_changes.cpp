/*
 * Carries out changes to the volume and keeps the order in which they reach the disk.
 * PrepareToWrite refuses volumes that may only be read, sets the mark of use and resets the
 * journal, all before the first change. A change then runs in MakeChange, which tries again when
 * the disk is full. New clusters are found, taken and filled, while old ones are planned, handed
 * over at the end of the change and become free only when Free is called for them. The destructor
 * writes what is left and takes the mark away if all went well.
 */
#include <algorithm>
#include <boost/smart_ptr/make_shared.hpp>
#include <cstring>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/bitmap.h"
#include "core/file/filesys/ntfs/directory.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/extend_index.h"
#include "core/file/filesys/ntfs/journal.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/placement.h"
#include "core/file/filesys/ntfs/secure_storage.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/driver_changes"};

}  // namespace

// The mark that the volume is in use is the first that a change writes, and goes last.
NTFSDriver::~NTFSDriver() {
  ClearDirectoryCache();
  RunAtEnd([&] { mft_->GiveBackSpare(); });
  // The mark stays if something couldn't be written, if the volume needs a check, or if it was
  // there before this driver came.
  if (!FlushAtEnd() || NeedsCheck() || !marked_dirty_) return;
  const Common::Error error = Run([&] {
    SetVolumeFlags(kVolumeIsDirty, 0);
    mft_->WriteLater(kVolumeRecord, kWriteLastRecord);  // even after its copy
  });
  if (error.Code() == 0 && FlushAtEnd()) return;
  // The attempt to remove the mark failed, perhaps halfway. It's set again so that the volume
  // still gets checked.
  Run([&] { SetVolumeFlags(0, kVolumeIsDirty); });
  FlushAtEnd();
}

// Marks the volume as in use. After a power cut its own system must check it then, since no journal
// tells what was changed.
void NTFSDriver::PrepareToWrite() {
  // With a filter some files are hidden, so a volume seen through one is only read.
  if (filter_.bits || !filter_.hidden.empty()) throw Common::Error(kHere.At(), Common::kReadOnly);
  FileSystemDriverWindows::PrepareToWrite();
  Journal journal(OpenSystemRecord(kLogRecord)->NeedAttribute(kData));
  if (!journal.IsDone()) throw Common::Error(kHere.At(), Common::kReadOnly);
  // A disk that can't be written shall say so before anything has changed in memory.
  TestWriting();
  mft_->RenewMirror();
  // SetVolumeFlags returns the old flags, so this becomes true only if the mark wasn't there yet.
  // A repeated call would find this driver's own mark, hence the condition in front.
  if (!marked_dirty_) marked_dirty_ = !(SetVolumeFlags(0, kVolumeIsDirty) & kVolumeIsDirty);
  // The mark is flushed before the journal is reset, and the reset before the caller changes
  // anything. In another order, a power cut could leave a changed volume that nothing marks.
  FlushBuffers();
  journal.Reset();
  FlushBuffers();
  FlushDisk();
}

void NTFSDriver::WriteBack() {
  FileSystemDriverWindows::WriteBack();
  // Reset only after the write has succeeded: if it raises, the moved files may still lack their
  // new place on the disk.
  moved_from_.reset();
}

// When the last tries begin, the disk has all that was done before, so that only this change needs
// an order.
void NTFSDriver::MakeChange(const BaseFileRecord& file,
                            const std::function<void(Placement&)>& change) {
  // A nested change shares the outer placement and catches nothing here, so a full disk ends the
  // outer change, which then starts again as a whole.
  if (placement_) return change(*placement_);
  Placement placement;
  placement_ = &placement;
  // Clears the pointer on errors too. Otherwise the next change would take itself for a nested one
  // and use a placement that is gone.
  struct Reset {
    NTFSDriver& driver;
    ~Reset() { driver.placement_ = nullptr; }
  } reset{*this};
  while (true) {
    placement.GoOnWith(file);
    try {
      return change(placement);
    } catch (const Common::Error& error) {
      // `file_` is the file being placed when the error came. If it already had leave to change in
      // place, another try would end the same way. On a full disk with nothing waiting to become
      // free, the first try fails, the file joins `in_place_`, and a second failure at that file
      // goes to the caller.
      const bool was_last_try = placement.in_place_.contains(placement.file_);
      if (error.Code() != Common::kDiskFull.code || was_last_try) throw;
    }
    if (FreeSpace()) continue;
    FlushBuffers();
    placement.in_place_.insert(placement.file_);
  }
}

void NTFSDriver::BeginMove(const BaseFileRecord& from) {
  // Further moves out of the same directory need no flush. After a move out of record 40, one out
  // of record 50 flushes first, so that 40 no longer waits.
  if (moved_from_ && moved_from_ != from.Number()) FlushBuffers();
}

void NTFSDriver::EndMove(const BaseFileRecord& from) {
  moved_from_ = from.Number();
  mft_->WriteLater(from.Number(), kWriteLastRecord);
}

void NTFSDriver::WriteBehindFiles(const BaseFileRecord& directory) {
  mft_->WriteLater(directory.Number(), kWriteNewNames);
}

void NTFSDriver::Free(uint32_t kind, uint64_t first, uint64_t count) {
  if (kind == kFreedRecords) mft_->Free(first, count);
  // The clusters come back as a run without a VCN, hence the 0 in the middle.
  if (kind == kFreedClusters) FreeClusters({{first, 0, count}});
}

uint32_t NTFSDriver::BlocksOfFreed(uint32_t kind) const {
  return kind == kFreedClusters ? SectorsPerCluster() : 0;
}

// Clears and sets flags of the volume, and returns the old ones.
uint16_t NTFSDriver::SetVolumeFlags(uint16_t clear, uint16_t set) {
  const auto volume = OpenSystemRecord(kVolumeRecord)->NeedAttribute(kVolumeInformation);
  VolumeInformation information{};
  Require(volume->Read(0, sizeof(information), &information) == sizeof(information), kHere.At());
  const uint16_t old = information.flags;
  // Other flags keep their values, and a bit named in both `clear` and `set` ends up set.
  information.flags = uint16_t((old & ~clear) | set);
  if (information.flags != old) {
    volume->Write(0, {reinterpret_cast<const uint8_t*>(&information), sizeof(information)});
  }
  return old;
}

uint32_t NTFSDriver::LargestAttribute() const {
  constexpr uint32_t kLongestHeader = 48;  // newer systems' is longer than this driver's
  // The header is followed by 2 bytes for each 512 bytes of the record and 2 more, rounded up to
  // 8. The last 8 bytes are for the end mark. A record of 1024 bytes gives 48 + 6, rounded to 56,
  // and leaves 960.
  const uint32_t first = (kLongestHeader + 2 * (record_size_ / 512 + 1) + 7) / 8 * 8;
  return record_size_ - first - 8;
}

// The disk gets the record together with its first attribute.
FileRecordRef NTFSDriver::CreateFileRecord() {
  auto [number, image] = mft_->Take();
  try {
    const auto record = boost::make_shared<BaseFileRecord>(*this, number, std::move(image));
    records_[number] = record.get();
    record->SetEnds(true);
    return record;
  } catch (...) {
    // Otherwise the number would stay taken although no file uses it.
    mft_->GiveBack(number);
    throw;
  }
}

bool NTFSDriver::FreeRecords(uint64_t least) {
  return !placement_ && CountFreedLater(kFreedRecords) >= least && FreeSpace();
}

boost::intrusive_ptr<NTFSDirectory> NTFSDriver::OpenParent(uint64_t reference) {
  // The cache is asked for the root by the id 0, whatever reference the name gives, so that there
  // aren't two objects for it.
  const uint64_t id = (reference & kRecordNumber) == kRootRecord ? 0 : reference;
  return static_cast<NTFSDirectory*>(OpenCachedDirectory(id));
}

ExtendIndex* NTFSDriver::ObjectIds() {
  if (version_ < kVersion3) return nullptr;
  if (!object_ids_) object_ids_ = std::make_unique<ExtendIndex>(*this, u"$ObjId", u"$O", 4);
  return object_ids_->Exists() ? object_ids_.get() : nullptr;
}

ExtendIndex* NTFSDriver::ReparsePoints() {
  if (version_ < kVersion3) return nullptr;
  if (!reparse_points_) {
    reparse_points_ = std::make_unique<ExtendIndex>(*this, u"$Reparse", u"$R", 3);
  }
  return reparse_points_->Exists() ? reparse_points_.get() : nullptr;
}

Bitmap& NTFSDriver::Clusters() {
  if (!clusters_) {
    const AttributeRef bits = OpenSystemRecord(kBitmapRecord)->NeedAttribute(kData);
    // Rounded up: 10 clusters need 2 bytes. A shorter bitmap couldn't tell about the last
    // clusters.
    Require(bits->Size() >= (cluster_count_ + 7) / 8, kHere.At());
    clusters_ = std::make_unique<Bitmap>(bits, cluster_count_);
  }
  return *clusters_;
}

std::vector<ntfs::Run> NTFSDriver::FindClusters(uint64_t count, uint64_t piece) {
  std::vector<ntfs::Run> runs;
  for (const Bitmap::Extent& extent : Clusters().Find(count, piece)) {
    runs.push_back({extent.first, 0, extent.count});
  }
  return runs;
}

void NTFSDriver::TakeClusters(const std::vector<ntfs::Run>& runs) {
  for (const ntfs::Run& run : runs) {
    const uint64_t taken = Clusters().Take(run.lcn, run.length);
    // Before somebody has asked for the free space there is no number to adjust. Only what the
    // bitmap reports as taken is subtracted.
    if (free_clusters_) *free_clusters_ -= taken;
  }
}

void NTFSDriver::FreeClusters(const std::vector<ntfs::Run>& runs) {
  const uint64_t sectors = SectorsPerCluster();
  for (const ntfs::Run& run : runs) {
    const uint64_t freed = Clusters().Free(run.lcn, run.length);
    if (free_clusters_) *free_clusters_ += freed;
    // Who takes the clusters next may want them cached in other pieces.
    DiscardBuffer(run.lcn * sectors, run.length * sectors);
  }
}

void NTFSDriver::PlanToFree(SpaceToFree& clusters, const std::vector<ntfs::Run>& runs) const {
  for (const ntfs::Run& run : runs) {
    // A hole has no clusters on the disk, so there's nothing to give up.
    if (run.IsHole()) continue;
    Require(!IsFreedLater(kFreedClusters, run.lcn, run.length), kHere.At());
    clusters.Add(run.lcn, run.length);
  }
}

// The clusters stay taken in the bitmap until Free gets them, so FindClusters can't give them to
// another file before that.
void NTFSDriver::FreeClustersLater(SpaceToFree clusters) {
  clusters.FreeAll(
      [&](uint64_t first, uint64_t count) { FreeLater(kFreedClusters, first, count); });
}

void NTFSDriver::WriteClusters(const std::vector<ntfs::Run>& runs, Bytes value,
                               uint32_t piece_size) {
  const uint32_t sectors = piece_size / BlockSize();
  for (const ntfs::Run& run : runs) {
    const uint64_t end = (run.lcn + run.length) * SectorsPerCluster();
    for (uint64_t block = run.lcn * SectorsPerCluster(); block < end; block += sectors) {
      const Bytes bytes = value.first(std::min<size_t>(value.size(), piece_size));
      // Nothing is read, since the whole piece is overwritten below. For 5000 bytes in pieces of
      // 4096, the first piece is full and the second gets 904 bytes and 3192 zeros.
      uint8_t* const data = GetPiece(block, piece_size, true).Change(kWriteFirst);
      std::ranges::copy(bytes, data);
      memset(data + bytes.size(), 0, piece_size - bytes.size());
      value = value.subspan(bytes.size());
    }
  }
}

const AttributeDefinition* NTFSDriver::FindDefinition(uint32_t type) {
  if (definitions_.empty()) {
    constexpr uint32_t kMaxTableSize = 0x10000;
    const std::vector<uint8_t> table =
        OpenSystemRecord(kDefinitionsRecord)->NeedAttribute(kData)->ReadAll(kMaxTableSize);
    Require(table.size() >= sizeof(AttributeDefinition), kHere.At());
    std::vector<AttributeDefinition> definitions(table.size() / sizeof(AttributeDefinition));
    memcpy(definitions.data(), table.data(), definitions.size() * sizeof(AttributeDefinition));
    for (AttributeDefinition& definition : definitions) {
      // Bitmaps have whole words, whatever the table says.
      constexpr uint64_t kWord = 8;
      if (definition.type == kBitmap && definition.least_size == 0) {
        definition.least_size = kWord;
        definition.largest_size = std::max<uint64_t>(definition.largest_size, kWord);
      }
      Require(definition.least_size <= record_size_, kHere.At());
    }
    // Stored only after all entries have passed. If one fails, the list stays empty and the next
    // call reads the table again. Once filled it isn't changed, so the returned pointers stay
    // valid as long as the driver.
    definitions_ = std::move(definitions);
  }
  const auto found = std::ranges::find_if(
      definitions_, [&](const AttributeDefinition& definition) { return definition.type == type; });
  return found == definitions_.end() ? nullptr : &*found;
}

bool NTFSDriver::MayLeaveRecord(uint32_t type) {
  const AttributeDefinition* definition = FindDefinition(type);
  // A type that the volume's table doesn't name has to stay in the record.
  return definition && !(definition->flags & kMustBeResident);
}

}  // namespace ntfs
