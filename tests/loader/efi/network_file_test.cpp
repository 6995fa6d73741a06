#include "loader/efi/network_file.h"

#include <algorithm>
#include <cstring>

#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/simulated/network.h"

namespace {

using EfiLoader::GetDhcpOption;

// The options area, the file field and the server name field of a packet, the first with the mark
// of a DHCP packet before it.
efi::PxeDhcpv4Packet Packet(std::string_view options, std::string_view file = {},
                            std::string_view server_name = {}) {
  efi::PxeDhcpv4Packet packet{};
  const uint8_t magic[] = {99, 130, 83, 99};
  memcpy(packet.DhcpMagik, magic, sizeof(magic));
  std::ranges::copy(options, packet.DhcpOptions);
  std::ranges::copy(file, packet.BootpBootFile);
  std::ranges::copy(server_name, packet.BootpSrvName);
  return packet;
}

std::string Option(const efi::PxeDhcpv4Packet& packet, uint8_t code) {
  const auto data = GetDhcpOption(packet, code);
  return {data.begin(), data.end()};
}

TEST(DhcpOption, IsFoundInEveryPlaceThatHoldsOptions) {
  using namespace std::string_literals;
  std::string field("from-field");
  field.resize(128);
  const std::pair<efi::PxeDhcpv4Packet, std::string> cases[] = {
      {Packet("\0\0\x35\x01\x05\x43\x03"s
              "abc\xFF"),
       "abc"},
      {Packet("\xFF\x43\x03"s
              "abc",
              "from-field"),
       field},                                                // behind the end
      {Packet("\x43\x00\xFF"s, "from-field"), field},         // present but empty
      {Packet("\x34\x01\x01\xFF"s, "\x43\x02zz\xFF"), "zz"},  // in the file field
      {Packet("\x34\x01\x02\xFF"s, "from-field", "\x43\x02zz\xFF"), "zz"},
      {Packet("\x34\x01\x03\xFF"s, "\xFF", "\x43\x02zz\xFF"), "zz"},
      {Packet("\x34\x01\x01\xFF"s, "\xFF"), ""},        // options, but no name
      {Packet("\x34\x01\x01\xFF"s, "\x43\xF0zz"), ""},  // runs past the field
  };
  for (const auto& [packet, name] : cases) EXPECT_EQ(Option(packet, 67), name);

  efi::PxeDhcpv4Packet old = Packet(
      "\x36\x04\x01\x02\x03\x04\x43\x03"s
      "abc",
      "from-field");
  old.DhcpMagik[0] = 0;
  EXPECT_EQ(Option(old, 67), field);
  EXPECT_EQ(Option(old, 54), "");

  efi::PxeDhcpv4Packet full{};  // options up to the last byte
  memcpy(&full, &cases[0].first, sizeof(full));
  memset(full.DhcpOptions, 1, sizeof(full.DhcpOptions));
  EXPECT_EQ(Option(full, 67), std::string(128, '\0'));
}

class NetworkBoot : public LoaderMachine {
 protected:
  NetworkBoot() {
    firmware.image.DeviceHandle =
        firmware.Install(efi::kPxeBaseCodeGuid, static_cast<efi::PxeBaseCode*>(&network));
  }

  static std::string Download(const std::u16string& path) {
    const auto file = EfiLoader::OpenLoaderFile(path);
    std::string content(file->GetSize(), 0);
    file->Read(content.data(), uint32_t(content.size()));
    return file->HasError() ? "error" : content;
  }

  Simulated::Network network{"boot/loader.efi"};
};

TEST_F(NetworkBoot, TakesItsPathFromTheAnswerThatNamedIt) {
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"boot/loader.efi");
  EfiLoader::run_state = {};
  network.mode.PxeReplyReceived = true;
  network.mode.PxeReply.Dhcpv4 = Packet("\xFF", "reply.efi");
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"reply.efi");
  EfiLoader::run_state = {};
  network.mode.PxeReply.Dhcpv4 = Packet("\xFF");  // no name: the firmware's record of the image
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"\\EFI\\BOOT\\BOOTIA32.EFI");
}

TEST_F(NetworkBoot, DownloadsFilesOfAnySize) {
  for (const std::string& content :
       {std::string(), std::string("<a/>"), std::string(99'999, 'x')}) {
    network.files["boot/loader.xml"] = content;
    EXPECT_EQ(Download(u"boot/loader.xml"), content);
  }
}

TEST_F(NetworkBoot, AsksWithTheServersOwnSeparatorInTheEnd) {
  network.files["sub/a.txt"] = "Unix";
  EXPECT_EQ(Download(u"sub\\a.txt"), "Unix");
  network.files["sub\\a.txt"] = "as written";
  EXPECT_EQ(Download(u"sub\\a.txt"), "as written");
}

TEST_F(NetworkBoot, FindsItsServerInTheAddressFieldOrAnOption) {
  static uint8_t asked;
  network.Mtftp = [](efi::PxeBaseCode*, efi::PxeTftpOpcode, void*, efi::Boolean, uint64_t*,
                     efi::Uintn*, efi::IpAddress* address, const char*, efi::PxeMtftpInfo*,
                     efi::Boolean) {
    asked = address->v4[0];
    return efi::kSuccess;
  };
  const std::tuple<const char*, uint8_t, uint8_t, uint32_t> cases[] = {
      {"\x36\x04\x14\x01\x01\x01\xFF", 10, 10, 0},
      {"\x36\x04\x14\x01\x01\x01\xFF", 0, 20, 0},
      {"\x36\x03\x14\x01\x01\xFF", 0, 0, 0x40007},
  };
  for (const auto& [options, field, address, error] : cases) {
    asked = 0;
    network.mode.DhcpAck.Dhcpv4 = Packet(options);
    network.mode.DhcpAck.Dhcpv4.BootpSiAddr[0] = field;
    EXPECT_EQ(ErrorOf([] { Download(u"a"); }).Code(), error);
    EXPECT_EQ(asked, address);
  }
}

TEST_F(NetworkBoot, TellsWhyAFileDidNotCome) {
  EXPECT_EQ(Codes(ErrorOf([] { Download(u"missing"); })),
            (std::vector<uint32_t>{0x40007, 0x10D017}));

  network.Mtftp = [](efi::PxeBaseCode*, efi::PxeTftpOpcode operation, void*, efi::Boolean,
                     uint64_t* size, efi::Uintn*, efi::IpAddress*, const char*, efi::PxeMtftpInfo*,
                     efi::Boolean) {
    EXPECT_EQ(operation, efi::kTftpGetFileSize);
    *size = (uint64_t{1} << 32) + 5;
    return efi::kSuccess;
  };
  EXPECT_EQ(ErrorOf([] { Download(u"larger than 4 GiB"); }).Code(), 0x40007u);
}

}  // namespace
