#pragma once

#include "core/common/allocation_guard.h"
#include "core/common/error.h"

// Failures of the resize engine. Their codes are 0x70000 and a number.
namespace resizer {

inline constexpr Common::Failure kInvalidFormat{0x70005, u"Invalid format."};
inline constexpr Common::Failure kInvalidPartitionSize{0x70006, u"Invalid partition size."};
inline constexpr Common::Failure kSnapshotFailed{0x70021, u"Failed to create volume snapshot."};

// The error with the number; success for 0, and an internal error for a number without a text.
Common::Error DecodeResizerError(uint32_t number);

// Internal errors are mistakes of a caller.
constexpr uint32_t kInternalError = 0x70001;

// Kinds of failures that callers tell apart by type.

struct NotEnoughMemory : Common::Error {
  explicit NotEnoughMemory(const Common::ErrorLocation& at);
};
struct Canceled : Common::Error {
  explicit Canceled(const Common::ErrorLocation& at);
};
struct InvalidFileSystem : Common::Error {
  explicit InvalidFileSystem(const Common::ErrorLocation& at) : Error(at, kInvalidFormat) {}
};
struct InvalidPartitionSize : Common::Error {
  explicit InvalidPartitionSize(const Common::ErrorLocation& at)
      : Error(at, kInvalidPartitionSize) {}
};
struct ResizeImpossible : Common::Error {
  explicit ResizeImpossible(const Common::ErrorLocation& at);
};
// The job would need to move the file system's data. Catch it before ResizeImpossible.
struct ResizeRequired : ResizeImpossible {
  using ResizeImpossible::ResizeImpossible;
};
struct LimitOf32Bit : Common::Error {
  explicit LimitOf32Bit(const Common::ErrorLocation& at);
};
struct UnableToSetVolumeLabel : Common::Error {
  explicit UnableToSetVolumeLabel(const Common::ErrorLocation& at);
};
// The file system is known by its mark, but not sound.
struct ErrorInSuperblock : Common::Error {
  using Error::Error;
  uint32_t file_system_type = 0;
};

// "Sector size mismatch.", with the name of the file system's type.
Common::Error CreateSectorSizeMismatch(const Common::ErrorLocation& at, uint32_t source_size,
                                       uint32_t target_size, uint32_t file_system_type);

// While it lives, exhausted memory raises NotEnoughMemory.
class ResizerAllocationGuard : Common::AllocationGuard {
 public:
  ResizerAllocationGuard() : AllocationGuard(Handler) {}

 private:
  [[noreturn]] static void Handler();
};

}  // namespace resizer
