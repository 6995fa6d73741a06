#pragma once

#include <functional>
#include <optional>

#include "core/file/filesys/framework/windows.h"
#include "core/file/filesys/ntfs/record.h"
#include "core/file/filesys/ntfs/upcase_table.h"

namespace ntfs {

class Bitmap;
class ExtendIndex;
class Mft;
class NTFSDirectory;
class NTFSFile;
class Placement;
class SecureStorage;

// An NTFS volume. Its journal isn't kept: a volume whose journal still holds changes is only read,
// and while this driver changes one it counts as to be checked.
class NTFSDriver : public FileSystemDriverWindows {
 public:
  // Reads the first block itself when it is null.
  //
  // The filter hides files. It's either a bitmap of the records to show, or, behind the bytes
  // 00 6B 41 86, a list of file references to hide in ascending order. `filter_size` is in bits.
  NTFSDriver(Fdisk::SimpleDisk* disk, uint64_t partition_start, uint64_t volume_size,
             uint32_t cache_key, const uint8_t* first_block, const uint8_t* filter,
             uint32_t filter_size);
  ~NTFSDriver() override;

  // An id is the directory's file reference.
  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  uint64_t GetRootId() override;
  const char* FSType() override { return "NTFS"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  int CompareNames(const file_identifier& a, const file_identifier& b) override;
  void NormalizeName(std::u16string& name) override;
  bool CanBackup() override { return true; }
  bool CanRestore() override { return true; }
  void IOCTL(ioctl_request* request) override;
  void PrepareToWrite() override;
  void WriteBack() override;
  void Free(uint32_t kind, uint64_t first, uint64_t count) override;
  uint32_t BlocksOfFreed(uint32_t kind) const override;

  // --- For the volume's files and directories

  uint32_t ClusterSize() const { return cluster_size_; }
  uint32_t SectorsPerCluster() const { return cluster_size_ / BlockSize(); }
  uint64_t ClusterCount() const { return cluster_count_; }
  uint64_t ClustersOf(uint64_t bytes) const { return (bytes + cluster_size_ - 1) / cluster_size_; }
  uint32_t RecordSize() const { return record_size_; }
  uint32_t IndexBlockSize() const { return index_block_size_; }
  uint32_t LargestAttribute() const;  // what a record has room for
  // Returns the size of the cache's pieces for what is written by itself in so many bytes: as much,
  // but never more than a cluster.
  uint32_t PieceSize(uint32_t wanted) const {
    return std::min(cluster_size_, std::max(wanted, BlockSize()));
  }
  BufferRef GetPiece(uint64_t block, uint32_t size, bool no_read);
  const UpcaseTable& Upcase() const { return *upcase_; }

  // Raises "The file is corrupted." when the record has been given to another file since.
  FileRecordRef OpenFileRecord(uint64_t reference);
  FileRecordRef OpenSystemRecord(SystemRecord number) { return GetRecord(number); }
  void ForgetRecord(uint64_t number) { records_.erase(number); }
  RecordBytes ReadFileRecord(uint64_t number);
  Mft& Table() { return *mft_; }

  // Returns the volume's security descriptors, opened with the first call. Raises "The file is
  // corrupted." on volumes that have none.
  SecureStorage& GetSecureStorage();

  bool IsExcluded(uint64_t reference) const;
  uint32_t Version() const { return version_; }  // 0x301 is 3.1
  // Tells whether files of the system count as not existing, as they do unless somebody asks for
  // them.
  bool ProtectsSystemFiles() const { return protects_system_files_; }

  // --- For changes

  // Runs a change that has no effect when it raises. On a full disk it's tried again: with what was
  // waiting to become free, and at last so that what finds no new place changes where it lies, file
  // by file. So files can still be removed, renamed and made shorter. A change that is a part of
  // another one is tried again with that.
  void MakeChange(const BaseFileRecord& file, const std::function<void(Placement&)>& change);
  // Makes a file without attributes. It ends with its last holder unless it gets a name.
  FileRecordRef CreateFileRecord();
  // Makes records free if at least so many wait for that. False within a change, where nothing may
  // be flushed.
  bool FreeRecords(uint64_t least);
  // Returns the directory that a name tells as its parent, as the cache keeps it.
  boost::intrusive_ptr<NTFSDirectory> OpenParent(uint64_t reference);
  // Return the lists of files that have an object id or reparse data, or null when the volume has
  // none.
  ExtendIndex* ObjectIds();
  ExtendIndex* ReparsePoints();
  // Finds free clusters, perhaps fewer than wanted, in runs without VCNs whose lengths are
  // multiples of `piece`. They stay free until TakeClusters.
  std::vector<ntfs::Run> FindClusters(uint64_t count, uint64_t piece);
  void TakeClusters(const std::vector<ntfs::Run>& runs);
  void FreeClusters(const std::vector<ntfs::Run>& runs);  // that nothing leads to
  // Notes the clusters that a change will free at its end, where nothing may fail any more. Skips
  // holes, and raises "The file is corrupted." when a cluster is given up twice.
  void PlanToFree(SpaceToFree& clusters, const std::vector<ntfs::Run>& runs) const;
  void FreeClustersLater(SpaceToFree clusters);
  // These stand around the move of a file from this directory to another one, which the disk gets
  // first. A file that loses one of several names moves too: the disk may not have the others yet.
  // Both can't wait for each other, nor for a third one: so there's only one at a time that loses
  // files.
  void BeginMove(const BaseFileRecord& from);
  void EndMove(const BaseFileRecord& from);
  // Called after a change that lets this directory show a further name of a file, or a new
  // directory that may get one. The disk gets the files' own records first.
  void WriteBehindFiles(const BaseFileRecord& directory);
  // Tells whether files have left the directory that the disk may not have in their new place yet.
  bool IsMovedFrom(const BaseFileRecord& directory) const {
    return moved_from_ == directory.Number();
  }
  // Fills new clusters, through the cache. What the value leaves free becomes zeros.
  void WriteClusters(const std::vector<ntfs::Run>& runs, Bytes value, uint32_t piece_size);
  // Returns what the volume allows for this type of attribute, or null.
  const AttributeDefinition* FindDefinition(uint32_t type);
  bool MayLeaveRecord(uint32_t type);

  // Each open file registers itself, so that nobody opens it twice.
  std::map<uint64_t, NTFSFile*>& OpenedObjects() { return opened_objects_; }

 private:
  struct Filter {
    Filter(const uint8_t* data, uint32_t bits);

    Bytes bitmap;
    uint32_t bits = 0;
    std::vector<uint64_t> hidden;
  };

  void ReadBootSector(const BootSector& boot);
  void OpenMft();
  void ReadUpcaseTable();
  FileRecordRef GetRecord(uint64_t number);
  uint64_t CountFreeClusters();
  Bitmap& Clusters();
  uint16_t SetVolumeFlags(uint16_t clear, uint16_t set);

  const Filter filter_;
  uint64_t cluster_count_;
  uint32_t cluster_size_;
  uint32_t record_size_;
  uint32_t index_block_size_;
  uint64_t mft_cluster_;
  std::map<uint64_t, BaseFileRecord*> records_;  // those that somebody holds
  std::unique_ptr<Mft> mft_;
  std::unique_ptr<Bitmap> clusters_;              // opened by the first change
  std::vector<AttributeDefinition> definitions_;  // likewise
  std::unique_ptr<ExtendIndex> object_ids_;       // likewise
  std::unique_ptr<ExtendIndex> reparse_points_;   // likewise
  bool marked_dirty_ = false;                     // by this driver
  std::optional<UpcaseTable> upcase_;
  uint32_t version_;
  std::unique_ptr<SecureStorage> secure_storage_;
  std::map<uint64_t, NTFSFile*> opened_objects_;
  std::optional<uint64_t> free_clusters_;  // once somebody asked
  std::optional<uint64_t> moved_from_;     // a directory, since the last flush
  Placement* placement_ = nullptr;         // of the change under way
  bool protects_system_files_ = true;
};

}  // namespace ntfs
