#pragma once

#include <boost/smart_ptr/enable_shared_from_this.hpp>
#include <boost/smart_ptr/shared_ptr.hpp>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/file/filesys/ntfs/attribute.h"

namespace ntfs {

// One record of the master file table, free of its update sequence.
using RecordBytes = std::vector<uint8_t>;
inline const RecordHeader& HeaderOf(const RecordBytes& record) {
  return *reinterpret_cast<const RecordHeader*>(record.data());
}
// That the record is in use, and that all its attributes lie where they say. `base` is the file
// that it continues, or 0. Raises "The file is corrupted.".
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
  uint64_t Number() const { return number_; }
  uint64_t GetFileReference() const { return number_ | uint64_t(Header().sequence_number) << 48; }

  // Always the same object while somebody holds the file. Null when there is none.
  AttributeRef GetAttribute(uint32_t type, const std::u16string& name = {});
  // The same, but raises "The file is corrupted.".
  AttributeRef NeedAttribute(uint32_t type, const std::u16string& name = {});
  // The value of each name: a FileName with its letters behind it.
  std::vector<std::vector<uint8_t>> FileNames();

  // For attributes: the record that describes a part of one. Null behind the last part.
  const AttributeHeader* GetPart(uint32_t type, const std::u16string& name, size_t index);

 private:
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
  using Key = std::pair<uint32_t, std::u16string>;

  void ReadAttributeList();
  Attribute* FindAttribute(const Key& key);
  const AttributeHeader& GetAttributeRecord(const Key& key, const Place& place);

  NTFSDriver& driver_;
  const uint64_t number_;
  const RecordBytes base_;
  std::map<uint64_t, RecordBytes> extensions_;  // by number, as far as they were needed
  std::map<Key, Entry> attributes_;
};

using FileRecordRef = boost::shared_ptr<BaseFileRecord>;

}  // namespace ntfs
