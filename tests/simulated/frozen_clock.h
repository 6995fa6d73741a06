#pragma once

namespace Simulated {

// While it lives, the system's clock stands still, so that what a volume holds doesn't depend on
// when it was written.
class FrozenClock {
 public:
  FrozenClock();
  ~FrozenClock();
};

}  // namespace Simulated
