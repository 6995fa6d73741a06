/*
 * Holds the driver's reading of HFS+ volumes against shell tools, its two ways to compare names
 * against a table, and its refusals against volumes with one damaged field. The scripts go through
 * RunHFSPlusTools, which can also be given the bytes of a volume as an image. The tests share no
 * state, and the damaged volumes are copies of one sound volume.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/names.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"

namespace {

// A volume made by a program that isn't ours. It lies on a CD image, which has other sectors.
TEST(HFSPlusVolumes, ShowWhatWasPutIn) {
  // The script cuts the HFS+ partition out of the CD image by the start and size that xorriso
  // reports, in blocks of 2048 bytes. What is expected comes from the tree itself: type, size and
  // path, with 0 as the size of all but plain files, then the checksums. The sed takes a number
  // out of the driver's list that find doesn't print. As diff comes last, a difference is the
  // failure of the script.
  EXPECT_NO_THROW(RunHFSPlusTools(R"(
    mkdir -p tree/boot/grub tree/many
    seq -f 'tree/many/a-name-that-fills-the-catalog-%g' 300 | xargs touch -d @1234567890
    seq 300000 >tree/boot/vmlinuz
    echo 'timeout=5' >tree/boot/grub/grub.cfg
    ln -s vmlinuz tree/boot/link
    touch tree/empty 'tree/Ключ' 'tree/ключи'
    xorriso -outdev cd -hfsplus on -map tree / -commit_eject all >log 2>&1
    set -- $(xorriso -indev cd -report_system_area plain 2>>log |
      sed -n 's/^APM start and size : *2 //p')
    dd if=cd of=volume bs=2048 skip=$1 count=$2 status=none
    {
      find tree -mindepth 1 \( -type f -printf '%y %s' -o -printf '%y 0' \) -printf ' %P\n' |
        LC_ALL=C sort -k 3
      cd tree
      find -type f -printf '%P\n' | LC_ALL=C sort | xargs -d '\n' sha256sum
      cd ..
    } >expected
    { volume list volume | sed -E 's/^(. [0-9]+) [0-9]+/\1/'; volume sums volume; } >shown
    diff expected shown >&2)"));
}

TEST(HFSPlusVolumes, ReadFilesThatMacOSCompressed) {
  HFSPlusVolume volume("2 compressed=1");
  // The files hold the output of seq, so their sizes can be counted. For 0 to 999 that is 10 lines
  // of 2 bytes, 90 of 3 and 900 of 4, or 3890.
  EXPECT_EQ(RunHFSPlusTools(R"(
      for name in chunks inline stored; do volume read image $name | sha256sum; done
      volume list image | cut -d' ' -f 2,4)",
                            volume.disk.bytes),
            RunHFSPlusTools(R"(
      for count in 40000 1000 100; do seq 0 $((count - 1)) | sha256sum; done
      echo 228890 chunks; echo 3890 inline; echo 3890 newer; echo 290 stored)"));
  // The root is gone after this line, and the file must still work. It opens and is listed with
  // its size, but reading it is refused.
  const std::unique_ptr<ri_file> newer(volume.Mount()->Open(u"newer", true));
  ASSERT_TRUE(newer);
  char byte;
  newer->Read(&byte, 1);
  EXPECT_EQ(newer->TakeError().Code(), Common::kNotSupported.code);
}

// The results wanted for a against b, which are compared as exact numbers and not just by their
// sign.
struct Order {
  const char16_t* a;
  const char16_t* b;
  int binary;
  int folding;
};

TEST(HFSPlusNames, AreOrderedByTheFormatsTable) {
  const Order kOrders[] = {
      {u"README", u"readme", -1, 0}, {u"B", u"a", -1, 1},     {u"ab", u"abc", -1, -1},
      {u"АРХИВ", u"архив", -1, 0},   {u"É", u"é", -1, -1},    {u"a\uFEFFb", u"ab", 1, 0},
      {u"a\u200D", u"a", 1, 0},      {u"\u2010", u"-", 1, 1}, {u"Ǆ", u"ǆ", -1, 0},
      {u"Ĳ", u"ĳ", -1, 0},           {u"Ĺ", u"ĺ", -1, -1},
  };
  for (const Order& order : kOrders) {
    const auto units = [](std::u16string_view name) {
      return std::vector<hfsplus::big_uint16_t>(name.begin(), name.end());
    };
    EXPECT_EQ(hfsplus::CompareNamesBinary(units(order.a), units(order.b)), order.binary);
    EXPECT_EQ(hfsplus::CompareNamesCaseFolding(units(order.a), units(order.b)), order.folding)
        << testing::PrintToString(order.a);
  }
  // It sorts last, except where capitals count.
  const hfsplus::big_uint16_t nothing[] = {hfsplus::big_uint16_t(0)};
  const hfsplus::big_uint16_t letter[] = {hfsplus::big_uint16_t(u'z')};
  EXPECT_EQ(hfsplus::CompareNamesCaseFolding(nothing, letter), 1);
}

// A code of 0 means that the volume is declined without an error, as one of another format.
struct Damage {
  const char* what;
  void (*damage)(HFSPlusVolume&);
  uint32_t code;
};

TEST(HFSPlusVolumes, AreRefusedForAReason) {
  const Damage kDamages[] = {
      {"another signature", [](HFSPlusVolume& volume) { volume.Header().signature = 0x4244; }, 0},
      {"larger than its partition",
       [](HFSPlusVolume& volume) { volume.Header().total_blocks += 1; },
       Common::kFileCorrupted.code},
      {"an extent outside",
       [](HFSPlusVolume& volume) {
         // So near to the end of 32 bits, the start plus a length of 16 blocks or more wraps
         // around to a small number.
         volume.Header().catalog_file.extents[0].start_block = 0xFFFFFFF0;
       },
       Common::kFileCorrupted.code},
      {"more nodes than bytes",
       [](HFSPlusVolume& volume) { volume.CatalogHeader().total_nodes = 0x7FFFFFFF; },
       Common::kFileCorrupted.code},
      {"a node size that doesn't exist",
       [](HFSPlusVolume& volume) { volume.CatalogHeader().node_size = 3000; },
       Common::kFileCorrupted.code},
  };
  const HFSPlusVolume sound("2");
  for (const Damage& damage : kDamages) {
    // A fresh copy, so that the damages don't add up.
    HFSPlusVolume volume = sound;
    damage.damage(volume);
    Common::Error reason;
    EXPECT_FALSE(volume.Mount(&reason)) << damage.what;
    EXPECT_EQ(reason.Code(), damage.code) << damage.what;
  }
}

}  // namespace
