#include "core/file/filesys/ntfs/wof.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/ntfs/reparse_format.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/wof"};

struct Algorithm {
  uint32_t chunk_size;
  std::unique_ptr<WofDecompressor> (*create)();
};
constexpr Algorithm kAlgorithms[] = {{4096, CreateXpressDecompressor},
                                     {32768, CreateLzxDecompressor},
                                     {8192, CreateXpressDecompressor},
                                     {16384, CreateXpressDecompressor}};

const Algorithm& GetWofFileProviderData(std::span<const uint8_t> reparse_data) {
  const auto& data = *reinterpret_cast<const OverlayData*>(reparse_data.data());
  const bool known = reparse_data.size() == sizeof(data) && data.reparse.tag == kOverlay &&
                     data.reparse.size == sizeof(data) - sizeof(data.reparse) &&
                     data.provider == 2 && data.provider_version == 1 &&
                     data.algorithm < std::size(kAlgorithms);
  if (!known) throw Common::Error(kHere.At(), Common::kUnsupportedFileType);
  return kAlgorithms[data.algorithm];
}

}  // namespace

std::unique_ptr<ResourceReader> GetWofResourceReader(std::span<const uint8_t> reparse_data,
                                                     uint64_t size, uint64_t stored_size,
                                                     ReadAhead::Source source) {
  const Algorithm& algorithm = GetWofFileProviderData(reparse_data);
  return std::make_unique<ResourceReader>(size, algorithm.chunk_size, algorithm.create(),
                                          stored_size, std::move(source));
}

}  // namespace ntfs
