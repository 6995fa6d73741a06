// Directories made by hand, for what the tools don't write.
#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

#include "core/file/filesys/fat/names.h"
#include "core/file/filesys/fat/times.h"
#include "core/file/identifier.h"
#include "tests/core/file/filesys/fat/fat_volume.h"
#include "tests/simulated/firmware.h"

namespace {

using fat::LongNameEntry;
using fat::ShortEntry;

// Lays the name out as on the disk: eight characters, then three, without a dot and with blanks
// behind. The literals thus count the inner blanks themselves, as in "README  TXT". What goes
// beyond 11 characters is cut off.
ShortEntry Short(std::string_view name, uint8_t attributes = 0x20, uint8_t lower_case = 0) {
  ShortEntry entry{};
  entry.name.fill(' ');
  name.copy(entry.name.data(), entry.name.size());
  entry.attributes = attributes;
  entry.shown_in_lower_case = lower_case;
  return entry;
}

class FatDirectories : public testing::Test {
 protected:
  FatVolume volume{"1440K", "-F 12"};
  // The byte where the next entry goes, at first the start of the root directory, which on FAT12
  // lies right before the data. It's computed from the volume, so it must be declared after it.
  size_t end = (volume.Layout().first_data_sector - volume.Layout().root_sectors) * 512;

