#include "core/file/filesys/ntfs/file_layout.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "core/file/filesys/ntfs/driver.h"
#include "core/file/filesys/ntfs/mft.h"
#include "core/file/filesys/ntfs/write_order.h"

namespace ntfs {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/ntfs/file_layout"};

uint32_t ListEntrySize(const AttributeHeader& attribute) {
  return (sizeof(AttributeListEntry) + 2u * attribute.name_length + 7) / 8 * 8;
}

}  // namespace

FileLayout::FileLayout(const Placement& placement, BaseFileRecord& file)
    : placement_(placement), file_(file), driver_(file.Driver()) {
  for (const auto& [key, entry] : file.attributes_) {
    // A change writes one list of attributes, into the room for the first one.
    Require(key.first != kAttributeList || (key.second.empty() && entry.places.size() == 1),
            kHere.At());
    for (const BaseFileRecord::Place& place : entry.places) {
      const AttributeHeader& header = file.GetAttributeRecord(key, place);
      const auto* start = reinterpret_cast<const uint8_t*>(&header);
      parts_.push_back({place.record, true, AttributeRecord(start, start + header.length)});
    }
  }
  records_ = file.extensions_;
  records_[file.Number()] = file.base_;
}

FileLayout::~FileLayout() {
  try {
    driver_.FreeClusters(taken_);
    for (const uint64_t record : new_records_) driver_.Table().GiveBack(record);
  } catch (const Common::Error& error) {
    driver_.KeepFailure(error);
  }
}

void FileLayout::Replace(uint32_t type, const std::u16string& name, size_t kept,
                         std::vector<AttributeRecord> records) {
  const auto matches = [&](const Part& part) {
    return part.Type() == type && GetAttributeName(AttributeOf(part.bytes)) == name;
  };
  auto record = records.begin();
  std::erase_if(parts_, [&](Part& part) {
    if (!matches(part)) return false;
    if (kept) {
      --kept;
      return false;
    }
    if (record == records.end()) return true;
    reinterpret_cast<AttributeHeader&>(*record->data()).instance = AttributeOf(part.bytes).instance;
    part.bytes = std::move(*record++);
    return false;
  });
  for (; record != records.end(); ++record) {
    const bool goes_on = LowestVcnOf(AttributeOf(*record)) != 0;
    parts_.push_back({goes_on ? kNowhere : file_.Number(), false, std::move(*record)});
  }
}

FileLayout::Part& FileLayout::FindFirst(uint32_t type, const std::u16string& name) {
  for (Part& part : parts_) {
    const AttributeHeader& header = AttributeOf(part.bytes);
    if (header.type == type && LowestVcnOf(header) == 0 && GetAttributeName(header) == name) {
      return part;
    }
  }
  throw Common::Error(kHere.At(), Common::kFileCorrupted);
}

AttributeRecord& FileLayout::First(uint32_t type, const std::u16string& name) {
  return FindFirst(type, name).bytes;
}

void FileLayout::SetValue(uint32_t type, const std::u16string& name,
                          const std::vector<uint8_t>& value) {
  Part& part = FindFirst(type, name);
  if (part.IsResident()) return Replace(type, name, 0, {MakeResident(type, name, 0, value)});
  RenewClusters(part, value.size());
  values_[{type, name}] = value;
}

void FileLayout::MoveToClusters(uint32_t type, const std::u16string& name) {
  MoveToClusters(FindFirst(type, name));
}

void FileLayout::SetFileNames(const std::vector<std::vector<uint8_t>>& names) {
  std::vector<AttributeRecord> records;
  for (const std::vector<uint8_t>& name : names) {
    records.push_back(MakeResident(kFileName, {}, 0, name));
  }
  Replace(kFileName, {}, 0, std::move(records));
  reinterpret_cast<RecordHeader&>(*records_[file_.Number()].data()).links = uint16_t(names.size());
}

