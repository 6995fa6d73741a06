#pragma once

#include "platform/uefi/base.h"

// Graphics: modes and solid rectangles over the current and the older display protocol, and what
// the monitor says of itself.
namespace efi {

struct BltPixel {
  uint8_t Blue;
  uint8_t Green;
  uint8_t Red;
  uint8_t Reserved;
};

// The same numbers in both protocols.
enum BltOperation : uint32_t {
  kBltVideoFill,
  kBltVideoToBltBuffer,
  kBltBufferToVideo,
  kBltVideoToVideo,
};

enum GraphicsPixelFormat : uint32_t {
  kPixelRedGreenBlueReserved8BitPerColor,
  kPixelBlueGreenRedReserved8BitPerColor,
  kPixelBitMask,
  kPixelBltOnly,
};

struct PixelBitmask {
  uint32_t RedMask;
  uint32_t GreenMask;
  uint32_t BlueMask;
  uint32_t ReservedMask;
};

struct GraphicsModeInformation {
  uint32_t Version;
  uint32_t HorizontalResolution;
  uint32_t VerticalResolution;
  GraphicsPixelFormat PixelFormat;
  PixelBitmask PixelInformation;
  uint32_t PixelsPerScanLine;
};
static_assert(sizeof(GraphicsModeInformation) == 36);

struct GraphicsMode {
  uint32_t MaxMode;  // the number of modes
  uint32_t Mode;
  GraphicsModeInformation* Info;
  Uintn SizeOfInfo;
  alignas(8) PhysicalAddress FrameBufferBase;
  Uintn FrameBufferSize;
};
static_assert(LiesAt(offsetof(GraphicsMode, FrameBufferBase), 16));
static_assert(LiesAt(offsetof(GraphicsMode, FrameBufferSize), 24));

struct GraphicsOutput {
  // The information comes from pool memory that the caller frees.
  Status (*QueryMode)(GraphicsOutput* self, uint32_t mode, Uintn* size_of_info,
                      GraphicsModeInformation** info);
  Status (*SetMode)(GraphicsOutput* self, uint32_t mode);
  Status (*Blt)(GraphicsOutput* self, BltPixel* buffer, BltOperation operation, Uintn source_x,
                Uintn source_y, Uintn destination_x, Uintn destination_y, Uintn width, Uintn height,
                Uintn delta);
  GraphicsMode* Mode;
};

struct UgaDraw {
  Status (*GetMode)(UgaDraw* self, uint32_t* horizontal_resolution, uint32_t* vertical_resolution,
                    uint32_t* color_depth, uint32_t* refresh_rate);
  Status (*SetMode)(UgaDraw* self, uint32_t horizontal_resolution, uint32_t vertical_resolution,
                    uint32_t color_depth, uint32_t refresh_rate);
  Status (*Blt)(UgaDraw* self, BltPixel* buffer, BltOperation operation, Uintn source_x,
                Uintn source_y, Uintn destination_x, Uintn destination_y, Uintn width, Uintn height,
                Uintn delta);
};

struct EdidActive {
  uint32_t SizeOfEdid;
  uint8_t* Edid;
};

constexpr Guid kGraphicsOutputGuid{
    0x9042A9DE, 0x23DC, 0x4A38, {0x96, 0xFB, 0x7A, 0xDE, 0xD0, 0x80, 0x51, 0x6A}};
constexpr Guid kUgaDrawGuid{
    0x982C298B, 0xF4FA, 0x41CB, {0xB8, 0x38, 0x77, 0xAA, 0x68, 0x8F, 0xB8, 0x39}};
constexpr Guid kEdidActiveGuid{
    0xBD8C1056, 0x9F36, 0x44EC, {0x92, 0xA8, 0xA6, 0x33, 0x7F, 0x81, 0x79, 0x86}};

}  // namespace efi
