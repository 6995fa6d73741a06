#include "core/file/identifier.h"

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

// A record is one heap block: these fields, the rest of the name with its terminator, then the
// bytes.
struct the_identifier::Record {
  uint32_t references;  // changed atomically
  const void* data;
  uint32_t size;
  char16_t name[1];
};

// Its own first reference is never dropped, so it is never freed.
constinit the_identifier::Record the_identifier::empty_{1, nullptr, 0, {}};

the_identifier::the_identifier(const char16_t* name, const void* data, uint32_t size)
    : record_(&empty_) {
  const size_t name_bytes = name ? std::char_traits<char16_t>::length(name) * sizeof(*name) : 0;
  if (name_bytes || size) {
    if (void* block = malloc(sizeof(Record) + name_bytes + size)) {
      record_ = new (block) Record{0, nullptr, size, {}};
      char* text = static_cast<char*>(block) + offsetof(Record, name);
      if (name_bytes) memcpy(text, name, name_bytes);
      char* end = text + name_bytes;
      memset(end, 0, sizeof(*name));
      if (size) record_->data = memcpy(end + sizeof(*name), data, size);
    }
  }
  __atomic_add_fetch(&record_->references, 1, __ATOMIC_RELAXED);
}

the_identifier::the_identifier(const the_identifier& other)
    : file_identifier(other), record_(other.record_) {
  __atomic_add_fetch(&record_->references, 1, __ATOMIC_RELAXED);
}

the_identifier::~the_identifier() {
  if (__atomic_sub_fetch(&record_->references, 1, __ATOMIC_ACQ_REL) == 0) free(record_);
}

file_identifier* the_identifier::Clone() const {
  return new (std::nothrow) the_identifier(*this);
}

const char16_t* the_identifier::Name() const {
  return record_->name;
}

const void* the_identifier::Data() const {
  return record_->data;
}

uint32_t the_identifier::Size() const {
  return record_->size;
}
