// From the firmware's call to `main` and back.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/runtime/runtime.h"
#include "platform/system.h"

using Function = void (*)();

// The linker script sets these.
extern "C" const Function constructors_begin[], constructors_end[];
extern "C" const char exception_frames[];

extern "C" void __register_frame_info(const void* frames, void* object);
extern "C" int CallMain(int argc, char** argv) asm("_main");  // C++ forbids to call it by its name

namespace Platform {

efi::Handle image_handle;
efi::SystemTable* system_table;
efi::BootServices* boot_services;
efi::RuntimeServices* runtime_services;

namespace {

constexpr uint32_t kOldestRevision = 0x1000A;  // EFI 1.10

struct ExitHandler {
  Function function;
  ExitHandler* next;
};
ExitHandler* exit_handlers;  // the last one registered is the first to run

[[noreturn]] void Exit(efi::Status status) {
  boot_services->Exit(image_handle, status, 0, nullptr);
  __builtin_unreachable();
}

struct ShellArguments {
  char16_t** vector = nullptr;
  efi::Uintn count = 0;
};

// Only a shell passes any.
ShellArguments GetShellArguments() {
  const auto open = [](const efi::Guid& guid) {
    void* interface = nullptr;
    boot_services->OpenProtocol(image_handle, &guid, &interface, image_handle, nullptr,
                                efi::kOpenGetProtocol);
    return interface;
  };
  if (const auto* shell = static_cast<efi::ShellParameters*>(open(efi::kShellParametersGuid)))
    return {shell->Argv, shell->Argc};
  if (const auto* shell = static_cast<efi::ShellInterface*>(open(efi::kShellInterfaceGuid)))
    return {shell->Argv, shell->Argc};
  return {};
}

// 8-bit copies of the arguments, in one block behind their vector.
char** Narrow(const ShellArguments& arguments) {
  size_t size = (arguments.count + 1) * sizeof(char*);
  for (size_t i = 0; i < arguments.count; i++)
    size += std::char_traits<char16_t>::length(arguments.vector[i]) + 1;
  auto** const vector = static_cast<char**>(calloc(1, size));
  if (!vector) return nullptr;
  char* text = reinterpret_cast<char*>(vector + arguments.count + 1);
  for (size_t i = 0; i < arguments.count; i++) {
    vector[i] = text;
    for (const char16_t* from = arguments.vector[i]; *from; from++)
      *text++ = *from < 0x100 ? char(*from) : '?';
    text++;
  }
  return vector;
}

[[noreturn]] void Finish() {
  while (exit_handlers) {
    const Function function = exit_handlers->function;
    exit_handlers = exit_handlers->next;
    function();
  }
  FreeHeap();
  // Whatever the program did: the boot manager is to go on to its next entry.
  Exit(efi::kLoadError);
}

}  // namespace

void Stop(const char* reason, const char* subject) {
  fprintf(stderr, "%s%s.\n", reason, subject);
  Sleep(10);
  Exit(efi::kAborted);
}

}  // namespace Platform

extern "C" {

// The compiler's headers register the destructors of static objects here.
int atexit(Function handler) {
  auto* const added = static_cast<Platform::ExitHandler*>(malloc(sizeof(Platform::ExitHandler)));
  if (!added) return -1;
  *added = {handler, Platform::exit_handlers};
  Platform::exit_handlers = added;
  return 0;
}

// The compiler lets `main` call this before anything else.
void __main() {
  // The list is sorted by priority, the first in it to run last.
  for (const Function* at = constructors_end; at != constructors_begin;) (*--at)();
}

efi::Status _ModuleEntryPoint(efi::Handle image, efi::SystemTable* system) {
  using namespace Platform;
  image_handle = image;
  system_table = system;
  boot_services = system->BootServices;
  runtime_services = system->RuntimeServices;
  if (system->Hdr.Revision < kOldestRevision) {
    system->ConOut->OutputString(system->ConOut,
                                 u"Please start this image in EFI higher version \r\n");
    Exit(efi::kUnsupported);
  }
  boot_services->SetWatchdogTimer(0, 0, 0, nullptr);  // a menu may wait for longer

  static void* frames_object[16];  // room that the unwinder asks for
  __register_frame_info(exception_frames, frames_object);
  StartHeap();
  StartErrorOutput();

  const ShellArguments arguments = GetShellArguments();
  if (char** const vector = Narrow(arguments)) {
    CallMain(int(arguments.count), vector);
  } else {
    Print(u"Not enough memory for the arguments.\n");
  }
  Finish();
}

}  // extern "C"
