#pragma once

#include <set>

#include "core/ramdisk/archive_streams.h"
#include "core/ramdisk/ramdisk_appender.h"

namespace LinuxEx {

// Sees every member of an archive as it is stored, the trailer included. A failure that it returns
// ends the reading.
class InputFilter {
 public:
  virtual ~InputFilter() = default;
  virtual Common::Error operator()(const Node& node) = 0;
};

// Reads archives, one behind the other, up to the end of the input, and checks their form. With an
// output it copies their members there, apart from removed ones and those that a scheduled member
// of the same name replaces; the scheduled ones follow. All failures are thrown.
//
// A "*" in a pattern stands for any characters, "/" included.
class RamdiskProcessor : public RamdiskAppender {
 public:
  // The streams stay the caller's. Either may be null.
  static std::unique_ptr<RamdiskProcessor> Create(i_file* input, o_file* output, bool executable);

  void SetFilter(std::unique_ptr<InputFilter> filter) { filter_ = std::move(filter); }

  // These hold for the next `Commit` only.
  void Remove(const char* pattern);
  void Keep(const char* pattern);  // what it matches stays even if it's removed
  void Extract(const char* path, ro_file* target);

  void Commit(bool add_intermediate_directories, bool write_trailer) override;

 private:
  RamdiskProcessor(i_file* input, o_file* output, bool executable)
      : RamdiskAppender(output, executable), input_(input), has_input_(input) {}

  void ProcessNode(Node node);
  uint32_t GetNumberInCopy(const Node& node);
  std::vector<Node> FindCopies(Node node);
  void EndArchive();
  void SeekToNextHeader();
  bool IsCopied(const std::string& name) const;

  SkipableIFile input_;
  const bool has_input_;
  std::unique_ptr<InputFilter> filter_;
  std::set<std::string> removed_;
  std::set<std::string> kept_;
  std::map<std::string, ro_file*> extracted_;
  std::map<std::pair<std::string, uint32_t>, uint32_t> numbers_;  // by device and inode number
  std::set<uint32_t> taken_numbers_;                              // also by earlier archives
  uint32_t next_number_ = 1;
  std::map<uint32_t, std::vector<Node>> waiting_names_;  // by number, of files with several
};

}  // namespace LinuxEx
