#pragma once

#include "platform/uefi/base.h"
#include "platform/uefi/console.h"
#include "platform/uefi/device_path.h"

// The system table and the two tables of services behind it, every slot in its place.
namespace efi {

struct TableHeader {
  alignas(8) uint64_t Signature;
  uint32_t Revision;  // 1.10 is 0x1000A, 2.70 is 0x20046
  uint32_t HeaderSize;
  uint32_t CRC32;
  uint32_t Reserved;
};
static_assert(sizeof(TableHeader) == 24);

// ---- Memory

enum AllocateType : uint32_t { kAllocateAnyPages, kAllocateMaxAddress, kAllocateAddress };

enum MemoryType : uint32_t {
  kReservedMemoryType,
  kLoaderCode,
  kLoaderData,
  kBootServicesCode,
  kBootServicesData,
  kRuntimeServicesCode,
  kRuntimeServicesData,
  kConventionalMemory,
  kUnusableMemory,
  kAcpiReclaimMemory,
  kAcpiMemoryNvs,
  kMemoryMappedIo,
  kMemoryMappedIoPortSpace,
  kPalCode,
  kPersistentMemory,
};

constexpr uint32_t kPageSize = 4096;

// The firmware's stride between descriptors may be larger than this structure.
struct MemoryDescriptor {
  uint32_t Type;
  alignas(8) PhysicalAddress PhysicalStart;
  alignas(8) uint64_t VirtualStart;
  alignas(8) uint64_t NumberOfPages;
  alignas(8) uint64_t Attribute;
};
static_assert(sizeof(MemoryDescriptor) == 40);

constexpr uint64_t kMemoryUc = 0x1;
constexpr uint64_t kMemoryWc = 0x2;
constexpr uint64_t kMemoryWt = 0x4;
constexpr uint64_t kMemoryWb = 0x8;
constexpr uint64_t kMemoryUce = 0x10;
constexpr uint64_t kMemoryWp = 0x1000;
constexpr uint64_t kMemoryRp = 0x2000;
constexpr uint64_t kMemoryXp = 0x4000;
constexpr uint64_t kMemoryRuntime = 0x8000000000000000;

// ---- Events

using TaskPriority = Uintn;
constexpr TaskPriority kTplApplication = 4;
constexpr TaskPriority kTplCallback = 8;
constexpr TaskPriority kTplNotify = 16;
constexpr TaskPriority kTplHighLevel = 31;

constexpr uint32_t kEventTimer = 0x80000000;
constexpr uint32_t kEventRuntime = 0x40000000;
constexpr uint32_t kEventNotifyWait = 0x100;
constexpr uint32_t kEventNotifySignal = 0x200;

enum TimerDelay : uint32_t { kTimerCancel, kTimerPeriodic, kTimerRelative };

using EventNotify = void (*)(Event event, void* context);

// ---- Handles and protocols

enum InterfaceType : uint32_t { kNativeInterface };
enum LocateSearchType : uint32_t { kAllHandles, kByRegisterNotify, kByProtocol };

constexpr uint32_t kOpenByHandleProtocol = 1;
constexpr uint32_t kOpenGetProtocol = 2;
constexpr uint32_t kOpenTestProtocol = 4;
constexpr uint32_t kOpenByChildController = 8;
constexpr uint32_t kOpenByDriver = 0x10;
constexpr uint32_t kOpenExclusive = 0x20;

struct OpenProtocolInformationEntry {
  Handle AgentHandle;
  Handle ControllerHandle;
  uint32_t Attributes;
  uint32_t OpenCount;
};

struct BootServices {
  TableHeader Hdr;

  TaskPriority (*RaiseTPL)(TaskPriority priority);
  void (*RestoreTPL)(TaskPriority priority);

  // With kAllocateMaxAddress, *memory is the highest address that the pages may touch.
  Status (*AllocatePages)(AllocateType type, MemoryType memory_type, Uintn pages,
                          PhysicalAddress* memory);
  Status (*FreePages)(PhysicalAddress memory, Uintn pages);
  Status (*GetMemoryMap)(Uintn* map_size, MemoryDescriptor* map, Uintn* map_key,
                         Uintn* descriptor_size, uint32_t* descriptor_version);
  Status (*AllocatePool)(MemoryType type, Uintn size, void** buffer);
  Status (*FreePool)(void* buffer);

