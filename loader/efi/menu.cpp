#include "loader/efi/menu.h"

#include <algorithm>

#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/keys.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

// Readers of stored errors know these places by another function.
constexpr Common::ErrorLocation AtInit(uint32_t line) {
  return kConfigSource.Stored(line, "Init");
}

constexpr uint32_t kLongestDelay = INT32_MAX / 1000;  // seconds that fit the key wait

// Keyboards deliver the answers with different scan codes.
bool Confirm(const std::u16string& question) {
  static const std::set<uint32_t> kYes{0x00790000, 0x00790018, 0x00790015,
                                       0x00590000, 0x00590018, 0x00590015};
  static const std::set<uint32_t> kNo{0x006E0000, 0x006E0019, 0x006E0031,
                                      0x004E0000, 0x004E0019, 0x004E0031};
  Platform::Print(u"\n%s (Y/N)\n", question.c_str());
  std::set<uint32_t> answers = kYes;
  answers.insert(kNo.begin(), kNo.end());
  return kYes.contains(WaitForAnyOfKeys(answers, -1));
}

}  // namespace

Entry::Entry(const xml_node& element)
    : key(ParseKey(element.GetAttribute("Key", u""))),
      text(GetText(element, "Text")),
      confirmation(GetText(element, "Confirmation")),
      is_default(element.attributes.contains("Default")) {
  Require(key != 0, AtInit(259), kBadConfiguration);
  const xml_node* action_element = nullptr;
  for (const auto& child : element.children) {
    if (child->name == "Text" || child->name == "Confirmation") continue;
    Require(!action_element, AtInit(287), kBadConfiguration);
    action_element = child.get();
  }
  Require(action_element != nullptr, AtInit(287), kBadConfiguration);
  action = Action::CreateAction(*action_element);
}

Menu::Menu(const xml_node& element) {
  if (const xml_node* topic = element.FindChild("Topic")) {
    topic_ = GetText(*topic, "Text");
    delay_ = topic->GetAttribute("Delay", kNoDelay);
  }
  for (const auto& child : element.children) {
    if (child->name != "Entry") continue;
    Entry entry(*child);
    Require(!entry.is_default || !default_entry_, AtInit(798), kBadConfiguration);
    const auto [place, is_new] = entries_.try_emplace(entry.key, std::move(entry));
    Require(is_new, AtInit(808), kBadConfiguration);
    if (place->second.is_default) default_entry_ = &place->second;
  }
  Require(delay_ == kNoDelay || default_entry_, AtInit(818), kBadConfiguration);
  // Nobody could ever leave such a menu.
  Require(!entries_.empty(), AtInit(828), kBadConfiguration);
}

Action* Menu::Choose() const {
  if (!topic_.empty()) Platform::Print(u"%s\n", topic_.c_str());
  std::set<uint32_t> keys;
  for (const auto& [key, entry] : entries_) {
    keys.insert(key);
    if (!entry.text.empty()) Platform::Print(u"%s\n", entry.text.c_str());
  }

  const int32_t timeout = delay_ == kNoDelay ? -1 : int32_t(std::min(delay_, kLongestDelay)) * 1000;
  const uint32_t key = WaitForAnyOfKeys(keys, timeout);
  if (key == 0) return default_entry_ ? default_entry_->action.get() : nullptr;

  const Entry& chosen = entries_.at(key);
  if (!chosen.confirmation.empty() && !Confirm(chosen.confirmation))
    throw Common::Error(kConfigSource.Stored(892, "Execute"), kCanceled);
  return chosen.action.get();
}

// Nothing of the menu is left on the stack while the action runs: all images share the firmware's
// one stack, and the action may start another.
void Menu::Execute() {
  if (Action* action = Choose()) action->Execute();
}

}  // namespace EfiLoader
