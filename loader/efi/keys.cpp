#include "loader/efi/keys.h"

#include <memory>

#include "loader/efi/errors.h"
#include "loader/efi/run_state.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

struct NamedKey {
  std::u16string_view name;
  uint16_t scan_code;
};
constexpr NamedKey kNamedKeys[] = {
    {u"Up", efi::kScanUp},
    {u"Down", efi::kScanDown},
    {u"Right", efi::kScanRight},
    {u"Left", efi::kScanLeft},
    {u"Home", efi::kScanHome},
    {u"End", efi::kScanEnd},
    {u"Insert", efi::kScanInsert},
    {u"Delete", efi::kScanDelete},
    {u"PgUp", efi::kScanPageUp},
    {u"Pgup", efi::kScanPageUp},
    {u"PgDown", efi::kScanPageDown},
    {u"Pgdown", efi::kScanPageDown},
    {u"Esc", efi::kScanEsc},
    // F1 is the beginning of these, so they come first.
    {u"F10", efi::kScanF1 + 9},
    {u"F11", efi::kScanF1 + 10},
    {u"F12", efi::kScanF1 + 11},
    {u"F1", efi::kScanF1},
    {u"F2", efi::kScanF1 + 1},
    {u"F3", efi::kScanF1 + 2},
    {u"F4", efi::kScanF1 + 3},
    {u"F5", efi::kScanF1 + 4},
    {u"F6", efi::kScanF1 + 5},
    {u"F7", efi::kScanF1 + 6},
    {u"F8", efi::kScanF1 + 7},
    {u"F9", efi::kScanF1 + 8},
};

struct EventCloser {
  void operator()(efi::Event event) const { Platform::boot_services->CloseEvent(event); }
};

}  // namespace

uint32_t ParseKey(const std::u16string& text) {
  std::u16string name = text;
  if (name[0] >= u'a' && name[0] <= u'z') name[0] -= u'a' - u'A';
  for (const NamedKey& key : kNamedKeys)
    if (name.starts_with(key.name)) return key.scan_code;
  return uint32_t(text[0]) << 16;
}

uint32_t WaitForAnyOfKeys(const std::set<uint32_t>& keys, int32_t timeout) {
  efi::BootServices* firmware = Platform::boot_services;
  efi::SimpleTextInput* input = Platform::system_table->ConIn;
  if (!input) throw Common::Error(kMiscSource.Stored(399), kRuntimeError);
  if (!run_state.keyboard_was_reset) {
    input->Reset(input, false);
    run_state.keyboard_was_reset = true;
  }

  efi::Event event = nullptr;
  if (efi::IsError(firmware->CreateEvent(efi::kEventTimer, 0, nullptr, nullptr, &event))) return 0;
  const std::unique_ptr<void, EventCloser> timer(event);
  if (timeout >= 0 &&
      efi::IsError(firmware->SetTimer(event, efi::kTimerRelative, uint64_t(timeout) * 10'000)))
    return 0;

  efi::Event events[] = {input->WaitForKey, event};
  for (;;) {
    efi::Uintn index = 0;
    const efi::Status status = firmware->WaitForEvent(timeout < 0 ? 1 : 2, events, &index);
    if (efi::IsError(status) || index != 0) return 0;

    efi::InputKey key{};
    const efi::Status read = input->ReadKeyStroke(input, &key);
    // The event also comes for a key that makes no key stroke, such as Shift.
    if (efi::IsError(read) && read != efi::kNotReady)
      throw Common::Error(kMiscSource.Stored(433), kRuntimeError);
    if (!efi::IsError(read) && keys.contains(KeyCode(key))) {
      const char16_t character[] = {key.UnicodeChar, 0};
      Platform::Print(u"\n>%s\n", character);
      Platform::Print(u"%s\n", Common::LocalizeMessage(u"Please wait..."));
      return KeyCode(key);
    }
    // A key that is held down or a keyboard that signals without end mustn't outlast the time-out.
    if (firmware->CheckEvent(event) == efi::kSuccess) return 0;
  }
}

}  // namespace EfiLoader
