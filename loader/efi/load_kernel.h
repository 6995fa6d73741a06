#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/file/directory.h"
#include "loader/efi/action.h"
#include "loader/efi/page_memory.h"
#include "platform/uefi/uefi.h"

namespace EfiLoader {

// Boots a Linux kernel with its RAM disks. All files of the action lie in one place: the partition
// that the element "GPT" names, or the loader's own device.
class LoadKernel : public Action {
 public:
  explicit LoadKernel(const xml_node& element);
  void Execute() override;

 private:
  using Files = std::vector<std::unique_ptr<ri_file>>;

  std::string GetKernelArguments() const;
  efi::Guid GetPartitionGuid() const;  // all zeros for the loader's own device
  std::vector<std::u16string> GetFilePathes(const char* name) const;

  // Reads the files that the children `name` name, whole and in their order, into `memory`, which
  // outlives the streams.
  Files GetConfigFiles(const char* name, PageAlignedMemory& memory);
  std::unique_ptr<ri_file> GetSingleConfigFile(const char* name, PageAlignedMemory& memory);
  std::unique_ptr<ri_file> GetFile(const efi::Guid& partition, const std::u16string& path);
  std::unique_ptr<ri_file> OpenOnPartition(const efi::Guid& partition, const std::u16string& path);

  const xml_node& element_;
  std::string arguments_;
  std::unique_ptr<rio_dir> partition_root_;  // mounted for the first file that lies there
};

}  // namespace EfiLoader
