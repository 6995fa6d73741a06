/*
 * Reads and changes the file allocation table, with one handler for 12-bit entries and a template
 * for 16 and 32 bits. Chains and free space are handed out as runs of neighbouring clusters, which
 * may come in pieces where a table block ends. Take and Link are built on Hold and SetEntry and
 * keep the order in which new ends and the links to them reach the disk. ClusterChain sits on
 * NextRun and stops chains that run in a circle.
 */
#include "core/file/filesys/fat/allocation_table.h"

#include <algorithm>
#include <bit>

#include "core/common/file_errors.h"
#include "core/file/filesys/fat/write_order.h"

namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/fat/allocation_table"};

// Fills in the run from its `next` on, up to the cluster `limit` at most.
template <class Entry>
void FollowChain(ClusterRun& run, uint32_t limit, const Entry& entry) {
  // `next` must be a valid cluster here, which the callers check. For a chain 5, 6, 7, 20 the run
  // becomes 5 to before 8 with `next` 20. If the limit stops it, `next` equals `end`, and the
  // following run goes right on.
  run.start = run.next;
  run.end = run.start + 1;
  while ((run.next = entry(run.end - 1)) == run.end && run.end < limit) ++run.end;
}

// Fills in the first free entries among those from `first` to before `end`.
template <class Entry>
bool FindFreeEntries(FreeRun& run, uint32_t first, uint32_t end, const Entry& entry) {
  while (first < end && entry(first) != 0) ++first;
  // The run isn't touched before something free is found, as FindFreeRun promises.
  if (first == end) return false;
  run.start = run.end = first;
  while (run.end < end && entry(run.end) == 0) ++run.end;
  // The next search starts behind this run, so it doesn't find the same clusters again.
  run.cursor = run.end;
  return true;
}

// The table with 12 bits for each cluster: two entries share three bytes. It's small, and stays in
// memory as a whole.
class FAT12Handler : public FATDriver::FATHandler {
 public:
  using FATHandler::FATHandler;

  bool NextRun(ClusterRun& run) override {
    // Marks for the end of a chain are no cluster numbers, and neither is 0, so an empty file ends
    // here at once.
    if (!layout_.IsCluster(run.next)) return false;
    Load();
    FollowChain(run, layout_.EndCluster(), [&](uint32_t cluster) { return Entry(cluster); });
    return true;
  }

  uint32_t CountFree() override {
    Load();
    uint32_t free = 0;
    // Clusters are numbered from 2 on. The first two entries of the table belong to none.
    for (uint32_t cluster = 2; cluster < layout_.EndCluster(); ++cluster) {
      free += Entry(cluster) == 0;
    }
    return free;
  }

  bool FindFreeRun(FreeRun& run) override {
    Load();
    const auto entry = [&](uint32_t cluster) { return Entry(cluster); };
    // A cursor outside the table starts over at 2. The second search takes what lies before the
    // start, so a free run across that point comes in two pieces.
    const uint32_t start = layout_.IsCluster(run.cursor) ? run.cursor : 2;
    return FindFreeEntries(run, start, layout_.EndCluster(), entry) ||
           FindFreeEntries(run, 2, start, entry);
  }

  void SetEntry(uint32_t cluster, uint32_t next) override {
    Load();
    // Entry n begins at byte 3 * n / 2. Cluster 4 has the low 12 bits of the pair at byte 6, and
    // cluster 5 the high 12 bits of the pair at byte 7. The other four bits of a pair belong to
    // the neighbour and are kept.
    auto& pair = table_.Change<fat::little_uint16_t>(3 * cluster / 2, fat::kWriteTable);
    pair = uint16_t(cluster % 2 ? (pair & 0xF) | next << 4 : (pair & 0xF000) | (next & 0xFFF));
  }

  std::vector<FileSystemBufferHolder::BufferRef> Hold(uint32_t, uint32_t) override {
    Load();
    return {table_};
  }

 private:
  void Load() {
    if (table_) return;
    // One and a half bytes for each entry, rounded up: 5 entries take (15 + 1) / 2 = 8 bytes.
    const uint32_t size = (3 * layout_.EndCluster() + 1) / 2;
    table_ = driver_.GetBuffer(layout_.table_start,
                               (size + driver_.BlockSize() - 1) / driver_.BlockSize());
  }
  uint32_t Entry(uint32_t cluster) const {
    const uint32_t pair = table_.At<fat::little_uint16_t>(3 * cluster / 2);
    return cluster % 2 ? pair >> 4 : pair & 0xFFF;
  }

