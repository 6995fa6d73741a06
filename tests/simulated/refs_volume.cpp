/*
 * Builds a ReFS volume image in memory from a list of files and folders, in the 1.x or 3.x layout
 * that the options choose. The builder turns the entries into records and places the files' data,
 * then writes the tables from the bottom up. Writing a node yields a reference, made of its
 * cluster numbers and a checksum, which the level above stores, so nothing below may change
 * afterwards. Checkpoints, superblocks and the boot sector come last, since they point at what is
 * already written. The finished pieces are kept by byte offset, and the volume answers reads from
 * them, with zeros in between.
 */
#include "tests/simulated/refs_volume.h"

#include <lz4.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <set>

#include "core/common/text.h"
#include "tests/simulated/command.h"
#include "tests/simulated/refs_tree.h"

namespace Simulated {
namespace {

// With clusters of 4096 bytes this makes 16384 clusters for each container, with those of 16384
// bytes it makes 4096.
constexpr uint64_t kContainerSize = 64 << 20;
constexpr uint64_t kRoot = 0x600;
constexpr uint64_t kMargin =
    16;  // clusters at both ends of a container, for the volume's own pages

// Bitwise reflected CRC of 32 or 64 bits: the low bit goes first, so the polynomial must be given
// reflected too. It starts from all ones and is inverted at the end. Dividing an unsigned number
// by 2 or 256 here is a shift to the right.
template <class T>
T Crc(const std::string& bytes, T polynomial) {
  T table[256];
  for (uint32_t i = 0; i < 256; ++i) {
    table[i] = i;
    for (int bit = 0; bit < 8; ++bit) table[i] = table[i] / 2 ^ (table[i] % 2 ? polynomial : 0);
  }
  T crc = T(-1);
  for (const char byte : bytes) crc = crc / 256 ^ table[uint8_t(crc ^ uint8_t(byte))];
  return T(~crc);
}

// Latin, Greek and Cyrillic letters, as far as names here have them.
char16_t Upper(char16_t unit) {
  // In these ranges a capital stands 32 below its small letter. The final sigma, 0x3C2, is left
  // out because no letter stands at 0x3A2. Letters such as ö stay as they are.
  if ((unit >= 'a' && unit <= 'z') || (unit >= 0x3B1 && unit <= 0x3C9 && unit != 0x3C2) ||
      (unit >= 0x430 && unit <= 0x44F)) {
    return unit - 32;
  }
  return unit;
}

std::u16string Upper(std::u16string text) {
  for (char16_t& unit : text) unit = Upper(unit);
  return text;
}

std::string ToBytes(const std::u16string& text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
}

std::string ToUtf8(const std::u16string& text) {
  std::string result;
  Common::Utf16ToUtf8(result, text.c_str());
  return result;
}

std::string Hex(uint64_t number) {
  char text[17];
  snprintf(text, sizeof(text), "%llx", (unsigned long long)number);
  return text;
}

// Milliseconds since 1970 become units of 100 nanoseconds since 1601: 11644473600000 ms lie
// between the two years, and each millisecond has 10000 units.
std::string Times(const RefsEntry& entry) {
  // Created, modified, changed, accessed: an hour apart.
  const uint64_t modified = uint64_t(entry.time + 11644473600000) * 10000;
  constexpr uint64_t kHour = 36000000000;
  return Join(modified - kHour, modified, modified + kHour, modified + 2 * kHour);
}

}  // namespace

uint32_t RefsCrc32c(const std::string& bytes) {
  return Crc<uint32_t>(bytes, 0x82F63B78);
}

uint64_t RefsCrc64(const std::string& bytes) {
  return Crc<uint64_t>(bytes, 0x9A6C9329AC4BC9B5);
}

// Good for a single Build: writing a folder moves its records out, and the lists for slabs only
// grow.
class RefsBuilder {
 public:
  // The fields are set in the order of their declaration, and the sizes rest on that:
  // cluster_size_ needs is_v1_, and the counts need cluster_size_. A volume of 512 MiB with
  // clusters of 4096 bytes has 131072 clusters in 8 containers. In 1.x the cluster size from the
  // options is ignored.
  RefsBuilder(RefsVolume& volume, const std::vector<RefsEntry>& entries, const RefsOptions& options)
      : volume_(volume),
        entries_(entries),
        options_(options),
        is_v1_(options.version == 1),
        cluster_size_(is_v1_ ? 16384 : options.cluster_size),
        cluster_count_(options.size / cluster_size_),
        per_container_(kContainerSize / cluster_size_),
        container_count_(options.size / kContainerSize),
        slab_data_(options.slabs.size()) {}

