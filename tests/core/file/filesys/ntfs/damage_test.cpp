/*
 * Damages volumes and checks that the driver neither crashes nor hangs, refuses what it can't use
 * and goes on with the rest. Each test builds one sound volume, copies it for every round or row,
 * and changes the copy's bytes before Mount(). Random damage is followed by UseAll(), whose
 * results don't count. Aimed damage finds its place with helpers such as FindRecord() and
 * FindAttribute(); then FindRefused() sums up in words what failed, or the test checks error codes
 * and asks the tools about the volume.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/index_format.h"
#include "core/file/filesys/ntfs/run_list.h"
#include "tests/core/file/filesys/ntfs/ntfs_records.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

namespace {

using namespace ntfs;

// Reads and changes what it can. Whether that succeeds isn't the question here.
void UseAll(rio_dir& directory, int depth) {
  std::vector<char> buffer(100'000);
  std::vector<std::u16string> names;
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  // At most 100 names, so that a damaged index which goes in circles comes to an end. They are
  // kept for the changes below, which begin after the walk.
  for (; entry && !entry->HasError() && names.size() < 100; entry->Next()) {
    names.push_back(entry->FileName());
    entry->ShortName();
    entry->HardLinkCount();
    entry->SymbolicLinkTarget();
    // Taken before Next(), so that an error from these questions doesn't end the walk, while one
    // from Next() does.
    entry->TakeError();
    if (const std::unique_ptr<rio_dir> below{directory.OpenDir(entry.get())}) {
      // Damage can put a folder inside itself, so the depth bounds the descent: from 3 it goes
      // four levels, the first one included.
      if (depth) UseAll(*below, depth - 1);
    } else if (const std::unique_ptr<ri_file> file{directory.Open(names.back().c_str(), true)}) {
      // At most 2,000,000 bytes, whatever size the file claims.
      for (int i = 0; i < 20 && !file->HasError(); ++i) file->Read(buffer.data(), 100'000);
    }
    directory.TakeError();
  }
  directory.TakeError();
  directory.CreateDir(u"a new directory with a name that takes some room");
  directory.TakeError();
  // Every third name is created anew. Of these, 0, 3, 6, 9 and so on, the odd ones are then
  // removed while the file is still open.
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
  // Steps of 1024 bytes, the size of a record. What begins there with one of the two magics is
  // taken as a place to damage.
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

// Gives the file other runs, up to this VCN.
void SetRuns(std::string& bytes, const std::string& pairs, uint64_t end) {
  const size_t record = FindRecord(bytes, u"file");
  const size_t data = FindAttribute(bytes, record, kData);
  auto& header = At<NonresidentHeader>(bytes, data);
  // Makes room for pairs longer than the old ones, and the attribute has to grow by the same 8
  // bytes.
  Insert(bytes, record, data + header.length, 8);
  header.length += 8;
  // The highest VCN is inclusive: an end of 2 means clusters 0 and 1.
  header.highest_vcn = end - 1;
  bytes.replace(data + header.pairs_offset, pairs.size(), pairs);
}

struct ListedAttribute {
  uint32_t type;
  std::u16string name;
  uint64_t record;
  uint16_t instance;
};

// Puts a list of attributes in the place of the name that the table of all records has.
void ListMftAttributes(std::string& bytes, const std::vector<ListedAttribute>& attributes) {
  const size_t place = FindAttribute(bytes, FindRecord(bytes, u"$MFT"), kFileName);
  auto& header = At<ResidentHeader>(bytes, place);
  header.type = kAttributeList;
  // Counts up from 0 as entries are written and so gives each its place. The attribute's own
  // length stays, so the list must fit where the name was.
  header.value_length = 0;
  for (const ListedAttribute& attribute : attributes) {
    const size_t name_size = 2 * attribute.name.size();
    AttributeListEntry entry{};
    entry.type = attribute.type;
    // Rounded up to a multiple of 8: 34 bytes become 40, while 32 stay 32.
    entry.length = uint16_t((sizeof(entry) + name_size + 7) / 8 * 8);
    entry.name_length = uint8_t(attribute.name.size());
    entry.name_offset = sizeof(entry);
    entry.record = attribute.record;
    entry.instance = attribute.instance;
    const size_t to = place + header.value_offset + header.value_length;
    memcpy(&bytes[to], &entry, sizeof(entry));
    memcpy(&bytes[to + sizeof(entry)], attribute.name.data(), name_size);
    header.value_length += entry.length;
  }
}

// What can't be used, each as often as it was tried.
std::string FindRefused(NtfsVolume& volume) {
  // Tries things in a fixed order and adds a word for what is refused, so the words in the rows
  // below must keep that order.
  const std::unique_ptr<rio_dir> root = volume.Mount();
  if (!root) return "volume";
  std::string refused;
  const std::unique_ptr<rio_dir> directory(root->OpenDir(u"many"));
  const std::unique_ptr<i_dir::iterator> entry(directory->GetIterator());
  while (entry && !entry->HasError()) entry->Next();
  // A walk that went well ends with kEndOfFile. Without an iterator it's the directory that has
  // the error.
  if ((entry ? entry->TakeError() : directory->TakeError()).Code() != Common::kEndOfFile.code) {
    refused += "directory ";
  }
  // Each twice, since a refusal must not count as an answer for good.
  for (const char16_t* name : {u"new", u"newer"}) {
    const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
    char byte;
    if (file) file->Read(&byte, 1);
    if (!file || file->TakeError().Code() == Common::kFileCorrupted.code) refused += "file ";
    // Takes what Open() may have left, so that it isn't counted against CreateDir().
    root->TakeError();
    root->CreateDir(name);
    if (root->TakeError().Code() == Common::kFileCorrupted.code) refused += "new ";
  }
  if (const std::unique_ptr<rio_file> file{root->Open(updating{}, u"file", false)}) {
    ioctl_request bring_streams{RequestCode("IBSI")};
    file->IOCTL(&bring_streams);
    if (file->TakeError().Code() == Common::kFileCorrupted.code) refused += "streams ";
    // Cuts 168,894 bytes to 5000, so clusters have to be freed, and for that the runs must be
    // right.
    file->Truncate(5000);
    if (file->TakeError().Code() == Common::kFileCorrupted.code) refused += "size ";
  }
  return refused;
}

TEST(DamagedNtfsVolumes, AreRefusedAsFarAsTheyAreDamaged) {
  struct Row {
    const char* what;
    std::function<void(std::string& bytes)> damage;
    const char* refused;
  };
  const Row kRows[] = {
      {"nothing", [](std::string&) {}, ""},
      {"the table of all records begins in another one than its first",
       [](std::string& bytes) {
         ListMftAttributes(bytes, {{kData, u"", kRootRecord, 0}});
       },
       "volume"},
      {"an index block leads to itself",
       [](std::string& bytes) {
         const size_t blocks = FindAttribute(bytes, FindRecord(bytes, u"many"), kIndexAllocation);
         auto& header = At<NonresidentHeader>(bytes, blocks);
         // So large that a limit taken from the size wouldn't end a walk in circles.
         header.size = header.initialized = uint64_t(1) << 60;
         RunList runs;
         runs.Decode(MappingPairsOf(header), header.highest_vcn + 1, bytes.size() / 4096);
         const size_t place = runs.Runs()[0].lcn * 4096;
         auto& block = At<IndexBlock>(bytes, place);
         block.node.flags = kInnerNode;
         const size_t first = place + offsetof(IndexBlock, node) + block.node.first_entry;
         // The block's first entry becomes its last, without a key and with its own block as the
         // node below. Whoever follows it comes back to the same block.
         auto& entry = At<IndexEntry>(bytes, first);
         entry.length = sizeof(entry) + sizeof(block.vcn);
         entry.flags = kHasSubnode | kLastEntry;
         At<little_uint64_t>(bytes, first + sizeof(entry)) = block.vcn;
       },
       "directory "},
      {"the runs of a file end too early",
       [](std::string& bytes) {
         const size_t data = FindAttribute(bytes, FindRecord(bytes, u"file"), kData);
         // The byte at pairs_offset tells how long the fields are, and the next one begins the
         // first run's length. With one less there, the runs end a cluster before highest_vcn.
         --bytes[data + At<NonresidentHeader>(bytes, data).pairs_offset + 1];
       },
       "file file size "},
      {"a hole of 2^64 bytes",
       [](std::string& bytes) {
         // Seven bytes of length and none of place, thus a hole. 0x10 in the seventh byte makes
         // 2^52 clusters, which times 4096 wraps to 0 in 64 bits.
         SetRuns(bytes, std::string("\7\0\0\0\0\0\0\x10\0", 9), uint64_t(1) << 52);
       },
       "file file size "},
      {"a file lies 2^64 bytes behind the start of the volume",
       [](std::string& bytes) {
         // One byte of length, 0x40, and seven of place: again 2^52 clusters, or 2^64 bytes.
         SetRuns(bytes, std::string("\x71\x40\0\0\0\0\0\0\x10\0", 10), 0x40);
       },
       "file file size "},
      {"a stream claims more than a disk can hold",
       [](std::string& bytes) {
         const size_t data = FindAttribute(bytes, FindRecord(bytes, u"file"), kData);
         auto& header = At<NonresidentHeader>(bytes, data);
         // With a name it's no longer the file's main data but a stream beside them, so both
         // reading the file and bringing its streams are refused.
         header.name_length = 1;
         header.size = header.allocated = uint64_t(1) << 62;
         header.initialized = 0;
       },
       "file file streams size "},
      {"the data of a file are told twice, the second time without the last cluster",
       [](std::string& bytes) {
         const size_t record = FindRecord(bytes, u"file");
         const size_t data = FindAttribute(bytes, record, kData);
         const uint32_t length = At<AttributeHeader>(bytes, data).length;
         Insert(bytes, record, data, length);
         // The attribute now lies behind the gap, at data + length. Its copy goes first, and the
         // original becomes the second one, a cluster shorter. Reading still works, but a change
         // of size is refused.
         memcpy(&bytes[data], &bytes[data + length], length);
         auto& second = At<NonresidentHeader>(bytes, data + length);
         --second.highest_vcn;
         --bytes[data + length + second.pairs_offset + 1];
         second.instance = 100;
       },
       "size "},
      {"the journal claims nearly 2^64 bytes",
       [](std::string& bytes) {
         const size_t data = FindAttribute(bytes, FindRecord(bytes, u"$LogFile"), kData);
         // Rounding this up to whole clusters would overflow. The file can still be read, but
         // changes are refused.
         At<NonresidentHeader>(bytes, data).size = ~uint64_t(0);
       },
       "new new size "},
      {"the volume wants more of each name than a record has room for",
       [](std::string& bytes) {
         constexpr char16_t kName[] = u"$FILE_NAME";
         const size_t place = bytes.find({reinterpret_cast<const char*>(kName), sizeof(kName)});
         At<AttributeDefinition>(bytes, place).least_size = 5000;
       },
       "new new "},
      {"the keys of an encrypted file are encrypted themselves",
       [](std::string& bytes) {
         const size_t record = FindRecord(bytes, u"file");
         const size_t data = FindAttribute(bytes, record, kData);
         auto& header = At<NonresidentHeader>(bytes, data);
         header.flags = kEncrypted;
         // The keys get the same runs as the data and are marked as encrypted, so reading them
         // would call for the keys again, without end. They go behind the data because a record
         // keeps its attributes in order of type.
         AttributeRecord keys = MakeNonresident(kLoggedUtilityStream, u"$EFS", kEncrypted, 0,
                                                header.highest_vcn + 1, MappingPairsOf(header));
         NonresidentOf(keys).size = NonresidentOf(keys).initialized = 100;
         NonresidentOf(keys).instance = 100;
         const size_t behind = data + header.length;
         Insert(bytes, record, behind, uint32_t(keys.size()));
         memcpy(&bytes[behind], keys.data(), keys.size());
       },
       "file file "},
      {"the table of all records is encrypted, and the keys lie in one of the others",
       [](std::string& bytes) {
         const size_t place = FindAttribute(bytes, FindRecord(bytes, u"$MFT"), kData);
         auto& data = At<AttributeHeader>(bytes, place);
         data.flags = kEncrypted;
         // The data are listed in the right record, but the keys in the root's, which can't be
         // found before the table itself is read.
         ListMftAttributes(bytes, {{kData, u"", kMftRecord, data.instance},
                                   {kLoggedUtilityStream, u"$EFS", kRootRecord, 0}});
       },
       "volume"},
      {"a file without links",
       [](std::string& bytes) { At<RecordHeader>(bytes, FindRecord(bytes, u"file")).links = 0; },
       "file file "},
  };
  const NtfsVolume sound(R"(make 4M -c 4096; mkdir -p tree/many
      touch $(seq -f tree/many/with-a-name-of-thirty-chars-%g 90); seq 30000 >tree/file; fill)");
  for (const Row& row : kRows) {
    NtfsVolume volume = sound;
    row.damage(volume.disk.bytes);
    EXPECT_EQ(FindRefused(volume), row.refused) << row.what;
  }
}

// Nobody knows what would be freed with such a file. All else goes on, and the volume is left as if
// nothing had been wrong.
TEST(DamagedNtfsVolumes, KeepTheDamagedFileAlone) {
  struct Row {
    const char* what;
    std::function<void(std::string& bytes)> damage;
  };
  // In the first row 0x21 announces one byte of length and two of place: 2 clusters from 0x7FFF
  // on, where the volume has 1024. In the second, one cluster at 0x100 is followed by one at a
  // distance of 0, which is the same again.
  const Row kRows[] = {
      {"a file lies behind the end of the volume",
       [](std::string& bytes) { SetRuns(bytes, std::string("\x21\2\xFF\x7F\0", 5), 2); }},
      {"a file has a cluster twice",
       [](std::string& bytes) { SetRuns(bytes, std::string("\x21\1\0\1\x11\1\0\0", 8), 2); }},
      {"a file has the clusters of another one, which is gone",
       [](std::string& bytes) {
         const size_t from = FindAttribute(bytes, FindRecord(bytes, u"gone"), kData);
         const size_t to = FindAttribute(bytes, FindRecord(bytes, u"file"), kData);
         // Both files now have the clusters of "gone". Removing that one frees them, so removing
         // "file" would free them a second time.
         memcpy(&bytes[to], &bytes[from], At<AttributeHeader>(bytes, from).length);
       }},
  };
  const NtfsVolume sound(R"(make 4M -c 4096; mkdir tree
      seq 9000 >tree/file; seq 9000 >tree/gone; seq 9000 >tree/other; fill)");
  for (const Row& row : kRows) {
    SCOPED_TRACE(row.what);
    NtfsVolume volume = sound;
    row.damage(volume.disk.bytes);
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const auto code = [&] { return root->TakeError().Code(); };
      root->Remove(u"gone");
      EXPECT_EQ(code(), 0u);
      root->Remove(u"file");
      EXPECT_EQ(code(), Common::kFileCorrupted.code);
      // Opening still works, but cutting the file to nothing would have to free its clusters and
      // is refused like the removal.
      const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
      ASSERT_TRUE(file);
      file->Truncate(0);
      EXPECT_EQ(file->TakeError().Code(), Common::kFileCorrupted.code);
      root->Rename(u"other", u"renamed");
      EXPECT_EQ(code(), 0u);
      ioctl_request flush{RequestCode("DMNT")};
      root->IOCTL(&flush);
      EXPECT_EQ(code(), 0u);
    }
    // The damaged file is still there, so the tools are asked just whether the volume is marked as
    // in use, and print nothing if it isn't.
    EXPECT_EQ(RunNtfsTools("cat >v.img; ! is_in_use || echo 'marked as in use'", volume.disk.bytes),
              "");
  }
}

}  // namespace
