// Opens the partitions whose GUIDs end in 01 to 09 wherever the firmware has them, and prints what
// is in them. Then it tries to put a file "new.bin" into each, and to change its last block.
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/common/file_errors.h"
#include "core/common/md5.h"
#include "core/fdisk/partition_search.h"
#include "core/file/filesys/mount/factories.h"
#include "platform/system.h"

namespace {

std::string Digest(const void* data, uint32_t size) {
  MD5Context context;
  context.Update(data, size);
  uint8_t digest[16];
  context.Final(digest);
  std::string text;
  // The high half of the byte comes first: 0xA5 gives "a5".
  for (const uint8_t byte : digest) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

using Memory = std::unique_ptr<void, decltype(&free)>;

// The memory is not cleared, and `free` releases it when the owner goes out of scope.
Memory Allocate(size_t size) {
  return Memory(malloc(size), free);
}

void PrintFile(i_dir& root, i_dir::iterator& entry) {
  const std::unique_ptr<ri_file> file(root.Open(&entry, false));
  const auto size = uint32_t(file->GetSize());
  const Memory data = Allocate(size);
  file->Read(data.get(), size);
  Platform::Print(u"file %s %hs error %X\n", entry.FileName(), Digest(data.get(), size).c_str(),
                  file->TakeError().Code());
}

void PrintFiles(Fdisk::SimpleDisk& disk) {
  // GetLastBlock is an index, so the range ends one behind it: with a last block of 99 it covers
  // 100 blocks.
  const std::unique_ptr<rio_dir> root =
      FileSystemFactoryTable[kAnyFactory].OpenFileSystemRootInRange(&disk, 0,
                                                                    disk.GetLastBlock() + 1);
  if (!root) return Platform::Print(u"no file system\n");
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
  // The iterator stands on the first entry from the start and reports the end as an error.
  // Subdirectories are not entered.
  for (; !entry->HasError(); entry->Next()) {
    if (entry->FileType() == 0) PrintFile(*root, *entry);
  }
}

// With the contents that the test expects.
void WriteFile(Fdisk::SimpleDisk& disk) {
  const std::unique_ptr<rio_dir> root =
      FileSystemFactoryTable[kAnyFactory].OpenFileSystemRootInRange(&disk, 0,
                                                                    disk.GetLastBlock() + 1);
  if (!root) return;
  std::string data;
  // 251 is no divisor of a block size, so blocks differ from their neighbours: offset 0 holds 0
  // and offset 512 holds 10. A block in the wrong place would change the digest.
  for (int i = 0; i < 100'000; ++i) data += char(i % 251);
  const std::unique_ptr<rio_file> file(root->Create(u"new.bin", false));
  // Without a file the root's error tells why. With one, the file's own error replaces it.
  uint32_t error = root->TakeError().Code();
  if (file) {
    file->Write(data.data(), uint32_t(data.size()));
    // Flushing comes before the error is taken, so that a failure to write out buffered data is
    // reported too.
    file->Flush();
    error = file->TakeError().Code();
  }
  Platform::Print(u"new file with error %X\n", error);
}

void PrintPartition(uint8_t number) {
  std::unique_ptr<Fdisk::SimpleDisk> disk;
  const Common::Error error = OpenVolumeByGuid(
      {0x11223344, 0x5566, 0x7788, {0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF, number}}, disk);
  Platform::Print(u"partition %d error %X\n", number, error.Code());
  // A missing partition costs one line of output; `main` goes on with the next number.
  if (error.Code()) return;

  constexpr uint32_t kSize = 1 << 20;
  const Memory data = Allocate(kSize);
  // The length is counted in blocks: with 512 bytes each, 1 MiB makes 2048.
  disk->IoOp(Fdisk::kRead, 0, data.get(), kSize / disk->GetBlockSize());
  Platform::Print(u"start %hs\n", Digest(data.get(), kSize).c_str());
  // Files are listed before the new one is written, so "new.bin" appears here just when an earlier
  // run left it.
  PrintFiles(*disk);
  WriteFile(*disk);

  // The last block loses its contents for good. This comes after the file systems above are
  // closed.
  memset(data.get(), 0xA5, disk->GetBlockSize());
  const uint64_t last = disk->GetLastBlock();
  const uint32_t written = disk->IoOp(Fdisk::kWrite, last, data.get(), 1).Code();
  // `last + 1` is the first block outside the partition, so this write shows whether the bound is
  // kept.
  const uint32_t beyond = disk->IoOp(Fdisk::kWrite, last + 1, data.get(), 1).Code();
  Platform::Print(u"written with error %X, beyond the end %X\n", written, beyond);
}

}  // namespace

int main() {
  for (uint8_t number = 1; number <= 9; ++number) PrintPartition(number);
  Platform::Print(u"The end\n");
}
