#pragma once

#include <cstdint>
#include <string>

#include "platform/uefi/base.h"

// Fills `buffer` from the C library's pseudo-random numbers. There is no strong source: asking for
// `strong` bytes fails and writes nothing.
bool GetRandomBytes(void* buffer, uint32_t count, bool strong);

// GUID text is 01234567-89AB-CDEF-0123-456789ABCDEF: upper case, no braces.
namespace Common::inline Vantrel {

bool CreateRandomGuid(efi::Guid& guid, bool strong);

// Writes at least 37 bytes and answers the buffer. A null buffer stays null.
char* FormatGuid(char* buffer, const efi::Guid& guid);
std::string GuidToString(const efi::Guid& guid);

// Takes letters of either case, and ignores what follows the last digit. On failure `guid` stays as
// it was.
bool StringToGuid(const char* text, efi::Guid& guid);
bool StringToGuid(const char16_t* text, efi::Guid& guid);

}  // namespace Common::inline Vantrel
