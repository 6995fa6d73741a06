/*
 * Backs up files, directories and links from XFS volumes and checks the streams that come out.
 * Save drains a backup object into one string for each kind of stream. Restore and Attributes take
 * the contents and the extended attributes apart again, to be held against what the driver reads,
 * what the scripts set or what getfattr printed. The volumes come from mkfs and xfs_db, some with
 * damage edited in, and in one test from a mounted XFS. A volume must outlive the call of Save,
 * which reads its disk through the driver.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/xfs/attributes.h"
#include "tests/core/file/filesys/xfs/xfs_volume.h"

namespace {

template <class T>
T At(const std::string& bytes, size_t offset) {
  // Copied rather than cast, as a number can start at any offset: in an attribute's record the
  // 8-byte length starts at 2.
  T value;
  memcpy(&value, bytes.substr(offset, sizeof(value)).data(), sizeof(value));
  return value;
}

struct Backup {
  // One digit for each kind, in the order in which they first come. A kind that comes again adds
  // no digit, only bytes to its stream.
  std::string kinds;
  std::map<uint32_t, std::string> streams;
};

// Reads in the way that callers do: each piece into a buffer as it's asked for.
Backup Save(XFSDriver& driver, const std::u16string& name, uint32_t options = 0) {
  Backup saved;
  const Common::Error error = driver.Run([&] {
    FileSystemDriver::DirectoryObject& root = *driver.LookupDirectory(u"/");
    const auto entry = root.GetIterator(name);
    // A plain file is backed up through its own file object, anything else through the directory
    // that holds it.
    const FilePtr file = entry->FileType() == kPlainFile ? root.Open(name) : nullptr;
    const auto object = file ? file->Backup(options) : root.Backup(entry.get(), options);
    while (const uint32_t kind = object->kind) {
      if (saved.streams.count(kind) == 0) saved.kinds += std::to_string(kind);
      // Taken before Read, which moves the object on to its next piece: nothing else in the loop
      // changes the kind, and a kind of 0 ends it.
      const uint32_t size = object->size;
      const auto buffer = FileSystemBufferHolder::NewBuffer(size, object->alignment);
      const uint32_t got = object->Read(buffer->data, 0);
      ASSERT_LE(got, size);
      saved.streams[kind].append(reinterpret_cast<char*>(buffer->data), got);
    }
  });
  // Run returns what was thrown inside it, so it's thrown again here for EXPECT_THROW to see.
  if (error.Code() != 0) throw error;
  return saved;
}

// The headers of a contents stream without the data behind them, and the file that they make.
struct Contents {
  std::string headers;
  std::string file;
};

// Writes each piece over a file of zeros, so that what the stream leaves out reads as a hole. The
// size must be the file's full size: replace throws for an offset behind it, and a piece that runs
// over it makes the file longer.
Contents Restore(const std::string& stream, uint64_t size) {
  Contents contents;
  contents.file.resize(size);
  for (size_t position = 0; position < stream.size();) {
    const auto id = At<uint32_t>(stream, position);
    auto length = At<uint64_t>(stream, position + 8);
    contents.headers +=
        std::to_string(id) + "/" + std::to_string(At<uint32_t>(stream, position + 4));
    // The header has 20 bytes: the id at 0, attributes at 4, the length of the data at 8, and 4
    // more at 16 that aren't looked at.
    position += 20;
    uint64_t offset = 0;
    // A sparse block's data starts with its offset in the file, and the length counts these 8
    // bytes. For 12288 bytes at offset 0 the header says 12296, and the text becomes 9/8@0+12288.
    if (id == 9) {
      offset = At<uint64_t>(stream, position);
      position += 8;
      length -= 8;
      contents.headers += "@" + std::to_string(offset);
    }
    contents.headers += "+" + std::to_string(length) + " ";
    contents.file.replace(offset, length, stream, position, length);
    position += length;
  }
  return contents;
}

// Holes come from reserved space, which counts as one.
TEST(XFSBackup, KeepsAllThatAFileHas) {
  XFSVolume volume(R"(
mkdir -p tree/dir; : > tree/empty; ln -s t tree/link
seq 200000 > tree/whole; seq 2000 > tree/front; seq 2000 > tree/nothing
make 16M
edit 'path /front' core.size 100000
edit 'path /nothing' u3.bmx[0].extentflag 1
edit 'path /whole' core.immutable 1
edit 'path /whole' core.nodump 1
edit 'path /whole' core.uid 70000)");

  const Backup whole = Save(*volume.driver, u"whole");
  EXPECT_EQ(whole.kinds, "12658");
  // Has to come before Restore, as it fills volume.contents, which gives both the size and the
  // bytes to compare.
  EXPECT_EQ(volume.Read(u"whole"), 0u);
  const Contents contents = Restore(whole.streams.at(2), volume.contents.size());
  EXPECT_TRUE(contents.file == volume.contents);
  EXPECT_EQ(contents.headers, "1/0+1288895 ");
  // 0x50 is 0x10 for immutable and 0x40 for nodump, the two flags that the script sets.
  EXPECT_EQ(whole.streams.at(8), std::string("\x50\0\0\0", 4));
  EXPECT_EQ(At<uint32_t>(whole.streams.at(6), 8), 70000u);
  EXPECT_EQ(At<uint32_t>(whole.streams.at(6), 16), 0644u);
  EXPECT_EQ(Save(*volume.driver, u"whole", 4).kinds, "1658") << "without the contents";

  // The 8893 bytes of seq 2000 take three blocks of 4096, hence 12288 for "front", whose size was
  // then set to 100000. A sparse stream ends with an empty block at the file's size, so that a
  // hole at the end isn't lost. It's the only block for "nothing", whose extent is marked as
  // unwritten.
  const std::pair<std::u16string, std::string> kSparse[] = {
      {u"empty", "1/0+0 "},
      {u"front", "1/8+0 9/8@0+12288 9/8@100000+0 "},
      {u"nothing", "1/8+0 9/8@8893+0 "},
  };
  for (const auto& [name, headers] : kSparse) {
    const Backup saved = Save(*volume.driver, name);
    EXPECT_EQ(saved.kinds, "1265");
    EXPECT_EQ(Restore(saved.streams.at(2), 100'000).headers, headers);
  }

  const Backup directory = Save(*volume.driver, u"dir");
  EXPECT_EQ(directory.kinds, "165");
  EXPECT_EQ(directory.streams.at(1), std::string("\x10\0\0\0", 4));
  // Behind the first 20 bytes, which hold owner and mode, come the target's length in characters,
  // without the closing zero, and the target in UTF-16 with it.
  EXPECT_EQ(Save(*volume.driver, u"link").streams.at(6).substr(20), std::string("\1\0t\0\0\0", 6));
}

std::map<std::string, std::string> Attributes(const Backup& saved) {
  std::map<std::string, std::string> attributes;
  const std::string& records = saved.streams.at(7);
  for (size_t position = 0; position < records.size();) {
    // The name's size counts its closing zero, which the map's key leaves out. For user.some with
    // the value "thing" the sizes are 10 and 5: the name starts at 10, the value at 20, and the
    // next record at 25.
    const auto name_size = At<uint16_t>(records, position);
    const auto value_size = At<uint64_t>(records, position + 2);
    attributes[records.substr(position + 10, name_size - 1)] =
        records.substr(position + 10 + name_size, value_size);
    position += 10 + name_size + value_size;
  }
  return attributes;
}

// As getfattr prints them.
std::string Print(const std::map<std::string, std::string>& attributes) {
  std::string text;
  for (const auto& [name, value] : attributes) {
    text += name + "=0x";
    for (const char byte : value) {
      // Without the cast a byte from 0x80 up could be negative where char is signed, and so would
      // be the index.
      text += "0123456789abcdef"[uint8_t(byte) >> 4];
      text += "0123456789abcdef"[byte & 15];
    }
    text += '\n';
  }
  return text;
}

// Follows the options of make, whose line its first newline ends. It sets 102 attributes: 100 for
// the user with values of 1 to 100 bytes, one trusted and one for security. The variable inode
// stays set for the edits that tests append.
constexpr char kSetAttributes[] = R"sh(
inode=$(xfs_db -c 'path /file' -c inode image | grep -o '[0-9]*$')
{
  echo "inode $inode"
  for i in $(seq 100); do echo "attr_set -u -v $i with-a-long-name-$i"; done
  printf 'attr_set -r -v 65536 largest\nattr_set -s -v 9 label\n'
} | xfs_db -x image > log 2>&1
)sh";

TEST(XFSBackup, KeepsAttributesOfEachVersion) {
  for (const char* options : {"-m crc=0 -b size=512", "-b size=1024"}) {
    SCOPED_TRACE(options);
    const std::string make =
        std::string("mkdir tree; echo x > tree/file; make 16M ") + options + kSetAttributes;
    const auto attributes = Attributes(Save(*XFSVolume(make).driver, u"file"));
    EXPECT_EQ(attributes.size(), 102u);
    EXPECT_EQ(attributes.at("trusted.largest").size(), 65536u);
    EXPECT_EQ(attributes.at("security.label").size(), 9u);
    EXPECT_EQ(attributes.at("user.with-a-long-name-77").size(), 77u);

    // One that was being written when the machine stopped, and what isn't an access-control list.
    XFSVolume changed(make + R"(
edit "inode $inode\nablock 1" 'entries[0].incomplete' 1)");
    // The entry marked as incomplete is left out without an error, and the other 101 still come.
    EXPECT_EQ(Attributes(Save(*changed.driver, u"file")).size(), 101u);
    XFSVolume damaged(make + R"(
xfs_db -x -c "inode $inode" -c 'attr_set -r -v 41 SGI_ACL_FILE' image)");
    // Such a list is a count of 4 bytes and entries of 12, and 41 bytes can't be split that way.
    EXPECT_THROW(Save(*damaged.driver, u"file"), Common::Error);
  }

  // Leaves are chained both ways, and the last one doesn't lead back.
  const std::string make =
      std::string("mkdir tree; echo x > tree/file; make 16M -b size=1024") + kSetAttributes;
  // Block 1 now names itself as the next leaf, so following the links alone would never end.
  XFSVolume chained(make + R"(
edit "inode $inode\nablock 1" hdr.info.hdr.forw 1)");
  int records = 0;
  const Common::Error error = chained.driver->Run([&] {
    const uint64_t number = chained.driver->LookupDirectory(u"/")->GetIterator(u"file")->InodeId();
    // Asked directly and not through Save, which would throw and lose the count of records that
    // came before the error.
    const auto attributes = XFSDriver::XAttrBackupper::Create(
        *chained.driver, new XFSDriver::Inode(*chained.driver, number));
    for (std::string record; attributes->Next(record);) ++records;
  });
  EXPECT_EQ(error.Code(), Common::kFileCorrupted.code);
  EXPECT_LE(records, 102) << "none comes twice";
}

// Removing the last attribute can leave the leaf.
TEST(XFSBackup, TakesAnEmptyLeafForNoAttributes) {
  const std::string make = R"(
mkdir tree; echo x > tree/file; make 16M
xfs_db -x -c 'path /file' -c 'attr_set -u -v 900 some' image > log 2>&1
)";
  // The value of 900 bytes puts the attribute in a leaf of its own, attribute block 0. With that
  // leaf's count at 0, stream 7 is gone altogether, not merely empty.
  EXPECT_EQ(Save(*XFSVolume(make).driver, u"file").kinds, "12675");
  XFSVolume empty(make + "edit 'path /file\\nablock 0' hdr.count 0");
  EXPECT_EQ(Save(*empty.driver, u"file").kinds, "1265");
}

// Prints the attributes of the files as the system tells them, then the volume.
constexpr char kAttributes[] = R"sh(
mkdir tree
truncate -s $size image
mkfs.xfs --unsupported -q $options image > log 2>&1
mount -o loop image tree 2> log || { echo skip; exit; }
trap 'umount tree 2> log || true' EXIT
cd tree
touch one many large
setfattr -n user.some -v thing one
setfattr -n security.other -v thing one
setfacl -m u:1000:r one
{
  echo '# file: many'
  for i in $(seq 400); do echo "user.with-a-long-name-$i=\"value-$i\""; done
} | setfattr --restore=-
python3 -c "
import os
for i, size in enumerate((3000, 65536, 65000, 1)):
  os.setxattr('large', f'trusted.{i}', bytes(j * 7 % 251 for j in range(size)))"
for length in 400 968 969 1000 1022 1023; do ln -s $(printf %0${length}d 7) link$length; done
for file in one many large; do
  getfattr -d -m - -e hex $file | grep = | grep -v SGI_ACL | LC_ALL=C sort -t = -k 1,1
  echo
done
cd ..
umount tree
)sh";

TEST(XFSBackup, KeepsAttributesAndLinksThatAKernelWrote) {
  for (const char* options :
       {"size=16M options='-b size=1024'", "size=16M options='-b size=4096'"}) {
    SCOPED_TRACE(options);
    const std::string output =
        Simulated::RunCommand(std::string(kXFSFunctions) + options + kAttributes + "cat image", "");
    if (output == "skip\n") GTEST_SKIP() << "XFS can't be mounted here";
    // Each file's attributes end with an empty line, and the image follows the last one. Adding 2
    // skips both newlines, so that the image starts at its magic number.
    const size_t image = output.find("\n\nXFSB") + 2;
    XFSVolume volume(Simulated::MemoryDisk(output.substr(image)));
    size_t position = 0;
    for (const char16_t* name : {u"one", u"many", u"large"}) {
      // The end takes in the last line's newline, as Print writes one too. The next file starts
      // one further, behind the empty line.
      const size_t end = output.find("\n\n", position) + 1;
      EXPECT_TRUE(Print(Attributes(Save(*volume.driver, name))) ==
                  output.substr(position, end - position));
      position = end + 1;
    }
    // In a block of 1024 bytes the link's header takes 56 and leaves 968, so 968 fills one block
    // and 969 needs a second.
    for (const size_t length : {400, 968, 969, 1000, 1022, 1023}) {
      const std::string name = "link" + std::to_string(length);
      const std::string link =
          Save(*volume.driver, std::u16string(name.begin(), name.end())).streams.at(6);
      const std::u16string target = std::u16string(length - 1, u'0') + u'7';
      EXPECT_EQ(At<uint16_t>(link, 20), length);
      EXPECT_TRUE(link.substr(22) == std::string(reinterpret_cast<const char*>(target.c_str()),
                                                 (length + 1) * sizeof(char16_t)));
    }
  }
}

}  // namespace
