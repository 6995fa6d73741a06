/*
 * Prepares disks that don't look new. OldBytes makes up earlier contents, and UseForYears works
 * through the ordinary directory interface until free space and two files are in pieces. The order
 * of its phases matters: small files, one file that takes the rest, gaps, then growth into the
 * gaps.
 */
#include "tests/simulated/used_volume.h"

#include <memory>
#include <random>
#include <stdexcept>

#include "core/common/file_errors.h"
#include "core/common/text.h"

namespace Simulated {
namespace {

// Returns how much of it the disk took.
uint32_t Append(rio_file& file, const std::string& bytes) {
  uint32_t written = 0;
  file.SeekEnd(0);
  file.Write(bytes.data(), uint32_t(bytes.size()), &written);
  if (file.HasError()) throw std::runtime_error("a new volume can't be filled");
  return written;
}

}  // namespace

std::string OldBytes(size_t size) {
  // The fixed seed gives the same bytes on each run; they repeat every 65536 bytes.
  std::mt19937 random(1);
  std::string bytes(1 << 16, 0);
  for (char& byte : bytes) byte = char(random());
  while (bytes.size() < size) bytes += bytes;
  bytes.resize(size);
  return bytes;
}

void UseForYears(rio_dir& root, const std::string& folder, uint32_t piece_size) {
  constexpr uint32_t kMostFiles = 2000;
  uint64_t total, free, available;
  root.GetDriveSize(&total, &free, &available);
  // Plans for two thirds of the free space: room for 300 pieces gives 200 files.
  const auto count = uint32_t(std::min<uint64_t>(kMostFiles, free / piece_size * 2 / 3));
  const std::string piece(piece_size, 'c');
  const auto path_of = [&](const std::string& name) { return WidenBytes(folder + "/" + name); };
  const auto name_of = [](uint32_t number) {
    return std::to_string(10'000 + number) +
           std::string(number % 8 ? 3 : 200, char('a' + number % 26));
  };
  const auto create = [&](const std::string& name) {
    const std::u16string path = path_of(name);
    std::unique_ptr<rio_file> file(root.Create(path.c_str(), true));
    // Takes the error away, so that the check at the end doesn't see it.
    if (!file) root.TakeError();
    return file;
  };

  root.CreateDir(WidenBytes(folder).c_str());
  const std::unique_ptr<rio_file> pieces[] = {create("pieces"), create("others")};
  const std::unique_ptr<rio_file> rest = create("rest");
  uint32_t made = 0;
  while (made < count) {
    const std::unique_ptr<rio_file> file = create(name_of(made));
    if (!file || !Append(*file, piece)) break;
    ++made;
  }
  const std::string much(1 << 20, 'r');
  // Goes on until the disk takes nothing more, so that the gaps made below are the only room.
  while (Append(*rest, much)) {
  }
  for (uint32_t number = 0; number < made; number += 2) {
    root.Remove(path_of(name_of(number)).c_str());
  }
  for (uint32_t i = 0; i < count / 10; ++i) {
    // The two files take turns, so that neither grows by two pieces in a row.
    for (const auto& file : pieces) Append(*file, piece);
  }
  if (const uint32_t code = root.TakeError().Code()) {
    throw std::runtime_error("a new volume can't be used: " + std::to_string(code));
  }
}

}  // namespace Simulated
