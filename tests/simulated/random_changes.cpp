/*
 * Drives a volume through random steps and keeps a model of it in memory: `tree_` holds the
 * entries by path, `streams_` the files that are open. A step calls the driver, checks that the
 * outcome was a permitted one, and changes the model only as far as the volume changed. Contents
 * are shared strings, so a write shows under every hard link in the model, and an open file keeps
 * its contents after its name is gone. A volume that isn't empty has to go through Learn before
 * Run; Listing and CompareFiles then use the model as the expected state.
 */
#include "tests/simulated/random_changes.h"

#include <algorithm>
#include <stdexcept>

#include "core/common/file_errors.h"
#include "core/common/md5.h"
#include "core/common/text.h"
#include "tests/simulated/volume_access.h"

namespace Simulated {
namespace {

std::string Md5Text(const std::string& data) {
  MD5Context context;
  context.Update(data.data(), uint32_t(data.size()));
  uint8_t digest[16];
  context.Final(digest);
  std::string text;
  for (const uint8_t byte : digest) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

[[noreturn]] void Complain(const std::string& what, uint32_t code = 0) {
  char text[16] = "";
  if (code) snprintf(text, sizeof(text), ": 0x%X", code);
  throw std::logic_error(what + text);
}

// Refused as a mistake of the caller.
void CheckRefused(file_object& object, const std::string& what,
                  std::initializer_list<Common::Failure> failures) {
  // Success is code 0, as in IsDone, so a step that went through although it had to be refused is
  // complained of too.
  const uint32_t code = object.TakeError().Code();
  const auto is_expected = [&](const Common::Failure& failure) { return failure.code == code; };
  if (std::none_of(failures.begin(), failures.end(), is_expected)) Complain(what, code);
}

// Whether the step was done. A full volume may refuse it, and so may a driver that leaves files
// that are open where they are.
bool IsDone(file_object& object, const std::string& what, bool is_open = false) {
  const uint32_t code = object.TakeError().Code();
  if (!code) return true;
  // The codes about deleting, renaming and access pass only when the caller says that a file
  // involved is open; otherwise they are a failure of the test.
  const bool may_be =
      code == Common::kDiskFull.code || code == Common::kCreateFailed.code ||
      (is_open && (code == Common::kDeleteFailed.code || code == Common::kRenameFailed.code ||
                   code == Common::kAccessDenied.code));
  if (!may_be) Complain(what, code);
  return false;
}

}  // namespace

// The lines must match Listing byte for byte. `sed` takes off the backslash that md5sum puts
// before a line with an escaped name, `-r` keeps md5sum from running when there are no files, and
// LC_ALL=C sorts by bytes as std::sort does there.
const char RandomChanges::kListTree[] = R"-(
list_tree() {
  (cd "$1" && { find . -mindepth 1 -type d -printf 'd %P\n'; find . -type l -printf 'l %P %l\n'
    find . -type f -printf '%P\0' | xargs -0r md5sum | sed 's/^\\//'; } | LC_ALL=C sort)
}
)-";

RandomChanges::RandomChanges(uint32_t seed, const Abilities& abilities)
    : random_(seed), can_(abilities), steps_("seed " + std::to_string(seed) + "\n") {}

void RandomChanges::Learn(rio_dir& root) {
  tree_.clear();
  Learn(root, "");
}

void RandomChanges::Learn(rio_dir& root, const std::string& directory) {
  // Null for the root itself, whose own iterator is used then.
  const std::unique_ptr<rio_dir> opened(
      directory.empty() ? nullptr : root.OpenDir(ToUtf16(directory).c_str()));
  const std::unique_ptr<i_dir::iterator> entry((opened ? *opened : root).GetIterator());
  for (; entry && !entry->HasError(); entry->Next()) {
    std::string path = directory.empty() ? "" : directory + "/";
    std::string name;
    Common::Utf16ToUtf8(name, entry->FileName());
    path += name;
    if (path == "lost+found" || path.starts_with("$")) continue;  // the volume's own
    Entry& found = tree_[path];
    if (entry->FileType() >= kDirectory) {
      found.is_directory = true;
      Learn(root, path);
    } else {
      const std::unique_ptr<ri_file> file(root.Open(ToUtf16(path).c_str(), true));
      if (!file) Complain("open " + path, root.TakeError().Code());
      found.data = std::make_shared<std::string>(size_t(file->GetSize()), 0);
      file->i_file::Read(found.data->data(), uint32_t(found.data->size()));
      if (file->HasError()) Complain("read " + path, file->TakeError().Code());
    }
  }
}

// One time in three the length is below 600, otherwise below `most`, which must not be 0 because
// Below divides by it. The random bytes thin out: each of the first 64 is set, then every second
// one, and at 6400 the step is 101. The rest stays zero, so long contents cost few random numbers.
std::string RandomChanges::Bytes(size_t most) {
  std::string bytes(Below(3) ? Below(uint32_t(most)) : Below(600), 0);
  for (size_t i = 0; i < bytes.size(); i += 1 + i / 64) bytes[i] = char(random_());
  return bytes;
}

// There are only 11 * 60 = 660 names, so paths repeat, and steps meet entries that exist already.
std::string RandomChanges::NewName() {
  static constexpr const char* kNames[] = {"a",
                                           "note.txt",
                                           "README",
                                           "Long name",
                                           "long.extension",
                                           "kernel-6.1.0-amd64",
                                           "файл",
                                           "UPPER.TXT",
                                           "many.dots.in.it",
                                           "x+y=z [1]",
                                           "1"};
  return kNames[Below(std::size(kNames))] + std::to_string(Below(60));
}

// Two times in three it lies in a known folder, if there is one. A folder with more than three
// slashes is given up for the root, so a new path has at most five parts, though moving a folder
// can bring its contents deeper.
std::string RandomChanges::NewPath() {
  std::string directory = Below(3) ? Pick(true) : "";
  if (std::count(directory.begin(), directory.end(), '/') > 3) directory.clear();
  return (directory.empty() ? "" : directory + "/") + NewName();
}

// The next one behind a new name, so that those of a large folder aren't nearly all.
std::string RandomChanges::Pick(bool directory) {
  // Symbolic links count as files here, so a caller that needs contents must still check `data`.
  const auto is_wanted = [&](const auto& known) { return known.second.is_directory == directory; };
  // NewPath calls Pick(true), which starts from a bare name, so the calls end there.
  const auto start = tree_.lower_bound(directory ? NewName() : NewPath());
  auto found = std::find_if(start, tree_.end(), is_wanted);
  if (found == tree_.end()) found = std::find_if(tree_.begin(), start, is_wanted);
  // When the second search finds nothing, it ends at `start`, which is an entry of the wrong kind;
  // hence the last check.
  return found == tree_.end() || !is_wanted(*found) ? "" : found->first;
}

bool RandomChanges::IsEmpty(const std::string& directory) const {
  // All that is in a folder stands together in the map, but not right behind the folder: "a.b"
  // sorts between "a" and "a/c". Searching for "a/" skips such neighbours, and the slash keeps
  // "ab" from counting as a part of "a".
  const auto next = tree_.lower_bound(directory + "/");
  return next == tree_.end() || !next->first.starts_with(directory + "/");
}

bool RandomChanges::IsOpen(const std::string& path) const {
  const auto is_open = [&](const Entry& entry) {
    // Compares the shared strings by pointer and not the paths, since a stream keeps its old path
    // after a rename and may have been opened by another hard link.
    return entry.data && std::ranges::count(streams_, entry.data, &Stream::data) > 0;
  };
  const auto known = tree_.find(path);
  if (known != tree_.end() && is_open(known->second)) return true;
  for (auto next = tree_.lower_bound(path + "/");
       next != tree_.end() && next->first.starts_with(path + "/"); ++next) {
    if (is_open(next->second)) return true;
  }
  return false;
}

// Two times in three it takes a stream that is open, if there is one. The pointer is good only
// until `streams_` gains or loses an element.
RandomChanges::Stream* RandomChanges::PickStream(rio_dir& root) {
  if (!streams_.empty() && Below(3)) return &streams_[Below(uint32_t(streams_.size()))];
  const std::string path = Pick(false);
  if (path.empty() || !tree_[path].data) return nullptr;
  Tell("open " + Quote(path));
  std::unique_ptr<rio_file> file(root.Open(updating{}, ToUtf16(path).c_str(), true));
  if (!file) Complain("open " + path, root.TakeError().Code());
  return &streams_.emplace_back(path, tree_[path].data, std::move(file));
}

// What comes short must have a reason, and a flush may only free what open files have given up.
void RandomChanges::CheckFull(rio_dir& root, Stream& stream, const std::string& rest) {
  constexpr uint32_t kMostRest = 10'000;
  const std::string what = "write " + Quote(stream.path) + " comes short, but ";
  uint64_t total, free, available;
  root.GetDriveSize(&total, &free, &available);
  // With a total of 1,000,000 bytes, more than 20,000 free ones are too many for a write that came
  // short.
  if (can_.all_space_is_usable && free > total / 50) {
    Complain(what + std::to_string(free) + " bytes are free");
  }
  // Must be read before Flush, which sets it back to 0.
  const size_t given_up = given_up_;
  Flush(root);
  uint32_t written = 0;
  stream.file->Write(rest.data(), uint32_t(rest.size()), &written);
  if (written > kMostRest + given_up)
    Complain(what + std::to_string(written) + " bytes more go there then");
  *stream.data += rest.substr(0, written);
}

void RandomChanges::WriteTo(rio_dir& root, Stream& stream, size_t position,
                            const std::string& bytes) {
  Tell("write " + Quote(stream.path) + " at " + std::to_string(position) + ", " +
       std::to_string(bytes.size()) + " bytes");
  std::string& data = *stream.data;
  stream.file->Seek(position);
  uint32_t written = 0;
  stream.file->Write(bytes.data(), uint32_t(bytes.size()), &written);
  // A full volume has to show itself by a short count; an error on the stream ends the run.
  if (stream.file->HasError()) Complain("write " + stream.path, stream.file->TakeError().Code());
  if (written) {
    // Writing behind the end leaves a gap that must read as zeros. With 100 bytes, 30 more written
    // at 150 make it 180, and resize fills 100 to 149 with zeros.
    data.resize(std::max<size_t>(data.size(), position + written));
    data.replace(position, written, bytes, 0, written);
  } else if (stream.file->GetSize() > data.size()) {
    // It was made longer up to the position, and then the volume was full.
    data.resize(stream.file->GetSize());
  }
  if (written && written < bytes.size()) CheckFull(root, stream, bytes.substr(written));
}

// What it reads must be right to the last moment, also of a file that was removed meanwhile.
void RandomChanges::Close(size_t number) {
  Stream& stream = streams_[number];
  Tell("close " + Quote(stream.path));
  // One byte more than expected, so that a file that is too long shows up as well.
  std::string data(stream.data->size() + 1, 0);
  uint32_t got = 0;
  stream.file->Seek(0);
  stream.file->Read(data.data(), uint32_t(data.size()), &got);
  if (stream.file->HasError()) Complain("read " + stream.path, stream.file->TakeError().Code());
  if (data.substr(0, got) != *stream.data) Complain("other contents in " + stream.path);
  // Later streams move down by one, so their numbers and pointers from PickStream change.
  streams_.erase(streams_.begin() + ptrdiff_t(number));
}

void RandomChanges::Put(rio_dir& root) {
  const std::string path = NewPath();
  const auto known = tree_.find(path);
  Tell("create " + Quote(path));
  std::unique_ptr<rio_file> file(root.Create(ToUtf16(path).c_str(), true));
  // A folder or a symbolic link is in the way, which Create must not replace.
  if (known != tree_.end() && !known->second.data) {
    return CheckRefused(root, "create " + path,
                        {Common::kOpenFailed, Common::kAlreadyExists, Common::kCreateFailed});
  }
  if (!IsDone(root, "create " + path)) return;
  Entry& entry = tree_[path];
  // An existing file keeps its string and is only emptied, so its hard links and other open
  // streams see the change too. Its former size counts as space that a flush may free.
  if (!entry.data) entry.data = std::make_shared<std::string>();
  given_up_ += entry.data->size();
  entry.data->clear();
  WriteTo(root, streams_.emplace_back(path, entry.data, std::move(file)), 0,
          Bytes(can_.largest_file));
}

// Makes a folder's list long without using much room for contents. Names look like "empty42yyy",
// up to 107 characters, and each file is closed before the next one is made. The first that the
// volume refuses ends the step.
void RandomChanges::PutMany(rio_dir& root) {
  const std::string directory = Pick(true);
  Tell("create empty files in " + Quote(directory));
  for (int i = 0; i < 60; ++i) {
    const std::string path = (directory.empty() ? "" : directory + "/") + "empty" +
                             std::to_string(Below(1000)) + std::string(Below(100), 'y');
    const std::unique_ptr<rio_file> file(root.Create(ToUtf16(path).c_str(), true));
    if (!IsDone(root, "create " + path)) return;
    if (!tree_[path].data) tree_[path].data = std::make_shared<std::string>();
    tree_[path].data->clear();
  }
}

void RandomChanges::Write(rio_dir& root) {
  Stream* const stream = PickStream(root);
  for (int i = 0; stream && i < 3; ++i) {
    // The position may be up to 19,999 bytes behind the end, which makes gaps.
    WriteTo(root, *stream, Below(uint32_t(stream->data->size()) + 20'000),
            Bytes(can_.largest_file / 4));
  }
}

// Side by side, so that each file's pieces lie between the others'.
void RandomChanges::Grow(rio_dir& root) {
  // Called only because it may open one more file; the loop then takes all that are open. WriteTo
  // leaves `streams_` alone, so the references stay good.
  PickStream(root);
  for (int i = 0; i < 10; ++i) {
    for (Stream& stream : streams_) WriteTo(root, stream, stream.data->size(), Bytes(3000));
  }
}

void RandomChanges::Resize(rio_dir& root) {
  Stream* const stream = PickStream(root);
  if (!stream) return;
  // A file of 1000 bytes gets a size from 0 to 6999, so it may shrink or grow.
  const uint32_t size = Below(uint32_t(stream->data->size()) * 2 + 5000);
  const std::string what = "resize " + Quote(stream->path) + " to " + std::to_string(size);
  Tell(what);
  stream->file->Truncate(size);
  if (!IsDone(*stream->file, what)) return;
  // Only shrinking counts: from 1000 to 400 adds 600, from 400 to 1000 adds 0.
  given_up_ += stream->data->size() - std::min<size_t>(stream->data->size(), size);
  stream->data->resize(size);
}

void RandomChanges::MakeDirectory(rio_dir& root) {
  const std::string path = NewPath();
  Tell("create directory " + Quote(path));
  root.CreateDir(ToUtf16(path).c_str());
  if (tree_.contains(path)) {
    return CheckRefused(root, "create directory " + path, {Common::kAlreadyExists});
  }
  if (IsDone(root, "create directory " + path)) tree_[path].is_directory = true;
}

// The driver is asked first, and then the model, still unchanged, tells which outcome was right.
// The cases that must be refused come before IsDone, which would accept success.
void RandomChanges::Rename(rio_dir& root) {
  const bool directory = Below(3) == 0;
  const std::string from = Pick(directory);
  const std::string to = NewPath();
  if (from.empty() || from == to) return;
  const std::string what = "rename " + Quote(from) + " to " + Quote(to);
  const auto target = tree_.find(to);
  Tell(what);
  root.Rename(ToUtf16(from).c_str(), ToUtf16(to).c_str());
  // The slashes make it a test of whole names: "a" can't go to "a/b", but it can go to "ab".
  if (directory && (to + "/").starts_with(from + "/")) {
    return CheckRefused(root, what, {Common::kRenameFailed});
  }
  // Only a file or a symbolic link may replace something, and never a folder.
  if (target != tree_.end() && (directory || target->second.is_directory)) {
    // The last when the file is open and stays where it is.
    return CheckRefused(root, what,
                        {Common::kAlreadyExists, Common::kDeleteFailed, Common::kRenameFailed});
  }
  // Compares the parent folders. Without a slash rfind gives npos, and adding 1 makes that 0, so
  // the parent is empty.
  const bool moves = from.substr(0, from.rfind('/') + 1) != to.substr(0, to.rfind('/') + 1);
  if (directory && moves && !can_.full_directories_move && !IsEmpty(from)) {
    return CheckRefused(root, what, {Common::kRenameFailed});
  }
  if (target != tree_.end() && tree_[from].data && tree_[from].data == target->second.data) {
    // Two names of one file: either may be left.
    root.TakeError();
    // The volume itself shows whether the old name is left. The error of a failed opening is taken
    // away, or the next step would find it.
    const std::unique_ptr<ri_file> old(root.Open(ToUtf16(from).c_str(), true));
    root.TakeError();
    if (!old) tree_.erase(from);
    return;
  }
  if (!IsDone(root, what, IsOpen(from) || IsOpen(to))) return;
  if (!directory) {
    // The copy shares the contents, so open streams go on with the same string. What was replaced
    // lives on only in its other links and streams.
    const Entry entry = tree_[from];
    tree_.erase(from);
    tree_[to] = entry;
    return;
  }
  std::map<std::string, Entry> moved;
  // Goes through the whole map, because the folder and its contents needn't be neighbours there.
  // From "a" to "n/b", "a/c" becomes "n/b/c", and "a" itself becomes "n/b".
  for (auto next = tree_.begin(); next != tree_.end();) {
    if (!(next->first + "/").starts_with(from + "/")) {
      ++next;
      continue;
    }
    moved[to + next->first.substr(from.size())] = next->second;
    next = tree_.erase(next);
  }
  // merge would skip paths that exist, but there are none: the target was absent, and so was
  // anything below it.
  tree_.merge(moved);
}

void RandomChanges::Remove(rio_dir& root) {
  const bool directory = Below(3) == 0;
  const std::string path = Pick(directory);
  if (path.empty()) return;
  Tell("remove " + Quote(path));
  if (directory) {
    root.RemoveDir(ToUtf16(path).c_str());
    if (!IsEmpty(path)) return CheckRefused(root, "remove " + path, {Common::kDeleteFailed});
  } else {
    root.Remove(ToUtf16(path).c_str());
  }
  // Only this name goes; other hard links and open streams still hold the contents.
  if (IsDone(root, "remove " + path, IsOpen(path))) tree_.erase(path);
}

void RandomChanges::Link(rio_dir& root) {
  const std::string path = NewPath();
  if (tree_.contains(path)) return;
  if (can_.symbolic_links && Below(2)) {
    // The target has 10 or 110 characters, as some file systems store short targets differently
    // from long ones. Nothing needs to exist there.
    const std::string target = "some/where" + std::string(Below(2) ? 0 : 100, 'x');
    Tell("link " + Quote(path) + " to " + target);
    root.CreateSymLink(ToUtf16(path).c_str(), ToUtf16(target).c_str());
    if (IsDone(root, "link " + path)) tree_[path].target = target;
  } else if (can_.hard_links) {
    const std::string existing = Pick(false);
    if (existing.empty() || !tree_[existing].data) return;
    Tell("link " + Quote(path) + " to the file " + Quote(existing));
    root.CreateHardLink(ToUtf16(path).c_str(), ToUtf16(existing).c_str());
    if (IsDone(root, "link " + path)) tree_[path].data = tree_[existing].data;
  }
}

void RandomChanges::Flush(rio_dir& root) {
  Tell("flush");
  // The member function hides the one of the namespace, which therefore needs its full name.
  if (const uint32_t code = Simulated::Flush(root)) Complain("flush", code);
  given_up_ = 0;
}

// Both bring to the disk what is being written.
void RandomChanges::Interrupt(rio_dir& root) {
  if (Below(2)) {
    Flush(root);
  } else {
    Tell("free space");
    uint64_t total, free, available;
    root.GetDriveSize(&total, &free, &available);
  }
}

// Repeated entries make a step likelier: 3 of the 18 are Put. Any change to this table, or to the
// order in which random numbers are drawn, changes what a seed does.
void RandomChanges::Step(rio_dir& root) {
  constexpr void (RandomChanges::*kSteps[])(rio_dir&) = {
      &RandomChanges::Put,    &RandomChanges::Put,       &RandomChanges::Put,
      &RandomChanges::Write,  &RandomChanges::Write,     &RandomChanges::Grow,
      &RandomChanges::Resize, &RandomChanges::Resize,    &RandomChanges::MakeDirectory,
      &RandomChanges::Rename, &RandomChanges::Rename,    &RandomChanges::Rename,
      &RandomChanges::Remove, &RandomChanges::Remove,    &RandomChanges::Remove,
      &RandomChanges::Link,   &RandomChanges::Interrupt, &RandomChanges::PutMany};
  (this->*kSteps[Below(std::size(kSteps))])(root);
}

void RandomChanges::Run(rio_dir& root, int steps) {
  constexpr size_t kMostStreams = 6;
  try {
    for (int i = 0; i < steps; ++i) {
      Step(root);
      // After each step it closes files until six are left at most, and then goes on with a chance
      // of one in four each time. Files thus stay open across steps.
      while (streams_.size() > kMostStreams || (!streams_.empty() && Below(4) == 0)) {
        Close(Below(uint32_t(streams_.size())));
      }
    }
    while (!streams_.empty()) Close(Below(uint32_t(streams_.size())));
  } catch (const std::logic_error& error) {
    // Closes the files while `root` is still there, without the checks of Close, which could throw
    // again.
    streams_.clear();
    throw std::logic_error(error.what() + (", after these steps:\n" + steps_));
  }
}

std::string RandomChanges::Listing() const {
  std::vector<std::string> lines;
  for (const auto& [path, entry] : tree_) {
    if (entry.is_directory) {
      lines.push_back("d " + path);
    } else if (!entry.data) {
      lines.push_back("l " + path + " " + entry.target);
    } else {
      // Two spaces, as md5sum prints them.
      lines.push_back(Md5Text(*entry.data) + "  " + path);
    }
  }
  // The map is sorted by path, but whole lines have to be in order, and they begin with a kind or
  // a sum.
  std::sort(lines.begin(), lines.end());
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  return text;
}

void RandomChanges::CompareFiles(rio_dir& root) const {
  for (const auto& [path, entry] : tree_) {
    // Folders and symbolic links have no contents to compare.
    if (!entry.data) continue;
    const std::unique_ptr<ri_file> file(root.Open(ToUtf16(path).c_str(), true));
    if (!file) Complain("open " + path, root.TakeError().Code());
    std::string data(entry.data->size() + 1, 0);
    uint32_t got = 0;
    file->Read(data.data(), uint32_t(data.size()), &got);
    if (file->HasError()) Complain("read " + path, file->TakeError().Code());
    if (data.substr(0, got) != *entry.data) Complain("other contents in " + path);
  }
}

}  // namespace Simulated
