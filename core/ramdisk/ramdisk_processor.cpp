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
  if (node.name == kTrailerName) return SeekToNextHeader();

  NormalizePath(node.name);
  const bool copied = output_ && IsCopied(node.name);
  std::vector<o_file*> targets;
  if (copied) {
    output_ << node;
    targets.push_back(output_);
  }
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
  if (copied) WriteFill(node.size);

  char fill[3];
  input_.Read(fill, FillSize(node.size));
  if (input_.HasError()) throw input_.TakeError();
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
