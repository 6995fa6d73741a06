#pragma once

#include <new>

namespace Common::inline Vantrel {

// While it lives, exhausted memory calls the handler, which raises an error that callers understand
// instead of the standard exception. Guards nest: each puts back the handler that it found.
class AllocationGuard {
 public:
  explicit AllocationGuard(std::new_handler handler) : previous_(std::set_new_handler(handler)) {}
  AllocationGuard(const AllocationGuard&) = delete;
  AllocationGuard& operator=(const AllocationGuard&) = delete;
  ~AllocationGuard() { std::set_new_handler(previous_); }

 private:
  const std::new_handler previous_;
};

}  // namespace Common::inline Vantrel
