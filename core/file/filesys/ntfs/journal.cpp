/*
 * Reads the restart pages at the head of a volume's journal, tells whether a replay is still due,
 * and clears the numbers that could ask for one. The constructor probes for pages, and ReadPage
 * keeps those that pass CheckHeader, UnpatchRecord and CheckArea, in this order. IsDone and Reset
 * then go by the page with the highest current_lsn. They walk its clients with the same function
 * that checked them.
 */
#include "core/file/filesys/ntfs/journal.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/file/filesys/ntfs/checks.h"
#include "core/file/filesys/ntfs/journal_format.h"
#include "core/file/filesys/ntfs/update_sequence.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/journal"};

constexpr uint32_t kSector = 512;
constexpr uint32_t kMaxPageSize = 65536;
constexpr uint32_t kOldClientsOffset = 0x28;  // before version 1.1

using PageBytes = std::vector<uint8_t>;

const RestartPage& HeaderOf(const PageBytes& page) {
  return At<RestartPage>(page, 0, kHere.At());
}

const RestartArea& AreaOf(const PageBytes& page) {
  return At<RestartArea>(page, HeaderOf(page).area_offset, kHere.At());
}

bool IsOld(const RestartPage& page) {
  return page.major_version == 1 && page.minor_version == 0;
}

// The result counts from the start of the restart area, not of the page.
uint32_t ClientsOffset(const PageBytes& page) {
  return IsOld(HeaderOf(page)) ? kOldClientsOffset : uint32_t(AreaOf(page).clients_offset);
}

// Calls `visit` with each client in use, or raises "The file is corrupted.".
template <class Visit>
void ForEachClient(const PageBytes& page, Visit&& visit) {
  const RestartArea& area = AreaOf(page);
  const uint32_t start = HeaderOf(page).area_offset + ClientsOffset(page);
  // A sound list has no more steps than there are clients. Without the count, a list that leads
  // back into itself would never end.
  uint32_t steps = 0;
  for (uint16_t i = area.first_in_use; i != kNoClient;) {
    Require(i < area.clients && ++steps <= area.clients, kHere.At());
    const auto& client = At<LogClient>(page, start + i * sizeof(LogClient), kHere.At());
    visit(client);
    i = client.next;
  }
}

bool IsPageSize(uint32_t size) {
  return std::has_single_bit(size) && size >= kSector && size <= kMaxPageSize;
}

// Works on the first 30 bytes alone, since ReadPage needs a sound page size before it can read the
// rest.
void CheckHeader(const RestartPage& page, uint64_t position) {
  Require(IsPageSize(page.system_page_size) && IsPageSize(page.log_page_size), kHere.At());
  Require(position == 0 || position == page.system_page_size, kHere.At());
  Require(page.area_offset % 8 == 0 && page.area_offset <= page.system_page_size, kHere.At());
}

void CheckArea(const PageBytes& page) {
  const RestartPage& header = HeaderOf(page);
  const RestartArea& area = AreaOf(page);
  const uint32_t clients_end = ClientsOffset(page) + area.clients * sizeof(LogClient);
  Require(header.area_offset + clients_end <= page.size(), kHere.At());
  // The larger the file, the fewer bits of an LSN are left for the sequence number: with 64 MiB,
  // or 2^26 bytes, the bit width is 27, and 67 - 27 = 40.
  Require(area.sequence_number_bits == 67 - uint32_t(std::bit_width(uint64_t(area.file_size))),
          kHere.At());
  if (!IsOld(header)) {
    Require(header.area_offset + area.length <= page.size() && clients_end <= area.length,
            kHere.At());
  }
  // The visitor does nothing; what counts are the checks of ForEachClient on the way.
  ForEachClient(page, [](const LogClient&) {});
}

}  // namespace

