// Functions of the C library on memory, text and characters.
#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>

extern "C" {

// In words, since many processors and the emulator take as long for a word as for a byte.
void* memcpy(void* to, const void* from, size_t size) {
  void* at = to;
  size_t words = size / 4, bytes = size % 4;
  asm volatile("rep movsl" : "+D"(at), "+S"(from), "+c"(words) : : "memory");
  asm volatile("rep movsb" : "+D"(at), "+S"(from), "+c"(bytes) : : "memory");
  return to;
}

void* memset(void* to, int byte, size_t size) {
  void* at = to;
  size_t words = size / 4, bytes = size % 4;
  const uint32_t pattern = uint8_t(byte) * 0x01010101u;
  asm volatile("rep stosl" : "+D"(at), "+c"(words) : "a"(pattern) : "memory");
  asm volatile("rep stosb" : "+D"(at), "+c"(bytes) : "a"(pattern) : "memory");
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

size_t strnlen(const char* text, size_t size) {
  size_t length = 0;
  while (length < size && text[length]) length++;
  return length;
}

int strncmp(const char* a, const char* b, size_t size) {
  for (; size > 0; size--, a++, b++) {
    if (*a != *b || !*a) return uint8_t(*a) - uint8_t(*b);
  }
  return 0;
}

int strcmp(const char* a, const char* b) {
  return strncmp(a, b, SIZE_MAX);
}

char* strcpy(char* to, const char* from) {
  memcpy(to, from, strlen(from) + 1);
  return to;
}

char* strncpy(char* to, const char* from, size_t size) {
  size_t i = 0;
  for (; i < size && from[i]; i++) to[i] = from[i];
  for (; i < size; i++) to[i] = 0;
  return to;
}

char* strdup(const char* text) {
  char* const copy = static_cast<char*>(malloc(strlen(text) + 1));
  return copy ? strcpy(copy, text) : nullptr;
}

char* strchr(const char* text, int character) {
  return static_cast<char*>(memchr(text, character, strlen(text) + 1));
}

char* strrchr(const char* text, int character) {
  for (size_t i = strlen(text) + 1; i-- > 0;) {
    if (text[i] == char(character)) return const_cast<char*>(text + i);
  }
  return nullptr;
}

char* strstr(const char* text, const char* part) {
  const size_t size = strlen(part);
  for (;; text++) {
    if (!strncmp(text, part, size)) return const_cast<char*>(text);
    if (!*text) return nullptr;
  }
}

size_t strspn(const char* text, const char* characters) {
  size_t length = 0;
  while (text[length] && strchr(characters, text[length])) length++;
  return length;
}

size_t strcspn(const char* text, const char* characters) {
  size_t length = 0;
  while (!strchr(characters, text[length])) length++;
  return length;
}

char* strpbrk(const char* text, const char* characters) {
  text += strcspn(text, characters);
  return *text ? const_cast<char*>(text) : nullptr;
}

int isspace(int character) {
  return character == ' ' || (character >= '\t' && character <= '\r');
}

int tolower(int character) {
  return character >= 'A' && character <= 'Z' ? character + ('a' - 'A') : character;
}

}  // extern "C"
