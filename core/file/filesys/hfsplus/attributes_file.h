#pragma once

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// The named attributes of files and folders. A volume without any may have no such file; then the
// tree is empty.
class AttributesFile : public BTree {
 public:
  explicit AttributesFile(HFSPlusDriver& driver) : BTree(driver, kAttributesFileId) {}

  // The attribute's first record, or none.
  RecordPosition GetAttributeForFileIdByName(uint32_t file_id, const std::u16string& name);
  std::vector<std::u16string> GetAttributeNamesForFileId(uint32_t file_id);
  // Of an attribute that has a fork of its own.
  ExtentsArray GetAttributeExtents(const RecordPosition& attribute);

  // Frees their blocks too.
  void DeleteAllNamedForksForFileId(uint32_t file_id);

 private:
  int CompareKeys(Bytes a, Bytes b) const override;
  bool IsKeyValid(Bytes key) const override;
};

}  // namespace hfsplus
