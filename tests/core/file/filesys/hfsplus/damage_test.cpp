#include <gtest/gtest.h>

#include <random>
#include <set>

#include "core/common/file_errors.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"

namespace {

// Reads all that can be read. A damaged folder can lead back to one above it.
void ReadAll(i_dir& directory, int levels = 4) {
  const std::unique_ptr<i_dir::iterator> entry(directory.GetIterator());
  for (; entry && !entry->HasError(); entry->Next()) {
    entry->Size();
    if (entry->FileType() == kDirectory && levels) {
      const std::unique_ptr<i_dir> below(directory.OpenDir(entry.get()));
      if (below) ReadAll(*below, levels - 1);
    } else if (const std::unique_ptr<ri_file> file(directory.Open(entry.get(), true)); file) {
      char bytes[5000];
      uint32_t got;
      file->Read(bytes, sizeof(bytes), &got);
    }
  }
}

void ChangeAll(rio_dir& root) {
  const std::unique_ptr<rio_file> file(root.Create(u"folder/new", false));
  if (file) file->Write(std::string(9000, 'x').data(), 9000);
  root.CreateHardLink(u"link", u"folder/file7");
  root.Rename(u"folder/file8", u"file8");
  for (char16_t digit = u'0'; digit <= u'9'; ++digit) {
    root.Remove((std::u16string(u"folder/file") + digit).c_str());
  }
}

// Whatever the metadata say, reading and changing come to an end, and the sanitizers find nothing.
TEST(HFSPlusDamage, EndsInErrorsAtWorst) {
  HFSPlusVolume sound("2 compressed=1");
  {
    const std::unique_ptr<rio_dir> root = sound.Mount();
    root->CreateDir(u"folder");
    for (int i = 0; i < 40; ++i) {
      const std::u16string name = u"folder/file" + WidenBytes(std::to_string(i));
      const std::unique_ptr<rio_file> file(root->Create(name.c_str(), false));
      file->Write(name.data(), 20);
    }
    root->CreateHardLink(u"another", u"folder/file9");
    ASSERT_FALSE(root->HasError());
  }
  const hfsplus::VolumeHeader header = sound.Header();
  std::mt19937 random(5);
  for (int damage = 0; damage < 100; ++damage) {
    HFSPlusVolume volume = sound;
    for (int bytes = 1 + int(random() % 3); bytes; --bytes) {
      const auto& fork = random() % 4 ? header.catalog_file : header.attributes_file;
      const size_t node = fork.extents[0].start_block * header.block_size + random() % 12 * 4096;
      // Mostly where a node's own structure and its first keys are, or its offsets.
      const size_t place = random() % 3 ? node + random() % 200 : node + 4095 - random() % 60;
      volume.disk.bytes[place] = char(random());
    }
    if (const std::unique_ptr<rio_dir> root = volume.Mount()) {
      ReadAll(*root);
      ChangeAll(*root);
    }
    EXPECT_LT(volume.disk.requests.size(), 20'000u) << damage;
  }
}

// The last leaf leads back to the first, where a record of the last folder lies among others.
TEST(HFSPlusDamage, LeadsNoSearchInACircle) {
  HFSPlusVolume volume("2");
  uint64_t folder = 0;
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (char16_t letter = u'a'; letter < u'z'; ++letter) {
      delete root->Create(std::u16string(100, letter).c_str(), false);
    }
    root->CreateDir(u"z");
    folder = std::unique_ptr<i_dir::iterator>(root->GetIterator(u"z"))->InodeId();
  }
  const hfsplus::VolumeHeader& header = volume.Header();
  const size_t catalog = header.catalog_file.extents[0].start_block * header.block_size;
  const auto tree = volume.At<hfsplus::HeaderRecord>(catalog + sizeof(hfsplus::NodeDescriptor));
  const auto node = [&](uint32_t index) { return catalog + size_t(index) * tree.node_size; };
  volume.At<hfsplus::NodeDescriptor>(node(tree.last_leaf_node)).next = tree.first_leaf_node;
  const size_t first = node(tree.first_leaf_node);
  const uint32_t count = volume.At<hfsplus::NodeDescriptor>(first).record_count;
  const uint32_t record =
      volume.At<hfsplus::big_uint16_t>(first + tree.node_size - 2 * (count / 2 + 1));
  volume.At<hfsplus::CatalogKey>(first + record).parent_id = uint32_t(folder);

  const std::unique_ptr<rio_dir> root = volume.Mount();
  delete root->Open(u"z/z", true);
  EXPECT_EQ(root->TakeError().Code(), Common::kFileCorrupted.code);
}

// Calls `check` for each bit of the name in a leaf's key, with that bit the other way round on the
// disk. The record's data begin with the type.
template <class Check>
void FlipEachBit(HFSPlusVolume& volume, const std::vector<uint8_t>& key, size_t name_length,
                 const std::string& type, Check&& check) {
  const size_t place = volume.disk.bytes.find(std::string(key.begin(), key.end()) + type);
  ASSERT_NE(place, std::string::npos);
  for (size_t bit = 0; bit < name_length * 16; ++bit) {
    uint8_t& byte = volume.At<uint8_t>(place + key.size() - 1 - bit / 8);
    byte ^= 1 << bit % 8;
    check("bit " + std::to_string(bit));
    byte ^= 1 << bit % 8;
  }
}

// After a power cut nothing else tells how many files there should be.
TEST(HFSPlusDamage, HidesNoFilesBehindAWrongName) {
  HFSPlusVolume volume("2");
  std::set<std::u16string> names;
  for (char16_t letter = u'a'; letter <= u'x'; ++letter) names.insert({u'f', letter});
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const std::u16string& name : names) delete root->Create(name.c_str(), false);
  }
  volume.Header().attributes |= hfsplus::kInconsistent;
  for (const std::u16string& name : names) {
    const std::vector<uint8_t> key = hfsplus::MakeCatalogKey(hfsplus::kRootFolderId, name);
    FlipEachBit(volume, key, name.size(), {0, hfsplus::kFileRecord}, [&](const std::string& when) {
      const std::unique_ptr<rio_dir> root = volume.Mount();
      const std::unique_ptr<i_dir::iterator> entry(root->GetIterator());
      std::set<std::u16string> missing = names;
      missing.erase(name);
      size_t steps = 0;
      for (; entry && !entry->HasError() && steps <= names.size(); entry->Next(), ++steps) {
        missing.erase(entry->FileName());
      }
      EXPECT_LE(steps, names.size()) << when;
      const uint32_t code = (entry ? entry->TakeError() : root->TakeError()).Code();
      EXPECT_TRUE(missing.empty() || code == Common::kFileCorrupted.code) << when;
    });
  }
}

