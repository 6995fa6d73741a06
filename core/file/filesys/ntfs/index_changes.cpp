#include <algorithm>
#include <cstring>
#include <set>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/file_layout.h"
#include "core/file/filesys/ntfs/index.h"
#include "core/file/filesys/ntfs/joint_change.h"
#include "core/file/filesys/ntfs/update_sequence.h"

// How an index changes. An operation works on copies of the nodes. Only when it's complete are they
// stored, together with all that belongs to the same change.

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/index_changes"};

constexpr uint32_t kBitmapStep = 8;  // bytes that the bitmap grows by

// Makes an empty index block.
std::vector<uint8_t> MakeBlock(uint32_t size, uint64_t vcn) {
  std::vector<uint8_t> bytes(size);
  auto& block = *reinterpret_cast<IndexBlock*>(bytes.data());
  memcpy(block.magic, "INDX", sizeof(block.magic));
  block.update_sequence_offset = sizeof(IndexBlock);
  block.update_sequence_count = uint16_t(size / 512 + 1);
  block.vcn = vcn;
  const uint32_t entries = (sizeof(IndexBlock) + 2 * block.update_sequence_count + 7) / 8 * 8;
  block.node.first_entry = entries - offsetof(IndexBlock, node);
  block.node.used = block.node.first_entry + sizeof(IndexEntry);
  block.node.allocated = size - offsetof(IndexBlock, node);
  auto& last = *reinterpret_cast<IndexEntry*>(&bytes[entries]);
  last.length = sizeof(IndexEntry);
  last.flags = kLastEntry;
  return bytes;
}

}  // namespace

std::vector<uint8_t> ITreeT::MakeRoot(NTFSDriver& driver, uint32_t attribute_type,
                                      CollationRule rule) {
  std::vector<uint8_t> bytes(sizeof(IndexRoot) + sizeof(IndexEntry));
  auto& root = *reinterpret_cast<IndexRoot*>(bytes.data());
  const uint32_t block_size = driver.IndexBlockSize();
  const uint32_t cluster_size = driver.ClusterSize();
  root.attribute_type = attribute_type;
  root.collation_rule = rule;
  root.block_size = block_size;
  // Blocks smaller than a cluster are counted in 512 bytes.
  root.vcns_per_block = uint8_t(block_size / (block_size >= cluster_size ? cluster_size : 512));
  root.node.first_entry = sizeof(NodeHeader);
  root.node.used = root.node.allocated = sizeof(NodeHeader) + sizeof(IndexEntry);
  auto& last = *reinterpret_cast<IndexEntry*>(&bytes[sizeof(IndexRoot)]);
  last.length = sizeof(IndexEntry);
  last.flags = kLastEntry;
  return bytes;
}

void ITreeT::Run(const std::function<void()>& operation) {
  if (change_) return operation();
  NTFSDriver& driver = record_.Driver();
  driver.MakeChange(record_, [&](Placement& placement) {
    JointChange change(placement, driver);
    change.Begin(*this);
    operation();
    change.Store();
  });
}

// Tells whether nothing on the disk leads to the block yet, so that it may change where it lies.
bool ITreeT::IsNew(uint64_t vcn) {
  if (change_ && std::ranges::count(change_->created, vcn)) return true;
  return allocation_->IsNew(OffsetOf(vcn));
}

// Finds the steps from the root to the first entry of the block. Any key in or below it shows the
// way.
std::vector<ITreeT::Step> ITreeT::PathTo(uint64_t vcn) {
  Position below{{{vcn, 0}}};
  while (!Node(below.path.back().vcn).HasKeys()) {
    Require(Node(below.path.back().vcn).HasSubnodes(), kHere.At());
    Descend(below);
  }
  std::vector<Step> path = Place(Key(below), true).path;
  while (!path.empty() && path.back().vcn != vcn) path.pop_back();
  Require(!path.empty(), kHere.At());
  return path;
}

