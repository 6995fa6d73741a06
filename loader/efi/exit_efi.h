#pragma once

#include "loader/efi/boot_parameters.h"

namespace EfiLoader {

// Ends the firmware's boot services and tells the kernel about the memory. When it returns, all
// memory is the kernel's: nothing may be allocated, freed or printed any more.
//
// `map_runtime_services` is for kernels that call the firmware's runtime services below their own
// half of the address space and leave it to the loader to tell the firmware so.
void ExitEFI(BootParameters& parameters, bool map_runtime_services);

}  // namespace EfiLoader