  void Add(ShortEntry entry, uint32_t size = 0) {
    entry.size = size;
    volume.At<ShortEntry>(end) = entry;
    end += sizeof(entry);
  }
  // One part of a long name, of 13 characters at most.
  void AddPart(uint8_t part, std::string text, std::string_view short_name) {
    LongNameEntry entry{};
    // A shorter part is filled up with zeros, which end the name, and 5 + 6 + 2 characters fill
    // the three fields. Each char is widened by itself, so the text must be ASCII.
    text.resize(13);
    std::copy_n(text.data(), 5, entry.units1);
    std::copy_n(text.data() + 5, 6, entry.units2);
    std::copy_n(text.data() + 11, 2, entry.units3);
    // Bit 0x40 marks the name's last part, which comes first on the disk: 0x42 and then 0x01 make
    // a name of two parts.
    entry.part = part;
    entry.attributes = 0x0F;
    // Ties the part to a short name. Where a test passes another name than that of the entry
    // behind it, the long name doesn't count.
    entry.checksum = fat::Checksum(Short(short_name).name);
    volume.At<LongNameEntry>(end) = entry;
    end += sizeof(entry);
  }
  std::string ListRoot() { return List(*volume.Mount()); }
};

// Bit 0x08 of the case byte lowers the name and 0x10 the extension. Blanks are dropped only at the
// end of each half, so "A B     C D" gives "A B.C D". The zeros end the directory before BEHIND.
TEST_F(FatDirectories, ShowShortNames) {
  Add(Short("README  TXT"));
  Add(Short("README  TXT", 0x20, 0x08));
  Add(Short("README  TXT", 0x20, 0x18));
  Add(Short("NOTHING"));
  // The literal is split because the E would otherwise count as one more digit of the hex escape.
  Add(
      Short("\xE5"
            "ELETED    "));
  Add(Short("LABEL", 0x08));
  Add(Short(".", 0x10));
  Add(Short("A B     C D"));
  Add(Short(std::string(11, '\0')));
  Add(Short("BEHIND"));
  EXPECT_EQ(ListRoot(), "README.TXT readme.TXT readme.txt NOTHING A B.C D ");
}

// A long name counts only if its checksum fits, its parts count down without a gap and the first
// one has bit 0x40. ANOTHER, GAP and OPEN each break one of these rules, and show their short
// names.
TEST_F(FatDirectories, ShowSoundLongNames) {
  AddPart(0x42, " long name", "SOUND      ");
  AddPart(0x01, "A sound, very", "SOUND      ");
  Add(Short("SOUND"));
  AddPart(0x41, "another's", "CHECKSUM   ");
  Add(Short("ANOTHER"));
  AddPart(0x43, "c", "GAP        ");
  AddPart(0x01, "a", "GAP        ");
  Add(Short("GAP"));
  AddPart(0x02, "b", "OPEN       ");
  AddPart(0x01, "a", "OPEN       ");
  Add(Short("OPEN"));
  // 21 parts make 20 * 13 + 1 = 261 characters, more than the 255 that a long name may have, while
  // 20 parts make 19 * 13 + 1 = 248.
  for (const uint8_t parts : {21, 20}) {
    const std::string name = parts == 21 ? "TOOLONG    " : "LONGEST    ";
    AddPart(0x40 | parts, "!", name);
    for (uint8_t part = parts - 1; part > 0; --part) AddPart(part, "thirteen char", name);
    Add(Short(name));
  }
  std::string longest;
  for (int part = 1; part < 20; ++part) longest += "thirteen char";
  EXPECT_EQ(ListRoot(), "A sound, very long name ANOTHER GAP OPEN TOOLONG " + longest + "! ");

  const std::unique_ptr<rio_dir> root = volume.Mount();
  std::unique_ptr<i_dir::iterator> entry(root->GetIterator(u"a SOUND, very long NAME"));
  EXPECT_EQ(std::u16string(entry->ShortName()), u"SOUND");
  entry->Next();
  EXPECT_EQ(entry->ShortName(), nullptr);
}

// The entry A has the long name b.txt, and the entry behind it the short name B.TXT. Looking for
// b.txt must give the second, of size 2, though the first fits too.
TEST_F(FatDirectories, FindShortNamesFirst) {
  AddPart(0x41, "b.txt", "A          ");
  Add(Short("A"), 1);
  Add(Short("B       TXT"), 2);
  AddPart(0x41, "two.dots.txt", "TWODOT~1TXT");
  Add(Short("TWODOT~1TXT"), 3);
  Add(Short("DIR", 0x10));
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const struct {
    const char16_t* name;
    uint32_t size;  // or the error
  } cases[] = {{u"B.TXT", 2},
               {u"b.txt", 2},
               {u"a", 1},
               {u"Two.dots.txt", 3},
               {u"twodot~1.txt", 3},
               {u"b", Common::kFileNotFound.code},
               {u"a.b.c", Common::kFileNotFound.code},
               {u"longer than eight", Common::kFileNotFound.code},
               {u"a/b", Common::kOpenFailed.code},
               {u"dir", Common::kOpenFailed.code}};
  for (const auto& c : cases) {
    const std::unique_ptr<ri_file> file(root->Open(c.name, false));
    EXPECT_EQ(file ? file->GetSize() : root->TakeError().Code(), c.size);
  }

  // An identifier names the same entry.
  const std::unique_ptr<i_dir::iterator> a(root->GetIterator(u"a")), b(root->GetIterator(u"b.txt"));
  const std::unique_ptr<file_identifier> a_id(a->GetIdentifier()), b_id(b->GetIdentifier());
  EXPECT_EQ(std::unique_ptr<ri_file>(root->Open(b_id.get(), false))->GetSize(), 2u);
  EXPECT_EQ(root->CompareNames(*a_id, *b_id), -1);
  EXPECT_EQ(root->CompareNames(*b_id, *b_id), 0);
  EXPECT_EQ(root->CompareNames(*b_id, the_identifier(u"b.txt", nullptr, 0)), 1);
  // Six entries were added and B.TXT is the third, so it starts four entries before the end: the
  // id is the entry's byte offset on the volume.
  EXPECT_EQ(b->InodeId(), end - 4 * sizeof(ShortEntry));
}

// Linux stores such names side by side, and can't find one with dots at its end.
TEST_F(FatDirectories, FindNamesAsTheyAreSpelled) {
  // The size numbers the entries, so it tells which one was found. The same spelling wins over
  // another case, and dots at the end are dropped only if no name has them: "Best of..." finds 3,
  // but "Best of." finds 4.
  uint32_t size = 0;
  for (const char* name : {"The File", "the file", "Best of...", "Best of", "Only...", "..."}) {
    const std::string short_name = "NAME~" + std::to_string(++size) + "     ";
    AddPart(0x41, name, short_name);
    Add(Short(short_name), size);
  }
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const struct {
    const char16_t* name;
    uint32_t size;  // or the error
  } cases[] = {{u"The File", 1},
               {u"the file", 2},
               {u"THE FILE", 1},
               {u"the file..", 2},
               {u"Best of", 4},
               {u"best of", 4},
               {u"Best of...", 3},
               {u"Best of.", 4},
               {u"Only...", 5},
               {u"...", 6},
               {u"name~4.", 4},
               {u"only", Common::kFileNotFound.code},
               {u"....", Common::kFileNotFound.code}};
  for (const auto& c : cases) {
    const std::unique_ptr<ri_file> file(root->Open(c.name, false));
    EXPECT_EQ(file ? file->GetSize() : root->TakeError().Code(), c.size);
  }
  root->Remove(u"the file");
  EXPECT_EQ(List(*root), "The File Best of... Best of Only... ... ");

  // What gets a name gets one that Linux finds, unless another file has it.
  root->Rename(u"Only...", u"Only...");
  // Best of belongs to another file, so the dots stay here, while Only... could lose them.
  root->Rename(u"Best of...", u"BEST OF...");
  delete root->Create(u"New name.. .", false);
  delete root->Create(u"kisa", false);
  delete root->Create(u"kısa", false);
  root->CreateDir(u"A folder...");
  EXPECT_FALSE(root->HasError());
  // Only stands where "the file" was, and the new name where Best of... was: freed entries are
  // filled before the directory's end is used.
  EXPECT_EQ(List(*root), "The File Only New name..  Best of BEST OF... ... kisa kısa A folder ");
}

// Short names in other code pages are shown with letters that change in upper case, and a dot at
// the end makes another name, which mtools stores beside the one without.
TEST_F(FatDirectories, FindEachNameThatTheyShow) {
  Add(Short("BEST"), 1);
  AddPart(0x41, "Best.", "BEST~1     ");
  Add(Short("BEST~1"), 2);
  Add(Short("P\xE0LIZA  TXT"), 3);
  Add(Short("P\xE0LIZA1 TXT", 0x20, 0x18), 4);
  Add(Short("\x90"), 5);
  Add(Short("\x82"), 6);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  EXPECT_EQ(List(*root), "BEST Best. PαLIZA.TXT pαliza1.txt É é ");
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
  // Each listed name must open its own entry, which the size proves: é must give 6 and not É's 5,
  // and "Best." must give 2 and not BEST's 1.
  for (; !entry->HasError(); entry->Next()) {
    const std::unique_ptr<ri_file> file(root->Open(entry->FileName(), false));
    EXPECT_EQ(file ? file->GetSize() : 0, entry->Size());
  }

  root->Rename(u"Best.", u"BEST.");
  EXPECT_EQ(
      std::u16string(std::unique_ptr<i_dir::iterator>(root->GetIterator(u"BEST."))->ShortName()),
      u"BEST~1");
  root->Remove(u"BEST.");
  root->Remove(u"pαliza.txt");
  EXPECT_FALSE(root->HasError());
  EXPECT_EQ(List(*root), "BEST pαliza1.txt É é ");
}

// The code page's letter 0xE5 would mark a deleted entry at the start of a name.
TEST_F(FatDirectories, TakeLettersFromTheFirmware) {
  efi::UnicodeCollation collation{};
  collation.StrUpr = collation.StrLwr = [](efi::UnicodeCollation*, char16_t*) {};
  collation.FatToStr = [](efi::UnicodeCollation*, efi::Uintn size, const char* fat,
                          char16_t* text) {
    std::transform(fat, fat + size, text, [](char c) { return c == '\xE5' ? u'\u00D5' : c; });
  };
  collation.StrToFat = [](efi::UnicodeCollation*, const char16_t*, efi::Uintn, char* fat) {
    *fat = '\xE5';
    return efi::Boolean(false);
  };
  Simulated::Firmware firmware;
  firmware.Install(efi::kUnicodeCollationGuid, &collation);
  // In the first place 0x05 stands for 0xE5, and behind it 0xE5 is a plain letter. Both must be
  // shown as the same letter, and that name must find the entry again.
  Add(Short("\x05\xE5"), 5);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  EXPECT_EQ(List(*root), "\u00D5\u00D5 ");
  EXPECT_EQ(std::unique_ptr<ri_file>(root->Open(u"\u00D5\u00D5", false))->GetSize(), 5u);
}

// A folder with thousands of files would take minutes to fill.
TEST_F(FatDirectories, CompareANewNameWithFewOthers) {
  static int compared = 0;
  efi::UnicodeCollation collation{};
  collation.StrUpr = [](efi::UnicodeCollation*, char16_t*) { ++compared; };
  Simulated::Firmware firmware;
  firmware.Install(efi::kUnicodeCollationGuid, &collation);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->CreateDir(u"DIR");
  for (char16_t i = 0; i < 300; ++i) {
    // Starts again for each file, so the count after the loop is that of the 300th alone, made
    // beside 299 others.
    compared = 0;
    const std::u16string end{char16_t(u'A' + i / 26), char16_t(u'A' + i % 26)};
    delete root->Create((u"DIR/A LONG NAME " + end).c_str(), false);
  }
  EXPECT_FALSE(root->HasError());
  EXPECT_LT(compared, 40);
}

TEST_F(FatDirectories, HoldTheVolumesLabel) {
  // Mounts the volume anew, so it sees the entries added since. The units include the zero at the
  // end: 3 leave room for "MY", and 1 for no letter.
  const auto label = [&](uint32_t units) {
    char16_t text[16];
    volume.Mount()->GetVolumeLabel(text, units);
    return std::u16string(text);
  };
  EXPECT_EQ(label(16), u"NO NAME") << "what mkfs.fat writes into the boot sector";
  Add(Short("\xE5LD", 0x08));
  // The attributes 0x0F of this part contain the label's bit 0x08, yet it must not be taken for a
  // label.
  AddPart(0x41, "x", "OTHER      ");
  EXPECT_EQ(label(16), u"NO NAME");
  Add(Short("MY  DISK", 0x28));
  EXPECT_EQ(label(16), u"MY  DISK");
  EXPECT_EQ(label(3), u"MY");
  EXPECT_EQ(label(1), u"");
}

TEST_F(FatDirectories, HideWhatTheFilterLeavesOut) {
  const auto add = [&](const char* name, uint16_t cluster, uint32_t size, uint8_t attributes = 0) {
    ShortEntry entry = Short(name, attributes);
    entry.cluster = cluster;
    Add(entry, size);
  };
  add("SEEN       ", 2, 1);
  add("HIDDEN     ", 3, 1);
  add("SEEN2      ", 11, 1);
  add("BEYOND     ", 12, 1);
  add("EMPTY      ", 3, 0);
  add("DIR        ", 3, 0, 0x10);
  add("NOWHERE    ", 0, 0, 0x10);
  // One bit for each cluster from 2 on, the lowest first: bits 0 and 9 let clusters 2 and 11
  // through. Cluster 12 would be bit 10, beyond the 10 given. EMPTY has no bytes and NOWHERE no
  // cluster, so both are shown.
  const uint8_t filter[] = {0x01, 0x02};
  const std::unique_ptr<rio_dir> root =
      fat_factory.OpenFilteredFileSystemRoot(&volume.disk, filter, 10);
  EXPECT_EQ(List(*root), "SEEN SEEN2 EMPTY NOWHERE ");
}

// The date packs years since 1980, month and day, the time hours, minutes and pairs of seconds:
// 0x645C is 12:34 and 28 * 2 = 56 seconds, to which 123 hundredths add 1.23. No time zone is
// applied.
TEST(FatTimes, AreLocalTimes) {
  const struct {
    int64_t milliseconds;
    fat::Time time;
  } cases[] = {
      {315532800000, {0x0021, 0, 0}},                // 1980-01-01
      {1709210097230, {0x585D, 0x645C, 123}},        // 2024-02-29 12:34:57.23
      {4354819198000 + 1990, {0xFF9F, 0xBF7D, 199}}  // 2107-12-31 23:59:59.99
  };
  for (const auto& c : cases) {
    EXPECT_EQ(fat::FromFATDateTime(c.time), c.milliseconds);
    const fat::Time time = fat::ToFATDateTime(c.milliseconds);
    EXPECT_EQ(std::tie(time.date, time.time, time.count_10ms),
              std::tie(c.time.date, c.time.time, c.time.count_10ms));
  }
  EXPECT_EQ(fat::FromFATDateTime({}), 0);
  // Seven bits for the year end at 1980 + 127 = 2107, so the start of 2108 is outside, like the
  // millisecond before 1980. Both get the date 0.
  for (const int64_t outside : {int64_t(315532799999), int64_t(4354819200000), int64_t(-1)}) {
    EXPECT_EQ(fat::ToFATDateTime(outside).date, 0);
  }
}

}  // namespace
