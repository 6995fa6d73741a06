#pragma once

#include <map>
#include <tuple>
#include <vector>

#include "platform/uefi/uefi.h"

namespace Simulated {

// Watches one function of a firmware table for as long as it lives, and makes chosen calls fail:
//
//   Simulated::Calls<&efi::BootServices::AllocatePages> allocations(firmware.boot);
//   allocations.Fail(2, efi::kOutOfResources);                  // the second one from here on
//   …
//   EXPECT_EQ(allocations.made.size(), 3u);
//   EXPECT_EQ(std::get<2>(allocations.made[0]), 4u);            // the pages that the first asked
//   for
//
// All other calls go on to the function that the table held. A function is watched by one object at
// a time.
template <auto Slot>
class Calls;

template <typename Table, typename... Arguments, efi::Status (*Table::*Slot)(Arguments...)>
class Calls<Slot> {
 public:
  explicit Calls(Table& table) : table_(table), function_(table.*Slot) {
    watching_ = this;
    table.*Slot = Call;
  }
  ~Calls() {
    table_.*Slot = function_;
    watching_ = nullptr;
  }
  Calls(const Calls&) = delete;

  void Fail(size_t nth, efi::Status status) { failures_[made.size() + nth] = status; }

  std::vector<std::tuple<Arguments...>> made;

 private:
  static efi::Status Call(Arguments... arguments) {
    Calls& self = *watching_;
    self.made.emplace_back(arguments...);
    const auto failure = self.failures_.find(self.made.size());
    return failure == self.failures_.end() ? self.function_(arguments...) : failure->second;
  }

  inline static Calls* watching_ = nullptr;
  Table& table_;
  efi::Status (*function_)(Arguments...);
  std::map<size_t, efi::Status> failures_;
};

}  // namespace Simulated