// A power cut would tear records and index blocks that lie in several pieces. Only index blocks may
// do so where nothing else is free, nor waits to become free: they rarely change where they lie.
std::vector<Run> FileLayout::TakeClusters(uint64_t count, uint64_t least, uint32_t block_size) {
  const auto count_all = [](const std::vector<Run>& runs) {
    uint64_t sum = 0;
    for (const Run& run : runs) sum += run.length;
    return sum;
  };
  const uint64_t piece = driver_.ClustersOf(IsMft() ? driver_.RecordSize() : block_size);
  std::vector<Run> runs = driver_.FindClusters(count, piece);
  const bool may_be_torn =
      piece > 1 && !IsMft() && !driver_.IsFreedLater(kFreedClusters, 0, driver_.ClusterCount());
  if (count_all(runs) < least && may_be_torn) runs = driver_.FindClusters(count, 1);
  if (count_all(runs) < least) throw Common::Error(kHere.At(), Common::kDiskFull);
  taken_.insert(taken_.end(), runs.begin(), runs.end());
  driver_.TakeClusters(runs);
  return runs;
}

void FileLayout::FreeLater(const std::vector<Run>& runs) {
  driver_.PlanToFree(freed_, runs);
}

// Reads the runs of the first part of a value.
RunList FileLayout::RunsOf(const Part& part) const {
  const NonresidentHeader& header = NonresidentOf(part.bytes);
  RunList runs;
  runs.Decode(MappingPairsOf(header), header.highest_vcn + 1, driver_.ClusterCount());
  return runs;
}

bool FileLayout::IsMft() const {
  return file_.Number() == kMftRecord;
}

uint32_t FileLayout::Capacity(uint64_t record) const {
  const RecordBytes& bytes = records_.at(record);
  return uint32_t(bytes.size()) - HeaderOf(bytes).first_attribute - sizeof(kRecordEnd);
}

FileLayout::Usage FileLayout::CountUsage() const {
  Usage usage;
  for (const auto& [record, bytes] : records_) usage[record] = 0;
  for (const Part& part : parts_) {
    if (part.record != kNowhere) usage[part.record] += part.Length();
  }
  return usage;
}

void FileLayout::Place() {
  ReturnList();
  for (Part& part : parts_) {
    if (part.record == kNowhere) part.record = FindRoom(part);
  }
  while (true) {
    SizeList();
    const Usage usage = CountUsage();
    const auto full = std::ranges::find_if(
        usage, [&](const auto& record) { return record.second > Capacity(record.first); });
    if (full == usage.end()) return;
    Relieve(full->first);
  }
}

// A small list of attributes that another system has moved to clusters comes back: there each
// change would need others, which a full disk hasn't. Where nothing else can be had it stays, since
// what makes room for it may need a further record.
void FileLayout::ReturnList() {
  const auto list = std::ranges::find(parts_, uint32_t(kAttributeList), &Part::Type);
  if (IsMft() || placement_.IsInPlace(file_)) return;
  if (list == parts_.end() || list->IsResident()) return;
  if (NonresidentOf(list->bytes).size > driver_.RecordSize() / 4) return;
  FreeLater(RunsOf(*list).Runs());
  Replace(kAttributeList, {}, 0, {MakeResident(kAttributeList, {}, 0, {})});
}

// Makes room for the list of attributes, which files in several records have in the first one. What
// it holds is only known at the end, but not its size.
void FileLayout::SizeList() {
  uint32_t size = 0;
  bool in_several = false;
  Part* list = nullptr;
  for (Part& part : parts_) {
    if (part.Type() == kAttributeList) {
      list = &part;
    } else {
      size += ListEntrySize(AttributeOf(part.bytes));
      in_several |= part.record != file_.Number();
    }
  }
  if (!list && !in_several) return;
  if (size > kMaxAttributeListSize) throw Common::Error(kHere.At(), Common::kDiskFull);
  if (!list) {
    parts_.push_back({file_.Number(), false, MakeResident(kAttributeList, {}, 0, {})});
    list = &parts_.back();
  }
  if (list->IsResident()) {
    if (ResidentValueOf(list->bytes).size() == size) return;
    const uint16_t instance = AttributeOf(list->bytes).instance;
    list->bytes = MakeResident(kAttributeList, {}, 0, std::vector<uint8_t>(size));
    reinterpret_cast<AttributeHeader&>(*list->bytes.data()).instance = instance;
    return;
  }
  RenewClusters(*list, size);
}

