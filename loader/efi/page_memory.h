#pragma once

#include <cstdint>
#include <utility>

namespace EfiLoader {

// Holds whole pages for everything that a kernel is handed: they lie below a given address, where
// the kernel can reach them, and the heap never sees them.
class PageAlignedMemory {
 public:
  PageAlignedMemory() = default;  // owns nothing
  // Raises 0x40006 when there isn't enough room below `highest`.
  PageAlignedMemory(uint64_t size, uint32_t highest);
  PageAlignedMemory(PageAlignedMemory&& other) noexcept { swap(*this, other); }
  PageAlignedMemory& operator=(PageAlignedMemory other) noexcept {
    swap(*this, other);
    return *this;
  }
  ~PageAlignedMemory();

  uint32_t Address() const { return address_; }  // 0 when it owns nothing
  unsigned char* Data() const { return reinterpret_cast<unsigned char*>(uintptr_t(address_)); }
  uint32_t GetSize() const { return size_; }  // the bytes asked for

  // Leaves the pages to the kernel, which owns all memory once the firmware is left.
  void Release() { address_ = 0; }

  friend void swap(PageAlignedMemory& a, PageAlignedMemory& b) noexcept {
    std::swap(a.address_, b.address_);
    std::swap(a.pages_, b.pages_);
    std::swap(a.size_, b.size_);
  }

 private:
  uint32_t address_ = 0;
  uint32_t pages_ = 0;
  uint32_t size_ = 0;
};

}  // namespace EfiLoader
