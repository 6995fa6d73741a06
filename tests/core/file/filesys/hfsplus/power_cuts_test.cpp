/*
 * Makes changes to small HFS+ volumes, stops the power somewhere among the writes, and looks at
 * what a new mount or the catalog itself then shows. Most tests hand CutPower a volume, a function
 * that makes the change on it and a function that judges a cut volume. The steps are texts that
 * KnownChanges both runs against a mounted root and holds against the tree that is found. The two
 * last tests but one build their volumes by hand, and the last one copies the disk while files are
 * still open.
 */
#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"
#include "tests/core/file/filesys/hfsplus/indexed_catalog.h"
#include "tests/simulated/known_changes.h"
#include "tests/simulated/power_cuts.h"

namespace {

using Simulated::CutPower;
using Simulated::FoundTree;
using Simulated::KnownChanges;

// The first steps build the volume and must succeed whole; the power is cut while the others run.
struct Case {
  const char* what;
  std::vector<std::string> first_steps;
  std::vector<std::string> steps;  // without a flush between them
};

// A node has room for few records with names of such a length.
std::vector<Case> MakeCases(size_t name_length) {
  // The letter comes first and decides the order, and what follows it decides between names of one
  // letter. With a length of 90, name_of('b', "1") is "b1" and 90 times x, which sorts after all
  // of "a" and right before the plain name of "b", as '1' is less than 'x'.
  const auto name_of = [&](char letter, const std::string& more = "") {
    return letter + more + std::string(name_length, 'x');
  };
  // Five files go in first. One leaves and three come between those that stay, so seven records
  // must fit where five were.
  Case new_root{"a removed file's leaf is split, and was the root",
                {},
                {"remove " + name_of('e'), "put " + name_of('b', "1") + " 100",
                 "put " + name_of('c', "1") + " 100", "put " + name_of('d', "1") + " 100"}};
  for (char letter = 'a'; letter <= 'e'; ++letter) {
    new_root.first_steps.push_back("put " + name_of(letter) + " 100");
  }

  std::vector<std::string> pieces{"put file 100", "put other 100"};
  // The two files grow in turn, so that neither finds the blocks after its end free for long.
  // Twenty rounds of 500 bytes on blocks of 512 give both many extents.
  for (int i = 0; i < 20; ++i) {
    pieces.insert(pieces.end(), {"append file 500", "append other 500"});
  }

  std::vector<std::string> folders;
  // Three folders with 26 files give 78 long names, enough for a catalog of many nodes. The number
  // of the folder is cut out of the prefix for the mkdir.
  for (const std::string folder : {"1/", "2/", "3/"}) {
    folders.push_back("mkdir " + folder.substr(0, 1));
    for (char letter = 'a'; letter <= 'z'; ++letter) {
      folders.push_back("put " + folder + name_of(letter) + " 100");
    }
  }
  // Folder 1 loses five neighbours, f to j, and gets f1 to j1, which sort right before the places
  // that became free, while folder 3 takes in the five that left.
  Case between{"files come between those that go", folders, {}};
  for (char letter = 'f'; letter <= 'j'; ++letter) {
    between.steps.push_back("rename 1/" + name_of(letter) + " 3/" + name_of(letter, "1"));
    between.steps.push_back("put 1/" + name_of(letter, "1") + " 100");
  }

  // The letters are b, e, h, k, n and q, so the changes are spread over the folder. The name with
  // ".old" sorts directly behind the old name, which a new file of 50 bytes then takes. In folder
  // 2 nothing but the case of the first letter changes.
  Case beside{"files get names beside their own", folders, {}};
  for (char letter = 'b'; letter <= 'q'; letter += 3) {
    const std::string name = "1/" + name_of(letter);
    beside.steps.push_back("rename " + name + " " + name + ".old");
    beside.steps.push_back("rename 2/" + name_of(letter) + " 2/" + name_of(char(toupper(letter))));
    beside.steps.push_back("put " + name + " 50");
  }

  // The files behind the links come to lie after some of the names and before others.
  std::vector<std::string> links = folders;
  for (const char letter : {'b', 'm'}) {
    links.push_back("link 1/" + name_of(letter) + " 1/" + name_of(letter, "1"));
  }
  // Nine more names, l1 to l9, that sort before both names of m.
  for (int i = 1; i < 10; ++i) {
    links.push_back("put 1/" + name_of('l', std::to_string(i).c_str()) + " 100");
  }
  // The three cases with links start alike, with two names each for b and m in folder 1. In the
  // first, b must live on by its third name. In the second, m loses both. In the third, m keeps m1
  // until the rename of y replaces it.
  return {new_root,
          between,
          beside,
          {"a file gets another name and loses the old ones",
           links,
           {"link 1/" + name_of('b') + " 3/" + name_of('b', "2"), "remove 1/" + name_of('b'),
            "remove 1/" + name_of('b', "1")}},
          {"a file goes with its last name",
           links,
           {"remove 1/" + name_of('m'), "remove 1/" + name_of('m', "1")}},
          {"a file takes the last name of another",
           links,
           {"remove 1/" + name_of('m'), "rename 2/" + name_of('y') + " 1/" + name_of('m', "1")}},
          {"a file in pieces is removed", pieces, {"remove file"}},
          {"a file in pieces gets others", pieces, pieces},
          {"a folder gets a file and loses one",
           folders,
           {"rename 1/" + name_of('m') + " 2/" + name_of('m', "1"),
            "rename 2/" + name_of('m') + " 3/" + name_of('m', "1")}},
          {"a file takes another's place",
           folders,
           {"rename 1/" + name_of('m') + " 2/" + name_of('m'),
            "rename 2/" + name_of('y') + " 2/" + name_of('b')}},
          {"a folder is new and one gets another name", folders, {"mkdir 4", "rename 3 5"}}};
}

// GoogleTest finds this by the namespace of Case, and would print the bytes of the object without
// it.
void PrintTo(const Case& test, std::ostream* out) {
  *out << test.what;
}

class CutHFSPlusVolumes : public testing::TestWithParam<Case> {};

TEST_P(CutHFSPlusVolumes, HaveAllFiles) {
  // The function that is returned refers to the changes it was made from, so these must outlive
  // it. It mounts the volume itself and lets go of the root at its end, so a run includes the
  // unmount.
  const auto run = [](const KnownChanges& all) {
    return [&](HFSPlusVolume& volume) {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      for (size_t i = 0; i < all.Steps().size(); ++i) ASSERT_EQ(all.Run(*root, i), 0u);
    };
  };
  HFSPlusVolume volume("2 block=512");
  const KnownChanges first({}, GetParam().first_steps);
  run(first)(volume);
  // The tree after the last of the first steps is where the others begin.
  const KnownChanges changes(first.Before(first.Steps().size()), GetParam().steps);
  // The change runs on a copy to its end, which tells the ids that outlast it. The volume itself
  // must stay as it was, since the cuts start from it.
  HFSPlusVolume changed = volume;
  run(changes)(changed);
  const std::set<uint32_t> before = IndexedCatalog(volume).Ids();
  const std::set<uint32_t> after = IndexedCatalog(changed).Ids();
  CutPower(volume, run(changes), [&](HFSPlusVolume& cut, const std::string& when) {
    // The index is searched before the mount, so it is seen as the cut left it.
    const std::set<uint32_t> found = IndexedCatalog(cut).Ids();
    // A file that exists before and after the change must be found through the index at any cut.
    // An id that the change removes may be missing, and one that it adds isn't asked for.
    for (const uint32_t id : before) {
      EXPECT_TRUE(found.contains(id) || !after.contains(id)) << id << " isn't found " << when;
    }
    const std::unique_ptr<rio_dir> root = cut.Mount();
    ASSERT_TRUE(root) << when;
    // The range goes from no step to all of them, since no flush makes an earlier step safe.
    const auto faults = changes.Faults(FoundTree(*root), 0, changes.Steps().size(), {});
    EXPECT_EQ(faults, std::vector<std::string>()) << when;
  });
}

INSTANTIATE_TEST_SUITE_P(, CutHFSPlusVolumes, testing::ValuesIn(MakeCases(90)));
// Longer names leave room for fewer records in a node, so the same files need a higher tree. The
// longest name here has 245 characters, within the 255 that the format allows.
INSTANTIATE_TEST_SUITE_P(WithThreeLevels, CutHFSPlusVolumes, testing::ValuesIn(MakeCases(240)));

// Its own system knows by the mark that a check is due, and so does this driver.
TEST(HFSPlusPowerCuts, LeaveAVolumeThatMountsAndAsksForACheck) {
  const HFSPlusVolume empty("2 nodes=4");
  const KnownChanges changes(
      {}, {"mkdir folder", "put folder/file 200", "link folder/file link", "flush", "remove link"});
  // Every round begins with the empty volume and refuses a later write. The loop ends when no step
  // reports an error, as the change then has fewer writes than that.
  for (size_t refused = 1;; ++refused) {
    HFSPlusVolume volume = empty;
    volume.disk.RefuseWrite(refused, true);
    uint32_t code = 0;
    {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      for (size_t i = 0; i < changes.Steps().size(); ++i) code |= changes.Run(*root, i);
    }
    if (!code) break;
    const std::unique_ptr<rio_dir> root = volume.Mount();
    ASSERT_TRUE(root) << refused;
    // Nothing has reached the disk, so there is no mark to expect.
    if (volume.disk.bytes == empty.disk.bytes) continue;
    EXPECT_TRUE(volume.Header().attributes & hfsplus::kInconsistent) << refused;
    root->CreateDir(u"another");
    EXPECT_EQ(root->TakeError().Code(), Common::kReadOnly.code) << refused;
  }
}

// Its record moves behind the links, to a folder that has none yet.
TEST(HFSPlusPowerCuts, KeepAFileThatGetsALink) {
  HFSPlusVolume volume("2");
  // The thirteenth of the 26 names made below, so its record has neighbours on both sides.
  const std::u16string name(90, u'm');
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (char16_t letter = u'a'; letter <= u'z'; ++letter) {
      const std::unique_ptr<rio_file> file(
          root->Create(std::u16string(name.size(), letter).c_str(), false));
      file->Write("contents", 8);
    }
  }
  // The link may be there or not after a cut, but the old name must open with its 8 bytes.
  CutPower(
      volume,
      [&](HFSPlusVolume& on) {
        const std::unique_ptr<rio_dir> root = on.Mount();
        root->CreateHardLink(u"link", name.c_str());
        EXPECT_FALSE(root->HasError());
      },
      [&](HFSPlusVolume& cut, const std::string& when) {
        const std::unique_ptr<rio_dir> root = cut.Mount();
        const std::unique_ptr<ri_file> file(root->Open(name.c_str(), true));
        ASSERT_TRUE(file) << when;
        EXPECT_EQ(file->GetSize(), 8u) << when;
      });
}

