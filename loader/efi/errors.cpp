#include "loader/efi/errors.h"

#include "core/common/error_record.h"

namespace EfiLoader {

Common::Error CaughtError() {
  try {
    throw;
  } catch (const Common::Error& error) {
    return error;
  } catch (...) {
    return Common::Error(Common::GetOutOfMemoryErrorRecord());
  }
}

}  // namespace EfiLoader
