#include "core/file/filesys/hfsplus/node.h"

#include <cstring>

#include "core/common/file_errors.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/node"};

constexpr uint32_t kSectorSize = 4096;  // the largest of any disk

uint32_t KeySize(const uint8_t* record) {
  return uint32_t(*reinterpret_cast<const big_uint16_t*>(record)) + sizeof(big_uint16_t);
}

uint32_t RoundToEven(uint32_t size) {
  return size + size % 2;
}

}  // namespace

NodeBlock::NodeBlock(uint32_t index, uint32_t size)
    : index_(index), size_(size), memory_(FileSystemBufferHolder::NewBuffer(size, kSectorSize)) {}

// Returns where the record begins. The free space behind the last record has an offset too.
uint32_t NodeBlock::Offset(uint32_t i) const {
  return *reinterpret_cast<const big_uint16_t*>(Data() + size_ - (i + 1) * sizeof(big_uint16_t));
}

void NodeBlock::Check() const {
  const uint32_t count = NumRecords();
  const uint32_t offsets = (count + 1) * sizeof(big_uint16_t);
  Require(sizeof(NodeDescriptor) + offsets <= size_, kHere.At());
  const int8_t kind = Descriptor().kind;
  uint32_t start = Offset(0);
  Require(start >= sizeof(NodeDescriptor), kHere.At());
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t end = Offset(i + 1);
    Require(start <= end && end <= size_ - offsets, kHere.At());
    if (kind == kLeafNode || kind == kIndexNode) {
      const uint32_t least = kind == kIndexNode ? sizeof(big_uint32_t) : 0;
      Require(end - start >= sizeof(big_uint16_t) &&
                  RoundToEven(KeySize(Data() + start)) + least <= end - start,
              kHere.At());
    }
    start = end;
  }
  Require(start <= size_ - offsets, kHere.At());
}

Bytes NodeBlock::NodeRecord(uint32_t i) const {
  Require(i < NumRecords(), kHere.At());
  return {Data() + Offset(i), Data() + Offset(i + 1)};
}

Bytes NodeBlock::RecordKey(uint32_t i) const {
  const Bytes record = NodeRecord(i);
  return record.first(KeySize(record.data()));
}

Bytes NodeBlock::RecordData(uint32_t i) const {
  const Bytes record = NodeRecord(i);
  return record.subspan(RoundToEven(KeySize(record.data())));
}

uint32_t NodeBlock::ChildIndex(uint32_t i) const {
  return *reinterpret_cast<const big_uint32_t*>(RecordData(i).data());
}

void NodeBlock::SetOffset(uint32_t i, uint32_t offset) {
  *reinterpret_cast<big_uint16_t*>(Data() + size_ - (i + 1) * sizeof(big_uint16_t)) =
      uint16_t(offset);
}

void NodeBlock::InitializeAs(NodeKind kind, uint8_t height) {
  memset(Data(), 0, size_);
  ChangeDescriptor().kind = kind;
  ChangeDescriptor().height = height;
  SetOffset(0, sizeof(NodeDescriptor));
}

bool NodeBlock::HasRoomFor(size_t record_size) const {
  const uint32_t count = NumRecords();
  return Offset(count) + record_size + (count + 2) * sizeof(big_uint16_t) <= size_;
}

void NodeBlock::InsertRecord(uint32_t i, Bytes record) {
  const uint32_t count = NumRecords();
  Require(i <= count && HasRoomFor(record.size()), kHere.At());
  const uint32_t start = Offset(i);
  memmove(Data() + start + record.size(), Data() + start, Offset(count) - start);
  memcpy(Data() + start, record.data(), record.size());
  for (uint32_t k = count + 1; k > i; --k) SetOffset(k, uint32_t(Offset(k - 1) + record.size()));
  ChangeDescriptor().record_count = uint16_t(count + 1);
}

void NodeBlock::DeleteRecord(uint32_t i) {
  const uint32_t count = NumRecords();
  Require(i < count, kHere.At());
  const uint32_t start = Offset(i);
  const uint32_t size = Offset(i + 1) - start;
  const uint32_t end = Offset(count);
  memmove(Data() + start, Data() + start + size, end - start - size);
  memset(Data() + end - size, 0, size);
  for (uint32_t k = i; k < count; ++k) SetOffset(k, Offset(k + 1) - size);
  SetOffset(count, 0);
  ChangeDescriptor().record_count = uint16_t(count - 1);
}

}  // namespace hfsplus
