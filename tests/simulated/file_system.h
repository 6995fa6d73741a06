#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/uefi/uefi.h"

namespace Simulated {

// A volume behind the firmware's file protocol, with its files in memory. As with the firmware's
// own FAT driver, names are found in any letter case, "\\" parts them and "/" is an invalid
// character.
class Volume : public efi::SimpleFileSystem {
 public:
  Volume();
  Volume(const Volume&) = delete;

  // Paths are complete and begin without a separator: "EFI\\BOOT\\BOOTIA32.xml". The directories on
  // the way exist by themselves.
  void Add(std::u16string_view path, std::string_view contents);
  const std::string* Find(std::u16string_view path) const;  // null when there is no such file

  // The functions of every file that is opened from here on, to be changed or watched like those of
  // the firmware's tables.
  efi::File file{};

  bool read_only = false;
  uint64_t capacity = ~uint64_t{0};  // the bytes that all files together may have
  int open_files = 0;                // directories too

 private:
  class OpenFile;
  struct StoredFile {
    std::string contents;
    uint64_t attributes = efi::kFileAttributeArchive;
  };

  efi::Status Open(const std::u16string& path, uint64_t mode, uint64_t attributes,
                   efi::File** opened);
  bool IsDirectory(const std::u16string& path) const;
  efi::Status Resize(StoredFile& file, uint64_t size) const;

  // Known by their paths in lower case. A deleted file lives on for those who have it open.
  std::map<std::u16string, std::shared_ptr<StoredFile>> files_;
};

}  // namespace Simulated
