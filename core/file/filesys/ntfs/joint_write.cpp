#include "core/file/filesys/ntfs/joint_write.h"

#include <algorithm>

namespace ntfs {

void JointWrite::Add(FileSystemDriver::BufferRef cluster, uint32_t offset, Bytes bytes) {
  targets_.push_back({std::move(cluster), offset, bytes});
}

void JointWrite::Add(Attribute& value, uint64_t offset, Bytes bytes) {
  const uint64_t cluster_size = value.ClusterSize();
  while (!bytes.empty()) {
    const auto skipped = uint32_t(offset % cluster_size);
    const size_t count = std::min<size_t>(bytes.size(), cluster_size - skipped);
    Add(value.GetCluster(offset / cluster_size), skipped, bytes.first(count));
    bytes = bytes.subspan(count);
    offset += count;
  }
}

void JointWrite::Write() noexcept {
  for (Target& target : targets_) {
    std::ranges::copy(target.bytes, target.cluster.Change() + target.offset);
  }
}

}  // namespace ntfs
