#pragma once

#include "tests/simulated/command.h"

// Signs the text of a digest list with one of the keys that this build's loader knows: "rsa1",
// "rsa2" or "dsa".
inline std::string Sign(const std::string& list, const std::string& key = "rsa1",
                        const std::string& digest = "sha256") {
  const auto keys = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "keys";
  return list + "BeginSignature:\n" +
         Simulated::RunCommand("openssl dgst -" + digest + " -sign " + (keys / key).string() +
                                   ".key | xxd -p -c 1000",
                               list);
}

inline std::string Sha256(const std::string& data) {
  return Simulated::RunCommand("sha256sum | cut -d' ' -f1", data);
}