  FileSystemBufferHolder::BufferRef table_;
};

// The table with 16 or 32 bits for each cluster, of which a window of eight blocks is kept. The
// blocks in which each cluster is followed by the next one are remembered and needn't be read
// again.
template <class Number, uint32_t kMask>
class FATXXHandler : public FATDriver::FATHandler {
 public:
  explicit FATXXHandler(FATDriver& driver)
      : FATHandler(driver),
        per_block_(driver.BlockSize() / sizeof(Number)),
        linked_blocks_(layout_.EndCluster() / per_block_ + 1) {}

  bool NextRun(ClusterRun& run) override {
    if (!layout_.IsCluster(run.next)) return false;
    const uint32_t table_block = run.next / per_block_;
    const uint32_t block_end = (table_block + 1) * per_block_;
    if (linked_blocks_[table_block]) {
      // With 256 entries in a block, a chain that enters block 1 at cluster 300 gives the run from
      // 300 to before 512, and goes on at 512.
      run = {.start = run.next, .end = block_end, .next = block_end};
      return true;
    }
    const uint8_t* const entries = Load(table_block);
    FollowChain(run, std::min(block_end, layout_.EndCluster()),
                [&](uint32_t cluster) { return Entry(entries, cluster % per_block_); });
    // Holds just when the run covers the block from its first entry to its last and leads on into
    // the next block. A chain that enters in the middle proves nothing about the entries before.
    if (run.Length() == per_block_ && run.next == run.end) linked_blocks_[table_block] = true;
    return true;
  }

  uint32_t CountFree() override {
    uint32_t free = 0;
    const uint8_t* entries = nullptr;
    for (uint32_t cluster = 2; cluster < layout_.EndCluster(); ++cluster) {
      // The pointer is good for one block, so it's fetched anew wherever a block begins.
      if (!entries || cluster % per_block_ == 0) entries = Load(cluster / per_block_);
      free += Entry(entries, cluster % per_block_) == 0;
    }
    return free;
  }

  // Searches block by block, as the table is read. Blocks that are linked throughout hold nothing
  // free.
  bool FindFreeRun(FreeRun& run) override {
    const uint32_t start = layout_.IsCluster(run.cursor) ? run.cursor : 2;
    return FindFreeBetween(run, start, layout_.EndCluster()) || FindFreeBetween(run, 2, start);
  }

  void SetEntry(uint32_t cluster, uint32_t next) override {
    const uint32_t table_block = cluster / per_block_;
    const uint8_t* const entries = Load(table_block);
    // The block may no longer be linked throughout. Leaving the bit set would send NextRun past
    // the change and hide a freed cluster from the search.
    linked_blocks_[table_block] = false;
    // Kept as an offset into the window, since the write goes through the pointer that Change
    // returns.
    const uint64_t offset =
        entries - window_.Data() + uint64_t(cluster % per_block_) * sizeof(Number);
    using boost::endian::endian_store, boost::endian::order;
    endian_store<Number, sizeof(Number), order::little>(window_.Change(fat::kWriteTable) + offset,
                                                        Number(next & kMask));
  }

  // Entry 1 belongs to no cluster, and its highest used bit tells whether the volume was closed
  // properly.
  bool IsMarkedSound() override { return Entry(Load(0), 1) & kSound; }

  void MarkSound(bool sound) override {
    const uint32_t entry = Entry(Load(0), 1);
    SetEntry(1, sound ? entry | kSound : entry & ~kSound);
  }

  // The references keep their blocks in memory while window_ moves on, so changes to these
  // clusters need no more reading. `count` must be at least 1.
  std::vector<FileSystemBufferHolder::BufferRef> Hold(uint32_t first_cluster,
                                                      uint32_t count) override {
    std::vector<FileSystemBufferHolder::BufferRef> windows;
    const uint32_t end = (first_cluster + count - 1) / per_block_ + 1;
    for (uint32_t table_block = first_cluster / per_block_; table_block < end; ++table_block) {
      Load(table_block);
      // Up to eight table blocks share a window, which is listed once.
      if (windows.empty() || windows.back().FirstBlock() != window_.FirstBlock()) {
        windows.push_back(window_);
      }
    }
    return windows;
  }

