#include "core/bootvars/boot_order.h"

#include <algorithm>
#include <boost/endian/arithmetic.hpp>
#include <boost/endian/conversion.hpp>
#include <boost/make_shared.hpp>

#include "core/bootvars/boot_entries_enumerator.h"

namespace Uefi {
namespace {

constexpr Common::StoredSource kHere = kEntriesSource;

}  // namespace

BootOrder::BootOrder() : error_(variable_.Load()) {
  const Bytes& value = variable_.GetValue();
  for (size_t at = 0; at + 2 <= value.size(); at += 2) {
    entries_.push_back(CreateBootEntry(boost::endian::load_little_u16(&value[at])));
  }
}

Common::Error BootOrder::Insert(Position before, const boost::shared_ptr<BootEntry>& entry) {
  const Position inserted = entries_.insert(before, entry);
  for (Position other = entries_.begin(); other != entries_.end();) {
    other = other != inserted && **other == *entry ? entries_.erase(other) : std::next(other);
  }
  const Common::Error error = Save();
  return error.Code() != 0 ? error : RewriteBootEntries();
}

Common::Error BootOrder::Remove(const BootEntry& entry) {
  const uint16_t number = entry.GetNumber();  // the entry may go with its place
  entries_.remove_if([&](const auto& listed) { return listed->GetNumber() == number; });
  return Save();
}

Common::Error BootOrder::CreateNew(boost::shared_ptr<BootEntry>& entry) const {
  if (error_.Code() != 0) return Common::Error(kHere.Stored(425), kNoFreeNumber, error_);
  return CreateUnlistedEntry(entries_, entry);
}

Common::Error BootOrder::ToString(std::u16string& text) const {
  if (error_.Code() == 0) text += ListNumbers(entries_);
  return error_;
}

Common::Error BootOrder::Save() {
  // Entries that couldn't be read would be lost.
  if (error_.Code() != 0 && error_.Code() != kNotFound.code) return error_;
  Bytes value;
  for (const auto& entry : entries_) {
    Append(value, boost::endian::little_uint16_t(entry->GetNumber()));
  }
  const Common::Error error = variable_.Write(value);
  if (error.Code() == 0) error_ = Common::NoError;
  return error;
}

Common::Error CreateBootOrder(boost::shared_ptr<BootOrder>& order) {
  order = boost::make_shared<BootOrder>();
  return order->Obtain();
}

bool IsBootOrderAvailable() {
  return BootOrder().Obtain().Code() == 0;
}

Common::Error RewriteBootEntries() {
  boost::shared_ptr<BootEntriesEnumerator> existing;
  CreateBootEntriesEnumerator(existing);  // what it could list is worth the try
  BootEntries entries;
  for (auto entry = existing->Begin(); entry != existing->End(); ++entry) {
    entries.push_back(*entry);
    entries.splice(entries.end(), (*entry)->GetCaseVariants());
  }
  boost::shared_ptr<BootOrder> order;
  const Common::Error error = CreateBootOrder(order);
  if (error.Code() != 0) return error;
  const auto place = [&](const boost::shared_ptr<BootEntry>& entry) {
    return std::distance(order->Begin(),
                         std::find_if(order->Begin(), order->End(),
                                      [&](const auto& listed) { return *listed == *entry; }));
  };
  entries.sort([&](const auto& one, const auto& other) { return place(one) < place(other); });

  Common::Error first;
  for (const auto& entry : entries) {
    const Common::Error failure = entry->Rewrite();
    if (first.Code() == 0) first = failure;
  }
  return first;
}

Common::Error RemoveBootEntry(BootEntry& entry) {
  boost::shared_ptr<BootOrder> order;
  const Common::Error error = CreateBootOrder(order);
  if (error.Code() != 0) return error;
  order->Remove(entry);  // a number without an entry does no harm
  return entry.Remove();
}

bool IsSecureBootEnabled() {
  static const bool enabled = [] {
    Variable variable(u"SecureBoot");
    return IsBootOrderAvailable() && variable.Load().Code() == 0 && variable.GetValue() == Bytes{1};
  }();
  return enabled;
}

}  // namespace Uefi
