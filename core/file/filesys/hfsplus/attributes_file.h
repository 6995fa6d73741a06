#pragma once

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// Below 0 when `a` comes first. Volumes tell capitals apart here, whatever they do in other names.
int CompareAttributeKeys(Bytes a, Bytes b, bool case_sensitive);

// The named attributes of files and folders. A volume without any may have no such file; then the
// tree is empty.
class AttributesFile : public BTree {
 public:
  explicit AttributesFile(HFSPlusDriver& driver) : BTree(driver, kAttributesFileId) {}

  // The attribute's first record, or none.
  RecordPosition GetAttributeForFileIdByName(uint32_t file_id, const std::u16string& name);
  std::vector<std::u16string> GetAttributeNamesForFileId(uint32_t file_id);
  // The blocks of an attribute that has a fork of its own.
  ExtentsArray GetAttributeExtents(const RecordPosition& attribute);

  // --- Changes. A new attribute needs a name that the file or folder hasn't given yet.

  // Adds a value that takes up to half a node with its name. A longer one needs a fork.
  void AddInlineAttributeDataForFileId(uint32_t file_id, const std::u16string& name, Bytes value);
  // Whoever adds a fork has allocated its blocks and written the value, which has so many bytes.
  void AddAttributeDataForkForFileId(uint32_t file_id, const std::u16string& name,
                                     const ExtentsArray& extents, uint64_t size);
  // Makes sure that all attributes of these files or folders can be deleted. Raises kDiskFull when
  // the tree has no room for that. While the caller holds the nodes, no disk error stops it
  // halfway.
  std::vector<NodeRef> PrepareToDeleteAll(const std::vector<uint32_t>& file_ids);
  // Frees their blocks too.
  void DeleteAllNamedForksForFileId(uint32_t file_id);

 private:
  int CompareKeys(Bytes a, Bytes b) const override { return CompareAttributeKeys(a, b, true); }
  bool IsKeyValid(Bytes key) const override;

  Keys KeysForFileId(uint32_t file_id);
  std::vector<NodeRef> PrepareToAdd(uint32_t file_id, const std::u16string& name,
                                    const std::vector<RecordChange>& records);
};

}  // namespace hfsplus
