#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "loader/efi/action.h"

namespace EfiLoader {

// Tells what one key of the menu does.
struct Entry {
  explicit Entry(const xml_node& element);

  uint32_t key;
  std::u16string text;          // not shown when empty
  std::u16string confirmation;  // a yes/no question before the action, unless empty
  bool is_default;              // taken when the time-out passes, without the question
  std::unique_ptr<Action> action;
};

// Lets a person choose by a single key what the loader does, or takes the default entry after a
// delay.
class Menu : public Action {
 public:
  explicit Menu(const xml_node& element);
  void Execute() override;

 private:
  static constexpr uint32_t kNoDelay = 0xFFFFFFFF;

  Action* Choose() const;  // null when nobody has chosen and there is no default entry

  uint32_t delay_ = kNoDelay;  // in seconds
  std::u16string topic_;
  std::map<uint32_t, Entry> entries_;  // by key code, which is the order on the screen
  const Entry* default_entry_ = nullptr;
};

}  // namespace EfiLoader
