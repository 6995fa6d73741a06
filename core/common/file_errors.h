#pragma once

#include "core/common/error.h"

// Failures of file and stream operations, shared by the whole system.
namespace Common::inline Vantrel {

inline constexpr Failure kReadFailed{0x40001, u"Error occurred while reading the file."};
inline constexpr Failure kEndOfFile{0x40002, u"The end of the file has been reached."};
inline constexpr Failure kWriteFailed{0x40003, u"Error occurred while writing the file."};
inline constexpr Failure kDiskFull{0x40004, u"The disk is full."};
inline constexpr Failure kSeekFailed{0x40005, u"Error occurred while searching in the file."};
inline constexpr Failure kNotEnoughMemory{0x40006, u"Not enough memory to complete the operation."};
inline constexpr Failure kOpenFailed{0x40007, u"Error occurred while opening the file."};
inline constexpr Failure kDeleteFailed{0x40008, u"Error occurred while deleting the file."};
inline constexpr Failure kRenameFailed{0x40009, u"Error occurred while renaming the file."};
inline constexpr Failure kCreateFailed{0x4000A, u"Error occurred while creating the file."};
inline constexpr Failure kReadOnly{0x4000C, u"The file is read-only."};
inline constexpr Failure kFileCorrupted{0x4000D, u"The file is corrupted."};
inline constexpr Failure kNotSupported{0x4000E, u"The operation is not supported."};
inline constexpr Failure kCanceled{0x4000F, u"Canceled."};
inline constexpr Failure kDeviceBusy{0x40010, u"The device is busy."};
inline constexpr Failure kFileNotFound{0x40011, u"The specified file does not exist."};
inline constexpr Failure kAlreadyExists{0x40013, u"The file (folder) already exists."};
inline constexpr Failure kAccessDenied{0x40014, u"Access to the file is denied."};
inline constexpr Failure kLockFailed{0x40017, u"Failed to lock the file."};
inline constexpr Failure kBackupFailed{0x40019, u"Error occurred while backing up."};
inline constexpr Failure kDecipherFailed{0x4001B, u"Error occurred while deciphering."};
inline constexpr Failure kInvalidUsage{0x4001F, u"Invalid usage."};
inline constexpr Failure kUnsupportedFileType{0x40021, u"Unsupported file type."};

// Raises the failure unless something holds that holds for all sound data. Callers needn't name the
// namespace: the location brings it.
inline void Require(bool holds, const ErrorLocation& at, const Failure& failure = kFileCorrupted) {
  if (!holds) throw Error(at, failure);
}

}  // namespace Common::inline Vantrel
