#pragma once

#include "loader/efi/action.h"

namespace EfiLoader {

// Starts another UEFI image from the loader's device. Without a name nothing is started.
class ChainLoad : public Action {
 public:
  using Action::Action;
  Common::Error Execute() override;
};

// Returns when the image has ended well; any failure is thrown.
void ExecuteFile(const std::u16string& path);

}  // namespace EfiLoader
