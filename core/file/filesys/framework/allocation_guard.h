#pragma once

#include <new>

#include "core/common/error.h"

// While it lives, exhausted memory raises 0x40006 "Not enough memory to complete the operation."
// instead of the standard exception. Every public operation on a mounted volume starts with one, so
// drivers needn't test their allocations. Guards nest.
class AllocationGuard {
 public:
  AllocationGuard() : previous_(std::set_new_handler(NewHandlerImpl)) {}
  AllocationGuard(const AllocationGuard&) = delete;
  AllocationGuard& operator=(const AllocationGuard&) = delete;
  ~AllocationGuard() { std::set_new_handler(previous_); }

  // Raises the error. It needs no memory, since there is none.
  [[noreturn]] static void NewHandlerImpl();

 private:
  std::new_handler previous_;
};

// For a catch-all: the exception being handled, as an error. A standard exception means that a
// damaged volume got past a driver's checks, a count too large for a container for instance, and
// becomes "The file is corrupted.".
Common::Error CaughtVolumeError();