// The only leaf leads to itself, and a record in its middle seems to lie behind the last.
TEST(HFSPlusDamage, EndsEachWalkInACircle) {
  HFSPlusVolume volume("2 nodes=4");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    for (const char16_t* name : {u"a", u"b", u"c", u"d", u"e", u"f", u"g", u"h"}) {
      delete root->Create(name, false);
    }
  }
  const hfsplus::VolumeHeader& header = volume.Header();
  const size_t catalog = header.catalog_file.extents[0].start_block * header.block_size;
  const hfsplus::HeaderRecord& tree = volume.CatalogHeader();
  volume.At<hfsplus::NodeDescriptor>(catalog + tree.node_size).next = tree.root_node;
  const auto key = hfsplus::MakeCatalogKey(hfsplus::kRootFolderId, u"h");
  const size_t place = volume.disk.bytes.find(std::string(key.begin(), key.end()));
  volume.At<hfsplus::CatalogKey>(place).parent_id = 1000;

  const auto driver = volume.MountDriver();
  const auto walk = [&] {
    auto position = driver->Catalog().FindPositionByKey(hfsplus::MakeCatalogKey(0, u""));
    for (int steps = 0; position && steps < 1000; ++steps) {
      position = driver->Catalog().GetNextFor(position);
    }
  };
  EXPECT_THROW(walk(), Common::Error);
}

