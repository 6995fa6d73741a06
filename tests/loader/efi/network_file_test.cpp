#include "loader/efi/network_file.h"

#include <cstring>

#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"
#include "tests/loader/efi/loader_machine.h"

namespace {

using EfiLoader::GetDhcpOption;

// The options area, the file field and the server name field of a packet, the first with the mark
// of a DHCP packet before it.
efi::PxeDhcpv4Packet Packet(std::string_view options, std::string_view file = {},
                            std::string_view server_name = {}) {
  efi::PxeDhcpv4Packet packet{};
  const uint8_t magic[] = {99, 130, 83, 99};
  memcpy(packet.DhcpMagik, magic, sizeof(magic));
  memcpy(packet.DhcpOptions, options.data(), options.size());
  memcpy(packet.BootpBootFile, file.data(), file.size());
  memcpy(packet.BootpSrvName, server_name.data(), server_name.size());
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

// A TFTP server that knows one file. It reports `reported` as its size when that isn't 0.
struct Server {
  std::string name, content;
  uint64_t reported = 0;
  std::vector<std::string> asked;
  uint8_t address[4] = {};
} server;

class NetworkBoot : public LoaderMachine {
 protected:
  NetworkBoot() {
    server = {};
    mode.DhcpAckReceived = true;
    mode.DhcpAck.Dhcpv4 = Packet("\xFF", "boot/loader.efi");
    mode.DhcpAck.Dhcpv4.BootpSiAddr[0] = 10;
    network.Mode = &mode;
    network.Mtftp = [](efi::PxeBaseCode*, efi::PxeTftpOpcode operation, void* buffer, efi::Boolean,
                       uint64_t* size, efi::Uintn*, efi::IpAddress* address, const char* name,
                       efi::PxeMtftpInfo*, efi::Boolean) {
      memcpy(server.address, address, 4);
      server.asked.push_back(name);
      if (name != server.name) return efi::kTftpError;
      if (operation == efi::kTftpReadFile) {
        if (!buffer || *size < server.content.size()) return efi::kInvalidParameter;
        memcpy(buffer, server.content.data(), server.content.size());
      }
      *size = server.reported ? server.reported : server.content.size();
      return efi::kSuccess;
    };
    firmware.device = firmware.Install(efi::kPxeBaseCodeGuid, &network);
    firmware.image.DeviceHandle = firmware.device;
  }

  static std::string Download(const std::u16string& path) {
    const auto file = EfiLoader::OpenLoaderFile(path);
    std::string content(file->GetSize(), 0);
    file->Read(content.data(), uint32_t(content.size()));
    return file->HasError() ? "error" : content;
  }

  efi::PxeMode mode{};
  efi::PxeBaseCode network{};
};

TEST_F(NetworkBoot, TakesItsPathFromTheNewestAnswer) {
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"boot/loader.efi");
  EfiLoader::run_state = {};
  mode.PxeReplyReceived = true;
  mode.PxeReply.Dhcpv4 = Packet("\xFF", "reply.efi");
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"reply.efi");
  EfiLoader::run_state = {};
  mode.PxeReply.Dhcpv4 = Packet("\xFF");  // no name: the firmware's own record of the image
  EXPECT_EQ(EfiLoader::GetSelfPath(), u"\\EFI\\BOOT\\BOOTIA32.EFI");
}

TEST_F(NetworkBoot, DownloadsFilesOfAnySize) {
  server.name = "boot/loader.xml";
  for (const std::string& content :
       {std::string(), std::string("<a/>"), std::string(100'000, 'x')}) {
    server.content = content;
    EXPECT_EQ(Download(u"boot/loader.xml"), content);
  }
}

TEST_F(NetworkBoot, AsksWithTheServersOwnSeparatorInTheEnd) {
  server.name = "sub/a.txt";
  server.content = "found";
  EXPECT_EQ(Download(u"sub\\a.txt"), "found");
  EXPECT_EQ(server.asked, (std::vector<std::string>{"sub\\a.txt", "sub/a.txt", "sub/a.txt"}));
  server.name = "sub\\a.txt";
  EXPECT_EQ(Download(u"sub\\a.txt"), "found");
}

TEST_F(NetworkBoot, FindsItsServerInTheAddressFieldOrAnOption) {
  server.name = "a";
  Download(u"a");
  EXPECT_EQ(server.address[0], 10);
  mode.DhcpAck.Dhcpv4 = Packet("\x36\x04\x14\x01\x01\x01\xFF");
  Download(u"a");
  EXPECT_EQ(server.address[0], 20);

  mode.DhcpAck.Dhcpv4 = Packet("\x36\x03\x14\x01\x01\xFF");
  server.asked.clear();
  EXPECT_EQ(ErrorOf([] { Download(u"a"); }).Code(), 0x40007u);
  EXPECT_TRUE(server.asked.empty());
}

TEST_F(NetworkBoot, TellsWhyAFileDidNotCome) {
  EXPECT_EQ(Codes(ErrorOf([] { Download(u"missing"); })),
            (std::vector<uint32_t>{0x40007, 0x10D017}));
  server.name = "huge";
  server.reported = (uint64_t{1} << 32) + 5;
  EXPECT_EQ(ErrorOf([] { Download(u"huge"); }).Code(), 0x40007u);
  EXPECT_EQ(server.asked.back(), "huge");
}

}  // namespace
