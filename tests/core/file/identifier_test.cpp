#include "core/file/identifier.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

namespace {

TEST(Identifier, CopiesOutliveTheOriginal) {
  const char bytes[] = {1, 2, 3};
  auto original = std::make_unique<the_identifier>(u"name", bytes, 3);
  const std::unique_ptr<file_identifier> copy(original->Clone());
  original.reset();
  EXPECT_EQ(std::u16string(copy->Name()), u"name");
  EXPECT_EQ(memcmp(copy->Data(), bytes, 3), 0);

  const the_identifier empty(nullptr, nullptr, 0);
  const the_identifier nameless(u"", bytes, 3);
  EXPECT_EQ(empty.Name(), the_identifier(u"", nullptr, 0).Name());
  EXPECT_EQ(empty.Data(), nullptr);
  EXPECT_EQ(*nameless.Name(), 0);
  EXPECT_EQ(memcmp(nameless.Data(), bytes, 3), 0);
}

}  // namespace
