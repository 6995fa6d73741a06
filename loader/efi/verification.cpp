#include "loader/efi/verification.h"

#include "core/common/file_errors.h"
#include "core/file/gzip_format.h"
#include "core/file/gzip_input.h"
#include "core/file/xz_input.h"
#include "core/ramdisk/node_format.h"
#include "core/ramdisk/ramdisk_processor.h"
#include "loader/efi/errors.h"
#include "loader/efi/firmware.h"
#include "loader/efi/signatures.h"

namespace EfiLoader {
namespace {

using namespace std::string_view_literals;

// Kernels look for this mark at the end of all RAM disks, where up to three bytes may follow it.
// They cut off as many bytes as it says, listed RAM disks too, and take them for options.
constexpr std::string_view kBootOptionsMark = "#BOOTCONFIG\n";

class RamDiskFileFilter : public LinuxEx::InputFilter {
 public:
  // `ended` tells whether the last member was a trailer.
  explicit RamDiskFileFilter(bool& ended) : ended_(ended) {}

  Common::Error operator()(const LinuxEx::Node& node) override {
    ended_ = node.name == LinuxEx::kTrailerName;
    const bool is_directory = node.type == LinuxEx::NodeType::Directory;
    if (!is_directory && (node.type != LinuxEx::NodeType::File || node.mode & 0111))
      return Common::Error(kConfigSource.Stored(367), kWrongNode);

    std::string_view path = node.name;
    while (path.starts_with("/") || path.starts_with("./")) path.remove_prefix(path.find('/') + 1);
    if (path.starts_with("ConfigurationFiles/") || (is_directory && path == "ConfigurationFiles"))
      return Common::Error(kConfigSource.Stored(374), kConfigurationFiles);
    if (path.find("..") != path.npos)
      return Common::Error(kConfigSource.Stored(377), kRelativePath);
    // Kernels themselves run the code in these tables.
    if (path.starts_with("kernel/firmware/acpi/"))
      return Common::Error(kConfigSource.Stored(367), kWrongNode);
    return Common::NoError;
  }

 private:
  bool& ended_;
};

// A kernel unpacks everything that lies in the file, not only what our streams deliver.
void VerifyContents(ri_file& file) try {
  const auto check = [](bool sound) {
    if (!sound)
      throw Common::Error(kConfigSource.Stored(435, "VerifyContents"), Common::kFileCorrupted);
  };
  char start[6];
  uint32_t got = 0;
  file.Rewind();
  file.Read(start, sizeof(start), &got);
  check(got == sizeof(start));
  file.Rewind();
  const std::string_view magic(start, sizeof(start));

  std::unique_ptr<unpacking_file> packed;
  size_t trailer_size = 0;
  if (magic.starts_with("\x1F\x8B")) {
    // Kernels know of no other optional field than the name, and would take it for packed data.
    check((start[offsetof(GzipHeader, flags)] & ~kGzipName) == 0);
    packed.reset(InputZStream(&file));
    trailer_size = sizeof(GzipTrailer);
  } else if (magic ==
             "\xFD"
             "7zXZ\0"sv) {
    packed.reset(InputXZStream(&file));
  } else {
    check(magic == LinuxEx::kNodeMagic);
  }

  i_file* archive = &file;
  if (packed) archive = packed.get();
  const auto processor = LinuxEx::RamdiskProcessor::Create(archive, nullptr, true);
  bool ended = false;
  processor->SetFilter(std::make_unique<RamDiskFileFilter>(ended));
  processor->Commit(false, false);
  // Up to a trailer kernels join hard links, also with those of the next RAM disk: its programs
  // would share their content with data in here.
  check(ended);
  if (!packed) return;

  check(packed->ReachedEnd());
  const uint64_t end = file.SeekCur(-int64_t(packed->UnusedInput())) + trailer_size;
  check(end <= file.GetSize());
  file.Seek(end);
  check(LinuxEx::SkipableIFile(&file).SkipZeros() == file.GetSize() - end);

  // Plain archives have no room for the mark.
  char last[kBootOptionsMark.size() + 3];
  file.SeekEnd(-int64_t(sizeof(last)));
  file.Read(last, sizeof(last));
  const std::string_view ending(last, sizeof(last));
  check(ending.find(kBootOptionsMark) == ending.npos);
} catch (const Common::Error& error) {
  // The file is in memory, so where reading it fails, something is missing.
  if (error.Code() != Common::kReadFailed.code && error.Code() != Common::kEndOfFile.code) throw;
  throw Common::Error(kConfigSource.Stored(435), Common::kFileCorrupted, error);
}

}  // namespace

bool VerifySignature(ri_file& kernel, const std::vector<std::unique_ptr<ri_file>>& ram_disks,
                     const std::vector<std::unique_ptr<ri_file>>& digest_lists) {
  const auto at = [](uint32_t line) { return kConfigSource.Stored(line, "VerifySignature"); };
  DigestList digests;
  for (const auto& file : digest_lists) {
    const uint64_t size = file->GetSize();
    const auto text = AllocateBuffer(size, at(509), kNoMemory);
    uint32_t got = 0;
    file->Read(text.get(), uint32_t(size), &got);
    if (file->HasError()) throw Common::Error(at(514), kFileNotRead, file->TakeError());
    if (got != size) throw Common::Error(at(517), kWrongSize);
    const Common::Error error = LoadChecksums({reinterpret_cast<char*>(text.get()), got}, digests);
    if (error.Code() != 0) throw Common::Error(at(522), kWrongSignature, error);
  }
  if (!IsHashValid(kernel, digests)) throw Common::Error(at(528), kWrongKernel);
  bool all_listed = true;
  for (const auto& file : ram_disks) {
    if (IsHashValid(*file, digests)) continue;
    VerifyContents(*file);
    all_listed = false;
  }
  return all_listed;
}

}  // namespace EfiLoader
