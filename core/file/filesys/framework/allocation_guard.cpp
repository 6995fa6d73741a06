/*
 * Turns exhausted memory into an error made beforehand, and lets a guarded change use up a reserve
 * first. Prepare fills the reserve before GiveBack becomes the handler.
 */
#include "core/file/filesys/framework/allocation_guard.h"

#include <exception>
#include <memory>

#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{0xC3D86776D60D9456, "core/file/filesys/mount_handler"};

// Made while there is memory.
const Common::Error not_enough_memory(kHere.Stored(17, "NewHandlerImpl"), Common::kNotEnoughMemory);

// Kept from one change to the next, so that setting it aside costs no time.
constexpr size_t kReservedBytes = 64 << 10;
std::unique_ptr<char[]> reserved;

}  // namespace

void AllocationGuard::NewHandlerImpl() {
  throw not_enough_memory;
}

void ReservedMemoryGuard::SetAside() {
  // Inside a change the reserve may be spent already, and it isn't filled again there.
  if (!reserved && !IsInUse()) reserved.reset(new char[kReservedBytes]);
}

std::new_handler ReservedMemoryGuard::Prepare() {
  SetAside();
  return GiveBack;
}

void ReservedMemoryGuard::GiveBack() {
  if (!reserved) throw not_enough_memory;
  // Returning makes operator new try again, now with these bytes free. The next failure finds no
  // reserve and throws.
  reserved.reset();
}

Common::Error CaughtVolumeError() {
  try {
    // Rethrows the exception being handled; outside a catch block this would end the program.
    throw;
  } catch (const Common::Error& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return not_enough_memory;
  } catch (const std::exception&) {
    return Common::Error(kHere.At(), Common::kFileCorrupted);
  }
}
