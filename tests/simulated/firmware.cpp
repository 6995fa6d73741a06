/*
 * Plays the firmware for a program that runs as an ordinary process. The constructor fills the
 * system, boot and runtime tables and points Platform at them; the destructor takes them away
 * again. Table functions can't capture, so they reach the object through one global pointer, which
 * is why only one may exist at a time. Time is simulated too: waits and stalls move the clock
 * forward at once. Leaving the boot services empties their table, and entering the kernel throws,
 * which brings control back to the test.
 */
#include "tests/simulated/firmware.h"

#include <algorithm>
#include <stdexcept>

#include "core/common/text.h"

namespace Simulated {
namespace {

// The tables hold plain functions, which find their firmware here.
Firmware* current;

// What an event handle points to, except for the keyboard's.
struct Timer {
  // On the simulated clock, in units of 100 ns.
  uint64_t due;
};

// The largest value, so a timer that isn't set compares as later than any that is.
constexpr uint64_t kNever = ~uint64_t{0};

}  // namespace

Firmware::Firmware() {
  if (current) throw std::logic_error("There is a simulated firmware already.");
  current = this;
  system.Hdr.Revision = 0x20046;
  system.ConIn = &keyboard;
  system.ConOut = system.StdErr = &screen;
  system.BootServices = &boot;
  system.RuntimeServices = &runtime;
  FillBootServices();
  FillRuntimeServices();

  image.SystemTable = &system;
  // Made before the image's own handle, so it comes first when handles are searched.
  image.DeviceHandle = device = NewHandle();
  image.ImageCodeType = efi::kLoaderCode;
  image.ImageDataType = efi::kLoaderData;
  SetImagePath(DevicePath().File(u"\\EFI\\BOOT\\BOOTIA32.EFI"));

  Platform::image_handle = Install(efi::kLoadedImageGuid, &image);
  Platform::system_table = &system;
  // Keeps the services that were there before, so the destructor can put them back.
  without_firmware_ = std::exchange(Platform::boot_services, &boot);
  Platform::runtime_services = &runtime;
}

Firmware::~Firmware() {
  current = nullptr;
  Platform::image_handle = nullptr;
  Platform::system_table = nullptr;
  // Must come before the call below, which then asks the services that remain and not this
  // object's.
  Platform::boot_services = without_firmware_;
  Platform::runtime_services = nullptr;
  GetUnicodeCollation();  // or it remembers this firmware's when the next one has the same address
}

void Firmware::SetImagePath(DevicePath path) {
  // The image only points to the path, so the path is kept in a member. Moving it in first
  // matters, as the pointer is taken from its new place.
  image_path_ = std::move(path);
  image.FilePath = image_path_.Get();
}

// ---- Handles and protocols

efi::Handle Firmware::NewHandle() {
  return &objects_.emplace_back();
}

efi::Handle Firmware::Install(const efi::Guid& protocol, void* interface, efi::Handle handle) {
  if (!handle) handle = NewHandle();
  // A protocol that the handle bears already isn't replaced: the search finds the earlier one
  // first.
  static_cast<Object*>(handle)->protocols.emplace_back(protocol, interface);
  return handle;
}

// Gives the place where the interface is kept, not the interface, so that
// ReinstallProtocolInterface can change it there. Null means that the handle lacks the protocol.
void** Firmware::FindInterface(efi::Handle handle, const efi::Guid& protocol) {
  for (auto& [guid, interface] : static_cast<Object*>(handle)->protocols) {
    if (guid == protocol) return &interface;
  }
  return nullptr;
}

efi::Status Firmware::OpenProtocol(efi::Handle handle, const efi::Guid& protocol,
                                   void** interface) {
  if (!handle) return efi::kInvalidParameter;
  void** const found = FindInterface(handle, protocol);
  *interface = found ? *found : nullptr;
  return found ? efi::kSuccess : efi::kUnsupported;
}

// Called twice as a rule: with too little room it only tells the size, then it fills the buffer.
// Three handles with room for two answer kBufferTooSmall and the size of three.
efi::Status Firmware::LocateHandle(const efi::Guid& protocol, efi::Uintn* size,
                                   efi::Handle* handles) {
  std::vector<efi::Handle> found;
  for (Object& object : objects_) {
    if (FindInterface(&object, protocol)) found.push_back(&object);
  }
  if (found.empty()) return efi::kNotFound;
  const efi::Uintn room = *size;
  *size = efi::Uintn(found.size() * sizeof(efi::Handle));
  if (room < *size) return efi::kBufferTooSmall;
  std::copy(found.begin(), found.end(), handles);
  return efi::kSuccess;
}

// ---- Waiting

efi::Status Firmware::WaitForEvent(efi::Uintn count, efi::Event* events, efi::Uintn* index) {
  const auto due = [&](efi::Event event) {
    // The keyboard's event isn't a Timer, so it must be told apart before the cast.
    return event == keyboard.WaitForKey ? keyboard.NextKeyAt() : static_cast<Timer*>(event)->due;
  };
  // The first event that is due already wins, else the one that comes next.
  *index = 0;
  for (efi::Uintn i = 1; i < count; ++i) {
    // Raising both times to the present makes all that are overdue equal, and the strict
    // comparison then keeps the lower index. At 100, events due at 90 and 50 give index 0; events
    // due at 300 and 200 give index 1.
    if (std::max(due(events[i]), clock.now) < std::max(due(events[*index]), clock.now)) *index = i;
  }
  const efi::Event event = events[*index];
  // Nothing else could wake the program, so the test ends here with an error and doesn't hang.
  if (due(event) == kNever) throw std::logic_error("The program waits for ever.");
  // Jumps to the event without any real waiting, and never goes back for one that is overdue.
  clock.now = std::max(clock.now, due(event));
  // A timer fires once; it must be set again before another wait can end with it.
  if (event != keyboard.WaitForKey) static_cast<Timer*>(event)->due = kNever;
  return efi::kSuccess;
}

// ---- Images

efi::Status Firmware::LoadImage(efi::Handle parent, std::string_view file, efi::Handle* handle) {
  // The two letters that begin an executable for the firmware; the rest of the file isn't looked
  // at.
  if (!file.starts_with("MZ")) return efi::kUnsupported;
  // A list keeps its elements in place, so the address installed below stays valid when more
  // images are loaded.
  Child& child = children.emplace_back();
  child.file = file;
  child.image.ParentHandle = parent;
  child.image.SystemTable = &system;
  *handle = Install(efi::kLoadedImageGuid, &child.image);
  return efi::kSuccess;
}

efi::Status Firmware::ExitBootServices(efi::Uintn map_key) {
  // A key from an outdated memory map is refused before anything changes, so the program can fetch
  // the map again and retry.
  if (map_key != memory.map_key) return efi::kInvalidParameter;
  // From here on, every call of a boot service is a fault that a null function shows. Only objects
  // that go out of scope after KernelEntry may still free their memory; the kernel's pages stay.
  boot = {};
  boot.FreePages = [](efi::PhysicalAddress, efi::Uintn) { return efi::kSuccess; };
  boot.FreePool = [](void* buffer) { return current->memory.FreePool(buffer); };
  // The consoles are boot services as well and go with them.
  system.ConIn = nullptr;
  system.ConOut = system.StdErr = nullptr;
  return efi::kSuccess;
}

// ---- The tables

void Firmware::FillBootServices() {
  // Generic lambdas take the parameter types of the table's entry, so the signatures needn't be
  // repeated here.
  boot.AllocatePages = [](auto... arguments) {
    return current->memory.AllocatePages(arguments...);
  };
  boot.FreePages = [](auto... arguments) { return current->memory.FreePages(arguments...); };
  boot.GetMemoryMap = [](auto... arguments) { return current->memory.GetMemoryMap(arguments...); };
  boot.AllocatePool = [](auto... arguments) { return current->memory.AllocatePool(arguments...); };
  boot.FreePool = [](void* buffer) { return current->memory.FreePool(buffer); };

  boot.CreateEvent = [](uint32_t type, efi::TaskPriority, efi::EventNotify, void*,
                        efi::Event* event) {
    if (type != efi::kEventTimer) return efi::kUnsupported;
    *event = new Timer{kNever};
    return efi::kSuccess;
  };
  boot.SetTimer = [](efi::Event event, efi::TimerDelay type, uint64_t time) {
    if (type == efi::kTimerPeriodic) return efi::kUnsupported;
    // The time is relative to the simulated clock. Cancelling sets it back to never.
    static_cast<Timer*>(event)->due =
        type == efi::kTimerRelative ? current->clock.now + time : kNever;
    return efi::kSuccess;
  };
  boot.WaitForEvent = [](auto... arguments) { return current->WaitForEvent(arguments...); };
  // Takes timers only. Like a wait, a successful check uses up the signal.
  boot.CheckEvent = [](efi::Event event) {
    auto* const timer = static_cast<Timer*>(event);
    if (timer->due > current->clock.now) return efi::kNotReady;
    timer->due = kNever;
    return efi::kSuccess;
  };
  boot.CloseEvent = [](efi::Event event) {
    delete static_cast<Timer*>(event);
    return efi::kSuccess;
  };

  boot.ReinstallProtocolInterface = [](efi::Handle handle, const efi::Guid* protocol, void* old,
                                       void* changed) {
    void** const interface = current->FindInterface(handle, *protocol);
    // The caller must name the present interface; a stale one changes nothing.
    if (!interface || *interface != old) return efi::kNotFound;
    *interface = changed;
    return efi::kSuccess;
  };
  boot.HandleProtocol = [](efi::Handle handle, const efi::Guid* protocol, void** interface) {
    return current->OpenProtocol(handle, *protocol, interface);
  };
  boot.OpenProtocol = [](efi::Handle handle, const efi::Guid* protocol, void** interface,
                         efi::Handle, efi::Handle,
                         uint32_t) { return current->OpenProtocol(handle, *protocol, interface); };
  boot.CloseProtocol = [](efi::Handle handle, const efi::Guid* protocol, efi::Handle, efi::Handle) {
    return current->FindInterface(handle, *protocol) ? efi::kSuccess : efi::kNotFound;
  };
  boot.LocateHandle = [](efi::LocateSearchType type, const efi::Guid* protocol, void*,
                         efi::Uintn* size, efi::Handle* handles) {
    if (type != efi::kByProtocol) return efi::kUnsupported;
    return current->LocateHandle(*protocol, size, handles);
  };
  boot.LocateProtocol = [](const efi::Guid* protocol, void*, void** interface) {
    // The first handle in order of creation wins, so a test decides by the order in which it
    // installs displays or volumes.
    for (Object& object : current->objects_) {
      if (void** const found = current->FindInterface(&object, *protocol)) {
        *interface = *found;
        return efi::kSuccess;
      }
    }
    *interface = nullptr;
    return efi::kNotFound;
  };

  boot.ConnectController = [](efi::Handle, efi::Handle*, efi::DevicePath*, efi::Boolean) {
    return efi::kNotFound;  // all devices have their drivers
  };

  boot.LoadImage = [](efi::Boolean, efi::Handle parent, const efi::DevicePath*, void* source,
                      efi::Uintn size, efi::Handle* handle) {
    return current->LoadImage(parent, {static_cast<const char*>(source), size}, handle);
  };
  boot.StartImage = [](efi::Handle, efi::Uintn*, char16_t**) { return efi::kSuccess; };
  boot.ExitBootServices = [](efi::Handle, efi::Uintn map_key) {
    return current->ExitBootServices(map_key);
  };

  boot.Stall = [](efi::Uintn microseconds) {
    // The clock counts in units of 100 ns, so 50 microseconds add 500. The 64-bit factor keeps the
    // product from overflowing on a 32-bit Uintn.
    current->clock.now += microseconds * uint64_t{10};
    return efi::kSuccess;
  };
}

void Firmware::FillRuntimeServices() {
  runtime.GetTime = [](efi::Time* time, efi::TimeCapabilities*) {
    *time = current->time;
    return efi::kSuccess;
  };
  runtime.SetVirtualAddressMap = [](efi::Uintn, efi::Uintn, uint32_t, efi::MemoryDescriptor*) {
    // GetMemoryMap is null once the boot services are left, so this succeeds only afterwards.
    return current->boot.GetMemoryMap ? efi::kUnsupported : efi::kSuccess;
  };
  runtime.GetVariable = [](auto... arguments) { return current->variables.Get(arguments...); };
  runtime.SetVariable = [](auto... arguments) { return current->variables.Set(arguments...); };
  runtime.GetNextVariableName = [](auto... arguments) {
    return current->variables.GetNextName(arguments...);
  };
}

}  // namespace Simulated

void Platform::EnterKernel(uint32_t entry, uint32_t boot_parameters) {
  // Stored before the throw, so a test can still look at it if something on the way catches the
  // exception.
  Simulated::current->kernel = {entry, boot_parameters};
  throw Simulated::current->kernel;
}
