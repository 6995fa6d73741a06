#include "loader/efi/command_line_editor.h"

#include "tests/loader/efi/loader_machine.h"

namespace EfiLoader {
namespace {

constexpr efi::InputKey kRight{3, 0}, kLeft{4, 0}, kHome{5, 0}, kEnd{6, 0}, kInsert{7, 0},
    kDelete{8, 0}, kUp{1, 0}, kEsc{0x17, 0};
constexpr efi::InputKey Character(char16_t character) {
  return {0, character};
}
constexpr efi::InputKey kBackspace = Character(8), kEnter = Character(13), kTab = Character(9);

class Editor : public LoaderMachine {
 protected:
  // The keys come after "e" has opened the editor.
  bool Edit(std::string& line, std::vector<efi::InputKey> keys) {
    firmware.keyboard.Type(u"e");
    Platform::Sleep(4);
    for (const efi::InputKey& key : keys) firmware.keyboard.Press(key);
    return EditKernelCommandLine(line);
  }
};

TEST_F(Editor, ChangesTheLineAsItsKeysSay) {
  const struct {
    const char* name;
    std::string before;
    std::vector<efi::InputKey> keys;
    std::string after;
  } cases[] = {
      {"nothing", "quiet", {kEnter}, "quiet"},
      {"at the end", "ab", {Character('c'), kEnter}, "abc"},
      {"at the start", "ab", {kHome, Character('c'), Character('d'), kEnter}, "cdab"},
      {"inside", "ab", {kLeft, Character('c'), kEnter}, "acb"},
      {"back to the end", "ab", {kHome, kEnd, Character('c'), kEnter}, "abc"},
      {"right", "abc", {kHome, kRight, Character('x'), kEnter}, "axbc"},
      {"no further right", "ab", {kRight, kLeft, Character('x'), kEnter}, "axb"},
      {"no further left", "ab", {kHome, kLeft, kRight, Character('x'), kEnter}, "axb"},
      {"before the cursor", "abc", {kLeft, kBackspace, Character('x'), kEnter}, "axc"},
      {"under the cursor", "abc", {kHome, kDelete, kEnter}, "bc"},
      {"at both ends", "ab", {kDelete, kHome, kBackspace, kEnter}, "ab"},
      {"of an empty line", "", {kDelete, kBackspace, kLeft, Character('x'), kEnter}, "x"},
      {"without effect", "ab", {kTab, Character(10), kInsert, kUp, kEnter}, "ab"},
      {"other letters", "\xE9", {Character(0xFC), Character(0x141), kEnter}, "\xE9\xFC\x41"},
      {"unchanged after all", "ab", {Character('c'), kEsc}, "ab"},
  };
  for (const auto& [name, before, keys, after] : cases) {
    std::string line = before;
    EXPECT_EQ(Edit(line, keys), keys.back().ScanCode == 0) << name;
    EXPECT_EQ(line, after) << name;
  }
}

TEST_F(Editor, ShowsTheLineAroundTheCursor) {
  Simulated::Screen screen(10, 5);
  firmware.system.ConOut = &screen;
  screen.mode.CursorVisible = false;
  static std::vector<std::u16string> seen;
  static Simulated::Screen* shown;
  shown = &screen;
  static efi::Status (*wait)(efi::Uintn, efi::Event*, efi::Uintn*);
  wait = firmware.boot.WaitForEvent;
  firmware.boot.WaitForEvent = [](efi::Uintn count, efi::Event* events, efi::Uintn* index) {
    EXPECT_TRUE(shown->mode.CursorVisible);
    std::u16string row = shown->Row(shown->mode.CursorRow);
    row.resize(std::max<size_t>(row.size(), shown->mode.CursorColumn), u' ');
    seen.push_back(row.insert(shown->mode.CursorColumn, u"|"));
    return wait(count, events, index);
  };
  std::string line = "0123456789ABC";
  EXPECT_TRUE(Edit(line, {Character('x'), kBackspace, kBackspace, kEnd, kHome, kLeft, kEnter}));
  EXPECT_EQ(seen,
            (std::vector<std::u16string>{u"456789ABC|", u"56789ABCx|", u"56789ABC|", u"56789AB|",
                                         u"3456789AB|", u"|012345678", u"|012345678"}));
  seen.clear();
  line = "0123456789A";
  std::vector<efi::InputKey> keys(11, kLeft);
  keys.insert(keys.begin() + 10, kBackspace);
  keys.push_back(kEnter);
  EXPECT_TRUE(Edit(line, keys));
  EXPECT_EQ(line, "123456789A");
  seen.erase(seen.begin(), seen.begin() + 8);
  EXPECT_EQ(seen, (std::vector<std::u16string>{u"2|3456789A", u"|23456789A", u"|123456789",
                                               u"|123456789", u"|123456789"}));
  EXPECT_FALSE(screen.mode.CursorVisible);
}

TEST_F(Editor, OpensOnlyForTheFirstWaitingKey) {
  std::string line = "quiet";
  EXPECT_FALSE(EditKernelCommandLine(line));
  firmware.keyboard.Type(u"xe");
  Platform::Sleep(4);
  EXPECT_FALSE(EditKernelCommandLine(line));
  EXPECT_EQ(firmware.screen.text, "");
}

TEST_F(Editor, GoesOnWaitingWhenAnEventBringsNoKeyAndEndsWhenKeysFail) {
  std::string line = "a";
  Simulated::Calls<&efi::SimpleTextInput::ReadKeyStroke> reads(firmware.keyboard);
  reads.Fail(2, efi::kNotReady);
  EXPECT_TRUE(Edit(line, {Character('b'), kEnter}));
  EXPECT_EQ(line, "ab");
  reads.Fail(3, efi::kDeviceError);
  EXPECT_FALSE(Edit(line, {Character('c'), kEnter}));
  EXPECT_EQ(line, "ab");
}

TEST_F(Editor, NeedsAConsoleWithRoom) {
  for (const efi::Uintn columns : {0, 1}) {
    Simulated::Screen screen(80);
    static efi::Uintn reported;
    reported = columns;
    screen.QueryMode = [](efi::SimpleTextOutput*, efi::Uintn, efi::Uintn* columns, efi::Uintn*) {
      *columns = reported;
      return efi::kSuccess;
    };
    firmware.system.ConOut = &screen;
    std::string line;
    EXPECT_FALSE(Edit(line, {}));
  }
  firmware.system.ConOut = nullptr;
  std::string line;
  EXPECT_FALSE(EditKernelCommandLine(line));
}

}  // namespace
}  // namespace EfiLoader