  Status (*CreateEvent)(uint32_t type, TaskPriority notify_priority, EventNotify notify,
                        void* context, Event* event);
  Status (*SetTimer)(Event event, TimerDelay type, uint64_t time);  // in units of 100 ns
  Status (*WaitForEvent)(Uintn count, Event* events, Uintn* index);
  Status (*SignalEvent)(Event event);
  Status (*CloseEvent)(Event event);
  Status (*CheckEvent)(Event event);

  Status (*InstallProtocolInterface)(Handle* handle, const Guid* protocol, InterfaceType type,
                                     void* interface);
  Status (*ReinstallProtocolInterface)(Handle handle, const Guid* protocol, void* old_interface,
                                       void* new_interface);
  Status (*UninstallProtocolInterface)(Handle handle, const Guid* protocol, void* interface);
  Status (*HandleProtocol)(Handle handle, const Guid* protocol, void** interface);
  void* Reserved;
  Status (*RegisterProtocolNotify)(const Guid* protocol, Event event, void** registration);
  Status (*LocateHandle)(LocateSearchType type, const Guid* protocol, void* search_key,
                         Uintn* buffer_size, Handle* buffer);
  Status (*LocateDevicePath)(const Guid* protocol, DevicePath** path, Handle* device);
  Status (*InstallConfigurationTable)(const Guid* guid, void* table);

  Status (*LoadImage)(Boolean boot_policy, Handle parent_image, const DevicePath* path,
                      void* source, Uintn source_size, Handle* image);
  Status (*StartImage)(Handle image, Uintn* exit_data_size, char16_t** exit_data);
  Status (*Exit)(Handle image, Status status, Uintn exit_data_size, char16_t* exit_data);
  Status (*UnloadImage)(Handle image);
  Status (*ExitBootServices)(Handle image, Uintn map_key);

  Status (*GetNextMonotonicCount)(uint64_t* count);
  Status (*Stall)(Uintn microseconds);
  Status (*SetWatchdogTimer)(Uintn seconds, uint64_t code, Uintn data_size, char16_t* data);

  Status (*ConnectController)(Handle controller, Handle* drivers, DevicePath* remaining_path,
                              Boolean recursive);
  Status (*DisconnectController)(Handle controller, Handle driver, Handle child);

  Status (*OpenProtocol)(Handle handle, const Guid* protocol, void** interface, Handle agent,
                         Handle controller, uint32_t attributes);
  Status (*CloseProtocol)(Handle handle, const Guid* protocol, Handle agent, Handle controller);
  Status (*OpenProtocolInformation)(Handle handle, const Guid* protocol,
                                    OpenProtocolInformationEntry** entries, Uintn* count);

  Status (*ProtocolsPerHandle)(Handle handle, Guid*** protocols, Uintn* count);
  Status (*LocateHandleBuffer)(LocateSearchType type, const Guid* protocol, void* search_key,
                               Uintn* count, Handle** handles);
  Status (*LocateProtocol)(const Guid* protocol, void* registration, void** interface);
  Status (*InstallMultipleProtocolInterfaces)(Handle* handle, ...);
  Status (*UninstallMultipleProtocolInterfaces)(Handle handle, ...);

  Status (*CalculateCrc32)(const void* data, Uintn size, uint32_t* crc);
  void (*CopyMem)(void* destination, const void* source, Uintn size);
  void (*SetMem)(void* buffer, Uintn size, uint8_t value);
  Status (*CreateEventEx)(uint32_t type, TaskPriority notify_priority, EventNotify notify,
                          const void* context, const Guid* group, Event* event);
};
static_assert(LiesAt(offsetof(BootServices, AllocatePages), 32));
static_assert(LiesAt(offsetof(BootServices, CreateEvent), 52));
static_assert(LiesAt(offsetof(BootServices, HandleProtocol), 88));
static_assert(LiesAt(offsetof(BootServices, LoadImage), 112));
static_assert(LiesAt(offsetof(BootServices, ExitBootServices), 128));
static_assert(LiesAt(offsetof(BootServices, OpenProtocol), 152));
static_assert(LiesAt(offsetof(BootServices, LocateProtocol), 172));
static_assert(LiesAt(sizeof(BootServices), 200));

// ---- Runtime services

struct Time {
  uint16_t Year;
  uint8_t Month;  // from 1, like the day
  uint8_t Day;
  uint8_t Hour;
  uint8_t Minute;
  uint8_t Second;
  uint8_t Pad1;
  uint32_t Nanosecond;
  int16_t TimeZone;  // minutes from UTC, or kUnspecifiedTimeZone
  uint8_t Daylight;
  uint8_t Pad2;
};
static_assert(sizeof(Time) == 16);

constexpr int16_t kUnspecifiedTimeZone = 0x7FF;

struct TimeCapabilities {
  uint32_t Resolution;
  uint32_t Accuracy;
  Boolean SetsToZero;
};

constexpr uint32_t kVariableNonVolatile = 1;
constexpr uint32_t kVariableBootserviceAccess = 2;
constexpr uint32_t kVariableRuntimeAccess = 4;

enum ResetType : uint32_t { kResetCold, kResetWarm, kResetShutdown };

struct CapsuleHeader;

struct RuntimeServices {
  TableHeader Hdr;

