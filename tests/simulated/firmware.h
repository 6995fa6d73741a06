#pragma once

#include <list>
#include <string>
#include <utility>
#include <vector>

#include "platform/system.h"
#include "tests/simulated/calls.h"
#include "tests/simulated/console.h"
#include "tests/simulated/device_path.h"
#include "tests/simulated/memory.h"
#include "tests/simulated/variables.h"

namespace Simulated {

// Thrown by Platform::EnterKernel. The pages that the kernel was given still hold their contents.
struct KernelEntry {
  uint32_t entry = 0;
  uint32_t boot_parameters = 0;
};

// A machine's firmware, for as long as the object lives: one at a time. The program under test is
// an image that it loaded from `device`.
//
// The tables may be changed: a test puts its own functions there (lambdas that capture nothing), or
// watches the present ones with Calls. A service that isn't simulated is null and ends the test.
class Firmware {
 public:
  Firmware();
  ~Firmware();
  Firmware(const Firmware&) = delete;

  efi::SystemTable system{};
  efi::BootServices boot{};
  efi::RuntimeServices runtime{};

  Clock clock;
  Keyboard keyboard{clock};
  Screen screen;
  Memory memory;
  Variables variables;
  efi::Time time{2024, 2, 29, 12, 34, 56, 0, 0, efi::kUnspecifiedTimeZone, 0, 0};  // on its clock

  // Puts a protocol on a handle, or on a new one. Handles are found in the order of their creation.
  efi::Handle Install(const efi::Guid& protocol, void* interface, efi::Handle handle = nullptr);

  // The file that the program was loaded from.
  void SetImagePath(DevicePath path);

  efi::Handle device;        // bears nothing at first
  efi::LoadedImage image{};  // of the program under test

  // What the program loaded in its turn. Starting an image answers kSuccess at once.
  struct Child {
    efi::LoadedImage image;
    std::string file;
  };
  std::list<Child> children;

  KernelEntry kernel;  // also for those who don't see it thrown

 private:
  struct Object {
    std::vector<std::pair<efi::Guid, void*>> protocols;
  };
  void FillBootServices();
  void FillRuntimeServices();
  efi::Handle NewHandle();
  void** FindInterface(efi::Handle handle, const efi::Guid& protocol);
  efi::Status OpenProtocol(efi::Handle handle, const efi::Guid& protocol, void** interface);
  efi::Status LocateHandle(const efi::Guid& protocol, efi::Uintn* size, efi::Handle* handles);
  efi::Status WaitForEvent(efi::Uintn count, efi::Event* events, efi::Uintn* index);
  efi::Status LoadImage(efi::Handle parent, std::string_view file, efi::Handle* handle);
  efi::Status ExitBootServices(efi::Uintn map_key);

  efi::BootServices* without_firmware_;  // what else answers the core
  std::list<Object> objects_;
  DevicePath image_path_;
};

}  // namespace Simulated
