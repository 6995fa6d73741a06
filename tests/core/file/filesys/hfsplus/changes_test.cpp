#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <span>

#include "core/common/file_errors.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/simulated/volume_access.h"

namespace {

using Simulated::Flush;

uint32_t Code(file_object& object) {
  return object.TakeError().Code();
}

TEST(HFSPlusChanges, RefuseWhatCantBe) {
  HFSPlusVolume volume("12 journal=8 compressed=1");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const char16_t* name : {u"full", u"full/below", u"empty"}) root->CreateDir(name);
    const std::unique_ptr<rio_file> open(root->Create(u"open", true));
    ASSERT_EQ(Code(*root), 0u);

    root->Remove(u"open");
    EXPECT_EQ(Code(*root), Common::kDeleteFailed.code);
    root->Rename(u"open", u"full/open");
    EXPECT_EQ(Code(*root), Common::kRenameFailed.code);
    root->Rename(u"full", u"empty/full");
    EXPECT_EQ(Code(*root), Common::kRenameFailed.code) << "only empty folders move";
    root->CreateHardLink(u"link", u"full");
    EXPECT_EQ(Code(*root), Common::kCreateFailed.code);
    root->CreateSymLink(u"OPEN", u"somewhere");
    EXPECT_EQ(Code(*root), Common::kAlreadyExists.code);
    EXPECT_EQ(root->Create(u"full", false), nullptr);
    EXPECT_EQ(Code(*root), Common::kOpenFailed.code);

    // Their blocks would go to other files.
    for (const char16_t* name : {u".Journal", u".journal_info_block"}) {
      root->Remove(name);
      EXPECT_EQ(Code(*root), Common::kDeleteFailed.code);
      root->Rename(name, u"other");
      EXPECT_EQ(Code(*root), Common::kRenameFailed.code);
      const std::unique_ptr<rio_file> journal(root->Open(updating{}, name, true));
      ASSERT_TRUE(journal);
      journal->Truncate(0);
      EXPECT_EQ(Code(*journal), Common::kReadOnly.code);
    }
    const std::unique_ptr<rio_file> compressed(root->Open(updating{}, u"inline", true));
    compressed->Write("x", 1);
    EXPECT_EQ(Code(*compressed), Common::kReadOnly.code);
  }
  EXPECT_NO_THROW(volume.Listing());
}

// Whoever reads the link needs its target, and nobody ever reads what a pipe has on the disk.
TEST(HFSPlusChanges, WriteToNoLinksOrPipes) {
  HFSPlusVolume volume("2");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  const auto root = driver->OpenDirById(0);
  root->CreateSymLink(u"link", u"target");
  root->Create(u"pipe");
  hfsplus::CatalogFileRecord pipe =
      driver->Catalog().FindByFileID(root->GetIterator(u"pipe")->InodeId());
  pipe.permissions.file_mode = 0x11A4;
  driver->Catalog().UpdateRecordFor(pipe);
  for (const char16_t* name : {u"link", u"pipe"}) {
    const auto file = root->Open(name);
    uint32_t done = 0;
    EXPECT_THROW(file->Write("x", 0, 1, &done), Common::Error);
    EXPECT_THROW(file->Truncate(3), Common::Error);
  }
  EXPECT_EQ(std::u16string(root->GetIterator(u"link")->SymbolicLinkTarget()), u"target");
}

// As a damaged volume has it. Found out too late, the file would stand under two names.
TEST(HFSPlusChanges, LeaveAFileWithoutAThreadRecord) {
  HFSPlusVolume volume("2");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  const auto root = driver->OpenDirById(0);
  for (const char16_t* name : {u"file", u"other"}) root->Create(name);
  const auto id = uint32_t(root->GetIterator(u"file")->InodeId());
  driver->Catalog().DeleteRecord(hfsplus::MakeCatalogKey(id, u""));
  EXPECT_THROW(root->Rename(u"file", root.get(), u"new"), Common::Error);
  EXPECT_THROW(root->CreateHardLink(u"new", root.get(), u"file"), Common::Error);
  EXPECT_THROW(root->Replace(u"file", root.get(), u"other"), Common::Error);
  EXPECT_THROW(root->Replace(u"other", root.get(), u"file"), Common::Error);
  EXPECT_THROW(root->Remove(u"file"), Common::Error);
  const auto entry = root->GetIterator();
  std::u16string names = entry->FileName();
  while (entry->Next()) names += entry->FileName();
  EXPECT_EQ(names, u"fileother");
  EXPECT_FALSE(driver->NeedsCheck()) << "other files can change";
}

