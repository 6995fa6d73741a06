#include "loader/efi/menu.h"

#include <algorithm>

#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/keys.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/menu"};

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

Common::Error Entry::Init(const xml_node& element) {
  if (element.name != "Entry") return Common::Error(kConfigSource.Stored(244), kBadConfiguration);
  text = GetText(element, "Text");
  confirmation = GetText(element, "Confirmation");
  is_default = element.attributes.contains("Default");
  key = ParseKey(element.GetAttribute("Key", u""));
  if (key == 0) return Common::Error(kConfigSource.Stored(259), kBadConfiguration);

  const xml_node* action_element = nullptr;
  for (const auto& child : element.children) {
    if (child->name == "Text" || child->name == "Confirmation") continue;
    if (action_element) return Common::Error(kConfigSource.Stored(287), kBadConfiguration);
    action_element = child.get();
  }
  if (!action_element) return Common::Error(kConfigSource.Stored(287), kBadConfiguration);
  return Action::CreateAction(action_element, &action);
}

Common::Error Menu::Init() try {
  if (const xml_node* topic = Element()->FindChild("Topic")) {
    topic_ = GetText(*topic, "Text");
    delay_ = topic->GetAttribute("Delay", kNoDelay);
  }
  for (const auto& child : Element()->children) {
    if (child->name != "Entry") continue;
    Entry entry;
    if (const Common::Error error = entry.Init(*child); error.Code() != 0) return error;
    if (entry.is_default && default_entry_)
      return Common::Error(kConfigSource.Stored(798), kBadConfiguration);
    const auto [place, is_new] = entries_.emplace(entry.key, entry);
    if (!is_new) return Common::Error(kConfigSource.Stored(808), kBadConfiguration);
    if (entry.is_default) default_entry_ = &place->second;
  }
  if (delay_ != kNoDelay && !default_entry_)
    return Common::Error(kConfigSource.Stored(818), kBadConfiguration);
  // Nobody could ever leave such a menu.
  if (entries_.empty()) return Common::Error(kHere.At(), kBadConfiguration);
  return Action::Init();
} catch (...) {
  return CaughtError();
}

Common::Error Menu::Execute() try {
  if (!topic_.empty()) Platform::Print(u"%s\n", topic_.c_str());
  std::set<uint32_t> keys;
  for (const auto& [key, entry] : entries_) {
    keys.insert(key);
    if (!entry.text.empty()) Platform::Print(u"%s\n", entry.text.c_str());
  }

  const int32_t timeout = delay_ == kNoDelay ? -1 : int32_t(std::min(delay_, kLongestDelay)) * 1000;
  const uint32_t key = WaitForAnyOfKeys(keys, timeout);
  if (key == 0) return default_entry_ ? default_entry_->action->Execute() : Common::NoError;

  const Entry& chosen = entries_.at(key);
  if (!chosen.confirmation.empty() && !Confirm(chosen.confirmation))
    return Common::Error(kConfigSource.Stored(892), kCanceled);
  return chosen.action->Execute();
} catch (...) {
  return CaughtError();
}

}  // namespace EfiLoader