TEST(HFSPlusDamage, KeepsAFileWhoseAttributeHasAWrongName) {
  HFSPlusVolume volume("2 compressed=1");
  uint32_t id = 0;
  const std::vector<std::u16string> names{u"ab", u"bb", u"cb", u"db", u"eb"};
  {
    const auto driver = volume.MountDriver();
    driver->BeginChange();
    const auto root = driver->OpenDirById(0);
    root->Create(u"file");
    id = uint32_t(root->GetIterator(u"file")->InodeId());
    for (const std::u16string& name : names) {
      driver->Attributes().AddInlineAttributeDataForFileId(id, name, hfsplus::BytesOf(id));
    }
  }
  for (const std::u16string& name : names) {
    const std::vector<uint8_t> key = hfsplus::MakeNamedKey(
        hfsplus::AttributeKey{{}, {}, hfsplus::big_uint32_t(id), {}, {}}, name);
    FlipEachBit(volume, key, name.size(), "", [&](const std::string& when) {
      HFSPlusVolume copy = volume;
      const std::unique_ptr<rio_dir> root = copy.Mount();
      root->Remove(u"file");
      const uint32_t code = root->TakeError().Code();
      delete root->Open(u"file", true);
      EXPECT_EQ(root->TakeError().Code(), code ? 0 : Common::kFileNotFound.code) << when;
      delete root->Create(u"another", false);
      EXPECT_EQ(root->TakeError().Code(), 0u) << when << ": nothing was changed halfway";
    });
  }
}

// Finds a node on the disk, in a tree that lies there in one piece.
size_t PlaceOfNode(HFSPlusVolume& volume, const hfsplus::HFSPlusForkData& tree, uint32_t index) {
  return tree.extents[0].start_block * volume.Header().block_size +
         index * volume.TreeHeader(tree).node_size;
}

// Finds what the node has of the map of used nodes, in the tree of attributes. Returns the offset
// of its end, behind which that of its beginning stands.
hfsplus::big_uint16_t* OffsetsOfMap(HFSPlusVolume& volume, uint32_t index) {
  const hfsplus::HFSPlusForkData& tree = volume.Header().attributes_file;
  const size_t node = PlaceOfNode(volume, tree, index);
  const size_t offsets = (volume.At<hfsplus::NodeDescriptor>(node).record_count + 1u) * 2;
  return &volume.At<hfsplus::big_uint16_t>(PlaceOfNode(volume, tree, index + 1) - offsets);
}

void CutMapToOneByte(HFSPlusVolume& volume, uint32_t index) {
  hfsplus::big_uint16_t* const offsets = OffsetsOfMap(volume, index);
  offsets[0] = offsets[1] + 1;
}

// Both parts of the map begin with the bit of their own node.
void CallFree(HFSPlusVolume& volume, uint32_t index) {
  const hfsplus::HFSPlusForkData& tree = volume.Header().attributes_file;
  volume.At<uint8_t>(PlaceOfNode(volume, tree, index) + OffsetsOfMap(volume, index)[1]) &= 0x7F;
  volume.TreeHeader(tree).free_nodes += 1;
}

// The header node's part is cut on the sound volume too, so that the map goes on in this node.
constexpr uint32_t kMapNode = 8;
constexpr uint32_t kLastLeaf = 16;  // the first one that the map doesn't know when both are cut

struct Damage {
  const char* what;
  void (*make)(HFSPlusVolume& volume, hfsplus::HeaderRecord& attributes);
  uint32_t code;  // with which the changes end
};