// A block that the disk knows stays as it is there. What becomes of it goes to a new one, and so do
// the blocks above it: up to the root, with which all changes at once.
void ITreeT::MoveKnownBlocks() {
  if (change_->placement.IsInPlace(record_)) return;
  std::vector<uint64_t> known;
  for (const auto& [vcn, node] : change_->nodes) {
    if (vcn != kRoot && !IsNew(vcn)) known.push_back(vcn);
  }
  for (const uint64_t changed : known) {
    if (!change_->nodes.contains(changed)) continue;  // moved with one below it
    std::vector<Step> path = PathTo(changed);
    for (; path.back().vcn != kRoot && !IsNew(path.back().vcn); path.pop_back()) {
      const uint64_t old = path.back().vcn;
      const uint64_t vcn = CreateIndexBuffer();
      IndexNode node = Node(old);
      node.SetVcn(vcn);
      change_->nodes.insert_or_assign(vcn, std::move(node));
      change_->nodes.erase(old);
      change_->dropped.push_back(old);
      const Step& above = path[path.size() - 2];
      Edit(above.vcn).SetSubnode(above.offset, vcn);
    }
  }
}

// Leaves blocks free for later changes. On a full disk these can still move the blocks on their way
// down from the root if there's a free one for each. So who takes more blocks than it gives up
// needs room for these too.
void ITreeT::LeaveFreeBlocks() {
  if (change_->created.size() <= change_->dropped.size()) return;
  const uint64_t last_taken = last_taken_;
  for (size_t depth = Begin().path.size() - 1; depth; --depth) {
    change_->dropped.push_back(CreateIndexBuffer());
  }
  last_taken_ = last_taken;
}

IndexNode& ITreeT::Edit(uint64_t vcn) {
  IndexNode& node = Node(vcn);
  return change_->nodes.try_emplace(vcn, node).first->second;
}

void ITreeT::Insert(const LooseEntry& entry) {
  if (FindNode(KeyOf(EntryOf(entry)))) throw Common::Error(kHere.At(), Common::kAlreadyExists);
  Run([&] { InsertEntry(entry); });
}

void ITreeT::Replace(const Position& position, const LooseEntry& entry) {
  Require(KeyOf(EntryOf(entry)).size() == Key(position).size(), kHere.At());
  const Step step = position.path.back();
  Run([&] { Edit(step.vcn).Replace(step.offset, entry); });
}

void ITreeT::InsertEntry(const LooseEntry& entry) {
  InsertAt(Place(KeyOf(EntryOf(entry)), true).path, entry, 0);
}

void ITreeT::InsertAt(std::vector<Step> path, LooseEntry entry, uint64_t subnode) {
  Edit(path.back().vcn).Insert(path.back().offset, entry, subnode);
  MakeFit(std::move(path));
}

// Splits the path's last node if it has grown too large, then the one above it, and so on.
void ITreeT::MakeFit(std::vector<Step> path) {
  while (path.back().vcn != kRoot) {
    const uint64_t vcn = path.back().vcn;
    if (Node(vcn).Size() <= block_size_) return;
    uint64_t rest;
    const LooseEntry middle = Split(vcn, rest);
    path.pop_back();
    const Step& above = path.back();
    IndexNode& node = Edit(above.vcn);
    node.SetSubnode(above.offset, rest);
    node.Insert(above.offset, middle, vcn);
  }
  if (!RootFits(Node(kRoot).Size())) PushIndexRoot();
}

// Moves what stands behind the middle entry to a new node, and takes that entry out.
LooseEntry ITreeT::Split(uint64_t vcn, uint64_t& rest) {
  const uint32_t middle = Node(vcn).Middle();
  if (middle == 0) throw Common::Error(kHere.At(), Common::kDiskFull);
  rest = CreateIndexBuffer();
  IndexNode& node = Edit(vcn);
  IndexNode& behind = Edit(rest);
  LooseEntry entry = node.Copy(middle);
  behind.CopyFrom(node, node.Next(middle));
  node.End(middle, node.HasSubnodes() ? std::optional(node.Subnode(middle)) : std::nullopt);
  if (std::max(node.Size(), behind.Size()) > block_size_) {
    throw Common::Error(kHere.At(), Common::kDiskFull);
  }
  return entry;
}

