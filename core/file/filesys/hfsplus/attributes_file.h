#pragma once

#include "core/file/filesys/hfsplus/btree.h"

namespace hfsplus {

// Compares the keys of two attributes. The result is below 0 when `a` comes first. Volumes tell
// capitals apart in the names of attributes, whatever they do in other names.
int CompareAttributeKeys(Bytes a, Bytes b, bool case_sensitive);

// The named attributes of files and folders. A volume without any may have no such file; then the
// tree is empty.
class AttributesFile : public BTree {
 public:
  explicit AttributesFile(HFSPlusDriver& driver) : BTree(driver, kAttributesFileId) {}

  // Finds the attribute's first record, or none.
  RecordPosition GetAttributeForFileIdByName(uint32_t file_id, const std::u16string& name);
  std::vector<std::u16string> GetAttributeNamesForFileId(uint32_t file_id);
  // Returns the blocks of an attribute that has a fork of its own.
  ExtentsArray GetAttributeExtents(const RecordPosition& attribute);

  // --- Changes

  // Adds an attribute whose value takes up to half a node with its name. A longer value needs a
  // fork. Both ways raise kAlreadyExists when the file or folder has an attribute of that name.
  void AddInlineAttributeDataForFileId(uint32_t file_id, const std::u16string& name, Bytes value);
  // Adds an attribute with a fork. The caller has allocated its blocks and written the value, which
  // is `size` bytes long.
  void AddAttributeDataForkForFileId(uint32_t file_id, const std::u16string& name,
                                     const ExtentsArray& extents, uint64_t size);
  // Makes sure that all attributes of these files or folders can be deleted. Raises kDiskFull when
  // the tree has no room for that.
  void PrepareToDeleteAll(const std::vector<uint32_t>& file_ids);
  // Deletes all attributes of the file or folder, and frees their blocks.
  void DeleteAllNamedForksForFileId(uint32_t file_id);

 private:
  int CompareKeys(Bytes a, Bytes b) const override { return CompareAttributeKeys(a, b, true); }
  bool IsKeyValid(Bytes key) const override;

  Keys KeysForFileId(uint32_t file_id);
  ExtentsArray BlocksOf(const Keys& keys);
  void PrepareToAdd(uint32_t file_id, const std::u16string& name,
                    const std::vector<RecordChange>& records);
};

}  // namespace hfsplus