// The file behind hard links has the permissions, and its count of links isn't one of them.
TEST(HFSPlusChanges, GiveAttributesToTheFileBehindAHardLink) {
  HFSPlusVolume volume("2");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    delete root->Create(u"file", false);
    root->CreateHardLink(u"link", u"file");
    root->SetUnixPermissions(u"link", 0600);
    root->SetUnixOwner(u"link", 5, 6);
    ASSERT_EQ(Code(*root), 0u);
    const std::unique_ptr<i_dir::iterator> entry(root->GetIterator(u"file"));
    EXPECT_EQ(entry->UnixPermissions(), 0100600u);
    EXPECT_EQ(entry->OwnerID(), 5u);
    EXPECT_EQ(entry->GroupID(), 6u);
    EXPECT_EQ(entry->HardLinkCount(), 2u);
  }
  EXPECT_NO_THROW(volume.Listing());
}

// The link, the file behind it and the count of links change together or not at all.
TEST(HFSPlusChanges, RemoveNoHardLinkInPart) {
  HFSPlusVolume volume("2");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    delete root->Create(u"a", false);
    for (char16_t letter = u'b'; letter <= u'y'; ++letter) {
      root->CreateDir(std::u16string(200, letter).c_str());
    }
    root->CreateHardLink(u"z", u"a");
    ASSERT_EQ(Code(*root), 0u);
  }
  std::string images;
  for (const char16_t* name : {u"z", u"a"}) {
    uint32_t code = 1;
    for (size_t request = 1; code; ++request) {
      HFSPlusVolume copy = volume;
      {
        const std::unique_ptr<rio_dir> root = copy.Mount();
        root->Remove(u"none");  // marks the volume as in use
        copy.disk.Fail(request);
        root->Remove(name);
        code = Code(*root);
      }
      images += copy.disk.bytes;
      if (code == 0) volume = copy;
    }
  }
  EXPECT_NO_THROW(RunHFSPlusTools("split -a3 -d -b 2M image; $scripts/check_volume.py x*", images));
}

// Any folder has an entry without a name of its own already.
TEST(HFSPlusChanges, GiveOnlyNamesThatCount) {
  for (const bool is_sensitive : {false, true}) {
    HFSPlusVolume volume(is_sensitive ? "2 sensitive=1" : "2");
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      delete root->Open(u"\u200D", true);
      EXPECT_EQ(Code(*root), Common::kFileNotFound.code);
      delete root->Create(u"\u200D", false);
      EXPECT_EQ(Code(*root), is_sensitive ? 0 : Common::kCreateFailed.code);
    }
    EXPECT_NO_THROW(volume.Listing());
  }
}

// Without a journal they're names like others.
TEST(HFSPlusChanges, GiveTheJournalsNames) {
  HFSPlusVolume volume("2");
  volume.Mount()->CreateDir(u".journal");
  EXPECT_EQ(volume.Listing(), "d .journal\n");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
  ASSERT_TRUE(entry);
  EXPECT_EQ(std::u16string(entry->FileName()), u".journal");
  root->RemoveDir(u".journal");
  EXPECT_EQ(Code(*root), 0u);
}

using Directory = FileSystemDriver::DirectoryObject;

struct FolderChange {
  const char* what;
  void (*run)(Directory&);
  bool is_access = true;
};

// None of them finds what it needs.
const FolderChange kFolderChanges[] = {
    {"Create", [](Directory& folder) { folder.Create(u"folder"); }},
    {"Remove", [](Directory& folder) { folder.Remove(u"none"); }},
    {"RemoveDir", [](Directory& folder) { folder.RemoveDir(u"none"); }},
    {"CreateDir", [](Directory& folder) { folder.CreateDir(u"folder"); }},
    {"Rename", [](Directory& folder) { folder.Rename(u"none", &folder, u"new"); }},
    {"CreateHardLink", [](Directory& folder) { folder.CreateHardLink(u"new", &folder, u"none"); }},
    {"CreateSymLink", [](Directory& folder) { folder.CreateSymLink(u"folder", u"target"); }},
    {"SetRawSecurity",
     [](Directory& folder) { folder.SetRawSecurity(u"none", "0123456789abcde", 16); }},
    {"SetUnixPermissions", [](Directory& folder) { folder.SetUnixPermissions(u"none", 0); }},
    {"SetUnixOwner", [](Directory& folder) { folder.SetUnixOwner(u"none", 0, 0); }},
    {"SetTime", [](Directory& folder) { folder.SetTime(u"none", 0, 0, 0); }},
    {"a wrong name", [](Directory& folder) { folder.Remove(u".."); }, false},
    {"a wrong size", [](Directory& folder) { folder.SetRawSecurity(u"none", "", 1); }, false},
};

