// What the compiler's libraries would ask of an operating system. They do so only where there are
// threads or files; should it happen after all, the program stops and names the function.
#include <cxxabi.h>

#include <typeinfo>

#include "platform/runtime/runtime.h"

#define MISSING(function, arguments)                                                     \
  extern "C" void (*const import_##function)() asm("__imp__" #function arguments) = [] { \
    Platform::Stop("There is no function ", #function);                                  \
  }

MISSING(CloseHandle, "@4");
MISSING(CreateSemaphoreW, "@16");
MISSING(GetCurrentThreadId, "@0");
MISSING(GetLastError, "@0");
MISSING(ReleaseSemaphore, "@12");
MISSING(SetLastError, "@4");
MISSING(Sleep, "@4");
MISSING(TlsAlloc, "@0");
MISSING(TlsFree, "@4");
MISSING(TlsGetValue, "@4");
MISSING(TlsSetValue, "@8");
MISSING(WaitForSingleObject, "@8");
MISSING(rand_s, "");
MISSING(_errno, "");

extern "C" {

int _CRT_MT = 0;  // this says that there are no threads

int __mingwthr_key_dtor(unsigned long, void (*)(void*)) {
  Platform::Stop("There is no function ", "__mingwthr_key_dtor");
}

int close(int) {
  Platform::Stop("There is no function ", "close");
}

int read(int, void*, unsigned) {
  Platform::Stop("There is no function ", "read");
}

void abort() {
  Platform::Stop("The program gave up");
}

}  // extern "C"

namespace __gnu_cxx {

// The C++ library's own would bring a demangler along.
void __verbose_terminate_handler() {
  const std::type_info* const type = abi::__cxa_current_exception_type();
  Platform::Stop("An exception wasn't caught: ", type ? type->name() : "of unknown type");
}

}  // namespace __gnu_cxx
