#include "loader/efi/unfinished_file.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/common/file_errors.h"
#include "loader/efi/firmware.h"
#include "loader/efi/loader_file.h"

namespace EfiLoader {
namespace {

constexpr Common::SourceFile kHere{"loader/efi/unfinished_file"};

constexpr std::string_view kUnfinished = "Vantrel was replacing or deleting this file.\n";
constexpr uint32_t kPieceSize = 0x8000;

// Reads what the mark takes the place of. Zeros stand for what isn't there or can't be read.
std::string ReadBeginning(EfiFile& file) {
  std::string bytes(kUnfinished.size(), '\0');
  file.Rewind();
  file.Read(bytes.data(), uint32_t(bytes.size()));
  file.TakeError();
  return bytes;
}

void WriteBeginning(EfiFile& file, std::string_view bytes) {
  file.Rewind();
  file.Write(bytes.data(), uint32_t(bytes.size()));
  file.Flush();
}

// Marks a file that gets another content, and sets its size. When the firmware refuses either, the
// old content stays: it may be the loader that the machine starts.
void GiveUpContent(EfiFile& file, uint64_t size) {
  const std::string old_beginning = ReadBeginning(file);
  const uint64_t old_size = file.GetSize();
  if (size > old_size) file.Resize(size);
  try {
    MarkAsUnfinished(file);
    if (file.HasError()) throw file.TakeError();
    file.Resize(size);
  } catch (const Common::Error&) {
    const uint64_t left = file.GetSize();
    if (left < old_size) {       // some of the content has gone all the same
      if (left == size) return;  // and the new one fits
      throw;
    }
    WriteBeginning(file, old_beginning);
    file.TakeError();
    if (size > old_size) file.Resize(old_size);
    throw;
  }
}

// Writes the content over another one. The beginning comes last: the firmware might start an image
// that has a part of each.
void WriteInPlace(EfiFile& file, std::string_view content) {
  const std::string_view beginning = content.substr(0, kUnfinished.size());
  file.Seek(beginning.size());
  file.Write(content.data() + beginning.size(), uint32_t(content.size() - beginning.size()));
  file.Flush();
  WriteBeginning(file, beginning);
  if (file.HasError()) throw file.TakeError();
  file.Resize(content.size());
}

}  // namespace

void MarkAsUnfinished(EfiFile& file) {
  if (file.GetSize() >= kUnfinished.size()) WriteBeginning(file, kUnfinished);
}

bool IsUnfinished(EfiFile& file) {
  return ReadBeginning(file) == kUnfinished;
}

bool IsBroken(const std::u16string& path) {
  const auto open = [&] { return OpenLoaderEfiFile(path, kReadFile); };
  return IsUnfinished(*open()) && !HaveSameContent(*open(), *open());
}

bool HaveSameContent(ri_file& file, ri_file& other) {
  file.Rewind();
  other.Rewind();
  if (file.GetSize() != other.GetSize()) return false;
  std::vector<char> bytes(kPieceSize), other_bytes(kPieceSize);
  for (;;) {
    uint32_t count = 0, other_count = 0;
    file.Read(bytes.data(), kPieceSize, &count);
    other.Read(other_bytes.data(), kPieceSize, &other_count);
    const bool failed = file.TakeError().Code() != 0 || other.TakeError().Code() != 0;
    if (failed || count != other_count) return false;
    if (count == 0) return true;
    if (memcmp(bytes.data(), other_bytes.data(), count) != 0) return false;
  }
}

void Overwrite(std::unique_ptr<EfiFile> file, const std::u16string& path, ri_file& content) {
  content.Rewind();
  const uint64_t size = content.GetSize();
  const auto memory = AllocateBuffer(size, kHere.At(), Common::kReadFailed);
  content.Read(memory.get(), uint32_t(size));
  if (content.HasError()) throw content.TakeError();

  GiveUpContent(*file, std::max<uint64_t>(size, kUnfinished.size()));
  const std::string_view bytes(reinterpret_cast<const char*>(memory.get()), size_t(size));
  try {
    WriteInPlace(*file, bytes);
  } catch (const Common::Error&) {
    // There's no way back, and the next try may succeed. As long as the file is open, the firmware
    // keeps the error.
    file.reset();
    WriteInPlace(*OpenLoaderEfiFile(path, kUpdateFile), bytes);
  }
}

}  // namespace EfiLoader
