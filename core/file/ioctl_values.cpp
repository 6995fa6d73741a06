/*
 * Packs a request code and its numbers into one structure, sends it to a stream or directory
 * through IOCTL, and for a query reads the answer out of the same structure. Streams and
 * directories go straight to the two templates. The functions for Linux attributes first open the
 * file by name, send the request to it, and delete it on return.
 */
#include "core/file/ioctl_values.h"

#include <memory>

namespace {

// The value is 0 on the way there and, unless the target answers, on the way back.
template <class Target, class Request>
Common::Error Get(Target* target, Request request, uint32_t* value) {
  target->IOCTL(&request);
  *value = request.value;
  // Taking the error out leaves the target without one, so a refused request doesn't linger in it.
  return target->TakeError();
}

template <class Target, class Request>
Common::Error Set(Target* target, Request request) {
  target->IOCTL(&request);
  return target->TakeError();
}

}  // namespace

Common::Error GetFileIoctlValue(file_object* stream, uint32_t* value) {
  return Get(stream, ValueRequest{{RequestCode("GMUF")}, 0}, value);
}

Common::Error SetFileIoctlValue(file_object* stream, uint32_t value) {
  return Set(stream, ValueRequest{{RequestCode("SMUF")}, value});
}

Common::Error GetDirIoctlValue(o_dir* directory, uint32_t argument, uint32_t* value) {
  return Get(directory, ArgumentRequest{{RequestCode("GMFN")}, argument, 0}, value);
}

Common::Error SetDirIoctlValue(o_dir* directory, uint32_t argument, uint32_t value) {
  return Set(directory, ArgumentRequest{{RequestCode("SMFN")}, argument, value});
}

// A file that doesn't open leaves its error in the directory, while a refused request leaves it in
// the file.
Common::Error GetLinuxFileFlags(i_dir* directory, const char16_t* name, uint32_t* value) {
  const std::unique_ptr<ri_file> file(directory->Open(name, true));
  return file ? Get(file.get(), ValueRequest{{RequestCode("GUFL")}, 0}, value)
              : directory->TakeError();
}

Common::Error SetLinuxFileFlags(i_dir* directory, const char16_t* name, uint32_t value) {
  const std::unique_ptr<ri_file> file(directory->Open(name, true));
  return file ? Set(file.get(), ValueRequest{{RequestCode("SUFL")}, value})
              : directory->TakeError();
}
