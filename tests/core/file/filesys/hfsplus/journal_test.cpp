#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/journal_format.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/simulated/random_changes.h"

namespace {

using hfsplus::BlockInfo;
using hfsplus::BlockListHeader;
using hfsplus::JournalHeader;
using Simulated::RandomChanges;

template <class Structure>
uint32_t Checksum(Structure structure) {
  structure.checksum = 0;
  const auto* bytes = reinterpret_cast<const uint8_t*>(&structure);
  uint32_t sum = 0;
  for (size_t i = 0; i < sizeof(structure); ++i) sum = (sum + bytes[i]) ^ sum << 8;
  return ~sum;
}

// Where a volume of make_volume.py has its journal: in the first blocks behind the header.
constexpr size_t kBlock = 4096;
constexpr size_t kJournal = kBlock;
constexpr size_t kListSize = 4096;

// What a system leaves that lost power while it brought a volume from the state `before` to
// `after`: the old volume, and all that has changed in its journal, whose first transaction begins
// at `start`.
std::string CutPower(const std::string& before, const std::string& after, uint64_t start,
                     size_t blocks_at_once) {
  std::string volume = before;
  auto& header = *reinterpret_cast<JournalHeader*>(&volume[kJournal]);
  uint64_t end = start;
  const auto put = [&](const char* data, size_t size) {
    for (; size; --size, ++data) {
      volume[kJournal + end++] = *data;
      if (end == header.size) end = header.header_size;
    }
  };
  std::vector<size_t> changed;
  for (size_t place = 0; place < before.size(); place += kBlock) {
    if (before.compare(place, kBlock, after, place, kBlock) != 0) changed.push_back(place);
  }
  for (size_t i = 0; i < changed.size(); i += blocks_at_once) {
    const size_t count = std::min(blocks_at_once, changed.size() - i);
    std::string list(kListSize, '\0');
    auto& list_header = *reinterpret_cast<BlockListHeader*>(list.data());
    list_header.block_count = uint16_t(count + 1);
    list_header.bytes_used = uint32_t(kListSize + count * kBlock);
    auto* blocks = reinterpret_cast<BlockInfo*>(&list_header + 1);
    for (size_t k = 0; k < count; ++k) {
      blocks[k].number = changed[i + k] / header.header_size;
      blocks[k].size = kBlock;
    }
    list_header.checksum = Checksum(list_header);
    put(list.data(), list.size());
    for (size_t k = 0; k < count; ++k) put(&after[changed[i + k]], kBlock);
  }
  header.start = start;
  header.end = end;
  header.checksum = Checksum(header);
  constexpr size_t kLastMountedVersion = 1032;
  volume.replace(kLastMountedVersion, 4, "HFSJ");
  return volume;
}

struct Cut {
  uint64_t start;
  size_t blocks_at_once;
  uint32_t sector_size = 512;
};

// Reading shows the new state and writes nothing; the first change brings it home.
TEST(HFSPlusJournal, HoldsWhatCountsAsWritten) {
  HFSPlusVolume before("16 journal=8 node=8192");
  RandomChanges changes(3, {.full_directories_move = false, .largest_file = 20'000});
  changes.Run(*before.Mount(), 100);
  HFSPlusVolume after = before;
  changes.Run(*after.Mount(), 100);
  HFSPlusVolume expected = after;
  expected.Mount()->CreateDir(u"new");
  const std::string listing = expected.Listing();

  for (const Cut& cut : {Cut{512, 200}, Cut{8'300'032, 7}, Cut{8'388'096, 50, 4096}}) {
    HFSPlusVolume volume = before;
    volume.disk = Simulated::MemoryDisk(
        CutPower(before.disk.bytes, after.disk.bytes, cut.start, cut.blocks_at_once),
        cut.sector_size);
    const std::string untouched = volume.disk.bytes;
    changes.CompareFiles(*volume.Mount());
    EXPECT_TRUE(volume.disk.bytes == untouched);

    volume.Mount()->CreateDir(u"new");
    EXPECT_EQ(volume.Listing(), listing) << cut.start;
  }
}

// As when a disk is pulled from a Mac and then used on Linux, which can be told to heed no journal.
TEST(HFSPlusJournal, UndoesNothingThatOthersWroteSince) {
  const HFSPlusVolume empty("16 journal=8");
  HFSPlusVolume in_journal = empty;
  in_journal.Mount()->CreateDir(u"lost");
  HFSPlusVolume volume = empty;
  volume.disk.bytes = CutPower(empty.disk.bytes, in_journal.disk.bytes, 512, 200);
  hfsplus::VolumeHeader& header = volume.Header();
  header.attributes &= ~hfsplus::kJournaled;
  volume.Mount()->CreateDir(u"linux");
  header.attributes |= hfsplus::kJournaled;
  header.modify_date += 1;

  HFSPlusVolume in_use = volume;
  in_use.Header().attributes &= ~hfsplus::kUnmounted;
  const std::unique_ptr<rio_dir> root = in_use.Mount();
  root->CreateDir(u"new");
  EXPECT_EQ(root->TakeError().Code(), Common::kReadOnly.code) << "the journal doesn't help";

  volume.Mount()->CreateDir(u"new");
  EXPECT_EQ(volume.Listing(), "d linux\nd new\n");
}

// Linux shows the journal's files like others, so somebody may have deleted them.
TEST(HFSPlusJournal, MayBeGone) {
  const HFSPlusVolume sound("16 journal=8");
  const auto mounts = [](HFSPlusVolume& volume, const char* writer) {
    std::copy_n(writer, 4, volume.Header().last_mounted_version);
    return volume.Mount() != nullptr;
  };
  HFSPlusVolume volume = sound;
  for (const size_t place : {kJournal, volume.Header().journal_info_block * kBlock}) {
    volume = sound;
    volume.disk.bytes.replace(place, kBlock, kBlock, 'x');
    EXPECT_TRUE(mounts(volume, "H+Lx")) << place;
    EXPECT_FALSE(mounts(volume, "HFSJ")) << place;
  }
  volume = sound;
  const auto flags = [&]() -> hfsplus::big_uint32_t& {
    return volume.At<hfsplus::JournalInfoBlock>(volume.Header().journal_info_block * kBlock).flags;
  };
  flags() = 0x7F454C46;  // as a program begins, whose next bytes may well be in range
  EXPECT_TRUE(mounts(volume, "H+Lx"));
  EXPECT_FALSE(mounts(volume, "HFSJ"));

  volume = sound;
  volume.At<JournalHeader>(kJournal).magic = 0;
  EXPECT_FALSE(mounts(volume, "H+Lx")) << "it's only damaged, and may hold changes";

  volume = sound;
  flags() = 5;
  const std::string others(kBlock, 'x');
  volume.disk.bytes.replace(kJournal, kBlock, others);
  EXPECT_TRUE(mounts(volume, "H+Lx"));
  volume.Mount()->CreateDir(u"new");
  EXPECT_EQ(volume.disk.bytes.compare(kJournal, kBlock, others), 0) << "it had no header yet";
}

TEST(HFSPlusJournal, IsWalkedOnceAtMost) {
  const HFSPlusVolume empty("16 journal=8");
  const std::string& bytes = empty.disk.bytes;
  std::string other = bytes;
  other.back() = 'x';
  HFSPlusVolume volume = empty;
  volume.disk.bytes = CutPower(bytes, other, 512, 1);
  auto& header = volume.At<JournalHeader>(kJournal);
  header.end = header.end + 100;  // where no transaction ends
  header.checksum = Checksum(header);
  Common::Error reason;
  EXPECT_FALSE(volume.Mount(&reason));
  EXPECT_EQ(reason.Code(), Common::kFileCorrupted.code);
}

}  // namespace
