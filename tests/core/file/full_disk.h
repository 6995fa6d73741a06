#pragma once

#include <algorithm>

#include "core/file/file.h"

// Takes so many bytes and then no more.
class FullDisk : public o_file {
 public:
  explicit FullDisk(uint32_t room) : room_(room) {}
  using o_file::Write;
  void Write(const void*, uint32_t count, uint32_t* written) override {
    *written = std::min(count, room_);
    room_ -= *written;
    taken += *written;
  }
  uint32_t taken = 0;

 private:
  uint32_t room_;
};
