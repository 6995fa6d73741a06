/*
 * Runs resize requests against a processor that only records its calls, on a disk held in memory.
 * ExecuteResizeRequest and its wrappers create processors through the global table
 * processor_factories, so the fixture fills that table and the tests read the record from static
 * members. Further tests cover the parts around it: the read-only snapshot emulation, the block
 * and sector access in FSProcessor and the progress reports.
 */
#include <gtest/gtest.h>

#include "core/common/error_record.h"
#include "core/resizer/errors.h"
#include "core/resizer/requests.h"
#include "core/resizer/snapshot_emulation.h"
#include "tests/simulated/disk.h"

namespace {

using namespace resizer;
using Simulated::MemoryDisk;

constexpr uint32_t kType = 5;

// Writes down what it's asked for, and fails where a test says so.
struct RecordingProcessor : FSProcessor {
  // Static because the processors are created and destroyed inside the request, where a test can't
  // reach them.
  static inline std::string calls;
  // The recorded call that shall fail, spelled as in calls, such as "CopyFrom" or "Analyze0".
  static inline std::string failing;
  static inline bool writes_before_failing = false;

  // Records first and fails afterwards, so a failing call is still in the list. The exception
  // reaches the tests as code 0x70008.
  void Note(const std::string& call) {
    calls += call + " ";
    if (call != failing) return;
    // One sector written before the failure makes the difference between a copy that never began
    // and one that stopped halfway.
    if (writes_before_failing) {
      alignas(512) static char sector[512] = {};
      Write(0, 1, sector);
    }
    throw ResizeRequired(Common::SourceFile("tests").At());
  }

  uint32_t GetFSType() override { return kType; }
  void ReadSuperblock() override {
    Note("ReadSuperblock");
    // "Damaged" is no call's name, so Note lets it pass and this error comes instead, with a code
    // of its own.
    if (failing == "Damaged") throw ErrorInSuperblock(Common::SourceFile("tests").At(), 0x7000A);
  }
  void Analyze(uint32_t mode, const Drive* known) override {
    // Mode and known drive become part of the name, so the expected strings check the arguments as
    // well.
    Note("Analyze" + std::to_string(mode) + (known ? "known" : ""));
  }
  void PlanLayout(const TargetFormat&, FSProcessor* source) override {
    // Tells a layout made for an empty file system from one that has a source to follow.
    Note(source ? "PlanLayout" : "PlanLayoutAlone");
  }
  void CopyFrom(FSProcessor&) override { Note("CopyFrom"); }
  void Format() override { Note("Format"); }
  void SetFileFilterBitmap(const Bitmap&) override { Note("SetFileFilterBitmap"); }
  void ApplyTargetFormat(const TargetFormat&) override { Note("ApplyTargetFormat"); }
  void SaveInformation(Drive& drive) override {
    Note("SaveInformation");
    // The base class has to run too, because tests look at what the drive contains afterwards.
    FSProcessor::SaveInformation(drive);
  }
  void LoadInformation(const Drive&) override { Note("LoadInformation"); }
  void SetVolumeLabel(const LabelParameters&) override { Note("SetVolumeLabel"); }
  void GetBitmap(Bitmap&) override { Note("GetBitmap"); }
  std::unique_ptr<Fdisk::SimpleDisk> GetOverlayDisk() override {
    Note("GetOverlayDisk");
    return nullptr;
  }
  void GetIncrementalHash(Bitmap*, Bitmap*, Bitmap*) override { Note("GetIncrementalHash"); }
  void GetFSBitmaps(Bitmap*, Bitmap*) override { Note("GetFSBitmaps"); }
  void GetNumberArray(NumberArray&) override { Note("GetNumberArray"); }
  void GetFilterBitmap(Bitmap*) override { Note("GetFilterBitmap"); }
  void SetFlag(uint8_t) override { Note("SetFlag"); }
};

struct ResizeRequests : testing::Test {
  // Static members and factories outlive a test, so each one starts by resetting them.
  ResizeRequests() {
    RecordingProcessor::calls.clear();
    RecordingProcessor::failing.clear();
    RecordingProcessor::writes_before_failing = false;
    Install(kType);
    Install(0);
  }
  ~ResizeRequests() override {
    // Empties the whole table, including types that a single test has installed.
    for (ProcessorFactory& factory : processor_factories) factory = nullptr;
  }
  static void Install(uint32_t type) {
    processor_factories[type] = []() -> std::unique_ptr<FSProcessor> {
      return std::make_unique<RecordingProcessor>();
    };
  }

