#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// The trees of a ReFS volume, for refs_volume.cpp.
namespace Simulated {

template <class T>
void Put(std::string& bytes, size_t offset, T value) {
  if (bytes.size() < offset + sizeof(T)) bytes.resize(offset + sizeof(T));
  bytes.replace(offset, sizeof(T), reinterpret_cast<const char*>(&value), sizeof(T));
}

// Numbers one after the other, each as wide as its type.
template <class... Numbers>
std::string Join(Numbers... numbers) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof(numbers)), ...);
  return bytes;
}

struct RefsRecord {
  std::string key;
  std::string value;  // without a key it's the whole record, as extents are in 3.x
  std::string
      branch_key;  // under which a branch knows it as a child's last record; the key if empty
};

class RefsTree {
 public:
  // Puts a node's body somewhere and answers with a reference to it.
  using WriteNode = std::function<std::string(const std::string& body)>;

  // `root` stands before the index of the topmost node, as the tree's own.
  RefsTree(uint32_t version, std::vector<RefsRecord> records, std::string root = {})
      : version_(version), records_(std::move(records)), root_(std::move(root)) {}

  // Writes nodes of at most `node_size` bytes until the rest fits into one of `top_size`, which is
  // returned.
  std::string Build(size_t node_size, size_t top_size, const WriteNode& write);

 private:
  std::string Body(size_t first, size_t end, const std::string& root) const;
  size_t RecordSize(const RefsRecord& record) const;
  size_t SizeWith(size_t records, size_t bytes) const;

  const uint32_t version_;
  std::vector<RefsRecord> records_;
  const std::string root_;
  bool is_branch_ = false;
};

}  // namespace Simulated