  Status (*GetTime)(Time* time, TimeCapabilities* capabilities);
  Status (*SetTime)(Time* time);
  Status (*GetWakeupTime)(Boolean* enabled, Boolean* pending, Time* time);
  Status (*SetWakeupTime)(Boolean enable, Time* time);

  Status (*SetVirtualAddressMap)(Uintn map_size, Uintn descriptor_size, uint32_t descriptor_version,
                                 MemoryDescriptor* map);
  Status (*ConvertPointer)(Uintn debug_disposition, void** address);

  Status (*GetVariable)(const char16_t* name, const Guid* vendor, uint32_t* attributes,
                        Uintn* data_size, void* data);
  Status (*GetNextVariableName)(Uintn* name_size, char16_t* name, Guid* vendor);
  Status (*SetVariable)(const char16_t* name, const Guid* vendor, uint32_t attributes,
                        Uintn data_size, const void* data);

  Status (*GetNextHighMonotonicCount)(uint32_t* high_count);
  void (*ResetSystem)(ResetType type, Status status, Uintn data_size, void* data);

  Status (*UpdateCapsule)(CapsuleHeader** capsules, Uintn count, PhysicalAddress scatter_gather);
  Status (*QueryCapsuleCapabilities)(CapsuleHeader** capsules, Uintn count, uint64_t* maximum_size,
                                     ResetType* reset);
  Status (*QueryVariableInfo)(uint32_t attributes, uint64_t* maximum_storage,
                              uint64_t* remaining_storage, uint64_t* maximum_variable);
};
static_assert(LiesAt(offsetof(RuntimeServices, SetVirtualAddressMap), 40));
static_assert(LiesAt(offsetof(RuntimeServices, GetVariable), 48));
static_assert(LiesAt(sizeof(RuntimeServices), 80));

// ---- System table

struct ConfigurationTable {
  Guid VendorGuid;
  void* VendorTable;
};

// A configuration table that tells which runtime services a system may call.
struct RuntimeProperties {
  uint16_t Version;  // 1
  uint16_t Length;   // of this structure
  uint32_t RuntimeServicesSupported;
};
static_assert(sizeof(RuntimeProperties) == 8);

constexpr Guid kRuntimePropertiesGuid{
    0xEB66918A, 0x7EEF, 0x402A, {0x84, 0x2E, 0x93, 0x1D, 0x21, 0xC3, 0x8A, 0xE9}};

struct SystemTable {
  TableHeader Hdr;
  char16_t* FirmwareVendor;
  uint32_t FirmwareRevision;
  Handle ConsoleInHandle;
  SimpleTextInput* ConIn;
  Handle ConsoleOutHandle;
  SimpleTextOutput* ConOut;
  Handle StandardErrorHandle;
  SimpleTextOutput* StdErr;
  efi::RuntimeServices* RuntimeServices;
  efi::BootServices* BootServices;
  Uintn NumberOfTableEntries;
  efi::ConfigurationTable* ConfigurationTable;
};
static_assert(LiesAt(offsetof(SystemTable, ConIn), 36));
static_assert(LiesAt(offsetof(SystemTable, ConOut), 44));
static_assert(LiesAt(offsetof(SystemTable, BootServices), 60));
static_assert(LiesAt(sizeof(SystemTable), 72));

// The vendor of the variables that the boot manager works with ("BootOrder", "SecureBoot" …).
constexpr Guid kGlobalVariableGuid{
    0x8BE4DF61, 0x93CA, 0x11D2, {0xAA, 0x0D, 0x00, 0xE0, 0x98, 0x03, 0x2B, 0x8C}};

// Attributes of the load options in the "Boot####" variables.
constexpr uint32_t kLoadOptionActive = 1;
constexpr uint32_t kLoadOptionForceReconnect = 2;
constexpr uint32_t kLoadOptionHidden = 8;
constexpr uint32_t kLoadOptionCategory = 0x1F00;
constexpr uint32_t kLoadOptionCategoryApp = 0x100;

}  // namespace efi
