#include "loader/efi/kernel_video.h"

#include <numeric>

#include "loader/efi/edid.h"
#include "loader/efi/pci.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/simulated/display.h"
#include "tests/simulated/pci_bus.h"

namespace EfiLoader {
namespace {

using Simulated::Gop;
using Simulated::Uga;

constexpr VideoMode kRequest{1024, 768, 32};

TEST(VgaOption, AsksForAModeByItsNumber) {
  const struct {
    const char* line;
    VideoMode mode;
  } cases[] = {
      {"quiet vga=0x318", {1024, 768, 32}},
      {"vga=791", {1024, 768, 16}},
      {"vga=0x312", {640, 480, 32}},
      {"vga=0x301 vga=0x31B quiet", {1280, 1024, 32}},
      {"vga=0x30A", kRequest},
      {"xvga=0x312", kRequest},
      {"vga=ask", kRequest},
      {"vga=0x312 vga=normal", kRequest},
      {"", kRequest},
  };
  for (const auto& [line, mode] : cases) {
    const VideoMode got = ParseVgaMode(line);
    EXPECT_TRUE(got.width == mode.width && got.height == mode.height && got.depth == mode.depth)
        << line;
  }
}

// A monitor that prefers 1680 x 1050.
Edid MakeEdid() {
  Edid edid{};
  memcpy(edid.header, "\x00\xFF\xFF\xFF\xFF\xFF\xFF\x00", 8);
  edid.version = 1;
  edid.revision = 3;
  edid.features = 2;
  edid.descriptors[0].pixel_clock = 14'625;
  edid.descriptors[0].horizontal_active = 0x90;
  edid.descriptors[0].horizontal_high = 0x60;
  edid.descriptors[0].vertical_active = 0x1A;
  edid.descriptors[0].vertical_high = 0x40;
  return edid;
}

void SetRange(Edid& edid, EdidRangeLimits limits) {
  edid.features = 0;
  memcpy(limits.tag, "\0\0\0\xFD", 4);
  memcpy(&edid.descriptors[3], &limits, sizeof(limits));
}

TEST(Monitor, RanksModes) {
  Edid lists = MakeEdid();
  lists.established_timings = 1 << 12 | 1 << 14 | 1;  // 1024 x 768 interlaced, 800 x 600 twice
  lists.standard_timings[0] = {0x81, 0xC0};           // 1280 x 720 at 60 Hz
  lists.standard_timings[1] = {0x01, 0x01};           // unused, not 256 x 160
  lists.features = 0;
  Edid range = MakeEdid();
  SetRange(range, {{}, 50, 75, 30, 83, 17, {}});
  Edid old_range = range;
  SetRange(old_range, {{}, 1, 9, 30, 83, 17, {}});
  const Edid preferred = MakeEdid();

  enum Verdict { kNo, kYes, kPreferred };
  const struct {
    const char* name;
    std::optional<Edid> edid;
    uint32_t width, height;
    Verdict verdict;
    int refresh;
  } cases[] = {
      {"no EDID, 4:3", {}, 1024, 768, kYes, 0},
      {"no EDID, 16:9", {}, 1280, 720, kNo, 0},
      {"standard", lists, 1280, 720, kYes, 60},
      {"unused standard", lists, 256, 160, kNo, 0},
      {"established, best rate", lists, 800, 600, kYes, 75},
      {"interlaced counts by its shape alone", lists, 1024, 768, kYes, 0},
      {"detailed", preferred, 1680, 1050, kPreferred, 0},
      {"within the preferred", preferred, 1440, 900, kYes, 0},
      {"above the preferred", preferred, 1600, 1200, kNo, 0},
      {"in range", range, 1440, 900, kYes, 75},
      // 70 Hz need 298 kHz here, which is 42 in 8 bits.
      {"far out of range", range, 1000, 4096, kNo, 0},
      {"rates too low to reckon with", old_range, 1440, 900, kNo, 0},
  };
  for (const auto& [name, edid, width, height, verdict, refresh] : cases) {
    const std::optional<ModeRank> rank = RankMode(edid, width, height);
    ASSERT_EQ(rank.has_value(), verdict != kNo) << name;
    if (!rank) continue;
    EXPECT_EQ(rank->preferred, verdict == kPreferred) << name;
    EXPECT_EQ(rank->refresh, refresh) << name;
  }
}

class KernelVideo : public LoaderMachine {
 protected:
  bool SetUp(const VideoMode& request) { return SetupKernelVideo(screen, request); }
  using LoaderMachine::SetUp;