// Looks for the restart pages. A copy stands at the start, and another where the first one's page
// ends.
Journal::Journal(AttributeRef data) : data_(std::move(data)) {
  uint64_t next;
  for (uint64_t position = 0; position < data_->Size() && !checked_; position = next) {
    // Goes through 0, 512, 1024, 2048 and so on, and so meets the second copy at whatever page
    // size IsPageSize allows.
    next = position ? 2 * position : kSector;
    uint8_t start[kSector] = {};
    data_->Read(position, sizeof(start), start);
    // Sectors full of 0xFF don't count as use; if there is nothing else, empty_ stays true.
    if (std::ranges::all_of(start, [](uint8_t byte) { return byte == 0xFF; })) continue;
    empty_ = false;
    if (memcmp(start, "RCRD", 4) == 0) return;
    // The mark of a disk check counts only if no sound restart page came before it.
    if (memcmp(start, "CHKD", 4) == 0) checked_ = pages_.empty();
    if (memcmp(start, "RSTR", 4) == 0) ReadPage(position);
  }
}

// Keeps the restart page that lies there if it's sound.
void Journal::ReadPage(uint64_t position) {
  try {
    PageBytes bytes(sizeof(RestartPage));
    data_->Read(position, uint32_t(bytes.size()), bytes.data());
    CheckHeader(HeaderOf(bytes), position);
    bytes.resize(HeaderOf(bytes).system_page_size);
    Require(data_->Read(position, uint32_t(bytes.size()), bytes.data()) == bytes.size(),
            kHere.At());
    // Has to come before CheckArea, as the ends of the sectors hold the update sequence number
    // until then.
    UnpatchRecord(bytes, sizeof(RestartPage));
    CheckArea(bytes);
    pages_.push_back({position, std::move(bytes)});
  } catch (const Common::Error& error) {
    // A damaged page is left out, and the other copy may still do.
    if (error.Code() != Common::kFileCorrupted.code) throw;
  }
}

// Needs at least one page. Of equal numbers, the first page wins.
const Journal::Page& Journal::Newest() const {
  return *std::ranges::max_element(
      pages_, {}, [](const Page& page) { return uint64_t(AreaOf(page.bytes).current_lsn); });
}

bool Journal::IsDone() const {
  if (empty_ || checked_) return true;
  // Something is there but no sound page tells what, so a replay has to be assumed. The same goes
  // for other major versions below.
  if (pages_.empty()) return false;
  const PageBytes& page = Newest().bytes;
  if (HeaderOf(page).major_version != 1) return false;
  if (AreaOf(page).flags & kCleanlyUnmounted) return true;
  bool done = true;
  ForEachClient(page, [&](const LogClient& client) {
    done &= client.oldest_lsn == 0 && client.restart_lsn == 0;
  });
  return done;
}

// Past IsDone, a client can have numbers other than 0 only if the page is flagged as cleanly
// unmounted.
void Journal::Reset() {
  if (empty_ || checked_ || !IsDone()) return;
  PageBytes page = Newest().bytes;
  // The bytes belong to the local copy, which isn't const, so they may be changed through the
  // cast.
  auto& area = const_cast<RestartArea&>(AreaOf(page));
  bool changed = false;
  ForEachClient(page, [&](const LogClient& client) {
    constexpr char16_t kName[] = u"NTFS";
    const uint64_t oldest = std::min(client.oldest_lsn, client.restart_lsn);
    if (client.name_size != 8 || memcmp(client.name, kName, 8) != 0) return;
    if (client.oldest_lsn == 0 && client.restart_lsn == 0) return;
    // With 500 as the oldest and 700 as the restart number, current_lsn becomes 500. If one of
    // them is 0, it stays.
    if (oldest) area.current_lsn = oldest;
    auto& reset = const_cast<LogClient&>(client);
    reset.oldest_lsn = 0;
    reset.restart_lsn = 0;
    changed = true;
  });
  if (!changed) return;
  // Both copies are written, since the other one would count now if its number is higher.
  PatchRecord(page);
  for (const Page& copy : pages_) data_->Write(copy.position, page);
}

}  // namespace ntfs
