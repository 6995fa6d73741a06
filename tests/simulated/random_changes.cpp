#include "tests/simulated/random_changes.h"

#include <algorithm>
#include <stdexcept>

#include "core/common/file_errors.h"
#include "core/common/md5.h"
#include "core/common/text.h"

namespace Simulated {
namespace {

std::u16string Wide(const std::string& text) {
  std::u16string result;
  Common::Utf8ToUtf16(result, text.c_str());
  return result;
}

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

// Whether the step was done. A full volume may refuse it.
bool IsDone(file_object& object, const std::string& what) {
  const uint32_t code = object.TakeError().Code();
  if (code && code != Common::kDiskFull.code && code != Common::kCreateFailed.code) {
    Complain(what, code);
  }
  return code == 0;
}

// Refused as a mistake of the caller.
void CheckRefused(file_object& object, const std::string& what,
                  std::initializer_list<Common::Failure> failures) {
  const uint32_t code = object.TakeError().Code();
  const auto is_expected = [&](const Common::Failure& failure) { return failure.code == code; };
  if (std::none_of(failures.begin(), failures.end(), is_expected)) Complain(what, code);
}

}  // namespace

const char RandomChanges::kListTree[] = R"-(
list_tree() {
  (cd "$1" && { find . -mindepth 1 -type d -printf 'd %P\n'; find . -type l -printf 'l %P %l\n'
    find . -type f -printf '%P\0' | xargs -0r md5sum | sed 's/^\\//'; } | LC_ALL=C sort)
}
)-";

std::string RandomChanges::Bytes(size_t most) {
  std::string bytes(Below(3) ? Below(uint32_t(most)) : Below(600), 0);
  for (size_t i = 0; i < bytes.size(); i += 1 + i / 64) bytes[i] = char(random_());
  return bytes;
}

std::string RandomChanges::NewPath() {
  static constexpr const char* kNames[] = {
      "a",    "note.txt",  "README",          "Long name", "long.extension", "kernel-6.1.0-amd64",
      "файл", "UPPER.TXT", "many.dots.in.it", "x+y=z [1]"};
  std::string directory = Below(3) ? Pick(true) : "";
  if (std::count(directory.begin(), directory.end(), '/') > 3) directory.clear();
  const std::string name = kNames[Below(std::size(kNames))] + std::to_string(Below(60));
  return directory.empty() ? name : directory + "/" + name;
}

std::string RandomChanges::Pick(bool directory) {
  std::vector<const std::string*> paths;
  for (const auto& [path, entry] : tree_) {
    if (entry.is_directory == directory) paths.push_back(&path);
  }
  return paths.empty() ? "" : *paths[Below(uint32_t(paths.size()))];
}

bool RandomChanges::IsEmpty(const std::string& directory) const {
  const auto next = tree_.lower_bound(directory + "/");
  return next == tree_.end() || !next->first.starts_with(directory + "/");
}

void RandomChanges::Put(rio_dir& root) {
  const std::string path = NewPath();
  const auto known = tree_.find(path);
  const std::unique_ptr<rio_file> file(root.Create(Wide(path).c_str(), false));
  if (known != tree_.end() && !known->second.data) {
    return CheckRefused(root, "create " + path,
                        {Common::kOpenFailed, Common::kAlreadyExists, Common::kCreateFailed});
  }
  if (!IsDone(root, "create " + path)) return;
  const std::string bytes = Bytes(can_.largest_file);
  uint32_t written = 0;
  file->Write(bytes.data(), uint32_t(bytes.size()), &written);
  if (file->HasError()) Complain("write " + path, file->TakeError().Code());
  Entry& entry = tree_[path];
  if (!entry.data) entry.data = std::make_shared<std::string>();
  *entry.data = bytes.substr(0, written);
}

