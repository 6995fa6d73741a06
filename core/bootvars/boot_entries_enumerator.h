#pragma once

#include <boost/shared_ptr.hpp>
#include <string>

#include "core/bootvars/boot_entry.h"

namespace Uefi {

// Lists every boot entry that exists, whether or not the boot order names it, in the firmware's
// order. An entry may occur twice, when another variable has a similar name.
class BootEntriesEnumerator {
 public:
  using Position = BootEntries::iterator;

  // Asks the firmware anew.
  Common::Error Obtain();

  Position Begin() { return entries_.begin(); }
  Position End() { return entries_.end(); }

  // The next two obtain the entries first. A new entry has the lowest number that no other has, and
  // exists once it is committed.
  Common::Error CreateNew(boost::shared_ptr<BootEntry>& entry);
  Common::Error ToString(std::u16string& text);  // appends them as BootOrder does

 private:
  BootEntries entries_;
};

// The object is handed out even if it couldn't obtain the entries.
Common::Error CreateBootEntriesEnumerator(boost::shared_ptr<BootEntriesEnumerator>& enumerator);

}  // namespace Uefi
