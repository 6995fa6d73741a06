#pragma once

#include "platform/uefi/base.h"

// The text console: keys and characters.
namespace efi {

struct InputKey {
  uint16_t ScanCode;     // of a key without a character, else 0
  char16_t UnicodeChar;  // 0 when the key has no character
};
static_assert(sizeof(InputKey) == 4);

constexpr uint16_t kScanUp = 1;
constexpr uint16_t kScanDown = 2;
constexpr uint16_t kScanRight = 3;
constexpr uint16_t kScanLeft = 4;
constexpr uint16_t kScanHome = 5;
constexpr uint16_t kScanEnd = 6;
constexpr uint16_t kScanInsert = 7;
constexpr uint16_t kScanDelete = 8;
constexpr uint16_t kScanPageUp = 9;
constexpr uint16_t kScanPageDown = 10;
constexpr uint16_t kScanF1 = 11;  // the other function keys follow
constexpr uint16_t kScanEsc = 0x17;

struct SimpleTextInput {
  Status (*Reset)(SimpleTextInput* self, Boolean extended_verification);
  Status (*ReadKeyStroke)(SimpleTextInput* self, InputKey* key);  // kNotReady without a key
  Event WaitForKey;
};

struct SimpleTextOutputMode {
  int32_t MaxMode;
  int32_t Mode;
  int32_t Attribute;
  int32_t CursorColumn;
  int32_t CursorRow;
  Boolean CursorVisible;
};
static_assert(sizeof(SimpleTextOutputMode) == 24);

struct SimpleTextOutput {
  Status (*Reset)(SimpleTextOutput* self, Boolean extended_verification);
  Status (*OutputString)(SimpleTextOutput* self, const char16_t* text);
  Status (*TestString)(SimpleTextOutput* self, const char16_t* text);
  Status (*QueryMode)(SimpleTextOutput* self, Uintn mode, Uintn* columns, Uintn* rows);
  Status (*SetMode)(SimpleTextOutput* self, Uintn mode);
  Status (*SetAttribute)(SimpleTextOutput* self, Uintn attribute);
  Status (*ClearScreen)(SimpleTextOutput* self);
  Status (*SetCursorPosition)(SimpleTextOutput* self, Uintn column, Uintn row);
  Status (*EnableCursor)(SimpleTextOutput* self, Boolean visible);
  SimpleTextOutputMode* Mode;
};
static_assert(LiesAt(offsetof(SimpleTextOutput, Mode), 36));

constexpr Guid kSimpleTextInputGuid{
    0x387477C1, 0x69C7, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};
constexpr Guid kSimpleTextOutputGuid{
    0x387477C2, 0x69C7, 0x11D2, {0x8E, 0x39, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};

}  // namespace efi
