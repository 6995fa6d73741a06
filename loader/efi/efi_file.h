#pragma once

#include "core/file/file.h"
#include "loader/efi/volume.h"

namespace EfiLoader {

// A file that the firmware has opened, as a stream. What is written over an existing file leaves
// the old tail: `Resize` cuts it off, `Truncate` only fails.
class EfiFile : public rio_file {
 public:
  explicit EfiFile(OwnedFile file) : file_(std::move(file)) {}

  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override;
  using o_file::Write;
  void Write(const void* from, uint32_t count, uint32_t* written) override;
  void Flush() override;
  uint64_t Seek(uint64_t position) override;
  uint64_t SeekCur(int64_t delta) override;
  uint64_t SeekEnd(int64_t delta) override;
  void Truncate(uint64_t size) override;

  // These change the file as such. Their failures are thrown.
  void Delete();                            // afterwards the stream has no file
  void Rename(const std::u16string& name);  // within its folder
  void Resize(uint64_t size);               // without room for it, nothing changes
  uint64_t GetAttributes();
  void SetAttributes(uint64_t attributes);  // also those of a file that was opened for reading

 private:
  bool Checks();
  uint64_t GetPosition();
  void Fail(const Common::ErrorLocation& at, const Common::Failure& failure, efi::Status status);

  OwnedFile file_;
};

}  // namespace EfiLoader
