#pragma once

#include <span>

#include "core/file/filesys/xfs/inode.h"

// Tells where the blocks of one fork of an inode lie: in a list inside the inode, or in a tree that
// is rooted there. Reserved space that was never written counts as a hole.
class XFSDriver::ExtentLocator {
 public:
  // Adjacent blocks.
  struct Piece {
    uint64_t file_block;
    uint64_t block;
    uint64_t count;

    uint64_t End() const { return file_block + count; }
  };

  // The fork is one of the inode's.
  ExtentLocator(XFSDriver& driver, InodeRef inode, const Inode::Fork& fork);

  // The first mapped piece among the blocks from `first` to before `end`, cut to them. Whatever
  // lies before it is a hole; without a piece, all of them are.
  bool Find(uint64_t first, uint64_t end, Piece& piece) const;
  // Where one block lies, which must be mapped.
  uint64_t Find(uint64_t file_block) const;

  const Inode& Owner() const { return *inode_; }

 private:
  // The records behind a node's header, or in the inode.
  struct Node {
    const uint8_t* records;
    uint32_t room;  // for how many keys
    uint32_t count;
  };

  bool FindExtentInList(std::span<const xfs::ExtentRecord> records, uint64_t first, uint64_t end,
                        Piece& piece) const;
  bool FindInTree(uint64_t first, uint64_t end, Piece& piece) const;
  BufferRef ReadNode(uint64_t block, uint32_t level, Node& node) const;

  XFSDriver& driver_;
  const InodeRef inode_;
  const Inode::Fork& fork_;
};