// Tells whether the root may have this size: either there's room beside the file's other
// attributes, or it's so small that they have to move.
bool ITreeT::RootFits(uint32_t size) {
  const auto root = record_.NeedAttribute(kIndexRoot, name_);
  if (size <= root->Size() + record_.GetRoom(kIndexRoot, name_)) return true;
  return size < record_.Driver().RecordSize() / 4;
}

// All entries of the root move to a new block below it.
void ITreeT::PushIndexRoot() {
  const uint64_t vcn = CreateIndexBuffer();
  IndexNode& root = Edit(kRoot);
  IndexNode& node = Edit(vcn);
  node.CopyFrom(root, 0);
  root.End(0, vcn);
  if (node.Size() <= block_size_) return;
  uint64_t rest;
  const LooseEntry middle = Split(vcn, rest);
  root.SetSubnode(0, rest);
  root.Insert(0, middle, vcn);
}

void ITreeT::Delete(const Position& position) {
  Run([&] {
    std::vector<Step> path = position.path;
    const Step place = path.back();
    IndexNode& node = Edit(place.vcn);
    if (node.HasSubnodes()) {
      path = FindBefore(position).path;
      const Step& from = path.back();
      const LooseEntry before = Node(from.vcn).Copy(from.offset);
      Edit(from.vcn).Erase(from.offset);
      const uint64_t subnode = node.Subnode(place.offset);
      node.Erase(place.offset);
      node.Insert(place.offset, before, subnode);
    } else {
      node.Erase(place.offset);
    }
    const std::optional<LooseEntry> again = Prune(path);
    if (change_->nodes.contains(place.vcn)) MakeFit(position.path);
    if (again) InsertEntry(*again);
  });
}

// Finds what can take the place of an entry with a sub-node: the last one below it, in a leaf.
ITreeT::Position ITreeT::FindBefore(const Position& position) {
  Position before{position.path, position.path.size() - 1};
  const Step& place = position.path.back();
  uint64_t vcn = Node(place.vcn).Subnode(place.offset);
  while (Node(vcn).HasSubnodes()) {
    CountDescent(before);
    const uint32_t end = Node(vcn).LastEntry();
    before.path.push_back({vcn, end});
    vcn = Node(vcn).Subnode(end);
  }
  Require(Node(vcn).HasKeys(), kHere.At());
  before.path.push_back({vcn, Node(vcn).LastKey()});
  // In a damaged index the way down may lead back up. What changes there once has other offsets.
  std::set<uint64_t> nodes;
  for (const Step& step : before.path) Require(nodes.insert(step.vcn).second, kHere.At());
  return before;
}

// Drops the path's last node if it has no entry left, and those above that only led to it. An entry
// that loses what's below it by that must be inserted again.
std::optional<LooseEntry> ITreeT::Prune(std::vector<Step>& path) {
  if (path.back().vcn == kRoot || Node(path.back().vcn).HasKeys()) return {};
  while (true) {
    change_->nodes.erase(path.back().vcn);
    change_->dropped.push_back(path.back().vcn);
    path.pop_back();
    const Step& above = path.back();
    IndexNode& node = Edit(above.vcn);
    if (!node.Entry(above.offset).IsLast()) {
      LooseEntry again = node.Copy(above.offset);
      node.Erase(above.offset);
      return again;
    }
    if (node.HasKeys()) {
      const uint32_t last = node.LastKey();
      LooseEntry again = node.Copy(last);
      const uint64_t subnode = node.Subnode(last);
      node.Erase(last);
      node.SetSubnode(last, subnode);
      return again;
    }
    if (above.vcn == kRoot) {
      node.End(0, std::nullopt);
      return {};
    }
  }
}