  // The order of steps matters. Files and folders fill records_ and the slabs, WriteSlabs leaves
  // the ranges that WriteContainerTable needs and the records for table 0xE, and an object table
  // can list only the tables that have a reference by then.
  void Build() {
    // The root is here from the start, so it gets a table even when there are no entries.
    std::set<uint64_t> folders{kRoot};
    for (const RefsEntry& entry : entries_) {
      if (entry.kind == RefsEntry::kFile || entry.kind == RefsEntry::kLink) {
        AddFile(entry);
      } else {
        // The number must be known before the folder's contents come, because FolderOf looks it up
        // by path.
        folders_[entry.path] = next_folder_;
        folders.insert(next_folder_);
        AddFolder(entry, next_folder_++);
      }
    }
    for (const uint64_t folder : folders) tables_[folder] = WriteFolder(folder);

    if (!is_v1_) {
      tables_[7] = WriteUpcaseTable();
      WriteSlabs();
    }
    // The volume table is written twice, and each object table takes the reference of its moment.
    // The two checkpoints thus share everything but this table, and the label shows which of them
    // a reader chose.
    tables_[0x500] = WriteVolumeTable(u"Older");
    const std::string older = WriteObjectTable();
    tables_[0x500] = WriteVolumeTable(u"Größe 3");
    const std::string newer = WriteObjectTable();
    const std::string containers = is_v1_ ? "" : WriteContainerTable();
    const std::string slab_index = is_v1_ ? "" : WriteTable(0xE, slab_records_);

    // The newer one first, or the older one would never be looked at.
    const uint64_t checkpoints[] = {cluster_count_ - 10, cluster_count_ - 8};
    WriteCheckpoint(0, checkpoints[0], 22, newer, containers, slab_index);
    WriteCheckpoint(1, checkpoints[1], 21, older, containers, slab_index);
    WriteSuperBlock(0, cluster_count_ - 3, checkpoints);
    WriteSuperBlock(1, cluster_count_ - 2, checkpoints);
    WriteBootSector();
  }

 private:
  using Records = std::vector<RefsRecord>;

  // --- Room. Clusters of 3.x have virtual numbers here: container k begins at 2k times its
  // clusters.

  uint64_t ToDisk(uint64_t cluster) const {
    if (is_v1_) return cluster;
    // The containers lie in reverse order, so that nobody reads right without their map.
    const uint64_t container = cluster / per_container_ / 2 - 2;
    return (container_count_ - 1 - container) * per_container_ + cluster % per_container_;
  }

  // Takes up to `wanted` clusters in one piece; less at the end of a container.
  uint64_t Take(uint64_t wanted, uint64_t* got = nullptr) {
    const uint64_t room = per_container_ - kMargin - next_;
    if (room == 0 || (!got && room < wanted)) {
      ++container_;
      next_ = kMargin;
      return Take(wanted, got);
    }
    if (container_ >= container_count_) throw std::runtime_error("the volume is full");
    const uint64_t first = next_;
    const uint64_t count = std::min(wanted, room);
    if (got) *got = count;
    next_ += count;
    // Container numbers start at 2 in 3.x, and the factor of 2 leaves a gap as long as a container
    // after each. No cluster handed out has the number 0, so 0 can mean that there is no place.
    return is_v1_ ? container_ * per_container_ + first
                  : 2 * (container_ + 2) * per_container_ + first;
  }

  // Takes a cluster of the disk, so callers translate virtual ones first. Storing at the same
  // cluster again replaces the piece.
  void Store(uint64_t disk_cluster, std::string bytes) {
    volume_.pieces_[disk_cluster * cluster_size_] = std::move(bytes);
  }

  // --- Pages with checksums

  std::string Checksum(const std::string& bytes) const {
    return options_.is_late || is_v1_ ? Join(0x08020000u, 8u, RefsCrc64(bytes))
                                      : Join(0x08010000u, 4u, uint64_t(RefsCrc32c(bytes)));
  }

  // Has 8 + 16 = 24 bytes in 1.x and 4 * 8 + 16 = 48 in 3.x, or 104 when late. WriteOwnPage counts
  // on these sizes. Places for clusters that a node doesn't need hold 0, and the filler is not
  // zero, so that it can't pass for empty fields.
  std::string Reference(const std::vector<uint64_t>& clusters, const std::string& page) const {
    std::string reference;
    for (size_t i = 0; i < (is_v1_ ? 1 : 4); ++i) {
      reference += Join(i < clusters.size() ? clusters[i] : uint64_t(0));
    }
    reference += Checksum(page);
    if (options_.is_late) reference.resize(104, '\xAA');
    return reference;
  }

  // A node of 3.x takes 16384 bytes, so 4 clusters of 4096, but at least one cluster when those
  // are larger. BodySize is what its header leaves: 16384 - 80 = 16304 bytes there, 16384 - 48 =
  // 16336 in 1.x.
  size_t NodeClusters() const { return is_v1_ ? 1 : std::max(16384 / cluster_size_, 1u); }
  size_t BodySize() const { return NodeClusters() * cluster_size_ - (is_v1_ ? 48 : 80); }

