#include "loader/efi/edid.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <numeric>

#include "platform/system.h"

namespace EfiLoader {
namespace {

constexpr uint8_t kFirstTimingPreferred = 0x02;  // features

// Each mode stands for a bit of `established_timings`.
constexpr struct {
  uint16_t width;
  uint16_t height;
  uint8_t rate;
} kEstablishedTimings[16] = {
    {800, 600, 60},  {800, 600, 56},  {640, 480, 75}, {640, 480, 72},   {640, 480, 67},
    {640, 480, 60},  {720, 400, 88},  {720, 400, 70}, {1280, 1024, 75}, {1024, 768, 75},
    {1024, 768, 70}, {1024, 768, 60}, {1024, 768, 0},  // interlaced
    {832, 624, 75},  {800, 600, 75},  {800, 600, 72},
};

// The two bits of a standard timing choose the height for its width.
constexpr struct {
  uint8_t numerator;
  uint8_t denominator;
} kAspects[4] = {{10, 16}, {3, 4}, {4, 5}, {9, 16}};

uint8_t GetListedRate(const Edid& edid, uint32_t width, uint32_t height) {
  uint32_t best = 0;
  for (const auto& [units, aspect_and_rate] : edid.standard_timings) {
    // Unused entries are 01 01, and some monitors fill them with zeros or spaces.
    if (units == aspect_and_rate && (units == 0 || units == 1 || units == 0x20)) continue;
    const auto& aspect = kAspects[aspect_and_rate >> 6];
    const uint32_t listed_width = (units + 31) * 8;
    if (listed_width == width && listed_width * aspect.numerator / aspect.denominator == height)
      best = std::max(best, (aspect_and_rate & 0x3Fu) + 60);
  }
  for (uint32_t i = 0; i < std::size(kEstablishedTimings); i++) {
    const auto& timing = kEstablishedTimings[i];
    if ((edid.established_timings >> i & 1) && timing.width == width && timing.height == height)
      best = std::max<uint32_t>(best, timing.rate);
  }
  return uint8_t(best);
}

// Answers the highest rate at which the picture stays within the limits, or 0 when there is none.
// It's reckoned as monitors' makers do for modes that no list has.
uint8_t GetRateWithin(const EdidRangeLimits& limits, uint64_t width, uint64_t height) {
  constexpr uint32_t kLowestRate = 11;  // below it, the blanking comes out negative
  if (limits.min_vertical == 0) return 0;
  const uint32_t lowest = std::max<uint32_t>(limits.min_vertical, kLowestRate);
  for (uint32_t rate = limits.max_vertical; rate >= lowest; rate--) {
    const uint64_t line_rate = rate * (height + 1) * 1'000'000 / (1'000'000 - 550 * rate);  // Hz
    const uint64_t line_rate_khz = (line_rate + 500) / 1000;
    const uint32_t duty = 30'000 - 300'000 / rate;  // thousandths of a percent
    const uint64_t blank = width * duty / (100'000 - duty);
    const uint64_t clock = ((blank + width) * rate + 500) / 1000;
    if (line_rate_khz >= limits.min_horizontal && line_rate_khz <= limits.max_horizontal &&
        clock <= limits.max_pixel_clock * 10u)
      return uint8_t(rate);
  }
  return 0;
}

const EdidRangeLimits* FindRangeLimits(const Edid& edid) {
  for (const EdidTiming& descriptor : edid.descriptors) {
    if (memcmp(&descriptor, "\0\0\0\xFD", 4) == 0)
      return reinterpret_cast<const EdidRangeLimits*>(&descriptor);
  }
  return nullptr;
}

}  // namespace

std::optional<Edid> GetEdid() {
  void* found = nullptr;
  if (efi::IsError(Platform::boot_services->LocateProtocol(&efi::kEdidActiveGuid, nullptr, &found)))
    return {};
  const auto* const active = static_cast<const efi::EdidActive*>(found);
  if (!active || active->SizeOfEdid < sizeof(Edid) || !active->Edid) return {};
  const uint8_t* const bytes = active->Edid;
  if (std::accumulate(bytes, bytes + sizeof(Edid), 0u) % 256 != 0) return {};
  Edid edid;
  memcpy(&edid, bytes, sizeof(edid));
  if (memcmp(edid.header, "\x00\xFF\xFF\xFF\xFF\xFF\xFF\x00", 8) != 0) return {};
  if (edid.version != 1 || edid.revision == 0) return {};
  return edid;
}

std::optional<ModeRank> RankMode(const std::optional<Edid>& edid, uint32_t width, uint32_t height) {
  ModeRank rank;
  const std::optional<ModeRank> rank_if_4_3 =
      uint64_t{3} * width == uint64_t{4} * height ? std::optional(rank) : std::nullopt;
  if (!edid) return rank_if_4_3;

  rank.refresh = GetListedRate(*edid, width, height);
  const EdidTiming& first = edid->descriptors[0];
  for (const EdidTiming& timing : edid->descriptors) {
    if (timing.pixel_clock == 0 || timing.Width() != width || timing.Height() != height) continue;
    rank.preferred = &timing == &first;
    return rank;
  }
  if (rank.refresh) return rank;

  if ((edid->features & kFirstTimingPreferred) && first.pixel_clock != 0)
    return width <= first.Width() && height <= first.Height() ? std::optional(rank) : std::nullopt;
  const EdidRangeLimits* const limits = FindRangeLimits(*edid);
  if (!limits || limits->min_horizontal == 0) return rank_if_4_3;
  rank.refresh = GetRateWithin(*limits, width, height);
  return rank.refresh ? std::optional(rank) : std::nullopt;
}

}  // namespace EfiLoader
