/*
 * Checks what a file system makes of a list of known steps. Each step is applied to a model tree,
 * which gives one tree before the first step and one after each. Run carries out the same step on
 * the real volume, and FoundTree reads back what the volume then holds. Faults compares that with
 * all trees between two moments, so a volume that was interrupted somewhere among those steps can
 * be judged too. File contents are text that names its own file, version and place, so that any
 * stray line shows where it belongs.
 */
#include "tests/simulated/known_changes.h"

#include <algorithm>
#include <memory>
#include <sstream>
#include <stdexcept>

#include "core/common/allocation_guard.h"
#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/fat/file.h"
#include "core/file/filesys/framework/backup.h"
#include "core/file/filesys/framework/backup_records.h"
#include "core/file/memory_file.h"
#include "tests/simulated/volume_access.h"

namespace Simulated {
namespace {

// Four digits, two digits, seven digits, two spaces and a line feed.
constexpr size_t kLine = 16;

// File 7 in version 2 has "0007 02 0000020" at offset 32. The length holds for ids below 10000,
// versions below 100 and offsets below 2^28.
std::string Line(uint32_t id, uint32_t version, size_t offset) {
  char text[40];
  snprintf(text, sizeof(text), "%04u %02u %07zx\n", id, version, offset);
  return {text, kLine};
}

// The longest that was asked for, since all others begin as it does.
const std::string& LongestContents(uint32_t id, uint32_t version, size_t size) {
  // Elements of a map stay in place, so a pointer to a text remains good while others are added,
  // though the text itself may still grow.
  static std::map<std::pair<uint32_t, uint32_t>, std::string> known;
  std::string& text = known[{id, version}];
  while (text.size() < size) text += Line(id, version, text.size());
  return text;
}

// One step as words: a verb, mostly a path, and a third word that is the target for "rename" and
// "link" and a size for the others. Words are split at spaces, so paths can't have any.
struct Step {
  explicit Step(const std::string& text) {
    std::istringstream fields(text);
    std::string last;
    fields >> verb >> path >> last;
    if (verb == "rename" || verb == "link") {
      target = last;
    } else if (!last.empty()) {
      size = uint32_t(std::stoul(last));
    }
  }
  std::string verb, path, target;
  uint32_t size = 0;
};

bool IsBelow(const std::string& path, const std::string& directory) {
  // The slash matters: "ab" begins with "a" but isn't below it.
  return path.starts_with(directory + "/");
}

// Changes the model as the step should change the volume. A step that doesn't fit the tree throws,
// since the test itself is then wrong.
void Apply(const Step& step, KnownTree& tree) {
  // Names with the same id are hard links to one file, so size and version must agree under all of
  // them. The parameter is a copy because the loop overwrites the entry it came from.
  const auto change_under_all_names = [&](KnownFile changed) {
    for (auto& [path, file] : tree.files) {
      if (file.id == changed.id) file = changed;
    }
  };
  if (step.verb == "put") {
    const auto [file, is_new] = tree.files.try_emplace(step.path);
    if (is_new) {
      file->second.id = tree.next_id++;
    } else {
      // A new version changes every line of the text, so old and new bytes can be told apart.
      ++file->second.version;
    }
    file->second.size = step.size;
    change_under_all_names(file->second);
  } else if (step.verb == "restore") {
    // Unlike "put", this makes a new file even where the path has one. Other names of the old file
    // keep the old contents.
    tree.files[step.path] = {.id = tree.next_id++, .size = step.size};
  } else if (step.verb == "append") {
    // The version stays, so the longer contents begin with the old ones: 100 bytes and 50 more are
    // the first 150 of the same text.
    tree.files.at(step.path).size += step.size;
    change_under_all_names(tree.files[step.path]);
  } else if (step.verb == "shorten") {
    tree.files.at(step.path).size = step.size;
    change_under_all_names(tree.files[step.path]);
  } else if (step.verb == "link") {
    // The copy has the same id, which is all that makes it a link.
    tree.files[step.target] = tree.files.at(step.path);
  } else if (step.verb == "remove") {
    if (!tree.files.erase(step.path)) throw std::logic_error("no " + step.path);
  } else if (step.verb == "mkdir") {
    tree.directories.insert(step.path);
  } else if (step.verb == "rmdir") {
    if (!tree.directories.erase(step.path)) throw std::logic_error("no " + step.path);
  } else if (step.verb == "rename" && tree.files.contains(step.path)) {
    // A file that has the target's name already is replaced.
    tree.files[step.target] = tree.files[step.path];
    tree.files.erase(step.path);
  } else if (step.verb == "rename") {
    if (!tree.directories.contains(step.path)) throw std::logic_error("no " + step.path);
    const auto moved = [&](const std::string& path) {
      const bool moves = path == step.path || IsBelow(path, step.path);
      // Renaming "a" to "b" turns "a/x" into "b/x": the target, then what follows the old name.
      return moves ? step.target + path.substr(step.path.size()) : path;
    };
    // Paths are keys and can't be changed in place, so the tree is built anew.
    KnownTree after;
    after.next_id = tree.next_id;
    for (const auto& [path, file] : tree.files) after.files[moved(path)] = file;
    for (const std::string& path : tree.directories) after.directories.insert(moved(path));
    tree = std::move(after);
  } else if (step.verb == "open" || step.verb == "close") {
    // Changes nothing, but throws when the file isn't there.
    tree.files.at(step.path);
  } else if (step.verb != "flush" && step.verb != "space" && step.verb != "gather" &&
             step.verb != "first") {
    throw std::logic_error("what is " + step.verb + "?");
  }
}

uint32_t Write(rio_file& file, const std::string& contents, uint32_t from) {
  // Skips what is there already; the offset counts in the file and in the contents alike.
  file.Seek(from);
  file.Write(contents.data() + from, uint32_t(contents.size()) - from);
  return file.TakeError().Code();
}

// The least that a backup of a file holds: no attributes, and the contents.
class SavedFile : public RestoreSource {
 public:
  // The attributes come as four zero bytes, and the map gives the pieces in the order of their
  // kinds.
  explicit SavedFile(std::string contents)
      : streams_{{kAttributesPiece, std::string(4, 0)}, {kPlainStreamsPiece, std::move(contents)}} {
  }

