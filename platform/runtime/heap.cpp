// The heap: each block is a pool allocation of the firmware's. All of them are listed, so that the
// image leaves none behind.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "platform/runtime/runtime.h"
#include "platform/system.h"

namespace Platform {
namespace {

// Lies directly before the memory that the program gets.
struct alignas(16) Block {
  Block* previous;
  Block* next;
  size_t size;
  void* pool;
};
static_assert(alignof(Block) >= __STDCPP_DEFAULT_NEW_ALIGNMENT__);

Block blocks{&blocks, &blocks, 0, nullptr};
efi::MemoryType memory_type;

Block* FindBlock(void* memory) {
  return static_cast<Block*>(memory) - 1;
}

}  // namespace

void StartHeap() {
  efi::LoadedImage* image;
  void* found = nullptr;
  boot_services->HandleProtocol(image_handle, &efi::kLoadedImageGuid, &found);
  image = static_cast<efi::LoadedImage*>(found);
  memory_type = image ? image->ImageDataType : efi::kLoaderData;
}

void FreeHeap() {
  while (blocks.next != &blocks) free(blocks.next + 1);
}

}  // namespace Platform

extern "C" {

void* malloc(size_t size) {
  using namespace Platform;
  // The firmware aligns to 8 bytes only.
  constexpr size_t kOverhead = sizeof(Block) + alignof(Block) - 8;
  void* pool;
  if (size > PTRDIFF_MAX - kOverhead ||
      boot_services->AllocatePool(memory_type, size + kOverhead, &pool) != efi::kSuccess)
    return nullptr;
  const uintptr_t aligned = (uintptr_t(pool) + alignof(Block) - 1) & ~(alignof(Block) - 1);
  auto* const block = reinterpret_cast<Block*>(aligned);
  *block = {&blocks, blocks.next, size, pool};
  block->next->previous = block->previous->next = block;
  return block + 1;
}

void free(void* memory) {
  if (!memory) return;
  Platform::Block* const block = Platform::FindBlock(memory);
  block->previous->next = block->next;
  block->next->previous = block->previous;
  Platform::boot_services->FreePool(block->pool);
}

void* calloc(size_t count, size_t size) {
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const memory = malloc(bytes);
  if (memory) memset(memory, 0, bytes);
  return memory;
}

void* realloc(void* memory, size_t size) {
  if (!memory) return malloc(size);
  const size_t old_size = Platform::FindBlock(memory)->size;
  if (size <= old_size && size >= old_size / 2) return memory;
  void* const moved = malloc(size);
  if (!moved) return nullptr;
  memcpy(moved, memory, old_size < size ? old_size : size);
  free(memory);
  return moved;
}

}  // extern "C"