  // Puts the header before a body that the tree has built, stores the page cluster by cluster and
  // returns the reference for the level above. The clusters need not be neighbours, so each is
  // translated on its own.
  std::string WriteNode(uint64_t table, const std::string& body) {
    std::vector<uint64_t> clusters;
    // The second Take throws away a cluster after each one used, which keeps the node's clusters
    // apart.
    if (options_.is_scattered) {
      while (clusters.size() < NodeClusters()) clusters.push_back(Take(1)), Take(1);
    } else {
      const uint64_t first = Take(NodeClusters());
      while (clusters.size() < NodeClusters()) clusters.push_back(first + clusters.size());
    }
    // The container table tells where the others lie, so its own clusters are the disk's.
    if (table == 0xB) {
      for (uint64_t& cluster : clusters) cluster = ToDisk(cluster);
    }
    std::string page(is_v1_ ? 48 : 80, '\0');
    Put(page, is_v1_ ? 0 : 32, clusters[0]);
    Put(page, is_v1_ ? 24 : 72, table);
    if (!is_v1_) page.replace(0, 4, "MSB+");
    page += body;
    page.resize(NodeClusters() * cluster_size_);
    // This must come before the pieces are stored and the reference is made: then a changed page
    // still has a matching checksum in its parent.
    Change("node " + Hex(table), clusters[0], page);
    for (size_t i = 0; i < clusters.size(); ++i) {
      Store(table == 0xB ? clusters[i] : ToDisk(clusters[i]),
            page.substr(i * cluster_size_, cluster_size_));
    }
    // Each node of a table overwrites this entry, so in the end it tells where the last one
    // written lies. That is the root, and for a table written twice the root of the second.
    volume_.places_["node " + Hex(table)] =
        (table == 0xB ? clusters[0] : ToDisk(clusters[0])) * cluster_size_;
    return Reference(clusters, page);
  }

  void Change(const std::string& name, uint64_t cluster, std::string& page) const {
    if (options_.change) options_.change(name, cluster, page);
  }

  // A whole table; answers with the reference to its root.
  std::string WriteTable(uint64_t table, Records records) {
    const auto write = [&](const std::string& body) { return WriteNode(table, body); };
    return write(
        RefsTree(options_.version, std::move(records)).Build(BodySize(), BodySize(), write));
  }

  // A tree that lies in a record, as far as it fits there.
  std::string Embed(Records records, const std::string& root = {}, uint64_t table = 0,
                    size_t size = 700) {
    return RefsTree(options_.version, std::move(records), root)
        .Build(BodySize(), size, [&](const std::string& body) { return WriteNode(table, body); });
  }

  // --- Files and folders

  struct Extent {
    uint64_t start;  // in the file
    uint64_t count;
    uint64_t first = 0;  // where its data lie; 0: nowhere
  };

  std::string AttributeKey(const std::string& value, const std::string& form) const {
    return Join(uint32_t(value.size())) + form;
  }

  // The bytes as they lie on the disk: filled up with zeros to whole clusters, then with question
  // marks from the valid size on. With a valid size of 5000 and two clusters of 4096 from the
  // file's start, 5000 bytes stay and 3192 are overwritten. An extent wholly behind the valid size
  // has nothing but question marks, so a reader that ignores the limit gives itself away.
  std::string ClusterData(const RefsEntry& file, const Extent& extent) const {
    std::string data =
        file.content.substr(extent.start * cluster_size_, extent.count * cluster_size_);
    data.resize(extent.count * cluster_size_);
    const uint64_t start = extent.start * cluster_size_;
    const uint64_t valid = file.valid_size.value_or(UINT64_MAX);
    if (valid < start + data.size()) {
      const uint64_t kept = valid - std::min(valid, start);
      data.replace(kept, data.npos, data.size() - kept, '?');
    }
    return data;
  }

  // Cuts the file into extents and places their data as it goes. An extent grows until the file
  // ends, the wanted length is reached or zeros and other data meet; holes ignore the wanted
  // length.
  std::vector<Extent> LayOut(const RefsEntry& file) {
    const uint64_t end = (file.content.size() + cluster_size_ - 1) / cluster_size_;
    // The last cluster may be partly filled, so the test stops at the end of the content.
    const auto is_hole = [&](uint64_t cluster) {
      const auto begin = file.content.begin() + cluster * cluster_size_;
      return file.has_holes &&
             std::all_of(begin, begin + std::min<size_t>(cluster_size_, file.content.end() - begin),
                         [](char byte) { return byte == 0; });
    };
    std::vector<Extent> extents;
    for (uint64_t start = 0; start < end;) {
      Extent extent{start, 1};
      const bool hole = is_hole(start);
      const uint64_t most = hole || !file.extent_size ? UINT64_MAX : file.extent_size;
      while (start + extent.count < end && extent.count < most &&
             (!file.has_holes || is_hole(start + extent.count) == hole)) {
        ++extent.count;
      }
      // The sums stand in the extent's record, which has to stay small enough for a node: 100
      // clusters of 4096 bytes with sums of 8 bytes take 800 bytes. The loop goes on with what was
      // cut off.
      if (file.checksum_size) extent.count = std::min<uint64_t>(extent.count, 100);
      if (hole) {
        // Every other one has an extent without a place.
        if (start % 2) extents.push_back(extent);
      } else {
        PlaceData(file, extent);
        extents.push_back(extent);
        if (start == 0 && !file.slab) {
          volume_.places_[ToUtf8(file.path)] = ToDisk(extent.first) * cluster_size_;
        }
      }
      // PlaceData may have shortened the extent at the end of a container, so the step uses the
      // count as it is now.
      start += extent.count;
    }
    return extents;
  }