  std::unique_ptr<i_file> NextStream(uint32_t* kind) override {
    const Common::AllocationGuard own_memory(nullptr);  // not the driver's
    // Null tells the reader that there are no more pieces.
    if (next_ == streams_.end()) return nullptr;
    *kind = next_->first;
    const std::string& bytes = next_++->second;
    return std::make_unique<buf_ifile<char>>(bytes.data(), uint32_t(bytes.size()));
  }

 private:
  const std::map<uint32_t, std::string> streams_;
  // Must be declared after the map, whose beginning it takes when it is initialized.
  std::map<uint32_t, std::string>::const_iterator next_ = streams_.begin();
};

// What the steps in question tell of one file.
struct History {
  std::set<std::string> names;
  std::set<uint32_t> versions;
  std::set<size_t> trees;  // that have it
  // Starts at the largest value so that the first tree's size replaces it.
  uint32_t least_size = UINT32_MAX;
  size_t most_size = 0;
};

// Where something else stands than the file's own bytes at their place, or zeros.
size_t FindForeign(const std::string& bytes, uint32_t id, const History& history) {
  const std::string zeros(bytes.size(), 0);
  std::vector<const std::string*> allowed{&zeros};
  for (const uint32_t version : history.versions) {
    // Each text is made at least as long as what was found, so the comparisons below have bytes to
    // meet everywhere.
    allowed.push_back(&LongestContents(id, version, bytes.size()));
  }
  // The whole range must agree with a single one of the texts, not with a mixture.
  const auto fits = [&](size_t from, size_t to) {
    return std::ranges::any_of(allowed, [&](const std::string* text) {
      return bytes.compare(from, to - from, *text, from, to - from) == 0;
    });
  };
  if (fits(0, bytes.size())) return bytes.npos;  // as nearly always
  // Each line may come from another version or be zeros, as when only some parts of a new version
  // were written.
  for (size_t line = 0; line < bytes.size(); line += kLine) {
    const size_t end = std::min(line + kLine, bytes.size());
    if (fits(line, end)) continue;
    // What was written may end within the line.
    for (size_t at = line; at < end; ++at) {
      // Within a line each byte may agree with any of the texts, so a change from text to zeros in
      // the middle passes. The first byte that agrees with none is the answer.
      if (!fits(at, at + 1)) return at;
    }
  }
  return bytes.npos;
}

bool HoldsOnly(const std::string& bytes, uint32_t id, const History& history) {
  return FindForeign(bytes, id, history) == bytes.npos;
}

// What stayed as it was must be there to the last byte; only what is being written may be in part,
// or end in zeros, when a check takes the size from the clusters.
bool IsWhole(const std::string& bytes, uint32_t id, const History& history) {
  // With several versions the file was being overwritten, so any mixture of them and zeros passes,
  // whatever its length.
  if (history.versions.size() > 1) return HoldsOnly(bytes, id, history);
  const size_t kept = history.least_size;
  const std::string& contents = LongestContents(id, *history.versions.begin(), history.most_size);
  // If the file had 100 bytes throughout, exactly those 100 must be there. If it grew from 100 to
  // 150, the first 100 must be right, and what follows may be its own text or zeros.
  return bytes.size() >= kept && (bytes.size() == kept || kept < history.most_size) &&
         bytes.compare(0, kept, contents, 0, kept) == 0 &&
         (bytes.size() == kept || HoldsOnly(bytes, id, history));
}

// Names that a check gives to what it finds without one, and those of files that take the place of
// another one, or lose theirs.
bool IsRescued(const std::string& path) {
  // Without a slash rfind gives npos, and adding 1 wraps to 0, so the whole path is the name.
  const std::string name = path.substr(path.rfind('/') + 1);
  return path.starts_with("lost+found/") || name.starts_with("FSCK") || name.starts_with("OLD_") ||
         name.starts_with("NEW_");
}

std::string Join(const std::set<std::string>& paths) {
  std::string text;
  for (const std::string& path : paths) text += (text.empty() ? "" : " or ") + Quote(path);
  return text;
}

}  // namespace

std::string KnownFile::Contents() const {
  // The shared text may be longer than this file, hence the cut.
  return LongestContents(id, version, size).substr(0, size);
}

FoundTree::FoundTree(rio_dir& root) {
  Read(root, "");
}

// Lists one directory and goes down into those it finds. The empty path is the root; others are
// opened from the root by their whole path. Faults are collected and the reading goes on, so one
// damaged entry doesn't hide the rest.
void FoundTree::Read(rio_dir& root, const std::string& directory) {
  // Ends the descent on a damaged volume whose directories lead back to themselves.
  constexpr int kMostDepth = 10;
  const auto fail = [&](const std::string& path, const std::string& what, uint32_t code) {
    char text[16];
    snprintf(text, sizeof(text), ": 0x%X", code);
    faults.push_back(Quote(path) + " can't be " + what + text);
  };
  const std::unique_ptr<rio_dir> opened(
      directory.empty() ? nullptr : root.OpenDir(ToUtf16(directory).c_str()));
  if (!opened && !directory.empty()) return fail(directory, "opened", root.TakeError().Code());
  rio_dir& self = opened ? *opened : root;
  const std::unique_ptr<i_dir::iterator> entry(self.GetIterator());
  if (!entry) return fail(directory, "listed", self.TakeError().Code());
  // The iterator reports the end of the list as an error too; which one it was is looked at after
  // the loop.
  for (; !entry->HasError(); entry->Next()) {
    std::string path;
    Common::Utf16ToUtf8(path, entry->FileName());
    if (directory.empty() && path.starts_with("$")) continue;  // the volume's own
    if (!directory.empty()) path.insert(0, directory + "/");
    if (entry->FileType() >= kDirectory) {
      directories.insert(path);
      if (std::ranges::count(path, '/') < kMostDepth) Read(root, path);
      continue;
    }
    const std::unique_ptr<ri_file> file(root.Open(ToUtf16(path).c_str(), true));
    if (!file) {
      fail(path, "opened", root.TakeError().Code());
      continue;
    }
    // A damaged entry may claim any size, so at most 16 MiB are asked for and read.
    constexpr uint64_t kMostBytes = 1 << 24;
    std::string bytes(std::min(file->GetSize(), kMostBytes), 0);
    file->i_file::Read(bytes.data(), uint32_t(bytes.size()));
    if (file->HasError()) fail(path, "read", file->TakeError().Code());
    // Kept even after a failed read. The buffer began as zeros, so what wasn't read compares as
    // zeros.
    files.emplace_back(path, std::move(bytes));
  }
  const uint32_t end = entry->TakeError().Code();
  // Any other reason to stop means that the list is incomplete.
  if (end != Common::kEndOfFile.code) fail(directory, "listed", end);
}

KnownChanges::KnownChanges(const KnownTree& before, std::vector<std::string> steps)
    : steps_(std::move(steps)), trees_{before} {
  for (const std::string& step : steps_) {
    // Each step changes a copy of the tree before it, so trees_[i] is the state before step i and
    // trees_[i + 1] the one after it. Three steps give four trees.
    trees_.push_back(trees_.back());
    Apply(Step(step), trees_.back());
  }
}

// Does one step on the real volume and gives the code of the error that it left. The streams hold
// files that stay open from one step to the next.
uint32_t KnownChanges::Run(rio_dir& root, size_t number, Streams& streams) const {
  const Step step(steps_[number]);
  const std::u16string path = ToUtf16(step.path);
  const KnownTree& before = trees_[number];
  const KnownTree& after = trees_[number + 1];
  if (step.verb == "put") {
    // The file may be open already.
    const std::unique_ptr<rio_file> file(root.Create(path.c_str(), true));
    return file ? Write(*file, after.files.at(step.path).Contents(), 0) : root.TakeError().Code();
  }
  if (step.verb == "close") {
    // Streams are kept by id, so a file that was opened under one name can be closed under
    // another, also after a rename.
    streams.erase(before.files.at(step.path).id);
    return 0;
  }
  if (step.verb == "open" || step.verb == "append" || step.verb == "shorten" ||
      step.verb == "gather") {
    const KnownFile& known = before.files.at(step.path);
    // A file that is open already is used through its stream; only otherwise is it opened for this
    // step alone and closed at the end of it.
    const auto open = streams.find(known.id);
    std::unique_ptr<rio_file> own;
    if (open == streams.end()) own.reset(root.Open(updating{}, path.c_str(), true));
    if (open == streams.end() && !own) return root.TakeError().Code();
    rio_file& file = own ? *own : *open->second;
    if (step.verb == "append") {
      // The contents after the step are written from the old size on, so only the new part goes to
      // the volume.
      return Write(file, after.files.at(step.path).Contents(), known.size);
    }
    if (step.verb == "shorten") file.Truncate(step.size);
    if (step.verb == "gather") {
      DefragmentRequest request{{RequestCode("DFRG")}, file.GetSize()};
      file.IOCTL(&request);
    }
    // Only the pointer moves, so the reference to the file is still good in the next line. Opening
    // a file twice keeps the first stream.
    if (step.verb == "open" && own) streams[known.id] = std::move(own);
    return file.TakeError().Code();
  }
  if (step.verb == "restore") {
    SavedFile source(after.files.at(step.path).Contents());
    RestoreRequest request{{RequestCode("RSTR")}, &source, nullptr, 0, path.c_str()};
    root.IOCTL(&request);
  }
  if (step.verb == "first") {
    MakeFilesFirstRequest request{{RequestCode("MKFF")}, path.c_str(), nullptr};
    root.IOCTL(&request);
  }
  if (step.verb == "rename") root.Rename(path.c_str(), ToUtf16(step.target).c_str());
  if (step.verb == "link") root.CreateHardLink(ToUtf16(step.target).c_str(), path.c_str());
  if (step.verb == "remove") root.Remove(path.c_str());
  if (step.verb == "mkdir") root.CreateDir(path.c_str());
  if (step.verb == "rmdir") root.RemoveDir(path.c_str());
  if (step.verb == "space") {
    uint64_t total, free, available;
    // The figures aren't compared with anything; what counts is that the volume works them out.
    root.GetDriveSize(&total, &free, &available);
  }
  if (step.verb == "flush") return Flush(root);
  return root.TakeError().Code();
}

// Names the file whose text stands where a foreign byte was found, or nothing if it is none of the
// known ones.
std::string KnownChanges::OwnerAt(const std::string& bytes, size_t offset) const {
  // Back to the start of the line, where the id is: 37 becomes 32.
  offset -= offset % kLine;
  for (const KnownTree& tree : trees_) {
    for (const auto& [path, file] : tree.files) {
      // Five characters are the id and the space after it, so version and offset don't matter.
      const bool is_owner = bytes.compare(offset, 5, Line(file.id, 0, 0), 0, 5) == 0;
      if (is_owner) return ": " + Quote(path) + "'s";
    }
  }
  return "";
}

// What the steps from one to another tell of all files.
struct KnownChanges::Possible {
  size_t first, last;
  std::map<uint32_t, History> histories = {};
  // By path, with the least size that each file had there.
  std::map<std::string, std::map<uint32_t, uint32_t>> owners = {};
  // Compared with the number of trees, this tells whether a name was there all the time.
  std::map<std::string, size_t> kept_names = {};  // in how many trees
  std::map<std::string, size_t> kept_directories = {};
};

// Gathers what holds for the trees from first to last, both included. The result is kept for the
// next call with the same range, and the reference is good until a call with another.
const KnownChanges::Possible& KnownChanges::PossibleBetween(size_t first, size_t last) const {
  if (possible_ && possible_->first == first && possible_->last == last) return *possible_;
  Possible possible{first, last};
  for (size_t i = first; i <= last; ++i) {
    for (const std::string& path : trees_[i].directories) ++possible.kept_directories[path];
    for (const auto& [path, file] : trees_[i].files) {
      History& history = possible.histories[file.id];
      history.names.insert(path);
      history.versions.insert(file.version);
      history.least_size = std::min(history.least_size, file.size);
      history.most_size = std::max<size_t>(history.most_size, file.size);
      history.trees.insert(i);
      // Gives the entry that is there or makes one with this size; the next line then lowers it
      // where needed.
      uint32_t& least_size = possible.owners[path].try_emplace(file.id, file.size).first->second;
      least_size = std::min(least_size, file.size);
      ++possible.kept_names[path];
    }
  }
  possible_ = std::make_shared<Possible>(std::move(possible));
  return *possible_;
}

// Lists what can't be explained by any state from first to last. Equal numbers ask for exactly one
// tree. In a wider range, only what all its trees have in common must be there, and what changes
// among them may be found in either state.
std::vector<std::string> KnownChanges::Faults(const FoundTree& found, size_t first, size_t last,
                                              const Abilities& abilities) const {
  std::vector<std::string> faults = found.faults;
  // Both ends count: 2 to 4 are three trees.
  const size_t trees = last - first + 1;
  const Possible& possible = PossibleBetween(first, last);
  const auto& [from, to, histories, owners, kept_names, kept_directories] = possible;

  // Filled while the files are looked at; the checks after that loop ask it what was saved and
  // where.
  std::map<uint32_t, std::set<std::string>> whole;  // where each file is found whole
  std::set<std::string> listed;
  for (const auto& [path, bytes] : found.files) {
    if (!listed.insert(path).second) faults.push_back(Quote(path) + " is listed twice");
    const auto owner = owners.find(path);
    // No tree in the range has a file at this path.
    if (owner == owners.end()) {
      // A check gave it the name, or what is left of its own.
      bool is_known = IsRescued(path);
      // Where names change at once, no file that has one may need a new one.
      const bool counts = !is_known || !abilities.names_change_at_once;
      for (const auto& [id, history] : histories) {
        if (counts && IsWhole(bytes, id, history)) whole[id].insert(path);
        // The file is missing from some of the trees or has several names, so a step was at work
        // on it and may have left it under a name of its own.
        const bool is_changing = history.trees.size() < trees || history.names.size() > 1;
        is_known = is_known || (!abilities.names_change_at_once && is_changing &&
                                HoldsOnly(bytes, id, history));
      }
      if (!is_known) faults.push_back(Quote(path) + " was never made, or is removed");
      continue;
    }
    // The largest value, npos, means that nothing is foreign. If one of several possible owners
    // explains all bytes, the maximum becomes npos and there is no fault; otherwise the owner that
    // fits furthest decides.
    size_t foreign = 0;
    for (const auto& [id, least_size] : owner->second) {
      // In the place of another file it must have all that it had when it got there.
      const bool has_all = owner->second.size() == 1 || bytes.size() >= least_size;
      if (has_all && IsWhole(bytes, id, histories.at(id))) whole[id].insert(path);
      foreign = std::max(foreign, FindForeign(bytes, id, histories.at(id)));
    }
    if (foreign != bytes.npos) {
      faults.push_back(Quote(path) + " holds bytes that aren't its own, from " +
                       std::to_string(foreign) + " on" + OwnerAt(bytes, foreign));
    }
  }

  for (const auto& [id, history] : histories) {
    // A file that exists throughout but changes its name may be under either name, yet it must be
    // whole under one of them.
    if (history.trees.size() == trees && history.names.size() > 1 && whole[id].empty()) {
      faults.push_back("the file " + Join(history.names) + " is nowhere whole");
    }
  }
  for (const auto& [path, count] : kept_directories) {
    // Only directories that are in all the trees must be found. Extra ones aren't reported.
    if (count == trees && !found.directories.contains(path)) {
      faults.push_back("the directory " + Quote(path) + " is gone");
    }
  }
  // A name that always has a file has it whole, also while another one takes its place.
  for (const auto& [path, count] : kept_names) {
    const std::map<uint32_t, uint32_t>& ids = owners.at(path);
    const auto is_here = [&](const auto& owner) { return whole[owner.first].contains(path); };
    const auto is_somewhere = [&](const auto& owner) { return !whole[owner.first].empty(); };
    // A name that some tree lacks may be missing. Otherwise one of the files that had it must be
    // whole under it.
    if (count != trees || std::ranges::any_of(ids, is_here)) continue;
    // Where a replacement takes several writes, the name itself may be lost for a moment, provided
    // that each of its files is whole under some name.
    if (ids.size() > 1 && !abilities.names_change_at_once &&
        std::ranges::all_of(ids, is_somewhere)) {
      continue;
    }
    faults.push_back(Quote(path) + (listed.contains(path) ? " isn't whole" : " is gone"));
  }
  return faults;
}

}  // namespace Simulated
