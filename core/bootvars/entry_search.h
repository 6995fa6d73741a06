#pragma once

#include "core/bootvars/boot_entry.h"

// These find boot entries by what they hold. Entries that can't be read are passed over. Without a
// match the answer is 0x12F0008 and `entry` stays as it was.
namespace Uefi {

// Finds the first one of the boot order whose additional info contains these bytes.
Common::Error FindBootEntryByAdditionalInfo(const Bytes& bytes,
                                            boost::shared_ptr<BootEntry>& entry);

// These search all entries, listed in the order or not. The first asks for a path and a partition;
// the second takes what the template has, appends all matches and also succeeds without any.
Common::Error FindBootEntryByLoadOptions(const LoadOptions& wanted,
                                         boost::shared_ptr<BootEntry>& entry);
Common::Error FindBootEntriesByLoadOptionsTemplate(const LoadOptions& wanted, BootEntries& entries);

// Paths are compared without regard to letter case, partitions by the disk's signature and their
// number or by their GUID. A template without a path matches every path, one without a partition
// every partition, one without both matches nothing.
bool MatchLoadOptions(const LoadOptions& candidate, const LoadOptions& wanted);
// Does the same for a template that must have both a path and a partition.
bool MatchLoadOptionsStrict(const LoadOptions& candidate, const LoadOptions& wanted);

}  // namespace Uefi
