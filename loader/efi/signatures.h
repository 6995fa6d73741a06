#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/file/file.h"

// What may start under Secure Boot stands in digest lists: texts of SHA-256 digests, the word
// "BeginSignature:", and the signature of everything before that word.
namespace EfiLoader {

bool IsSecureBootEnforced();

using DigestList = std::vector<std::string>;  // as bytes

// Adds a file's digests when one of the built-in keys verifies it. A wrong signature is returned;
// a text in another form is thrown.
Common::Error LoadChecksums(std::string_view text, DigestList& list);

// Tells whether the list has the digest of what is left of the stream.
bool IsHashValid(i_file& stream, const DigestList& list);

}  // namespace EfiLoader
