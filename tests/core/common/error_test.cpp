#include "core/common/error.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <sstream>

#include "core/common/error_record.h"
#include "core/common/file_errors.h"
#include "tests/simulated/command.h"

namespace {

using Common::Error;

constexpr Common::SourceFile kHere{0x1000, "tests/error"};

TEST(Error, SharedRecordKeepsItsCauseWhenAnotherHolderGetsOne) {
  Error outer(kHere.At(), Common::kReadFailed);
  const Error other = outer;
  outer.SetInner(Error(kHere.At(), Common::kEndOfFile));
  EXPECT_EQ(outer.Code(), 0x40001u);
  EXPECT_EQ(outer.Inner().Code(), 0x40002u);
  EXPECT_EQ(other.Inner().Code(), 0u);
}

TEST(Error, SuccessWithACauseIsTheCause) {
  Error error(kHere.At(), 0, u"ignored");
  EXPECT_EQ(error.Record(), nullptr);
  error.SetInner(Error(kHere.At(), Common::kEndOfFile));
  EXPECT_EQ(error.Code(), 0x40002u);
  error.SetInner(error);
  EXPECT_EQ(error.Inner().Code(), 0x40002u);
  error.SetInner(Common::NoError);
  EXPECT_EQ(error.Inner().Code(), 0u);
}

TEST(Error, LongChainNeedsNoStackToGo) {
  Error error;
  for (int i = 0; i < 300000; ++i) error = Error(kHere.At(), Common::kReadFailed, error);
}

TEST(Error, OutOfMemoryRecordIsNeverUsedUp) {
  for (int i = 0; i < 3; ++i) {
    Error error(Common::GetOutOfMemoryErrorRecord());
    error.SetInner(Error(kHere.At(), Common::kReadFailed));
    EXPECT_EQ(error.Inner().Code(), 0x40001u);
  }
  EXPECT_EQ(Error(Common::GetOutOfMemoryErrorRecord()).Inner().Code(), 0u);
}

TEST(Error, DeniedAccessNamesThePath) {
  const Error named = Common::CreateFileAccessDeniedError(kHere.At(), u"\\a");
  EXPECT_EQ(named.Record()->kind->GetWideString(named.Record(), "path"), std::u16string(u"\\a"));
  EXPECT_EQ(named.Record()->kind->GetString(named.Record(), "path"), nullptr);
  const Error unnamed = Common::CreateFileAccessDeniedError(kHere.At(), u"");
  EXPECT_EQ(unnamed.Code(), 0x40014u);
  EXPECT_EQ(unnamed.Record()->kind, &Common::WideMessageKind);
}

// Wherever a code stands with its text, it's the only one. A failure that shares another one's code
// says so by naming it, as in `{kReadOnly.code, u"..."}`.
TEST(Failures, HaveCodesOfTheirOwn) {
  const std::string project = Simulated::SourceFolder() + "/../../..";
  const std::string find =
      R"(grep -rhozP '0x[0-9A-F]+(?=,\s+(u"|nullptr))' core loader | tr '\0' '\n' | sort)";
  std::istringstream found(Simulated::RunCommand("cd '" + project + "' && " + find, ""));
  const std::vector<std::string> codes{std::istream_iterator<std::string>(found), {}};
  EXPECT_GT(codes.size(), 100u);
  const auto twice = std::ranges::adjacent_find(codes);
  EXPECT_EQ(twice, codes.end()) << *twice;
}

}  // namespace
