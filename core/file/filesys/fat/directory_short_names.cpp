#include <cstdlib>

#include "core/file/filesys/fat/directory.h"
#include "core/file/filesys/fat/names.h"

// How entries get short names that no other one of their directory has.

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/directory_short_names"};

}  // namespace

// Puts the lowest digit at the position with which no entry but the skipped one has the name.
// Returns false when all are taken.
bool FATDriver::FATDirectory::ChooseTailDigit(fat::ShortName& name, uint32_t position,
                                              size_t skipped) const {
  for (char digit = '1'; digit <= '9'; ++digit) {
    name[position] = digit;
    const size_t other = FindShortName(name);
    if (other == kNone || other == skipped) return true;
  }
  return false;
}

// Makes a short name that no entry has but the skipped one. It gets a tail, such as "~1", where it
// needs one or shall have it.
fat::ShortNameCandidate FATDriver::FATDirectory::GenerateShortName(const std::u16string& name,
                                                                   size_t skipped,
                                                                   bool with_tail) const {
  fat::ShortNameCandidate candidate = fat::GetShortNameForCreate(name);
  // The short name can't hold a dot at the end, and the name without it has the same one.
  if (candidate.lossless && !with_tail && !name.ends_with(u'.')) return candidate;
  candidate.needs_long_name = true;
  const auto put_mark = [&](uint32_t position) {
    std::fill(candidate.name.begin() + position, candidate.name.begin() + 8, ' ');
    candidate.name[position] = '~';
    return position + 1;
  };
  if (candidate.digit_tail > candidate.hex_tail &&
      ChooseTailDigit(candidate.name, put_mark(candidate.digit_tail), skipped)) {
    return candidate;
  }
  const uint32_t digits = put_mark(candidate.hex_tail);
  for (uint32_t tries = 0; tries < 0x10000; ++tries) {
    const auto number = uint32_t(rand());
    for (uint32_t i = 0; i < 4; ++i) {
      candidate.name[digits + i] = "0123456789ABCDEF"[number >> 4 * i & 15];
    }
    if (ChooseTailDigit(candidate.name, digits + 4, skipped)) return candidate;
  }
  throw Common::Error(kHere.At(), Common::kCreateFailed);
}

// Gives entries other short names, by their places. The disk gets all at once if they lie in one
// cluster.
void FATDriver::FATDirectory::ReplaceShortNames(const std::map<size_t, fat::ShortName>& names) {
  for (const auto& [place, name] : names) {
    driver_.FlushLostName(Id(), HashOf(name), BufferOf(place));
  }
  driver_.Complete([&] {
    for (const auto& [place, name] : names) {
      driver_.RememberLostName(Id(), HashOf(EntryAt(place).name), BufferOf(place));
      known_names_.Add(HashOf(name), place);
      std::u16string long_name;
      for (size_t i = place - ReadLongName(place, long_name); i < place; ++i) {
        ChangeEntry<fat::LongNameEntry>(i).checksum = fat::Checksum(name);
      }
      ChangeEntry(place).name = name;
    }
  });
}

void FATDriver::FATDirectory::SetShortName(const std::u16string& name, const char16_t* short_name) {
  const auto refuse = [](const Common::Failure& failure) {
    throw Common::Error(kHere.At("SetShortName"), failure);
  };
  const size_t place = FindEntry(name);
  // The first check alone lets characters pass that no short name may hold.
  const std::optional<fat::ShortName> wanted = fat::ParseShortName(short_name);
  if (!wanted || !fat::GetShortNameForCreate(short_name).lossless) refuse(Common::kRenameFailed);
  if (*wanted == EntryAt(place).name) return;
  std::u16string long_name;
  if (!ReadLongName(place, long_name) || fat::GetShortNameForCreate(long_name).lossless) {
    refuse(Common::kRenameFailed);
  }

  std::map<size_t, fat::ShortName> names{{place, *wanted}};
  // An entry that has the wanted name gets another one, if it can do without. That may be the name
  // which this entry gives up, unless the disk would have it twice for a moment.
  const size_t other = FindShortName(*wanted);
  if (other != kNone) {
    std::u16string other_name;
    if (!ReadLongName(other, other_name)) refuse(Common::kAlreadyExists);
    const bool at_once = BufferOf(other).FirstBlock() == BufferOf(place).FirstBlock();
    const fat::ShortNameCandidate replacement =
        GenerateShortName(other_name, at_once ? place : kNone);
    if (replacement.lossless) refuse(Common::kAlreadyExists);
    if (at_once) {
      names[other] = replacement.name;
    } else {
      ReplaceShortNames({{other, replacement.name}});
    }
  }
  ReplaceShortNames(names);
}
