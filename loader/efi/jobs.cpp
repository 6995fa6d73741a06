#include "loader/efi/jobs.h"

#include "core/bootvars/boot_next.h"
#include "core/xml/xml.h"
#include "loader/efi/errors.h"
#include "loader/efi/file_changes.h"
#include "loader/efi/loader_file.h"

namespace EfiLoader {

std::u16string RenameJob::FileNameSource() const {
  return Element()->GetAttribute("FileNameSource", u"");
}

std::u16string RenameJob::FileNameTarget() const {
  return Element()->GetAttribute("FileNameTarget", u"");
}

Common::Error RenameJob::Execute() try {
  const std::u16string source = FileNameSource();
  const std::u16string target = FileNameTarget();
  OpenLoaderFile(source);  // it must be there before the target is touched
  if (FileExists(target) && IsSameFile(source, target)) return Common::NoError;
  CheckRoom(source, target);
  MoveFile(source, target);
  return Common::NoError;
} catch (...) {
  return CaughtError();
}

Common::Error RemoveFakeBootNextJob::Execute() try {
  Uefi::CreateBootNext(false)->Remove();
  return Common::NoError;  // whatever happened: the machine can boot without this
} catch (...) {
  return Common::NoError;
}

}  // namespace EfiLoader
