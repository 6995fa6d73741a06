/*
 * Turns a reparse point into a reader for the compressed stream beside it. The reparse data choose
 * the chunk size and the decompressor, and the reader fetches the compressed bytes through a
 * callback.
 */
#include "core/file/filesys/ntfs/wof.h"

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/reparse_format.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/wof"};

struct Algorithm {
  uint32_t chunk_size;
  std::unique_ptr<WofDecompressor> (*create)();
};
// The algorithm number in the reparse data is the index here, so the order is fixed by the format:
// 1 means LZX with chunks of 32768 bytes.
constexpr Algorithm kAlgorithms[] = {{4096, CreateXpressDecompressor},
                                     {32768, CreateLzxDecompressor},
                                     {8192, CreateXpressDecompressor},
                                     {16384, CreateXpressDecompressor}};

const Algorithm& GetWofFileProviderData(std::span<const uint8_t> reparse_data) {
  const auto* data = reinterpret_cast<const OverlayData*>(reparse_data.data());
  // The size is compared first, since the fields behind it may only be read when the data are all
  // there.
  const bool known = reparse_data.size() == sizeof(*data) && data->reparse.tag == kOverlay &&
                     data->reparse.size == sizeof(*data) - sizeof(data->reparse) &&
                     data->provider == 2 && data->provider_version == 1 &&
                     data->algorithm < std::size(kAlgorithms);
  if (!known) throw Common::Error(kHere.At(), Common::kUnsupportedFileType);
  return kAlgorithms[data->algorithm];
}

}  // namespace

std::unique_ptr<ResourceReader> GetWofResourceReader(Attribute& reparse_point,
                                                     const AttributeRef& stored, uint64_t size) {
  const Algorithm& algorithm = GetWofFileProviderData(reparse_point.ReadAll(kMaxReparseSize));
  // The callback holds its own copy of the reference, because the reader goes on using it after
  // this function has returned.
  const auto read_stored = [stored](void* to, uint64_t offset, uint32_t count) {
    uint32_t read = 0;
    stored->ReadData(to, offset, count, &read);
    // A short read would leave part of the buffer unfilled, so it counts as damage.
    Require(read == count, kHere.At());
  };
  return std::make_unique<ResourceReader>(size, algorithm.chunk_size, algorithm.create(),
                                          stored->Size(), read_stored);
}

}  // namespace ntfs
