#pragma once

#include <memory>
#include <random>
#include <string>

#include "core/file/memory_file.h"

// Text that packs to about a third and never repeats as a whole.
inline std::string MakeText(size_t size) {
  std::mt19937 random(1);
  std::string text;
  while (text.size() < size) text += std::to_string(random() % 5000) + (random() % 9 ? " " : "\n");
  text.resize(size);
  return text;
}

// Noise doesn't pack, so zlib stores it in blocks that end with a whole byte.
inline std::string MakeNoise(size_t size) {
  std::mt19937 random(3);
  std::string noise(size, 0);
  for (char& c : noise) c = char(random());
  return noise;
}

inline buf_ifile<char> Source(const std::string& bytes) {
  return {bytes.data(), uint32_t(bytes.size())};
}
void Source(std::string&&) = delete;  // the stream reads the caller's text

inline std::string Contents(Common::MemoryFile& file) {
  return file.GetSize() ? std::string(file.GetData(), file.GetSize()) : "";
}

// Everything up to the first short read.
inline std::string ReadAll(i_file& file, uint32_t piece) {
  const std::unique_ptr<char[]> buffer(new char[piece]);
  std::string all;
  for (uint32_t got = piece; got == piece; all.append(buffer.get(), got)) {
    got = 0;
    file.Read(buffer.get(), piece, &got);
  }
  return all;
}