  MemoryDisk disk{std::string(64 * 512, 'x')};
  // Covers sectors 8 to 23 and the destination 32 to 47, so by default the two don't overlap.
  Drive source{.disk = &disk, .start = 8, .sectors = 16, .type = kType};
  Drive destination{.disk = &disk, .sector_size = 512, .start = 32, .sectors = 16};
  TargetFormat target{.type = kType};
};

TEST_F(ResizeRequests, CallProcessorsInTheirOrder) {
  struct {
    // Each bit asks for one step. In 0x28C, 0x4 reads the superblock, 0x8 analyzes, 0x80 plans the
    // layout and 0x200 copies. The calls follow a fixed order, and information is saved after
    // steps that change it or when 0x8000 asks for it, which is why 0x8005 saves twice.
    uint32_t operations;
    std::string calls;
  } const cases[] = {
      {0x4, "ReadSuperblock "},
      {0x8004, "ReadSuperblock SaveInformation "},
      {0x8005, "ReadSuperblock SaveInformation Analyze1 SaveInformation "},
      {0x80, "PlanLayoutAlone SaveInformation "},
      {0x180, "PlanLayoutAlone Format SaveInformation "},
      {0xA0, "LoadInformation PlanLayout SaveInformation "},
      {0x28C, "ReadSuperblock Analyze0 PlanLayout CopyFrom SaveInformation "},
      {0x44, "ReadSuperblock SetVolumeLabel SaveInformation "},
      {0x404, "ReadSuperblock ApplyTargetFormat "},
      {0x804, "ReadSuperblock SetFlag GetBitmap GetNumberArray "},
      {0x2004, "ReadSuperblock SetFileFilterBitmap "},
      {0x4004, "ReadSuperblock GetOverlayDisk "},
      {0x1004, "ReadSuperblock GetIncrementalHash GetFSBitmaps GetFilterBitmap SaveInformation "}};
  for (const auto& [operations, calls] : cases) {
    RecordingProcessor::calls.clear();
    Bitmap bitmap;
    bitmap.Resize(1);
    NumberArray numbers;
    LabelParameters label;
    std::unique_ptr<Fdisk::SimpleDisk> overlay;
    // Copies, since a request writes into its drives and the next case needs them unchanged.
    Drive from = source;
    Drive to = destination;
    const Common::Error error = ExecuteResizeRequest({.operations = operations,
                                                      .target = &target,
                                                      .label = &label,
                                                      .source = &from,
                                                      .destination = &to,
                                                      .numbers = &numbers,
                                                      .bitmap = &bitmap,
                                                      .filter_bitmap = &bitmap,
                                                      .overlay = &overlay});
    EXPECT_EQ(error.Code(), 0u) << operations;
    EXPECT_EQ(RecordingProcessor::calls, calls) << operations;
  }
}

// Whatever a caller forgets is an error of his.
TEST_F(ResizeRequests, RefuseWhatIsMissing) {
  // Tries each of the sixteen bits, alone and with others, while most pointers are null. A request
  // may succeed or be refused, but no other error may come out.
  for (uint32_t bit = 1; bit <= 0x8000; bit *= 2) {
    for (const uint32_t others : {0u, 0x4u, 0x20u, 0x84u}) {
      const Common::Error error =
          ExecuteResizeRequest({.operations = bit | others, .source = &source});
      EXPECT_TRUE(error.Code() == 0 || error.Code() == 0x70001) << bit << " " << others;
    }
    EXPECT_EQ(ExecuteResizeRequest({.operations = bit | 0x4}).Code(), 0x70001u);
  }
  // Known before anything is written.
  RecordingProcessor::calls.clear();
  // Layout, format and copy, but no source to copy from. The empty record proves that this is
  // noticed before a processor is called.
  const Request copy{.operations = 0x380, .target = &target, .destination = &destination};
  EXPECT_EQ(ExecuteResizeRequest(copy).Code(), 0x70001u);
  EXPECT_EQ(RecordingProcessor::calls, "");
  const Request gather{.operations = 0x1004, .source = &source, .destination = &destination};
  EXPECT_EQ(ExecuteResizeRequest(gather).Code(), 0x70001u);
  destination.disk = nullptr;
  const Common::Error error = FormatDrive(target, destination);
  EXPECT_EQ(error.Code(), 0x70001u);
  // The place stored in the error shows that the check in Execute caught the lacking disk.
  EXPECT_STREQ(error.Record()->location.function, "Execute");

  // Never got a placement, so it has no disk to read from and must throw.
  RecordingProcessor unplaced;
  char byte;
  EXPECT_THROW(unplaced.Read(0, 1, &byte), Common::Error);
  EXPECT_THROW(SnapshotEmulation{Drive{}}, Common::Error);
}

TEST_F(ResizeRequests, FindTheFileSystem) {
  struct {
    // The mask has one bit for each type that may be tried when the given one has no processor.
    // Type 3 has none: with bit 5 set the installed processor is found, with 0 the search ends in
    // 0x70005.
    uint32_t type, mask;
    std::string failing;
    uint32_t code;
  } const cases[] = {{0, 1u << kType, "", 0},
                     {3, 1u << kType, "", 0},
                     {3, 0, "", 0x70005},
                     {30, 0x1FFFFFF, "", 0},
                     {0, 0, "", 0}};
  for (const auto& [type, mask, failing, code] : cases) {
    source.type = type;
    source.type_mask = mask;
    EXPECT_EQ(ExecuteResizeRequest({.operations = 4, .source = &source}).Code(), code) << type;
  }
  // A drive without sectors is refused with its own code, even though its type would be found.
  source.sectors = 0;
  EXPECT_EQ(ExecuteResizeRequest({.operations = 4, .source = &source}).Code(), 0x70006u);
}

// Whether or not other types could be tried.
TEST_F(ResizeRequests, TellTheTypeOfADamagedFileSystem) {
  // A second type that the mask can offer. The damaged superblock must still be reported for the
  // type that recognized it, not hidden by trying on.
  Install(7);
  RecordingProcessor::failing = "Damaged";
  for (const uint32_t mask : {0u, 1u << 7}) {
    Drive drive = source;
    drive.type_mask = mask;
    EXPECT_EQ(DescribeDrive(drive, Analysis::kNone).Code(), 0x7000Au);
    EXPECT_EQ(drive.type, kType);
    EXPECT_EQ(drive.error.Code(), 0x7000Au);
  }
}

TEST_F(ResizeRequests, TellWhetherAFailureLeftHalfACopy) {
  for (const bool written : {false, true}) {
    // The source covers sectors 8 to 23. A destination at 20 reaches into it, one at 40 doesn't.
    for (const uint64_t start : {20, 40}) {
      RecordingProcessor::failing = "CopyFrom";
      RecordingProcessor::writes_before_failing = written;
      destination.start = start;
      destination.sectors = 16;
      Drive from = source;
      // Neither 0 nor 1, so the test also sees that the flag is cleared when nothing was lost.
      uint8_t modified = 5;
      const Common::Error error = CopyFileSystem(target, from, destination, modified);
      EXPECT_EQ(error.Code(), 0x70008u);
      EXPECT_EQ(modified, written && start == 20) << "only a partition copied onto itself is lost";
    }
  }
  destination.start = 20;
  // The processor still writes one sector before it fails, as set in the last round. Now the disk
  // fails that write first, so its code 0x70004 comes out instead of 0x70008.
  disk.Tear(1);
  uint8_t modified = 0;
  EXPECT_EQ(CopyFileSystem(target, source, destination, modified).Code(), 0x70004u);
  EXPECT_EQ(modified, 1) << "a write that fails may have changed something";
}

TEST_F(ResizeRequests, RecordTheErrorUnlessCanceled) {
  RecordingProcessor::failing = "Analyze0";
  EXPECT_EQ(DescribeDrive(source, Analysis::kForCopy).Code(), 0x70008u);
  EXPECT_EQ(source.error.Code(), 0x70008u);
  // What is recorded stands against a copy from the description.
  EXPECT_EQ(PlanCopy(target, source, destination).Code(), 0x70008u);

  RecordingProcessor::failing.clear();
  // A successful description also clears the recorded error; otherwise the plan below would fail
  // again.
  EXPECT_EQ(DescribeDrive(source, Analysis::kForCopy).Code(), 0u);
  EXPECT_EQ(source.information_valid, 1);
  EXPECT_EQ(source.type, kType);
  // Sound information stays sound when the drive is its own destination.
  EXPECT_EQ(PlanCopy(target, source, source).Code(), 0u);
  EXPECT_EQ(source.information_valid, 1);
}

TEST_F(ResizeRequests, SnapshotsNeedADiskThatMakesThem) {
  // The plain disk can't make snapshots and the request says so. The emulation stands in for such
  // a disk, and afterwards the source still names its own disk and start.
  const Request request{.operations = 0x801C, .source = &source, .destination = &destination};
  EXPECT_EQ(ExecuteResizeRequest(request).Code(), 0x70021u);
  SnapshotEmulation snapshot(disk);
  EXPECT_EQ(DescribeSnapshot(source, snapshot).Code(), 0u);
  EXPECT_EQ(source.disk, &disk);
  EXPECT_EQ(source.start, 8u);
}

TEST(SnapshotEmulation, ReadsAPartitionAndWritesNothing) {
  MemoryDisk disk(std::string(32 * 512, 'a') + std::string(32 * 512, 'b'));
  SnapshotEmulation snapshot({.disk = &disk, .start = 32, .sectors = 8});
  // Blocks count from the partition's start: eight sectors give 7 as the last, and block 0 is
  // sector 32 of the disk, the first one with a b.
  EXPECT_EQ(snapshot.GetLastBlock(), 7u);
  char data[512];
  EXPECT_EQ(snapshot.IoOp(Fdisk::kRead, 0, data, 1, 0).Code(), 0u);
  EXPECT_EQ(data[0], 'b');
  EXPECT_EQ(snapshot.IoOp(Fdisk::kWrite, 0, data, 1, 0).Code(), 0x70001u);
  EXPECT_EQ(snapshot.GetChangedSectors(0, 1, 0).Code(), 0x10200Cu);
  // Only the read got through; the write was refused before it reached the disk.
  EXPECT_EQ(disk.requests.size(), 1u);
}

TEST(FSProcessor, MovesEachRunOfBlocksAtOnce) {
  MemoryDisk disk(std::string(400 * 512, 'x'));
  RecordingProcessor processor;
  Drive drive{.sector_size = 512,
              .file_system_sectors = 300,
              .sectors_per_block = 8,
              .block_count = 30,
              .used_blocks = 30};
  processor.SetPlacement(&disk, 0, 100, 300, nullptr, 0);
  // Named with its class, because the override in RecordingProcessor only takes a note and would
  // leave the block size unset.
  processor.FSProcessor::LoadInformation(drive);
  alignas(512) static char data[5 * 4096];
  // Two runs, so two requests. Block 7 begins at 100 + 7 * 8 = 156 and three blocks make 24
  // sectors; block 20 begins at 260 and two make 16.
  const uint32_t blocks[] = {7, 8, 9, 20, 21};
  processor.ReadBlockList(blocks, 5, data);
  EXPECT_EQ(disk.requests, (std::vector<Simulated::Disk::Request>{{Fdisk::kRead, 156, 24},
                                                                  {Fdisk::kRead, 260, 16}}));
  // Sectors 0 to 299 belong to the file system, so 300 is the first one outside. The next line
  // fails for its unaligned buffer.
  EXPECT_THROW(processor.Read(300, 1, data), Common::Error);
  EXPECT_THROW(processor.Read(0, 1, data + 1), Common::Error);
  // With 30 blocks in use out of 30, another one can't be available, so the information
  // contradicts itself.
  drive.available_blocks = 1;
  EXPECT_THROW(processor.FSProcessor::LoadInformation(drive), Common::Error);

  const uint8_t cancel = 1;
  processor.SetPlacement(&disk, 0, 100, 300, &cancel, 0);
  EXPECT_THROW(processor.Write(0, 8, data), Canceled);
  // The canceled write still counts, so whoever asks afterwards knows that the disk may have
  // changed.
  EXPECT_EQ(processor.SectorsWritten(), 8u);
}

struct Listener : ProgressReceiver {
  std::vector<uint32_t> values;
  uint64_t bytes = 0;
  void Notify(uint32_t value, uint32_t scale, uint64_t processed, uint64_t) override {
    EXPECT_EQ(scale, 1000u);
    values.push_back(value);
    bytes = processed;
  }
};

TEST(ResizeProgress, TellsEachThousandthOnce) {
  // With 1000 steps each one moves the value, with 123,457 about 123 steps share a value. Both
  // must give 0 to 1000 without gaps or repeats.
  for (const uint64_t total : {uint64_t(1000), uint64_t(123'457)}) {
    Listener listener;
    uint64_t accumulator = 0;
    {
      Progress progress;
      progress.SetReceiver(&listener, &accumulator, 0, 1000);
      progress.Start(total, 512);
      for (uint64_t i = 1; i <= total; ++i) progress.Advance(i);
    }
    ASSERT_EQ(listener.values.size(), 1001u);
    for (uint32_t i = 0; i <= 1000; ++i) ASSERT_EQ(listener.values[i], i);
    EXPECT_EQ(listener.bytes, total * 512);
    // The accumulator gets bytes, not steps: 1000 steps of 512 make 512,000.
    EXPECT_EQ(accumulator, total * 512);
  }
  Listener listener;
  Progress part;
  // A part of a larger operation that reports only between 250 and 500 of the whole, and stays
  // silent until it advances.
  part.SetReceiver(&listener, nullptr, 250, 500);
  part.Start(100, 1);
  EXPECT_TRUE(listener.values.empty());
  for (uint64_t i = 1; i <= 100; ++i) part.Advance(i);
  EXPECT_GE(listener.values.front(), 250u);
  EXPECT_EQ(listener.values.back(), 500u);
  // 1 and 2 are the parts done and left, so a third of 1000 comes out, rounded down.
  EXPECT_EQ(MapToRange(0, 1000, 1, 2), 333u);
}

}  // namespace
