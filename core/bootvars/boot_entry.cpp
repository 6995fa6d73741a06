#include "core/bootvars/boot_entry.h"

#include <boost/make_shared.hpp>
#include <set>

#include "core/bootvars/errors.h"
#include "core/bootvars/text_dump.h"
#include "core/common/text.h"

namespace Uefi {
namespace {

constexpr Common::StoredSource kHere = kEntriesSource;

std::u16string VariableName(uint16_t number) {
  char16_t digits[5];
  FormatHexDigits16(digits, number, kTerminate);
  return std::u16string(u"Boot") + digits;
}

// Some firmware writes the digits of a variable's name in lower case.
std::u16string LowerCaseName(uint16_t number) {
  std::u16string name = VariableName(number);
  Common::ToLower(name);
  name[0] = u'B';
  return name;
}

}  // namespace

Common::Error BootEntry::OpenVariable() {
  if (variable_) return variable_->Load();
  Common::Error error;
  for (const std::u16string& name : {VariableName(number_), LowerCaseName(number_)}) {
    const auto variable = boost::make_shared<Variable>(name);
    error = variable->Load();
    if (error.Code() == kNotFound.code) continue;
    variable_ = variable;
    break;
  }
  return error;
}

Common::Error BootEntry::Obtain() {
  if (obtained_) return Common::NoError;
  const Common::Error error = OpenVariable();
  if (error.Code() != 0) return error;
  ByteReader reader(variable_->GetValue());
  const auto options = boost::make_shared<LoadOptions>();
  const Common::Error damage = options->Fill(reader);
  if (damage.Code() != 0) return damage;
  load_options_ = options;
  additional_info_.assign(reader.Rest().begin(), reader.Rest().end());
  obtained_ = true;
  return Common::NoError;
}

Common::Error BootEntry::ObtainIfExists() {
  const Common::Error error = Obtain();
  if (error.Code() != kNotFound.code) return error;
  load_options_ = boost::make_shared<LoadOptions>();
  obtained_ = true;
  return Common::NoError;
}

bool BootEntry::IsExist() {
  return OpenVariable().Code() != kNotFound.code;
}

Common::Error BootEntry::GetAdditionalInfo(Bytes& info) {
  const Common::Error error = Obtain();
  if (error.Code() == 0) info = additional_info_;
  return error;
}

Common::Error BootEntry::SetAdditionalInfo(const Bytes& info) {
  const Common::Error error = ObtainIfExists();
  if (error.Code() == 0) additional_info_ = info;
  return error;
}

Common::Error BootEntry::GetLoadOptions(boost::shared_ptr<LoadOptions>& options) {
  const Common::Error error = ObtainIfExists();
  if (error.Code() == 0) options = load_options_;
  return error;
}

Common::Error BootEntry::SetLoadOptions(const LoadOptions& options) {
  const Common::Error error = ObtainIfExists();
  if (error.Code() == 0) *load_options_ = options;
  return error;
}

Common::Error BootEntry::CloneData(BootEntry& target) {
  if (Obtain().Code() != 0) return Common::Error(kHere.Stored(117), kCopyFailed);
  if (target.ObtainIfExists().Code() != 0) return Common::Error(kHere.Stored(122), kCopyFailed);
  *target.load_options_ = *load_options_;
  target.additional_info_ = additional_info_;
  return Common::NoError;
}

Common::Error BootEntry::Commit() {
  Common::Error error = ObtainIfExists();
  if (error.Code() != 0) return error;
  error = load_options_->Verify();
  if (error.Code() != 0) return Common::Error(kHere.Stored(294), kInvalidEntry, error);
  Bytes value;
  error = load_options_->Serialize(value);
  if (error.Code() != 0) return error;
  value.insert(value.end(), additional_info_.begin(), additional_info_.end());

  error = OpenVariable();
  if (error.Code() == kNotFound.code) {
    variable_ = boost::make_shared<Variable>(VariableName(number_));
  } else if (error.Code() != 0) {
    return error;
  }
  return variable_->Write(value);
}

Common::Error BootEntry::Remove() {
  const Common::Error error = OpenVariable();
  return error.Code() != 0 ? error : variable_->Delete();
}

Common::Error BootEntry::Rewrite() {
  const Common::Error error = OpenVariable();
  if (error.Code() != 0) return error;
  return Obtain().Code() == 0 ? variable_->Save() : Common::NoError;
}

Common::Error BootEntry::GetRawData(Bytes& value) {
  const Common::Error error = OpenVariable();
  if (error.Code() == 0) value = variable_->GetValue();
  return error;
}

Common::Error BootEntry::Dump(std::u16string& text) const {
  return DumpBootEntry(*CreateBootEntry(number_), text);
}

BootEntries BootEntry::GetCaseVariants() {
  const std::u16string name = LowerCaseName(number_);
  if (!IsExist() || variable_->GetName() == name) return {};
  const auto variant = CreateBootEntry(number_);
  variant->variable_ = boost::make_shared<Variable>(name);
  if (!variant->IsExist()) return {};
  return {variant};
}

boost::shared_ptr<BootEntry> CreateBootEntry(uint16_t number) {
  return boost::make_shared<BootEntry>(number);
}

Common::Error CreateUnlistedEntry(const BootEntries& entries, boost::shared_ptr<BootEntry>& entry) {
  std::set<uint16_t> numbers;
  for (const auto& listed : entries) numbers.insert(listed->GetNumber());
  uint32_t free = 0;
  while (free <= UINT16_MAX && numbers.contains(uint16_t(free))) ++free;
  if (free > UINT16_MAX) return Common::Error(kHere.Stored(733), kNoFreeNumber);
  entry = CreateBootEntry(uint16_t(free));
  return Common::NoError;
}

std::u16string ListNumbers(const BootEntries& entries) {
  std::u16string text = u"(";
  for (const auto& entry : entries) {
    char16_t number[6];
    FormatDecimal16(number, entry->GetNumber(), kTerminate);
    text.append(number).append(u" ");
  }
  return text + u")";
}

}  // namespace Uefi