// Moves one attribute out of a record that is too full: a large one if there is one.
void FileLayout::Relieve(uint64_t record) {
  std::vector<Part*> parts;
  for (Part& part : parts_) {
    if (part.record == record) parts.push_back(&part);
  }
  std::ranges::stable_sort(parts, std::ranges::greater(), &Part::Length);
  const uint32_t large = driver_.RecordSize() * 5 / 16;
  for (Part* part : parts) {
    if (part->Length() < large) break;
    if (part->IsResident()) {
      if (!driver_.MayLeaveRecord(part->Type())) continue;
      return MoveToClusters(*part);
    }
    if (part->Type() != kAttributeList && Move(*part)) return;
  }
  for (Part* part : parts) {
    if (part->Type() > kAttributeList && Move(*part)) return;
  }
  for (Part* part : parts) {
    if (part->Type() == kAttributeList && part->IsResident()) return MoveToClusters(*part);
  }
  throw Common::Error(kHere.At(), Common::kDiskFull);
}

// Moves a part to another record, and returns whether it may lie there. The master file table
// describes itself: its own parts can't lie just anywhere.
bool FileLayout::Move(Part& part) {
  if (IsMft()) {
    if (part.Type() == kData && part.record == kMftRecord) {
      if (part.IsResident()) return false;  // a named stream
      const uint64_t end = NonresidentOf(part.bytes).highest_vcn + 1;
      if (end <= driver_.ClustersOf(kFirstUserRecord * driver_.RecordSize())) return false;
      SplitMftData(part);
      return true;
    }
    if (part.Type() != kBitmap && part.Type() != kFileName) return false;
  }
  part.record = FindRoom(part);
  part.numbered = false;
  return true;
}

// Parts the runs of the master file table, so that its first records stay where they can be found
// without the others.
void FileLayout::SplitMftData(Part& part) {
  const uint64_t kept = driver_.ClustersOf(kFirstUserRecord * driver_.RecordSize());
  const NonresidentHeader old = NonresidentOf(part.bytes);
  const uint64_t end = old.highest_vcn + 1;
  RunList runs = RunsOf(part);
  uint64_t vcn = kept;
  const AttributeRecord rest =
      MakeNonresident(kData, {}, old.flags, kept, end, runs.Encode(vcn, ~size_t(0)));
  runs.Cut(kept);
  vcn = 0;
  part.bytes = MakeNonresident(kData, {}, old.flags, 0, kept, runs.Encode(vcn, ~size_t(0)));
  NonresidentHeader& header = NonresidentOf(part.bytes);
  header.instance = old.instance;
  header.allocated = old.allocated;
  header.size = old.size;
  header.initialized = old.initialized;
  // Of all records that can tell of the rest, it's the only one that is found without it.
  if (!records_.contains(kMftExtensionRecord)) TakeRecord();
  parts_.push_back({kMftExtensionRecord, false, rest});
}

// Finds another record for a part than the first one, and than its present one.
uint64_t FileLayout::FindRoom(const Part& part) {
  for (const auto& [record, used] : CountUsage()) {
    if (record != file_.Number() && record != part.record &&
        used + part.Length() <= Capacity(record)) {
      return record;
    }
  }
  const uint64_t record = TakeRecord();
  if (part.Length() > Capacity(record)) throw Common::Error(kHere.At(), Common::kDiskFull);
  return record;
}

uint64_t FileLayout::TakeRecord() {
  const bool is_first = !records_.contains(kMftExtensionRecord);
  new_records_.reserve(new_records_.size() + 1);  // so that what is taken is given back for sure
  auto [number, image] = driver_.Table().Take(IsMft(), is_first);
  new_records_.push_back(number);
  reinterpret_cast<RecordHeader&>(*image.data()).base_record = file_.GetFileReference();
  records_[number] = std::move(image);
  return number;
}

// Moves a part's value from its record to clusters. Whatever the flags of a small value say, it is
// neither compressed nor has it holes.
void FileLayout::MoveToClusters(Part& part) {
  const Bytes value = ResidentValueOf(part.bytes);
  const uint64_t clusters = driver_.ClustersOf(value.size());
  RunList runs;
  for (const Run& run : TakeClusters(clusters, clusters)) runs.Append(run.lcn, run.length);
  driver_.WriteClusters(runs.Runs(), value, driver_.ClusterSize());
  SetRuns(part, runs, value.size());
}

