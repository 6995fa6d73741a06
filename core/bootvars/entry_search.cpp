#include "core/bootvars/entry_search.h"

#include <algorithm>
#include <iterator>

#include "core/bootvars/boot_entries_enumerator.h"
#include "core/bootvars/boot_order.h"
#include "core/common/text.h"

namespace Uefi {
namespace {

constexpr Common::SourceFile kHere{0xCE85909AB696A794, "core/grub_parser/uefi_bootvars/utils"};
constexpr Common::Failure kSearchFailed{kNotFound.code, nullptr};  // the cause tells why

template <typename Value>
using Getter = Common::Error (LoadOptions::*)(Value&) const;

// Tells whether both can be read and are the same.
template <typename Value>
bool Agree(const LoadOptions& one, const LoadOptions& other, Getter<Value> get) {
  Value value{};
  Value other_value{};
  return (one.*get)(value).Code() == 0 && (other.*get)(other_value).Code() == 0 &&
         value == other_value;
}

bool HaveSamePath(const LoadOptions& one, const LoadOptions& other) {
  std::u16string path;
  std::u16string other_path;
  if (one.GetPath(path).Code() != 0 || other.GetPath(other_path).Code() != 0) return false;
  Common::ToUpper(path);
  Common::ToUpper(other_path);
  return path == other_path;
}

}  // namespace

Common::Error FindBootEntryByAdditionalInfo(const Bytes& bytes,
                                            boost::shared_ptr<BootEntry>& entry) {
  boost::shared_ptr<BootOrder> order;
  const Common::Error error = CreateBootOrder(order);
  if (error.Code() != 0) return error;
  const auto found = std::find_if(order->Begin(), order->End(), [&](const auto& candidate) {
    Bytes info;
    return candidate->GetAdditionalInfo(info).Code() == 0 && Contains(info, bytes);
  });
  if (found == order->End()) {
    return CreateNotFoundError(kHere.Stored(219), std::u16string(bytes.begin(), bytes.end()));
  }
  entry = *found;
  return Common::NoError;
}

Common::Error FindBootEntryByLoadOptions(const LoadOptions& wanted,
                                         boost::shared_ptr<BootEntry>& entry) {
  boost::shared_ptr<BootEntriesEnumerator> existing;
  const Common::Error error = CreateBootEntriesEnumerator(existing);
  if (error.Code() != 0) return Common::Error(kHere.Stored(162), kSearchFailed, error);
  const auto found = std::find_if(existing->Begin(), existing->End(), [&](const auto& candidate) {
    boost::shared_ptr<LoadOptions> options;
    return candidate->GetLoadOptions(options).Code() == 0 &&
           MatchLoadOptionsStrict(*options, wanted);
  });
  if (found == existing->End()) {
    std::u16string path;
    wanted.GetPath(path);
    return CreateNotFoundError(kHere.Stored(180), path);
  }
  entry = *found;
  return Common::NoError;
}

Common::Error FindBootEntriesByLoadOptionsTemplate(const LoadOptions& wanted,
                                                   BootEntries& entries) {
  boost::shared_ptr<BootEntriesEnumerator> existing;
  const Common::Error error = CreateBootEntriesEnumerator(existing);
  if (error.Code() != 0) return Common::Error(kHere.Stored(139), kSearchFailed, error);
  std::copy_if(
      existing->Begin(), existing->End(), std::back_inserter(entries), [&](const auto& candidate) {
        boost::shared_ptr<LoadOptions> options;
        return candidate->GetLoadOptions(options).Code() == 0 && MatchLoadOptions(*options, wanted);
      });
  return Common::NoError;
}

bool MatchLoadOptions(const LoadOptions& candidate, const LoadOptions& wanted) {
  std::u16string path;
  uint32_t type;
  const bool has_path = wanted.GetPath(path).Code() == 0;
  const bool has_partition = wanted.GetDiskType(type).Code() == 0;
  if (has_path && !HaveSamePath(candidate, wanted)) return false;
  if (!has_partition) return has_path;
  return Agree(candidate, wanted, &LoadOptions::GetPartitionGUID) ||
         (Agree(candidate, wanted, &LoadOptions::GetNtSignature) &&
          Agree(candidate, wanted, &LoadOptions::GetPartitionNumber));
}

bool MatchLoadOptionsStrict(const LoadOptions& candidate, const LoadOptions& wanted) {
  std::u16string path;
  uint32_t type;
  return wanted.GetPath(path).Code() == 0 && wanted.GetDiskType(type).Code() == 0 &&
         MatchLoadOptions(candidate, wanted);
}

}  // namespace Uefi