TEST(HFSPlusChanges, CountAsAccessesOfTheFolder) {
  HFSPlusVolume volume("2");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  const auto root = driver->OpenDirById(0);
  root->CreateDir(u"folder");
  for (const FolderChange& change : kFolderChanges) {
    hfsplus::CatalogFileRecord record = driver->Catalog().FindByFileID(hfsplus::kRootFolderId);
    record.access_date = 5;
    driver->Catalog().UpdateRecordFor(record);
    EXPECT_THROW(change.run(*root), Common::Error) << change.what;
    record = driver->Catalog().FindByFileID(hfsplus::kRootFolderId);
    EXPECT_EQ(record.access_date != 5u, change.is_access) << change.what;
  }
}

TEST(HFSPlusChanges, RemoveFilesByTheirNumber) {
  HFSPlusVolume volume("2");
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    const auto root = driver->OpenDirById(0);
    for (const char16_t* name : {u"file", u"a:b", u"open"}) root->Create(name);
    root->CreateDir(u"folder");
    root->CreateHardLink(u"link", root.get(), u"file");
    const auto open = root->Open(u"open");
    const auto number = [&](const char16_t* name) {
      return uint32_t(root->GetIterator(name)->InodeId());
    };
    const uint32_t behind_links =
        driver->Catalog()
            .FindIndirectNodeFileFor(driver->Catalog().FindByFileID(number(u"link")))
            .id;
    for (const uint32_t id : {number(u"open"), number(u"folder"), behind_links, 1000u}) {
      EXPECT_THROW(driver->RemoveFile(id), Common::Error) << id;
    }
    driver->RemoveFile(number(u"a:b"));
    driver->RemoveFile(number(u"file"));
  }
  const std::string kEmpty = "d41d8cd98f00b204e9800998ecf8427e  ";
  EXPECT_EQ(volume.Listing(), "d folder\n" + kEmpty + "link\n" + kEmpty + "open\n");
}

// A damaged volume can give a block to two files. What one of them gives up may soon be a third
// one's.
TEST(HFSPlusChanges, FreeNoBlockTwice) {
  HFSPlusVolume volume("2");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  hfsplus::ExtentsArray first, second;
  first.Add(driver->Allocation().Allocate(2));
  second.Add(driver->Allocation().Allocate(1));
  second.Add({first[0].first, 1});
  driver->FreeBlocksLater(first);
  EXPECT_THROW(driver->FreeBlocksLater(second), Common::Error);
  driver->Flush();
  hfsplus::ExtentsArray kept;
  kept.Add(second[0]);
  EXPECT_NO_THROW(driver->Allocation().CheckInUse(kept));
}

// Each free block lies alone, so that the file is in as many pieces as it has blocks, and the tree
// that notes them can hardly grow.
TEST(HFSPlusChanges, FillVolumesThatAreInPieces) {
  HFSPlusVolume volume("64");
  const hfsplus::VolumeHeader& header = volume.Header();
  const auto bitmap = [&] {
    const size_t place = header.allocation_file.extents[0].start_block * header.block_size;
    return std::span(&volume.At<uint8_t>(place), header.total_blocks / 8);
  };
  constexpr uint8_t kTaken = 0x7F;
  std::vector<size_t> cut;
  for (size_t i = 0; i < bitmap().size(); ++i) {
    if (bitmap()[i] == 0) cut.push_back(i);
  }
  for (const size_t i : cut) bitmap()[i] = kTaken;

  std::string contents;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    delete root->Create(u"file", false);
    for (char letter = 'a'; contents.size() < cut.size() * 9 / 10 * header.block_size; ++letter) {
      const std::string piece(100'000, letter);
      const std::unique_ptr<rio_file> file(root->Open(updating{}, u"file", false));
      file->Seek(contents.size());
      file->Write(piece.data(), uint32_t(piece.size()));
      ASSERT_EQ(Code(*file), 0u) << contents.size();
      contents += piece;
    }
  }
  for (const size_t i : cut) bitmap()[i] &= uint8_t(~kTaken);
  volume.Header().free_blocks += uint32_t(cut.size() * 7);
  EXPECT_EQ(volume.Listing(), RunHFSPlusTools("md5sum image | sed 's/image/file/'", contents));
}

