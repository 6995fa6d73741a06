#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "core/ramdisk/node.h"

namespace LinuxEx {

// Writes an archive. Members are first scheduled, under their normalised names and with the present
// time; the last one scheduled under a name counts. All failures are thrown.
class RamdiskAppender {
 public:
  // The output stays the caller's and may be null when nothing is ever scheduled. With `executable`
  // the files get execute permission.
  static std::unique_ptr<RamdiskAppender> Create(o_file* output, bool executable);
  virtual ~RamdiskAppender() = default;

  void AddStream(const char* name, i_file* source);  // copies the source's data at once
  void AddFile(const char* name, si_file* source);   // reads the source in `Commit`
  void AddBuffer(const char* name, const void* data, uint32_t size);
  void AddDir(const char* name);
  void AddLnk(const char* target, const char* name);  // a symbolic link
  void AddDevice(const char* name, uint32_t major, uint32_t minor, bool block);

  // Writes the scheduled members in the order of their names, and forgets them.
  virtual void Commit(bool add_intermediate_directories, bool write_trailer);

 protected:
  RamdiskAppender(o_file* output, bool executable) : output_(output), executable_(executable) {}

  bool IsScheduled(const std::string& name) const { return entries_.contains(name); }
  // Tells that the output has this directory, or a link to one: it needn't be added for what lies
  // below.
  void AddPresentDirectory(const std::string& name) { present_directories_.insert(name); }
  // Writes the zeros behind the data of a member of this size.
  void WriteFill(uint32_t size);

  o_file* const output_;

 private:
  struct NodeEntry {
    Node node;
    std::string link_target = {};
    si_file* source = nullptr;
  };

  void ScheduleAdd(NodeEntry entry);
  void AddIntermediateDirs();
  void PutNode(const NodeEntry& entry);

  const bool executable_;
  std::map<std::string, NodeEntry> entries_;
  std::set<std::string> present_directories_;
  std::vector<std::unique_ptr<si_file>> copies_;  // sources of entries
};

}  // namespace LinuxEx
