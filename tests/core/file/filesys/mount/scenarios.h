/*
 * Supplies the steps that the interruption tests run, as lines of text such as "put config 3000".
 * FirstSteps fills a volume, and ScenariosFor gives the lists to run on it afterwards: the common
 * ones from MakeScenarios, those that suit the file system, and none of the steps that it refuses.
 * The lists rely on the names that FirstSteps creates, so a change there must be followed through
 * each of them. Within a list order matters too, since a step may use what an earlier one made,
 * and a flush divides what must survive from what may be lost.
 */
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "tests/core/file/filesys/mount/used_volumes.h"

// What is done on a volume while something comes between, as steps for KnownChanges.

struct Scenario {
  // ForEachScenario compares this pointer, not the text, with the one in kRearrange. That works
  // since copies of a Scenario share the pointer.
  const char* name;
  // Run in this order. The tests keep their progress as indexes into this list.
  std::vector<std::string> steps;
};

// Adding 100 keeps three digits for the numbers 0 to 59 that are in use, so all these names are
// equally long: 5 gives "...-105" and 50 gives "...-150".
inline std::string OldName(int number) {
  return "many/an-older-file-with-a-long-name-" + std::to_string(100 + number);
}

// On every volume before the first step.
inline std::vector<std::string> FirstSteps() {
  // A directory must come before what lies in it.
  std::vector<std::string> steps{"put config 3000",
                                 "put kernel 40000",
                                 "put other 20000",
                                 "put notes 700",
                                 "put pieces 1500",
                                 "put between 1500",
                                 "mkdir boot",
                                 "mkdir boot/themes",
                                 "mkdir many",
                                 "mkdir from",
                                 "mkdir from/empty",
                                 "mkdir from/full",
                                 "mkdir to",
                                 "mkdir unused",
                                 "put boot/loader 9000",
                                 "put boot/themes/font 5000",
                                 "put from/full/below 6000",
                                 "put from/file 7000",
                                 "put many/aaa 900"};
  for (int i = 0; i < 60; ++i) {
    // The sizes go from 50 to 2150 bytes and start again after eight files: number 5 has 1550,
    // number 50 has 650 (50 % 8 is 2). Some fit in one block of 512 bytes, others need several.
    steps.push_back("put " + OldName(i) + " " + std::to_string(i % 8 * 300 + 50));
  }
  return steps;
}

