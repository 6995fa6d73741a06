// Sends the machine into \loader.efi when it starts next, and only then: what another system does
// before it restarts into the loader.
#include "core/bootvars/boot_entries_enumerator.h"
#include "core/bootvars/boot_next.h"
#include "platform/system.h"

int main() {
  Uefi::LoadOptions options;
  options.SetDescription(u"Only once");
  options.SetPartitionNumber(1);
  options.SetPartitionGUID(
      {0x11223344, 0x5566, 0x7788, {0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF, 0x00}});
  options.SetPath(u"\\loader.efi");

  boost::shared_ptr<Uefi::BootEntry> entry;
  Common::Error error = Uefi::BootEntriesEnumerator().CreateNew(entry);
  if (error.Code() == 0) error = entry->SetLoadOptions(options);
  if (error.Code() == 0) error = entry->Commit();
  if (error.Code() == 0) error = Uefi::CreateBootNext(false)->Write(entry);
  Platform::Print(u"The temporary entry was written with error %X\n", error.Code());
}
