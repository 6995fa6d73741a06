#include "loader/efi/configuration.h"

#include "loader/efi/errors.h"

namespace EfiLoader {

Common::Error ConfigurationFile::Create(i_file& stream,
                                        boost::shared_ptr<ConfigurationFile>* configuration) {
  const boost::shared_ptr<ConfigurationFile> made(new ConfigurationFile);
  const Common::Error error = made->Init(stream);
  if (error.Code() == 0) *configuration = made;
  return error;
}

Common::Error ConfigurationFile::Init(i_file& stream) {
  uint32_t line = 0, column = 0;
  if (!document_.Load(stream, line, column))
    return Common::Error(kConfigSource.Stored(63), kBadConfiguration, stream.TakeError());
  return Common::NoError;
}

uint32_t ConfigurationFile::GetJobsCount() const {
  const xml_node* jobs = document_.root->FindChild("Jobs");
  return jobs ? uint32_t(jobs->children.size()) : 0;
}

Common::Error ConfigurationFile::GetJob(uint32_t index, boost::shared_ptr<Action>* job) const {
  if (index >= GetJobsCount()) return Common::Error(kConfigSource.Stored(95), kBadConfiguration);
  return Action::CreateJob(document_.root->FindChild("Jobs")->children[index].get(), job);
}

Common::Error ConfigurationFile::GetAction(boost::shared_ptr<Action>* action) const {
  if (document_.root->children.empty())
    return Common::Error(kConfigSource.Stored(71), kBadConfiguration);
  return Action::CreateAction(document_.root->children[0].get(), action);
}

std::u16string GetText(const xml_node& element, const char* name) {
  const xml_node* child = element.FindChild(name);
  return child ? child->texts[0] : element.GetAttribute(name, u"");
}

}  // namespace EfiLoader