// All of them need room in the file that notes their pieces, which can hardly grow.
TEST(HFSPlusChanges, KeepFilesThatGrowSideBySide) {
  constexpr int kBlock = 512;
  HFSPlusVolume volume("8 block=512");
  std::map<std::string, std::string> contents;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const auto small = [](int i) { return WidenBytes("small" + std::to_string(i)); };
    int count = 0;
    for (bool has_room = true; has_room; ++count) {
      const std::unique_ptr<rio_file> file(root->Create(small(count).c_str(), false));
      uint32_t written = 0;
      if (file)
        static_cast<o_file&>(*file).Write(std::string(kBlock, 'x').data(), kBlock, &written);
      has_room = written == kBlock;
    }
    for (int i = 0; i < count; i += 2) root->Remove(small(i).c_str());
    std::vector<std::unique_ptr<rio_file>> files;
    for (char letter = 'a'; letter <= 't'; ++letter) {
      files.emplace_back(root->Create(std::u16string(1, letter).c_str(), false));
    }
    for (int i = 0; i < 150; ++i) {
      for (char letter = 'a'; letter <= 't'; ++letter) {
        uint32_t written = 0;
        const std::string bytes(kBlock, letter);
        static_cast<o_file&>(*files[letter - 'a']).Write(bytes.data(), kBlock, &written);
        contents[std::string(1, letter)] += bytes.substr(0, written);
      }
    }
    files.clear();
    for (int i = 1; i < count; i += 2) root->Remove(small(i).c_str());
    EXPECT_EQ(Flush(*root), 0u);
  }
  EXPECT_GT(contents["t"].size(), 10'000u);
  EXPECT_NO_THROW(volume.Listing());
  const std::unique_ptr<rio_dir> root = volume.Mount();
  for (const auto& [name, bytes] : contents) {
    const std::unique_ptr<ri_file> file(root->Open(WidenBytes(name).c_str(), false));
    std::string found(file->GetSize(), 0);
    file->i_file::Read(found.data(), uint32_t(found.size()));
    EXPECT_EQ(found, bytes);
  }
}

// Programs that make a volume smaller move its pieces one by one, until some touch.
TEST(HFSPlusChanges, KeepFilesWhosePiecesTouch) {
  HFSPlusVolume volume("2");
  const std::string block(4096, 'x');
  const auto append = [&](int times) {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> a(root->Open(updating{}, u"a", false));
    const std::unique_ptr<rio_file> b(root->Open(updating{}, u"b", false));
    for (rio_file* file : {a.get(), b.get()}) file->SeekEnd(0);
    for (int i = 0; i < times; ++i) {
      for (rio_file* file : {a.get(), b.get()}) file->Write(block.data(), uint32_t(block.size()));
    }
    EXPECT_EQ(Code(*a) | Code(*b), 0u);
  };
  for (const char16_t* name : {u"a", u"b"}) delete volume.Mount()->Create(name, false);
  append(30);
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    hfsplus::CatalogFile& catalog = driver->Catalog();
    const auto find = [&](const char16_t* name) {
      return CopyRecord(catalog.FindByName(hfsplus::kRootFolderId, name));
    };
    hfsplus::CatalogFileRecord a = find(u"a"), b = find(u"b");
    std::swap(a.data_fork.extents[1].start_block, b.data_fork.extents[0].start_block);
    for (const auto& record : {a, b}) catalog.UpdateRecordFor(record);
  }
  append(1);
  EXPECT_EQ(volume.Listing(),
            RunHFSPlusTools("cp image a; mv image b; md5sum a b", std::string(31 * 4096, 'x')));
}