// The catalog gets more pieces than the volume header has room for, and the file that notes the
// others grows at the same time.
TEST(HFSPlusPowerCuts, LeaveACatalogInPiecesReadable) {
  CutPower(
      HFSPlusVolume("8 block=512 nodes=4"),
      [](HFSPlusVolume& volume) {
        const auto driver = volume.MountDriver();
        driver->BeginChange();
        hfsplus::CatalogFile& catalog = driver->Catalog();
        const hfsplus::ExtentsArray& extents = catalog.Extents();
        // The header holds the first record of extents, and the loop goes on until a second is
        // needed. The room asked for grows by one record of 500 bytes a round, so that the catalog
        // has to grow again and again.
        for (uint32_t records = 1; extents.RecordCount() == 1; ++records) {
          // Takes the block right behind the catalog's last extent, which therefore can't be made
          // longer and must be followed by another.
          driver->Allocation().Allocate(1, extents[extents.Count() - 1].End());
          const std::vector<uint8_t> key = hfsplus::MakeCatalogKey(hfsplus::kRootFolderId, u"a");
          catalog.Reserve(std::vector(records, hfsplus::CatalogFile::RecordChange{key, 500}));
        }
        driver->ExtentsOverflow().ReserveRecords(500);
      },
      [](HFSPlusVolume& cut, const std::string& when) { EXPECT_TRUE(cut.Mount()) << when; });
}

