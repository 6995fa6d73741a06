#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

namespace Simulated {

// What a shell command prints when it is given `input`. It runs in an empty folder of its own and
// finds the project's programs and those of the administrator. Throws when the command fails.
inline std::string RunCommand(const std::string& command, const std::string& input) {
  std::string directory = std::filesystem::temp_directory_path() / "vantrel-XXXXXX";
  if (!mkdtemp(directory.data())) throw std::runtime_error("no temporary folder");
  std::ofstream(directory + "/in", std::ios::binary) << input;
  const std::string programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  const int status = system(("cd " + directory + " && PATH=$PATH:/usr/sbin:" + programs + " && (" +
                             command + ") <in >out")
                                .c_str());
  std::string output(std::filesystem::file_size(directory + "/out"), '\0');
  std::ifstream(directory + "/out", std::ios::binary).read(output.data(), output.size());
  std::filesystem::remove_all(directory);
  if (status != 0) throw std::runtime_error(command + " failed");
  return output;
}

}  // namespace Simulated