// Its blocks are needed until the volume knows that it's empty.
TEST(HFSPlusChanges, KeepAFileThatCantBeEmptied) {
  HFSPlusVolume volume("2");
  std::string old_bytes;
  {
    // Two files in so many pieces that not all are noted in the catalog.
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> config(root->Create(u"config", false));
    const std::unique_ptr<rio_file> second(root->Create(u"second", false));
    for (char letter = 'a'; letter <= 'j'; ++letter) {
      const std::string piece(4096, letter);
      for (rio_file* file : {config.get(), second.get()}) file->Write(piece.data(), 4096);
      old_bytes += piece;
    }
  }
  bool has_failed = true;
  for (size_t request = 1; has_failed; ++request) {
    HFSPlusVolume copy = volume;
    {
      const std::unique_ptr<rio_dir> root = copy.Mount();
      delete root->Create(u"other", false);
      const std::unique_ptr<rio_file> config(root->Open(updating{}, u"config", false));
      copy.disk.Fail(request);
      config->Truncate(0);
      has_failed = Code(*config) != 0;
      config->SeekEnd(0);
      config->Write("end", 3);
      const std::unique_ptr<rio_file> other(root->Open(updating{}, u"other", false));
      other->Write(std::string(1'000'000, 'b').data(), 1'000'000);
      if (has_failed) {  // else the request that fails is still to come
        EXPECT_EQ(Code(*other), 0u);
      }
    }
    EXPECT_NO_THROW(copy.Listing());
    const std::unique_ptr<ri_file> config(copy.Mount()->Open(u"config", false));
    std::string found(config->GetSize(), 0);
    config->i_file::Read(found.data(), uint32_t(found.size()));
    EXPECT_EQ(found, (has_failed ? old_bytes : "") + "end") << request;
  }
}

// It counts no name, and each write of it makes the user wait for the disk.
TEST(HFSPlusChanges, GiveNamesWithoutTheVolumeHeader) {
  HFSPlusVolume volume("2");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  delete root->Create(u"old", false);
  ASSERT_EQ(Flush(*root), 0u);
  volume.disk.requests.clear();
  root->Rename(u"old", u"new");
  ASSERT_EQ(Flush(*root), 0u);
  EXPECT_LE(volume.disk.requests.size(), 11u);
  constexpr uint64_t kHeaderBlock = 2;
  EXPECT_FALSE(std::ranges::count(volume.disk.requests, kHeaderBlock,
                                  &Simulated::Disk::Request::first_block));
}

TEST(HFSPlusChanges, GiveTheNameAsItsSpelled) {
  HFSPlusVolume volume("2");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  for (const char16_t* name : {u"config", u"new"}) delete root->Create(name, false);
  root->Rename(u"new", u"CONFIG");
  ASSERT_EQ(Code(*root), 0u);
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
  EXPECT_EQ(std::u16string(entry->FileName()), u"CONFIG");
}

// The disk waits for each of them in turn, and a kept one costs time at each flush.
TEST(HFSPlusChanges, KeepFewNodesInMemory) {
  HFSPlusVolume volume("4");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  for (char16_t letter = u'a'; letter <= u'z'; ++letter) {
    for (char16_t more = u'a'; more <= u'm'; ++more) {
      delete root->Create((std::u16string(200, letter) + more).c_str(), false);
    }
  }
  ASSERT_EQ(Flush(*root), 0u);
  volume.disk.requests.clear();
  const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
  while (!entry->HasError()) entry->Next();
  EXPECT_GT(volume.disk.requests.size(), 20u);
}

// As a damaged volume has it.
TEST(HFSPlusChanges, RemoveALinkToNothing) {
  HFSPlusVolume volume("2");
  const auto driver = volume.MountDriver();
  driver->BeginChange();
  const auto root = driver->OpenDirById(0);
  for (const char16_t* name : {u"file", u"last"}) root->Create(name);
  root->CreateHardLink(u"link", root.get(), u"file");
  hfsplus::CatalogFile& catalog = driver->Catalog();
  const hfsplus::CatalogFileRecord link =
      catalog.FindByFileID(root->GetIterator(u"link")->InodeId());
  const hfsplus::CatalogFileRecord file = catalog.FindIndirectNodeFileFor(link);
  catalog.Remove(catalog.FindPlace(file.id), file);

  const auto entry = root->GetIterator();
  std::u16string names = entry->FileName();
  do {
    EXPECT_EQ(entry->Size(), 0u);
    EXPECT_NE(entry->ModificationTime(), 0);
  } while (entry->Next() && !(names += entry->FileName()).empty());
  EXPECT_EQ(names, u"filelastlink");
  for (const char16_t* name : {u"file", u"link"}) EXPECT_NO_THROW(root->Remove(name));
}

