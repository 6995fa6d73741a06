/*
 * Translates clusters of a container whose data was moved together into the places where that data
 * now lies, and unpacks it when it is compressed. SlabCache keeps a few CompressedSlab objects,
 * which load their ranges, chunk geometry and presence bits once, on construction. RemapExtent
 * turns a cluster number into its rank among the clusters with data, and that rank is what
 * FindCluster and GetBuffer take. FindCluster maps it to the disk, while GetBuffer finds the chunk
 * around it, reads the packed bytes through the same ranges and leaves the unpacked ones in the
 * driver's chunk cache.
 */
#include "core/file/filesys/refs/slab.h"

#include <lz4.h>
#include <zstd.h>

#include <algorithm>
#include <bit>
#include <boost/smart_ptr/make_shared.hpp>
#include <cstring>

#include "core/file/filesys/refs/driver.h"

namespace refs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/refs/slab"};

constexpr size_t kMostSlabs = 8;
// Bounds the memory that a record can ask for, and keeps the sizes in Unpack within the int that
// LZ4 takes.
constexpr uint32_t kLargestChunk = 64 << 20;

bool IsOf(const SlabKey& found, uint64_t container, uint32_t part, uint32_t type) {
  return found.container == container && found.part == part && found.type == type;
}

SlabKey MakeKey(uint64_t container, uint32_t part, SlabKeyType type) {
  SlabKey key;
  key.container = container;
  key.part = part;
  key.type = type;
  return key;
}

uint32_t CountBits(Bytes bytes) {
  uint32_t count = 0;
  for (const uint8_t byte : bytes) count += uint32_t(std::popcount(byte));
  return count;
}

}  // namespace

CompressedSlab::CompressedSlab(ReFSDriver& driver, uint64_t container)
    : driver_(driver), container_(container) {
  ReadContainer();
  ReadPresence();
}

void CompressedSlab::ReadContainer() {
  const auto found = driver_.FindContainer(container_);
  Require(found.has_value(), kHere.At());
  const auto& record = At<ContainerRecord>(found->value);
  // The size must match exactly, computed in 64 bits so that a huge range_count can't wrap; the
  // loop below relies on it to stay inside the record.
  Require(IsOf(record.key, container_, 0, kContainerType) &&
              found->value.size() ==
                  sizeof(ContainerRecord) + record.range_count * uint64_t(sizeof(ClusterRange)),
          kHere.At());
  compression_ = record.compression;
  chunk_size_ = record.chunk_size;
  chunks_per_record_ = record.chunks_per_record;
  Require(compression_ <= kZstd, kHere.At());
  // A chunk of whole clusters makes the divisions in GetBuffer exact and their divisor at least 1.
  // Uncompressed containers skip this check, so their chunk fields may be 0.
  Require(
      !IsCompressed() || (chunk_size_ != 0 && chunk_size_ <= kLargestChunk &&
                          chunk_size_ % driver_.BytesPerCluster() == 0 && chunks_per_record_ != 0),
      kHere.At());
  // The order of the ranges matters: FindCluster and ReadRaw treat them as one continuous run of
  // packed data.
  for (uint32_t i = 0; i < record.range_count; ++i) {
    const auto& range =
        At<ClusterRange>(found->value, sizeof(ContainerRecord) + i * sizeof(ClusterRange));
    const uint64_t first = driver_.RemapBlockNumber(range.first_cluster, range.cluster_count);
    Require(first != ReFSDriver::kUnmapped, kHere.At());
    ranges_.push_back({first, range.cluster_count});
  }
}

void CompressedSlab::ReadPresence() {
  const auto found = driver_.GetSlabIndexEntry(MakeKey(container_, 0, kPresenceType));
  Require(found && found->value.size() > sizeof(PresenceRecord) &&
              IsOf(At<PresenceRecord>(found->value).key, container_, 0, kPresenceType),
          kHere.At());
  const Bytes bits = found->value.subspan(sizeof(PresenceRecord));
  presence_.assign(bits.begin(), bits.end());
}

