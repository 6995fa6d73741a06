/*
 * Feeds small cpio archives to a RamdiskProcessor, edits them through requests and checks the
 * archive that Commit writes, or the code it fails with. Process does one such run from a string
 * to a string, with a callback that places the requests between Create and Commit, and
 * ProcessFailure wraps it to get the code. Results are compared as listings, as bytes, or by
 * letting the cpio command extract them. The inputs come from real commands through Archive, or
 * from Member, whose single header fields a test can then overwrite.
 */
#include "core/ramdisk/ramdisk_processor.h"

#include <gtest/gtest.h>

#include "core/file/memory_file.h"
#include "tests/core/ramdisk/archives.h"

namespace {

using LinuxEx::RamdiskProcessor;
using Simulated::RunCommand;

const std::string kTrailer = Member("TRAILER!!!");

// The default for Prepare: no requests, so the archive passes through as it is.
struct Ignore {
  void operator()(RamdiskProcessor&) const {}
};

// What a processor writes that a test has prepared.
template <typename Prepare = Ignore>
std::string Process(const std::string& archive, Prepare&& prepare = {},
                    bool add_directories = false) {
  buf_ifile<char> input(archive.data(), uint32_t(archive.size()));
  const std::unique_ptr<Common::MemoryFile> output(Common::CreateMemoryFile());
  const auto processor = RamdiskProcessor::Create(&input, output.get(), false);
  prepare(*processor);
  processor->Commit(add_directories, true);
  return std::string(output->GetData(), output->GetSize());
}

// Gives 0 when nothing fails, which lets tables hold good and bad archives side by side.
template <typename Prepare = Ignore>
uint32_t ProcessFailure(const std::string& archive, Prepare&& prepare = {}) {
  return FailureOf([&] { Process(archive, prepare); });
}

TEST(RamdiskProcessor, CopiesAnArchiveAsItIs) {
  const std::string archive = Archive(
      "mkdir -m 1700 etc && seq 100000 >etc/long && ln etc/long hard && echo a >a &&"
      "ln -s lib/c link && mkfifo pipe && chown 5:6 a && touch -d @1700000000 a etc");
  const std::string copy = Process(archive);
  EXPECT_EQ(List(copy), List(archive));
  // The copy ends with a trailer of its own, which is cut off before comparing. What is left must
  // be the archive's beginning byte for byte, so headers, times and owners are covered too, not
  // just what List shows.
  EXPECT_TRUE(archive.starts_with(copy.substr(0, copy.size() - kTrailer.size())));
}

TEST(RamdiskProcessor, ChangesAnArchive) {
  const std::string archive = Archive(
      "mkdir lib etc && echo a >lib/a.ko && echo b >lib/b.ko && echo c >lib/c && echo old >etc/x &&"
      "echo same >etc/y");
  const std::string changed = Process(archive, [](RamdiskProcessor& processor) {
    // The pattern takes both modules, and Keep then exempts a.ko, so only b.ko goes.
    processor.Remove("/lib/*.ko");
    processor.Keep("lib/a*.ko");
    // The name is reduced to etc/x and replaces the stored member. The new one isn't put in its
    // place: the listing shows it behind the members that were copied.
    processor.AddBuffer("./etc//x", "new one\n", 8);
    // Only the link's own name is normalized. Its target stays ../etc/x as given, which is why
    // reading lib/x afterwards yields "new one".
    processor.AddLnk("../etc/x", "lib/x");
  });
  EXPECT_EQ(List(changed),
            "drwxr-xr-x 0 etc\n"
            "-rw-r--r-- 5 etc/y\n"
            "drwxr-xr-x 0 lib\n"
            "-rw-r--r-- 2 lib/a.ko\n"
            "-rw-r--r-- 2 lib/c\n"
            "-rw-r--r-- 8 etc/x\n"
            "lrwxrwxrwx 8 lib/x -> ../etc/x\n");
  EXPECT_EQ(RunCommand("cpio --quiet -idm && cat lib/a.ko lib/c lib/x etc/y", changed),
            "a\nc\nnew one\nsame\n");
}

// Two joined archives may use the same inode numbers for different files.
TEST(RamdiskProcessor, KeepsTheDataOfFilesWithSeveralNames) {
  const std::string first = Archive(
      "mkdir d && echo data >d/a && ln d/a d/b && ln d/a d/c && ln d/a d/e && echo 3 >d/d &&"
      "touch empty && ln empty none");
  std::string second = first;
  // Renames d/a to x/a and so on, leaving the inode numbers equal to those of the first archive. A
  // replaced "d/" no longer matches, so searching again from the same position moves on.
  for (size_t at = 0; (at = second.find("d/", at)) != second.npos;) second[at] = 'x';
  // The new text has the same length, so the sizes in the header stay true.
  second.replace(second.find("data"), 4, "more");
  const std::string copy = Process(first + second, [](RamdiskProcessor& processor) {
    // Four names share one file. One is removed and one gets data of its own, so d/a and d/b must
    // keep "data" and a link count of 2, while the untouched x/a still has 4.
    processor.Remove("d/c");
    processor.AddBuffer("d/e", "new\n", 4);
  });
  EXPECT_EQ(RunCommand("cpio --quiet -id && grep -r . d x | sort && stat -c %h d/a x/a none", copy),
            "d/a:data\nd/b:data\nd/d:3\nd/e:new\n"
            "x/a:more\nx/b:more\nx/c:more\nx/d:3\nx/e:more\n"
            "2\n4\n2\n");
}

// As when the folders of an archive came from several volumes.
TEST(RamdiskProcessor, KeepsFilesApartThatHaveTheSameNumberOnTwoDevices) {
  // Header numbers are eight hex digits each, and the indexes 13, 45 and 69 hit the last digit of
  // the inode, the link count and the device. Setting one character is therefore enough for a
  // small number.
  const auto name = [](const std::string& name, char device, char inode, const char* data = "") {
    std::string member = Member(name, data);
    member[13] = inode;
    member[45] = '2';  // names
    member[69] = device;
    return member;
  };
  // Only the second name of each pair carries data, so the first must find its partner. The a and
  // b files share inode 7 and differ by device, while a and c share the device and differ by
  // inode: both numbers are needed to tell files apart.
  const std::string archive = name("a1", '0', '7') + name("b1", '8', '7') + name("c1", '0', '1') +
                              name("a2", '0', '7', "a\n") + name("b2", '8', '7', "b\n") +
                              name("c2", '0', '1', "c\n") + kTrailer;
  EXPECT_EQ(RunCommand("cpio --quiet -id && grep . [abc]? && stat -c %h [abc]?", Process(archive)),
            "a1:a\na2:a\nb1:b\nb2:b\nc1:c\nc2:c\n2\n2\n2\n2\n2\n2\n");
}

TEST(RamdiskProcessor, AddsOnlyMissingDirectories) {
  const std::string archive =
      Archive("mkdir -m 1777 tmp && mkdir -p usr/lib old && ln -s usr/lib lib");
  const auto add = [](RamdiskProcessor& processor) {
    // Each name tests another kind of parent. tmp exists and must keep its mode 1777, with only
    // tmp/new added. lib is a link, so no directory may take its place and x ends up in usr/lib.
    // old was removed and has to be made again for old/x.
    processor.Remove("old");
    for (const char* name : {"tmp/new/x", "lib/x", "old/x"}) processor.AddBuffer(name, "", 0);
  };
  EXPECT_EQ(RunCommand("cpio --quiet -id && find lib old tmp usr -printf '%M %p\n' | sort -k 2",
                       Process(archive, add, true)),
            "lrwxrwxrwx lib\n"
            "drwxr-xr-x old\n"
            "-rw-r--r-- old/x\n"
            "drwxrwxrwt tmp\n"
            "drwxr-xr-x tmp/new\n"
            "-rw-r--r-- tmp/new/x\n"
            "drwxr-xr-x usr\n"
            "drwxr-xr-x usr/lib\n"
            "-rw-r--r-- usr/lib/x\n");
}

TEST(RamdiskProcessor, ReadsArchivesBehindEachOther) {
  // Also checks that a stored name is normalized: ./b/../c comes out as c.
  const std::string first = Member("a") + kTrailer, second = Member("./b/../c", "data") + kTrailer;
  // Zeros between or behind archives are accepted in multiples of four, with 508 as a longer run.
  // The inner trailer vanishes, and the result has one at its end.
  for (const size_t zeros : {0, 4, 508}) {
    EXPECT_EQ(List(Process(first + std::string(zeros, '\0') + second)),
              List(Member("a") + Member("c", "data") + kTrailer));
    EXPECT_EQ(List(Process(first + std::string(zeros, '\0'))), List(first));
  }
  // 510 leaves a remainder of 2 when divided by 4, so it is refused just like 1, 2 and 3.
  for (const size_t zeros : {1, 2, 3, 510}) {
    EXPECT_EQ(ProcessFailure(first + std::string(zeros, '\0') + second), 0x4000Du);
    EXPECT_EQ(ProcessFailure(first + std::string(zeros, '\0')), 0x4000Du);
  }
  // Something other than an archive or zeros behind a trailer is an error, even if it is an
  // archive in compressed form.
  EXPECT_EQ(ProcessFailure(first + RunCommand("gzip", second)), 0x4000Du);
  EXPECT_EQ(List(Process("")), "");
  // The names "." and "" are treated alike, and input that ends without a trailer is accepted.
  EXPECT_EQ(Process(Member(".") + Member("b")), Process(Member("") + Member("b")));
}

TEST(RamdiskProcessor, RefusesDamage) {
  // Overwrites bytes of a sound archive. The header takes offsets 0 to 109, the name 110 to 113,
  // its end mark 114, one filling zero 115 and the data 116 to 119. The cut archives further down
  // use the same offsets.
  const auto change = [](size_t at, const std::string& bytes) {
    return Member("name", "data").replace(at, bytes.size(), bytes) + kTrailer;
  };
  // The header begins with this character anyway, so nothing changes and the archive serves as the
  // sound one.
  const std::string whole = change(0, "0");
  EXPECT_EQ(ProcessFailure(whole), 0u);
  const struct {
    const char* what;
    // The longest accepted name has 4095 bytes, 4096 with its zero. "long data" ends at offset
    // 125, so cutting at 124 loses one byte, and a single "d" needs three filling zeros, of which
    // a cut at 119 leaves two.
    std::string archive;
    uint32_t code;
  } cases[] = {
      {"the variant with checksums", change(5, "2"), 0x4000D},
      {"no number", change(54, "G"), 0x4000D},
      {"a number that isn't used", change(62, "G"), 0},
      {"letters of either case", change(30, "0000AbcD"), 0},
      {"an unknown type", change(14, "00000000"), 0x4000D},
      {"no name", change(94, "00000000"), 0x4000D},
      {"a name without its end", change(114, "s"), 0x4000D},
      {"a zero in the name", change(111, std::string(1, '\0')), 0x4000D},
      {"a name of 4 GiB", change(94, "ffffffff"), 0x4000D},
      {"a name that no kernel takes", Member(std::string(4096, 'n')), 0x4000D},
      {"the longest name", Member(std::string(4095, 'n')), 0},
      {"a trailer with data", Member("TRAILER!!!", "data"), 0x4000D},
      {"a trailer of no type", Member("TRAILER!!!", "", 0), 0},
      {"a link instead of a trailer", Member("TRAILER!!!", "", 0120777), 0x4000D},
      {"a cut header", whole.substr(0, 109), 0x4000D},
      {"a cut name", whole.substr(0, 112), 0x40002},
      {"a name without all its zeros", whole.substr(0, 115), 0x40002},
      {"missing data", whole.substr(0, 116), 0x4000D},
      {"cut data", Member("name", "long data").substr(0, 124), 0x4000D},
      {"data without all their zeros", Member("name", "d").substr(0, 119), 0x40002},
  };
  for (const auto& row : cases) EXPECT_EQ(ProcessFailure(row.archive), row.code) << row.what;
}

TEST(RamdiskProcessor, MatchesPatterns) {
  const struct {
    const char* pattern;
    // A star also matches slashes and the empty string. The parts around stars may not overlap:
    // "ab*b" fails on "ab" because its only b is already used by the start, and "a*bc*c" fails on
    // "abc" because bc has used up the c.
    const char* name;
    bool matches;
  } cases[] = {
      {"ab", "ab", true},    {"ab", "abc", false},     {"*", "a/b", true},
      {"a*", "abc", true},   {"a*", "ba", false},      {"*c", "abc", true},
      {"*c", "cb", false},   {"a*b*c", "a/b/c", true}, {"a*b*c", "acb", false},
      {"ab*b", "ab", false}, {"ab*b", "abb", true},    {"a*bc*c", "abc", false},
      {"a**c", "ac", true},  {"*b*b*", "ab", false},
  };
  for (const auto& row : cases) {
    const std::string left = Process(
        Member(row.name), [&](RamdiskProcessor& processor) { processor.Remove(row.pattern); });
    // The archive has one member, so an empty listing means that the pattern removed it.
    EXPECT_EQ(List(left) == "", row.matches) << row.pattern << " " << row.name;
  }
}

TEST(RamdiskProcessor, ShowsAFilterEveryMemberAsItIsStored) {
  struct Filter : LinuxEx::InputFilter {
    explicit Filter(std::string& names) : names(names) {}
    // An error returned here ends the run and becomes its result. That is why "b" never appears
    // among the names, although the trailer of the first archive does, and names arrive before
    // they are normalized.
    Common::Error operator()(const LinuxEx::Node& node) override {
      names += node.name + "\n";
      return node.name == "./refused" ? Common::Error({}, 42) : Common::NoError;
    }
    // A reference, since the processor takes ownership of the filter and the test still needs the
    // names afterwards.
    std::string& names;
  };
  std::string names;
  const auto filter = [&](RamdiskProcessor& processor) {
    processor.SetFilter(std::make_unique<Filter>(names));
  };
  EXPECT_EQ(ProcessFailure(Member("/a") + kTrailer + Member("./refused") + Member("b"), filter),
            42u);
  EXPECT_EQ(names, "/a\nTRAILER!!!\n./refused\n");
}

TEST(RamdiskProcessor, ExtractsDataAndReportsAFullTarget) {
  // Takes so many bytes and then no more.
  struct SmallFile : ro_file {
    using o_file::Write;
    // Reports a short count instead of throwing, so the caller has to notice that less was taken
    // than offered.
    void Write(const void* from, uint32_t count, uint32_t* written) override {
      *written = std::min<uint32_t>(count, room - data.size());
      data.append(static_cast<const char*>(from), *written);
    }
    // Forgets the old content. The target begins with "earlier", so the expected "data of b" shows
    // that extraction rewinds before it writes.
    uint64_t Seek(uint64_t) override {
      data.clear();
      return 0;
    }
    uint64_t SeekCur(int64_t) override { return 0; }
    uint64_t SeekEnd(int64_t) override { return 0; }
    void Truncate(uint64_t) override {}
    std::string data = "earlier";
    // Exactly the length of "data of b". With 8 the last byte finds no room and the run fails.
    uint32_t room = 9;
  } target;
  const std::string archive = Member("a", "data of a") + Member("b", "data of b") + kTrailer;
  const auto extract = [&](RamdiskProcessor& processor) {
    // Removing a member from the output doesn't keep it from being extracted.
    processor.Remove("b");
    processor.Extract("./b", &target);
  };
  EXPECT_EQ(List(Process(archive, extract)), List(Member("a", "data of a") + kTrailer));
  EXPECT_EQ(target.data, "data of b");
  target.room = 8;
  EXPECT_EQ(ProcessFailure(archive, extract), 0x40004u);
}

TEST(RamdiskProcessor, RefusesRequestsWithoutAnArchive) {
  const auto processor = RamdiskProcessor::Create(nullptr, nullptr, false);
  processor->Commit(false, false);
  // The name reduces to nothing and is refused at once, whereas "a" is a valid request that fails
  // only at Commit, when there is no archive to apply it to.
  EXPECT_EQ(FailureOf([&] { processor->Remove("a/.."); }), 0x4001Fu);
  processor->Remove("a");
  EXPECT_EQ(FailureOf([&] { processor->Commit(false, false); }), 0x40001u);
}

}  // namespace
