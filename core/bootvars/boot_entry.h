#pragma once

#include <boost/shared_ptr.hpp>
#include <list>
#include <string>

#include "core/bootvars/bytes.h"
#include "core/bootvars/load_options.h"
#include "core/bootvars/variable.h"

namespace Uefi {

class BootEntry;
using BootEntries = std::list<boost::shared_ptr<BootEntry>>;

// One of the firmware's boot entries, named by its number: the variable "Boot0007". It is read when
// it is first needed. Setters change the object alone, `Commit` writes it to the firmware.
//
// An entry that doesn't exist answers 0x12F0008 when it is read, but it can be filled and
// committed.
class BootEntry {
 public:
  explicit BootEntry(uint16_t number) : number_(number) {}

  uint16_t GetNumber() const { return number_; }
  bool IsExist();

  // These are free bytes behind the load options, which the firmware hands to the image.
  Common::Error GetAdditionalInfo(Bytes& info);
  Common::Error SetAdditionalInfo(const Bytes& info);

  // Gives the entry's own object: what is changed in it will be committed. This begins to fill an
  // entry that doesn't exist.
  Common::Error GetLoadOptions(boost::shared_ptr<LoadOptions>& options);
  Common::Error SetLoadOptions(const LoadOptions& options);

  // Copies load options and additional info to the other entry, which isn't committed.
  Common::Error CloneData(BootEntry& target);

  // Writes the entry. One without a description, or with a path that can't be started, is refused.
  Common::Error Commit();
  // Deletes the variable. "BootOrder" may still name it: see RemoveBootEntry.
  Common::Error Remove();
  // Writes the variable as it stands in the firmware, unless it can't be understood.
  Common::Error Rewrite();

  Common::Error GetRawData(Bytes& value);
  // Describes the entry for people, as the firmware has it.
  Common::Error Dump(std::u16string& text) const;

  // Answers "Boot000a" for "Boot000A" when the firmware has both.
  BootEntries GetCaseVariants();

 private:
  Common::Error OpenVariable();
  Common::Error Obtain();
  Common::Error ObtainIfExists();

  const uint16_t number_;
  boost::shared_ptr<Variable> variable_;  // null as long as none has been found
  bool obtained_ = false;                 // what follows is the entry: read, or given by a setter
  boost::shared_ptr<LoadOptions> load_options_;
  Bytes additional_info_;
};

inline bool operator==(const BootEntry& one, const BootEntry& other) {
  return one.GetNumber() == other.GetNumber();
}

boost::shared_ptr<BootEntry> CreateBootEntry(uint16_t number);

// Makes an entry with the lowest number that none of these has.
Common::Error CreateUnlistedEntry(const BootEntries& entries, boost::shared_ptr<BootEntry>& entry);

// Gives the numbers as text: "(3 1 10 )".
std::u16string ListNumbers(const BootEntries& entries);

}  // namespace Uefi
