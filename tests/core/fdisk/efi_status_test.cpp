/*
 * Turns firmware statuses into disk error codes and checks the message of each. Errors 1 to 24 map
 * to 0x10D000 plus their number, warnings 1 to 4 to 0x10D018 plus theirs, and the rest to
 * 0x10D01D.
 */
#include "core/fdisk/efi_status.h"

#include <gtest/gtest.h>

#include <string>

#include "core/common/error_record.h"
#include "platform/uefi/status.h"

namespace {

TEST(EfiStatus, BecomesADiskError) {
  using efi::kErrorBit;
  struct Case {
    efi::Status status;
    uint32_t code;
    const char16_t* message;
  };
  // The error bit separates equal numbers: 14 with it is 0x10D00E, without it unknown. Success is
  // unknown too, so callers have to check for it first.
  const Case cases[] = {
      {kErrorBit + 1, 0x10D001, u"The image has an unknown format or is corrupted."},
      {kErrorBit + 14, 0x10D00E, u"Failed to find."},
      {kErrorBit + 24, 0x10D018, u"Protocol error."},
      {kErrorBit + 25, 0x10D01D, u"An unknown error."},
      {kErrorBit, 0x10D01D, u"An unknown error."},
      {1, 0x10D019, u"Warning: Unknown glyph."},
      {4, 0x10D01C, u"Warning: Buffer is too small."},
      {5, 0x10D01D, u"An unknown error."},
      {14, 0x10D01D, u"An unknown error."},
      {0, 0x10D01D, u"An unknown error."},
  };
  for (const Case& c : cases) {
    const Common::Error error = EfiStatus2FdiskError(c.status);
    std::u16string message;
    error.Record()->kind->GetMessage(message, error.Record());
    EXPECT_EQ(error.Code(), c.code);
    EXPECT_EQ(message, c.message);
  }
}

}  // namespace