void FileLayout::SetRuns(Part& part, const RunList& runs, uint64_t size) {
  const AttributeHeader& old = AttributeOf(part.bytes);
  uint64_t end = 0;
  const std::vector<uint8_t> pairs = runs.Encode(end, Capacity(file_.Number()));
  if (end < runs.End()) throw Common::Error(kHere.At(), Common::kDiskFull);
  AttributeRecord changed = MakeNonresident(old.type, GetAttributeName(old), 0, 0, end, pairs);
  NonresidentHeader& header = NonresidentOf(changed);
  header.instance = old.instance;
  header.allocated = end * driver_.ClusterSize();
  header.size = header.initialized = size;
  part.bytes = std::move(changed);
}

// Gives a value that changes other clusters: the disk leads to the old ones until the records are
// there, too. That's needed once between two flushes.
void FileLayout::RenewClusters(Part& part, uint64_t size) {
  RunList runs = RunsOf(part);
  if (!placement_.IsInPlace(file_) && !IsNew(runs)) {
    FreeLater(runs.Runs());
    runs = {};
  }
  const uint64_t clusters = driver_.ClustersOf(size);
  if (clusters > runs.End()) {
    const uint64_t missing = clusters - runs.End();
    for (const Run& run : TakeClusters(missing, missing)) runs.Append(run.lcn, run.length);
  }
  SetRuns(part, runs, size);
}

bool FileLayout::IsNew(const RunList& runs) const {
  if (runs.End() == 0) return true;
  const uint64_t first = runs.Find(0).lcn;
  if (std::ranges::count(taken_, first, &Run::lcn)) return true;
  const auto piece = driver_.FindBuffer(first * driver_.SectorsPerCluster());
  return piece && piece.Awaits(FileSystemDriver::kWriteFirst);
}

// Sorts the parts by type, name and place in the value, as both a record and the list want it.
void FileLayout::Sort() {
  std::ranges::stable_sort(parts_, [&](const Part& a, const Part& b) {
    const AttributeHeader& left = AttributeOf(a.bytes);
    const AttributeHeader& right = AttributeOf(b.bytes);
    if (left.type != right.type) return left.type < right.type;
    if (left.name_length || right.name_length) {
      const std::u16string left_name = GetAttributeName(left);
      const std::u16string right_name = GetAttributeName(right);
      for (const bool exact : {false, true}) {
        const int order = driver_.Upcase().Compare(left_name, right_name, exact);
        if (order) return order < 0;
      }
    }
    return LowestVcnOf(left) < LowestVcnOf(right);
  });
}

void FileLayout::NumberInstances() {
  std::map<uint64_t, std::set<uint16_t>> used;
  for (const Part& part : parts_) {
    if (part.numbered) used[part.record].insert(AttributeOf(part.bytes).instance);
  }
  for (Part& part : parts_) {
    if (part.numbered) continue;
    auto& record = reinterpret_cast<RecordHeader&>(*records_[part.record].data());
    uint16_t instance = record.next_instance;
    while (!used[part.record].insert(instance).second) ++instance;
    record.next_instance = uint16_t(instance + 1);
    reinterpret_cast<AttributeHeader&>(*part.bytes.data()).instance = instance;
    part.numbered = true;
  }
}

std::vector<uint8_t> FileLayout::MakeList() const {
  std::vector<uint8_t> list;
  for (const Part& part : parts_) {
    if (part.Type() == kAttributeList) continue;
    const AttributeHeader& header = AttributeOf(part.bytes);
    AttributeListEntry entry{};
    entry.type = header.type;
    entry.length = uint16_t(ListEntrySize(header));
    entry.name_length = header.name_length;
    entry.name_offset = sizeof(entry);
    entry.lowest_vcn = LowestVcnOf(header);
    entry.record = part.record | uint64_t(HeaderOf(records_.at(part.record)).sequence_number) << 48;
    entry.instance = header.instance;
    const size_t start = list.size();
    list.resize(start + entry.length);
    memcpy(&list[start], &entry, sizeof(entry));
    const std::u16string name = GetAttributeName(header);
    memcpy(list.data() + start + sizeof(entry), name.data(), 2 * name.size());
  }
  return list;
}

RecordBytes FileLayout::MakeImage(uint64_t record) const {
  RecordBytes image = records_.at(record);
  auto& header = reinterpret_cast<RecordHeader&>(*image.data());
  uint32_t offset = header.first_attribute;
  for (const Part& part : parts_) {
    if (part.record != record) continue;
    std::ranges::copy(part.bytes, image.begin() + offset);
    offset += part.Length();
  }
  const little_uint64_t end(kRecordEnd);
  std::fill(image.begin() + offset, image.end(), 0);
  memcpy(&image[offset], &end, sizeof(end));
  header.used = offset + sizeof(kRecordEnd);
  return image;
}

