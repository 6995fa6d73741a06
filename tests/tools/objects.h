#pragma once

#include <memory>
#include <string>

#include "core/common/text.h"
#include "core/file/directory.h"

// The streams and directories of the volumes, for programs that throw their errors.

inline std::u16string ToUtf16(const std::string& text) {
  std::u16string result;
  Common::Utf8ToUtf16(result, text.c_str());
  return result;
}

inline void Check(file_object& object) {
  if (object.HasError()) throw object.TakeError();
}

template <class Object>
std::unique_ptr<Object> Opened(Object* object, file_object& parent) {
  if (!object) throw parent.TakeError();
  return std::unique_ptr<Object>(object);
}

inline void Send(file_object& object, ioctl_request& request) {
  object.IOCTL(&request);
  Check(object);
}