inline std::vector<Scenario> MakeScenarios() {
  // Each of these has a flush before its end, with steps after it that may be lost. A rename may
  // replace a file: in ReplaceNewFiles "two" first gets the 3000 bytes of "one", which then go to
  // boot/one over its 700, and after the flush back to "two" over a newer file of 1000. At last
  // config takes that name. In SaveOver files 5 and 50 are removed and made again, in one order
  // before the second flush and in the other after it.
  std::vector<Scenario> all{
      {"ReplaceByRename",
       {"put new-config 3500", "flush", "remove other", "put one 12000", "append new-config 21000",
        "rename new-config config", "put two 9000", "flush", "put new-kernel 39000",
        "rename new-kernel kernel", "put three 41000"}},
      {"ReplaceNewFiles",
       {"put one 3000", "put two 2000", "rename one two", "put boot/one 700", "rename two boot/one",
        "flush", "put two 1000", "rename boot/one two", "rename config two"}},
      {"SaveOver",
       {"put config 2500", "put kernel 42000", "flush", "put boot/loader 21000", "remove other",
        "put config 7100", "append notes 5000", "put notes 300", "remove " + OldName(5),
        "remove " + OldName(50), "put " + OldName(50) + " 100", "put " + OldName(5) + " 200",
        "flush", "remove " + OldName(50), "remove " + OldName(5), "put " + OldName(5) + " 100",
        "put " + OldName(50) + " 200"}},
      {"MoveFiles",
       {"rename boot Boot", "rename from/file to/file", "rename " + OldName(3) + " to/other-file",
        "rename " + OldName(7) + " many/z", "flush", "rename many/aaa many/Aaa",
        "rename " + OldName(50) + " many/another-name-that-is-no-shorter-than-the-old-one",
        "rename config to/config", "rename to/file from/again", "put config 4000"}},
      {"MoveDirectories",
       {"mkdir to/new", "rename from/empty to/empty", "rmdir unused", "put to/new/file 3000",
        "rename from/full to/full", "flush", "rmdir to/empty", "rename from/file to/file",
        "mkdir from/again", "put from/again/file 2000", "rename notes from/again/notes",
        "rename boot/themes/font to/font", "rmdir boot/themes"}},
      // Of a FAT directory's only cluster: the name before it has many parts.
      {"MoveBehindTheEnd",
       {"put boot/themes/" + std::string(110, 'n') + " 700", "flush",
        "rename " + OldName(45) + " boot/themes/moved-behind-the-end-of-the-list",
        "put config 4000"}},
      {"GrowInPieces",
       {"append pieces 9000", "append between 2000", "append pieces 30000", "flush",
        "remove between", "append pieces 15000", "put new 10000"}},
      {"StayOpen",
       {"put new-config 3500",
        "open new-config",
        "append new-config 9000",
        "open notes",
        "open pieces",
        "append notes 3000",
        "append pieces 3000",
        "append notes 3000",
        "append pieces 3000",
        "rename new-config config",
        "space",
        "put one 12000",
        "append config 4000",
        "flush",
        "shorten pieces 2000",
        "remove other",
        "put two 15000",
        "append notes 9000",
        "append pieces 5000",
        "space",
        "close notes",
        "shorten config 100",
        "put three 8000"}}};
  Scenario fill{"FillDirectory", {}};
  // Adds 40 names to "many" and removes 20 of the 60 old ones, so that names come and go in the
  // same directory. With aaa it ends with 81 files.
  for (int i = 0; i < 40; ++i) {
    // Most are empty: this is about their names.
    fill.steps.push_back("put many/a-newer-file-with-a-long-name-" + std::to_string(i) +
                         (i % 10 ? " 0" : " 200"));
    // Odd numbers only, 1 to 39, all of which FirstSteps has made.
    if (i % 2) fill.steps.push_back("remove " + OldName(i));
    // By now 26 files have been added and 13 removed, which must last; the other 14 and 7 come
    // after the flush.
    if (i == 25) fill.steps.push_back("flush");
  }
  all.push_back(fill);
  return all;
}

// What only FAT can do.
inline const Scenario kRearrange{
    "Rearrange",
    {"gather pieces", "first config", "put between 4000", "flush", "first between",
     "append pieces 9000", "gather between", "gather pieces", "rename config to/config",
     "first kernel", "put kernel 30000"}};

// Only NTFS takes backups back.
inline const Scenario kRestore{"Restore",
                               {"restore config 3500", "restore new 12000", "flush", "remove other",
                                "restore kernel 150000", "restore config 100"}};

// For drivers that give a file several names. A new one must be on the disk before an old one goes.
inline const Scenario kLinks{"HardLinks",
                             {"link config boot/config",
                              "link kernel to/kernel",
                              "link other many/other",
                              "link notes from/notes",
                              "flush",
                              "remove config",
                              "link boot/config to/config",
                              "remove boot/config",
                              "put new 3000",
                              "rename new to/kernel",
                              "remove many/other",
                              "remove other",
                              "put other 5000",
                              "link notes boot/notes",
                              "rename from/notes to/notes",
                              "remove notes",
                              "flush",
                              "link to/notes again",
                              "rename again boot/notes",
                              "rename to/config boot/notes",
                              "remove to/notes",
                              "put last 20000",
                              "link other to/other",
                              "rename last other",
                              "put boot/last 300"}};

// The lists are copies, so a caller may change them, as ForEachScenario does when it adds a last
// flush.
inline std::vector<Scenario> ScenariosFor(const FileSystem& system) {
  std::vector<Scenario> all = MakeScenarios();
  // Systems are told apart by address: it must be kFat itself, since a copy with the same contents
  // would not match.
  if (&system == &kFat) all.push_back(kRearrange);
  if (&system == &kNtfs) all.push_back(kRestore);
  // This goes by what the driver can do, so any system with the flag set gets these steps.
  if (system.random.hard_links) all.push_back(kLinks);
  for (Scenario& scenario : all) {
    // Only a step whose whole text is listed goes: refusing "put config 2500" would leave "put
    // config 7100". The steps after it move up and must still work without it. FirstSteps isn't
    // filtered, so every system has to accept all of those.
    std::erase_if(scenario.steps, [&](const std::string& step) {
      return std::ranges::count(system.refused_steps, step) > 0;
    });
  }
  return all;
}
