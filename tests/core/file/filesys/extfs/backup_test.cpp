/*
 * Builds ext2 and ext4 images with scripts, reads files from them as backup streams and compares
 * these with the data put in. Save collects the pieces of each stream, and the other helpers pick
 * a stream or turn the data stream back into a file. Streams are told apart by number: 2 holds
 * data, 6 owner and mode, 7 extended attributes. The last test alters an image by hand to see that
 * inconsistent attributes are refused.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "tests/core/file/filesys/extfs/extfs_volume.h"

namespace {

using Streams = std::vector<std::pair<uint32_t, std::string>>;  // by kind

// Copies the bytes because fields in a stream needn't be aligned for their type.
template <class T>
T At(const std::string& bytes, size_t offset) {
  T value;
  memcpy(&value, bytes.substr(offset, sizeof(value)).data(), sizeof(value));
  return value;
}

// Reads in the way that callers do: each piece into a buffer as it's asked for.
Streams Save(extfs::ExtfsDriver& driver, const char16_t* name, uint32_t options = 0) {
  Streams streams;
  const Common::Error error = driver.Run([&] {
    FileSystemDriver::DirectoryObject& root = *driver.LookupDirectory(u"/");
    const auto entry = root.GetIterator(name);
    const FilePtr file = entry->FileType() == kPlainFile ? root.Open(name) : nullptr;
    // Only plain files are opened; directories, links and devices are backed up through their
    // directory entry.
    const auto backup = file ? file->Backup(options) : root.Backup(entry.get(), options);
    // Kind 0 marks the end. Read moves on to the next piece, so kind and size have to be copied
    // before it.
    while (backup->kind) {
      const uint32_t kind = backup->kind;
      // The size is rounded up to a multiple of 4096 because aligned allocation may demand a
      // multiple of the alignment.
      const std::unique_ptr<char, decltype(&free)> buffer(
          static_cast<char*>(
              aligned_alloc(std::max(backup->alignment, 8u), (backup->size + 4095) / 4096 * 4096)),
          free);
      const uint32_t size = backup->size;
      const uint32_t got = backup->Read(buffer.get(), 0);
      EXPECT_LE(got, size);
      // A stream can come in several pieces, and neighbours of the same kind are joined here.
      if (streams.empty() || streams.back().first != kind) streams.emplace_back(kind, "");
      streams.back().second.append(buffer.get(), got);
    }
  });
  // Run hands back the error instead of letting it out, so it's thrown again for the tests.
  if (error.Code() != 0) throw error;
  return streams;
}

std::string Kinds(const Streams& streams) {
  std::string kinds;
  for (const auto& [kind, data] : streams) kinds += std::to_string(kind);
  return kinds;
}

std::string Find(const Streams& streams, uint32_t kind) {
  for (const auto& [found, data] : streams) {
    if (found == kind) return data;
  }
  return "";
}

// The data stream read back into a file.
std::string Restore(const std::string& stream) {
  // A data stream is a row of blocks, each with a 20-byte header: the id at 0 and the size at 8.
  // Id 1 is the whole file in one piece. Id 9 is a part of a file with holes: 8 bytes of position,
  // counted in the size, then the data.
  std::string file;
  for (size_t position = 0; position < stream.size();) {
    const auto id = At<uint32_t>(stream, position);
    const auto size = At<uint64_t>(stream, position + 8);
    position += 20;
    if (id == 1) return stream.substr(position, size);
    EXPECT_EQ(id, 9u);
    // Growing the file to the block's position fills the hole before it with zeros. A last block
    // without data sets the length in the same way.
    file.resize(At<uint64_t>(stream, position));
    file.append(stream, position + 8, size - 8);
    position += size;
  }
  return file;
}

// The file with holes has data at 12288 and at 2048000 and ends in a hole at 3000001. The one
// called "nothing" is a single hole.
constexpr char kTree[] = R"(
mkdir -p tree/dir; : > tree/empty; ln -s tiny tree/link; seq 100 > tree/tiny
seq 200000 > tree/whole
seq 100000 | dd of=tree/holes bs=4k seek=3 status=none
echo middle | dd of=tree/holes bs=4k seek=500 status=none
truncate -s 3000001 tree/holes
truncate -s 70000 tree/nothing
)";

TEST(ExtfsBackup, KeepsAllThatAFileHas) {
  // The two types record a file's blocks differently, as block lists and as extents, so both ways
  // of finding holes are used.
  for (const char* type : {"ext2", "ext4"}) {
    ExtfsVolume volume(std::string(kTree) + "make -b 1024 -d tree -t " + type + R"( image 16M
printf 'mknod device c 259 60000\nsif tiny uid 70000\nsif tiny mode 0104711\n' | edit)");
    const auto driver = volume.MountDriver();
    for (const char16_t* name : {u"whole", u"holes", u"nothing", u"tiny"}) {
      const Streams streams = Save(*driver, name);
      EXPECT_EQ(Kinds(streams), "16258");
      std::string ascii;
      Common::Utf16ToUtf8(ascii, name);
      // The expected bytes are read from the same image by another tool. Comparing inside
      // EXPECT_TRUE keeps a failure from printing whole files.
      EXPECT_TRUE(Restore(Find(streams, 2)) ==
                  RunScript("cat > image; show cat " + ascii, volume.disk.bytes))
          << ascii;
    }
    EXPECT_LT(Find(Save(*driver, u"holes"), 2).size(), 700'000u) << "holes take no room";
    // No data, just one header and the end position: 20 + 8.
    EXPECT_EQ(Find(Save(*driver, u"nothing"), 2).size(), 28u);
    EXPECT_EQ(Kinds(Save(*driver, u"whole", 4)), "1658") << "without the data";
    EXPECT_EQ(Kinds(Save(*driver, u"empty")), "1658");
    EXPECT_EQ(Kinds(Save(*driver, u"dir")), "1658");
    EXPECT_EQ(Find(Save(*driver, u"dir"), 1), std::string("\x10\0\0\0", 4));

    const std::string tiny = Find(Save(*driver, u"tiny"), 6);
    ASSERT_EQ(tiny.size(), 20u);
    // 70000 needs more than 16 bits, so both halves of the owner have to be read.
    EXPECT_EQ(At<uint32_t>(tiny, 8), 70000u);
    // The file type bits, 0100000, are left out of the mode.
    EXPECT_EQ(At<uint32_t>(tiny, 16), 04711u);
    const std::string device = Find(Save(*driver, u"device"), 6);
    ASSERT_EQ(device.size(), 28u);
    // Devices add two numbers to the 20 bytes. Both are above 255, so they don't fit the old 8-bit
    // form.
    EXPECT_EQ(At<uint32_t>(device, 20), 259u);
    EXPECT_EQ(At<uint32_t>(device, 24), 60000u);
    const std::string link = Find(Save(*driver, u"link"), 6);
    // A link adds its target: the length without terminator as 16 bits, then UTF-16 text with one,
    // 2 + 8 + 2 bytes.
    EXPECT_EQ(link.substr(20), std::string("\4\0t\0i\0n\0y\0\0\0", 12));
  }
}

// The list of a file with an own entry for a user, as it's handed to and by the system.
const std::string kAccessList(
    "\2\0\0\0"
    "\1\0\6\0\xFF\xFF\xFF\xFF"
    "\2\0\4\0\xE8\3\0\0"
    "\4\0\4\0\xFF\xFF\xFF\xFF"
    "\x10\0\4\0\xFF\xFF\xFF\xFF"
    "\x20\0\4\0\xFF\xFF\xFF\xFF",
    44);

TEST(ExtfsBackup, KeepsExtendedAttributes) {
  // The script writes the same 44 bytes in octal, where \350\3 is E8 03. The driver has to rebuild
  // this form from the one on disk.
  ExtfsVolume volume(R"(
mkdir tree; echo x > tree/f
make -t ext4 -b 1024 -d tree image 4M
yes | head -c 700 > large
printf '\2\0\0\0\1\0\6\0\377\377\377\377\2\0\4\0\350\3\0\0\4\0\4\0\377\377\377\377' > list
printf '\20\0\4\0\377\377\377\377\40\0\4\0\377\377\377\377' >> list
printf 'ea_set f user.small some\nea_set -f list f system.posix_acl_access\n' | edit
echo ea_set -f large f trusted.large | edit
check)");
  const std::string records = Find(Save(*volume.MountDriver(), u"f"), 7);
  std::map<std::string, std::string> attributes;
  // Each record has a 10-byte head, the name with its terminator and the value, without padding
  // between records.
  for (size_t position = 0; position < records.size();) {
    const auto name_size = At<uint16_t>(records, position);
    const auto value_size = At<uint64_t>(records, position + 2);
    const std::string name = records.substr(position + 10, name_size);
    ASSERT_EQ(name.back(), '\0');
    attributes[name.c_str()] = records.substr(position + 10 + name_size, value_size);
    position += 10 + name_size + value_size;
  }
  EXPECT_EQ(attributes.size(), 3u);
  EXPECT_EQ(attributes["user.small"], "some");
  EXPECT_EQ(attributes["trusted.large"].size(), 700u);
  EXPECT_EQ(attributes["system.posix_acl_access"], kAccessList);
}

// Damaged entries can all name one large value.
TEST(ExtfsBackup, RefusesMoreAttributesThanItAnnounces) {
  // Metadata checksums are off, since the attribute block is changed afterwards and would no
  // longer match.
  ExtfsVolume volume(R"(
make -t ext4 -b 65536 -O ^has_journal,^metadata_csum image 8M
head -c 60000 /dev/urandom > large
{ echo write large f; echo ea_set -f large f user.large; seq -f 'ea_set f user.a%g x' 9; } | edit)");
  std::string& bytes = volume.disk.bytes;
  size_t block = 0;
  while (At<uint32_t>(bytes, block) != extfs::kAttributeMagic) block += 65536;
  std::vector<extfs::AttributeEntry*> entries;
  for (size_t next = block + sizeof(extfs::AttributeHeader); At<uint32_t>(bytes, next) != 0;) {
    entries.push_back(reinterpret_cast<extfs::AttributeEntry*>(&bytes[next]));
    // Names are padded to a multiple of 4: a length of 5 takes 8 bytes. A step without the padding
    // would miss the next entry.
    next += sizeof(extfs::AttributeEntry) + (entries.back()->name_length + 3) / 4 * 4;
  }
  const auto is_smaller = [](auto* a, auto* b) { return a->value_size < b->value_size; };
  // A copy, because the loop below writes to the entries themselves.
  const extfs::AttributeEntry large = **std::ranges::max_element(entries, is_smaller);
  for (extfs::AttributeEntry* entry : entries) {
    // Each value alone still lies inside the block, but together they come to far more than the
    // 65536 bytes it has. Only a check of the sum can notice that.
    entry->value_offset = large.value_offset;
    entry->value_size = large.value_size;
  }
  try {
    Save(*volume.MountDriver(), u"f");
    FAIL();
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.Code(), 0x4000Du);
  }
}

}  // namespace