void RandomChanges::Write(rio_dir& root) {
  const std::string path = Pick(false);
  if (path.empty() || !tree_[path].data) return;
  std::string& data = *tree_[path].data;
  const std::unique_ptr<rio_file> file(root.Open(updating{}, Wide(path).c_str(), false));
  if (!file) Complain("open " + path, root.TakeError().Code());
  for (int i = 0; i < 3; ++i) {
    const uint32_t position = Below(uint32_t(data.size()) + 20'000);
    const std::string bytes = Bytes(can_.largest_file / 4);
    file->Seek(position);
    uint32_t written = 0;
    file->Write(bytes.data(), uint32_t(bytes.size()), &written);
    if (file->HasError()) Complain("write " + path, file->TakeError().Code());
    if (written) {
      data.resize(std::max<size_t>(data.size(), position + written));
      data.replace(position, written, bytes, 0, written);
    } else if (file->GetSize() > data.size()) {
      // It was made longer up to the position, and then the volume was full.
      data.resize(file->GetSize());
    }
  }
}

void RandomChanges::Resize(rio_dir& root) {
  const std::string path = Pick(false);
  if (path.empty() || !tree_[path].data) return;
  std::string& data = *tree_[path].data;
  const std::unique_ptr<rio_file> file(root.Open(updating{}, Wide(path).c_str(), false));
  if (!file) Complain("open " + path, root.TakeError().Code());
  const uint32_t size = Below(uint32_t(data.size()) * 2 + 5000);
  file->Truncate(size);
  if (IsDone(*file, "resize " + path)) data.resize(size);
}

void RandomChanges::MakeDirectory(rio_dir& root) {
  const std::string path = NewPath();
  root.CreateDir(Wide(path).c_str());
  if (tree_.contains(path)) {
    return CheckRefused(root, "create directory " + path, {Common::kAlreadyExists});
  }
  if (IsDone(root, "create directory " + path)) tree_[path].is_directory = true;
}

void RandomChanges::Rename(rio_dir& root) {
  const bool directory = Below(3) == 0;
  const std::string from = Pick(directory);
  const std::string to = NewPath();
  if (from.empty() || from == to) return;
  const std::string what = "rename " + from + " to " + to;
  const auto target = tree_.find(to);
  root.Rename(Wide(from).c_str(), Wide(to).c_str());
  if (directory && (to + "/").starts_with(from + "/")) {
    return CheckRefused(root, what, {Common::kRenameFailed});
  }
  if (target != tree_.end() && (directory || target->second.is_directory)) {
    return CheckRefused(root, what, {Common::kAlreadyExists, Common::kDeleteFailed});
  }
  const bool moves = from.substr(0, from.rfind('/') + 1) != to.substr(0, to.rfind('/') + 1);
  if (directory && moves && !can_.full_directories_move && !IsEmpty(from)) {
    return CheckRefused(root, what, {Common::kRenameFailed});
  }
  if (target != tree_.end() && tree_[from].data && tree_[from].data == target->second.data) {
    // Two names of one file: either may be left.
    root.TakeError();
    const std::unique_ptr<ri_file> old(root.Open(Wide(from).c_str(), true));
    root.TakeError();
    if (!old) tree_.erase(from);
    return;
  }
  if (!IsDone(root, what)) return;
  if (!directory) {
    const Entry entry = tree_[from];
    tree_.erase(from);
    tree_[to] = entry;
    return;
  }
  std::map<std::string, Entry> moved;
  for (auto next = tree_.begin(); next != tree_.end();) {
    if (!(next->first + "/").starts_with(from + "/")) {
      ++next;
      continue;
    }
    moved[to + next->first.substr(from.size())] = next->second;
    next = tree_.erase(next);
  }
  tree_.merge(moved);
}

void RandomChanges::Remove(rio_dir& root) {
  const bool directory = Below(3) == 0;
  const std::string path = Pick(directory);
  if (path.empty()) return;
  if (directory) {
    root.RemoveDir(Wide(path).c_str());
    if (!IsEmpty(path)) return CheckRefused(root, "remove " + path, {Common::kDeleteFailed});
  } else {
    root.Remove(Wide(path).c_str());
  }
  if (const uint32_t code = root.TakeError().Code()) Complain("remove " + path, code);
  tree_.erase(path);
}

void RandomChanges::Link(rio_dir& root) {
  const std::string path = NewPath();
  if (tree_.contains(path)) return;
  if (can_.symbolic_links && Below(2)) {
    const std::string target = "some/where" + std::string(Below(2) ? 0 : 100, 'x');
    root.CreateSymLink(Wide(path).c_str(), Wide(target).c_str());
    if (IsDone(root, "link " + path)) tree_[path].target = target;
  } else if (can_.hard_links) {
    const std::string existing = Pick(false);
    if (existing.empty() || !tree_[existing].data) return;
    root.CreateHardLink(Wide(path).c_str(), Wide(existing).c_str());
    if (IsDone(root, "link " + path)) tree_[path].data = tree_[existing].data;
  }
}

void RandomChanges::Run(rio_dir& root, int steps) {
  for (int step = 0; step < steps; ++step) {
    switch (Below(12)) {
      case 0:
      case 1:
      case 2:
        Put(root);
        break;
      case 3:
      case 4:
        Write(root);
        break;
      case 5:
        Resize(root);
        break;
      case 6:
        MakeDirectory(root);
        break;
      case 7:
      case 8:
        Rename(root);
        break;
      case 9:
      case 10:
        Remove(root);
        break;
      case 11:
        Link(root);
        break;
    }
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
      lines.push_back(Md5Text(*entry.data) + "  " + path);
    }
  }
  std::sort(lines.begin(), lines.end());
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  return text;
}

void RandomChanges::CompareFiles(rio_dir& root) const {
  for (const auto& [path, entry] : tree_) {
    if (!entry.data) continue;
    const std::unique_ptr<ri_file> file(root.Open(Wide(path).c_str(), true));
    if (!file) Complain("open " + path, root.TakeError().Code());
    std::string data(entry.data->size() + 1, 0);
    uint32_t got = 0;
    file->Read(data.data(), uint32_t(data.size()), &got);
    if (file->HasError()) Complain("read " + path, file->TakeError().Code());
    if (data.substr(0, got) != *entry.data) Complain("other contents in " + path);
  }
}

uint32_t ChangeAll(rio_dir& root) {
  const std::string data(20'000, 'x');
  const std::unique_ptr<rio_file> file(root.Create(u"dir/a long name", false));
  uint32_t code = root.TakeError().Code();
  if (file) {
    file->Write(data.data(), uint32_t(data.size()));
    file->Flush();
    if (!code) code = file->TakeError().Code();
  }
  root.Rename(u"new", u"old");
  if (!code) code = root.TakeError().Code();
  root.CreateDir(u"dir/sub");
  if (!code) code = root.TakeError().Code();
  ioctl_request flush{RequestCode("DMNT")};
  root.IOCTL(&flush);
  return code ? code : root.TakeError().Code();
}

}  // namespace Simulated
