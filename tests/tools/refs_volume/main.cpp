// Makes a ReFS volume that holds files of this machine, since no other program here does:
//
//     refs_volume IMAGE FILE...
#include <algorithm>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/simulated/refs_volume.h"

// Reads each named file whole into memory as an entry under its bare name, without its
// directories, then sizes a volume from their total and saves it at the image path. With no files
// it still saves a volume.
int main(int argc, char** argv) {
  if (argc < 2) {
    fputs("refs_volume IMAGE FILE...\n", stderr);
    return 1;
  }
  try {
    std::vector<Simulated::RefsEntry> entries;
    uint64_t bytes = 0;
    for (const std::filesystem::path path : std::vector<std::string>(argv + 2, argv + argc)) {
      std::string content(std::filesystem::file_size(path), '\0');
      std::ifstream(path, std::ios::binary).read(content.data(), std::streamsize(content.size()));
      bytes += content.size();
      entries.push_back({path.filename().u16string(), {}, std::move(content)});
    }
    constexpr uint64_t kContainer = 64 << 20;
    // Two containers more than the content fills whole, and at least 8: 1 GiB gives 16 + 2 = 18,
    // while 10 MiB gives 8, thus 512 MiB.
    const uint64_t containers = std::max<uint64_t>(8, bytes / kContainer + 2);
    Simulated::RefsVolume(entries, {.size = containers * kContainer}).Save(argv[1]);
    return 0;
  } catch (const std::exception& error) {
    fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
