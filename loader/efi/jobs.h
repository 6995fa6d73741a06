#pragma once

#include "loader/efi/action.h"

// What can be done before the action.
namespace EfiLoader {

// Gives a file on the loader's volume another name, in place of a file that has it already.
class RenameJob : public Action {
 public:
  using Action::Action;
  Common::Error Execute() override;

 private:
  std::u16string FileNameSource() const;
  std::u16string FileNameTarget() const;
};

// Removes the boot entry that made the firmware start this loader once.
class RemoveFakeBootNextJob : public Action {
 public:
  using Action::Action;
  Common::Error Execute() override;
};

}  // namespace EfiLoader