  // Sets where the extent lies and, outside of slabs, may lower its count to what Take could give.
  // A file with a wanted extent length also gets a free cluster after each extent, or neighbours
  // would touch.
  void PlaceData(const RefsEntry& file, Extent& extent) {
    if (file.slab) {
      auto& slab = slab_data_[file.slab - 1];
      // The first data in a slab go to its cluster 5, so that place in the slab and place in the
      // packed data differ from the start. Later data follow the last cluster in use.
      const uint64_t next = slab.empty() ? 5 : slab.rbegin()->first + 1 + (file.extent_size != 0);
      extent.first = 2 * SlabId(file.slab - 1) * per_container_ + next;
      const std::string data = ClusterData(file, extent);
      for (uint64_t i = 0; i < extent.count; ++i) {
        slab[next + i] = data.substr(i * cluster_size_, cluster_size_);
      }
      return;
    }
    extent.first = Take(extent.count, &extent.count);
    Store(ToDisk(extent.first), ClusterData(file, extent));
    if (file.extent_size) Take(1);
  }

  // One sum for each cluster, or for each 16384 bytes of a larger one. The sums cover the bytes as
  // stored, with zeros and question marks included; an extent without a place has none.
  std::string DataChecksums(const RefsEntry& file, const Extent& extent) const {
    std::string sums;
    if (!file.checksum_size || !extent.first) return sums;
    const std::string data = ClusterData(file, extent);
    const size_t unit = std::min(cluster_size_, 16384u);
    for (size_t i = 0; i < data.size(); i += unit) {
      const std::string bytes = data.substr(i, unit);
      sums += file.checksum_size == 4 ? Join(RefsCrc32c(bytes)) : Join(RefsCrc64(bytes));
    }
    return sums;
  }

  // In 1.x the extent's start and length are the record's key. In 3.x the record has no key of its
  // own, and the third part is what a branch above it uses.
  RefsRecord ExtentRecord(const RefsEntry& file, const Extent& extent) const {
    const std::string sums = DataChecksums(file, extent);
    if (is_v1_) {
      const std::string key = Join(extent.start, extent.count);
      return {
          key,
          key +
              Join(extent.first, sums.empty() ? 0x08000000u : 0x08020001u, uint32_t(sums.size())) +
              sums,
          {}};
    }
    const uint16_t flags = !extent.first             ? 0x40
                           : sums.empty()            ? 0x50
                           : file.checksum_size == 4 ? 0xD0
                                                     : 0x150;
    // An extent of 5 clusters from cluster 10 on is found under 10 or, by default, under its end,
    // 15.
    const uint64_t branch_key =
        options_.keys_are_starts ? extent.start : extent.start + extent.count;
    // The fixed fields take 8 + 2 + 2 + 8 + 4 = 24 bytes, which is the 24 in the stated length;
    // the sums follow.
    return {{},
            Join(extent.first, flags, uint16_t(24 + sums.size()), extent.start,
                 uint32_t(extent.count)) +
                sums,
            Join(branch_key, uint64_t(0))};
  }

  // The attribute that holds a file's data or tells where they lie.
  RefsRecord DataAttribute(const RefsEntry& file, uint64_t table) {
    std::string value;
    if (file.is_inline) {
      const auto size = uint32_t(file.content.size());
      value = Join(0u, 44 + size, 12u, 44u) + std::string(16, '\0') + Join(size);
      // The content begins 12 + 44 = 56 bytes into the value, and the two numbers in the header
      // say so.
      value.resize(12 + 44);
      value += file.content;
      std::string form("\0\0\0\0\1\0\0\x80\x80\0\0\0", 12);
      if (options_.is_late) form[10] = 0x0E;
      return {AttributeKey(value, form), value, {}};
    }
    Records extents;
    for (const Extent& extent : LayOut(file)) extents.push_back(ExtentRecord(file, extent));
    // One form has four more bytes in front.
    const bool is_moved = options_.is_late;
    std::string root(is_moved ? 24 : 20, '\0');
    // Unless the entry sets it, the valid size in 3.x is 1000 bytes more than the file has. A
    // reader must therefore bound its reads by the file size as well.
    root += Join(uint64_t(file.content.size()),
                 file.valid_size.value_or(file.content.size() + (is_v1_ ? 0 : 1000)));
    root.resize(root.size() + 8);
    value = Embed(std::move(extents), root, table, 900);
    std::string form("\0\0\0\0\x80\0\0\0\0\0", 10);
    if (is_moved) {
      form = std::string("\0\0\0\0\2\0\0\x80\x80\0\x0E\0\0\x10\0\0\0\0\0\0\x08\0\0\0", 24) +
             std::string(12, '\0');
    }
    return {AttributeKey(value, form), value, {}};
  }

