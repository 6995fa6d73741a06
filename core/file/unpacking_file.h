#pragma once

#include "core/file/file.h"

// Delivers what another stream holds in packed form. Only the first packed part is read; who must
// know what follows it looks there, in the source.
class unpacking_file : public i_file {
 public:
  // Tells whether the end of the packed data was found. A Read that comes short settles it.
  virtual bool ReachedEnd() const = 0;
  // Tells how many bytes were taken from the source and not used. With the end reached, they are
  // the first ones behind the packed data.
  virtual uint32_t UnusedInput() const = 0;
};
