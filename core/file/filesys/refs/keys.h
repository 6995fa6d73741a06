#pragma once

#include <string>

#include "core/file/filesys/refs/bytes.h"
#include "core/file/filesys/refs/format.h"

// What a search in a tree is for.
namespace refs {

// The upper-case form of each UTF-16 unit. Every volume brings its own.
using UpcaseTable = little_uint16_t[0x10000];

class Comparison {
 public:
  virtual ~Comparison() = default;
  // Negative when what's wanted stands before the key, 0 on it and positive behind it. Raises "The
  // file is corrupted." for a key that can't stand in such a tree.
  virtual int operator()(Bytes key) const = 0;
};

class QWordComparison : public Comparison {
 public:
  explicit QWordComparison(uint64_t wanted) : wanted_(wanted) {}
  int operator()(Bytes key) const override;

 private:
  const uint64_t wanted_;
};

// Orders an object table.
class TreeIDComparison : public Comparison {
 public:
  explicit TreeIDComparison(uint64_t table) : table_(table) {}
  int operator()(Bytes key) const override;

 private:
  const uint64_t table_;
};

// The region that holds a position.
class RegionComparison : public Comparison {
 public:
  explicit RegionComparison(uint64_t position) : position_(position) {}
  int operator()(Bytes key) const override;

 private:
  const uint64_t position_;
};

// An entry of a directory, in whatever letter case.
class FileNameComparison : public Comparison {
 public:
  FileNameComparison(std::u16string name, const UpcaseTable& upcase);
  int operator()(Bytes key) const override;

 private:
  std::u16string name_;  // in upper case
  const UpcaseTable& upcase_;
};

// The directory's record of itself.
class DirectorySelfComparison : public Comparison {
 public:
  int operator()(Bytes key) const override;
};

// The record of a file with several names.
class DirectoryHardlinkComparison : public Comparison {
 public:
  explicit DirectoryHardlinkComparison(uint64_t file) : file_(file) {}
  int operator()(Bytes key) const override;

 private:
  const uint64_t file_;
};

// Orders the container table and the slab index, which are sorted by type first.
class SlabComparison : public Comparison {
 public:
  explicit SlabComparison(const SlabKey& wanted) : wanted_(wanted) {}
  int operator()(Bytes key) const override;

 private:
  const SlabKey wanted_;
};

void ToUpper(std::u16string& text, const UpcaseTable& upcase);

}  // namespace refs