// Puts new records in the place of those that continue the first one and have changed: these stay
// as the disk knows them. Those of the master file table can't lie elsewhere.
void FileLayout::RenewRecords() {
  if (IsMft() || placement_.IsInPlace(file_)) return;
  std::vector<uint64_t> changed;
  for (const auto& [record, header] : records_) {
    const RecordBytes* const old = file_.FindRecordBytes(record);
    if (record == file_.Number() || !old || driver_.Table().IsNew(record)) continue;
    if (MakeImage(record) != *old) changed.push_back(record);
  }
  for (const uint64_t record : changed) {
    if (std::ranges::count(parts_, record, &Part::record) == 0) continue;
    const uint64_t renewed = TakeRecord();
    auto& header = reinterpret_cast<RecordHeader&>(*records_[renewed].data());
    header.next_instance = HeaderOf(records_[record]).next_instance;
    for (Part& part : parts_) {
      if (part.record == record) part.record = renewed;
    }
  }
}

// Writes the value to the clusters that the part tells.
void FileLayout::Write(JointWrite& write, const Part& part, Bytes value) {
  const uint32_t cluster_size = driver_.ClusterSize();
  const RunList runs = RunsOf(part);
  const WriteOrder order = IsNew(runs) ? FileSystemDriver::kWriteFirst : kWriteFreedBits;
  for (const Run& run : runs.Runs()) {
    for (uint64_t i = 0; i < run.length && !value.empty(); ++i) {
      const Bytes piece = value.first(std::min<size_t>(value.size(), cluster_size));
      const uint64_t block = (run.lcn + i) * driver_.SectorsPerCluster();
      write.Add(driver_.GetPiece(block, cluster_size, false), piece, order);
      value = value.subspan(piece.size());
    }
  }
}

void FileLayout::Prepare(JointWrite& write) {
  Place();
  Sort();
  NumberInstances();
  RenewRecords();
  const auto list = std::ranges::find(parts_, uint32_t(kAttributeList), &Part::Type);
  if (list != parts_.end()) {
    const std::vector<uint8_t> value = MakeList();
    if (list->IsResident()) {
      std::ranges::copy(
          value, list->bytes.begin() + (ResidentValueOf(list->bytes).data() - list->bytes.data()));
    } else {
      // A list that changes where it lies follows the records, and must suit the old ones too.
      if (!IsNew(RunsOf(*list))) {
        const AttributeRef old = file_.NeedAttribute(kAttributeList);
        const std::vector<uint8_t> longer = old->ReadAll(kMaxAttributeListSize);
        if (std::ranges::mismatch(value, longer).in1 != value.end()) {
          throw Common::Error(kHere.At(), Common::kDiskFull);
        }
      }
      Write(write, *list, value);
    }
  }
  for (const auto& [key, value] : values_) Write(write, FindFirst(key.first, key.second), value);
  for (const auto& [record, used] : CountUsage()) {
    if (IsEmptied(record, used)) continue;
    RecordBytes& image = records_[record] = MakeImage(record);
    const RecordBytes* old = file_.FindRecordBytes(record);
    if (!old || *old != image) driver_.Table().Add(write, record, image);
  }
}

// Tells whether the file gives the record up. The master file table keeps its own ones.
bool FileLayout::IsEmptied(uint64_t record, uint32_t used) const {
  return used == 0 && record != file_.Number() && !IsMft();
}

void FileLayout::Finish() {
  taken_.clear();
  new_records_.clear();
  std::vector<uint64_t> emptied;
  for (const auto& [record, used] : CountUsage()) {
    if (IsEmptied(record, used)) emptied.push_back(record);
  }
  for (const uint64_t record : emptied) records_.erase(record);
  std::vector<BaseFileRecord::StoredPart> stored;
  for (const Part& part : parts_) stored.push_back({part.record, &AttributeOf(part.bytes)});
  file_.TakeRecords(std::move(records_), stored);
  driver_.FreeClustersLater(std::move(freed_));
  for (const uint64_t record : emptied) driver_.FreeLater(kFreedRecords, record);
}

void FileLayout::Store() {
  JointWrite write;
  Prepare(write);
  driver_.Complete([&] {
    write.Write();
    Finish();
  });
}

}  // namespace ntfs
