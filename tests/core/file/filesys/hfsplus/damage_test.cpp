#include <gtest/gtest.h>

#include <random>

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

}  // namespace
