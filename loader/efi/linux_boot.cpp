#include "loader/efi/linux_boot.h"

#include <cpuid.h>

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "loader/efi/boot_parameters.h"
#include "loader/efi/command_line_editor.h"
#include "loader/efi/errors.h"
#include "loader/efi/exit_efi.h"
#include "loader/efi/kernel_video.h"
#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/linux"};

// A 32-bit kernel reaches only this much of the memory before it has its own page tables.
constexpr uint32_t kHighestAddress = 0x30000000;

constexpr uint32_t kFirstBytes = 1024;    // of a kernel file: its setup header lies there
constexpr uint32_t kSetupOffset = 0x200;  // kernel_version counts from here
constexpr uint32_t kMaxVersionLength = 255;

uint32_t SetupSize(const BootParameters& header) {
  return ((header.setup_sects ? header.setup_sects : 4) + 1) * 512;
}

size_t HeaderEnd(const BootParameters& header) {
  return offsetof(BootParameters, header) + header.jump_distance;
}

bool IsProcessorOf64Bits() {
  constexpr uint32_t kFeatures = 0x80000001, kLongMode = 1 << 29;
  uint32_t eax, ebx, ecx, edx;
  return __get_cpuid(kFeatures, &eax, &ebx, &ecx, &edx) && edx & kLongMode;
}

void ValidateKernel(const BootParameters& header, uint64_t file_size) {
  Require(header.boot_flag == 0xAA55, kHere.At(), kCorruptedKernel);
  Require(memcmp(header.header, "HdrS", 4) == 0, kHere.At(), kCorruptedKernel);
  Require(header.loadflags & kLoadedHigh, kHere.At(), kUnsupportedKernel);
  Require(header.version >= 0x20A, kHere.At(), kUnsupportedKernel);
  Require(HeaderEnd(header) >= offsetof(BootParameters, unused_264), kHere.At(), kCorruptedKernel);
  Require(header.relocatable_kernel, kHere.At(), kUnsupportedKernel);
  Require(header.kernel_alignment != 0, kHere.At(), kCorruptedKernel);
  const uint32_t setup_size = SetupSize(header);
  Require(setup_size < file_size, kHere.At(), kCorruptedKernel);
  Require(header.syssize * uint64_t{16} <= file_size - setup_size, kHere.At(),
          kCorruptedKernel);  // cut short
  Require(header.init_size >= file_size - setup_size, kHere.At(), kCorruptedKernel);
  Require(header.kernel_version == 0 || header.kernel_version + kSetupOffset < setup_size,
          kHere.At(), kCorruptedKernel);
  Require(!Is64BitKernel(header) || IsProcessorOf64Bits(), kHere.At(), kUnsupportedKernel);
}

void ClearOutsideHeader(BootParameters& parameters) {
  unsigned char* const bytes = reinterpret_cast<unsigned char*>(&parameters);
  const size_t end = HeaderEnd(parameters);
  memset(bytes, 0, offsetof(BootParameters, setup_sects));
  memset(bytes + end, 0, sizeof(parameters) - end);
}

void ReadAt(ri_file& kernel, uint32_t offset, void* to, uint32_t count) {
  kernel.Seek(offset);
  kernel.Read(to, count);
  if (kernel.HasError()) throw kernel.TakeError();
}

std::string ReadVersion(ri_file& kernel, const BootParameters& header) {
  if (header.kernel_version == 0) return {};
  const uint32_t offset = header.kernel_version + kSetupOffset;
  char version[kMaxVersionLength + 1] = {};
  ReadAt(kernel, offset, version, std::min(SetupSize(header) - offset, kMaxVersionLength));
  return version;
}

}  // namespace

void RunLinux(ri_file& kernel, const PageAlignedMemory& ram_disk, const char* first_option,
              std::string command_line, bool secure_boot) {
  const uint64_t file_size = kernel.GetSize();
  Require(file_size > kFirstBytes, kHere.At(), kCorruptedKernel);

  PageAlignedMemory page(sizeof(BootParameters), kHighestAddress);
  BootParameters& parameters = *reinterpret_cast<BootParameters*>(page.Data());
  ReadAt(kernel, 0, &parameters, kFirstBytes);
  ValidateKernel(parameters, file_size);
  ClearOutsideHeader(parameters);

  const uint32_t alignment = parameters.kernel_alignment;
  const PageAlignedMemory memory(uint64_t{alignment} + parameters.init_size, kHighestAddress);
  const uint32_t entry = (memory.Address() + alignment - 1) / alignment * alignment;
  // The kernel would move itself up into memory that may hold anything, its RAM disk included.
  Require(entry >= parameters.pref_address, kHere.At(), Common::kNotEnoughMemory);

  const bool maps_runtime_services =
      ReadVersion(kernel, parameters).find("-velmora-") != std::string::npos;
  Platform::Print(u"%s\n", Common::LocalizeMessage(u"Loading protected mode kernel..."));
  const uint32_t setup_size = SetupSize(parameters);
  ReadAt(kernel, setup_size, reinterpret_cast<void*>(uintptr_t(entry)),
         uint32_t(file_size - setup_size));

  Platform::Print(u"%s\n", Common::LocalizeMessage(u"Press <e> to edit kernel command line"));
  Platform::Sleep(4);
  EditKernelCommandLine(command_line);
  command_line.insert(0, first_option);

  parameters.type_of_loader = 0x50;
  parameters.loadflags |= kCanUseHeap;
  parameters.heap_end_ptr = 0x2E00;
  parameters.alt_mem_k = 0x8000;
  if (secure_boot) parameters.secure_boot = kSecureBootEnforced;
  parameters.code32_start = entry;
  if (ram_disk.Address()) {
    parameters.ramdisk_image = ram_disk.Address();
    parameters.ramdisk_size = ram_disk.GetSize() - kReadingRoom;
  }

  SetupKernelVideo(parameters.screen_info, ParseVgaMode(command_line));

  memcpy(parameters.efi_info.efi_loader_signature, "EL32", 4);
  parameters.efi_info.efi_systab = uint32_t(uintptr_t(Platform::system_table));
  command_line.copy(parameters.command_line, sizeof(parameters.command_line) - 1);
  parameters.cmd_line_ptr = page.Address() + offsetof(BootParameters, command_line);

  ExitEFI(parameters, maps_runtime_services);
  Platform::EnterKernel(entry, page.Address());
}

}  // namespace EfiLoader
