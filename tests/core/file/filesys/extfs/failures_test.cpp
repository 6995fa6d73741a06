/*
 * Scripts build small ext volumes with the real tools, and the driver mounts them from memory.
 * Requests go to the root directory, and the code from its TakeError() tells how they ended. A
 * sound volume must refuse impossible requests and still pass the checker once the root is gone.
 * Damaged volumes must answer with 0x4000D and keep their names as they were.
 */
#include <gtest/gtest.h>

#include "tests/core/file/filesys/extfs/extfs_volume.h"

// Callers that ask for what can't be, and volumes that are damaged.

namespace {

TEST(ExtfsFailures, AreToldForWhatCantBe) {
  ExtfsVolume volume(R"(
mkdir -p tree/dir/below; echo x | tee tree/old > tree/kept; ln -s kept tree/link
make -t ext4 -b 1024 -d tree image 4M
echo mknod fifo p | edit)");
  {
    const std::unique_ptr<rio_dir> root = volume.Mount();
    const auto code = [&] { return root->TakeError().Code(); };
    const std::u16string long_name(256, u'x');
    const std::u16string long_target(1024, u'x');

    const std::unique_ptr<ri_file> open(root->Open(u"kept", true));
    root->Remove(u"kept");
    EXPECT_EQ(code(), 0x40014u) << "open";
    EXPECT_EQ(root->Create(u"kept", true), nullptr);
    EXPECT_EQ(code(), 0x4000Au) << "open";
    EXPECT_EQ(root->Create(u"link", false), nullptr);
    EXPECT_EQ(code(), 0x4000Au) << "no plain file";
    EXPECT_EQ(root->Create(long_name.c_str(), false), nullptr);
    EXPECT_EQ(code(), 0x4000Au);
    // A name may have 255 bytes. The 127 letters take two each in UTF-8, so with "xx" it has 254 +
    // 2 = 256 and is refused, and with one "x" it just fits.
    root->CreateDir((std::u16string(127, u'д') + u"xx").c_str());
    EXPECT_EQ(code(), 0x4000Au) << "names are counted in bytes";
    root->CreateDir((std::u16string(127, u'д') + u"x").c_str());
    EXPECT_EQ(code(), 0u);
    root->CreateDir(u"old");
    EXPECT_EQ(code(), 0x40013u);
    root->Remove(u"missing");
    EXPECT_EQ(code(), 0x40011u);
    root->Remove(u"dir");
    EXPECT_EQ(code(), 0x40008u);
    {
      // The file is removed again, so the directory is empty and just the cursor stands in the
      // way. After this block the same call succeeds.
      const std::unique_ptr<rio_dir> below(root->OpenDir(u"dir/below"));
      delete below->Create(u"file", false);
      const std::unique_ptr<i_dir::iterator> cursor(below->GetIterator());
      below->Remove(u"file");
      root->RemoveDir(u"dir/below");
      EXPECT_EQ(code(), 0x40014u) << "a cursor lists it";
    }
    root->RemoveDir(u"dir/below");
    EXPECT_EQ(code(), 0u);
    root->CreateHardLink(u"other", u"dir");
    EXPECT_EQ(code(), 0x4000Au);
    root->CreateSymLink(u"other", u"");
    EXPECT_EQ(code(), 0x4000Au);
    root->CreateSymLink(u"other", long_target.c_str());
    EXPECT_EQ(code(), 0x4000Au) << "as long as a block";
    root->CreateSymLink(u"old", u"target");
    EXPECT_EQ(code(), 0x40013u);
    // Major and minor can't both be 0, and 4096 is the first major beyond 12 bits. The largest
    // pair, 4095 and 0xFFFFF, must come back unchanged.
    root->CreateDeviceNode(u"other", kBlockDevice, 0600, 0, 0);
    EXPECT_EQ(code(), 0x4000Du);
    root->CreateDeviceNode(u"other", kBlockDevice, 0600, 4096, 0);
    EXPECT_EQ(code(), 0x4000Du);
    root->CreateDeviceNode(u"device", kBlockDevice, 0600, 4095, 0xFFFFF);
    EXPECT_EQ(code(), 0u);
    const std::unique_ptr<i_dir::iterator> device(root->GetIterator(u"device"));
    EXPECT_EQ(device->DeviceMajor(), 4095u);
    EXPECT_EQ(device->DeviceMinor(), 0xFFFFFu);
  }
  EXPECT_NO_THROW(volume.Check()) << "nothing was half done";
}

struct Damage {
  const char* type;
  const char* script;
};

void PrintTo(const Damage& row, std::ostream* out) {
  *out << row.script;
}

class RemovingFromDamagedExtfsVolumes : public testing::TestWithParam<Damage> {};

TEST_P(RemovingFromDamagedExtfsVolumes, TellsOfIt) {
  // seq 9000 gives 43,893 bytes, or 43 blocks. That is more than the 12 direct ones of an ext2
  // inode, so f has the map block that some rows need. The attribute's 700 bytes go to a block of
  // their own. Without metadata_csum no checksum gives a poke away.
  ExtfsVolume volume(
      std::string("seq 9000 > file; head -c 700 /dev/urandom > value\n") +
      "make -b 1024 -O ^metadata_csum -t " + GetParam().type + " image 4M\n" +
      "printf 'write file f\nea_set -f value f user.a\n' | edit\n" +
      "first=$(show bmap f 0) attributes=$(show stat f | "
      "sed -n 's/.*File ACL: \\([0-9]*\\).*/\\1/p')\n"
      "poke() { printf $2 | dd of=image bs=1 seek=$(($1)) conv=notrunc status=none; }\n" +
      GetParam().script);
  const std::unique_ptr<rio_dir> root = volume.Mount();
  root->Remove(u"f");
  EXPECT_EQ(root->TakeError().Code(), 0x4000Du);
  EXPECT_TRUE(std::unique_ptr<ri_file>(root->Open(u"f", true))) << "it was looked at before";
}

// The scripts run after the test has set $first and $attributes. In the row for extents, 0x2F30A
// is the magic 0xF30A with a count of 2, and the second extent maps block 100 of the file, one
// block long, to $first, which the first extent has too.
constexpr Damage kDamages[] = {
    {"ext2", "echo freeb $first | edit"},
    {"ext4", "echo freeb $first | edit"},
    {"ext2", "echo sif f block[1] $first | edit"},    // a block twice
    {"ext2", "echo sif f block[IND] $first | edit"},  // data as a map
    {"ext2", "echo sif f block[1] 5000 | edit"},      // past the volume
    {"ext4",
     "printf 'sif f block[0] 0x2F30A\nsif f block[6] 100\nsif f block[7] 1\n'"
     "\"sif f block[8] $first\n\" | edit"},  // the same by extents
    {"ext2",
     "echo sif f block[1] $(show imap f | sed -n 's/.*block \\([0-9]*\\),.*/\\1/p') | "
     "edit"},                                   // in the inode table
    {"ext4", "poke $attributes*1024 X"},        // magic
    {"ext4", "poke $attributes*1024+4 '\\0'"},  // references
    {"ext4", "poke $attributes*1024+8 '\\2'"},  // blocks
};

INSTANTIATE_TEST_SUITE_P(, RemovingFromDamagedExtfsVolumes, testing::ValuesIn(kDamages));

TEST(ExtfsFailures, SpareVolumesWithDamagedBitmaps) {
  ExtfsVolume volume(R"(
make -t ext4 -b 1024 -O ^flex_bg image 4M
bitmap=$(dumpe2fs image 2> log | sed -n 's/.*Block bitmap at \([0-9]*\).*/\1/p' | head -1)
printf '\0' | dd of=image bs=1 seek=$((bitmap * 1024)) conv=notrunc status=none)");
  const std::unique_ptr<rio_dir> root = volume.Mount();
  // The zeroed byte shows the first eight blocks of the group as free, though the volume's own
  // structures lie there.
  root->CreateDir(u"d");
  EXPECT_EQ(root->TakeError().Code(), 0x4000Du);
  EXPECT_EQ(root->GetIterator(u"d"), nullptr);
}

}  // namespace