// Whoever has the file open may close it much later.
TEST(HFSPlusPowerCuts, ShowNoOtherFilesBytesInOneThatWasCut) {
  HFSPlusVolume volume("2");
  const std::string old_bytes(1'000'000, 'a');
  const std::string new_bytes(1'000'000, 'b');
  const std::unique_ptr<rio_dir> root = volume.Mount();
  std::unique_ptr<rio_file>(root->Create(u"old", false))->Write(old_bytes.data(), 1'000'000);
  const std::unique_ptr<rio_file> old_file(root->Open(updating{}, u"old", false));
  old_file->Truncate(0);
  const std::unique_ptr<rio_file> new_file(root->Create(u"new", false));
  new_file->Write(new_bytes.data(), 1'000'000);
  ASSERT_FALSE(old_file->HasError() || new_file->HasError());

  // Both files are still open, so the copy has what was written until now and nothing that closing
  // them would add.
  HFSPlusVolume cut = volume;
  const std::unique_ptr<rio_dir> found = cut.Mount();
  const std::unique_ptr<ri_file> file(found->Open(u"old", true));
  ASSERT_TRUE(file);
  // The old size and an empty file will both do, as long as no byte of the new file shows.
  std::string bytes(file->GetSize(), 0);
  file->i_file::Read(bytes.data(), uint32_t(bytes.size()));
  EXPECT_EQ(bytes.find('b'), bytes.npos);
}

}  // namespace
