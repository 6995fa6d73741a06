#pragma once

#include "core/common/file_errors.h"

namespace hfsplus {

// For what a sound volume always fulfils.
inline void Require(bool holds, const Common::ErrorLocation& at) {
  if (!holds) throw Common::Error(at, Common::kFileCorrupted);
}

}  // namespace hfsplus
