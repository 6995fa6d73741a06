#pragma once

#include <atomic>
#include <cstdint>

namespace Common::inline Vantrel {

// Base of objects that count their users. What a count of 0 means is the owner's affair: a mounted
// driver ends with its last reference, a directory or an inode may then be dropped from its cache.
class ReferenceCount {
 public:
  ReferenceCount() = default;
  ReferenceCount(const ReferenceCount&) = delete;
  ReferenceCount& operator=(const ReferenceCount&) = delete;
  virtual ~ReferenceCount() = default;

  uint32_t References() const { return references_; }

  // For boost::intrusive_ptr, which holds a reference as long as it lives.
  friend void intrusive_ptr_add_ref(ReferenceCount* object) { ++object->references_; }
  friend void intrusive_ptr_release(ReferenceCount* object) { --object->references_; }

 protected:
  std::atomic<uint32_t> references_{0};
};

}  // namespace Common::inline Vantrel
