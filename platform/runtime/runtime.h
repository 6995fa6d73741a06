#pragma once

#include "platform/uefi/uefi.h"

// What the files of the runtime know of each other.
namespace Platform {

void StartHeap();
void FreeHeap();

// Standard error goes to the firmware's error device only when the user asks for it.
void StartErrorOutput();

// The end where going on would be wrong: says why, gives the user time to read it, and returns to
// the firmware. Nothing is cleaned up, since anything may be broken.
[[noreturn]] void Stop(const char* reason, const char* subject = "");

}  // namespace Platform