std::vector<hfsplus::BlockArea> AreasOf(const hfsplus::ExtentsArray& extents) {
  std::vector<hfsplus::BlockArea> areas;
  for (uint32_t i = 0; i < extents.Count(); ++i) areas.push_back(extents[i]);
  return areas;
}

// Its records fill several nodes and share the outer ones with other files, whose nodes beside them
// change too.
TEST(HFSPlusChanges, KeepAFilesExtentsWhenANodeCantBeRead) {
  constexpr uint32_t kId = 1000;
  HFSPlusVolume volume("4 block=1024");
  hfsplus::ExtentsArray old_extents, new_extents;
  new_extents.Add({1, 2});
  for (uint32_t i = 2; i < 1900; ++i) {
    old_extents.Add({2 * i, 1});
    new_extents.Add({2 * i, 1});
  }
  hfsplus::HFSPlusForkData old_fork{};
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    for (const uint32_t id : {kId - 1, kId, kId + 1}) {
      driver->ExtentsOverflow().SaveExtents(id, hfsplus::kDataFork, old_extents, old_fork);
    }
  }
  for (const hfsplus::ExtentsArray& extents : {new_extents, hfsplus::ExtentsArray()}) {
    bool has_failed = true;
    size_t request = 0;
    while (has_failed) {
      HFSPlusVolume copy = volume;
      const auto driver = copy.MountDriver();
      driver->BeginChange();
      hfsplus::ExtentsOverflowFile& overflow = driver->ExtentsOverflow();
      hfsplus::HFSPlusForkData fork = old_fork;
      copy.disk.Fail(++request);
      try {
        overflow.SaveExtents(kId, hfsplus::kDataFork, extents, fork);
        has_failed = false;
      } catch (const Common::Error&) {
      }
      ASSERT_EQ(AreasOf(overflow.ExtentsForFile(kId, hfsplus::kDataFork, fork)),
                AreasOf(has_failed ? old_extents : extents))
          << request;
    }
    EXPECT_GT(request, 5u);
  }
}

// The nodes that note their pieces are read before a file goes, and not while it does.
TEST(HFSPlusChanges, RemoveFilesInManyPieces) {
  constexpr int kBlock = 512, kFiles = 150;
  HFSPlusVolume volume("8 block=512");
  const auto name = [](int i) { return WidenBytes("file" + std::to_string(i)); };
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    std::vector<std::unique_ptr<rio_file>> files;
    for (int i = 0; i < kFiles; ++i) files.emplace_back(root->Create(name(i).c_str(), false));
    const std::string block(kBlock, 'x');
    for (int piece = 0; piece < 12; ++piece) {
      for (const auto& file : files) file->Write(block.data(), kBlock);
    }
  }
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (int i = kFiles; i-- > 0;) root->Remove(name(i).c_str());
    EXPECT_EQ(Code(*root), 0u);
  }
  EXPECT_EQ(volume.Listing(), "\n");
}

// Without the short names the index holds long ones, and the full disk has no node for them.
TEST(HFSPlusChanges, EmptyAFullVolume) {
  constexpr uint32_t kFiles = 1000;
  HFSPlusVolume volume("8 nodes=4");
  std::vector<std::u16string> short_names, long_names;
  for (uint32_t i = 0; i < kFiles; ++i) {
    short_names.push_back(WidenBytes(std::to_string(kFiles + i)));
    long_names.push_back(short_names.back() + std::u16string(240, u'x'));
  }
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const auto* names : {&short_names, &long_names}) {
      for (const std::u16string& name : *names) delete root->Create(name.c_str(), false);
    }
    ASSERT_EQ(Code(*root), 0u);
    const std::unique_ptr<rio_file> filler(root->Create(u"filler", false));
    const std::string bytes(8 << 20, 'x');
    filler->Write(bytes.data(), uint32_t(bytes.size()));
    EXPECT_EQ(Code(*filler), Common::kDiskFull.code);
  }
  std::vector<std::u16string> left;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const std::u16string& name : short_names) {
      root->Remove(name.c_str());
      const uint32_t code = Code(*root);
      if (code != 0) left.push_back(name);
      ASSERT_TRUE(code == 0 || code == Common::kDiskFull.code) << code;
    }
  }
  EXPECT_FALSE(left.empty()) << "there was room";
  const std::string listing = volume.Listing();
  EXPECT_EQ(size_t(std::ranges::count(listing, '\n')), left.size() + kFiles + 1);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const auto* names : {&long_names, &left}) {
      for (const std::u16string& name : *names) root->Remove(name.c_str());
    }
    root->Remove(u"filler");
    EXPECT_EQ(Code(*root), 0u);
  }
  EXPECT_EQ(volume.Listing(), "\n");
}

