#include "loader/efi/keys.h"

#include "tests/loader/efi/loader_machine.h"

namespace {

using EfiLoader::ParseKey;
using EfiLoader::WaitForAnyOfKeys;

constexpr uint32_t kF1 = 11;
constexpr efi::InputKey kF1Key{11, 0};

TEST(ParseKey, KnowsNamesAndTakesOtherTextsForTheirFirstCharacter) {
  const std::pair<const char16_t*, uint32_t> cases[] = {
      {u"Up", 1},
      {u"up", 1},
      {u"Upload", 1},
      {u"Down", 2},
      {u"Right", 3},
      {u"Left", 4},
      {u"Home", 5},
      {u"End", 6},
      {u"Insert", 7},
      {u"Delete", 8},
      {u"PgUp", 9},
      {u"pgup", 9},
      {u"PgDown", 10},
      {u"Pgdown", 10},
      {u"F1", 11},
      {u"f5", 15},
      {u"F9", 19},
      {u"F10", 20},
      {u"F12", 22},
      {u"F13", 11},
      {u"Esc", 23},
      {u"Escape", 23},
      {u"esc", 23},
      {u"ESC", u'E' << 16},
      {u"Exit", u'E' << 16},
      {u"F0", u'F' << 16},
      {u"PG", u'P' << 16},
      {u"y", 0x790000},
      {u"Y", 0x590000},
      {u"ä", 0xE40000},
      {u"", 0},
  };
  for (const auto& [text, code] : cases)
    EXPECT_EQ(ParseKey(text), code) << std::u16string(text).size();
}

class KeyWait : public LoaderMachine {};

TEST_F(KeyWait, ShowsTheAcceptedKeyAndIgnoresOthers) {
  firmware.keyboard.Type(u"xyz");
  EXPECT_EQ(WaitForAnyOfKeys({u'y' << 16, u'z' << 16}, -1), 0x790000u);
  EXPECT_EQ(firmware.screen.text, "\n>y\nPlease wait...\n");
  EXPECT_EQ(WaitForAnyOfKeys({u'y' << 16, u'z' << 16}, -1), 0x7A0000u);
}

TEST_F(KeyWait, CountsTheTimeOutFromTheCall) {
  for (int i = 0; i < 100; i++) firmware.keyboard.Type(u"x", 500);
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 5'000), 0u);
  EXPECT_EQ(firmware.clock.Milliseconds(), 5'000u);
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 2'147'483'000), 0u);
  EXPECT_EQ(firmware.clock.Milliseconds(), 2'147'488'000u);
}

// Shift alone, and a keyboard that does nothing but signal.
TEST_F(KeyWait, GoesOnWhenAnEventBringsNoKey) {
  Simulated::Calls<&efi::SimpleTextInput::ReadKeyStroke> reads(firmware.keyboard);
  reads.Fail(1, efi::kNotReady);
  firmware.keyboard.Press(kF1Key);
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 1'000), kF1);

  firmware.boot.WaitForEvent = [](efi::Uintn, efi::Event*, efi::Uintn* index) {
    *index = 0;
    return Platform::boot_services->Stall(1'000);
  };
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 1'000), 0u);
}

TEST_F(KeyWait, RaisesWhatMakesKeysImpossible) {
  {
    Simulated::Calls<&efi::SimpleTextInput::ReadKeyStroke> reads(firmware.keyboard);
    reads.Fail(1, efi::kDeviceError);
    firmware.keyboard.Press(kF1Key);
    EXPECT_EQ(ErrorOf([] { WaitForAnyOfKeys({kF1}, -1); }).Code(), 0x1480001u);
  }
  firmware.system.ConIn = nullptr;
  EXPECT_EQ(ErrorOf([] { WaitForAnyOfKeys({kF1}, -1); }).Code(), 0x1480001u);
}

TEST_F(KeyWait, EndsAsIfTimeHadPassedWhenTheFirmwareCannotWait) {
  Simulated::Calls<&efi::BootServices::SetTimer> timers(firmware.boot);
  timers.Fail(1, efi::kInvalidParameter);
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 1'000), 0u);
  Simulated::Calls<&efi::BootServices::CreateEvent> events(firmware.boot);
  events.Fail(1, efi::kOutOfResources);
  EXPECT_EQ(WaitForAnyOfKeys({kF1}, 1'000), 0u);
}

// Keys from before the loader's start are dropped, later ones may answer the next wait.
TEST_F(KeyWait, ResetsTheKeyboardOnce) {
  Simulated::Calls<&efi::SimpleTextInput::Reset> resets(firmware.keyboard);
  WaitForAnyOfKeys({kF1}, 0);
  WaitForAnyOfKeys({kF1}, 0);
  EXPECT_EQ(resets.made.size(), 1u);
}

}  // namespace
