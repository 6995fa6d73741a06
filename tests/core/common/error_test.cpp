#include "core/common/error.h"

#include <gtest/gtest.h>

#include "core/common/error_record.h"
#include "core/common/file_errors.h"

namespace {

constexpr Common::SourceFile kHere{0x1000, "tests/error"};

TEST(Error, SharedRecordKeepsItsCauseWhenAnotherHolderGetsOne) {
  Common::Error outer(kHere.At(), Common::kReadFailed);
  const Common::Error other = outer;
  outer.SetInner(Common::Error(kHere.At(), Common::kEndOfFile));
  EXPECT_EQ(outer.Code(), 0x40001u);
  EXPECT_EQ(outer.Inner().Code(), 0x40002u);
  EXPECT_EQ(other.Inner().Code(), 0u);
}

}  // namespace