  ScreenInfo screen{};
};

TEST_F(KernelVideo, TakesTheBestModeOfTheCurrentProtocol) {
  Gop gop(firmware, {{640, 480},
                     {800, 600},
                     {1024, 768, efi::kPixelRedGreenBlueReserved8BitPerColor, 1040},
                     {1280, 720},
                     {1600, 1200}});
  ASSERT_TRUE(SetUp(kRequest));
  EXPECT_EQ(gop.current.Mode, 2u);
  EXPECT_EQ(screen.lfb_width, 1024);
  EXPECT_EQ(screen.lfb_height, 768);
  EXPECT_EQ(screen.lfb_depth, 32);
  EXPECT_EQ(screen.lfb_linelength, 4160);
  EXPECT_EQ(screen.lfb_base, gop.framebuffer.address);
  EXPECT_EQ(screen.lfb_size, 768u * 4160);
  EXPECT_EQ(screen.red_pos, 0);
  EXPECT_EQ(screen.blue_pos, 16);
  EXPECT_EQ(screen.orig_video_isVGA, 0x70);
  EXPECT_EQ(firmware.screen.text, "");
  EXPECT_EQ(firmware.clock.now, 0u);
}

TEST_F(KernelVideo, FollowsTheMonitorAndPrefersTheWiderOfEqualModes) {
  Edid edid = MakeEdid();
  const uint8_t* const bytes = reinterpret_cast<uint8_t*>(&edid);
  edid.checksum = uint8_t(0 - std::accumulate(bytes, bytes + sizeof(edid), 0));
  efi::EdidActive active{sizeof(edid), reinterpret_cast<uint8_t*>(&edid)};
  firmware.Install(efi::kEdidActiveGuid, &active);
  Gop gop(firmware,
          {{640, 480}, {1200, 800}, {1280, 750}, {1000, 960}, {1680, 1050}, {1920, 1080}});
  ASSERT_TRUE(SetUp({1280, 1024, 32}));
  EXPECT_EQ(screen.lfb_width, 1280);
  ASSERT_TRUE(SetUp({1920, 1200, 32}));
  EXPECT_EQ(screen.lfb_width, 1680);
  edid.checksum++;  // now nothing is known but that 4:3 is safe
  ASSERT_TRUE(SetUp({1920, 1200, 32}));
  EXPECT_EQ(screen.lfb_width, 640);
}

TEST_F(KernelVideo, DescribesTheCurrentModeWhenNoOtherFitsOrTheFirmwareRefuses) {
  Gop gop(firmware, {{1280, 800}, {800, 600}});
  ASSERT_TRUE(SetUp({1024, 768, 16}));
  EXPECT_EQ(screen.lfb_width, 1280);
  Simulated::Calls<&efi::GraphicsOutput::SetMode> changes(gop);
  changes.Fail(1, efi::kDeviceError);
  ASSERT_TRUE(SetUp(kRequest));
  EXPECT_EQ(screen.lfb_width, 1280);
  EXPECT_EQ(changes.made.size(), 1u);
}

TEST_F(KernelVideo, TellsWhyThereIsNoPictureAndLeavesNothingBehind) {
  const auto fails_with = [&](const std::string& code) {
    firmware.screen.text.clear();
    const uint64_t before = firmware.clock.Milliseconds();
    EXPECT_FALSE(SetUp(kRequest));
    EXPECT_TRUE(firmware.screen.text.starts_with("Video mode setup error: Error 0x" + code))
        << firmware.screen.text;
    EXPECT_EQ(firmware.clock.Milliseconds() - before, 10'000u);
    const ScreenInfo empty{};
    EXPECT_EQ(memcmp(&screen, &empty, sizeof(screen)), 0);
  };
  fails_with("1480004");
  Gop gop(firmware, {{1280, 800, efi::kPixelBitMask}});
  fails_with("1480007");
  gop.current.FrameBufferBase = 0x1'0000'0000;  // the kernel's drawings would land elsewhere
  fails_with("1480005");
  gop.current.FrameBufferBase = 0;
  fails_with("1480005");
}

constexpr uint8_t kDisplay = 3;
constexpr uint32_t kPrefetchable = 8;
constexpr uint32_t k64Bit = 4;

TEST_F(KernelVideo, FindsThePixelsOfTheOlderProtocolInMemory) {
  Simulated::PciBus bus;
  firmware.Install(efi::kPciRootBridgeIoGuid, static_cast<efi::PciRootBridgeIo*>(&bus));
  Simulated::Framebuffer other(firmware, 8 << 20);
  const struct {
    Uga::Mode mode;
    bool red_first;
  } cases[] = {{{1024, 768, 32}, false}, {{1024, 768, 32}, true}, {{800, 600, 24}, false}};
  Uga uga(firmware);
  bus.Add(0, 1, kDisplay, {0, 0, 0xD000, other.address, other.address | kPrefetchable});
  bus.Add(2, 31, kDisplay, {1, 1, 1, 1, uga.framebuffer.address | kPrefetchable | k64Bit, 0});
  for (const auto& [mode, red_first] : cases) {
    uga.accepted = {mode};
    uga.mode = {640, 480, 32};
    uga.framebuffer.red_first = red_first;
    ASSERT_TRUE(SetUp(kRequest)) << firmware.screen.text;
    EXPECT_EQ(screen.lfb_base, uga.framebuffer.address);
    EXPECT_EQ(screen.lfb_width, mode.width);
    EXPECT_EQ(screen.lfb_depth, mode.depth);
    EXPECT_EQ(screen.red_pos, red_first ? 0 : 16);
    EXPECT_EQ(screen.rsvd_size, mode.depth - 24);
    EXPECT_EQ(screen.lfb_linelength, mode.width * mode.depth / 8);
  }
  // Large enough already: nothing changes it.
  uga.accepted.clear();
  ASSERT_TRUE(SetUp(kRequest));
  EXPECT_EQ(screen.lfb_width, 800);
}

TEST_F(KernelVideo, ScansTheBusesThatTheRootBridgeHas) {
  Simulated::PciBus bus;
  firmware.Install(efi::kPciRootBridgeIoGuid, static_cast<efi::PciRootBridgeIo*>(&bus));
  std::string range(46, '\0');  // a QWORD address space for bus numbers, 2 to 3
  range[0] = char(0x8A);
  range[1] = 43;
  range[3] = 2;
  range[0x0E] = 2;
  range[0x16] = 3;
  std::string memory = range;
  memory[3] = 0;
  bus.resources = "\x22\x01\x02" + memory + range + "\x79";
  bus.Add(1, 0, kDisplay, {});
  bus.Add(3, 5, kDisplay, {});
  bus.devices[3 << 24 | 5 << 16 | 1 << 8] = bus.devices[3 << 24 | 5 << 16];
  EXPECT_EQ(GetPciConfiguration().size(), 1u);  // a device of one function answers for all
  bus.devices[3 << 24 | 5 << 16][0x0E] = char(0x80);
  EXPECT_EQ(GetPciConfiguration().size(), 2u);
}

// What a firmware might tell, and a display that draws nothing but the first pixel.
class FixedVideo : public EfiVideo {
 public:
  explicit FixedVideo(const ScreenInfo& screen) : screen_(screen) {}
  const char* GetName() const override { return "fixed"; }
  void SelectBestMode(ScreenInfo& screen, const VideoMode&) override { screen = screen_; }
  void DrawRectangle(uint32_t, uint32_t, efi::BltPixel color) override {
    memcpy(reinterpret_cast<void*>(uintptr_t{screen_.lfb_base}), &color, sizeof(color));
  }

 private:
  ScreenInfo screen_;
};

TEST_F(KernelVideo, ChecksTheLayoutOfPixels) {
  struct Layout {
    uint8_t depth, red_size, red_pos, green_size, green_pos, blue_size, blue_pos, rsvd_size,
        rsvd_pos;
  };
  const struct {
    Layout layout;
    uint32_t code;
  } cases[] = {
      {{24, 8, 16, 8, 8, 8, 0, 0, 0}, 0},
      {{16, 5, 11, 6, 5, 5, 0, 0, 0}, 0},
      {{64, 16, 0, 16, 16, 16, 32, 16, 48}, 0},
      {{15, 5, 10, 5, 5, 5, 0, 0, 0}, 0x1480007},
      {{72, 24, 0, 24, 24, 24, 48, 0, 0}, 0x1480007},
      {{24, 8, 16, 8, 8, 8, 0, 8, 24}, 0x1480006},
      {{24, 8, 17, 8, 8, 8, 0, 0, 0}, 0x1480006},
      {{24, 8, 15, 8, 8, 8, 0, 0, 0}, 0x1480006},
  };
  Simulated::Framebuffer framebuffer(firmware, 4096);
  for (const auto& [layout, code] : cases) {
    ScreenInfo info{};
    info.lfb_base = framebuffer.address;
    info.lfb_size = framebuffer.size;
    info.lfb_width = info.lfb_height = 8;
    info.lfb_depth = layout.depth;
    info.lfb_linelength = 77;  // stays, as it can't be measured
    memcpy(&info.red_size, &layout.red_size, 8);
    const Common::Error error =
        ErrorOf([&] { FixedVideo(info).ValidateColorSettings(screen, kRequest); });
    EXPECT_EQ(error.Code(), code) << int{layout.depth} << " " << int{layout.red_pos};
    if (code == 0) {
      EXPECT_EQ(screen.lfb_size, 8u * 77);
    }
  }
}

}  // namespace
}  // namespace EfiLoader
