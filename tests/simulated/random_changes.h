#pragma once

#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "core/file/directory.h"

namespace Simulated {

// Changes a volume by a long sequence of random steps, and knows what must be on it afterwards. The
// same sequence serves every file system; its own tools judge the result.
//
//     RandomChanges changes(1);
//     changes.Run(*root, 1000);
//     EXPECT_EQ(changes.Listing(), what a foreign reader lists of the volume) << changes.Steps();
//
// Several files are open at a time: they grow side by side, and are moved, replaced and removed
// meanwhile. The volume may fill up: what needs room is refused then, or comes shorter, and all
// else stays.
class RandomChanges {
 public:
  struct Abilities {
    bool hard_links = false;
    bool symbolic_links = false;
    bool full_directories_move = true;  // into another one
    bool all_space_is_usable = true;    // in single clusters too, up to the last ones
    uint32_t largest_file = 200'000;
  };

  explicit RandomChanges(uint32_t seed) : RandomChanges(seed, {}) {}
  RandomChanges(uint32_t seed, const Abilities& abilities);

  // Takes over what is on the volume already.
  void Learn(rio_dir& root);

  // Throws std::logic_error when a step ends in another way than it must, and tells all steps.
  void Run(rio_dir& root, int steps);
  // What was done so far, with the seed that does it again.
  const std::string& Steps() const { return steps_; }

  // A line for each entry, sorted: "d PATH", "l PATH TARGET", or a file's MD5 and its path, as
  // kListTree prints them.
  std::string Listing() const;
  // A shell function, list_tree FOLDER.
  static const char kListTree[];

  // What the driver itself reads must agree too.
  void CompareFiles(rio_dir& root) const;

 private:
  struct Entry {
    bool is_directory = false;
    std::string target;                 // of a symbolic link
    std::shared_ptr<std::string> data;  // of a file; its hard links share it
  };
  struct Stream {
    std::string path;  // which the file had when it was opened
    std::shared_ptr<std::string> data;
    std::unique_ptr<rio_file> file;
  };

  uint32_t Below(uint32_t limit) { return uint32_t(random_() % limit); }
  std::string NewName();
  std::string NewPath();
  // An entry of the kind, or an empty path.
  std::string Pick(bool directory);
  std::string Bytes(size_t most);
  bool IsEmpty(const std::string& directory) const;
  bool IsOpen(const std::string& path) const;
  void Tell(const std::string& step) { steps_ += step + "\n"; }

  void CheckFull(rio_dir& root, Stream& stream, const std::string& rest);

  // Of a file that is open already, or now is. Null when there is no file.
  Stream* PickStream(rio_dir& root);
  void WriteTo(rio_dir& root, Stream& stream, size_t position, const std::string& bytes);
  void Close(size_t stream);

  void Learn(rio_dir& root, const std::string& directory);
  void Step(rio_dir& root);
  void Put(rio_dir& root);
  void PutMany(rio_dir& root);
  void Write(rio_dir& root);
  void Grow(rio_dir& root);
  void Resize(rio_dir& root);
  void MakeDirectory(rio_dir& root);
  void Rename(rio_dir& root);
  void Remove(rio_dir& root);
  void Link(rio_dir& root);
  void Interrupt(rio_dir& root);
  void Flush(rio_dir& root);

  std::mt19937 random_;
  const Abilities can_;
  std::string steps_;
  std::map<std::string, Entry> tree_;  // by path without "/" before it
  std::vector<Stream> streams_;
  size_t given_up_ = 0;  // bytes by which open files were shortened since the last flush
};

}  // namespace Simulated
