/*
 * Kernels, ram disks and signed digest lists are made as strings, wrapped into memory streams and
 * handed to VerifySignature. Whatever it throws becomes a list of codes, and an empty list means
 * that everything passed. The first test decides by digests; the second leaves the ram disk
 * unlisted, so that its contents decide.
 */
#include "loader/efi/verification.h"

#include "core/file/memory_file.h"
#include "tests/core/ramdisk/archives.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/loader/efi/signed_list.h"

namespace {

using namespace std::string_literals;
using Simulated::RunCommand;

using Files = std::vector<std::unique_ptr<ri_file>>;

Files Streams(const std::vector<std::string>& contents) {
  Files files;
  // The size goes along because archives and packed files contain zero bytes.
  for (const std::string& content : contents)
    files.push_back(std::make_unique<buf_ifile<char>>(content.data(), uint32_t(content.size())));
  return files;
}

const std::string kKernel = "a kernel";

std::vector<uint32_t> Verify(const std::string& kernel, const std::vector<std::string>& ram_disks,
                             const std::vector<std::string>& lists) {
  return Codes(ErrorOf([&] {
    // The streams and the copy of `kernel` are temporaries. They live until this whole statement
    // ends, and so through the call.
    EfiLoader::VerifySignature(*Streams({kernel})[0], Streams(ram_disks), Streams(lists));
  }));
}

using Failure = std::vector<uint32_t>;

TEST(Verification, KernelsAndListedRamDisksPassByTheirDigests) {
  const std::string digests = Sign(Sha256(kKernel));
  const std::string disk = "anything at all";
  const std::string disk_digests = Sign(Sha256(disk), "rsa2");
  EXPECT_EQ(Verify(kKernel, {}, {digests}), Failure{});
  // The digests of both lists count together, although different keys signed them, and one digest
  // serves two equal disks.
  EXPECT_EQ(Verify(kKernel, {disk, disk}, {digests, disk_digests}), Failure{});
  EXPECT_EQ(Verify(kKernel, {disk}, {digests}), Failure{0x4000D});
  // The listed disk does not help a kernel that differs in one letter.
  EXPECT_EQ(Verify("A kernel", {disk}, {digests, disk_digests}), Failure{0x1480012});
  EXPECT_EQ(Verify(kKernel, {}, {}), Failure{0x1480012});
  // The kernel is listed in the first list, yet a second list with a bad signature fails the whole
  // call.
  EXPECT_EQ(Verify(kKernel, {}, {digests, Sha256(disk) + "BeginSignature: 00"}),
            (Failure{0x1480011, 0x1480011}));
}

TEST(Verification, OtherRamDisksHoldPlainData) {
  // Just the kernel's digest is listed, so each ram disk below has to pass by what it contains.
  const std::string digests = Sign(Sha256(kKernel));
  // The mode is set explicitly, as the umask would otherwise have a say in it. Mode 644 lets
  // nobody execute the file.
  const std::string plain = Archive("mkdir -p a/b && seq 9999 >a/b/c && chmod 644 a/b/c");
  const std::string program = Archive("touch program && chmod 755 program");
  const std::string gzip = RunCommand("gzip", plain), xz = RunCommand("xz --check=crc32", plain);
  // 1001 is no multiple of 4, so padding of uneven length is covered too.
  const std::string zeros(1001, '\0'), trailer = Member("TRAILER!!!");
  // Byte 3 of a gzip header holds the flags, and 4 announces an extra field. It follows the ten
  // fixed bytes and starts with its two-byte length, here 0. The check with gzip shows that the
  // file is still valid, so a refusal is not due to damage.
  std::string extra_field = gzip;
  extra_field[3] = 4;
  extra_field.insert(10, 2, '\0');
  ASSERT_EQ(RunCommand("gzip -dc", extra_field), plain);
  // An archive stored as it is, then an empty block that ends with the mark's beginning. The rest
  // takes the place of checksum and size.
  const std::string marked = gzip.substr(0, 10) + "\0\x7C\0\x83\xFF"s + trailer +
                             "%\xC2\x31\t\0\0\0\xC0 \b\xDE#BOOTCONFIG\n"s;

  // Code 0x1480013 goes to entries that are not plain data: mode 0100654, for example, lets the
  // group execute. Code 0x4000D goes to files whose form is not accepted, such as a packed archive
  // with anything but zeros behind it. The 12-byte mark of boot options is refused with three
  // zeros behind it and passes with four, so it counts within the last 15 bytes.
  const struct {
    const char* what;
    std::string file;
    uint32_t code;
  } cases[] = {
      {"a plain archive", plain, 0},
      {"two of them", plain + plain, 0},
      {"a gzip file", gzip, 0},
      {"a gzip file with a name", RunCommand("cat >name && gzip -c name", plain), 0},
      {"an xz file", xz, 0},
      {"gzip and zeros", gzip + zeros, 0},
      {"xz and zeros", xz + zeros, 0},
      {"the name ConfigurationFiles", Member("ConfigurationFiles") + trailer, 0},
      {"a deeper ConfigurationFiles", Member("a/ConfigurationFiles/x") + trailer, 0},

      {"a program", program, 0x1480013},
      {"a program that some may execute", Member("x", "", 0100654), 0x1480013},
      {"a symbolic link", Archive("ln -s a b"), 0x1480013},
      {"a pipe", Archive("mkfifo a"), 0x1480013},
      {"a device", Member("a", "", 0020644), 0x1480013},
      {"ConfigurationFiles", Archive("mkdir ConfigurationFiles"), 0x148001B},
      {"a file there", Member(".//./ConfigurationFiles/x"), 0x148001B},
      {"..", Member("a/../../b"), 0x148001C},
      {"dots in a name", Archive("touch a..b && chmod 644 a..b"), 0x148001C},

      {"a table that kernels run", Member("kernel/firmware/acpi/a.aml"), 0x1480013},

      {"a program in a second archive", plain + program, 0x1480013},
      {"a program packed with it", RunCommand("gzip", plain + program), 0x1480013},
      {"a program behind gzip", gzip + program, 0x4000D},
      {"a program behind xz", xz + program, 0x4000D},
      {"a program behind gzip and zeros", gzip + zeros + program, 0x4000D},
      {"a packed program behind gzip", gzip + RunCommand("gzip", program), 0x4000D},
      {"a packed program behind xz", xz + RunCommand("xz", program), 0x4000D},
      {"an optional field that kernels unpack", extra_field, 0x4000D},
      {"the mark of boot options", marked + "\0\0\0"s, 0x4000D},
      {"the mark where no kernel looks", marked + "\0\0\0\0"s, 0},

      {"nothing", "", 0x4000D},
      {"five bytes", "07070", 0x4000D},
      {"another file", "other data", 0x4000D},
      {"an archive with checksums", "070702" + plain.substr(6), 0x4000D},
      {"cut gzip data", gzip.substr(0, gzip.size() - 9), 0x4000D},
      {"a cut gzip trailer", gzip.substr(0, gzip.size() - 1), 0x4000D},
      {"a cut gzip header", gzip.substr(0, 7), 0x4000D},
      {"cut xz data", xz.substr(0, xz.size() - 1), 0x4000D},
      {"a cut archive", plain.substr(0, 200), 0x4000D},
      {"an archive that goes on in the next file", plain + Member("a"), 0x4000D},
  };
  for (const auto& row : cases) {
    const Failure codes = Verify(kKernel, {row.file}, {digests});
    // A pass gives no codes and so has no element 0 to read. Of several codes the first is
    // compared.
    EXPECT_EQ(codes.empty() ? 0 : codes[0], row.code) << row.what;
  }
}

}  // namespace
