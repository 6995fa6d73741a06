/*
 * Digest lists are signed with openssl, loaded by LoadChecksums and then asked about data through
 * IsHashValid. Failures are compared as numeric codes, whether they were returned or thrown. The
 * last test sets firmware variables instead and looks at what IsSecureBootEnforced makes of them.
 */
#include "loader/efi/signatures.h"

#include "core/file/memory_file.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/loader/efi/signed_list.h"

namespace {

using EfiLoader::DigestList;
using EfiLoader::LoadChecksums;

using SecureBoot = LoaderMachine;

bool IsListed(const std::string& data, const DigestList& list) {
  buf_ifile<char> stream(data.data(), uint32_t(data.size()));
  return EfiLoader::IsHashValid(stream, list);
}

// LoadChecksums may return its error or throw it. Throwing the returned one too brings both
// through ErrorOf to one code; 0 means that the list was taken.
uint32_t FailureOf(const std::string& text) {
  DigestList list;
  return ErrorOf([&] {
           const Common::Error error = LoadChecksums(text, list);
           if (error.Code() != 0) throw error;
         })
      .Code();
}

TEST(Signatures, EachKeyVerifiesAList) {
  const std::string two_digests = Sha256("other data") + Sha256("some data");
  DigestList list;
  EXPECT_EQ(LoadChecksums(Sign(Sha256(""), "rsa1"), list).Code(), 0u);
  EXPECT_EQ(LoadChecksums(Sign(two_digests, "rsa2"), list).Code(), 0u);
  EXPECT_EQ(LoadChecksums(Sign(Sha256("by DSA"), "dsa", "sha1"), list).Code(), 0u);
  // One digest, two and one more make 4: loading adds to the list and does not replace it.
  EXPECT_EQ(list.size(), 4u);
  for (const char* data : {"", "other data", "some data", "by DSA"})
    EXPECT_TRUE(IsListed(data, list)) << data;
  EXPECT_FALSE(IsListed("some Data", list));

  std::string changed = Sign(two_digests);
  // The new character is a hex digit as well, so the text keeps its form and just the signature no
  // longer fits.
  changed[3] = changed[3] == '1' ? '2' : '1';
  EXPECT_EQ(LoadChecksums(changed, list).Code(), 0x1480011u);
  EXPECT_EQ(LoadChecksums(Sign(two_digests, "rsa1", "sha1"), list).Code(), 0x1480011u);
  // Refused lists leave nothing behind.
  EXPECT_EQ(list.size(), 4u);
}

TEST(Signatures, ReadsOnlyListsInTheirForm) {
  const std::string digest = Sha256("some data").substr(0, 64);
  const std::string list = digest + "\n";
  // The marker's 15 characters and its line end make 16, so what remains is the signature in hex.
  const std::string signature = Sign(list).substr(list.size() + 16);
  const struct {
    const char* what;
    std::string text;
    uint32_t code;
  } cases[] = {
      {"Windows' line ends", Sign(digest + "\r\n"), 0},
      {"capital letters", Sign("ABCDEF "), 0},
      {"a letter too many", Sign("ABCDE "), 0},
      {"text behind the signature", Sign(list) + " more", 0},
      {"no digests", Sign(" "), 0},
      {"no marker", list + signature, 0x1480014},
      {"no signature", list + "BeginSignature:", 0x1480011},
      {"a marker behind a digest", Sign(digest), 0x1480014},
      {"a marker before the signature", list + "BeginSignature:" + signature, 0x1480014},
      {"a tab", Sign(digest + "\t" + digest + "\n"), 0x1480014},
      {"a sign", Sign("+1\n"), 0x1480014},
      {"a signature in other letters", list + "BeginSignature: xy", 0x1480014},
  };
  for (const auto& row : cases) EXPECT_EQ(FailureOf(row.text), row.code) << row.what;
}

TEST_F(SecureBoot, IsEnforcedUnlessTheFirmwareSaysNo) {
  // `none` stands for a variable that is not created. `zero` is built by length, because the
  // literal "\0" would give an empty string.
  const std::string none = "none", zero(1, '\0'), one = "\1";
  const struct {
    std::string setup_mode, secure_boot;
    bool enforced;
  } cases[] = {
      {zero, one, true},   {none, none, false}, {one, one, false},
      {zero, zero, false}, {zero, "\2", false}, {none, one, false},
      {zero, none, false}, {zero, "", false},   {zero + "more", one + std::string(2000, 'x'), true},
  };
  const auto set = [&](const char16_t* name, const std::string& value) {
    if (value != none) firmware.variables.all.push_back({name, efi::kGlobalVariableGuid, 6, value});
  };
  // Enforcement needs a first byte of 0 in SetupMode and of 1 in SecureBoot. What follows that
  // byte, even 2000 more, does not matter.
  for (const auto& row : cases) {
    firmware.variables.all.clear();
    set(u"SetupMode", row.setup_mode);
    set(u"SecureBoot", row.secure_boot);
    EXPECT_EQ(EfiLoader::IsSecureBootEnforced(), row.enforced) << &row - cases;
  }
  // A read that fails for another reason than a missing variable counts as enforced.
  firmware.runtime.GetVariable = [](const char16_t*, const efi::Guid*, uint32_t*, efi::Uintn*,
                                    void*) { return efi::kOutOfResources; };
  EXPECT_TRUE(EfiLoader::IsSecureBootEnforced());
}

}  // namespace
