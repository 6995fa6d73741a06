#pragma once

#include <cstdint>

#include "platform/uefi/uefi.h"

// What the loader needs beside the firmware's own tables. The image's runtime supplies it on the
// firmware, the simulated firmware in the tests, where pauses take no time and the printed text
// can be read.
namespace Platform {

// Programs without firmware have a table in which only LocateProtocol answers, see core/hosted.
extern efi::Handle image_handle;
extern efi::SystemTable* system_table;
extern efi::BootServices* boot_services;
extern efi::RuntimeServices* runtime_services;

// Formatted text to the console, "\n" as a new line. %s takes char16_t text, %hs 8-bit text.
// Texts that come from outside are arguments, never the format.
void Print(const char16_t* format, ...);

void Sleep(uint32_t seconds);

// Leaves for a kernel's 32-bit entry in the state that the Linux boot protocol asks for. Boot
// services are gone by then.
[[noreturn]] void EnterKernel(uint32_t entry, uint32_t boot_parameters);

}  // namespace Platform
