#pragma once

#include "platform/uefi/file_system.h"
#include "platform/uefi/loaded_image.h"

// The arguments of an image that a UEFI shell started: the current protocol and the one of the
// EFI 1.1 shell.
namespace efi {

struct ShellParameters {
  char16_t** Argv;
  Uintn Argc;
  File* StdIn;
  File* StdOut;
  File* StdErr;
};

struct ShellInterface {
  Handle ImageHandle;
  LoadedImage* Info;
  char16_t** Argv;
  Uintn Argc;
  char16_t** RedirArgv;
  Uintn RedirArgc;
  File* StdIn;
  File* StdOut;
  File* StdErr;
  void* ArgInfo;
  Boolean EchoOn;
};
static_assert(LiesAt(offsetof(ShellInterface, Argc), 12));

constexpr Guid kShellParametersGuid{
    0x752F3136, 0x4E16, 0x4FDC, {0xA2, 0x2A, 0xE5, 0xF4, 0x68, 0x12, 0xF4, 0xCA}};
constexpr Guid kShellInterfaceGuid{
    0x47C7B223, 0xC42A, 0x11D2, {0x8E, 0x57, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x3B}};

// The vendor of the variables that hold the shell's environment.
constexpr Guid kShellVariableGuid{
    0x158DEF5A, 0xF656, 0x419C, {0xB0, 0x27, 0x7A, 0x31, 0x92, 0xC0, 0x79, 0xD2}};

}  // namespace efi
