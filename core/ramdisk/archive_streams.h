#pragma once

#include <optional>
#include <vector>

#include "core/file/file.h"

// These streams stand over other streams, for reading an archive strictly in order. The other
// streams stay their owners'; their errors move here.
namespace LinuxEx {

// Reads another stream, and can look for its next byte that isn't zero and still deliver it.
class SkipableIFile : public i_file {
 public:
  explicit SkipableIFile(i_file* input) : input_(input) {}
  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override;
  uint64_t SkipZeros();  // answers how many there were

 private:
  i_file* input_;
  std::optional<char> pushed_back_;
};

// Reads another stream, and ends after so many bytes.
class SizeLimitedIFile : public i_file {
 public:
  SizeLimitedIFile(i_file* input, uint64_t limit) : input_(input), left_(limit) {}
  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override;

 private:
  i_file* input_;
  uint64_t left_;
};

// Writes everything to each target in turn, or to nowhere when there is none.
class MultiWriter : public o_file {
 public:
  explicit MultiWriter(std::vector<o_file*> targets) : targets_(std::move(targets)) {}
  using o_file::Write;
  void Write(const void* from, uint32_t count, uint32_t* written) override;

 private:
  std::vector<o_file*> targets_;
};

}  // namespace LinuxEx
