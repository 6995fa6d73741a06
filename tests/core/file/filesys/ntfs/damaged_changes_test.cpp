/*
 * Damages copies of an NTFS volume and tells by the error code whether a later change notices. A
 * table row joins a damage, a change and the expected answer. The test runs the change on a sound
 * copy first, then damages a fresh copy and runs it again. Damages go straight into the disk's
 * bytes or through a driver that RunInside makes for one step. They rely on the names, clusters
 * and layout that the test's script gives the volume.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "core/file/filesys/ntfs/attribute_record.h"
#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/index_format.h"
#include "core/file/filesys/ntfs/secure_storage.h"
#include "core/file/filesys/ntfs/update_sequence.h"
#include "tests/core/file/filesys/ntfs/ntfs_records.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"

// A change relies on more than a reader does, and on a damaged volume that may be wrong, too.

namespace {

using namespace ntfs;

// The result points into the object itself, which must live as long as the result is used.
template <class T>
Bytes BytesOf(const T& object) {
  return {reinterpret_cast<const uint8_t*>(&object), sizeof(object)};
}

// Runs a step with the driver's own means, and returns the error's code.
template <class Step>
uint32_t RunInside(NtfsVolume& volume, const Step& step) {
  const boost::intrusive_ptr driver(
      new NTFSDriver(&volume.disk, 0, volume.disk.GetLastBlock() + 1, 0, nullptr, nullptr, 0));
  const Common::Error error = driver->Run([&] {
    driver->BeginChange();
    step(*driver);
  });
  return error.Code();
}

// ---- Changes. Each tells whether something was refused because the volume is damaged.

bool IsRefused(uint32_t code) {
  // Other errors, such as a full disk, don't count as a refusal.
  return code == Common::kFileCorrupted.code;
}

bool AddDescriptor(NtfsVolume& volume) {
  return IsRefused(RunInside(volume, [](NTFSDriver& driver) {
    driver.GetSecureStorage().WriteSecurityDescriptor(BytesOf(little_uint32_t(1000)));
  }));
}

bool AddLink(NtfsVolume& volume) {
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->CreateHardLink(u"link", u"file");
  return IsRefused(root->TakeError().Code());
}

// Gives the folder 26 names of 150 letters. One takes 300 bytes in UTF-16, so a block of 4096
// holds 13 at most, and the folder soon needs further blocks.
bool AddFolders(NtfsVolume& volume) {
  const std::unique_ptr<rio_dir> root = volume.Mount();
  bool refused = false;
  for (char16_t letter = u'a'; letter <= u'z'; ++letter) {
    root->CreateDir((u"many/" + std::u16string(150, letter)).c_str());
    refused |= IsRefused(root->TakeError().Code());
  }
  return refused;
}

bool AddFiles(NtfsVolume& volume) {
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::string data(5000, 'x');
  bool refused = false;
  for (char16_t letter = u'一'; letter < u'一' + 200; ++letter) {
    const std::unique_ptr<rio_file> file(root->Create(std::u16string(1, letter).c_str(), false));
    refused |= IsRefused(root->TakeError().Code());
    if (file) file->Write(data.data(), uint32_t(data.size()));
  }
  return refused;
}

bool RemoveFiles(NtfsVolume& volume) {
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<rio_dir> many(root->OpenDir(u"many"));
  std::vector<std::u16string> names;
  for (int number = 10; number < 100; ++number) {
    names.push_back({char16_t(u'0' + number / 10), char16_t(u'0' + number % 10)});
    if (number >= 60) names.back().append(80, u'一');
    delete many->GetIterator(names.back().c_str());  // all are known before the first one goes
    // An error of the lookup is dropped, so that those counted below come from Remove.
    many->TakeError();
  }
  bool refused = false;
  for (const std::u16string& name : names) {
    many->Remove(name.c_str());
    refused |= IsRefused(many->TakeError().Code());
  }
  return refused;
}

// ---- Damages

// Finds the only index block that leads to others.
size_t FindInnerBlock(std::string& bytes) {
  for (size_t place = 0; place < bytes.size(); place += 4096) {
    if (bytes.compare(place, 4, "INDX") == 0 && At<IndexBlock>(bytes, place).node.flags) {
      return place;
    }
  }
  throw std::runtime_error("no such block");
}

// Blocks are as large as clusters here, so the VCN is also the number of the block's bit, and must
// be below 64. With VCN 3 the mask is 0xFFFFFFFFFFFFFFF7: of the blocks 0 to 63, block 3 alone
// counts as free, and a folder that needs a new block is led to it.
void CallInnerBlockFree(NtfsVolume& volume) {
  const uint64_t vcn = At<IndexBlock>(volume.disk.bytes, FindInnerBlock(volume.disk.bytes)).vcn;
  RunInside(volume, [&](NTFSDriver& driver) {
    const auto many = driver.OpenFileRecord(driver.OpenCachedDirectory(0)->FindSubdir(u"many"));
    const little_uint64_t bits(~(uint64_t(1) << vcn));
    many->NeedAttribute(kBitmap, u"$I30")->Write(0, BytesOf(bits));
  });
}

// The last node below the block keeps a single name, so that it goes when this one is needed.
void LeadBackUp(NtfsVolume& volume) {
  std::string& bytes = volume.disk.bytes;
  const size_t inner = FindInnerBlock(bytes);
  const auto first_entry = [&](size_t block) {
    return block + offsetof(IndexBlock, node) + At<IndexBlock>(bytes, block).node.first_entry;
  };
  const auto behind = [&](size_t entry) { return entry + At<IndexEntry>(bytes, entry).length; };
  size_t entry = first_entry(inner);
  const uint64_t vcn = At<IndexBlock>(bytes, inner).vcn;
  // An entry with a block below it keeps that block's VCN in its last 8 bytes. With the block's
  // own VCN there, the way down from the first name comes back to where it began.
  At<little_uint64_t>(bytes, behind(entry) - sizeof(vcn)) = vcn;
  while (!At<IndexEntry>(bytes, entry).IsLast()) entry = behind(entry);
  // The last entry leads to a block, too. Its place follows from the distance in VCNs, as the
  // folder's blocks must lie in one piece: from VCN 3 to VCN 1 it is 8192 bytes back, which the
  // unsigned difference gives by wrapping around.
  const uint64_t last = At<little_uint64_t>(bytes, behind(entry) - sizeof(vcn));
  At<IndexEntry>(bytes, behind(first_entry(inner + (last - vcn) * 4096))).flags = kLastEntry;
}

void AddSecondList(NtfsVolume& volume) {
  std::string& bytes = volume.disk.bytes;
  const size_t record = FindRecord(bytes, u"file");
  std::vector<uint8_t> list;
  for (const uint32_t type : {kStandardInformation, kFileName, kData}) {
    AttributeListEntry entry{};
    entry.type = type;
    entry.length = 32;
    entry.name_offset = sizeof(entry);
    entry.record = (record - FindRecord(bytes, u"$MFT")) / 1024;
    entry.instance = At<AttributeHeader>(bytes, FindAttribute(bytes, record, type)).instance;
    list.insert(list.end(), BytesOf(entry).begin(), BytesOf(entry).end());
    list.resize(list.size() + entry.length - sizeof(entry));
  }
  const std::span whole(&At<uint8_t>(bytes, record), 1024);
  // The update sequence stands in for the last two bytes of each sector. The real ones must be
  // back before Insert moves anything, and PatchRecord replaces them again at the end.
  UnpatchRecord(whole, sizeof(RecordHeader));
  // Both go in at the place of the file name, so the second one ends up before the first. This
  // keeps the record's order, in which the attribute without a name precedes the named one.
  for (AttributeRecord added : {MakeResident(kAttributeList, u"second", 0, {}),
                                MakeResident(kAttributeList, u"", 0, list)}) {
    reinterpret_cast<AttributeHeader&>(added[0]).instance = uint16_t(added.size());
    const size_t place = FindAttribute(bytes, record, kFileName);
    Insert(bytes, record, place, uint32_t(added.size()));
    std::ranges::copy(added, &bytes[place]);
  }
  PatchRecord(whole);
}

// They leave no room in the record, and each is small enough to stay there.
void AddStreamsToTable(NtfsVolume& volume) {
  RunInside(volume, [](NTFSDriver& driver) {
    constexpr uint32_t kHeader = 32;
    const auto table = driver.OpenSystemRecord(kMftRecord);
    // A stream costs its value and 32 bytes more. From a room of 400 the first takes 312 and the
    // second the other 88, with a value of 56. Less than 32 ends the loop, so the subtraction
    // can't wrap around.
    for (char16_t name = u'a'; table->GetRoom(kData, {}) >= kHeader; ++name) {
      const std::vector<uint8_t> value(std::min(table->GetRoom(kData, {}), 312u) - kHeader);
      table->CreateAttribute(kData, {name}, value);
    }
  });
}

// The next descriptor parts the block of their numbers at a place where it isn't found again, and
// doesn't get into the other index.
void DamageSecurityIndexes(NtfsVolume& volume) {
  RunInside(volume, [](NTFSDriver& driver) {
    for (uint32_t i = 0; i < 98; ++i) {
      driver.GetSecureStorage().WriteSecurityDescriptor(BytesOf(little_uint32_t(i)));
    }
  });
  std::string& bytes = volume.disk.bytes;
  const std::string third("\x14\0\x14\0\0\0\0\0\x28\0\4\0\0\0\0\0\2\1\0\0", 20);
  At<little_uint32_t>(bytes, bytes.find(third) + sizeof(IndexEntry)) = 0x1000;
  const size_t bitmap = FindAttribute(bytes, FindRecord(bytes, u"$Secure"), kBitmap);
  // With the first character of its name raised by one, as from '$' to '%', the bitmap no longer
  // goes with its index.
  ++bytes[bitmap + At<AttributeHeader>(bytes, bitmap).name_offset];
}

NonresidentHeader& DataOf(NtfsVolume& volume, const char16_t* name) {
  std::string& bytes = volume.disk.bytes;
  return At<NonresidentHeader>(bytes, FindAttribute(bytes, FindRecord(bytes, name), kData));
}

void TakeClustersFromBitmap(NtfsVolume& volume) {
  NonresidentHeader& data = DataOf(volume, u"$Bitmap");
  // A highest VCN of -1 means that there are no clusters. The size stays, and so claims data that
  // lie nowhere.
  data.highest_vcn = ~uint64_t(0);
  data.allocated = data.initialized = 0;
}

void ClaimMoreRecords(NtfsVolume& volume) {
  for (const char16_t* name : {u"$MFT", u"$MFTMirr"}) DataOf(volume, name).size *= 2;
}

struct Row {
  const char* what;
  void (*damage)(NtfsVolume& volume);
  bool (*change)(NtfsVolume& volume);
  bool refused = true;
};

void PrintTo(const Row& row, std::ostream* out) {
  *out << row.what;
}

class ChangingDamagedNtfsVolumes : public testing::TestWithParam<Row> {};

TEST_P(ChangingDamagedNtfsVolumes, GoesAstrayNowhere) {
  // Static, so that the script runs once and the rows work on copies. The 80 characters that sed
  // makes must match those that RemoveFiles appends.
  static const NtfsVolume sound(R"(make 4M -c 4096; mkdir -p tree/many; touch tree/file
      long=$(printf %080d | sed s/0/一/g)
      touch $(seq -f tree/many/%g 10 59) $(seq -f tree/many/%g$long 60 99); fill)");
  NtfsVolume volume = sound;
  // Were the change refused here, a refusal below wouldn't show that the damage was noticed.
  EXPECT_FALSE(GetParam().change(volume)) << "not damaged yet";
  volume = sound;
  GetParam().damage(volume);
  EXPECT_EQ(GetParam().change(volume), GetParam().refused);
}

// A change must need what its damage spoils. The row with false expects new files to be made
// without such an error, although the table's own record is full.
const Row kRows[] = {
    {"a folder's bitmap calls a block free that leads to others", CallInnerBlockFree, AddFolders},
    {"a name in a folder leads back up", LeadBackUp, RemoveFiles},
    {"a file has two lists of its attributes", AddSecondList, AddLink},
    {"the table of all files has streams of its own", AddStreamsToTable, AddFiles, false},
    {"security descriptors are out of order", DamageSecurityIndexes, AddDescriptor},
    {"the bitmap of all clusters has none itself", TakeClustersFromBitmap, AddFiles},
    {"the table of all files claims more than its clusters", ClaimMoreRecords, AddFolders},
};

INSTANTIATE_TEST_SUITE_P(, ChangingDamagedNtfsVolumes, testing::ValuesIn(kRows));

}  // namespace
