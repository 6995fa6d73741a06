// What the libraries would ask of an operating system. They do so only where there are threads or
// files; should one of them do it after all, the program stops and names the function.
#include <cxxabi.h>

#include <cstddef>
#include <typeinfo>

#include "platform/runtime/runtime.h"

#define MISSING(function)                                     \
  extern "C" void missing_##function() asm("_" #function);    \
  void missing_##function() {                                 \
    Platform::Stop("There is no function here: ", #function); \
  }

MISSING(__mingw_vsscanf)
MISSING(__mingwthr_key_dtor)
MISSING(close)
MISSING(read)
MISSING(stat)

// The same for what would be imported: pointers to functions with so many bytes of arguments.
#define MISSING_IMPORT(function, arguments)                                              \
  extern "C" void (*const import_##function)() asm("__imp__" #function arguments) = [] { \
    Platform::Stop("There is no function here: ", #function);                            \
  };

MISSING_IMPORT(CloseHandle, "@4")
MISSING_IMPORT(CreateSemaphoreW, "@16")
MISSING_IMPORT(GetCurrentThreadId, "@0")
MISSING_IMPORT(GetLastError, "@0")
MISSING_IMPORT(ReleaseSemaphore, "@12")
MISSING_IMPORT(SetLastError, "@4")
MISSING_IMPORT(Sleep, "@4")
MISSING_IMPORT(TlsAlloc, "@0")
MISSING_IMPORT(TlsFree, "@4")
MISSING_IMPORT(TlsGetValue, "@4")
MISSING_IMPORT(TlsSetValue, "@8")
MISSING_IMPORT(WaitForSingleObject, "@8")
MISSING_IMPORT(rand_s, "")

extern "C" {

int _CRT_MT = 0;  // this says that there are no threads

int* _errno() {
  static int number;
  return &number;
}
extern int* (*const import_errno)() asm("__imp___errno") = _errno;

char* strerror(int) {
  static char text[] = "unknown error";  // nothing here sets one that has a text
  return text;
}

void abort() {
  Platform::Stop("The program gave up");
}

// Libcrypto finds no source of random numbers and says so when one is needed. Checking signatures
// needs none.
size_t ossl_pool_acquire_entropy(void*) {
  return 0;
}
int ossl_pool_add_nonce_data(void*) {
  return 0;
}
int ossl_rand_pool_init() {
  return 1;
}
void ossl_rand_pool_cleanup() {}
void ossl_rand_pool_keep_random_devices_open(int) {}

}  // extern "C"

namespace __gnu_cxx {

// The C++ library's own would bring a demangler along.
void __verbose_terminate_handler() {
  const std::type_info* const type = abi::__cxa_current_exception_type();
  Platform::Stop("An exception wasn't caught: ", type ? type->name() : "of unknown type");
}

}  // namespace __gnu_cxx
