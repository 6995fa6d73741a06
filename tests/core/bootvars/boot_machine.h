#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/bootvars/bytes.h"
#include "tests/simulated/firmware.h"

inline std::string FromHex(std::string_view text) {
  std::string bytes;
  for (size_t i = 0; i + 1 < text.size(); i += 2) {
    bytes += char(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

inline Uefi::Bytes ToBytes(std::string_view text) {
  return {text.begin(), text.end()};
}

// A machine with boot entries as real firmware and its shell wrote them. Entry 4 starts \loader.efi
// on a GPT partition; entry 2 has a path of three instances, which real firmware keeps elsewhere.
class BootMachine : public testing::Test {
 protected:
  BootMachine() {
    Add(u"Boot0000",
        "090100002C0055006900410070007000000004071400C9BDB87CEBF8344FAAEA3EE4AF6516A10406140021AA"
        "2C4614760345836E8AB6F46623317FFF0400");
    Add(u"Boot0001",
        "01000000200055004500460049002000510045004D00550020004400560044002D0052004F004D0020005100"
        "4D00300030003000300035002000000002010C00D041030A0000000001010600021F03120A000200FFFF0000"
        "7FFF04004EAC0881119F594D850EE21A522C59B2");
    Add(u"Boot0002",
        "010000007A0043006F006E0073006F006C006500000002010C00D041030A0000000001010600001F02010C00"
        "D0410303000000007F01040002010C00D041030A0000000001010600001F02010C00D041010500000000030E"
        "13000000000000C2010000000000080101030A14005347C1E0BEF9D2119A0C0090273FC14D7F010400030F0B"
        "00FFFFFFFF0301017FFF0400");
    Add(u"Boot0003",
        "010000002C00450046004900200049006E007400650072006E0061006C0020005300680065006C006C000000"
        "04071400C9BDB87CEBF8344FAAEA3EE4AF6516A10406140083A5047C3E9E1C4FAD65E05268D0B4D17FFF0400");
    Add(u"Boot0004",
        "010000005C00540065006D007000200065006E00740072007900000002010C00D041030A0000000001010600"
        "000204012A00010000000008000000000000A086010000000000443322116655887799AABBCCDDEEFF000202"
        "04041C005C006C006F0061006400650072002E0065006600690000007FFF0400");
    Add(u"BootOrder", "00000100020004000300");
  }

  void Add(const char16_t* name, std::string_view hex) {
    firmware.variables.all.push_back({name, efi::kGlobalVariableGuid, 7, FromHex(hex)});
  }
  // Empty when there is none.
  std::string Value(const char16_t* name) {
    const Simulated::Variable* variable = firmware.variables.Find(name);
    return variable ? variable->value : "";
  }

  Simulated::Firmware firmware;
};
