#include "core/bootvars/entry_search.h"

#include "tests/core/bootvars/boot_machine.h"

namespace {

using Uefi::BootEntry;

class EntrySearch : public BootMachine {};

TEST_F(EntrySearch, FindsEntriesByWhatTheyStart) {
  boost::shared_ptr<Uefi::LoadOptions> entry_4;
  boost::shared_ptr<Uefi::LoadOptions> entry_0;
  BootEntry(4).GetLoadOptions(entry_4);
  BootEntry(0).GetLoadOptions(entry_0);
  Uefi::LoadOptions same_disk = *entry_4;
  same_disk.SetPath(u"\\LOADER.EFI");
  same_disk.SetPartitionNumber(9);  // the GUID counts alone
  Uefi::LoadOptions other_disk = same_disk;
  other_disk.SetPartitionGUID({1, 2, 3, {}});
  Uefi::LoadOptions other_file = same_disk;
  other_file.SetPath(u"\\loader.ef");
  Uefi::LoadOptions any_disk;
  any_disk.SetPath(u"\\loader.efi");
  Uefi::LoadOptions mbr = any_disk;
  mbr.SetNtSignature(5);
  mbr.SetPartitionNumber(1);
  Uefi::LoadOptions mbr_other_number = mbr;
  mbr_other_number.SetPartitionNumber(2);
  const struct {
    const Uefi::LoadOptions& candidate;
    const Uefi::LoadOptions& wanted;
    bool matches;
    bool strictly;
  } cases[] = {
      {*entry_4, same_disk, true, true},
      {*entry_4, other_disk, false, false},
      {*entry_4, other_file, false, false},
      {*entry_4, any_disk, true, false},
      {*entry_4, {}, false, false},
      {*entry_4, mbr, false, false},
      {mbr, mbr, true, true},
      {mbr, mbr_other_number, false, false},
      {*entry_0, any_disk, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Uefi::MatchLoadOptions(c.candidate, c.wanted), c.matches) << &c - cases;
    EXPECT_EQ(Uefi::MatchLoadOptionsStrict(c.candidate, c.wanted), c.strictly) << &c - cases;
  }

  boost::shared_ptr<BootEntry> found;
  EXPECT_EQ(Uefi::FindBootEntryByLoadOptions(other_disk, found).Code(), 0x12F0008u);
  EXPECT_EQ(Uefi::FindBootEntryByLoadOptions(same_disk, found).Code(), 0u);
  EXPECT_EQ(found->GetNumber(), 4u);
  Uefi::BootEntries all;
  EXPECT_EQ(Uefi::FindBootEntriesByLoadOptionsTemplate(any_disk, all).Code(), 0u);
  EXPECT_EQ(Uefi::ListNumbers(all), u"(4 )");
}

}  // namespace