  uint32_t ReparseTag(const RefsEntry& entry) const {
    // Relies on the order of the kinds: plain files and folders stand before kLink.
    if (entry.kind < RefsEntry::kLink) return 0;
    return entry.kind == RefsEntry::kMountPoint ? 0xA0000003 : 0xA000000C;
  }

  // The buffer holds two names, each given by offset and length in bytes. The shown one takes
  // bytes 0 to 5, so the real target starts at 6. Symbolic links have 4 more bytes for the
  // relative flag before the names; mount points don't.
  RefsRecord LinkAttribute(const RefsEntry& entry) const {
    const std::string name = ToBytes(entry.target);
    const auto size = uint16_t(name.size());
    const std::string shown(6, 'x');  // another name, for people; it stands first
    std::string data =
        Join(ReparseTag(entry), uint32_t(0), uint16_t(6), size, uint16_t(0), uint16_t(6));
    if (entry.kind != RefsEntry::kMountPoint) data += Join(uint32_t(entry.is_relative));
    data += shown + name;
    const std::string value = Join(0u, uint32_t(data.size()), 12u) + data;
    return {AttributeKey(value, std::string("\0\0\0\0\xC0\0\0\0\0\0", 10)), value, {}};
  }

  // The folder that holds the path's last name.
  uint64_t FolderOf(const std::u16string& path) const {
    const size_t end = path.rfind(u'/');
    return end == path.npos ? kRoot : folders_.at(path.substr(0, end));
  }

  void AddName(const std::u16string& path, uint16_t kind, const std::string& value) {
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole path is the name.
    const std::u16string name = path.substr(path.rfind(u'/') + 1);
    // The sorting uses capitals, while the key in the record keeps the name as written.
    records_[FolderOf(path)].push_back(
        {{0x30, Upper(name)}, {Join(uint16_t(0x30), kind) + ToBytes(name), value, {}}});
  }

  // An entry that leads to a folder or to a file with several names.
  std::string LinkValue(const RefsEntry& entry, uint64_t file, uint64_t folder) const {
    const uint64_t size = entry.content.size();
    uint32_t attributes = file ? 0x20 : 0x10000000;
    if (ReparseTag(entry)) attributes |= 0x400;
    // Formats differ in where a folder's number stands.
    if (!file && (is_v1_ || options_.is_late)) std::swap(file, folder);
    return Join(file, folder) + Times(entry) + Join(size + 1, size, attributes, ReparseTag(entry));
  }

  // A folder shows up twice: as a name in its parent's table, and with a record in its own table
  // that holds its attributes.
  void AddFolder(const RefsEntry& entry, uint64_t folder) {
    AddName(entry.path, 2, LinkValue(entry, 0, folder));
    Records attributes;
    if (ReparseTag(entry)) attributes.push_back(LinkAttribute(entry));
    records_[folder].push_back(
        {{0x10, {}}, {Join(uint32_t(0x10)), Embed(std::move(attributes)), {}}});
  }

  // A file with one name lies whole in the record of that name. With a second name it gets a
  // record of its own in the folder of the first, and both names merely lead there by the file's
  // number and that folder's.
  void AddFile(const RefsEntry& entry) {
    const uint64_t number = next_file_++;
    const uint64_t folder = FolderOf(entry.path);
    const uint64_t size = entry.content.size();
    // These are the flags for an archive file, 0x20, and a reparse point, 0x400.
    const uint32_t attributes = ReparseTag(entry) ? 0x420 : 0x20;
    std::string root = Times(entry) + Join(attributes);
    if (is_v1_) {
      root.resize(40);
      root += Join(number, folder, uint64_t(0), size, size + 1);
      Put(root, 100, ReparseTag(entry));
      root.resize(116);
    } else {
      root.resize(48);
      root += Join(size, size + 1);
      Put(root, 84, ReparseTag(entry));
      Put(root, 88, number);
      root.resize(128);
    }
    Records attributes_records;
    if (ReparseTag(entry)) {
      attributes_records.push_back(LinkAttribute(entry));
    } else {
      attributes_records.push_back(DataAttribute(entry, is_v1_ ? folder : 0));
    }
    const std::string file = Embed(std::move(attributes_records), root, is_v1_ ? folder : 0, 8000);
    if (entry.second_path.empty()) return AddName(entry.path, 1, file);

    records_[folder].push_back({{0x40, {}}, {Join(uint64_t(0x40), number, folder), file, {}}});
    AddName(entry.path, 2, LinkValue(entry, number, folder));
    AddName(entry.second_path, 2, LinkValue(entry, number, folder));
  }

  std::string WriteFolder(uint64_t folder) {
    // Tables need their records in order: first by kind, so 0x10, then names, then 0x40. Files of
    // kind 0x40 compare equal, and the stable sort leaves them in the order of their rising
    // numbers.
    auto& sorted = records_[folder];
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    Records records;
    for (auto& [key, record] : sorted) records.push_back(std::move(record));
    return WriteTable(folder, std::move(records));
  }

  // --- The volume's own tables

