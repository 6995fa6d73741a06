#pragma once

#include <memory>
#include <string>

#include "core/common/error_text.h"
#include "core/common/text.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/refs_volume.h"

inline std::string Utf8(const char16_t* text) {
  std::string result;
  Common::Utf16ToUtf8(result, text ? text : u"(none)");
  return result;
}

inline std::string TellChain(const Common::Error& error) {
  return Utf8(Common::FormatErrorChain(error).c_str());
}

// A volume that was made and mounted. It stays in memory, so that a test can damage it afterwards.
struct MountedRefs {
  explicit MountedRefs(const std::vector<Simulated::RefsEntry>& entries,
                       const Simulated::RefsOptions& options = {})
      : volume(entries, options) {
    Mount();
  }

  void Mount() {
    root.reset();
    driver.reset();
    reason = Common::NoError;
    driver = CreateReFSDriver(
        {.disk = &volume, .start = 0, .size = volume.GetLastBlock() + 1, .reason = &reason});
    if (driver) root = driver->OpenRootDirectory();
  }

  std::string Label() {
    char16_t label[20] = u"";
    root->GetVolumeLabel(label, std::size(label));
    return Utf8(label);
  }

  Simulated::RefsVolume volume;
  Common::Error reason;  // why it couldn't be mounted
  FileSystemDriverRef driver;
  std::unique_ptr<rio_dir> root;
};
