#pragma once

#include <map>

#include "core/file/filesys/framework/windows.h"
#include "core/file/filesys/refs/checksum.h"
#include "core/file/filesys/refs/entry.h"
#include "core/file/filesys/refs/keys.h"
#include "core/file/filesys/refs/tree.h"

namespace refs {

// What the drivers of both generations share. They read, and change nothing.
class ReFSVolume : public FileSystemDriverWindows {
 public:
  using FileSystemDriverWindows::FileSystemDriverWindows;

  std::unique_ptr<DirectoryObject> OpenDirById(uint64_t id) override;
  const char* FSType() override { return "ReFS"; }
  void GetSpace(uint64_t* total, uint64_t* free, uint64_t* available) override;
  void GetVolumeLabel(char16_t* buffer, uint32_t units) override;
  int CompareNames(const file_identifier& a, const file_identifier& b) override;
  void NormalizeName(std::u16string& name) override { ToUpper(name, upcase_); }
  void PrepareToWrite() override;

  // --- What each generation answers, for what they share

  // The verified node, which must belong to the table unless that's kAnyTable.
  virtual TreeNode LoadNode(Bytes reference, uint64_t table) = 0;
  // The root of a table. 0x40011 when there is none.
  virtual TreeNode FindTreeRoot(uint64_t table) = 0;
  virtual EntryDetails Describe(uint64_t directory, const Record& entry) = 0;
  // The tree of the plain file that an entry leads to. The cursor stands on the entry.
  virtual std::optional<TreeCursor> GetFileBTree(const TreeCursor& cursor, const Record& entry) = 0;
  // The file with this tree, or null when it has no data.
  virtual FilePtr OpenData(TreeCursor& tree) = 0;
  // Whether an attribute with this key can tell where a link leads.
  virtual bool IsLinkAttribute(Bytes key) = 0;
  // Whether asking where something without data starts is an error, or answered with 0.
  virtual bool RefusesMissingStarts() = 0;

  // --- For the driver's own parts

  uint32_t BytesPerCluster() const { return cluster_size_; }
  uint64_t ClusterCount() const { return cluster_count_; }
  // A unit is what has a checksum of its own among a file's data, and what's cached of them.
  uint32_t BytesPerUnit() const { return blocks_per_unit_ * BlockSize(); }
  uint32_t BlocksPerUnit() const { return blocks_per_unit_; }
  // No tree has more nodes.
  uint64_t MostNodes() const { return cluster_count_; }
  const UpcaseTable& Upcase() const { return upcase_; }

  TreeCursor OpenTable(uint64_t table) { return {*this, FindTreeRoot(table), table}; }
  BufferRef GetClusters(uint64_t first, uint64_t count);
  // `count` bytes that lie `offset` bytes behind the start of an extent with these checksums. On
  // the disk they begin at `position`, in bytes from the start of the volume. `done` grows by those
  // that came and are sound, also before a failure.
  void ReadUnits(uint8_t* to, uint64_t position, uint64_t offset, uint64_t count,
                 const UnitChecksums& checksums, uint32_t* done);

  // The file whose data the value describes: the one that's open already, or a new one, made with
  // these arguments.
  template <class File, class Driver, class... More>
  FilePtr OpenOnce(Driver& driver, const TreeCursor& cursor, Bytes value, More... more);
  void ForgetFile(const uint8_t* value) { open_files_.erase(value); }

 protected:
  // Raises NotThisFileSystem for another file system or version. `first_block` may be null.
  BootSector ReadBootSector(const uint8_t* first_block, uint8_t major_version);
  void SetGeometry(const BootSector& boot, uint32_t cluster_size);
  // The newest checkpoint that's sound.
  template <class SuperBlock, class Checkpoint>
  BufferRef FindCheckpoint();

  std::u16string label_;
  UpcaseTable upcase_{};

 private:
  uint32_t cluster_size_ = 0;
  uint32_t blocks_per_cluster_ = 0;
  uint64_t cluster_count_ = 0;
  uint32_t blocks_per_unit_ = 0;
  std::map<const uint8_t*, FileObject*> open_files_;  // by their values, which they hold in memory
};

template <class File, class Driver, class... More>
FilePtr ReFSVolume::OpenOnce(Driver& driver, const TreeCursor& cursor, Bytes value, More... more) {
  const auto open = open_files_.find(value.data());
  if (open != open_files_.end()) return open->second;
  auto* file = new File(driver, cursor, value, more...);
  const FilePtr held(file);
  open_files_[value.data()] = file;
  return held;
}

}  // namespace refs
