#pragma once

#include <string>

#include "core/common/text.h"
#include "core/file/directory.h"

// What those who change volumes in tests need again and again.
namespace Simulated {

inline std::u16string ToUtf16(const std::string& text) {
  std::u16string result;
  Common::Utf8ToUtf16(result, text.c_str());
  return result;
}

// For paths in messages.
inline std::string Quote(const std::string& path) {
  return '"' + path + '"';
}

// Brings all changes to the disk, and returns the error's code.
inline uint32_t Flush(rio_dir& root) {
  ioctl_request request{RequestCode("DMNT")};
  root.IOCTL(&request);
  return root.TakeError().Code();
}

}  // namespace Simulated