uint64_t ITreeT::CreateIndexBuffer() {
  if (change_->placement.IsInPlace(record_)) {
    throw Common::Error(kHere.At(), Common::kDiskFull);
  }
  const uint64_t vcn = TakeBlock() * vcns_per_block_;
  // A damaged bitmap may call a block free that is in use.
  Require(!blocks_.contains(vcn) && !change_->nodes.contains(vcn), kHere.At());
  change_->created.push_back(vcn);
  const IndexNode node(MakeBlock(block_size_, vcn), offsetof(IndexBlock, node), collation_,
                       vcns_per_block_);
  change_->nodes.insert_or_assign(vcn, node);
  return vcn;
}

// Takes the lowest block that is free on the disk, too.
uint64_t ITreeT::TakeBlock() {
  if (!allocation_) allocation_ = record_.GetAttribute(kIndexAllocation, name_);
  const uint64_t present = allocation_ ? allocation_->Size() / block_size_ : 0;
  std::vector<uint8_t>& bits = Bits();
  const auto is_free = [&](uint64_t block) {
    if (bits[block / 8] >> block % 8 & 1) return false;
    return block >= present ||
           !record_.Driver().IsFreedLater(kFreedIndexBlocks,
                                          allocation_->GetPosition(block * block_size_));
  };
  // What was given up since the last one was taken is free after the next flush.
  const bool goes_on = last_taken_ < std::min<uint64_t>(present, 8 * bits.size()) &&
                       IsNew(last_taken_ * vcns_per_block_);
  uint64_t block = goes_on ? last_taken_ : 0;
  while (block < 8 * bits.size() && !is_free(block)) ++block;
  if (block == 8 * bits.size()) bits.resize(bits.size() + kBitmapStep);
  if (allocation_ && block >= present) {
    allocation_->Write(block * block_size_, std::vector<uint8_t>(block_size_));
  }
  bits[block / 8] |= uint8_t(1 << block % 8);
  last_taken_ = block;
  return block;
}

std::vector<uint8_t>& ITreeT::Bits() {
  constexpr uint32_t kMostBlocks = 1 << 28;
  std::vector<uint8_t>& bits = change_->bits;
  if (bits.empty() && allocation_) {
    bits = record_.NeedAttribute(kBitmap, name_)->ReadAll(kMostBlocks / 8);
  }
  return bits;
}

// Makes the record of the root. The old one's flags stay, which tell whether new files get
// compressed or encrypted.
AttributeRecord ITreeT::StoredRoot(const IndexNode& root) const {
  const uint16_t flags = record_.NeedAttribute(kIndexRoot, name_)->Flags();
  return MakeResident(kIndexRoot, name_, flags, root.Store(root.Size()));
}

// Returns the order of a block that changes where it lies, in which an entry that moves is there
// twice for a moment, and never missing.
WriteOrder ITreeT::OrderInPlace(uint64_t vcn) {
  const IndexNode& node = Node(vcn);
  if (node.Size() >= blocks_.at(vcn).Size()) return kWriteGrownBlock;
  return node.HasSubnodes() ? FileSystemDriver::kWriteNormally : kWriteShrunkBlock;
}

// The record tells which blocks are in use, and with its root the disk gets all of the change.
void ITreeT::Prepare(JointChange& change, JointWrite& write) {
  MoveKnownBlocks();
  LeaveFreeBlocks();
  if (!change_->placement.IsInPlace(record_)) GiveUpBlocks();
  std::map<uint64_t, std::vector<uint8_t>> first_blocks;
  for (auto& [vcn, node] : change_->nodes) {
    if (vcn == kRoot) continue;
    std::vector<uint8_t> block = node.Store(block_size_);
    PatchRecord(block);
    node.TakeStart(block);
    if (!allocation_) {
      first_blocks[vcn] = std::move(block);
    } else if (IsNew(vcn)) {
      write.AddNew(*allocation_, OffsetOf(vcn), block);
    } else {
      write.Add(*allocation_, OffsetOf(vcn), block, OrderInPlace(vcn));
    }
  }

  const auto root = change_->nodes.find(kRoot);
  const std::vector<uint8_t>& bits = change_->bits;
  if (root != change_->nodes.end()) {
    change.LayoutOf(record_).Replace(kIndexRoot, name_, 0, {StoredRoot(root->second)});
  }
  if (bits.empty()) return;
  FileLayout& layout = change.LayoutOf(record_);
  if (allocation_) return layout.SetValue(kBitmap, name_, bits);
  if (first_blocks.empty()) return;
  layout.Replace(kIndexAllocation, name_, 0, {StoreFirstBlocks(layout, first_blocks)});
  layout.Replace(kBitmap, name_, 0, {MakeResident(kBitmap, name_, 0, bits)});
}

