#include "core/ramdisk/ramdisk_processor.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/file/stream_copy.h"
#include "core/ramdisk/node_format.h"

namespace LinuxEx {
namespace {

constexpr Common::SourceFile kHere{"core/ramdisk/ramdisk_processor"};

constexpr uint32_t kCopySize = 64 * 1024;

std::string Str2Node(std::string path) {
  NormalizePath(path);
  if (path.empty()) throw Common::Error(kHere.At(), Common::kInvalidUsage);
  return path;
}

bool MatchPattern(std::string_view name, std::string_view pattern) {
  size_t length = pattern.find('*');
  if (length == pattern.npos) return name == pattern;
  if (!name.starts_with(pattern.substr(0, length))) return false;
  for (; length != pattern.npos; length = pattern.find('*')) {
    const size_t at = name.find(pattern.substr(0, length));
    if (at == name.npos) return false;
    name.remove_prefix(at + length);
    pattern.remove_prefix(length + 1);
  }
  return name.ends_with(pattern);
}

bool MatchAny(const std::string& name, const std::set<std::string>& patterns) {
  return std::ranges::any_of(patterns, [&](const auto& one) { return MatchPattern(name, one); });
}

}  // namespace

std::unique_ptr<RamdiskProcessor> RamdiskProcessor::Create(i_file* input, o_file* output,
                                                           bool executable) {
  return std::unique_ptr<RamdiskProcessor>(new RamdiskProcessor(input, output, executable));
}

void RamdiskProcessor::Remove(const char* pattern) {
  removed_.insert(Str2Node(pattern));
}

void RamdiskProcessor::Keep(const char* pattern) {
  kept_.insert(Str2Node(pattern));
}

void RamdiskProcessor::Extract(const char* path, ro_file* target) {
  extracted_[Str2Node(path)] = target;
}

void RamdiskProcessor::Commit(bool add_intermediate_directories, bool write_trailer) {
  if (has_input_) {
    for (Node node; input_ >> node;) ProcessNode(node);
    EndArchive();
  } else if (!removed_.empty() || !kept_.empty() || !extracted_.empty()) {
    throw Common::Error(kHere.At(), Common::kReadFailed);
  }
  RamdiskAppender::Commit(add_intermediate_directories, write_trailer);
  removed_.clear();
  kept_.clear();
  extracted_.clear();
}

void RamdiskProcessor::ProcessNode(Node node) {
  if (filter_) {
    const Common::Error error = (*filter_)(node);
    if (error.Code() != 0) throw error;
  }
  if (node.name == kTrailerName) {
    EndArchive();
    return SeekToNextHeader();
  }

  NormalizePath(node.name);
  std::vector<o_file*> targets;
  const std::vector<Node> copies = output_ ? FindCopies(node) : std::vector<Node>();
  for (const Node& copy : copies) output_ << copy;
  if (!copies.empty()) targets.push_back(output_);
  const auto extraction = extracted_.find(node.name);
  if (extraction != extracted_.end() && extraction->second) {
    extraction->second->Rewind();
    targets.push_back(extraction->second);
  }

  SizeLimitedIFile data(&input_, node.size);
  MultiWriter writer(std::move(targets));
  uint64_t size;
  const Common::Error error = SimpleCopyFile(&data, &writer, &size, kCopySize);
  if (error.Code() != 0) throw error;
  // A kernel would go on with whatever lies behind the archive in memory.
  if (size != node.size) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  if (!copies.empty()) WriteFill(node.size);

  char fill[3];
  input_.Read(fill, FillSize(node.size));
  if (input_.HasError()) throw input_.TakeError();
}

// The copy tells of no devices, and joins archives that know nothing of each other. So a file keeps
// its inode number there only if no other one has it.
uint32_t RamdiskProcessor::GetNumberInCopy(const Node& node) {
  const auto [file, is_new] = numbers_.try_emplace({node.device, node.inode}, node.inode);
  if (is_new) {
    while (!taken_numbers_.insert(file->second).second) file->second = next_number_++;
  }
  return file->second;
}

// Answers the members to write now, the last one with the data of this one. An archive tells the
// data of a file with several names only once, mostly with the last, which may not be copied. So
// its names wait for them.
std::vector<Node> RamdiskProcessor::FindCopies(Node node) {
  node.inode = GetNumberInCopy(node);
  const bool copied = IsCopied(node.name);
  if (copied && (node.type == NodeType::Directory || node.type == NodeType::SymLink)) {
    AddPresentDirectory(node.name);
  }
  std::vector<Node> copies;
  const bool is_linked = node.type == NodeType::File && node.link_count > 1;
  std::vector<Node>& names = is_linked ? waiting_names_[node.inode] : copies;
  if (copied) names.push_back(node);
  if (is_linked && node.size != 0) copies.swap(names);
  if (!copies.empty()) copies.back().size = node.size;
  return copies;
}

// The names that still wait are those of empty files. What follows has inode numbers of its own.
void RamdiskProcessor::EndArchive() {
  for (const auto& [inode, names] : waiting_names_) {
    for (const Node& name : names) output_ << name;
  }
  waiting_names_.clear();
  numbers_.clear();
}

void RamdiskProcessor::SeekToNextHeader() {
  const uint64_t zeros = input_.SkipZeros();
  if (input_.HasError()) throw input_.TakeError();
  if (zeros % 4 != 0) throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

bool RamdiskProcessor::IsCopied(const std::string& name) const {
  return !IsScheduled(name) && (!MatchAny(name, removed_) || MatchAny(name, kept_));
}

}  // namespace LinuxEx
