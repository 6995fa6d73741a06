#include "core/file/filesys/hfsplus/decmpfs.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/decmpfs"};

constexpr uint32_t kLongestValue = 3802;  // of the attribute, in bytes

bool IsCompressed(const CatalogFileRecord& record) {
  return record.permissions.owner_flags & kCompressedFile && record.data_fork.logical_size == 0;
}

RecordPosition FindAttribute(HFSPlusDriver& driver, const CatalogFileRecord& record) {
  return driver.Attributes().GetAttributeForFileIdByName(record.id, kCompressionAttribute);
}

// Reads the attribute's value, but no more of it than the longest one that is used. `size` becomes
// that of the whole value.
std::vector<uint8_t> ReadValue(HFSPlusDriver& driver, const RecordPosition& attribute,
                               uint64_t& size) {
  std::vector<uint8_t> value;
  if (attribute.As<big_uint32_t>() == kInlineAttribute) {
    size = attribute.As<InlineAttributeRecord>().size;
    attribute.CheckSize(sizeof(InlineAttributeRecord) + size);
    const Bytes data = attribute.Data().subspan(sizeof(InlineAttributeRecord));
    value.assign(data.begin(), data.begin() + std::min<uint64_t>(size, kLongestValue));
  } else {
    const ExtentsArray extents = driver.Attributes().GetAttributeExtents(attribute);
    size = attribute.As<ForkAttributeRecord>().fork.logical_size;
    value.resize(std::min<uint64_t>(size, kLongestValue));
    driver.ReadFork(extents, value.data(), 0, value.size());
  }
  return value;
}

void Uncompress(std::vector<uint8_t>& to, Bytes from) {
  Require(!from.empty(), kHere.At());
  if (from.front() == kStoredChunk) {
    Require(from.size() - 1 == to.size(), kHere.At());
    std::copy(from.begin() + 1, from.end(), to.begin());
    return;
  }
  uLongf length = uLongf(to.size());
  const int result = uncompress(to.data(), &length, from.data(), uLong(from.size()));
  Require(result == Z_OK && length == to.size(), kHere.At());
}

}  // namespace

std::unique_ptr<CompressedFile> ReadCompressionHeader(HFSPlusDriver& driver,
                                                      const CatalogFileRecord& record) {
  if (!IsCompressed(record)) return nullptr;
  const RecordPosition attribute = FindAttribute(driver, record);
  if (!attribute) return nullptr;
  uint64_t value_size;
  const std::vector<uint8_t> value = ReadValue(driver, attribute, value_size);
  if (value.size() < sizeof(CompressionHeader)) return nullptr;
  const auto& header = StartOf<CompressionHeader>(value);
  if (header.magic != kCompressionMagic) return nullptr;

  auto file = std::make_unique<CompressedFile>();
  file->size = header.uncompressed_size;
  const bool fits = value_size <= kLongestValue && file->size <= kChunkSize;
  if (header.type == kZlibInResourceFork || (header.type == kZlibInAttribute && fits)) {
    file->type = header.type;
  }
  file->data.assign(value.begin() + sizeof(header), value.end());
  return file;
}

bool IsCompressionLost(HFSPlusDriver& driver, const CatalogFileRecord& record) {
  return IsCompressed(record) && driver.Attributes().Size() != 0 && !FindAttribute(driver, record);
}

CompressedContent::CompressedContent(HFSPlusDriver& driver, const CatalogFileRecord& record,
                                     const CompressedFile& file)
    : driver_(driver), size_(file.size), type_(file.type) {
  if (type_ == kZlibInAttribute) {
    chunk_.resize(size_);
    Uncompress(chunk_, file.data);
    chunk_index_ = 0;
  } else if (type_ == kZlibInResourceFork) {
    extents_ =
        driver_.ExtentsOverflow().ExtentsForFile(record.id, kResourceFork, record.resource_fork);
    LoadCompressedFileMap(record.resource_fork);
  }
}

void CompressedContent::LoadCompressedFileMap(const HFSPlusForkData& fork) {
  const uint64_t fork_size = fork.logical_size;
  big_uint32_t data_offset;
  Require(fork_size >= sizeof(data_offset), kHere.At());
  driver_.ReadFork(extents_, &data_offset, 0, sizeof(data_offset));

  const uint64_t table = uint64_t(data_offset) + sizeof(big_uint32_t);
  const uint64_t count = size_ / kChunkSize + (size_ % kChunkSize != 0);
  little_uint32_t stored_count;
  const uint64_t room = fork_size - std::min(fork_size, table + sizeof(stored_count));
  Require(count <= room / sizeof(CompressedChunk) &&
              count <= extents_.TotalBlocks() * uint64_t(driver_.BytesPerBlock()) /
                           sizeof(CompressedChunk),
          kHere.At());
  driver_.ReadFork(extents_, &stored_count, table, sizeof(stored_count));
  Require(stored_count == count, kHere.At());
  chunks_.resize(count);
  driver_.ReadFork(extents_, chunks_.data(), table + sizeof(stored_count),
                   count * sizeof(CompressedChunk));
  for (CompressedChunk& chunk : chunks_) {
    const uint64_t offset = table + chunk.offset;
    Require(offset <= UINT32_MAX && offset + chunk.size <= fork_size, kHere.At());
    Require(chunk.size != 0 && chunk.size <= kChunkSize + 1, kHere.At());
    chunk.offset = uint32_t(offset);
  }
}

uint32_t CompressedContent::ChunkLength(uint32_t index) const {
  return uint32_t(std::min<uint64_t>(size_ - uint64_t(index) * kChunkSize, kChunkSize));
}

void CompressedContent::LoadChunk(uint32_t index) {
  const CompressedChunk chunk = chunks_[index];
  std::vector<uint8_t> compressed(chunk.size);
  driver_.ReadFork(extents_, compressed.data(), chunk.offset, chunk.size);
  chunk_index_ = UINT64_MAX;
  chunk_.resize(ChunkLength(index));
  Uncompress(chunk_, compressed);
  chunk_index_ = index;
}

void CompressedContent::Read(void* to, uint64_t offset, uint64_t count, uint32_t* done) {
  if (type_ == 0) throw Common::Error(kHere.At(), Common::kNotSupported);
  auto* bytes = static_cast<uint8_t*>(to);
  while (count) {
    const uint64_t index = offset / kChunkSize;
    if (index != chunk_index_) LoadChunk(uint32_t(index));
    const uint64_t in_chunk = offset % kChunkSize;
    const uint64_t length = std::min(count, chunk_.size() - in_chunk);
    memcpy(bytes, chunk_.data() + in_chunk, length);
    *done += uint32_t(length);
    bytes += length;
    offset += length;
    count -= length;
  }
}

}  // namespace hfsplus
