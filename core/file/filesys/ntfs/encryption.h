#pragma once

#include <cstdint>
#include <vector>

namespace ntfs {

class BaseFileRecord;

// Tells whether there are keys. Encrypted files keep theirs, and directories whose new files become
// encrypted have some, too.
bool HasKeys(BaseFileRecord& record);
std::vector<uint8_t> ReadKeys(BaseFileRecord& record);

// Raises what reading an encrypted file ends in: "Access to the file is denied.", since there is no
// key to read it with, or "The file is corrupted." when the file doesn't tell of any keys.
[[noreturn]] void RefuseEncrypted(BaseFileRecord& record);

}  // namespace ntfs
