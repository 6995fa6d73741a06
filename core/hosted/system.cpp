#include "platform/system.h"

// Nobody answers here: what asks the firmware goes on without it.
namespace Platform {

efi::Handle image_handle;
efi::SystemTable* system_table;
efi::BootServices* boot_services;
efi::RuntimeServices* runtime_services;

}  // namespace Platform