 private:
  // The highest bit within the mask: 0x8000 for 16 bits, 0x08000000 for 32.
  static constexpr uint32_t kSound = (kMask >> 1) + 1;

  bool FindFreeBetween(FreeRun& run, uint32_t first, uint32_t end) {
    while (first < end) {
      const uint32_t table_block = first / per_block_;
      const uint32_t block_end = std::min(end, (table_block + 1) * per_block_);
      if (!linked_blocks_[table_block]) {
        const uint8_t* const entries = Load(table_block);
        if (FindFreeEntries(run, first, block_end, [&](uint32_t cluster) {
              return Entry(entries, cluster % per_block_);
            })) {
          return true;
        }
      }
      first = block_end;
    }
    return false;
  }

  // Returns the entries of one block of the table.
  const uint8_t* Load(uint32_t table_block) {
    // Windows are aligned to the volume's blocks and cut to the table. If the table starts at
    // block 6, its block 0 loads blocks 6 and 7. Its block 5 is block 11 of the volume, so blocks
    // 8 to 15 are loaded, and the entries begin three blocks into them.
    constexpr uint64_t kWindow = 8;
    const uint64_t block = uint64_t(layout_.table_start) + table_block;
    const uint64_t window = block / kWindow * kWindow;
    const uint64_t start = std::max<uint64_t>(window, layout_.table_start);
    if (!window_ || window_.FirstBlock() != start) {
      const uint64_t table_end = uint64_t(layout_.table_start) + layout_.table_sectors;
      window_ = driver_.GetBuffer(start, std::min(window + kWindow, table_end) - start);
    }
    return window_.Data() + (block - start) * driver_.BlockSize();
  }
  static uint32_t Entry(const uint8_t* entries, uint32_t index) {
    using boost::endian::endian_load, boost::endian::order;
    return endian_load<Number, sizeof(Number), order::little>(entries + index * sizeof(Number)) &
           kMask;
  }

  const uint32_t per_block_;
  FileSystemBufferHolder::BufferRef window_;
  std::vector<bool> linked_blocks_;  // a bit for each block of the table
};

}  // namespace

std::unique_ptr<FATDriver::FATHandler> FATDriver::FATHandler::Create(FATDriver& driver) {
  switch (driver.Layout().entry_bits) {
    case 12:
      return std::make_unique<FAT12Handler>(driver);
    case 16:
      return std::make_unique<FATXXHandler<uint16_t, 0xFFFF>>(driver);
    default:
      return std::make_unique<FATXXHandler<uint32_t, 0x0FFFFFFF>>(driver);
  }
}

void FATDriver::FATHandler::Take(uint32_t cluster) {
  // If this part of the table still waits to be written as links, it goes out first, so the new
  // end mark doesn't join that later stage.
  if (Hold(cluster, 1).front().Awaits(fat::kWriteLinks)) driver_.FlushBuffers();
  SetEntry(cluster, kEndOfChain);
}

void FATDriver::FATHandler::Link(uint32_t last, uint32_t cluster, bool is_new) {
  BufferRef chain = Hold(last, 1).front();
  // The cluster's own entry must be on the disk before a link leads to it. In the same window both
  // go out together, and for a new chain nothing on the disk leads there yet.
  if (!is_new && chain.FirstBlock() != Hold(cluster, 1).front().FirstBlock()) {
    // Earlier changes in this window would otherwise be put off along with the link, though other
    // links may need them first.
    if (chain.Awaits(fat::kWriteTable)) driver_.FlushBuffers();
    chain.Change(fat::kWriteLinks);
  }
  SetEntry(last, cluster);
}

bool ClusterChain::Next() {
  ClusterRun next = run_;
  if (!table_.NextRun(next)) return false;
  // The chain stays where it is then, so that nobody gets past this by another try.
  if (next.start == mark_ || clusters_ + next.Length() > table_.Layout().cluster_count) {
    throw Common::Error(kHere.At(), Common::kFileCorrupted);
  }
  run_ = next;
  clusters_ += next.Length();
  // The mark moves on after ever more runs, so any circle comes back to it.
  if (std::has_single_bit(++runs_)) mark_ = run_.start;
  return true;
}
