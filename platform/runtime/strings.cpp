// Memory and text functions of the C library.
#include <cstddef>
#include <cstdint>

extern "C" {

void* memcpy(void* to, const void* from, size_t size) {
  void* at = to;
  asm volatile("rep movsb" : "+D"(at), "+S"(from), "+c"(size) : : "memory");
  return to;
}

void* memset(void* to, int byte, size_t size) {
  void* at = to;
  asm volatile("rep stosb" : "+D"(at), "+c"(size) : "a"(byte) : "memory");
  return to;
}

void* memmove(void* to, const void* from, size_t size) {
  if (uintptr_t(to) - uintptr_t(from) >= size) return memcpy(to, from, size);
  auto* const target = static_cast<uint8_t*>(to);
  const auto* const source = static_cast<const uint8_t*>(from);
  while (size-- > 0) target[size] = source[size];
  return to;
}

int memcmp(const void* a, const void* b, size_t size) {
  const auto* left = static_cast<const uint8_t*>(a);
  const auto* right = static_cast<const uint8_t*>(b);
  for (; size > 0; size--, left++, right++) {
    if (*left != *right) return *left - *right;
  }
  return 0;
}

void* memchr(const void* memory, int byte, size_t size) {
  const auto* at = static_cast<const uint8_t*>(memory);
  for (; size > 0; size--, at++) {
    if (*at == uint8_t(byte)) return const_cast<uint8_t*>(at);
  }
  return nullptr;
}

size_t strlen(const char* text) {
  size_t length = 0;
  while (text[length]) length++;
  return length;
}

int strcmp(const char* a, const char* b) {
  for (; *a && *a == *b; a++, b++) {
  }
  return uint8_t(*a) - uint8_t(*b);
}

// Also finds the terminator.
char* strchr(const char* text, int character) {
  for (; *text != char(character); text++) {
    if (!*text) return nullptr;
  }
  return const_cast<char*>(text);
}

size_t strcspn(const char* text, const char* ends) {
  size_t length = 0;
  while (!strchr(ends, text[length])) length++;
  return length;
}

}  // extern "C"
