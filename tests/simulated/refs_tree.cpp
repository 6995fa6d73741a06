/*
 * Lays out the nodes of a ReFS tree from the bottom up. Build packs the records into nodes, hands
 * each to the caller's `write`, and goes on with the references it gets back as the records of the
 * next level, until they fit into the top node, which it returns unwritten. The records are used
 * up by this, so a RefsTree serves for one Build.
 */
#include "tests/simulated/refs_tree.h"

namespace Simulated {
namespace {

constexpr size_t kRecordHeader = 16;

// Rounds up to a multiple of 8: 13 becomes 16, and 16 stays.
size_t Aligned(size_t size) {
  return (size + 7) & ~size_t(7);
}

}  // namespace

size_t RefsTree::RecordSize(const RefsRecord& record) const {
  // In a leaf, a record without a key is its bare value. A branch's last record has an empty key
  // too, but keeps its header.
  if (record.key.empty() && !is_branch_) return record.value.size();
  return kRecordHeader + Aligned(record.key.size()) + Aligned(record.value.size());
}

// The size of a body that has so many records with so many bytes.
size_t RefsTree::SizeWith(size_t records, size_t bytes) const {
  return (version_ == 1 ? 28 : 36) + Aligned(bytes) + 4 + records * 4;
}

std::string RefsTree::Body(size_t first, size_t end, const std::string& root) const {
  const size_t index = Aligned(8 + root.size());
  std::string body(8, '\0');
  Put(body, 0, uint32_t(index));
  Put(body, 4, uint16_t(8));
  Put(body, 6, uint16_t(1));  // has no meaning for us
  body += root;
  body.resize(index);

  // Offsets in the index count from its own start.
  const size_t header_size = version_ == 1 ? 28 : 36;
  std::string records(header_size, '\0');
  std::string slots;
  for (size_t i = first; i < end; ++i) {
    const RefsRecord& record = records_[i];
    // Taken before the record is added, so the first offset is the header's size.
    const auto offset = uint32_t(records.size());
    slots += Join(version_ == 1 ? offset : offset | 0xFFFF0000);
    if (record.key.empty() && !is_branch_) {
      records += record.value;
      continue;
    }
    const size_t value = kRecordHeader + Aligned(record.key.size());
    std::string bytes =
        Join(uint32_t(RecordSize(record)), uint16_t(kRecordHeader), uint16_t(record.key.size()),
             uint16_t(is_branch_ ? 2 : 0), uint16_t(value), uint32_t(record.value.size())) +
        record.key;
    bytes.resize(value);
    bytes += record.value;
    bytes.resize(RecordSize(record));
    records += bytes;
  }
  // Noted before the padding, which doesn't count as records.
  const auto records_end = uint32_t(records.size());
  records.resize(Aligned(records.size()) + 4);  // some room before the slots
  Put(records, 0, uint32_t(header_size));
  Put(records, 4, records_end);
  Put(records, 16, uint32_t(records.size()));
  Put(records, 20, uint32_t(end - first));
  records += slots;
  Put(records, version_ == 1 ? 24 : 32, uint32_t(records.size()));
  return body + records;
}

std::string RefsTree::Build(size_t node_size, size_t top_size, const WriteNode& write) {
  for (;;) {
    size_t bytes = 0;
    for (const RefsRecord& record : records_) bytes += RecordSize(record);
    if (Aligned(8 + root_.size()) + SizeWith(records_.size(), bytes) <= top_size) {
      return Body(0, records_.size(), root_);
    }

    std::vector<RefsRecord> parents;
    for (size_t first = 0, end = 0; first < records_.size(); first = end) {
      bytes = 0;
      for (; end < records_.size(); ++end) {
        bytes += RecordSize(records_[end]);
        // The first record always goes in, however large, or the loop would never get on.
        if (end > first && 8 + SizeWith(end - first + 1, bytes) > node_size) break;
      }
      const RefsRecord& last = records_[end - 1];
      // Nobody looks at the key of a branch's last record.
      const std::string key = last.branch_key.empty() ? last.key : last.branch_key;
      parents.push_back({end == records_.size() ? "" : key, write(Body(first, end, {})), {}});
    }
    // From here on the records refer to nodes, and `is_branch_` changes their size and flags.
    records_ = std::move(parents);
    is_branch_ = true;
  }
}

}  // namespace Simulated
