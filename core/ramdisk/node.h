#pragma once

#include <string>

#include "core/file/file.h"

namespace LinuxEx {

enum class NodeType {
  File,
  Directory,
  SymLink,
  Socket,
  Fifo,
  CharDevice,
  BlockDevice,
  Unknown,
};

// A member of a RAM-disk archive. Its data follow it in the archive.
struct Node {
  uint32_t inode = 0;  // one number on one device is one file, by however many names
  uint32_t mode = 0;   // permissions only
  uint32_t uid = 0;
  uint32_t gid = 0;
  uint32_t link_count = 1;
  uint32_t mtime = 0;  // seconds since 1970
  uint32_t rdev_major = 0;
  uint32_t rdev_minor = 0;
  uint32_t size = 0;
  std::string name = {};
  NodeType type = NodeType::Unknown;
  std::string device = {};  // as the archive spells its number; in written members it's 0
};

// Reads the next member up to its data. Answers false at the end of the input; a failure is thrown.
bool operator>>(i_file& input, Node& node);

// Writes the member up to its data. A failure is thrown.
void operator<<(o_file* output, const Node& node);

// Drops what doesn't matter: "./a//b/../c" becomes "a/c", "/etc" becomes "etc", "." nothing at all.
void NormalizePath(std::string& path);

}  // namespace LinuxEx