// The rank is the number of set bits before the extent. With a first byte of 0x36, where bits 1,
// 2, 4 and 5 are set, the extent of clusters 4 and 5 has 2 before it and 4 before its end. The
// difference equals the count of 2, so the result is 2; a gap inside the extent would make it
// smaller and raise.
uint64_t CompressedSlab::RemapExtent(uint64_t first_cluster, uint64_t count) const {
  const uint64_t first = driver_.InContainer(first_cluster);
  const uint64_t end = first + count;
  Require(end <= presence_.size() * uint64_t(8), kHere.At());
  // Counts the clusters with data before a position: whole bytes, then the lowest bits of one.
  const auto count_before = [&](uint64_t position) {
    uint32_t bits = CountBits(Bytes(presence_).first(size_t(position / 8)));
    if (position % 8) {
      // The shift pushes the bits from the position upwards out of the byte, so that they aren't
      // counted.
      const auto last = uint8_t(presence_[size_t(position / 8)] << (8 - position % 8));
      bits += uint32_t(std::popcount(last));
    }
    return bits;
  };
  const uint32_t before = count_before(first);
  Require(count_before(end) - before == count, kHere.At());
  return before;
}

// Walks the ranges and takes off the length of those passed. With ranges of 10 and 20 clusters,
// number 13 is the fourth cluster of the second range, and the count returned is 17, itself
// included.
CompressedSlab::Run CompressedSlab::FindCluster(uint64_t data_cluster) const {
  for (const Run& range : ranges_) {
    if (data_cluster < range.count) {
      return {range.first_cluster + data_cluster, range.count - data_cluster};
    }
    data_cluster -= range.count;
  }
  throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

FileSystemBufferHolder::BufferRef CompressedSlab::GetBuffer(uint64_t data_cluster,
                                                            uint64_t& in_chunk) {
  const uint32_t cluster_size = driver_.BytesPerCluster();
  const uint32_t clusters_per_chunk = chunk_size_ / cluster_size;
  const uint64_t index = data_cluster / clusters_per_chunk;
  // Chunks are cached under the number of their first cluster. An entry spans at most
  // clusters_per_chunk blocks, so neighbours in a container don't overlap.
  const uint64_t block =
      container_ * 2 * driver_.ClustersPerContainer() + index * clusters_per_chunk;
  FileSystemBufferHolder::BufferRef unpacked = driver_.Chunks().FindBuffer(block);
  if (!unpacked) {
    const Chunk chunk = FindChunk(index);
    // The container's last chunk can end inside a cluster.
    const uint64_t clusters = (chunk.size - 1) / cluster_size + 1;
    // The room is rounded up to whole clusters: with clusters of 4096 bytes, a chunk of 10000
    // takes 3 of them, and the 2288 bytes behind the data are zeroed so that no stale memory is
    // cached.
    FileSystemBufferHolder::BufferPtr data = Unpack(chunk, clusters * cluster_size);
    memset(data->data + chunk.size, 0, clusters * cluster_size - chunk.size);
    unpacked = driver_.Chunks().InsertBuffer(std::move(data), block, uint32_t(clusters));
  }
  in_chunk = data_cluster % clusters_per_chunk;
  // The last chunk can hold fewer clusters than the others, so a place that fits a full chunk may
  // still lie behind its end.
  Require(in_chunk < unpacked.BlockCount(), kHere.At());
  return unpacked;
}

// With 4 chunks to a record, chunk 6 is number 2 in record 1. Its packed bytes run from the end of
// number 1 to its own end; number 0 starts at packed_start instead.
CompressedSlab::Chunk CompressedSlab::FindChunk(uint64_t chunk) {
  const uint64_t part = chunk / chunks_per_record_;
  const uint64_t in_record = chunk % chunks_per_record_;
  // The key holds the part in 32 bits, and a larger one would be cut to that of another record.
  Require(part <= UINT32_MAX, kHere.At());
  const auto found = driver_.GetSlabIndexEntry(MakeKey(container_, uint32_t(part), kChunksType));
  Require(found.has_value(), kHere.At());
  const auto& record = At<ChunksRecord>(found->value);
  const uint64_t count = record.chunk_count;
  // The order counts: in_record < count rules out an empty record before count - 1 is computed.
  // The last test leaves each chunk of the record at least one byte.
  Require(IsOf(record.key, container_, uint32_t(part), kChunksType) &&
              found->value.size() == sizeof(ChunksRecord) + count * sizeof(little_uint32_t) &&
              record.first_byte == part * chunks_per_record_ * chunk_size_ && in_record < count &&
              record.end > (count - 1) * chunk_size_,
          kHere.At());

  const auto end_of = [&](uint64_t i) -> uint64_t {
    return At<little_uint32_t>(found->value, sizeof(ChunksRecord) + i * sizeof(little_uint32_t));
  };
  const uint64_t start = in_record ? end_of(in_record - 1) : uint64_t(record.packed_start);
  const uint64_t end = end_of(in_record);
  // Chunks are full except perhaps the record's last. With chunks of 65536 bytes and an end of
  // 150000, number 2 has 18928.
  const uint64_t size = std::min<uint64_t>(chunk_size_, record.end - in_record * chunk_size_);
  Require(start < end && end - start <= size, kHere.At());
  return {start, end - start, size};
}

// `size` bytes of the container's packed data, in a buffer for `room` of them.
FileSystemBufferHolder::BufferPtr CompressedSlab::ReadRaw(uint64_t offset, uint64_t size,
                                                          uint64_t room) {
  // So aligned, most of them come straight from the disk.
  const uint32_t block_size = driver_.BlockSize();
  auto buffer = FileSystemBufferHolder::NewBuffer(room, block_size, uint32_t(offset % block_size));
  uint8_t* to = buffer->data;
  const uint32_t cluster_size = driver_.BytesPerCluster();
  // A pass copies up to the end of a range, since packed data can go on in another one elsewhere
  // on the disk. FindCluster raises if the ranges end first.
  while (size) {
    const Run run = FindCluster(offset / cluster_size);
    const uint64_t in_cluster = offset % cluster_size;
    const uint64_t moved = std::min(size, run.count * cluster_size - in_cluster);
    driver_.ReadBytes(to, run.first_cluster * cluster_size + in_cluster, moved,
                      driver_.BlocksPerUnit(), 0);
    to += moved;
    offset += moved;
    size -= moved;
  }
  return buffer;
}

FileSystemBufferHolder::BufferPtr CompressedSlab::Unpack(const Chunk& chunk, uint64_t room) {
  // Equal sizes mark a chunk that was stored as it is, so it must not go through a decompressor.
  if (chunk.packed_size == chunk.size) return ReadRaw(chunk.packed_start, chunk.size, room);
  const auto packed = ReadRaw(chunk.packed_start, chunk.packed_size, chunk.packed_size);
  auto buffer = FileSystemBufferHolder::NewBuffer(room, driver_.BlockSize());
  uint64_t size;
  if (compression_ == kLz4) {
    const int result = LZ4_decompress_safe(reinterpret_cast<const char*>(packed->data),
                                           reinterpret_cast<char*>(buffer->data),
                                           int(chunk.packed_size), int(chunk.size));
    // LZ4 reports failure as a negative number. It becomes 0, which no chunk has as its size, so
    // the check below catches it, as it does the huge values that ZSTD returns for errors.
    size = result < 0 ? 0 : uint64_t(result);
  } else {
    size =
        ZSTD_decompress(buffer->data, size_t(chunk.size), packed->data, size_t(chunk.packed_size));
  }
  Require(size == chunk.size, kHere.At());
  return buffer;
}

// A slab that's found moves to the back, so the front is the one unused for longest.
SlabRef SlabCache::GetSlab(uint64_t container) {
  const auto known = std::find_if(slabs_.begin(), slabs_.end(), [&](const SlabRef& slab) {
    return slab->Container() == container;
  });
  SlabRef slab;
  if (known != slabs_.end()) {
    slab = *known;
    slabs_.erase(known);
  } else {
    // Construction can raise, so it comes before the eviction and a failure leaves the cache as it
    // was. An evicted slab lives on while somebody holds a reference to it.
    slab = boost::make_shared<CompressedSlab>(driver_, container);
    if (slabs_.size() == kMostSlabs) slabs_.erase(slabs_.begin());
  }
  slabs_.push_back(slab);
  return slab;
}

}  // namespace refs
