#pragma once

#include <deque>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/hfsplus/catalog_file.h"
#include "core/file/filesys/hfsplus/decmpfs.h"

namespace hfsplus {

// Saves a file, folder, link or device: its kind, contents, owner and permissions, times and
// extended attributes. The Finder's information and the resource fork are such attributes too. A
// file that another system has compressed is saved with its uncompressed contents.
class HFSPlusBackupObject : public FileSystemDriver::BackupObject {
 public:
  // Saves the entry with this number. A hard link is saved as the file behind it.
  HFSPlusBackupObject(HFSPlusDriver& driver, uint32_t id, uint32_t options);
  uint32_t Read(void* buffer, uint32_t argument) override;

 private:
  // A part of the backup that is still to be read. Its bytes are in memory, or lie in a fork or in
  // a compressed file, which are read in several pieces.
  struct Item {
    uint32_t kind;
    std::vector<uint8_t> bytes;
    uint64_t size = 0;
    ExtentsArray extents;
    std::unique_ptr<CompressedContent> compressed;
  };

  void Add(uint32_t kind, std::vector<uint8_t> bytes);
  void AddFork(uint32_t kind, ExtentsArray extents, uint64_t size);
  void AddContents(const CatalogFileRecord& record, const CompressedFile* compressed);
  void AddPosixAttributes(const CatalogFileRecord& record);
  std::u16string ReadLinkTarget(const CatalogFileRecord& record);
  void AddAttributeHeader(const std::u16string& name, uint64_t size);
  void AddExtendedAttributes(const CatalogFileRecord& record, bool is_compressed);
  void Announce();

  HFSPlusDriver& driver_;
  std::deque<Item> items_;
  uint64_t position_ = 0;  // up to which the first item has been read
};

}  // namespace hfsplus
