#pragma once

#include <boost/smart_ptr/enable_shared_from_this.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/file/filesys/ntfs/attribute.h"

namespace ntfs {

class ExtendIndex;

inline constexpr uint32_t kMaxAttributeListSize = 0x40000;

// One record of the master file table, free of its update sequence.
using RecordBytes = std::vector<uint8_t>;
inline const RecordHeader& HeaderOf(const RecordBytes& record) {
  return *reinterpret_cast<const RecordHeader*>(record.data());
}
// Raises "The file is corrupted." unless the record is in use and all its attributes lie where they
// say. `base` is the file that it continues, or 0.
void CheckRecord(const RecordBytes& record, uint64_t base);

// A file in all its records: the first one, and those that continue it when its attributes are many
// or long. There is one object a file, from NTFSDriver::OpenFileRecord. It lives as long as
// somebody holds it or one of its attributes.
class BaseFileRecord : public boost::enable_shared_from_this<BaseFileRecord> {
 public:
  BaseFileRecord(NTFSDriver& driver, uint64_t number, RecordBytes base);
  ~BaseFileRecord();

  NTFSDriver& Driver() const { return driver_; }
  const RecordHeader& Header() const { return HeaderOf(base_); }
  bool IsDirectory() const { return Header().flags & kDirectoryRecord; }
  bool HasName() const { return Header().links && attributes_.contains({kFileName, {}}); }
  uint64_t Number() const { return number_; }
  uint64_t GetFileReference() const { return number_ | uint64_t(Header().sequence_number) << 48; }

  // Returns the attribute, which is the same object as long as somebody holds the file, or null
  // when there is none.
  AttributeRef GetAttribute(uint32_t type, const std::u16string& name = {});
  // Returns the attribute, or raises "The file is corrupted." when there is none.
  AttributeRef NeedAttribute(uint32_t type, const std::u16string& name = {});
  // Returns the names of all attributes of this type, in the order in which they're stored.
  std::vector<std::u16string> GetAttributeNames(uint32_t type) const;
  // Returns the value of each of the file's names: a FileName with its letters behind it.
  std::vector<std::vector<uint8_t>> FileNames();

  // Brings all attributes into the cache, except for the unnamed data.
  void ReadAllAttributes();

  // Returns what stands in the file's records for a part of an attribute, or null behind the last
  // part.
  const AttributeHeader* GetPart(uint32_t type, const std::u16string& name, size_t index);

  // Returns how much an attribute can grow where it lies.
  uint32_t GetRoom(uint32_t type, const std::u16string& name);

  // --- Changes. When one raises, nothing has changed.

  // Makes an attribute with this value, which lies in the record at first.
  AttributeRef CreateAttribute(uint32_t type, const std::u16string& name, Bytes value = {});
  // Sets all names of the file, at least one, each as FileNames tells it.
  void SetFileNames(const std::vector<std::vector<uint8_t>>& names);
  void SetFlags(uint16_t flags);  // RecordFlags
  // Changes the first record of an attribute in place.
  template <class Change>
  void ChangeFirstPart(uint32_t type, const std::u16string& name, Change&& change) {
    const Place& place = attributes_.at({type, name}).places[0];
    const AttributeHeader& header = GetAttributeRecord({type, name}, place);
    const RecordBytes& old = *FindRecordBytes(place.record);
    RecordBytes bytes = old;
    const auto offset = reinterpret_cast<const uint8_t*>(&header) - old.data();
    change(reinterpret_cast<NonresidentHeader&>(bytes[size_t(offset)]));
    StoreRecord(place.record, std::move(bytes));
  }

  // Sets whether the file ends with its last holder, as a new one does unless it gets a name, and
  // one that has lost the last. Its record keeps that name: for a while the disk may have a
  // directory that leads there.
  void SetEnds(bool ends) { ends_ = ends; }
  // Brings into memory what is needed when the file ends. Raises "The file is corrupted." when its
  // clusters can't be freed.
  void PrepareToEnd();

 private:
  friend class FileLayout;

  // Where an attribute record lies.
  struct Place {
    uint64_t lowest_vcn;
    uint64_t record;
    uint16_t instance;
  };
  struct Entry {
    std::vector<Place> places;
    std::unique_ptr<Attribute> object;
  };
  struct StoredPart {
    uint64_t record;
    const AttributeHeader* header;
  };
  using Key = std::pair<uint32_t, std::u16string>;

  void ReadAttributeList();
  Attribute* FindAttribute(const Key& key);
  const AttributeHeader& GetAttributeRecord(const Key& key, const Place& place);
  const RecordBytes* FindRecordBytes(uint64_t number) const;
  void StoreRecord(uint64_t number, RecordBytes bytes);
  void TakeRecords(std::map<uint64_t, RecordBytes> records, const std::vector<StoredPart>& parts);
  std::vector<std::pair<ExtendIndex*, std::vector<uint8_t>>> FindListEntries();
  SpaceToFree FindClusters();
  void LeaveLists();
  void Delete();

  NTFSDriver& driver_;
  const uint64_t number_;
  RecordBytes base_;
  std::map<uint64_t, RecordBytes> extensions_;  // by number, as far as they were needed
  std::map<Key, Entry> attributes_;
  bool ends_ = false;
};

using FileRecordRef = boost::shared_ptr<BaseFileRecord>;

}  // namespace ntfs
