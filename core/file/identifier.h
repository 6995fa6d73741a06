#pragma once

#include "core/file/directory.h"

// The identity of an entry: its name and bytes that only the file system which made it can read.
// Copies share one record. Without memory for a record the identifier becomes the empty one.
class the_identifier : public file_identifier {
 public:
  the_identifier(const char16_t* name, const void* data, uint32_t size);  // a null name is empty
  the_identifier(const the_identifier& other);
  the_identifier& operator=(const the_identifier&) = delete;
  ~the_identifier() override;

  file_identifier* Clone() const override;  // null without memory
  const char16_t* Name() const override;
  const void* Data() const override;
  uint32_t Size() const override;

 private:
  struct Record;
  static Record empty_;

  Record* record_;
};