// Tells whether there are dropped blocks that the disk leads to until the blocks above them are
// written, which change where they lie.
bool ITreeT::HasBlocksToGiveUp() const {
  return change_->placement.IsInPlace(record_) && !change_->dropped.empty();
}

void ITreeT::GiveUpBlocks() {
  for (const uint64_t vcn : change_->dropped) {
    if (!IsNew(vcn)) change_->known.push_back(allocation_->GetPosition(OffsetOf(vcn)));
    const uint64_t block = vcn / vcns_per_block_;
    Require(block / 8 < Bits().size(), kHere.At());
    Bits()[block / 8] &= uint8_t(~(1 << block % 8));
  }
}

// Puts the changed blocks among the others, as if they were stored.
void ITreeT::TakeBlocks() {
  if (HasBlocksToGiveUp()) GiveUpBlocks();
  change_->has_taken_blocks = true;
  for (auto& [vcn, node] : change_->nodes) {
    if (vcn != kRoot) blocks_.insert_or_assign(vcn, std::move(node));
  }
  std::erase_if(change_->nodes, [](const auto& node) { return node.first != kRoot; });
  for (const uint64_t vcn : change_->dropped) blocks_.erase(vcn);
  change_->created.clear();
  change_->dropped.clear();
}

void ITreeT::FinishChange() {
  TakeBlocks();
  const auto root = change_->nodes.find(kRoot);
  if (root != change_->nodes.end()) root_ = std::move(root->second);
  const std::vector<uint64_t> known = std::move(change_->known);
  change_.reset();
  ++generation_;
  if (!allocation_) allocation_ = record_.GetAttribute(kIndexAllocation, name_);
  for (const uint64_t position : known) {
    record_.Driver().FreeLater(kFreedIndexBlocks, position);
  }
}

void ITreeT::DropChange() {
  if (change_->has_taken_blocks) blocks_.clear();
  change_.reset();
  ++generation_;
}

// Writes the first blocks of an index, and returns the attribute that holds them.
AttributeRecord ITreeT::StoreFirstBlocks(FileLayout& layout,
                                         const std::map<uint64_t, std::vector<uint8_t>>& blocks) {
  NTFSDriver& driver = record_.Driver();
  std::vector<uint8_t> value(OffsetOf(blocks.rbegin()->first) + block_size_);
  for (const auto& [vcn, block] : blocks) {
    std::ranges::copy(block, value.begin() + ptrdiff_t(OffsetOf(vcn)));
  }
  const uint64_t clusters = driver.ClustersOf(value.size());
  RunList runs;
  for (const ntfs::Run& run : layout.TakeClusters(clusters, clusters, block_size_)) {
    runs.Append(run.lcn, run.length);
  }
  driver.WriteClusters(runs.Runs(), value, driver.PieceSize(driver.IndexBlockSize()));
  uint64_t end = 0;
  AttributeRecord allocation = MakeNonresident(kIndexAllocation, name_, 0, 0, clusters,
                                               runs.Encode(end, driver.LargestAttribute()));
  NonresidentHeader& header = NonresidentOf(allocation);
  header.allocated = clusters * driver.ClusterSize();
  header.size = header.initialized = value.size();
  return allocation;
}

}  // namespace ntfs
