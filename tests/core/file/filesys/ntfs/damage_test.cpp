#include <gtest/gtest.h>

#include <random>

#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

namespace {

// Reads and changes what it can. Whether that succeeds isn't the question here.
void UseAll(rio_dir& directory, int depth) {
  std::vector<char> buffer(100'000);
  std::vector<std::u16string> names;
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  for (; entry && !entry->HasError() && names.size() < 100; entry->Next()) {
    names.push_back(entry->FileName());
    entry->ShortName();
    entry->HardLinkCount();
    entry->SymbolicLinkTarget();
    entry->TakeError();
    if (const std::unique_ptr<rio_dir> below{directory.OpenDir(entry.get())}) {
      if (depth) UseAll(*below, depth - 1);
    } else if (const std::unique_ptr<ri_file> file{directory.Open(names.back().c_str(), true)}) {
      for (int i = 0; i < 20 && !file->HasError(); ++i) file->Read(buffer.data(), 100'000);
    }
    directory.TakeError();
  }
  directory.TakeError();
  directory.CreateDir(u"a new directory with a name that takes some room");
  directory.TakeError();
  for (size_t i = 0; i < names.size(); i += 3) {
    const std::unique_ptr<rio_file> file(directory.Create(names[i].c_str(), false));
    if (file) {
      file->Write(buffer.data(), 50'000);
      file->Truncate(3);
    }
    directory.TakeError();
    if (i % 2) directory.Remove(names[i].c_str());
    directory.TakeError();
  }
}

// Each round damages some bytes of what describes the volume's files.
TEST(DamagedNtfsVolumes, NeitherCrashNorHang) {
  const NtfsVolume sound(R"(make 4M -c 4096; mkdir -p tree/dir/many tree/other
      touch $(seq -f tree/dir/many/with-a-name-of-thirty-chars-%g 90)
      seq 30000 >tree/dir/file; seq 90 >tree/other/small
      ln tree/dir/file tree/other/linked; fill)");
  std::vector<size_t> places;  // of records and index blocks
  const std::string& bytes = sound.disk.bytes;
  for (size_t place = 0; place < bytes.size(); place += 1024) {
    const std::string magic = bytes.substr(place, 4);
    if (magic == "FILE" || magic == "INDX") places.push_back(place);
  }
  ASSERT_GT(places.size(), 50u);
  std::mt19937 random(1);
  for (int round = 0; round < 60; ++round) {
    NtfsVolume volume = sound;
    for (int i = 0; i < 8; ++i) {
      // Not the ends of the sectors, which would only tell of a torn write.
      const size_t place = places[random() % places.size()] + random() % 500;
      volume.disk.bytes[place] = char(random());
    }
    const std::unique_ptr<rio_dir> root = volume.Mount();
    if (root) UseAll(*root, 3);
  }
}

}  // namespace
