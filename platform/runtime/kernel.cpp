#include "platform/system.h"

namespace {

// The segments that a kernel's 32-bit entry expects, each the whole memory: code at 0x10, data at
// 0x18.
constexpr uint64_t kSegments[] = {0, 0, 0x00CF9A000000FFFF, 0x00CF92000000FFFF};

struct [[gnu::packed]] DescriptorTable {
  uint16_t limit;
  const uint64_t* descriptors;
};
constexpr DescriptorTable kSegmentTable{sizeof kSegments - 1, kSegments};
// No interrupt comes, and a fault, which nobody could handle, restarts the machine.
constexpr DescriptorTable kNoInterrupts{};

}  // namespace

void Platform::EnterKernel(uint32_t entry, uint32_t boot_parameters) {
  // The firmware maps each page to itself, so the code goes on where it is when paging ends.
  asm volatile(
      R"(
        cli
        lidt %[interrupts]
        lgdt %[segments]
        ljmp $0x10, $1f
      1:
        mov $0x18, %%edx
        mov %%edx, %%ds
        mov %%edx, %%es
        mov %%edx, %%fs
        mov %%edx, %%gs
        mov %%edx, %%ss
        mov %%cr0, %%edx
        and $0x7FFFFFFF, %%edx  # paging
        mov %%edx, %%cr0
        mov %%cr4, %%edx
        and $0xFFFFFFDF, %%edx  # its form with 64-bit entries
        mov %%edx, %%cr4
        xor %%ebx, %%ebx
        xor %%edi, %%edi
        xor %%ebp, %%ebp
        jmp *%%eax
      )"
      :
      : "a"(entry),
        "S"(boot_parameters), [segments] "m"(kSegmentTable), [interrupts] "m"(kNoInterrupts));
  __builtin_unreachable();
}
