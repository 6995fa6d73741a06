#include "core/file/filesys/hfsplus/dates.h"

#include "core/common/clock.h"

namespace hfsplus {

uint32_t CurrentHFSTime() {
  return ToHFSTime(GetCurrentTimeMs());
}

}  // namespace hfsplus
