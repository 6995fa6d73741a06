#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstdint>
#include <optional>

// A monitor's description of itself, and what that means for a mode.
namespace EfiLoader {

using boost::endian::little_uint16_t;

// An entry that describes one picture exactly, or something else when its pixel clock is 0.
struct EdidTiming {
  little_uint16_t pixel_clock;
  uint8_t horizontal_active;
  uint8_t horizontal_blank;
  uint8_t horizontal_high;  // bits 7-4 belong to the active part, the same for vertical_high
  uint8_t vertical_active;
  uint8_t vertical_blank;
  uint8_t vertical_high;
  uint8_t unused[10];

  uint32_t Width() const { return horizontal_active + (horizontal_high >> 4) * 256; }
  uint32_t Height() const { return vertical_active + (vertical_high >> 4) * 256; }
};
static_assert(sizeof(EdidTiming) == 18);

// An entry of the same size that tells the monitor's limits.
struct EdidRangeLimits {
  uint8_t tag[5];        // 0, 0, 0, 0xFD, 0
  uint8_t min_vertical;  // Hz
  uint8_t max_vertical;
  uint8_t min_horizontal;  // kHz
  uint8_t max_horizontal;
  uint8_t max_pixel_clock;  // 10 MHz
  uint8_t unused[8];
};
static_assert(sizeof(EdidRangeLimits) == sizeof(EdidTiming));

// The base block of an EDID of version 1.3.
struct Edid {
  uint8_t header[8];
  uint8_t unused_08[10];
  uint8_t version;
  uint8_t revision;
  uint8_t unused_14[4];
  uint8_t features;
  uint8_t unused_19[10];
  little_uint16_t established_timings;  // one bit for each
  uint8_t unused_25;
  struct {
    uint8_t width;            // in units of 8 pixels, less 31
    uint8_t aspect_and_rate;  // two bits and six; the rate is less 60 Hz
  } standard_timings[8];
  EdidTiming descriptors[4];
  uint8_t extension_count;
  uint8_t checksum;
};
static_assert(sizeof(Edid) == 128);

std::optional<Edid> GetEdid();

// Tells how well a mode suits the monitor. A greater one is better.
struct ModeRank {
  bool preferred = false;  // by the monitor itself
  uint8_t refresh = 0;     // the best rate in Hz, 0 when none is known
};

// Ranks a mode. Answers nothing for one that the monitor may not show. Without an EDID, only 4:3
// modes are safe.
std::optional<ModeRank> RankMode(const std::optional<Edid>& edid, uint32_t width, uint32_t height);

}  // namespace EfiLoader
