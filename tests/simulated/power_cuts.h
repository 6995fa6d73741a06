#pragma once

#include <gtest/gtest.h>

#include <string>

#include "tests/simulated/disk.h"

namespace Simulated {

// Changes a copy of the volume, and calls `check` with what the disk holds after each write, until
// something is wrong.
template <class Volume, class Change, class Check>
requires requires(Volume volume) {
  volume.disk;
}
void CutPower(const Volume& before, Change&& change, Check&& check) {
  Volume changed = before;
  changed.disk.logs_writes = true;
  change(changed);
  CutPower(before.disk, changed.disk.log, [&](const MemoryDisk& disk, size_t write) {
    Volume cut = before;
    cut.disk.bytes = disk.bytes;
    check(cut, "after write " + std::to_string(write));
    return !testing::Test::HasFailure();
  });
}

}  // namespace Simulated