  std::string UpcaseTable() const {
    std::u16string table(0x10000, 0);
    for (size_t i = 0; i < table.size(); ++i) table[i] = Upper(char16_t(i));
    return ToBytes(table);
  }

  std::string WriteUpcaseTable() {
    Records records{{Join(0u), "version", {}}, {Join(1u), "size", {}}};
    const std::string table = UpcaseTable();
    constexpr size_t kPiece = 5000;
    for (size_t i = 0; i < table.size(); i += kPiece) {
      // The two records above take the keys 0 and 1, so the pieces have 2 to 28: 26 pieces of 5000
      // bytes and a last one of 1072.
      records.push_back({Join(uint32_t(records.size())), table.substr(i, kPiece), {}});
    }
    return WriteTable(7, std::move(records));
  }

  std::string WriteVolumeTable(const std::u16string& label) {
    Records records{{Join(uint64_t(0x510)), ToBytes(label), {}},
                    {Join(uint64_t(0x520)), "other", {}}};
    if (is_v1_) {
      // In 1.x the table of capitals lies in plain clusters: 131072 bytes are exactly 8 of 16384,
      // and their 8 sums of 8 bytes make up the 64 in the record.
      const std::string table = UpcaseTable();
      const uint64_t first = Take(8);
      Store(first, table);
      std::string value = Join(uint64_t(0), uint64_t(8), first, 0x08020001u, 64u);
      for (size_t i = 0; i < 8; ++i) value += Join(RefsCrc64(table.substr(i * 16384, 16384)));
      records.push_back(
          {Join(uint64_t(0x530)), Embed({{Join(uint64_t(0), uint64_t(8)), value, {}}}), {}});
    }
    return WriteTable(0x500, std::move(records));
  }

  std::string WriteObjectTable() {
    Records records;
    // The map is sorted by number, so the keys come out in order without another sort. This table
    // isn't in the list itself; the checkpoint refers to it.
    for (const auto& [table, root] : tables_) {
      records.push_back(
          {Join(uint64_t(0), table), (is_v1_ ? "" : std::string(32, 'r')) + root, {}});
    }
    return WriteTable(2, std::move(records));
  }

  // Slabs are numbered after the ordinary containers: with 8 of those, which have 2 to 9, the
  // first slab is container 10.
  uint64_t SlabId(size_t slab) const { return container_count_ + 2 + slab; }

  std::string WriteContainerTable() {
    Records records;
    for (uint64_t id = 2; id < SlabId(options_.slabs.size()); ++id) {
      const std::string key = Join(id, 0u, 1u);
      std::string value = key;
      value.resize(144);
      if (id < SlabId(0)) {
        Put(value, 76, 1u);
        // An ordinary container is one range of the disk, while a slab has several, whose starts
        // are virtual clusters again. Reading from a slab therefore takes a second look into this
        // table.
        value += Join(ToDisk(2 * id * per_container_), per_container_);
      } else {
        const RefsSlab& slab = options_.slabs[id - SlabId(0)];
        Put(value, 48, slab.compression);
        Put(value, 52, slab.chunk_clusters * cluster_size_);
        Put(value, 58, uint16_t(slab.chunks_per_record));
        Put(value, 76, uint32_t(slab_ranges_[id - SlabId(0)].size() / 16));
        value += slab_ranges_[id - SlabId(0)];
      }
      records.push_back({key, value, {}});
    }
    return WriteTable(0xB, std::move(records));
  }

  static std::string Compress(uint32_t compression, const std::string& data) {
    std::string packed;
    if (compression == 2) {
      packed = RunCommand("zstd -c", data);
    } else {
      packed.resize(size_t(LZ4_compressBound(int(data.size()))));
      packed.resize(size_t(
          LZ4_compress_default(data.data(), packed.data(), int(data.size()), int(packed.size()))));
    }
    // A chunk that doesn't shrink is stored as it is, so a packed length equal to the plain one
    // marks it as not compressed.
    return packed.size() < data.size() ? packed : data;
  }

  // Joins the used clusters of each slab without the gaps between them. The bitmap tells which
  // those are: cluster 5 sets bit 5 of byte 0. A cluster's place in the joined data is the number
  // of bits set before its own.
  void WriteSlabs() {
    Records chunk_records;
    for (size_t i = 0; i < options_.slabs.size(); ++i) {
      const RefsSlab& slab = options_.slabs[i];
      std::string data;
      std::string presence(per_container_ / 8, '\0');
      for (const auto& [cluster, bytes] : slab_data_[i]) {
        presence[cluster / 8] |= char(1 << cluster % 8);
        data += bytes;
      }
      slab_records_.push_back(
          {Join(SlabId(i), 0u, 3u), Join(SlabId(i), 0u, 3u) + std::string(32, 'p') + presence, {}});
      if (slab.compression) data = PackChunks(i, data, chunk_records);
      WriteRanges(slab, data);
    }
    // The chunk records of all slabs go behind the bitmap records, so the keys ending in 3 come
    // before those ending in 7.
    slab_records_.insert(slab_records_.end(), chunk_records.begin(), chunk_records.end());
  }

