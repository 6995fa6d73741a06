// Runs on the firmware and shows that what C++ programs take for granted holds there. Each check
// prints "ok NAME" or "failed NAME"; "proof done" comes last.
#include <sys/time.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/system.h"

namespace {

// A failed check does not end the program, so the later ones still report.
void Check(const char* name, bool holds) {
  Platform::Print(u"%hs %hs\n", holds ? "ok" : "failed", name);
}

// ---- Exceptions

int living;

// `living` is the number of objects built and not yet destroyed. A copy would not be counted when
// it is made but would be when it goes, so these objects must not be copied.
struct Counted {
  Counted() { living++; }
  ~Counted() { living--; }
};

struct Failure {
  virtual ~Failure() = default;
  int code = 0;
};
struct ReadFailure : virtual Failure {};
struct DiskFailure : virtual Failure {};
// Both bases share one virtual Failure, so `code` is unambiguous. A handler for DiskFailure has to
// find the second base within the object, and from there the shared one.
struct DiskReadFailure : ReadFailure, DiskFailure {
  explicit DiskReadFailure(int number) { code = number; }
  Counted counted;
};

// Without inlining, Read, Open and Mount keep frames of their own, and the exception really has to
// unwind through them.
[[gnu::noinline]] void Read(int code) {
  Counted local;
  throw DiskReadFailure(code);
}

[[gnu::noinline]] void Open(int code) {
  const auto on_heap = std::make_unique<Counted>();
  try {
    Read(code);
  } catch (const std::string&) {
    // Reached just if the handler for strings wrongly takes a DiskReadFailure.
    Check("exceptions of other types pass", false);
  }
}

// With the `try` around the whole body, `local` is destroyed before the handler runs, and the
// handler's value becomes the function's.
[[gnu::noinline]] int Mount(int code) try {
  Counted local;
  Open(code);
  return 0;
} catch (const DiskFailure& failure) {
  return failure.code;
}

void CheckExceptions() {
  Check("exceptions are caught by a virtual base", Mount(42) == 42);
  // Four objects were counted: one local each in Mount and Read, one on the heap in Open and one
  // inside the exception. The exception goes when Mount's handler ends, so this must follow the
  // call.
  Check("destructors run on the way", living == 0);
  bool caught = false;
  try {
    // This is 64 KiB less than 2 GiB, a size that a 32-bit vector still accepts. So the allocation
    // itself has to fail, and with bad_alloc.
    std::vector<char> memory(0x7FFF0000);
  } catch (const std::bad_alloc&) {
    caught = true;
  }
  Check("too much memory is refused", caught);
}

// ---- The firmware's structures

void CheckStructures() {
  void* found = nullptr;
  Platform::boot_services->HandleProtocol(Platform::image_handle, &efi::kLoadedImageGuid, &found);
  const auto* const image = static_cast<const efi::LoadedImage*>(found);
  // The image's header begins where the loaded image does, and knows its size as well.
  const auto* const base = static_cast<const char*>(image->ImageBase);
  uint32_t header, size;
  // In a PE image, offset 0x3C holds the position of the PE header, and the image's size lies 0x50
  // behind that.
  memcpy(&header, base + 0x3C, sizeof header);
  memcpy(&size, base + header + 0x50, sizeof size);
  // Nine 4-byte fields come before ImageSize. It lies at offset 40 if 64-bit fields are aligned to
  // 8 bytes, but at 36 if to 4, and a wrong choice would shift ImageDataType as well.
  Check("64-bit fields lie where the firmware has them",
        image->ImageSize == size && image->ImageDataType == efi::kLoaderData);
}

// ---- The C library

void CheckHeap() {
  std::map<int, std::string> texts;
  // 7919 and 1000 have no common divisor, so each key from 0 to 999 comes up once, in scattered
  // order: 0, 919, 838 and so on.
  for (int i = 0; i < 1000; i++) texts[i * 7919 % 1000] = std::string(i % 50, 'x');
  bool good = texts.size() == 1000;
  for (const auto& [number, text] : texts) good = good && text == std::string(text.size(), 'x');
  char* memory = static_cast<char*>(malloc(10));
  // Nine letters and the terminator fill the ten bytes exactly, and realloc has to carry them
  // over.
  strcpy(memory, "unchanged");
  memory = static_cast<char*>(realloc(memory, 100'000));
  Check("the heap keeps what it is given",
        good && !strcmp(memory, "unchanged") && uintptr_t(memory) % 16 == 0);
  free(memory);
}

void CheckText() {
  char text[100];
  // The double nearest to 2.675 is a little smaller, so two places give 2.67 and not 2.68.
  snprintf(text, sizeof text, "%5d|%-4s|%08X|%llu|%.2f|%c", -12, "ab", 0xBEEF,
           18446744073709551615ull, 2.675, 'z');
  Check("text is formatted", !strcmp(text, "  -12|ab  |0000BEEF|18446744073709551615|2.67|z"));
}

void CheckTime() {
  const time_t before = time(nullptr);
  Platform::Sleep(2);
  const time_t passed = time(nullptr) - before;
  // Whole seconds are compared, so one second either way is allowed.
  Check("a pause lasts", passed >= 1 && passed <= 3);
  // The last second of 2107 in UTC, beyond 32 bits even without a sign. A time zone east of UTC
  // would already give year 208.
  const time_t late = 4354819199;
  const tm* const local = localtime(&late);
  Check("time goes on after 2038", sizeof(time_t) == 8 && local->tm_year == 207);
  Platform::Print(u"clock %lld\n", time(nullptr));
}

void CheckEnvironment() {
  const char16_t value[] = u"of the shell";
  Platform::runtime_services->SetVariable(u"PROOF", &efi::kShellVariableGuid,
                                          efi::kVariableBootserviceAccess, sizeof value, value);
  const char* const text = getenv("PROOF");
  // PROOF2 was not set and must not be found through the name that it begins with.
  Check("the environment is the shell's",
        text && !strcmp(text, "of the shell") && !getenv("PROOF2"));
}

// ---- The start

// Starts this program once more, as firmware of EFI 1.02 would.
void CheckOldFirmware() {
  constexpr efi::Guid kOwnPathGuid{
      0xBC62157E, 0x3E33, 0x4FEC, {0x99, 0x20, 0x2D, 0x3B, 0x36, 0xD7, 0x50, 0xDF}};
  using Platform::boot_services;
  void* path = nullptr;
  efi::Handle child = nullptr;
  boot_services->HandleProtocol(Platform::image_handle, &kOwnPathGuid, &path);
  boot_services->LoadImage(false, Platform::image_handle, static_cast<efi::DevicePath*>(path),
                           nullptr, 0, &child);
  // The child gets the same system table, so the change has to be made in place and undone after
  // it returns.
  uint32_t& revision = Platform::system_table->Hdr.Revision;
  const uint32_t usual = std::exchange(revision, 0x10009);
  // A child that did not refuse would run this same `main` and start a child of its own.
  const efi::Status status = boot_services->StartImage(child, nullptr, nullptr);
  revision = usual;
  Check("firmware that is too old is refused", status == efi::kUnsupported);
}

// ---- The jump into a kernel

struct KernelState {
  // The order mirrors the pushes in Kernel: the stack grows down, so CS, pushed last, comes first
  // and EDI last. Change both together.
  uint32_t code, data, extra, stack, flags, cr0, cr4;
  uint32_t ebx, ebp, esi, edi;
};

// There is no firmware any more.
void PrintToSerialPort(const char* text) {
  for (; *text; text++) asm volatile("outb %0, %1" : : "a"(*text), "Nd"(uint16_t(0x3F8)));
}

// The assembly calls this by its C name, and `used` keeps it although no C++ code calls it. It
// must not return, as nothing follows the call in Kernel.
extern "C" [[gnu::used]] void JudgeKernelState(const KernelState& state) {
  constexpr uint32_t kInterrupts = 0x200, kPaging = 0x80000000, kLargeEntries = 0x20;
  const bool good = state.code == 0x10 && state.data == 0x18 && state.extra == 0x18 &&
                    state.stack == 0x18 && !(state.flags & kInterrupts) && !(state.cr0 & kPaging) &&
                    !(state.cr4 & kLargeEntries) && state.esi == 0x12345678 && state.ebx == 0 &&
                    state.ebp == 0 && state.edi == 0;
  PrintToSerialPort(good ? "ok " : "failed ");
  PrintToSerialPort("a kernel starts as it expects\r\nproof done\r\n");
  for (;;) asm volatile("hlt");
}

// A naked function has no prologue, so the registers are still as EnterKernel left them. EAX
// carries the control and segment registers to the stack and is therefore not judged. `push %esp`
// stores the value from before the push, which is the address of the finished KernelState.
[[gnu::naked]] void Kernel() {
  asm(R"(
    push %edi
    push %esi
    push %ebp
    push %ebx
    mov %cr4, %eax
    push %eax
    mov %cr0, %eax
    push %eax
    pushf
    mov %ss, %eax
    push %eax
    mov %es, %eax
    push %eax
    mov %ds, %eax
    push %eax
    mov %cs, %eax
    push %eax
    push %esp
    call _JudgeKernelState
  )");
}

void StartKernel() {
  using Platform::boot_services;
  // The buffer is part of the image. Allocating one after the map was read would change the map
  // and make `key` stale, and then ExitBootServices refuses.
  static char map[64 * 1024];
  efi::Uintn size = sizeof map, key = 0, stride = 0;
  uint32_t version = 0;
  boot_services->GetMemoryMap(&size, reinterpret_cast<efi::MemoryDescriptor*>(map), &key, &stride,
                              &version);
  if (boot_services->ExitBootServices(Platform::image_handle, key) != efi::kSuccess)
    Check("the firmware can be left", false);
  // The second argument is what the kernel is to find in ESI.
  Platform::EnterKernel(reinterpret_cast<uint32_t>(&Kernel), 0x12345678);
}

// Built first and so destroyed last, after `main`.
struct Last {
  bool built = Platform::system_table != nullptr;
  bool main_was_here = false;
  ~Last() {
    // This has to be printed before StartKernel, which gives up the firmware's console.
    Check("static objects live around main", main_was_here);
    StartKernel();
  }
} last;

}  // namespace

int main() {
  // Copying `built` ties both facts together: the final check holds just if the constructor ran
  // with the system table in place and `main` ran after it.
  last.main_was_here = last.built;
  CheckExceptions();
  CheckStructures();
  CheckHeap();
  CheckText();
  CheckTime();
  CheckEnvironment();
  CheckOldFirmware();
  // Returning destroys the static objects, and that starts the kernel.
  return 0;
}
