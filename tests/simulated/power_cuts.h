#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "core/file/directory.h"
#include "tests/simulated/disk.h"

namespace Simulated {

// Changes a copy of the volume, and calls `check` with what its disk holds after each write, until
// something is wrong.
template <class Volume, class Change, class Check>
void CutPowerDuring(const Volume& before, Change&& change, Check&& check) {
  Volume changed = before;
  changed.disk.logs_writes = true;
  change(*std::unique_ptr<rio_dir>(changed.Mount()));
  CutPower(before.disk, changed.disk.log, [&](const MemoryDisk& disk, size_t write) {
    SCOPED_TRACE("after write " + std::to_string(write));
    Volume cut = before;
    cut.disk.bytes = disk.bytes;
    check(cut);
    return !testing::Test::HasFailure();
  });
}

}  // namespace Simulated
