#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "core/file/directory.h"

namespace Simulated {

// Every 16 bytes of a file tell whose they are, of which of its contents, and where they belong.
struct KnownFile {
  uint32_t id = 0;  // stays when the file gets another name
  uint32_t version = 0;
  uint32_t size = 0;

  std::string Contents() const;
};

struct KnownTree {
  std::map<std::string, KnownFile> files;  // by path
  std::set<std::string> directories;
  uint32_t next_id = 0;
};

// What a driver finds on a volume.
struct FoundTree {
  explicit FoundTree(rio_dir& root);

  std::vector<std::pair<std::string, std::string>> files;  // path and contents; twice if listed so
  std::set<std::string> directories;
  std::vector<std::string> faults;  // what can't be read

 private:
  void Read(rio_dir& root, const std::string& directory);
};

// Steps that change a volume, and what may be found there when something came between them:
//
//     put PATH SIZE     makes a file, or gives one new contents
//     append PATH SIZE  makes a file longer by so much
//     restore NAME SIZE makes a file in the root from a backup, also in the place of another one
//     rename FROM TO    also in the place of another file
//     link FILE NAME    gives the file one more name
//     remove PATH
//     mkdir PATH
//     rmdir PATH
//     flush
//     space             asks for the free space, which brings a part of the changes to the disk
//     open FILE         leaves it open from here on, whatever name it gets, and
//     close FILE        ends that: they may stand anywhere, and the end closes all
//     shorten FILE SIZE to so much
//     gather PATH       brings a file into one piece, and
//     first PATH        makes one of the root directory its first: FAT alone
class KnownChanges {
 public:
  KnownChanges(const KnownTree& before, std::vector<std::string> steps);

  const std::vector<std::string>& Steps() const { return steps_; }
  // What there is before the step. The last one's number plus 1 is the end of all.
  const KnownTree& Before(size_t step) const { return trees_[step]; }

  // What is open, by the number of the file. The volume stays mounted until all are closed.
  using Streams = std::map<uint32_t, std::unique_ptr<rio_file>>;

  // Returns the code of the step's error. A step that failed can be run again.
  uint32_t Run(rio_dir& root, size_t step, Streams& streams) const;
  uint32_t Run(rio_dir& root, size_t step) const {
    Streams streams;
    return Run(root, step, streams);
  }

  struct Abilities {
    // Otherwise a file that takes another's place may find it under a new name for a moment, and a
    // name that is being written or removed may be there in part.
    bool names_change_at_once = true;
  };
  // What is wrong with a volume that has safely reached the state before the first step, while the
  // changes up to the one before `last` may have reached it or not. A line for each fault.
  std::vector<std::string> Faults(const FoundTree& found, size_t first, size_t last,
                                  const Abilities& abilities) const;

 private:
  struct Possible;

  const Possible& PossibleBetween(size_t first, size_t last) const;
  std::string OwnerAt(const std::string& bytes, size_t offset) const;

  std::vector<std::string> steps_;
  std::vector<KnownTree> trees_;
  mutable std::shared_ptr<const Possible> possible_;  // what was asked for last
};

}  // namespace Simulated
