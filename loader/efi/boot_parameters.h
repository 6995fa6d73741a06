#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstddef>
#include <cstdint>

#include "platform/uefi/uefi.h"

// A Linux kernel reads this at its start, as its x86 boot protocol lays it out. Only the fields
// that a loader needs have names, and they are the protocol's own.
namespace EfiLoader {

using boost::endian::little_uint16_t;
using boost::endian::little_uint32_t;
using boost::endian::little_uint64_t;

// Describes the picture on the screen.
struct ScreenInfo {
  uint8_t unused_00[2];
  little_uint16_t ext_mem_k;
  uint8_t unused_04[11];
  uint8_t orig_video_isVGA;
  uint8_t unused_10[2];
  little_uint16_t lfb_width;
  little_uint16_t lfb_height;
  little_uint16_t lfb_depth;  // bits of a pixel
  little_uint32_t lfb_base;
  little_uint32_t lfb_size;
  uint8_t unused_20[4];
  little_uint16_t lfb_linelength;  // in bytes
  uint8_t red_size;                // sizes and positions in bits
  uint8_t red_pos;
  uint8_t green_size;
  uint8_t green_pos;
  uint8_t blue_size;
  uint8_t blue_pos;
  uint8_t rsvd_size;
  uint8_t rsvd_pos;
  uint8_t unused_2e[18];
};
static_assert(sizeof(ScreenInfo) == 64);
static_assert(offsetof(ScreenInfo, lfb_linelength) == 0x24);

// Tells where the firmware's tables and its memory map lie.
struct EfiInfo {
  char efi_loader_signature[4];
  little_uint32_t efi_systab;
  little_uint32_t efi_memdesc_size;
  little_uint32_t efi_memdesc_version;
  little_uint32_t efi_memmap;
  little_uint32_t efi_memmap_size;
  little_uint32_t efi_systab_hi;
  little_uint32_t efi_memmap_hi;
};
static_assert(sizeof(EfiInfo) == 32);

enum E820Type : uint32_t {
  kE820Ram = 1,
  kE820Reserved = 2,
  kE820Acpi = 3,
  kE820Nvs = 4,
  kE820Unusable = 5,
};

struct E820Entry {
  little_uint64_t addr;
  little_uint64_t size;
  little_uint32_t type;
};
static_assert(sizeof(E820Entry) == 20);

// A record in a chain that carries what has no room in the boot parameters.
struct SetupData {
  little_uint64_t next;
  little_uint32_t type;
  little_uint32_t len;  // of what follows the record
};
static_assert(sizeof(SetupData) == 16);
constexpr uint32_t kSetupE820Ext = 1;

// The "zero page" and the command line behind it. A kernel file begins with the same bytes up to
// the end of the setup header.
struct BootParameters {
  ScreenInfo screen_info;
  uint8_t unused_040[0x1C0 - 0x40];
  EfiInfo efi_info;
  little_uint32_t alt_mem_k;
  uint8_t unused_1e4[4];
  uint8_t e820_entries;
  uint8_t unused_1e9[3];
  uint8_t secure_boot;
  uint8_t unused_1ed[4];

  // The setup header. Its length differs from kernel to kernel.
  uint8_t setup_sects;
  uint8_t unused_1f2[2];
  little_uint32_t syssize;  // of what follows the setup part, in units of 16 bytes
  uint8_t unused_1f8[6];
  little_uint16_t boot_flag;
  uint8_t jump;
  uint8_t jump_distance;  // from `header` to the end of the setup header
  char header[4];
  little_uint16_t version;
  uint8_t unused_208[6];
  little_uint16_t kernel_version;  // where the version's text lies, less 0x200
  uint8_t type_of_loader;
  uint8_t loadflags;
  uint8_t unused_212[2];
  little_uint32_t code32_start;
  little_uint32_t ramdisk_image;
  little_uint32_t ramdisk_size;
  uint8_t unused_220[4];
  little_uint16_t heap_end_ptr;
  uint8_t unused_226[2];
  little_uint32_t cmd_line_ptr;
  uint8_t unused_22c[4];
  little_uint32_t kernel_alignment;
  uint8_t relocatable_kernel;
  uint8_t unused_235;
  little_uint16_t xloadflags;  // from version 0x20C on
  uint8_t unused_238[0x250 - 0x238];
  little_uint64_t setup_data;
  little_uint64_t pref_address;  // below it, the kernel moves itself up there
  little_uint32_t init_size;     // the memory that the kernel needs until it manages its own
  uint8_t unused_264[0x2D0 - 0x264];

  E820Entry e820_table[128];
  uint8_t unused_cd0[0x1000 - 0xCD0];
  char command_line[1024];
  uint8_t unused_1400[0x4000 - 0x1400];
};
static_assert(sizeof(BootParameters) == 0x4000);
static_assert(offsetof(BootParameters, efi_info) == 0x1C0);
static_assert(offsetof(BootParameters, secure_boot) == 0x1EC);
static_assert(offsetof(BootParameters, setup_sects) == 0x1F1);
static_assert(offsetof(BootParameters, syssize) == 0x1F4);
static_assert(offsetof(BootParameters, header) == 0x202);
static_assert(offsetof(BootParameters, cmd_line_ptr) == 0x228);
static_assert(offsetof(BootParameters, xloadflags) == 0x236);
static_assert(offsetof(BootParameters, init_size) == 0x260);
static_assert(offsetof(BootParameters, e820_table) == 0x2D0);

constexpr uint8_t kLoadedHigh = 0x01;  // loadflags
constexpr uint8_t kCanUseHeap = 0x80;
constexpr uint16_t kKernelOf64Bits = 0x01;  // xloadflags
constexpr uint8_t kSecureBootEnforced = 3;  // secure_boot

inline bool Is64BitKernel(const BootParameters& header) {
  return header.version >= 0x20C && header.xloadflags & kKernelOf64Bits;
}

}  // namespace EfiLoader
