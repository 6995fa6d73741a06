#pragma once

#include <cstddef>

#include "core/common/allocation_guard.h"
#include "core/common/error.h"

// Failures of the resize engine. Their codes are 0x70000 and a number.
namespace resizer {

// A mistake of the caller, which comes with a text of its own each time.
inline constexpr Common::Failure kInternalError{0x70001, nullptr};
inline constexpr Common::Failure kNotEnoughMemory{0x70002, u"Not enough memory."};
inline constexpr Common::Failure kReadFailed{0x70003, u"Read error."};
inline constexpr Common::Failure kWriteFailed{0x70004, u"Write error."};
inline constexpr Common::Failure kInvalidFormat{0x70005, u"Invalid format."};
inline constexpr Common::Failure kInvalidPartitionSize{0x70006, u"Invalid partition size."};
inline constexpr Common::Failure kResizeImpossible{0x70008, u"Resizing is unavailable."};
inline constexpr Common::Failure kLabelFailed{0x70009, u"Cannot set volume label."};
inline constexpr Common::Failure kSnapshotFailed{0x70021, u"Failed to create volume snapshot."};
inline constexpr Common::Failure kCanceled{0x70022, u"Operation canceled."};
inline constexpr Common::Failure kLimitOf32Bit{0x70026,
                                               u"File system is too large for 32-bit version."};
inline constexpr Common::Failure kSectorSizeMismatch{0x7002D, u"Sector size mismatch."};

// Gives the error with the number: success for 0, and an internal error for a number without a
// text.
Common::Error DecodeResizerError(uint32_t number);

// Callers tell these kinds of failures apart by type.

struct NotEnoughMemory : Common::Error {
  explicit NotEnoughMemory(const Common::ErrorLocation& at) : Error(at, kNotEnoughMemory) {}
};
struct Canceled : Common::Error {
  explicit Canceled(const Common::ErrorLocation& at) : Error(at, kCanceled) {}
};
struct InvalidFileSystem : Common::Error {
  explicit InvalidFileSystem(const Common::ErrorLocation& at) : Error(at, kInvalidFormat) {}
};
struct InvalidPartitionSize : Common::Error {
  explicit InvalidPartitionSize(const Common::ErrorLocation& at)
      : Error(at, kInvalidPartitionSize) {}
};
struct ResizeImpossible : Common::Error {
  explicit ResizeImpossible(const Common::ErrorLocation& at) : Error(at, kResizeImpossible) {}
};
// The job would need to move the file system's data. Catch it before ResizeImpossible.
struct ResizeRequired : ResizeImpossible {
  using ResizeImpossible::ResizeImpossible;
};
struct LimitOf32Bit : Common::Error {
  explicit LimitOf32Bit(const Common::ErrorLocation& at) : Error(at, kLimitOf32Bit) {}
};
struct UnableToSetVolumeLabel : Common::Error {
  explicit UnableToSetVolumeLabel(const Common::ErrorLocation& at) : Error(at, kLabelFailed) {}
};
// The file system is known by its mark, but not sound.
struct ErrorInSuperblock : Common::Error {
  using Error::Error;
  uint32_t file_system_type = 0;
};

// Answers the size as a `size_t`. When that can't tell it, nobody has so much memory, and it's
// raised.
size_t CheckMemorySize(uint64_t size, const Common::ErrorLocation& at);

// Gives "Sector size mismatch.", with the name of the file system's type.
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
