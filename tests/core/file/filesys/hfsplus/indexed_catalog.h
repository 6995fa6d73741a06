#pragma once

#include <map>
#include <set>
#include <vector>

#include "core/file/filesys/hfsplus/btree.h"
#include "tests/core/file/filesys/hfsplus/hfsplus_volume.h"

// The catalog as other systems see it: they look for each record by the index alone, and for each
// file by the place that is noted under its number. Only for volumes that don't tell "a" from "A".
class IndexedCatalog {
 public:
  explicit IndexedCatalog(HFSPlusVolume& volume) : volume_(volume) {
    const auto& header = At<hfsplus::HeaderRecord>(sizeof(hfsplus::NodeDescriptor));
    node_size_ = header.node_size;
    Walk(header.root_node, {});
  }

  // The numbers of the files and folders that can be opened.
  std::set<uint32_t> Ids() const {
    std::set<uint32_t> ids;
    for (const auto& [key, data] : records_) {
      const auto& record = hfsplus::StartOf<hfsplus::CatalogRecord>(data);
      if (record.record_type >= hfsplus::kFolderThread) continue;
      const auto thread = records_.find(hfsplus::MakeCatalogKey(record.id, u""));
      if (thread == records_.end()) continue;
      const auto& place = hfsplus::StartOf<hfsplus::ThreadRecord>(thread->second);
      const auto found = records_.find(
          hfsplus::MakeCatalogKey(place.parent_id, hfsplus::ToText(hfsplus::NameBehind(place))));
      if (found != records_.end() &&
          hfsplus::StartOf<hfsplus::CatalogRecord>(found->second).id == record.id) {
        ids.insert(record.id);
      }
    }
    return ids;
  }

 private:
  struct Order {
    bool operator()(hfsplus::Bytes a, hfsplus::Bytes b) const {
      const auto& in_a = hfsplus::StartOf<hfsplus::CatalogKey>(a);
      const auto& in_b = hfsplus::StartOf<hfsplus::CatalogKey>(b);
      if (in_a.parent_id != in_b.parent_id) return in_a.parent_id < in_b.parent_id;
      return hfsplus::CompareNamesCaseFolding(hfsplus::NameBehind(in_a),
                                              hfsplus::NameBehind(in_b)) < 0;
    }
    using is_transparent = void;
  };

  // By its place in the file, which may lie in several pieces.
  template <class T>
  const T& At(uint64_t offset) {
    const uint32_t block_size = volume_.Header().block_size;
    for (const auto& piece : volume_.Header().catalog_file.extents) {
      const uint64_t size = uint64_t(piece.block_count) * block_size;
      if (offset < size) return volume_.At<T>(uint64_t(piece.start_block) * block_size + offset);
      offset -= size;
    }
    throw std::out_of_range("a node of the catalog");
  }

  // Takes the node's records in front of the key that the index has next.
  void Walk(uint32_t index, hfsplus::Bytes end) {
    const uint64_t start = uint64_t(index) * node_size_;
    const auto& descriptor = At<hfsplus::NodeDescriptor>(start);
    const auto record_at = [&](uint32_t i) {
      const auto offset_of = [&](uint32_t n) {
        return At<hfsplus::big_uint16_t>(start + node_size_ - 2 * (n + 1)).value();
      };
      const uint8_t* const bytes = &At<uint8_t>(start + offset_of(i));
      return hfsplus::Bytes(bytes, size_t(offset_of(i + 1) - offset_of(i)));
    };
    for (uint32_t i = 0; i < descriptor.record_count; ++i) {
      const hfsplus::Bytes record = record_at(i);
      const hfsplus::Bytes key = KeyOf(record);
      if (!end.empty() && !Order()(key, end)) return;
      const hfsplus::Bytes data = record.subspan(key.size() + key.size() % 2);
      if (descriptor.kind == hfsplus::kLeafNode) {
        records_.emplace(std::vector<uint8_t>(key.begin(), key.end()), data);
      } else {
        const bool is_last = i + 1u == descriptor.record_count;
        Walk(hfsplus::StartOf<hfsplus::big_uint32_t>(data),
             is_last ? end : KeyOf(record_at(i + 1)));
      }
    }
  }

  static hfsplus::Bytes KeyOf(hfsplus::Bytes record) {
    return record.first(2u + hfsplus::StartOf<hfsplus::big_uint16_t>(record));
  }

  HFSPlusVolume& volume_;
  uint32_t node_size_ = 0;
  std::map<std::vector<uint8_t>, hfsplus::Bytes, Order> records_;  // by key
};
