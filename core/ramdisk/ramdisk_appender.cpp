/*
 * Collects members in a map under their normalised names and writes them out together. The Add
 * methods each build an entry and pass it to ScheduleAdd; Commit then adds missing parents if
 * asked, and has PutNode write header, data and fill of each entry. Sources given to AddFile must
 * live until then, while streams and buffers are copied at once into memory files that copies_
 * owns.
 */
#include "core/ramdisk/ramdisk_appender.h"

#include <cstring>

#include "core/common/clock.h"
#include "core/common/file_errors.h"
#include "core/file/memory_file.h"
#include "core/file/stream_copy.h"
#include "core/ramdisk/node_format.h"

namespace LinuxEx {
namespace {

constexpr Common::SourceFile kHere{"core/ramdisk/ramdisk_appender"};

constexpr uint32_t kCopySize = 64 * 1024;

Node Directory(const std::string& name) {
  return {.mode = 0755, .link_count = 2, .name = name, .type = NodeType::Directory};
}

}  // namespace

std::unique_ptr<RamdiskAppender> RamdiskAppender::Create(o_file* output, bool executable) {
  return std::unique_ptr<RamdiskAppender>(new RamdiskAppender(output, executable));
}

// ---- Scheduling

void RamdiskAppender::ScheduleAdd(NodeEntry entry) {
  Node& node = entry.node;
  NormalizePath(node.name);
  // Names such as "/" or "." come out empty and can't be a member.
  if (node.name.empty()) throw Common::Error(kHere.At(), Common::kCreateFailed);
  node.mtime = uint32_t(GetCurrentTimeMs() / 1000);
  // The key needs its own copy, because moving the entry moves the name within it too.
  const std::string name = node.name;
  entries_.insert_or_assign(name, std::move(entry));
}

void RamdiskAppender::AddStream(const char* name, i_file* source) {
  std::unique_ptr<Common::MemoryFile> copy(Common::CreateMemoryFile());
  const Common::Error error = CopyFile(source, copy.get(), kCopySize);
  if (error.Code() != 0) throw error;
  copy->Rewind();
  // Entries hold plain pointers to these copies. They stay valid when the vector grows, as only
  // the owning pointers move.
  copies_.push_back(std::move(copy));
  AddFile(name, copies_.back().get());
}

void RamdiskAppender::AddFile(const char* name, si_file* source) {
  const uint64_t size = source->GetSize();
  if (source->HasError()) throw source->TakeError();
  // The header has eight hexadecimal digits for the size, so 4 GiB is already too much.
  if (size > UINT32_MAX) throw Common::Error(kHere.At(), Common::kNotEnoughMemory);
  const uint32_t mode = executable_ ? 0755 : 0644;
  ScheduleAdd({.node = {.mode = mode, .size = uint32_t(size), .name = name, .type = NodeType::File},
               .source = source});
}

void RamdiskAppender::AddBuffer(const char* name, const void* data, uint32_t size) {
  buf_ifile<char> source(static_cast<const char*>(data), size);
  AddStream(name, &source);
}

void RamdiskAppender::AddDir(const char* name) {
  ScheduleAdd({.node = Directory(name)});
}

void RamdiskAppender::AddLnk(const char* target, const char* name) {
  // The target is the data of the link and is stored without a zero byte: "/bin/sh" has size 7 and
  // gets 1 byte of fill.
  const uint32_t size = uint32_t(strlen(target));
  if (size == 0) throw Common::Error(kHere.At(), Common::kCreateFailed);
  ScheduleAdd({.node = {.mode = 0777, .size = size, .name = name, .type = NodeType::SymLink},
               .link_target = target});
}

void RamdiskAppender::AddDevice(const char* name, uint32_t major, uint32_t minor, bool block) {
  ScheduleAdd({.node = {.mode = 0644,
                        .rdev_major = major,
                        .rdev_minor = minor,
                        .name = name,
                        .type = block ? NodeType::BlockDevice : NodeType::CharDevice}});
}

// ---- Writing

void RamdiskAppender::Commit(bool add_intermediate_directories, bool write_trailer) {
  if (add_intermediate_directories) AddIntermediateDirs();
  // In the map's order "etc" comes before "etc/passwd", so a directory precedes what lies in it,
  // as a kernel needs when it unpacks.
  for (const auto& [name, entry] : entries_) PutNode(entry);
  if (output_) {
    if (write_trailer) output_ << Node{.name = std::string(kTrailerName), .type = NodeType::File};
    output_->Flush();
  }
  entries_.clear();
  copies_.clear();
}

void RamdiskAppender::AddIntermediateDirs() {
  std::map<std::string, NodeEntry> directories;
  for (const auto& [name, entry] : entries_) {
    // Each slash ends one parent: "a/b/c" asks for "a" and "a/b".
    for (size_t end = name.find('/'); end != name.npos; end = name.find('/', end + 1)) {
      if (present_directories_.contains(name.substr(0, end))) continue;
      NodeEntry directory{.node = Directory(name.substr(0, end))};
      directory.node.mtime = entry.node.mtime;
      directories.try_emplace(directory.node.name, directory);
    }
  }
  // Only names that entries_ lacks move over; the rest stay behind in `directories`. A scheduled
  // directory "a" thus keeps its own entry, while a file "a" beside "a/b" is an error.
  entries_.merge(directories);
  for (const auto& [name, directory] : directories) {  // those that were scheduled before
    if (entries_.at(name).node.type != NodeType::Directory)
      throw Common::Error(kHere.At(), Common::kAlreadyExists);
  }
}

void RamdiskAppender::PutNode(const NodeEntry& entry) {
  output_ << entry.node;
  if (entry.source) {
    uint64_t copied;
    const Common::Error error = SimpleCopyFile(entry.source, output_, &copied, kCopySize);
    if (error.Code() != 0) throw error;
    // The header has already promised the size found when the member was scheduled. A source that
    // has changed its length since would shift all that follows.
    if (copied != entry.node.size) throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  output_->Write(entry.link_target.data(), uint32_t(entry.link_target.size()));
  WriteFill(entry.node.size);
}

void RamdiskAppender::WriteFill(uint32_t size) {
  // The fill is at most 3 bytes, which the literal covers: size 5 needs 3, size 8 none.
  output_->Write("\0\0\0", FillSize(size));
  if (output_->HasError()) throw output_->TakeError();
}

}  // namespace LinuxEx
