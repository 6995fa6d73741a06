/*
 * Plays the firmware's page and pool services on top of mmap and malloc. Unless the address is
 * fixed, AllocatePages looks for a free place from the top down with MapAt. It notes the run in
 * pages_, by which FreePages, the destructor and PagesInUse know what is still out. Pool calls and
 * successful page calls raise map_key, so a key taken from GetMemoryMap is out of date after the
 * next of them.
 */
#include "tests/simulated/memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace Simulated {
namespace {

constexpr uint64_t kPage = efi::kPageSize;

void* At(uint64_t address) {
  return reinterpret_cast<void*>(uintptr_t(address));
}

// Fails when any of it is taken.
bool MapAt(uint64_t address, uint64_t size) {
  // One page more than asked is mapped, so that the guard page comes out of the same mapping.
  // Whoever unmaps a run must add that page to its count again.
  void* const got = mmap(At(address), size + kPage, PROT_READ | PROT_WRITE,
                         MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
  if (got == MAP_FAILED) return false;
  if (got != At(address)) {  // an emulator may take the address for a wish
    munmap(got, size + kPage);
    return false;
  }
  mprotect(At(address + size), kPage, PROT_NONE);
  std::memset(got, 0xA5, size);
  return true;
}

}  // namespace

Memory::Memory()
    : map{{efi::kBootServicesData, 0, 0, 0x9F, efi::kMemoryWb},
          {efi::kReservedMemoryType, 0x9F000, 0, 1, 0},
          {efi::kConventionalMemory, 0x100000, 0, 0x7E00, efi::kMemoryWb},
          {efi::kLoaderCode, 0x7F00000, 0, 0x80, efi::kMemoryWb},
          {efi::kRuntimeServicesData, 0x7F80000, 0, 0x40, efi::kMemoryWb | efi::kMemoryRuntime},
          {efi::kAcpiReclaimMemory, 0x7FC0000, 0, 0x40, efi::kMemoryWb}} {}

Memory::~Memory() {
  for (const auto& [address, count] : pages_) munmap(At(address), (count + 1) * kPage);
}

efi::Status Memory::AllocatePages(efi::AllocateType type, efi::MemoryType, efi::Uintn pages,
                                  efi::PhysicalAddress* memory) {
  constexpr uint64_t kLowest = 0x10000;  // the operating system keeps what is below
  constexpr uint64_t kStep = 0x100000;
  const uint64_t size = pages * kPage;
  if (size == 0) return efi::kOutOfResources;
  uint64_t address = *memory;
  if (type != efi::kAllocateAddress) {
    // The highest address asked for may itself be used, hence the 1: with *memory at 0xFFFFFF and
    // one page, end is 0x1000000 and the address 0xFFF000.
    const uint64_t end = type == efi::kAllocateMaxAddress ? *memory + 1 : 0x80000000;
    if (end < kLowest + size) return efi::kOutOfResources;
    address = (end - size) / kPage * kPage;
  }
  while (!MapAt(address, size)) {
    const uint64_t step = std::max(size, kStep);
    // A fixed address gets one try. Otherwise this check comes before the subtraction, so the
    // address neither drops below kLowest nor wraps around.
    if (type == efi::kAllocateAddress || address < kLowest + step) return efi::kOutOfResources;
    address -= step;
  }
  ++map_key;
  pages_[address] = pages;
  *memory = address;
  return efi::kSuccess;
}

efi::Status Memory::FreePages(efi::PhysicalAddress memory, efi::Uintn pages) {
  const auto found = pages_.find(memory);
  // A run goes back only as a whole, by its first address and with its full count.
  if (found == pages_.end() || found->second != pages) return efi::kNotFound;
  munmap(At(memory), (pages + 1) * kPage);
  pages_.erase(found);
  ++map_key;
  return efi::kSuccess;
}

efi::Status Memory::AllocatePool(efi::MemoryType, efi::Uintn size, void** buffer) {
  *buffer = std::malloc(size);
  ++map_key;
  return *buffer ? efi::kSuccess : efi::kOutOfResources;
}

efi::Status Memory::FreePool(void* buffer) {
  std::free(buffer);
  ++map_key;
  return efi::kSuccess;
}

efi::Status Memory::GetMemoryMap(efi::Uintn* map_size, efi::MemoryDescriptor* buffer,
                                 efi::Uintn* key, efi::Uintn* stride, uint32_t* version) {
  const efi::Uintn room = *map_size;
  *map_size = efi::Uintn(map.size() * descriptor_size);
  *stride = descriptor_size;
  *version = 1;
  // The size needed is stored by now, so a caller can ask with too small a buffer and come again
  // with enough room.
  if (room < *map_size) return efi::kBufferTooSmall;
  for (size_t i = 0; i < map.size(); ++i) {
    std::memcpy(reinterpret_cast<char*>(buffer) + i * descriptor_size, &map[i], sizeof(map[i]));
  }
  *key = map_key;
  return efi::kSuccess;
}

size_t Memory::PagesInUse() const {
  size_t sum = 0;
  for (const auto& run : pages_) sum += run.second;
  return sum;
}

}  // namespace Simulated
