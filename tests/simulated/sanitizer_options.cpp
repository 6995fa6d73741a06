// Freed memory comes back after 16 MB instead of 256: where the tests' machine is a virtual one, new
// pages take a good part of their time. Programs without the address sanitizer never ask.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() {
  return "quarantine_size_mb=16";
}
