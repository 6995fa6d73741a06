#pragma once

#include <boost/shared_ptr.hpp>
#include <string>

#include "core/bootvars/boot_entry.h"

namespace Uefi {

// The entries that the firmware tries, in their order: the variable "BootOrder". It is read once,
// when the object is made, and written by each `Insert` and `Remove`. A firmware without the
// variable has an empty order; one that fails to tell it makes every operation fail, and nothing is
// written.
class BootOrder {
 public:
  using Position = BootEntries::iterator;

  BootOrder();
  Common::Error Obtain() const { return error_; }  // how the reading went; 0x12F0008 when missing

  Position Begin() { return entries_.begin(); }
  Position End() { return entries_.end(); }

  // Puts the entry there and takes it away from everywhere else. Then all entries are written again
  // in their new order, for firmware that goes by the order of its variables.
  Common::Error Insert(Position before, const boost::shared_ptr<BootEntry>& entry);
  Common::Error Remove(const BootEntry& entry);
  void Erase(Position position) { entries_.erase(position); }  // from this object only

  // Takes a number that the order doesn't name, though such an entry may exist. To make an entry,
  // use BootEntriesEnumerator::CreateNew.
  Common::Error CreateNew(boost::shared_ptr<BootEntry>& entry) const;

  Common::Error ToString(std::u16string& text) const;  // appends "(3 1 10 )"

 private:
  Common::Error Save();

  Variable variable_{u"BootOrder"};
  Common::Error error_;
  BootEntries entries_;
};

// The object is handed out even if it couldn't be read.
Common::Error CreateBootOrder(boost::shared_ptr<BootOrder>& order);

// Without a readable order, the firmware's boot entries are none of our business.
bool IsBootOrderAvailable();

// Writes every entry's variable again as it is, those of the order first. All are tried; the first
// failure is returned.
Common::Error RewriteBootEntries();

// Deletes the entry and takes it out of the order.
Common::Error RemoveBootEntry(BootEntry& entry);

// Finds out once whether Secure Boot is on. It answers no also where the firmware can't tell, so
// this isn't for decisions about security.
bool IsSecureBootEnabled();

}  // namespace Uefi
