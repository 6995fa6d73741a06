/*
 * Puts handmade restart pages into the journal of a volume in memory, mounts it and tries to
 * create a folder. The error code and the raw bytes then tell whether the driver refused the
 * change, kept the journal pages or emptied them. A second test lets an NTFS tool judge the same
 * disk before and after unmounting. What counts is on the disk, so each check comes after a flush
 * or after the root is gone.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cstring>

#include "core/file/filesys/ntfs/journal_format.h"
#include "tests/core/file/filesys/ntfs/ntfs_volume.h"
#include "tests/simulated/volume_access.h"

namespace {

using namespace ntfs;

constexpr uint32_t kPageSize = 4096;

// A restart page as Windows writes it, of a journal with one client.
struct Page {
  const char* magic = "RSTR";
  uint16_t major_version = 1;
  uint16_t minor_version = 1;
  bool idle = false;  // nobody uses the journal
  bool clean = false;
  bool torn = false;
  // With these defaults the client has changes to replay; a row sets both LSNs to 0 to say that
  // there are none.
  uint64_t oldest_lsn = 0x400010;
  uint64_t restart_lsn = 0x400020;
  uint64_t current_lsn = 0x400020;

  std::string Bytes() const {
    constexpr uint16_t kAreaOffset = 48;
    constexpr uint16_t kClientsOffset = 48;
    constexpr uint64_t kLogSize = 0x200000;
    std::string bytes(kPageSize, 0);
    const auto put = [&](size_t offset, const auto& structure) {
      memcpy(&bytes[offset], &structure, sizeof(structure));
    };
    RestartPage page{};
    memcpy(page.magic, magic, 4);
    page.update_sequence_offset = sizeof(page);
    page.update_sequence_count = kPageSize / 512 + 1;
    page.system_page_size = page.log_page_size = kPageSize;
    page.area_offset = kAreaOffset;
    page.major_version = major_version;
    page.minor_version = minor_version;
    put(0, page);
    RestartArea area{};
    area.current_lsn = current_lsn;
    area.clients = 1;
    // The one client record, number 0, is in just one of two lists: the free one if idle, else the
    // one in use.
    area.first_free = idle ? 0 : kNoClient;
    area.first_in_use = idle ? kNoClient : 0;
    area.flags = clean ? kCleanlyUnmounted : 0;
    // For 0x200000 the bit width is 22, which gives 45 bits and leaves 19 of the 64 in an LSN for
    // the place in the log.
    area.sequence_number_bits = 67 - std::bit_width(kLogSize);
    area.length = kClientsOffset + sizeof(LogClient);
    area.clients_offset = kClientsOffset;
    area.file_size = kLogSize;
    put(kAreaOffset, area);
    LogClient client{};
    client.oldest_lsn = oldest_lsn;
    client.restart_lsn = restart_lsn;
    client.previous = client.next = kNoClient;
    client.name_size = 8;
    memcpy(client.name, u"NTFS", 8);
    put(kAreaOffset + kClientsOffset, client);
    // Each sector of 512 bytes ends with the update sequence number, here 1. The eight values that
    // it displaced stay 0 in the array behind the number.
    for (size_t end = 510; end < bytes.size(); end += 512) bytes[end] = 1;
    // A number of 2 doesn't match the 1 at the sector ends, just as if part of the page had never
    // reached the disk.
    bytes[sizeof(page)] = torn ? 2 : 1;
    return bytes;
  }
};

// The LSNs of the client that the page at this place knows.
std::pair<uint64_t, uint64_t> ClientLsns(const std::string& disk, size_t page) {
  LogClient client;
  // The client lies at 48 + 48 = 96, the offset of the area plus that of the clients within it.
  memcpy(&client, &disk[page + 96], sizeof(client));
  return {client.oldest_lsn, client.restart_lsn};
}

// A volume whose journal still holds changes belongs to who must replay them.
TEST(NtfsJournal, DecidesWhetherTheVolumeMayBeChanged) {
  struct Row {
    const char* name;
    Page first;
    Page second;
    bool changed;
    // The change succeeds, yet both pages must keep every byte.
    bool stays = false;
  };
  // Where the pages differ, the intact one with the higher current LSN decides: 0x500000 beats
  // 0x400020, whether it allows the change or forbids it.
  const Row kRows[] = {
      {"in use", {}, {}, false},
      {"clean", {.clean = true}, {.clean = true}, true},
      {"idle", {.idle = true}, {.idle = true}, true, true},
      {"nothing to replay",
       {.oldest_lsn = 0, .restart_lsn = 0},
       {.oldest_lsn = 0, .restart_lsn = 0},
       true},
      {"version 2",
       {.major_version = 2, .minor_version = 0, .clean = true},
       {.major_version = 2, .minor_version = 0, .clean = true},
       false},
      {"both torn", {.clean = true, .torn = true}, {.clean = true, .torn = true}, false},
      {"first torn", {.torn = true}, {.clean = true}, true},
      {"second newer", {.clean = true}, {.current_lsn = 0x500000}, false},
      {"second newer and clean", {}, {.clean = true, .current_lsn = 0x500000}, true},
      {"checked", {.magic = "CHKD"}, {.magic = "CHKD"}, true, true},
  };
  const NtfsVolume fresh("make 4M -c 4096");
  // The journal of a new volume is filled with 0xFF, so the first run of two such pages is where
  // the restart pages belong.
  const size_t log = fresh.disk.bytes.find(std::string(2 * kPageSize, '\xFF'));
  ASSERT_NE(log, std::string::npos);
  for (const Row& row : kRows) {
    NtfsVolume volume = fresh;
    const std::string pages = row.first.Bytes() + row.second.Bytes();
    volume.disk.bytes.replace(log, pages.size(), pages);
    const std::string before = volume.disk.bytes;
    uint32_t code;
    {
      // The root must go before the disk is compared, as unmounting may still write.
      const std::unique_ptr<rio_dir> root = volume.Mount();
      root->CreateDir(u"new");
      code = root->TakeError().Code();
    }
    EXPECT_EQ(code, row.changed ? 0 : Common::kReadOnly.code) << row.name;
    if (!row.changed) {
      EXPECT_TRUE(volume.disk.bytes == before) << row.name;
    } else if (row.stays) {
      EXPECT_TRUE(volume.disk.bytes.substr(log, pages.size()) == pages) << row.name;
    } else {
      const std::pair<uint64_t, uint64_t> kNothing;
      EXPECT_EQ(ClientLsns(volume.disk.bytes, log + kPageSize), kNothing) << row.name;
      // Both pages lose their LSNs, except that a torn first page must not show zeros.
      EXPECT_EQ(ClientLsns(volume.disk.bytes, log) == kNothing, !row.first.torn) << row.name;
    }
  }
}

// Until it's unmounted, so that a power cut doesn't go unnoticed.
TEST(NtfsJournal, CountsTheVolumeAsDirtyMeanwhile) {
  NtfsVolume volume("make 4M -c 4096");
  // Prints how many lines announce a check, 1 or 0. Without "|| true" a count of 0 would end the
  // script as a failure, because grep then returns 1.
  const auto judge = [&] {
    return RunNtfsTools(
        "cat >v.img; ntfsresize -i v.img 2>&1 | grep -c 'scheduled for check' || true",
        volume.disk.bytes);
  };
  std::unique_ptr<rio_dir> root = volume.Mount();
  root->CreateDir(u"new");
  EXPECT_EQ(Simulated::Flush(*root), 0u);
  EXPECT_EQ(judge(), "1\n");
  root.reset();
  EXPECT_EQ(judge(), "0\n");
}

}  // namespace
