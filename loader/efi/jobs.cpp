#include "loader/efi/jobs.h"

#include "core/bootvars/boot_next.h"
#include "core/xml/xml.h"
#include "loader/efi/file_changes.h"

namespace EfiLoader {

RenameJob::RenameJob(const xml_node& element)
    : source_(element.GetAttribute("FileNameSource", u"")),
      target_(element.GetAttribute("FileNameTarget", u"")) {}

void RenameJob::Execute() {
  MoveFile(source_, target_);
}

void RemoveFakeBootNextJob::Execute() try {
  Uefi::CreateBootNext(false)->Remove();
} catch (...) {  // the machine can boot without this
}

}  // namespace EfiLoader
