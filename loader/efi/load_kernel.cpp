#include "loader/efi/load_kernel.h"

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/common/guid.h"
#include "core/common/message.h"
#include "core/common/text.h"
#include "core/fdisk/partition_search.h"
#include "core/file/filesys/mount/factories.h"
#include "core/file/memory_file.h"
#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/linux_boot.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/signatures.h"
#include "loader/efi/verification.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/load_kernel"};

constexpr uint32_t kHighestAddress = 0x80000000;

// An archive begins at a multiple of 4, where kernels look for a plain one, and behind four zeros:
// they end data packed by LZ4, for which kernels would take the next file else. Every other file
// follows its predecessor directly: it may be the next piece of one archive.
constexpr uint32_t kArchiveAlignment = 4;
constexpr uint32_t kEndMark = 4;

using namespace std::string_view_literals;

// The archives that kernels unpack begin like this: plain ones, then those packed by gzip, bzip2,
// lzma, xz, lzo, lz4 and zstd.
constexpr std::string_view kArchiveStarts[] = {
    "070701"sv,  "070702"sv,           "\x1F\x8B\x08"sv,     "BZh"sv, "\x5D\0\0"sv, "\xFD\x37zXZ"sv,
    "\x89LZO"sv, "\x02\x21\x4C\x18"sv, "\x28\xB5\x2F\xFD"sv,
};

bool BeginsArchive(ri_file& file) {
  char start[6];
  uint32_t got = 0;
  file.Read(start, sizeof(start), &got);
  file.Rewind();
  return std::ranges::any_of(kArchiveStarts, [&](std::string_view archive) {
    return std::string_view(start, got).starts_with(archive);
  });
}

// Makes a RAM disk that a kernel unpacks to nothing.
PageAlignedMemory MakeEmptyRamDisk() {
  PageAlignedMemory memory(kEndMark + kReadingRoom, kHighestAddress);
  memset(memory.Data(), 0, kEndMark);
  return memory;
}

template <typename Number>
Number RoundUp(Number number, uint32_t unit) {
  return (number + unit - 1) / unit * unit;
}

}  // namespace

// ---- The element

LoadKernel::LoadKernel(const xml_node& element)
    : element_(element), arguments_(GetKernelArguments()) {}

std::string LoadKernel::GetKernelArguments() const {
  const xml_node* kernel = element_.FindChild("Kernel");
  Require(kernel != nullptr, kConfigSource.Stored(606), kBadConfiguration);
  return WideToNarrow(kernel->GetAttribute("Arguments", u""));
}

efi::Guid LoadKernel::GetPartitionGuid() const {
  efi::Guid guid{};
  const xml_node* place = element_.FindChild("GPT");
  if (!place || !place->attributes.contains("Guid")) return guid;
  Require(Common::StringToGuid(place->GetAttribute("Guid", u"").c_str(), guid),
          kConfigSource.Stored(704), kBadConfiguration);
  return guid;
}

std::vector<std::u16string> LoadKernel::GetFilePathes(const char* name) const {
  std::vector<std::u16string> paths;
  for (const auto& child : element_.children) {
    if (child->name != name) continue;
    const auto path = child->attributes.find("Path");
    Require(path != child->attributes.end(), kConfigSource.Stored(749), kBadConfiguration);
    paths.push_back(path->second);
  }
  return paths;
}

// ---- Its files

std::unique_ptr<ri_file> LoadKernel::GetFile(const efi::Guid& partition,
                                             const std::u16string& path) {
  if (partition == efi::Guid{}) {
    std::u16string own_path = path;
    std::ranges::replace(own_path, u'/', u'\\');
    return OpenLoaderFile(own_path);
  }
  try {
    return OpenOnPartition(partition, path);
  } catch (const Common::Error& error) {
    Common::FormatMessage message(Common::LocalizeMessage(kNoPartitionFile.message));
    message.Arg(path);
    message.Arg(WidenBytes(Common::GuidToString(partition)));
    throw Common::Error(kConfigSource.Stored(683), {kNoPartitionFile.code, message.c_str()}, error);
  }
}

