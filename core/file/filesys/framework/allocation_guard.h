#pragma once

#include "core/common/allocation_guard.h"
#include "core/common/error.h"

// While it lives, exhausted memory raises "Not enough memory to complete the operation.". Every
// public operation on a mounted volume starts with one, so drivers needn't test their allocations.
class AllocationGuard : Common::AllocationGuard {
 public:
  AllocationGuard() : Common::AllocationGuard(NewHandlerImpl) {}

  // Raises the error. It needs no memory, since there is none.
  [[noreturn]] static void NewHandlerImpl();
};

// For a catch-all: the exception being handled, as an error. A standard exception means that a
// damaged volume got past a driver's checks, a count too large for a container for instance, and
// becomes "The file is corrupted.".
Common::Error CaughtVolumeError();
