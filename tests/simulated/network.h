#pragma once

#include <map>
#include <string>

#include "platform/uefi/uefi.h"

namespace Simulated {

// A network that the machine started from: the DHCP server's answer, and files by TFTP.
class Network : public efi::PxeBaseCode {
 public:
  // The server's name for the file that the program was loaded from.
  explicit Network(std::string_view boot_file);
  Network(const Network&) = delete;

  std::map<std::string, std::string> files;  // by the names that a request must use
  efi::PxeMode mode{};
};

}  // namespace Simulated