  // Each record covers several chunks and lists where they end, counted from the start of the
  // slab's packed data and not of the record. With chunks of 16384 bytes, 3 to a record, 100000
  // bytes make records of 49152, 49152 and 1696 bytes, the last with a single short chunk.
  std::string PackChunks(size_t index, std::string data, Records& records) {
    const RefsSlab& slab = options_.slabs[index];
    data.resize(data.find_last_not_of('\0') + 1);  // the last chunk ends inside a cluster
    const size_t chunk_size = slab.chunk_clusters * cluster_size_;
    const size_t record_size = chunk_size * slab.chunks_per_record;
    std::string packed;
    for (size_t start = 0; start < data.size(); start += record_size) {
      const std::string part = data.substr(start, record_size);
      const uint64_t packed_start = packed.size();
      std::string ends;
      for (size_t i = 0; i < part.size(); i += chunk_size) {
        packed += Compress(slab.compression, part.substr(i, chunk_size));
        ends += Join(uint32_t(packed.size()));
      }
      const std::string key = Join(SlabId(index), uint32_t(start / record_size), 7u);
      std::string value = key +
                          Join(uint64_t(start), uint64_t(part.size()), packed_start, uint64_t(0),
                               0u, uint32_t(ends.size() / 4), uint64_t(0)) +
                          ends;
      records.push_back({key, value, {}});
    }
    return packed;
  }

  void WriteRanges(const RefsSlab& slab, const std::string& data) {
    const uint64_t clusters = (data.size() + cluster_size_ - 1) / cluster_size_;
    // Rounded up, so range_count is a limit: 10 clusters in 3 ranges give 4, 4 and 2, but 4
    // clusters give just two ranges of 2.
    const uint64_t range = (clusters + slab.range_count - 1) / slab.range_count;
    std::string ranges;
    for (uint64_t start = 0; start < clusters; start += range) {
      const uint64_t count = std::min(range, clusters - start);
      const uint64_t first = Take(count);
      // Leaves a gap, so that the next range doesn't simply continue this one.
      Take(3);
      std::string bytes = data.substr(start * cluster_size_, count * cluster_size_);
      bytes.resize(count * cluster_size_);
      Store(ToDisk(first), std::move(bytes));
      ranges += Join(first, count);
    }
    // Pushed even when the slab is empty, because WriteContainerTable finds the ranges by the
    // slab's index.
    slab_ranges_.push_back(ranges);
  }

  // --- What a mount starts from

  // The page refers to itself: `place` bytes from its start, where `fields` tells it.
  void WriteOwnPage(const std::string& name, uint64_t cluster, std::string page, size_t fields,
                    size_t place) {
    const size_t size = is_v1_ ? 24 : options_.is_late ? 104 : 48;
    Put(page, fields, uint32_t(place));
    Put(page, fields + 4, uint32_t(size));
    page.resize(cluster_size_);
    // The checksum is part of the page it covers, so it is taken while its own place holds zeros.
    // The reference goes in after that, and a reader has to clear the same bytes before checking.
    page.replace(place, size, size, '\0');
    Change(name, cluster, page);
    page.replace(place, size, Reference({cluster}, page).substr(0, size));
    Store(cluster, page);
    volume_.places_[name] = cluster * cluster_size_;
  }

  void WriteSuperBlock(int number, uint64_t cluster, const uint64_t (&checkpoints)[2]) {
    std::string page(is_v1_ ? 160 : 192, '\0');
    if (!is_v1_) page.replace(0, 4, "SUPB");
    Put(page, is_v1_ ? 0 : 32, cluster);
    Put(page, is_v1_ ? 80 : 112, uint32_t(page.size()));
    Put(page, is_v1_ ? 84 : 116, 2u);
    page += Join(checkpoints[0], checkpoints[1]);
    // The page's own reference follows the two checkpoint numbers, at 176 in 1.x and 208 in 3.x.
    const size_t place = page.size();
    WriteOwnPage("superblock " + std::to_string(number), cluster, page, is_v1_ ? 88 : 120, place);
  }

  // A higher sequence number marks the newer state. The references to the tables' roots are what a
  // mount goes on from.
  void WriteCheckpoint(int number, uint64_t cluster, uint64_t sequence, const std::string& objects,
                       const std::string& containers, const std::string& slab_index) {
    std::string page;
    Put(page, is_v1_ ? 0 : 32, cluster);
    Put(page, is_v1_ ? 64 : 96, sequence);
    if (is_v1_) {
      Put(page, 88, 6u);
      Put(page, 92, 200u);
      page.resize(200);
      page += objects;
    } else {
      page.replace(0, 4, "CHKP");
      Put(page, 144, 13u);
      size_t offsets = 148;
      if (options_.is_late) {
        offsets = 400;
        Put(page, 148, uint32_t(offsets));
      }
      // Each of the 13 slots has 104 bytes, room for the longest reference. Slot 0 leads to the
      // object table, 7 to the containers and 10 to the slabs; the others stay zero.
      for (size_t i = 0; i < 13; ++i) Put(page, offsets + i * 4, uint32_t(600 + i * 104));
      page.resize(600 + 13 * 104);
      page.replace(600, objects.size(), objects);
      page.replace(600 + 7 * 104, containers.size(), containers);
      page.replace(600 + 10 * 104, slab_index.size(), slab_index);
    }
    // In 3.x the own reference ends at 240 + 104 = 344 at most, behind the short list of offsets
    // and before the late one at 400.
    WriteOwnPage("checkpoint " + std::to_string(number), cluster, page, is_v1_ ? 56 : 88,
                 is_v1_ ? 120 : 240);
  }

