#pragma once

#include <string>

#include "loader/efi/action.h"

namespace EfiLoader {

// Starts another UEFI image from the loader's device. Without a name nothing is started.
class ChainLoad : public Action {
 public:
  explicit ChainLoad(const xml_node& element);
  void Execute() override;

 private:
  std::u16string path_;
};

// Returns when the image has ended well.
void ExecuteFile(const std::u16string& path);

}  // namespace EfiLoader
