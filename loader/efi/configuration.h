#pragma once

#include <boost/shared_ptr.hpp>
#include <cstdint>
#include <string>

#include "core/common/error.h"
#include "core/file/file.h"
#include "core/xml/xml.h"
#include "loader/efi/action.h"

namespace EfiLoader {

// The XML document beside the loader's image. The root's first child is the action, its child
// "Jobs" holds what is done before. Actions and jobs point into the document, so it outlives them.
class ConfigurationFile {
 public:
  static Common::Error Create(i_file& stream, boost::shared_ptr<ConfigurationFile>* configuration);

  uint32_t GetJobsCount() const;
  // Each element is examined only when its object is made.
  Common::Error GetJob(uint32_t index, boost::shared_ptr<Action>* job) const;
  Common::Error GetAction(boost::shared_ptr<Action>* action) const;

 private:
  Common::Error Init(i_file& stream);

  xml_document document_;
};

// A text setting: the content of the child element `name`, or else the attribute `name`.
std::u16string GetText(const xml_node& element, const char* name);

}  // namespace EfiLoader