  void WriteBootSector() {
    std::string sector(options_.sector_size, '\0');
    sector.replace(0, 3, "\xEB\x3C\x90");
    sector.replace(3, 4, "ReFS");
    sector.replace(16, 4, "FSRS");
    Put(sector, 20, uint16_t(options_.sector_size));
    Put(sector, 24, options_.size / options_.sector_size);
    Put(sector, 32, options_.sector_size);
    // Volumes of 1.x state 64 KiB here, 128 sectors of 512 bytes, though their numbers count
    // blocks of 16384.
    Put(sector, 36, (is_v1_ ? 65536 : cluster_size_) / options_.sector_size);
    sector[40] = char(options_.version);
    sector.replace(100, 9, "something");
    Change("boot", 0, sector);

    uint16_t sum = 0;
    uint16_t length;
    memcpy(&length, &sector[20], 2);
    for (size_t i = 3; i < std::min<size_t>(length, sector.size()); ++i) {
      // Turns the sum right by one bit and adds the next byte. The jump at the start and the sum's
      // own two bytes are left out. It runs after the change, over the length that the sector
      // states then, so a changed sector still has a matching sum.
      if (i != 22 && i != 23) sum = uint16_t(uint16_t(sum << 15 | sum >> 1) + uint8_t(sector[i]));
    }
    Put(sector, 22, sum);
    Store(0, sector);
    volume_.places_["boot"] = 0;
  }

  RefsVolume& volume_;
  const std::vector<RefsEntry>& entries_;
  const RefsOptions& options_;
  const bool is_v1_;
  const uint32_t cluster_size_;
  const uint64_t cluster_count_;
  const uint64_t per_container_;
  const uint64_t container_count_;

  uint64_t container_ = 0;
  uint64_t next_ = kMargin;
  uint64_t next_folder_ = 0x701;
  uint64_t next_file_ = 1;

  std::map<std::u16string, uint64_t> folders_;
  // A folder's records with what they are sorted by.
  std::map<uint64_t, std::vector<std::pair<std::pair<int, std::u16string>, RefsRecord>>> records_;
  std::map<uint64_t, std::string> tables_;                  // references to their roots
  std::vector<std::map<uint64_t, std::string>> slab_data_;  // by their place in the container
  std::vector<std::string> slab_ranges_;
  Records slab_records_;
};

RefsVolume::RefsVolume(const std::vector<RefsEntry>& entries, const RefsOptions& options)
    : size_(options.size) {
  // The second argument is the number of the last sector, hence the 1 less.
  SetSize(options.sector_size, size_ / options.sector_size - 1);
  RefsBuilder(*this, entries, options).Build();
}

// Gives the byte itself, so a test can damage the volume through it; the checksums stay as they
// were. Throws if the offset lies in a gap behind a piece.
uint8_t& RefsVolume::At(uint64_t offset) {
  auto& [start, bytes] = *std::prev(pieces_.upper_bound(offset));
  return reinterpret_cast<uint8_t&>(bytes.at(offset - start));
}

void RefsVolume::Save(const std::string& path) const {
  std::ofstream file(path, std::ios::binary);
  for (const auto& [start, bytes] : pieces_) {
    file.seekp(std::streamoff(start));
    file.write(bytes.data(), std::streamsize(bytes.size()));
  }
  // Closing first gets the buffered bytes into the file. The resize then stretches it to the
  // volume's full size, as the last piece ends before that.
  file.close();
  std::filesystem::resize_file(path, size_);
}

Common::Error RefsVolume::Read(uint64_t offset, void* to, size_t count) {
  // Gaps between the pieces read as zeros.
  memset(to, 0, count);
  auto piece = pieces_.upper_bound(offset);
  // The piece before may reach into the range. If it ends too early, `first` is not below `end`
  // and nothing is copied.
  if (piece != pieces_.begin()) --piece;
  for (; piece != pieces_.end() && piece->first < offset + count; ++piece) {
    const auto& [start, bytes] = *piece;
    const uint64_t first = std::max(start, offset);
    const uint64_t end = std::min(start + bytes.size(), offset + count);
    if (first < end) {
      memcpy(static_cast<char*>(to) + (first - offset), &bytes[first - start], end - first);
    }
  }
  return Common::NoError;
}

Common::Error RefsVolume::Write(uint64_t, const void*, size_t) {
  // Reading is all a driver may do here, so a write ends the test with an exception instead of an
  // error code that could be ignored.
  throw std::logic_error("the driver writes");
}

}  // namespace Simulated
