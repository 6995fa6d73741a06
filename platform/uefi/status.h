#pragma once

#include "platform/uefi/base.h"

// What firmware calls answer. Errors have the top bit set; the small numbers above 0 are warnings.
namespace efi {

constexpr Status kErrorBit = 0x80000000;
constexpr bool IsError(Status status) {
  return (status & kErrorBit) != 0;
}

constexpr Status kSuccess = 0;

constexpr Status kLoadError = kErrorBit | 1;
constexpr Status kInvalidParameter = kErrorBit | 2;
constexpr Status kUnsupported = kErrorBit | 3;
constexpr Status kBadBufferSize = kErrorBit | 4;
constexpr Status kBufferTooSmall = kErrorBit | 5;
constexpr Status kNotReady = kErrorBit | 6;
constexpr Status kDeviceError = kErrorBit | 7;
constexpr Status kWriteProtected = kErrorBit | 8;
constexpr Status kOutOfResources = kErrorBit | 9;
constexpr Status kVolumeCorrupted = kErrorBit | 10;
constexpr Status kVolumeFull = kErrorBit | 11;
constexpr Status kNoMedia = kErrorBit | 12;
constexpr Status kMediaChanged = kErrorBit | 13;
constexpr Status kNotFound = kErrorBit | 14;
constexpr Status kAccessDenied = kErrorBit | 15;
constexpr Status kNoResponse = kErrorBit | 16;
constexpr Status kNoMapping = kErrorBit | 17;
constexpr Status kTimeout = kErrorBit | 18;
constexpr Status kNotStarted = kErrorBit | 19;
constexpr Status kAlreadyStarted = kErrorBit | 20;
constexpr Status kAborted = kErrorBit | 21;
constexpr Status kIcmpError = kErrorBit | 22;
constexpr Status kTftpError = kErrorBit | 23;
constexpr Status kProtocolError = kErrorBit | 24;
constexpr Status kIncompatibleVersion = kErrorBit | 25;
constexpr Status kSecurityViolation = kErrorBit | 26;
constexpr Status kCrcError = kErrorBit | 27;
constexpr Status kEndOfMedia = kErrorBit | 28;
constexpr Status kEndOfFile = kErrorBit | 31;
constexpr Status kInvalidLanguage = kErrorBit | 32;
constexpr Status kCompromisedData = kErrorBit | 33;

constexpr Status kWarnUnknownGlyph = 1;
constexpr Status kWarnDeleteFailure = 2;
constexpr Status kWarnWriteFailure = 3;
constexpr Status kWarnBufferTooSmall = 4;

}  // namespace efi
