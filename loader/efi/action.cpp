#include "loader/efi/action.h"

#include "loader/efi/chain_load.h"
#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/jobs.h"
#include "loader/efi/load_kernel.h"
#include "loader/efi/menu.h"

namespace EfiLoader {
namespace {

Common::Error Initialise(const boost::shared_ptr<Action>& made, boost::shared_ptr<Action>* result) {
  const Common::Error error = made->Init();
  if (error.Code() == 0) *result = made;
  return error;
}

}  // namespace

Common::Error Action::Init() {
  const xml_node* loading = element_->FindChild("Loading");
  if (!loading) return Common::NoError;
  loading_text_ = GetText(*loading, "Text");
  return loading_text_.empty() ? Common::Error(kConfigSource.Stored(229), kBadConfiguration)
                               : Common::NoError;
}

Common::Error Action::CreateAction(const xml_node* element, boost::shared_ptr<Action>* action) {
  boost::shared_ptr<Action> made;
  if (element->name == "Menu") made.reset(new Menu(element));
  if (element->name == "Chainload") made.reset(new ChainLoad(element));
  if (element->name == "LoadKernel") made.reset(new LoadKernel(element));
  if (!made) return Common::Error(kConfigSource.Stored(216), kBadConfiguration);
  return Initialise(made, action);
}

Common::Error Action::CreateJob(const xml_node* element, boost::shared_ptr<Action>* job) {
  boost::shared_ptr<Action> made;
  if (element->name == "Rename") made.reset(new RenameJob(element));
  if (element->name == "RemoveFakeBootNext") made.reset(new RemoveFakeBootNextJob(element));
  if (!made) return Common::Error(kConfigSource.Stored(120), kBadConfiguration);
  return Initialise(made, job);
}

}  // namespace EfiLoader
