#include "core/file/filesys/xfs/extents.h"

#include <algorithm>

#include "core/common/file_errors.h"

namespace {

using namespace xfs;

constexpr Common::SourceFile kHere{"core/file/filesys/xfs/extents"};

std::span<const ExtentRecord> Extents(const uint8_t* records, uint64_t count) {
  return {reinterpret_cast<const ExtentRecord*>(records), size_t(count)};
}

}  // namespace

// Nothing says that the records are sorted, only that a search in them ends.
bool XFSDriver::ExtentLocator::FindExtentInList(std::span<const ExtentRecord> records,
                                                uint64_t first, uint64_t end, Piece& piece) const {
  auto next = std::upper_bound(
      records.begin(), records.end(), first,
      [](uint64_t block, const ExtentRecord& record) { return block < record.FileBlock(); });
  if (next != records.begin()) --next;
  for (; next != records.end() && next->FileBlock() < end; ++next) {
    const uint64_t start = std::max(first, next->FileBlock());
    if (next->IsUnwritten() || next->End() <= start) continue;
    driver_.BlockToSector(next->Block(), next->Count());  // checks them all
    piece = {start, next->Block() + (start - next->FileBlock()),
             std::min(end, next->End()) - start};
    return true;
  }
  return false;
}

XFSDriver::ExtentLocator::ExtentLocator(XFSDriver& driver, InodeRef inode, const Inode::Fork& fork)
    : driver_(driver), inode_(std::move(inode)), fork_(fork) {
  Require(fork.format == ForkFormat::kExtents || fork.format == ForkFormat::kTree, kHere.At());
}

bool XFSDriver::ExtentLocator::Find(uint64_t first, uint64_t end, Piece& piece) const {
  if (fork_.format == ForkFormat::kTree) return FindInTree(first, end, piece);
  return FindExtentInList(Extents(fork_.data, fork_.extents), first, end, piece);
}

uint64_t XFSDriver::ExtentLocator::Find(uint64_t file_block) const {
  Piece piece;
  Require(Find(file_block, file_block + 1, piece), kHere.At());
  return piece.block;
}

bool XFSDriver::ExtentLocator::FindInTree(uint64_t first, uint64_t end, Piece& piece) const {
  const auto& root = *reinterpret_cast<const TreeRoot*>(fork_.data);
  Node node{fork_.data + sizeof(root), (fork_.size - uint32_t(sizeof(root))) / 16, root.count};
  BufferRef block;
  for (uint32_t level = root.level; level > 0;) {
    const std::span keys(reinterpret_cast<const big_uint64_t*>(node.records), node.count);
    const auto* children =
        reinterpret_cast<const big_uint64_t*>(node.records + node.room * sizeof(big_uint64_t));
    const size_t behind = std::upper_bound(keys.begin(), keys.end(), first) - keys.begin();
    if (behind == 0 && keys[0] >= end) return false;
    block = ReadNode(children[behind ? behind - 1 : 0], --level, node);
  }

  // What is left of the leaf may all be reserved, or lie before the blocks. Since each leaf must
  // begin behind the start of the one before it, no chain of them is endless.
  while (true) {
    const auto extents = Extents(node.records, node.count);
    if (FindExtentInList(extents, first, end, piece)) return true;
    const uint64_t start = extents.front().FileBlock();
    const uint64_t sibling = block.At<TreeBlock>(0).right_sibling;
    if (extents.back().End() >= end || sibling == kNoSibling) return false;
    block = ReadNode(sibling, 0, node);
    Require(Extents(node.records, 1)[0].FileBlock() > start, kHere.At());
  }
}

FileSystemDriver::BufferRef XFSDriver::ExtentLocator::ReadNode(uint64_t block, uint32_t level,
                                                               Node& node) const {
  BufferRef buffer = driver_.ReadBlock(block);
  const auto& header = buffer.At<TreeBlock>(0);
  const bool version5 = driver_.IsVersion5();
  const uint32_t header_size = version5 ? kTreeBlock5Header : uint32_t(sizeof(TreeBlock));
  const uint32_t room = (driver_.BytesPerBlock() - header_size) / 16;
  Require(header.magic == (version5 ? kTreeBlock5 : kTreeBlock4) && header.level == level &&
              header.count != 0 && header.count <= room,
          kHere.At());
  Require(!version5 || driver_.IsIdentified(buffer, inode_->Number(), kTreeBlockIdentity),
          kHere.At());
  node = {buffer.Data() + header_size, room, header.count};
  return buffer;
}