// A few free nodes are enough for most names, and without one the volume stays as it is. New files
// leave those that other systems want before they remove one.
TEST(HFSPlusChanges, GiveNamesUpToTheLastFreeNode) {
  constexpr int kFiles = 200;
  HFSPlusVolume volume("4 nodes=24");
  const hfsplus::HeaderRecord& tree = volume.CatalogHeader();
  const auto name = [](int i) { return WidenBytes(std::to_string(kFiles + i)); };
  int files = kFiles;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (int i = 0; i < kFiles; ++i) delete root->Create(name(i).c_str(), false);
    const std::unique_ptr<rio_file> filler(root->Create(u"filler", false));
    const std::string bytes(4 << 20, 'x');
    filler->Write(bytes.data(), uint32_t(bytes.size()));
    EXPECT_EQ(Code(*filler), Common::kDiskFull.code);
    while (const auto file = std::unique_ptr<rio_file>(root->Create(name(files).c_str(), false))) {
      ++files;
    }
    EXPECT_EQ(Code(*root), Common::kDiskFull.code);
  }
  EXPECT_GE(tree.free_nodes, 2u * tree.tree_depth);
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    uint32_t code = 0;
    for (int i = 0; i < files && code == 0; ++i) {
      root->Rename(name(i).c_str(), (name(i) + std::u16string(200, u'x')).c_str());
      code = Code(*root);
    }
    EXPECT_EQ(code, Common::kDiskFull.code);
  }
  EXPECT_LE(tree.free_nodes, 3u);
  const std::string listing = volume.Listing();
  EXPECT_EQ(std::ranges::count(listing, '\n'), files + 1);
}

// The last name that has room needs a second level, which also wants free nodes.
TEST(HFSPlusChanges, LeaveFreeNodesForANewLevel) {
  HFSPlusVolume volume("2 nodes=7");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const std::unique_ptr<rio_file> filler(root->Create(u"0", false));
    filler->Write(std::string(2 << 20, 'x').data(), 2 << 20);
    for (std::u16string name = u"1"; !root->HasError(); name += u'1') {
      delete root->Create(name.c_str(), false);
    }
    EXPECT_EQ(Code(*root), Common::kDiskFull.code);
  }
  EXPECT_GE(volume.CatalogHeader().free_nodes, 2u * volume.CatalogHeader().tree_depth);
}

// The file that gets a link needs new ones for both names, and must keep its own until they're
// there.
TEST(HFSPlusChanges, LoseNoFileWhenTheNumbersEnd) {
  HFSPlusVolume volume("2");
  delete volume.Mount()->Create(u"file", false);
  const std::string listing = volume.Listing();
  for (const uint32_t next : {0xFFFFFFFDu, 0xFFFFFFFEu, 0xFFFFFFFFu}) {
    volume.Header().next_catalog_id = next;
    const std::unique_ptr<rio_dir> root = volume.Mount();
    root->CreateHardLink(u"link", u"file");
    EXPECT_EQ(Code(*root), Common::kDiskFull.code);
  }
  EXPECT_EQ(volume.Listing(), listing);
}

// It stays one under both names.
TEST(HFSPlusChanges, LinkSymbolicLinks) {
  HFSPlusVolume volume("2");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->CreateSymLink(u"old", u"some/where");
  root->CreateHardLink(u"new", u"old");
  ASSERT_EQ(Code(*root), 0u);
  for (const char16_t* name : {u"old", u"new"}) {
    const std::unique_ptr<i_dir::iterator> entry(root->GetIterator(name));
    EXPECT_EQ(entry->FileType(), uint32_t(kSymbolicLink));
    EXPECT_EQ(std::u16string(entry->SymbolicLinkTarget()), u"some/where");
    EXPECT_EQ(root->Create(name, false), nullptr) << "its target's text would be lost";
    EXPECT_EQ(Code(*root), Common::kOpenFailed.code);
  }
}

}  // namespace
