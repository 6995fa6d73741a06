#pragma once

#include <string>

#include "core/file/filesys/xfs/extents.h"

// Walks the extended attributes of an inode. Each becomes a record of a backup, with the name that
// Linux shows for it. Access-control lists take the form in which Linux hands them out.
class XFSDriver::XAttrBackupper {
 public:
  static constexpr uint32_t kLongestValue = 65536;
  static constexpr uint32_t kLongestRecord = kLongestValue + 512;

  virtual ~XAttrBackupper() = default;

  // Null for an inode without attributes.
  static std::unique_ptr<XAttrBackupper> Create(XFSDriver& driver, const InodeRef& inode);

  // The next record; false, and nothing in it, behind the last one.
  virtual bool Next(std::string& record) = 0;
};

// Reads attributes inside the inode.
class XFSDriver::LocalXAttrBackupper : public XAttrBackupper {
 public:
  explicit LocalXAttrBackupper(const InodeRef& inode);
  bool Next(std::string& record) override;

 private:
  const InodeRef inode_;
  std::span<const uint8_t> rest_;
  uint32_t entries_left_;
};

// Reads attributes in blocks. Their leaves are chained.
class XFSDriver::BTreeXAttrBackupper : public XAttrBackupper {
 public:
  BTreeXAttrBackupper(XFSDriver& driver, const InodeRef& inode);
  bool Next(std::string& record) override;

 private:
  // A block of the fork, by its place there. `counts` are its own.
  BufferRef ReadAttributeBlock(uint32_t block, xfs::AttributeBlockCounts& counts) const;
  void ReadFirstLeaf();
  // Leaf `block`, which must name `previous` as the one before it: so no chain is endless.
  void TakeLeaf(uint32_t block, BufferRef leaf, uint32_t count, uint32_t previous);
  std::string ReadRemoteValue(uint32_t block, uint32_t length) const;

  XFSDriver& driver_;
  const ExtentLocator locator_;
  const xfs::AttributeBlockLayout& layout_;
  BufferRef leaf_;
  uint32_t leaf_block_ = 0;
  uint32_t entry_ = 0;  // of the leaf
  uint32_t entry_count_ = 0;
};
