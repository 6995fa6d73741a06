#include "loader/efi/jobs.h"

#include "core/bootvars/boot_next.h"
#include "core/xml/xml.h"
#include "loader/efi/file_changes.h"
#include "loader/efi/loader_file.h"

namespace EfiLoader {

RenameJob::RenameJob(const xml_node& element)
    : source_(element.GetAttribute("FileNameSource", u"")),
      target_(element.GetAttribute("FileNameTarget", u"")) {}

void RenameJob::Execute() {
  OpenLoaderFile(source_);  // it must be there before the target is touched
  if (FileExists(target_) && IsSameFile(source_, target_)) return;
  CheckRoom(source_, target_);
  MoveFile(source_, target_);
}

void RemoveFakeBootNextJob::Execute() try {
  Uefi::CreateBootNext(false)->Remove();
} catch (...) {  // the machine can boot without this
}

}  // namespace EfiLoader
