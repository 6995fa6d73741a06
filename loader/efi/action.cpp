#include "loader/efi/action.h"

#include "loader/efi/chain_load.h"
#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/jobs.h"
#include "loader/efi/load_kernel.h"
#include "loader/efi/menu.h"

namespace EfiLoader {
namespace {

// Every element may have a "Loading" text, though only kernels show theirs.
void CheckLoadingText(const xml_node& element) {
  const xml_node* loading = element.FindChild("Loading");
  Require(!loading || !GetText(*loading, "Text").empty(), kConfigSource.Stored(229, "Init"),
          kBadConfiguration);
}

}  // namespace

std::unique_ptr<Action> Action::CreateAction(const xml_node& element) {
  std::unique_ptr<Action> action;
  if (element.name == "Menu") action = std::make_unique<Menu>(element);
  if (element.name == "Chainload") action = std::make_unique<ChainLoad>(element);
  if (element.name == "LoadKernel") action = std::make_unique<LoadKernel>(element);
  Require(action != nullptr, kConfigSource.Stored(216), kBadConfiguration);
  CheckLoadingText(element);
  return action;
}

std::unique_ptr<Action> Action::CreateJob(const xml_node& element) {
  std::unique_ptr<Action> job;
  if (element.name == "Rename") job = std::make_unique<RenameJob>(element);
  if (element.name == "RemoveFakeBootNext") job = std::make_unique<RemoveFakeBootNextJob>();
  Require(job != nullptr, kConfigSource.Stored(120), kBadConfiguration);
  CheckLoadingText(element);
  return job;
}

}  // namespace EfiLoader
