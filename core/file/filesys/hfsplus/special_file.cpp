/*
 * Gives bounds-checked access to a fork described by the volume header, first through the extents
 * in that header and later through the complete list.
 */
#include "core/file/filesys/hfsplus/special_file.h"

#include "core/common/file_errors.h"
#include "core/file/filesys/hfsplus/driver.h"

namespace hfsplus {
namespace {

constexpr Common::SourceFile kHere{"core/file/filesys/hfsplus/special_file"};

}  // namespace

SpecialFile::SpecialFile(HFSPlusDriver& driver, uint32_t id) : driver_(driver), id_(id) {
  extents_.Add(Fork().extents, driver.Header()->total_blocks);
}

// Looked up on each call, so Size() follows changes made in the header.
const HFSPlusForkData& SpecialFile::Fork() const {
  return driver_.Header().Fork(id_);
}

void SpecialFile::CompleteExtents() {
  extents_ = driver_.ExtentsOverflow().ExtentsForFile(id_, kDataFork, Fork());
  Require(Size() <= uint64_t(extents_.TotalBlocks()) * driver_.BytesPerBlock(), kHere.At());
}

void SpecialFile::Read(void* to, uint64_t offset, uint64_t count) {
  // The remainder is compared because offset + count could overflow.
  Require(offset <= Size() && count <= Size() - offset, kHere.At());
  driver_.ReadFork(extents_, to, offset, count);
}

void SpecialFile::Write(const void* from, uint64_t offset, uint64_t count) {
  Require(offset <= Size() && count <= Size() - offset, kHere.At());
  driver_.WriteFork(extents_, from, offset, count);
}

}  // namespace hfsplus
