#pragma once

#include <string>

#include "loader/efi/action.h"

// The configuration can have these jobs done before the action.
namespace EfiLoader {

// Gives a file on the loader's volume another name, in place of a file that has it already.
class RenameJob : public Action {
 public:
  explicit RenameJob(const xml_node& element);
  void Execute() override;

 private:
  std::u16string source_, target_;
};

// Removes the boot entry that made the firmware start this loader once.
class RemoveFakeBootNextJob : public Action {
 public:
  void Execute() override;
};

}  // namespace EfiLoader
