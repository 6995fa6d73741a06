#pragma once

#include <memory>

struct xml_node;

namespace EfiLoader {

// One thing that the configuration tells the loader to do: the action that ends the run, or one of
// the jobs before it. Its constructor reads the settings. All failures are thrown.
class Action {
 public:
  virtual ~Action() = default;
  virtual void Execute() = 0;

  // Make the object that the element names. It may point into the element, which outlives it.
  static std::unique_ptr<Action> CreateAction(const xml_node& element);
  static std::unique_ptr<Action> CreateJob(const xml_node& element);
};

}  // namespace EfiLoader
