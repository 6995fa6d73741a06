#pragma once

namespace ntfs {

class BaseFileRecord;

// Raises what reading an encrypted file ends in: "Access to the file is denied.", since there is no
// key to read it with, or "The file is corrupted." when the file doesn't tell of any keys.
[[noreturn]] void RefuseEncrypted(BaseFileRecord& record);

}  // namespace ntfs
