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

// The same for a change that nothing should stop any more: the first time that memory is exhausted,
// the change gets what was set aside for it. Raises the error before the change when there isn't so
// much. Inside another one it does nothing.
class ReservedMemoryGuard : Common::AllocationGuard {
 public:
  ReservedMemoryGuard() : Common::AllocationGuard(Prepare()) {}

  // Sets the memory aside ahead of the change, before anything is taken for it.
  static void SetAside();
  // Whether such a change is under way.
  static bool IsInUse() { return std::get_new_handler() == GiveBack; }

 private:
  static std::new_handler Prepare();
  static void GiveBack();
};

// For a catch-all: the exception being handled, as an error. A standard exception means that a
// damaged volume got past a driver's checks, a count too large for a container for instance, and
// becomes "The file is corrupted.".
Common::Error CaughtVolumeError();
