#pragma once

#include <cstring>
#include <stdexcept>
#include <string>

#include "core/file/filesys/ntfs/format.h"

// For tests that change what the bytes of a volume tell of its files. Its records are those of 1024
// bytes, and the changes stay within the first half of one, which no update sequence touches.

template <class T>
T& At(std::string& bytes, size_t place) {
  return reinterpret_cast<T&>(bytes[place]);
}

// Where the record of the file with this name lies.
inline size_t FindRecord(const std::string& bytes, const std::u16string& name) {
  const std::string letters(reinterpret_cast<const char*>(name.data()), 2 * name.size());
  for (size_t place = 0; (place = bytes.find(letters, place)) != bytes.npos; ++place) {
    const size_t record = place / 1024 * 1024;
    if (bytes.compare(record, 4, "FILE") == 0) return record;
  }
  throw std::runtime_error("no such file");
}

inline size_t FindAttribute(std::string& bytes, size_t record, uint32_t type) {
  size_t place = record + At<ntfs::RecordHeader>(bytes, record).first_attribute;
  while (At<ntfs::AttributeHeader>(bytes, place).type != type) {
    place += At<ntfs::AttributeHeader>(bytes, place).length;
  }
  return place;
}

// Makes room within a record.
inline void Insert(std::string& bytes, size_t record, size_t place, uint32_t count) {
  ntfs::little_uint32_t& used = At<ntfs::RecordHeader>(bytes, record).used;
  memmove(&bytes[place + count], &bytes[place], record + used - place);
  used += count;
}
