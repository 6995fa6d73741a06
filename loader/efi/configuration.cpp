#include "loader/efi/configuration.h"

#include "loader/efi/errors.h"

namespace EfiLoader {

ConfigurationFile::ConfigurationFile(i_file& stream) {
  uint32_t line = 0, column = 0;
  if (!document_.Load(stream, line, column))
    throw Common::Error(kConfigSource.Stored(63, "Init"), kBadConfiguration, stream.TakeError());
}

uint32_t ConfigurationFile::GetJobsCount() const {
  const xml_node* jobs = document_.root->FindChild("Jobs");
  return jobs ? uint32_t(jobs->children.size()) : 0;
}

std::unique_ptr<Action> ConfigurationFile::GetJob(uint32_t index) const {
  Require(index < GetJobsCount(), kConfigSource.Stored(95), kBadConfiguration);
  return Action::CreateJob(*document_.root->FindChild("Jobs")->children[index]);
}

std::unique_ptr<Action> ConfigurationFile::GetAction() const {
  Require(!document_.root->children.empty(), kConfigSource.Stored(71), kBadConfiguration);
  return Action::CreateAction(*document_.root->children[0]);
}

std::u16string GetText(const xml_node& element, const char* name) {
  const xml_node* child = element.FindChild(name);
  return child ? child->texts[0] : element.GetAttribute(name, u"");
}

}  // namespace EfiLoader
