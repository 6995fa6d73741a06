#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <vector>

#include "core/file/filesys/framework/buffer_holder.h"
#include "core/file/filesys/refs/format.h"

namespace refs {

class ReFSDriver;

// Keeps what was unpacked, in the same cache as the volume's own runs. Its blocks are clusters,
// numbered like the containers' virtual ones, but by their place in the container's unpacked data.
class DecompressedBufferHolder : public FileSystemBufferHolder {
 public:
  using FileSystemBufferHolder::FileSystemBufferHolder;
  void WriteBack() override {}  // nothing ever changes here
};

// A container whose clusters don't lie on the disk as they are numbered. Those that hold data were
// moved together, into ranges of other containers, and perhaps compressed in chunks.
class CompressedSlab {
 public:
  // Raises "The file is corrupted." when the volume's records on it aren't sound.
  CompressedSlab(ReFSDriver& driver, uint64_t container);

  uint64_t Container() const { return container_; }
  bool IsCompressed() const { return compression_ != kUncompressed; }

  // Which of the clusters with data the extent begins with; its others follow. Raises unless all of
  // them hold data.
  uint64_t RemapExtent(uint64_t first_cluster, uint64_t count) const;

  // Uncompressed: where such a cluster lies on the disk, and how many follow it there.
  struct Run {
    uint64_t first_cluster;
    uint64_t count;
  };
  Run FindCluster(uint64_t data_cluster) const;

  // Compressed: the chunk with such a cluster, and the cluster's place in it.
  FileSystemBufferHolder::BufferRef GetBuffer(uint64_t data_cluster, uint64_t& in_chunk);

 private:
  struct Chunk {
    uint64_t packed_start;  // in the container's packed data, which run through all ranges
    uint64_t packed_size;
    uint64_t size;
  };

  void ReadContainer();
  void ReadPresence();
  Chunk FindChunk(uint64_t chunk);
  FileSystemBufferHolder::BufferPtr ReadRaw(uint64_t offset, uint64_t size, uint64_t room);
  FileSystemBufferHolder::BufferPtr Unpack(const Chunk& chunk, uint64_t room);

  ReFSDriver& driver_;
  const uint64_t container_;
  uint32_t compression_ = kUncompressed;
  uint32_t chunk_size_ = 0;
  uint32_t chunks_per_record_ = 0;
  std::vector<Run> ranges_;        // on the disk
  std::vector<uint8_t> presence_;  // a bit for each cluster, set when it holds data
};

using SlabRef = boost::shared_ptr<CompressedSlab>;

// Files read from few containers at a time, so the last ones are kept.
class SlabCache {
 public:
  explicit SlabCache(ReFSDriver& driver) : driver_(driver) {}
  SlabRef GetSlab(uint64_t container);

 private:
  ReFSDriver& driver_;
  std::vector<SlabRef> slabs_;  // the most recent last
};

}  // namespace refs