std::unique_ptr<ri_file> LoadKernel::OpenOnPartition(const efi::Guid& partition,
                                                     const std::u16string& path) {
  const auto at = [](uint32_t line) { return kConfigSource.Stored(line, "GetFile"); };
  if (!partition_root_) {
    std::unique_ptr<Fdisk::SimpleDisk> disk;
    const Common::Error error = OpenVolumeByGuid(partition, disk);
    if (!disk) throw Common::Error(at(655), kVolumeNotOpened, error);
    Common::Error reason;
    partition_root_ = FileSystemFactoryTable[kAnyFactory].OpenFileSystemRoot(disk, &reason);
    if (!partition_root_) throw Common::Error(at(650), kPartitionNotMounted, reason);
  }
  const char16_t* name = path.c_str();
  const std::unique_ptr<i_dir> folder(partition_root_->OpenParentDir(&name));
  if (!folder) throw Common::Error(at(677), kFolderNotOpened, partition_root_->TakeError());
  // It's opened for reading alone: closing a file that might have been written would change the
  // volume.
  std::unique_ptr<ri_file> file(folder->Open(name, false));
  if (!file) throw Common::Error(at(673), kFileNotOpened, folder->TakeError());
  return file;
}

LoadKernel::Files LoadKernel::GetConfigFiles(const char* name, PageAlignedMemory& memory) {
  const efi::Guid partition = GetPartitionGuid();
  Files files;
  for (const std::u16string& path : GetFilePathes(name)) files.push_back(GetFile(partition, path));
  if (files.empty()) return files;

  struct Place {
    uint32_t offset, size;
  };
  std::vector<Place> places;
  uint64_t end = 0;
  for (const auto& file : files) {
    // Sizes beyond the limit are refused by the allocation, however much they exceed it.
    const uint64_t size = std::min<uint64_t>(file->GetSize(), kHighestAddress);
    if (file->HasError()) throw file->TakeError();
    if (end != 0 && BeginsArchive(*file)) end = RoundUp(end, kArchiveAlignment) + kEndMark;
    places.push_back({uint32_t(end), uint32_t(size)});
    end += size;
  }

  memory = PageAlignedMemory(end + kReadingRoom, kHighestAddress);
  end = 0;
  for (size_t i = 0; i < files.size(); i++) {
    const auto [offset, size] = places[i];
    unsigned char* const content = memory.Data() + offset;
    // The disk delivers whole pages straight to where they are wanted.
    unsigned char* const page = memory.Data() + RoundUp(offset, efi::kPageSize);
    files[i]->Read(page, size);
    if (files[i]->HasError()) throw files[i]->TakeError();
    if (content != page) memmove(content, page, size);
    memset(memory.Data() + end, 0, offset - end);
    files[i] = std::make_unique<buf_ifile<unsigned char>>(content, size);
    // A disk may answer a second read differently, and an archive without the mark before it could
    // mean something else to the kernel than to whoever checks it.
    const bool is_parted = offset != end;
    if (end != 0 && BeginsArchive(*files[i]) != is_parted)
      throw Common::Error(kHere.At(), Common::kFileCorrupted);
    end = offset + size;
  }
  return files;
}

std::unique_ptr<ri_file> LoadKernel::GetSingleConfigFile(const char* name,
                                                         PageAlignedMemory& memory) {
  Files files = GetConfigFiles(name, memory);
  Require(files.size() == 1, kConfigSource.Stored(597), kBadConfiguration);
  return std::move(files[0]);
}

// ---- The action

void LoadKernel::Execute() {
  if (const xml_node* loading = element_.FindChild("Loading"))
    Platform::Print(u"%s\n", GetText(*loading, "Text").c_str());

  PageAlignedMemory kernel_memory, ram_disk_memory;
  const std::unique_ptr<ri_file> kernel = GetSingleConfigFile("Kernel", kernel_memory);
  const Files ram_disks = GetConfigFiles("Ramdisk", ram_disk_memory);

  const char* first_option = "";
  const bool secure_boot = IsSecureBootEnforced();
  if (secure_boot) {
    try {
      PageAlignedMemory digest_memory;
      const bool all_are_listed =
          VerifySignature(*kernel, ram_disks, GetConfigFiles("Hash", digest_memory));
      // A RAM disk that a kernel can't unpack it may mount instead, from whatever place its command
      // line says. Plain data could hold a whole file system there, with programs.
      if (!all_are_listed) first_option = "noinitrd ";
    } catch (...) {
      throw Common::Error(kConfigSource.Stored(476, "Execute"), kNotVerified, CaughtError());
    }
    // A kernel that gets none takes one from wherever in memory its command line says, and nobody
    // has checked what lies there.
    if (ram_disk_memory.GetSize() <= kReadingRoom) ram_disk_memory = MakeEmptyRamDisk();
  }

  kernel->Rewind();
  RunLinux(*kernel, ram_disk_memory, first_option, arguments_, secure_boot);
}

}  // namespace EfiLoader
