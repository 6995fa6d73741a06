#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "core/common/error.h"
#include "tests/simulated/command.h"

// RAM-disk archives for tests.

// Of what a shell command makes in an empty folder.
inline std::string Archive(const std::string& command) {
  return Simulated::RunCommand("mkdir tree && cd tree && " + command +
                                   " && find . -mindepth 1 | LC_ALL=C sort |"
                                   " cpio --quiet --ignore-devno -o -H newc",
                               "");
}

// Type and permissions, size or device, and name of each member, as the archiver reads them.
inline std::string List(const std::string& archive) {
  return Simulated::RunCommand(
      "cpio --quiet -itvn | sed -E 's/ +[0-9]+ 0 +0 / /; s/ [A-Z][a-z]+ +[0-9]+ +[0-9:]+ / /;"
      " s/ +/ /g'",
      archive);
}

// A single member, for what the archiver doesn't make. Its header has 110 bytes.
inline std::string Member(const std::string& name, const std::string& data = "",
                          uint32_t mode = 0100644) {
  std::string member = "070701";
  for (const size_t number :
       {size_t(7), size_t(mode), size_t(0), size_t(0), size_t(1), size_t(0), data.size(), size_t(0),
        size_t(0), size_t(0), size_t(0), name.size() + 1, size_t(0)}) {
    char digits[9];
    snprintf(digits, sizeof(digits), "%08x", uint32_t(number));
    member += digits;
  }
  member += name + '\0';
  member.resize((member.size() + 3) / 4 * 4);
  member += data;
  member.resize((member.size() + 3) / 4 * 4);
  return member;
}

// The code of what an operation throws, 0 when it throws nothing.
template <typename Operation>
uint32_t FailureOf(Operation&& operation) {
  try {
    operation();
    return 0;
  } catch (const Common::Error& error) {
    return error.Code();
  }
}
