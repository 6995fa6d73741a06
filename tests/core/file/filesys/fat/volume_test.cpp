// Volumes that the real tools made and judge.
#include <gmock/gmock.h>

#include <cstdlib>

#include "core/file/filesys/framework/file_reference.h"
#include "tests/core/file/filesys/fat/fat_volume.h"

namespace {

using Simulated::Disk;

// One image for the test below: `size` goes to truncate and `options` to mkfs.fat, while `name`
// becomes the end of the test's name.
struct Volume {
  const char* name;
  const char* size;
  const char* options;
  // Goes to the volume tool as --sector and must agree with the -S in `options`, as in the two
  // rows that give 4096 to both. Without a -S, 512 fits.
  int sector = 512;

  // The test library finds this by the argument's type and shows the options of a failed row
  // instead of its raw bytes.
  friend void PrintTo(const Volume& volume, std::ostream* out) { *out << volume.options; }
};

class RealFatVolumes : public testing::TestWithParam<Volume> {};

// The listing, the sums, the label and the free space, compared with those of the files and tools.
TEST_P(RealFatVolumes, AreReadAsTheToolsWroteThem) {
  const Volume& volume = GetParam();
  // The script builds a tree, copies it into a new image and describes it twice: `theirs` from the
  // tree itself, `ours` from the volume tool. The chatter of mkfs.fat and fsck.fat goes to stderr,
  // as stdout becomes the string that must be empty. cmp shows that reading left the image as it
  // was. The time has an even second because FAT stores times in steps of two.
  const std::string differences =
      RunFatTools(std::string("size=") + volume.size + " options='" + volume.options +
                  "' volume='volume --sector " + std::to_string(volume.sector) + "'" +
                  R"(
      mkdir -p tree/boot/Grub tree/empty tree/many tree/Ünï
      seq 100000 | head -c 409600 >tree/boot/initrd.img
      seq 3000 >"tree/boot/vmlinuz-6.1.0"
      seq 9 >"tree/boot/Ünï-файл.bin"
      seq 500 >"tree/Ünï/A long name, longer than one entry, with.two.dots"
      touch tree/NOTHING tree/readme.TXT
      (cd tree/many; touch $(seq -f 'file-%g' 100))
      find tree -exec touch -d '2024-02-29 12:34:56' {} +

      truncate -s $size f.img
      mkfs.fat $options -n 'MY DISK' f.img >&2
      mcopy -s -m -i f.img tree/* ::/
      fsck.fat -n f.img >&2
      cp f.img before

      (echo label MY DISK
       echo free $(mdir -i f.img ::/ | sed -n 's/ bytes free//p' | tr -d ' ')
       cd tree
       find . -mindepth 1 -type f -printf 'f %s %Ts %P\n' -o -printf 'd 0 %Ts %P\n' |
         LC_ALL=C sort -t' ' -k4
       find . -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum) >theirs
      ($volume info f.img | grep -e label -e free
       $volume list f.img
       $volume sums f.img) >ours
      cmp f.img before
      diff theirs ours || true)");
  EXPECT_EQ(differences, "");
}

// Covers the three widths of table entries, clusters of one and two sectors, a volume with one
// table instead of two, and sectors of 4096 bytes. The names become parts of test names, so they
// must differ and hold no blanks or signs.
INSTANTIATE_TEST_SUITE_P(Of, RealFatVolumes,
                         testing::Values(Volume{"Fat12", "1440K", "-F 12"},
                                         Volume{"Fat16", "20M", "-F 16 -s 1"},
                                         Volume{"Fat32", "40M", "-F 32 -s 1"},
                                         Volume{"Fat32Two", "80M", "-F 32 -s 2"},
                                         Volume{"Fat32OneTable", "40M", "-F 32 -s 1 -f 1"},
                                         Volume{"Fat16Large", "20M", "-F 16 -s 1 -S 4096", 4096},
                                         Volume{"Fat32Large", "300M", "-F 32 -s 1 -S 4096", 4096}),
                         [](const auto& info) { return info.param.name; });

TEST(FatVolumes, OfAnotherSectorSizeAreRefused) {
  // The image has sectors of 4096 bytes, but the tool isn't told so. The refusal comes on stderr,
  // so 2>&1 brings it into the compared string, and `|| true` keeps the tool's exit status from
  // ending the script as a failure.
  EXPECT_EQ(RunFatTools("truncate -s 300M f.img; mkfs.fat -F 32 -S 4096 f.img >&2;"
                        "volume info f.img 2>&1 || true"),
            "no driver takes this volume\n");
}

// Reads a whole file into memory as the loader does; the requests for its data alone are counted.
struct WholeFile {
  WholeFile(FatVolume& volume, const char16_t* path) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<ri_file> file(root->Open(path, false));
    const auto size = uint32_t(file->GetSize());
    // aligned_alloc wants a size that is a multiple of the alignment, so the size is rounded down
    // and one page added: 40,000,100 gives 39,997,440 + 4096 = 40,001,536. An empty file still
    // gets a page. Such memory goes back through free, hence the deleter.
    const std::unique_ptr<char, decltype(&free)> memory(
        static_cast<char*>(aligned_alloc(4096, size / 4096 * 4096 + 4096)), free);
    // Mounting, and finding the file, have made requests of their own, which mustn't be counted.
    volume.disk.requests.clear();
    uint32_t got = 0;
    file->Read(memory.get(), size, &got);
    EXPECT_FALSE(file->HasError());
    // Takes as many bytes as were reported, so a short read shows up when the contents are
    // compared.
    bytes.assign(memory.get(), got);
    for (const Disk::Request& request : volume.disk.requests) {
      // Whatever begins before the data area counts as a table request. Block numbers of the disk
      // can be compared with sectors of the volume because the image begins at block 0.
      ++(request.first_block < volume.Layout().first_data_sector ? table_requests : data_requests);
    }
  }

  std::string bytes;
  uint32_t data_requests = 0;
  uint32_t table_requests = 0;
};

TEST(FatVolumes, ReadAFileInOnePieceByOneRequest) {
  // With clusters of 512 bytes, the file fills 78,125 of them and puts 100 bytes into one more.
  FatVolume volume("60M", "-F 32 -s 1", R"(
      seq 10000000 | head -c 40000100 >big
      mcopy -i f.img big ::/)");
  const WholeFile file(volume, u"big");
  // Compared inside EXPECT_TRUE, so that a mismatch doesn't print two strings of 40 MB.
  EXPECT_TRUE(file.bytes == RunFatTools("seq 10000000 | head -c 40000100"));
  EXPECT_EQ(file.data_requests, 2u) << "the second for the last cluster, which isn't full";
  // A table sector holds 128 entries of four bytes, so 78,125 clusters need about 610 sectors.
  // Read eight at a time, that makes 76 requests, and two more are allowed for the ends: 78.
  EXPECT_LE(file.table_requests, 40'000'100 / 512 / 128 / 8 + 2u);
}

TEST(FatVolumes, ReadAFileInManyPieces) {
  // Makes 600 files of two clusters each and deletes those with odd numbers, which leaves 300 gaps
  // of two clusters for the 5860 clusters of `big`.
  FatVolume volume("20M", "-F 16 -s 1", R"(
      mkdir small
      head -c 614400 /dev/zero | split -b 1024 -a 3 -d - small/
      mmd -i f.img ::/small
      mcopy -i f.img small/* ::/small
      mdel -i f.img '::/small/*[13579]'
      seq 1000000 | head -c 3000000 >big
      mcopy -i f.img big ::/small)");
  // Where the file lands is mcopy's choice, so the pieces are counted with mshowfat, which prints
  // a '<' for each. The image goes to the script through its stdin.
  const std::string pieces = RunFatTools(
      "cat >f.img; mshowfat -i f.img ::/small/big | grep -o '<' | wc -l", volume.disk.bytes);
  EXPECT_GT(std::stoi(pieces), 250);
  const WholeFile file(volume, u"small/big");
  EXPECT_TRUE(file.bytes == RunFatTools("seq 1000000 | head -c 3000000"));
  // One request for a piece, and one more for the last cluster: 3,000,000 is 5859 clusters and 192
  // bytes.
  EXPECT_EQ(file.data_requests, std::stoul(pieces) + 1);
}

// Reads of any place and size, through the stream, and the places of the data on the disk.
TEST(FatVolumes, ReadFilesFromAnywhere) {
  // Clusters have 2048 bytes here. `first`, of 3893 bytes, takes two of them and `second` lies
  // behind it, so deleting `first` leaves a gap that splits `file` into two pieces.
  FatVolume volume("20M", "-F 16 -s 4", R"(
      seq 1000 >first; seq 20000 >second
      mcopy -i f.img first ::/; mcopy -i f.img second ::/; mdel -i f.img ::/first
      seq 30000 >file; mcopy -i f.img file ::/)");
  const std::string contents = RunFatTools("seq 30000");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  // Created as `file` and opened as FILE: case doesn't matter in names.
  const std::unique_ptr<ri_file> file(root->Open(u"FILE", false));
  ASSERT_EQ(file->GetSize(), contents.size());
  // The file has 168,894 bytes. There are reads of a whole cluster, from inside one cluster to
  // inside another, up to a cluster's end (3 + 2045 = 2048), over the end of the file, exactly at
  // it, and far behind it, where nothing is read and no error is set.
  const struct {
    uint64_t position;
    uint32_t count;
  } cases[] = {{100, 2000},       {2048, 2048},    {0, 1},    {160'000, 20'000}, {5000, 150'000},
               {512, 512 * 100},  {168'893, 1000}, {3, 2045}, {168'894, 1},      {1 << 30, 1},
               {uint64_t(-1), 1}, {0, 168'894}};
  std::string data(200'000, 0);
  for (const auto& c : cases) {
    uint32_t got = 0;
    file->Seek(c.position);
    // The odd address makes sure that callers needn't align their memory.
    file->Read(data.data() + 1, c.count, &got);
    EXPECT_FALSE(file->HasError());
    // substr throws for a position behind the end, so the position is cut to the file's size
    // first. The count needs no such care: for {168'893, 1000} one byte is expected.
    EXPECT_TRUE(data.substr(1, got) ==
                contents.substr(std::min<uint64_t>(c.position, contents.size()), c.count))
        << c.position;
  }

  uint64_t first_piece = 0;
  uint64_t found = 0;
  while (found < contents.size()) {
    // Asks where the data at the current position lies. The answer is a run of disk blocks, and
    // the next question starts where that run ends, until the whole file is covered.
    FileLocationRequest piece{{RequestCode("GSEC")}, 0, 0, true};
    file->Seek(found);
    file->IOCTL(&piece);
    ASSERT_FALSE(file->HasError());
    // The last run includes the unused rest of the last cluster, which isn't part of the contents:
    // 168,894 bytes leave 958 in it.
    const size_t size = std::min<uint64_t>(piece.block_count * 512, contents.size() - found);
    EXPECT_TRUE(volume.disk.bytes.compare(piece.first_block * 512, size,
                                          contents.substr(found, size)) == 0);
    if (found == 0) first_piece = piece.block_count;
    found += size;
  }
  EXPECT_EQ(found, contents.size());
  EXPECT_EQ(first_piece, 8u) << "what the deleted file left";
}

TEST(FatVolumes, ArentWrittenToByAReaderThatCouldWrite) {
  FatVolume volume("1440K", "-F 12", "seq 9 >file; mcopy -i f.img file ::/");
  const std::string before = volume.disk.bytes;
  {
    // The file and the directory are closed at the end of this block, so that anything they write
    // on closing is seen by the checks below.
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
    ASSERT_TRUE(file);
    char byte;
    file->Read(&byte, 1);
    EXPECT_EQ(byte, '1');
  }
  // Comparing the bytes isn't enough: writing back the same contents, or a flush, shows only in
  // the requests.
  for (const Disk::Request& request : volume.disk.requests) {
    EXPECT_EQ(request.operation, uint32_t(Fdisk::kRead));
  }
  EXPECT_TRUE(volume.disk.bytes == before);
}

TEST(FatVolumes, KnowTheirSpace) {
  FatVolume volume("40M", "-F 32 -s 1");
  // Mounts the volume anew for each call, so that it sees what the test has just changed in the
  // image. With one sector in a cluster, bytes / 512 is a number of clusters.
  const auto free = [&] {
    uint64_t total, free, available;
    volume.Mount()->GetDriveSize(&total, &free, &available);
    EXPECT_EQ(total, volume.disk.bytes.size());
    EXPECT_EQ(free, available);
    return free / 512;
  };
  const uint32_t clusters = volume.Layout().cluster_count;
  // A reference into the image itself, at its second sector: what is assigned here is on the disk
  // at once.
  auto& info = volume.At<fat::FSInfo>(512);
  // The root directory of a FAT32 volume is an ordinary chain, and takes one cluster even when
  // it's empty.
  EXPECT_EQ(free(), clusters - 1);
  // A number that is possible is taken as it stands, though nearly the whole volume is free.
  info.free_clusters = 7;
  EXPECT_EQ(free(), 7u);
  // What can't be right is counted.
  info.free_clusters = 0xFFFFFFFF;
  EXPECT_EQ(free(), clusters - 1);
  info.free_clusters = 7;
  // Without its signature the sector doesn't count, not even with the possible number 7 in it.
  info.signature = 0;
  EXPECT_EQ(free(), clusters - 1);
}

// A damaged table can make a directory as long as the volume.
TEST(FatVolumes, DirectoriesAreReadAsFarAsTheyAreSearched) {
  FatVolume volume("40M", "-F 32 -s 1", R"(
      touch $(seq 1000)
      mmd -i f.img ::/dir
      mcopy -i f.img $(seq 1000) ::/dir)");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  volume.disk.requests.clear();
  const std::unique_ptr<ri_file> file(root->Open(u"dir/1", false));
  EXPECT_TRUE(file);
  // The directory has 1002 entries with its own two, so it spans 63 clusters of 16. The name
  // sought is in the first, and the others must stay unread.
  EXPECT_LT(volume.disk.requests.size(), 5u);
}

// One broken volume each time, from a sound one with a directory of two clusters, a file of two,
// and an empty directory.
class DamagedFatVolumes : public testing::Test {
 protected:
  // The tools run once, at the first use. The tests get copies.
  static const FatVolume& Sound() {
    static const FatVolume volume("40M", "-F 32 -s 1", R"(
        seq 200 >file
        touch $(seq 20)
        mmd -i f.img ::/dir ::/empty
        mcopy -i f.img file ::/
        mcopy -i f.img $(seq 20) ::/dir)");
    return volume;
  }

  // A copy for each test, which it can break without harm to the others.
  FatVolume volume = Sound();
  // Takes the name as a directory stores it: eleven bytes, filled up with blanks and without a
  // dot.
  uint32_t Cluster(const std::string& name) {
    return volume.Layout().FirstCluster(volume.Entry(name));
  }
  // Mounts anew, so that nothing read before a test's last change is still in memory. The result
  // is the names with a blank after each, then the error's code if reading failed.
  std::string ListDirectory(const char16_t* path) {
    return List(*std::unique_ptr<rio_dir>(volume.Mount()->OpenDir(path)));
  }
};

constexpr char kDir[] = "DIR        ", kEmpty[] = "EMPTY      ", kFile[] = "FILE       ";
const std::string kCorrupted = std::to_string(Common::kFileCorrupted.code);

TEST_F(DamagedFatVolumes, DirectoriesInACircleEnd) {
  const uint32_t first = Cluster(kDir);
  const uint32_t second = volume.Next(first);
  // The directory has 22 entries: 16 fill its first cluster and 6 are in the second, which then
  // marks its end. The listing stops at that mark and doesn't follow the bad link.
  for (const uint32_t target : {first, second}) {
    volume.SetNext(second, target);
    EXPECT_THAT(volume.Faults(), testing::HasSubstr("ircular cluster chain"));
    EXPECT_THAT(ListDirectory(u"dir"), testing::EndsWith("20 ")) << "its list ends before";
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<i_dir::iterator> entry(root->GetIterator(u"dir"));
    // The size needs the whole chain, so this does follow the link and reports the circle.
    entry->SizeOnDisk();
    EXPECT_EQ(entry->TakeError().Code(), Common::kFileCorrupted.code);
  }
  // Now the circle comes before the end mark. The first cluster holds the directory's own two
  // entries and the names 1 to 14, so the error follows 14.
  volume.SetNext(first, first);
  EXPECT_THAT(ListDirectory(u"dir"), testing::EndsWith("14 " + kCorrupted));
}

// A full directory's chain should end, and goes on instead.
TEST_F(DamagedFatVolumes, NoNewNameGetsIntoAFile) {
  // With its own two entries the directory has 32, which fill two clusters exactly, so a new name
  // needs a place behind them. FILE is full of letters: no entry-sized part of it begins with the
  // zero that marks an end.
  const FatVolume sound("40M", "-F 32 -s 1", R"(
      touch $(seq 30)
      mmd -i f.img ::/dir
      truncate -s 1M zeros; mcopy -i f.img zeros ::/
      mcopy -i f.img $(seq 30) ::/dir
      yes | head -c 5M >file; mcopy -i f.img file ::/)");
  struct Row {
    const char* next;
    uint32_t code;
  };
  for (const auto& [next, code] :
       {Row{kDir, Common::kFileCorrupted.code}, Row{kFile, Common::kCreateFailed.code}}) {
    SCOPED_TRACE(next);
    volume = sound;
    volume.SetNext(volume.Next(Cluster(kDir)), Cluster(next));
    {
      // Both names are sought through one mount, so the second search can use what the first has
      // read. The mount ends before the disk is compared, which brings out late writes.
      const std::unique_ptr<rio_dir> root = volume.Mount();
      for (const char16_t* name : {u"dir/new", u"dir/newer"}) {
        EXPECT_EQ(std::unique_ptr<rio_file>(root->Create(name, false)), nullptr);
        EXPECT_EQ(root->TakeError().Code(), code);
      }
    }
    // FILE alone has 5 MiB, so a search that ran to its end would exceed this too.
    EXPECT_LT(volume.disk.bytes_moved, 3u << 20) << "what is read stays in memory";
    // From the data of ZEROS to the end of the disk, nothing may differ. The boot sectors and
    // tables lie before that and aren't compared.
    const size_t files = size_t(volume.Layout().FirstSector(Cluster("ZEROS      "))) * 512;
    EXPECT_TRUE(std::ranges::equal(std::string_view(volume.disk.bytes).substr(files),
                                   std::string_view(sound.disk.bytes).substr(files)));
  }
}

TEST_F(DamagedFatVolumes, NoDirectoryLeadsToTheRoot) {
  EXPECT_EQ(ListDirectory(u"empty"), "");
  // In a ".." entry, 0 stands for the root. In the entry of a directory it would make the tree
  // contain itself, and so would the root's real number, tried below.
  volume.Entry(kEmpty).cluster = 0;
  EXPECT_THAT(volume.Faults(), testing::HasSubstr("Start does point to root directory"));
  EXPECT_EQ(ListDirectory(u"empty"), kCorrupted);
  volume.Entry(kEmpty).cluster = uint16_t(volume.Layout().root_cluster);
  EXPECT_EQ(ListDirectory(u"empty"), kCorrupted);
}

TEST_F(DamagedFatVolumes, ADirectoryKnowsItself) {
  // EMPTY now leads to the cluster of DIR. That is accepted, since the "." entry found there names
  // the very cluster that it's in.
  volume.Entry(kEmpty).cluster = uint16_t(Cluster(kDir));
  EXPECT_EQ(ListDirectory(u"dir/1"), std::to_string(Common::kOpenFailed.code));
  EXPECT_EQ(ListDirectory(u"empty").substr(0, 4), "1 2 ") << "the entry is sound, if not the tree";
  // The text of FILE has no "." entry, so its first cluster is enough to refuse it, and must be
  // the last thing read.
  volume.Entry(kEmpty).cluster = uint16_t(Cluster(kFile));
  EXPECT_EQ(ListDirectory(u"empty"), kCorrupted);
  EXPECT_EQ(volume.disk.requests.back().first_block, volume.Layout().FirstSector(Cluster(kFile)))
      << "the rest of the file could fill the memory";
  // The reverse case: the directory is where its entry says, but its "." names another cluster.
  volume.Entry(".          ").cluster = 77;
  EXPECT_EQ(ListDirectory(u"dir"), kCorrupted);
}

// Nothing else leads to the second of two with one name.
TEST_F(DamagedFatVolumes, ACursorEntersItsOwnDirectory) {
  // Both directories are now called DIR, so a path would find the first one twice. The cursor
  // opens what its own entry leads to, first the 20 names, then nothing.
  volume.Entry(kEmpty).name = volume.Entry(kDir).name;
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator(u"dir"));
  for (const char* const first : {"1 2 ", ""}) {
    const std::unique_ptr<rio_dir> directory(root->OpenDir(entry.get()));
    ASSERT_TRUE(directory);
    EXPECT_EQ(List(*directory).substr(0, 4), first);
    entry->Next();
  }
  // The third entry of the root is FILE, copied after both directories were made.
  EXPECT_EQ(root->OpenDir(entry.get()), nullptr) << "a file";
  EXPECT_EQ(root->TakeError().Code(), Common::kOpenFailed.code);
}

TEST_F(DamagedFatVolumes, WhatAShortFileHasIsRead) {
  // The entry promises 10,000 bytes, but the chain has two clusters. Their 1024 bytes are
  // delivered along with the error: the 692 of the text and the rest of the second cluster.
  volume.Entry(kFile).size = 10'000;
  EXPECT_THAT(volume.Faults(), testing::HasSubstr("File size is 10000 bytes"));
  // The mounted root is a temporary that goes at the end of this statement. The file works on
  // without it.
  const std::unique_ptr<ri_file> file(volume.Mount()->Open(u"file", false));
  std::string data(10'000, 0);
  uint32_t got = 0;
  file->Read(data.data(), 10'000, &got);
  EXPECT_EQ(file->TakeError().Code(), Common::kFileCorrupted.code);
  EXPECT_EQ(got, 1024u);
  EXPECT_EQ(data.substr(0, 692), RunFatTools("seq 200"));
}

TEST_F(DamagedFatVolumes, WhatCameBeforeAFailureCounts) {
  const std::unique_ptr<ri_file> file(volume.Mount()->Open(u"file", false));
  // The second request from here fails. The first cluster has arrived by then, so 512 of the 692
  // bytes count.
  volume.disk.Fail(2);
  char data[692];
  uint32_t got = 0;
  file->Read(data, sizeof(data), &got);
  EXPECT_EQ(file->TakeError().Code(), Common::kReadFailed.code);
  EXPECT_EQ(got, 512u);
}

TEST_F(DamagedFatVolumes, TheTableInUseIsRead) {
  const uint32_t first = Cluster(kDir);
  // The high bit says that the tables aren't kept alike, and the low bits which one is in use:
  // 0x81 the second, 0x80 the first.
  volume.Boot().fat32.flags = 0x81;
  // Changes the first table alone, unlike SetNext. The listing is right while the second is in use
  // and meets the circle once the first is.
  volume.Next(first) = first;
  EXPECT_EQ(ListDirectory(u"dir").substr(0, 4), "1 2 ");
  volume.Boot().fat32.flags = 0x80;
  EXPECT_THAT(ListDirectory(u"dir"), testing::EndsWith(kCorrupted));
}

}  // namespace
