#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/file/file.h"
#include "core/xml/xml.h"
#include "loader/efi/action.h"

namespace EfiLoader {

// The XML document beside the loader's image. The root's first child is the action, its child
// "Jobs" holds what is done before. Actions and jobs point into the document, so it outlives them.
// Each element is examined only when its object is made.
class ConfigurationFile {
 public:
  explicit ConfigurationFile(i_file& stream);

  uint32_t GetJobsCount() const;
  std::unique_ptr<Action> GetJob(uint32_t index) const;
  std::unique_ptr<Action> GetAction() const;

 private:
  xml_document document_;
};

// Answers a text setting: the content of the child element `name`, or else the attribute `name`.
std::u16string GetText(const xml_node& element, const char* name);

}  // namespace EfiLoader
