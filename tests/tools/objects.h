#pragma once

#include <memory>
#include <string>

#include "tests/simulated/volume_access.h"

// The streams and directories of the volumes, for programs that throw their errors.

using Simulated::ToUtf16;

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

// A closing volume can't tell of what it fails to write.
inline void Flush(rio_dir& root) {
  ioctl_request request{RequestCode("DMNT")};
  Send(root, request);
}
