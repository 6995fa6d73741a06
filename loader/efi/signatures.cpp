#include "loader/efi/signatures.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <algorithm>
#include <memory>

#include "core/bootvars/variable.h"
#include "core/common/text.h"
#include "loader/efi/errors.h"
#include "loader/efi/firmware.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/signatures"};

constexpr std::string_view kMarker = "BeginSignature:";
constexpr std::string_view kWhiteSpace = " \n\r";

constexpr uint32_t kReadSize = 32 * 1024;

using namespace std::string_view_literals;

// The public keys that the build was given, in the order in which they are tried.
constexpr std::string_view kPublicKeys[] = {
#include "public_keys.inc"
};

using Bytes = const unsigned char*;

template <auto Function>
struct Deleter {
  void operator()(auto* object) const { Function(object); }
};
using DigestContext = std::unique_ptr<EVP_MD_CTX, Deleter<EVP_MD_CTX_free>>;
using PublicKey = std::unique_ptr<EVP_PKEY, Deleter<EVP_PKEY_free>>;

DigestContext StartDigest(const EVP_MD* kind, const Common::ErrorLocation& at) {
  DigestContext context(EVP_MD_CTX_new());
  if (!context || EVP_DigestInit_ex(context.get(), kind, nullptr) != 1)
    throw Common::Error(at, kNoMemory);
  return context;
}

bool IsSignedWith(std::string_view key, std::string_view data, std::string_view signature) {
  auto encoded = reinterpret_cast<Bytes>(key.data());
  const PublicKey decoded(d2i_PUBKEY(nullptr, &encoded, long(key.size())));
  if (!decoded) return false;
  const bool is_dsa = EVP_PKEY_get_base_id(decoded.get()) == EVP_PKEY_DSA;
  const DigestContext context =
      StartDigest(is_dsa ? EVP_sha1() : EVP_sha256(), kHere.Stored(120, "SignChecker"));
  return EVP_DigestUpdate(context.get(), data.data(), data.size()) == 1 &&
         EVP_VerifyFinal(context.get(), reinterpret_cast<Bytes>(signature.data()),
                         unsigned(signature.size()), decoded.get()) == 1;
}

// Each variable has one byte that counts. A firmware that can't tell it may well enforce.
bool VariableIs(const char16_t* name, uint8_t value) {
  Uefi::Variable variable(name);
  const Common::Error error = variable.Load();
  if (error.Code() == Uefi::kNotFound.code) return false;
  if (error.Code() != 0) return true;
  return !variable.GetValue().empty() && variable.GetValue()[0] == value;
}

// Answers nothing behind the last token.
std::string_view NextToken(std::string_view text, size_t& position) {
  const size_t start = text.find_first_not_of(kWhiteSpace, position);
  if (start == text.npos) return {};
  position = std::min(text.find_first_of(kWhiteSpace, start), text.size());
  return text.substr(start, position - start);
}

std::string ConvertToBinary(std::string_view token) {
  std::string bytes;
  for (size_t i = 0; i + 1 < token.size(); i += 2) {
    const uint8_t high = DigitValue(uint8_t(token[i])), low = DigitValue(uint8_t(token[i + 1]));
    if (high > 15 || low > 15) throw Common::Error(kHere.Stored(36), kWrongText);
    bytes += char(high << 4 | low);
  }
  return bytes;
}

}  // namespace

bool IsSecureBootEnforced() {
  return VariableIs(u"SetupMode", 0) && VariableIs(u"SecureBoot", 1);
}

Common::Error LoadChecksums(std::string_view text, DigestList& list) {
  const size_t marker = text.find(kMarker);
  if (marker == text.npos) throw Common::Error(kHere.Stored(62, "ParseSignaturesFile"), kWrongText);
  size_t position = marker + kMarker.size();
  const std::string signature = ConvertToBinary(NextToken(text, position));
  DigestList digests;
  position = 0;
  for (std::string_view token; (token = NextToken(text, position)) != kMarker && !token.empty();)
    digests.push_back(ConvertToBinary(token));

  const auto verifies = [&](std::string_view key) {
    return IsSignedWith(key, text.substr(0, marker), signature);
  };
  if (std::ranges::none_of(kPublicKeys, verifies))
    return Common::Error(kHere.Stored(191), kWrongSignature);
  list.insert(list.end(), digests.begin(), digests.end());
  return Common::NoError;
}

bool IsHashValid(i_file& stream, const DigestList& list) {
  const auto at = [](uint32_t line) { return kConfigSource.Stored(line, "IsHashValid"); };
  const DigestContext context = StartDigest(EVP_sha256(), at(328));
  const auto buffer = AllocateBuffer(kReadSize, at(328), kNoMemory);
  uint32_t got;
  do {
    got = 0;
    stream.Read(buffer.get(), kReadSize, &got);
    if (stream.HasError()) throw Common::Error(at(335), kFileNotRead, stream.TakeError());
    EVP_DigestUpdate(context.get(), buffer.get(), got);
  } while (got != 0);
  std::string digest(EVP_MAX_MD_SIZE, '\0');
  unsigned size = 0;
  EVP_DigestFinal_ex(context.get(), reinterpret_cast<unsigned char*>(digest.data()), &size);
  digest.resize(size);
  return std::ranges::find(list, digest) != list.end();
}

}  // namespace EfiLoader