const Damage kDamages[] = {
    {"none", [](HFSPlusVolume&, hfsplus::HeaderRecord&) {}, 0},
    // A search for the first record of "a" meets this one of "b" when the others of "a" are gone.
    {"a key out of order",
     [](HFSPlusVolume& volume, hfsplus::HeaderRecord&) {
       constexpr size_t kRecord =
           sizeof(hfsplus::ExtentsKey) + sizeof(hfsplus::HFSPlusExtentRecord);
       const size_t leaf = PlaceOfNode(volume, volume.Header().extents_file, 1);
       const size_t record = leaf + sizeof(hfsplus::NodeDescriptor) + 4 * kRecord;
       volume.At<hfsplus::ExtentsKey>(record).file_id = 1;
     },
     Common::kFileCorrupted.code},
    {"a map shorter than the tree",
     [](HFSPlusVolume& volume, hfsplus::HeaderRecord& attributes) {
       CutMapToOneByte(volume, kMapNode);
       attributes.free_nodes = 0;  // so that the tree grows
     },
     Common::kFileCorrupted.code},
    {"a map that calls its own node free",
     [](HFSPlusVolume& volume, hfsplus::HeaderRecord&) { CallFree(volume, kMapNode); }, 0},
    {"a map that calls the header node free",
     [](HFSPlusVolume& volume, hfsplus::HeaderRecord&) { CallFree(volume, 0); }, 0},
    {"a depth without a root",
     [](HFSPlusVolume&, hfsplus::HeaderRecord& attributes) { attributes.root_node = 0; },
     Common::kFileCorrupted.code},
};

// A change mends the damage on its way, or ends before it relies on it.
TEST(HFSPlusDamage, LeadsNoChangeAstray) {
  constexpr uint32_t kBlock = 4096;
  HFSPlusVolume sound("2 compressed=1");
  CutMapToOneByte(sound, 0);
  // Two of them fill a node.
  const auto add_attribute = [](hfsplus::HFSPlusDriver& driver, const char16_t* file,
                                const std::u16string& name) {
    const auto id = uint32_t(driver.OpenDirById(0)->GetIterator(file)->InodeId());
    driver.Attributes().AddInlineAttributeDataForFileId(id, name, std::vector<uint8_t>(4000));
  };
  const hfsplus::HFSPlusForkData& attributes = sound.Header().attributes_file;
  for (int i = 100; sound.TreeHeader(attributes).last_leaf_node != kLastLeaf; ++i) {
    const auto driver = sound.MountDriver();
    driver->BeginChange();
    add_attribute(*driver, u"stored", u"n" + WidenBytes(std::to_string(i)));
  }
  {
    // Each has three records of extents beside the first eight.
    const std::unique_ptr<rio_dir> root = sound.Mount();
    const std::unique_ptr<rio_file> a(root->Create(u"a", false)), b(root->Create(u"b", false));
    const std::string block(kBlock, 'x');
    for (int piece = 0; piece < 4 * 8; ++piece) {
      for (rio_file* file : {a.get(), b.get()}) file->Write(block.data(), kBlock);
    }
  }
  for (const Damage& damage : kDamages) {
    HFSPlusVolume volume = sound;
    damage.make(volume, volume.TreeHeader(attributes));
    uint32_t code = 0;
    try {
      const auto driver = volume.MountDriver();
      driver->BeginChange();
      const auto root = driver->OpenDirById(0);
      root->Open(u"a")->Truncate(12 * kBlock);
      for (const char16_t* name : {u"w", u"x", u"y", u"z"}) add_attribute(*driver, u"b", name);
      root->Remove(u"b");
    } catch (const Common::Error& error) {
      code = error.Code();
    }
    EXPECT_EQ(code, damage.code) << damage.what;
    if (code == 0) {
      EXPECT_NO_THROW(volume.Listing()) << damage.what;
    }
  }
}

}  // namespace
