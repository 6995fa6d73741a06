#pragma once

#include <boost/shared_ptr.hpp>

#include "core/bootvars/boot_entry.h"

namespace Uefi {

// Tells which entry the firmware starts next time.
class BootNext {
 public:
  virtual ~BootNext() = default;
  virtual Common::Error Remove() = 0;
  virtual Common::Error Write(const boost::shared_ptr<BootEntry>& entry) = 0;
  virtual Common::Error Read(boost::shared_ptr<BootEntry>& entry) = 0;  // 0x12F0008 without one
};

// The firmware's own choice is the variable "BootNext", which it forgets by itself: `Remove` does
// nothing. Some firmware ignores it, so there is also a temporary entry: it bears a mark in its
// additional info and stands first in the boot order, until `Remove` deletes it. There is one at a
// time; writing another deletes the earlier one.
boost::shared_ptr<BootNext> CreateBootNext(bool firmware);

// Tells which entry the firmware started this time: the variable "BootCurrent".
class BootCurrent {
 public:
  Common::Error Read(boost::shared_ptr<BootEntry>& entry);

 private:
  Variable variable_{u"BootCurrent"};
};

}  // namespace Uefi
