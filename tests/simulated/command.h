#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

namespace Simulated {

// The folder of the source file that calls this, for the scripts beside it. A compiler may know the
// file by its way from the program's folder or from one above.
inline std::string SourceFolder(const char* source = __builtin_FILE()) {
  std::filesystem::path start = std::filesystem::read_symlink("/proc/self/exe");
  while (start != start.root_path()) {
    start = start.parent_path();
    if (exists(start / source)) return (start / source).parent_path().lexically_normal();
  }
  throw std::runtime_error(std::string(source) + " isn't there");
}

// What a shell command prints when it is given `input`. It runs in an empty folder of its own and
// finds the project's programs and those of the administrator, and the distribution's before others
// of the same name, which may take long to start. The tests themselves find what a driver leaks, in
// less time than its programs. Throws when the command fails.
inline std::string RunCommand(const std::string& command, const std::string& input) {
  std::string directory = std::filesystem::temp_directory_path() / "vantrel-XXXXXX";
  if (!mkdtemp(directory.data())) throw std::runtime_error("no temporary folder");
  std::ofstream(directory + "/in", std::ios::binary) << input;
  const std::string programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  const int status = system(("cd " + directory + " && export PATH=/usr/bin:$PATH:/usr/sbin:" +
                             programs + " ASAN_OPTIONS=detect_leaks=0 && exec <in >out || exit\n" +
                             command)
                                .c_str());
  std::string output(std::filesystem::file_size(directory + "/out"), '\0');
  std::ifstream(directory + "/out", std::ios::binary).read(output.data(), output.size());
  std::filesystem::remove_all(directory);
  if (status != 0) throw std::runtime_error(command + " failed");
  return output;
}

}  // namespace Simulated
