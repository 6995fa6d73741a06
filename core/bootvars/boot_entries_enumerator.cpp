#include "core/bootvars/boot_entries_enumerator.h"

#include <algorithm>
#include <boost/make_shared.hpp>
#include <vector>

#include "core/bootvars/boot_order.h"
#include "core/common/text.h"
#include "platform/system.h"

namespace Uefi {
namespace {

constexpr Common::SourceFile kHere{0x8737F220A9256044,
                                   "core/grub_parser/uefi_bootvars/boot_enum_uefi"};

// This is far more than any firmware has room for: one that gets here goes round in circles.
constexpr uint32_t kMostVariables = 0x10000;

// Appends the number in each name like "Boot000A". Answers what ended the walk, which is kNotFound
// behind the last variable.
efi::Status CollectNumbers(std::vector<uint16_t>& numbers) {
  std::vector<char16_t> name(1024);  // each call goes on from the name that it finds here
  efi::Guid vendor{};
  for (uint32_t calls = 0; calls < kMostVariables; ++calls) {
    auto size = efi::Uintn(name.size() * sizeof(char16_t));
    const efi::Status status =
        Platform::runtime_services->GetNextVariableName(&size, name.data(), &vendor);
    if (status == efi::kBufferTooSmall && size / sizeof(char16_t) > name.size()) {
      name.resize(size / sizeof(char16_t));
      continue;
    }
    if (status != efi::kSuccess) return status;
    const std::u16string text(name.begin(), std::find(name.begin(), name.end(), u'\0'));
    uint64_t number;
    if (text.find(u"Boot") != text.npos && ParseNumber(number, text.substr(4, 4).c_str(), 16)) {
      numbers.push_back(uint16_t(number));
    }
  }
  return efi::kDeviceError;
}

}  // namespace

Common::Error BootEntriesEnumerator::Obtain() {
  if (!IsBootOrderAvailable()) return Common::Error(kHere.Stored(47), kNotImplemented);
  std::vector<uint16_t> numbers;
  const efi::Status end = CollectNumbers(numbers);
  entries_.clear();
  for (const uint16_t number : numbers) {
    const auto entry = CreateBootEntry(number);
    if (entry->IsExist()) entries_.push_back(entry);
  }
  return end == efi::kNotFound ? Common::NoError : GetUefiErrorFromEfiStatus(end, {});
}

Common::Error BootEntriesEnumerator::CreateNew(boost::shared_ptr<BootEntry>& entry) {
  const Common::Error error = Obtain();
  if (error.Code() != 0) return Common::Error(kEntriesSource.Stored(728), kNoFreeNumber, error);
  return CreateUnlistedEntry(entries_, entry);
}

Common::Error BootEntriesEnumerator::ToString(std::u16string& text) {
  const Common::Error error = Obtain();
  if (error.Code() == 0) text += ListNumbers(entries_);
  return error;
}

Common::Error CreateBootEntriesEnumerator(boost::shared_ptr<BootEntriesEnumerator>& enumerator) {
  enumerator = boost::make_shared<BootEntriesEnumerator>();
  return enumerator->Obtain();
}

}  // namespace Uefi
