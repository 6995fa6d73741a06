/*
 * Checks the block cache of a file system driver against a disk in memory that logs its requests
 * and can refuse them on demand. The tests take runs of blocks from the driver, change them and
 * flush, then compare the requests, the bytes on the disk and the error codes. In the fixtures the
 * volume starts at disk block 30, so its block 5 is disk block 35 and is filled with the value 35.
 * Writing needs a successful BeginChange first, which ChangedBlocks does for its tests. Later
 * tests cover freed space and the cache's limited size, and the last one mixes the ways to the
 * blocks at random and compares them with a plain string.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "core/common/error_record.h"
#include "tests/simulated/disk.h"
#include "tests/simulated/small_driver.h"

namespace {

using Simulated::MemoryDisk;
using Request = Simulated::Disk::Request;
using Driver = Simulated::SmallDriver<FileSystemDriverPosix>;
using BufferRef = FileSystemBufferHolder::BufferRef;

constexpr uint64_t kMiB = 1 << 20;

// Each block is filled with the low byte of its number.
std::string Pattern(uint64_t blocks, uint32_t block_size = 512) {
  std::string bytes;
  for (uint64_t i = 0; i < blocks; ++i) bytes.append(block_size, char(i));
  return bytes;
}

// Turns a thrown error into a value, so that a test can look at its code and at the inner error.
// NoError means that the operation went through; exceptions of other types pass.
template <class Operation>
Common::Error Failure(Operation&& operation) {
  try {
    operation();
  } catch (const Common::Error& error) {
    return error;
  }
  return Common::NoError;
}

// A volume of 40 blocks in the middle of a disk of 100.
struct BlockCache : testing::Test {
  // Must stand before the driver, which gets its address: members are built in this order and
  // destroyed in the reverse one.
  MemoryDisk disk{Pattern(100)};
  Driver driver{&disk, 30, 40, {}};
};

struct ChangedBlocks : BlockCache {
  ChangedBlocks() {
    driver.BeginChange();
    // BeginChange has tried the disk with requests of its own. Without this they would be in the
    // lists that the tests compare.
    disk.requests.clear();
  }
};

TEST_F(BlockCache, KeepsOneCopyOfARun) {
  BufferRef first = driver.GetBuffer(5, 2);
  EXPECT_EQ(first.Data()[0], 35);
  EXPECT_EQ(first.Data()[512], 36);
  // At least 16 zero bytes follow the 1024 of data, so reading a little over the end of a run
  // finds zeros.
  EXPECT_EQ(std::string(first.Data() + 1024, first.Data() + 1040), std::string(16, '\0'));
  // The same address and, below, a single request: the second call was answered from memory.
  EXPECT_EQ(driver.GetBuffer(5, 2).Data(), first.Data());
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kRead, 35, 2}}));

  driver.DiscardBuffer(5);  // in use
  EXPECT_TRUE(driver.FindBuffer(5));
  // With the last reference gone, the same call that had no effect above drops the run.
  first.Release();
  driver.DiscardBuffer(5);
  EXPECT_FALSE(driver.FindBuffer(5));
}

TEST_F(BlockCache, StaysInsideTheVolume) {
  alignas(512) char memory[1024];
  const BufferRef cached = driver.GetBuffer(8, 2);
  disk.requests.clear();
  // The volume has 40 blocks. In the last two ranges the sum of block and count wraps around to 0
  // and 1, so a check of the sum alone would let them through.
  const std::pair<uint64_t, uint64_t> ranges[] = {{40, 0}, {40, 1},         {39, 2},
                                                  {0, 41}, {1, UINT64_MAX}, {UINT64_MAX, 2}};
  for (const auto& [block, count] : ranges) {
    EXPECT_EQ(Failure([&] { driver.GetBuffer(block, count); }).Code(), 0x4000Du);
    // GetBuffer refuses a run of no blocks. The other two functions aren't asked for one.
    if (!count) continue;
    EXPECT_EQ(Failure([&] { driver.ReadNoCache(memory, block, count, 1, 0); }).Code(), 0x4000Du);
    EXPECT_EQ(Failure([&] { driver.WriteNoCache(memory, block, count); }).Code(), 0x4000Du);
  }
  // Block 8 is in memory as the start of a run of two, and can't be had as a run of one. The
  // record names the source line that refused it.
  EXPECT_EQ(Failure([&] { driver.GetBuffer(8, 1); }).Record()->location.line, 417u);
  EXPECT_EQ(disk.requests.size(), 0u);
  // The last block is still inside: 30 + 39 = 69.
  EXPECT_EQ(driver.GetBuffer(39, 1).Data()[0], 69);
}

TEST_F(BlockCache, RefusesWhatNoMemoryHolds) {
  // So large that the counts below are inside the volume, and it's their size in memory that must
  // be refused.
  Driver huge(&disk, 0, uint64_t(1) << 60, {});
  // At 512 bytes a block these are 2^32 - 512 bytes, the most that 32 bits can hold, then 2^32,
  // which would wrap to 0 in 32 bits, and 2^65, which would do so in 64.
  for (const uint64_t count : {uint64_t(0x7FFFFF), uint64_t(0x800000), uint64_t(1) << 56}) {
    EXPECT_EQ(Failure([&] { huge.GetBuffer(0, count); }).Code(), 0x40006u);
  }
  EXPECT_EQ(disk.requests.size(), 0u);
}

TEST_F(BlockCache, TellsWhatTheDiskSaid) {
  disk.Fail(1);
  const Common::Error error = Failure([&] { driver.GetBuffer(5, 2); });
  // The outer error tells what the cache was doing, the inner one what the disk answered.
  EXPECT_EQ(error.Code(), 0x40001u);
  EXPECT_EQ(error.Inner().Code(), 0x10D007u);
  // A run that couldn't be read mustn't stay, or the next caller would take its memory for the
  // disk's contents.
  EXPECT_FALSE(driver.FindBuffer(5));
}

TEST_F(BlockCache, TestsWritingBeforeTheFirstChange) {
  disk.write_protected = true;
  // Tried twice, because a failed test mustn't count as done: the second attempt has to fail as
  // well.
  for (int attempt = 0; attempt < 2; ++attempt) {
    const Common::Error error = Failure([&] { driver.BeginChange(); });
    EXPECT_EQ(error.Code(), 0x4000Cu);
    EXPECT_EQ(error.Inner().Code(), 0x10D008u);
  }
  disk.write_protected = false;
  driver.BeginChange();
  EXPECT_EQ(disk.bytes, Pattern(100)) << "only what lay there may be written";

  disk.requests.clear();
  driver.BeginChange();
  EXPECT_EQ(disk.requests.size(), 0u) << "one test for a volume";
}

// Whoever forgets to begin a change finds out: a volume that is only read stays as it is.
TEST_F(BlockCache, WritesNothingBeforeAChangeBegins) {
  const std::string before = disk.bytes;
  alignas(512) char memory[512] = {};
  // Changing a buffer in memory is allowed at any time. What is refused is bringing it to the
  // disk, by a flush or directly.
  const auto change = [&] {
    *driver.GetBuffer(5, 1).Change() = 'x';
    EXPECT_EQ(Failure([&] { driver.Flush(); }).Code(), Common::kReadOnly.code);
    EXPECT_EQ(Failure([&] { driver.WriteNoCache(memory, 1, 1); }).Code(), Common::kReadOnly.code);
    EXPECT_EQ(disk.bytes, before);
  };
  change();
  disk.write_protected = true;
  // A BeginChange that fails leaves the volume as it was before, so the same refusals are expected
  // again.
  EXPECT_NE(Failure([&] { driver.BeginChange(); }).Code(), 0u);
  disk.write_protected = false;
  change();
  driver.BeginChange();
  // The change made before BeginChange was kept in memory, and is written now.
  driver.Flush();
  EXPECT_EQ(disk.bytes[35 * 512], 'x');
}

TEST_F(ChangedBlocks, KeepsWhatCouldNotBeWritten) {
  for (const uint64_t block : {3, 5, 7}) {
    *driver.GetBuffer(block, 1).Change() = 'x';
  }
  // The three blocks aren't neighbours, so each has its own request, and the second one, for disk
  // block 35, is refused.
  disk.RefuseWrite(2);
  const Common::Error error = Failure([&] { driver.Flush(); });
  EXPECT_EQ(error.Code(), 0x40003u);
  EXPECT_EQ(error.Inner().Code(), 0x10D007u);
  EXPECT_EQ(disk.bytes[33 * 512], 'x');
  EXPECT_EQ(disk.bytes[35 * 512], 35);
  EXPECT_EQ(disk.bytes[37 * 512], 'x') << "a failure must not stop the others";
  disk.requests.clear();
  driver.Flush();
  // Just the refused block is still marked as changed. The flush of the disk comes after it.
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kWrite, 35, 1}, {Fdisk::kFlush, 0, 0}}));
  EXPECT_EQ(disk.bytes[35 * 512], 'x');
  disk.requests.clear();
  driver.Flush();
  EXPECT_EQ(disk.requests.size(), 0u) << "nothing has changed since";
}

// Each stage is stored before the next one begins, and neighbours go in one request.
TEST_F(ChangedBlocks, WritesInTheOrderThatTheChangesGive) {
  // `no_read` takes a block without reading its old contents, for one that is about to be filled
  // anew.
  const auto change = [&](uint64_t block, bool no_read, FileSystemBufferHolder::WriteOrder order) {
    memset(driver.GetBuffer(block, 1, no_read).Change(order), 'x', 512);
  };
  change(2, false, Driver::kWriteLosers);
  change(3, false, Driver::kWriteNormally);
  change(4, false, Driver::kWriteNormally);
  change(5, false, Driver::kWriteFirst);
  change(6, true, Driver::kWriteLosers);  // nothing leads there yet
  // Block 4 was already to be written normally. Of the two orders the later stage holds, so it
  // goes with block 3 and not with block 5.
  change(4, false, Driver::kWriteFirst);
  disk.requests.clear();
  driver.Flush();
  const Request flush{Fdisk::kFlush, 0, 0};
  // Blocks 5 and 6 go first, then 3 and 4, then 2, with a flush after each stage. Block 6 asked
  // for the last stage but was taken without reading, which puts it into the first.
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kWrite, 35, 2},
                                                 flush,
                                                 {Fdisk::kWrite, 33, 2},
                                                 flush,
                                                 {Fdisk::kWrite, 32, 1},
                                                 flush}));
  EXPECT_EQ(disk.bytes.substr(32 * 512, 5 * 512), std::string(5 * 512, 'x'));

  // What leads to a block that didn't reach the disk doesn't either.
  change(10, true, Driver::kWriteNormally);
  change(3, false, Driver::kWriteNormally);
  disk.requests.clear();
  // Block 10, taken without reading, is in the first stage and is refused. Block 3 of the next
  // stage isn't even tried, and both go in order with the next flush.
  disk.RefuseWrite(1);
  EXPECT_EQ(Failure([&] { driver.Flush(); }).Code(), Common::kWriteFailed.code);
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kWrite, 40, 1}, flush}));
  disk.requests.clear();
  driver.Flush();
  EXPECT_EQ(disk.requests,
            (std::vector<Request>{{Fdisk::kWrite, 40, 1}, flush, {Fdisk::kWrite, 33, 1}, flush}));
}

// What loses something mustn't go first, even if an earlier change wants that.
TEST_F(ChangedBlocks, BringsTheTakerToTheDiskBeforeTheLoser) {
  for (const bool takes : {false, true}) {
    BufferRef changed = driver.GetBuffer(3, 1);
    BufferRef other = driver.GetBuffer(5, 1);
    // Asks for the first stage. When `takes` is false, the call below must overrule that, so that
    // block 5 reaches the disk before block 3.
    changed.Change(Driver::kWriteFirst);
    driver.WriteBefore(takes ? changed : other, takes ? other : changed);
    disk.logs_writes = true;
    disk.log.clear();
    driver.Flush();
    ASSERT_EQ(disk.log.size(), 2u);
    // Offsets are in bytes of the disk: block 3 of the volume is at 33 * 512, block 5 at 35 * 512.
    EXPECT_EQ(disk.log[0].offset, (takes ? 33 : 35) * 512u);
  }
}

// So that no half of a change reaches the disk.
TEST_F(BlockCache, LetsAChangeCompleteWhenMemoryRunsOut) {
  // Calls the installed handler as operator new does when it finds no memory. The handler either
  // returns, and the allocation is tried again, or throws.
  const auto run_out = [] { std::get_new_handler()(); };
  driver.Run([&] {
    // Running out once within a change is survived, even in a nested Complete, and leaves no need
    // for a check.
    driver.Complete([&] { driver.Complete(run_out); });
    EXPECT_FALSE(driver.NeedsCheck());
    // Running out twice isn't survived: the error comes out of Complete, and as the change may be
    // half done, the volume is marked for a check.
    EXPECT_EQ(Failure([&] {
                driver.Complete([&] {
                  run_out();
                  run_out();
                });
              }).Code(),
              Common::kNotEnoughMemory.code);
    EXPECT_TRUE(driver.NeedsCheck());
  });
}

// A failing read would leave half of the change.
TEST_F(BlockCache, ReadsNothingWhileAChangeCompletes) {
  // Block 5 isn't in memory, so getting it would need the disk. What a change needs must be
  // fetched before Complete. The death happens in a child process, so the other tests go on.
  EXPECT_DEATH(driver.Complete([&] { driver.GetBuffer(5, 1); }), "before Complete");
}

// The volume frees what it's told to, and notes it in block 0.
struct FreeingDriver : Driver {
  using Driver::Driver;

  void Free(uint32_t kind, uint64_t first, uint64_t count) override {
    // Stands for a volume that can't note the freed space, so that a test can see whether the
    // space is kept for a later try.
    if (refuses) throw Common::Error(Simulated::kSmallDriver.At(), Common::kReadFailed);
    // The tests change block 3 as the one that led to the space. Its change must be on the disk
    // before the space is freed, or a crash between the two could leave it leading to space that
    // is given to others.
    EXPECT_EQ(disk->bytes[33 * 512], 'x') << "the disk still leads there";
    // A request serves as a plain triple here: the kind takes the place of the operation.
    freed.push_back({uint32_t(kind), first, count});
    GetBuffer(0, 1).Change(kWriteFirst)[first] = 'f';
  }
  // Numbers of kind 1 are blocks of the volume, one for each unit. Those of kind 2 have no blocks,
  // so they say nothing about the buffers in memory.
  uint32_t BlocksOfFreed(uint32_t kind) const override { return kind == 1; }

  MemoryDisk* disk = nullptr;
  bool refuses = false;
  std::vector<Request> freed;
};

TEST(BlockCacheSpace, IsFreeWhenTheDiskHasForgottenIt) {
  MemoryDisk disk(Pattern(100));
  FreeingDriver driver(&disk, 30, 40, {});
  // Must be set before the first flush that frees something, as Free looks at the disk through it.
  driver.disk = &disk;
  driver.BeginChange();
  driver.FreeLater(2, 7);
  // Three runs of kind 1, given out of order: 20 to 24, 10 to 13 and 14 to 19. They touch, so they
  // are freed as one run of 15 from 10.
  driver.FreeLater(1, 20, 5);
  driver.FreeLater(1, 10, 4);
  driver.FreeLater(1, 14, 6);
  // Nothing may be freed twice. These hit the first and the last waiting block, reach in from
  // below, and cover the whole run.
  for (const auto& [first, count] : {std::pair{10, 1}, {24, 1}, {9, 2}, {5, 30}}) {
    EXPECT_EQ(Failure([&] { driver.FreeLater(1, first, count); }).Code(), 0x4000Du) << first;
  }
  driver.GetBuffer(3, 1).Change()[0] = 'x';
  driver.refuses = true;
  // Block 3 has reached the disk, but Free fails. The space must go on waiting, and the second
  // flush frees it once.
  EXPECT_EQ(Failure([&] { driver.Flush(); }).Code(), Common::kReadFailed.code);
  driver.refuses = false;
  driver.Flush();
  EXPECT_EQ(driver.freed, (std::vector<Request>{{1, 10, 15}, {2, 7, 1}}));
  // The volume's own note in block 0 is written by the same flush that freed the space.
  EXPECT_EQ(disk.bytes[30 * 512 + 10], 'f');
  EXPECT_FALSE(driver.FreeSpace()) << "nothing waits any more";
}

TEST(BlockCacheSpace, IsForgottenWhenItCantBeWritten) {
  MemoryDisk disk(Pattern(100));
  FreeingDriver driver(&disk, 30, 40, {});
  driver.disk = &disk;
  driver.BeginChange();
  for (const uint64_t block : {3, 10, 11, 12, 13}) driver.GetBuffer(block, 1).Change()[0] = 'x';
  // Block 11 will be freed while someone still holds its buffer.
  const BufferRef held = driver.GetBuffer(11, 1);
  driver.FreeLater(1, 10, 2);
  driver.FreeLater(2, 13);
  // Disk block 40 is block 10 of the volume, which is being freed.
  disk.bad_block = 40;
  EXPECT_EQ(Failure([&] { driver.Flush(); }).Code(), Common::kWriteFailed.code);
  // Succeeds though the disk block is still bad: the change to block 10 was dropped together with
  // the freed block, so nothing tries to write it again.
  driver.Flush();
  EXPECT_EQ(disk.bytes[40 * 512], 40);
  // Block 11 was held, 12 wasn't freed, and the 13 of kind 2 isn't a block number. So these three
  // changes had to be written.
  for (const uint64_t block : {41, 42, 43}) EXPECT_EQ(disk.bytes[block * 512], 'x') << block;
}

TEST(BlockCacheSize, DropsTheOldestUnusedRuns) {
  MemoryDisk disk(std::string(32 * kMiB, 'a'), 4096);
  Driver driver(&disk, 0, 8192, {});
  driver.BeginChange();
  // A run of 256 blocks of 4096 bytes is 1 MiB, so the argument is a place in MiB.
  const auto load = [&](uint64_t mib) { return driver.GetBuffer(mib * 256, 256); };
  const BufferRef used = load(0);
  // Makes 17 MiB together with the run in use, which is more than the cache keeps. Run 1, starting
  // at block 256, is the oldest that nobody holds.
  for (uint64_t i = 1; i < 17; ++i) load(i);
  EXPECT_TRUE(driver.FindBuffer(0)) << "in use";
  EXPECT_FALSE(driver.FindBuffer(256)) << "the oldest";
  EXPECT_TRUE(driver.FindBuffer(16 * 256));

  // A changed one isn't written while an operation runs, which may have done half of its work.
  driver.Run([&] {
    for (uint64_t i = 1; i < 20; ++i) *load(i).Change() = 'x';
    // The end of an inner Run isn't the end of the operation, so the 19 changed runs must stay in
    // memory even though they exceed the limit.
    driver.Run([&] { load(20); });
    EXPECT_EQ(disk.bytes[kMiB], 'a');
    EXPECT_TRUE(driver.FindBuffer(5 * 256));
  });
  // The end of the outer Run writes the changes, and the oldest runs can then be dropped.
  EXPECT_EQ(disk.bytes[kMiB], 'x');
  EXPECT_FALSE(driver.FindBuffer(256));
}

// Or a large directory would be read anew for each of its new files.
TEST(BlockCacheSize, HasRoomForOthersBesideMuchThatHasChanged) {
  MemoryDisk disk(std::string(32 * kMiB, 'a'), 4096);
  Driver driver(&disk, 0, 8192, {});
  driver.BeginChange();
  const auto load = [&](uint64_t mib) { return driver.GetBuffer(mib * 256, 256); };
  // Each change is an operation of its own, so the cache has a chance to write after each one.
  for (uint64_t i = 0; i < 15; ++i) driver.Run([&] { *load(i).Change() = 'x'; });
  disk.requests.clear();
  for (int i = 0; i < 10; ++i) {
    driver.Run([&] {
      load(20);
      load(21);
    });
  }
  // There are 20 loads of two runs. If the changed runs left no room, nearly all of them would go
  // to the disk.
  EXPECT_LE(std::ranges::count(disk.requests, Fdisk::kRead, &Request::operation), 4);
}

TEST(BlockCacheSize, KeepsChangesWhileTheDiskRefusesThem) {
  MemoryDisk disk(std::string(40 * kMiB, 'a'), 4096);
  Driver driver(&disk, 0, 10240, {});
  driver.BeginChange();
  disk.write_protected = true;
  for (uint64_t i = 0; i < 20; ++i) {
    // The disk refuses the writes, but the operation doesn't fail for it. The cache grows past its
    // limit instead, as dropping a changed run would lose the change.
    driver.Run([&] { *driver.GetBuffer(1 + i * 256, 256).Change() = 'x'; });
  }
  disk.write_protected = false;
  driver.Flush();
  for (uint64_t i = 0; i < 20; ++i) EXPECT_EQ(disk.bytes[i * kMiB + 4096], 'x');

  disk.requests.clear();
  // The same run three times but one request, so it stayed in memory between the calls.
  for (int i = 0; i < 3; ++i) driver.GetBuffer(9000, 256);
  EXPECT_EQ(disk.requests.size(), 1u) << "there is room for new ones again";
}

// But not after each operation: a broken disk takes its time.
TEST(BlockCacheSize, TriesAgainWhenMoreHasChanged) {
  MemoryDisk disk(std::string(24 * kMiB, 'a'), 4096);
  Driver driver(&disk, 0, 6144, {});
  driver.BeginChange();
  const auto change = [&](uint64_t first, uint64_t end) {
    for (uint64_t i = first; i < end; ++i) {
      // Runs of 8 blocks are 32 KiB, so the 600 operations below change 18.75 MiB in small steps.
      driver.Run([&] { *driver.GetBuffer(i * 8, 8).Change() = 'x'; });
    }
  };
  disk.write_protected = true;
  disk.requests.clear();
  change(0, 600);
  // Once the limit is passed, a try after each operation would make many more requests than these
  // six.
  EXPECT_LE(std::ranges::count(disk.requests, Fdisk::kWrite, &Request::operation), 6);
  disk.write_protected = false;
  // Another 1.25 MiB of changes is enough for a new try, which now succeeds and takes the oldest
  // change with it.
  change(600, 640);
  EXPECT_EQ(disk.bytes[0], 'x');
}

TEST_F(BlockCache, ReadsAroundCachedRuns) {
  alignas(512) char memory[10 * 512];
  *driver.GetBuffer(14, 1).Change() = 'c';
  disk.requests.clear();
  // The blocks 10 to 19 are wanted and 14 is in memory, with a change that the disk doesn't have.
  // So 10 to 13 and 15 to 19 are read around it, and 14 is copied.
  driver.ReadNoCache(memory, 10, 10, 1, 0);
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kRead, 40, 4}, {Fdisk::kRead, 45, 5}}));
  std::string expected = Pattern(50).substr(40 * 512);
  expected[4 * 512] = 'c';
  EXPECT_EQ(std::string(memory, sizeof(memory)), expected);
}

// Two copies of one block would lose the changes of one of them.
TEST_F(BlockCache, RefusesRunsThatOverlap) {
  const BufferRef run = driver.GetBuffer(8, 8);
  // The cached run is 8 to 15. These lie inside it, begin in its last block, end in its first, and
  // cover it.
  for (const auto& [block, count] : {std::pair{10, 1}, {15, 4}, {4, 5}, {4, 20}}) {
    EXPECT_EQ(Failure([&] { driver.GetBuffer(block, count); }).Code(), 0x4000Du) << block;
  }
  // The blocks right before and behind the run don't overlap it.
  EXPECT_EQ(driver.GetBuffer(7, 1).Data()[0], 37);
  EXPECT_EQ(driver.GetBuffer(16, 1).Data()[0], 46);
}

// What lies behind `filled` are old contents of the disk.
TEST_F(ChangedBlocks, WritesIntoWhatWasNeverFilled) {
  // With runs of four blocks from 0, block 9 is in the run 8 to 11. It's read, because block 8 and
  // the first 50 bytes of block 9 are filled and must be kept.
  driver.WriteBytes("xyz", 9 * 512 + 100, 3, 4, 0, 9 * 512 + 50);
  // The run 12 to 15 lies wholly behind `filled`, so it isn't read, and the list below has one
  // request.
  driver.WriteBytes("xyz", 12 * 512 + 100, 3, 4, 0, 9 * 512 + 50);
  EXPECT_EQ(disk.requests, (std::vector<Request>{{Fdisk::kRead, 38, 4}}));
  driver.Flush();
  std::string expected = Pattern(100);
  // Both runs are zero from byte 50 of block 9 to the end of block 15, which is seven blocks less
  // 50 bytes.
  expected.replace(39 * 512 + 50, 7 * 512 - 50, 7 * 512 - 50, '\0');
  expected.replace(39 * 512 + 100, 3, "xyz").replace(42 * 512 + 100, 3, "xyz");
  EXPECT_EQ(disk.bytes, expected);
}

TEST_F(ChangedBlocks, SaysWhyAWriteFailed) {
  char memory[512] = {};
  disk.write_protected = true;
  // The same call fails for two reasons, and the code must tell a protected disk from one that
  // fails.
  EXPECT_EQ(Failure([&] { driver.WriteNoCache(memory, 1, 1); }).Code(), 0x4000Cu);
  disk.write_protected = false;
  disk.Fail(1);
  EXPECT_EQ(Failure([&] { driver.WriteNoCache(memory, 1, 1); }).Code(), 0x40003u);
}

// Every road to the blocks, in any order and alignment, shows one and the same volume.
TEST(BlockRoads, AgreeOnEveryByte) {
  constexpr uint64_t kBlocks = 64;
  constexpr uint32_t kBlockSize = 512;
  constexpr uint64_t kChunk = 4;
  constexpr uint64_t kBase = 3;  // chunks start here
  MemoryDisk disk(Pattern(kBlocks + 20), kBlockSize);
  const std::string around = disk.bytes.substr(0, 10 * kBlockSize);
  // What the volume should hold. Each writing step changes it along with the driver, and each
  // reading step compares with it.
  std::string model = disk.bytes.substr(10 * kBlockSize, kBlocks * kBlockSize);
  Driver driver(&disk, 10, kBlocks, {});
  driver.BeginChange();

  // The fixed seed gives the same steps in each run, so the step number of a failure leads back to
  // it.
  std::mt19937 random(1);
  const auto below = [&](uint64_t limit) { return random() % limit; };
  // (64 - 3) / 4 = 15 whole chunks, the blocks 3 to 62. The steps stay within these.
  const uint64_t last_chunk = (kBlocks - kBase) / kChunk;
  // Room for the largest step, and 512 bytes more for data that starts at an odd place.
  alignas(512) static char memory[kBlocks * kBlockSize + 512];
  for (int step = 0; step < 5000; ++step) {
    // Half of the steps use aligned memory, the others some place within the first 512 bytes.
    char* data = memory + (below(2) ? 0 : below(512));
    const uint64_t first = kBase + below(last_chunk * kChunk);
    const uint64_t count = 1 + below(kBase + last_chunk * kChunk - first);
    const uint64_t offset = first * kBlockSize;
    const uint64_t size = count * kBlockSize;
    switch (below(7)) {
      case 0: {
        driver.ReadNoCache(data, first, count, kChunk, kBase);
        ASSERT_EQ(memcmp(data, &model[offset], size), 0) << step;
        break;
      }
      case 1: {
        const uint64_t skipped = below(size);
        const uint64_t part = 1 + below(size - skipped);
        // Clears what earlier steps left, which could look like a correct read.
        memset(data, 0, size);
        driver.ReadBytes(data, offset + skipped, part, kChunk, kBase);
        ASSERT_EQ(memcmp(data, &model[offset + skipped], part), 0) << step;
        break;
      }
      case 2: {
        for (uint64_t i = 0; i < size; ++i) data[i] = model[offset + i] = char(random());
        driver.WriteNoCache(data, first, count);
        break;
      }
      case 3: {
        const uint64_t chunk = kBase + below(last_chunk) * kChunk;
        BufferRef buffer = driver.GetBuffer(chunk, kChunk);
        ASSERT_EQ(memcmp(buffer.Data(), &model[chunk * kBlockSize], buffer.Size()), 0) << step;
        const uint64_t at = below(buffer.Size());
        // Changes one byte in memory alone. The other roads must show it although the disk doesn't
        // have it yet.
        buffer.Change()[at] = model[chunk * kBlockSize + at] = char(random());
        break;
      }
      case 5: {
        const uint64_t skipped = below(size);
        const uint64_t part = 1 + below(size - skipped);
        for (uint64_t i = 0; i < part; ++i) data[i] = model[offset + skipped + i] = char(random());
        // The whole volume counts as filled, so nothing around the written part may turn to zeros.
        driver.WriteBytes(data, offset + skipped, part, kChunk, kBase, model.size());
        break;
      }
      case 6: {
        model.replace(offset, size, size, '\0');
        driver.WriteZeros(first, count);
        break;
      }
      case 4: {
        // After a flush the disk itself must equal the model. Nothing is left to write then, so
        // dropping the buffers loses no change and makes the next steps read from the disk.
        driver.Flush();
        ASSERT_EQ(disk.bytes.substr(10 * kBlockSize, model.size()), model) << step;
        if (below(2)) driver.DiscardAllBuffers();
        break;
      }
    }
  }
  // The ten blocks before the volume belong to others and must be as they were.
  EXPECT_EQ(disk.bytes.substr(0, 10 * kBlockSize), around);
}

}  // namespace
