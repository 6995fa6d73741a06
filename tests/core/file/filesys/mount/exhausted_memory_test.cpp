#include <dlfcn.h>
#include <malloc.h>

#include <new>

#include "tests/core/file/filesys/mount/interruptions.h"

// Memory runs out, and is there again when a large piece is given back, or for the next operation.
// A driver that reads and holds all that it will change before it changes anything leaves the
// volume as it was then.
namespace {

size_t allocations_left = 0;  // up to the one that finds no memory
bool is_exhausted = false;

// Only what a driver's operation allocates counts: nothing else has a handler for exhausted memory.
void CountAllocation() {
  const std::new_handler handler = std::get_new_handler();
  if (!handler) return;
  if (allocations_left != 0 && --allocations_left == 0) is_exhausted = true;
  while (is_exhausted) handler();
}

// Calls the operator behind the one here: the C++ library's, or that of the address sanitizer,
// which so goes on watching the memory.
template <char kKind>
void* AllocateNext(size_t size) {
  static constexpr char kName[] = {'_', 'Z', 'n', kKind, sizeof(size_t) == 8 ? 'm' : 'j', 0};
  static const auto allocate = reinterpret_cast<void* (*)(size_t)>(dlsym(RTLD_NEXT, kName));
  return allocate(size);
}

}  // namespace

void* operator new(size_t size) {
  CountAllocation();
  return AllocateNext<'w'>(size);
}

void operator delete[](void* memory) noexcept {
  static const auto free_next = reinterpret_cast<void (*)(void*)>(dlsym(RTLD_NEXT, "_ZdaPv"));
  if (malloc_usable_size(memory) >= 64 << 10) is_exhausted = false;
  free_next(memory);
}
void operator delete[](void* memory, size_t) noexcept {
  operator delete[](memory);
}

#ifdef __SANITIZE_ADDRESS__  // the C++ library's calls the one above
void* operator new[](size_t size) {
  CountAllocation();
  return AllocateNext<'a'>(size);
}
#endif

namespace {

class ExhaustedMemory : public Interruptions {
 protected:
  // Tries each step until it succeeds, while memory runs out at every nth of its allocations in
  // turn. Returns what fails though there was memory.
  Faults RunAll(const KnownChanges& changes, Simulated::Disk& disk, size_t nth) const {
    const std::unique_ptr<rio_dir> root = Mount(GetParam(), disk);
    KnownChanges::Streams streams;
    for (size_t i = 0; i < changes.Steps().size(); ++i) {
      const std::string& step = changes.Steps()[i];
      uint32_t code = 1;
      for (size_t allocation = nth; code; allocation += nth) {
        allocations_left = allocation;
        code = changes.Run(*root, i, streams);
        const bool had_memory = std::exchange(allocations_left, 0) != 0;
        is_exhausted = false;
        if (!code || !had_memory) continue;
        // A flush also tells of what failed when a file was closed.
        if (step == "flush") code = changes.Run(*root, i, streams);
        if (code) return {"then this fails: " + step + ": " + Hex(code)};
      }
    }
    return {};
  }

  void TryAll(const StartVolume& volume, const KnownChanges& changes) {
    const size_t end = changes.Steps().size();
    for (const size_t nth : {1, 3, 9, 27, 81}) {
      ChangedDisk disk(volume.disk);
      Faults faults = RunAll(changes, disk, nth);
      if (faults.empty()) faults = FindFaults(disk, changes, {end, end});
      // The check takes long, and the most tries are those that leave the most.
      if (faults.empty() && nth == 1) faults = Check(disk.Bytes());
      Tell("memory runs out at allocations " + std::to_string(nth) + ", " +
               std::to_string(2 * nth) + " ...",
           faults);
    }
  }
};

TEST_P(ExhaustedMemory, CostsNothing) {
  ForEachScenario(true, [&](const StartVolume& volume, const KnownChanges& changes) {
    TryAll(volume, changes);
  });
}

// So many names that the structures which hold them give up whole blocks at once.
TEST_P(ExhaustedMemory, CostsNothingWhenManyFilesGo) {
  // NTFS needs their room: what fails for want of memory takes records that free up later.
  std::vector<std::string> steps{"remove kernel", "remove other"};
  for (const char* step : {"put many/new-", "remove many/new-"}) {
    for (int i = 0; i < 250; ++i) {
      steps.push_back(step + std::to_string(i) + (*step == 'p' ? " 0" : ""));
    }
    steps.push_back("flush");
  }
  const StartVolume volume(GetParam(), true);
  TryAll(volume, KnownChanges(volume.tree, steps));
}

INSTANTIATE_TEST_SUITE_P(, ExhaustedMemory, testing::Values(kFat16, kExt4, kNtfs4K, kHFSPlus512),
                         NameOf);

}  // namespace
