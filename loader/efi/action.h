#pragma once

#include <boost/shared_ptr.hpp>
#include <string>

#include "core/common/error.h"

struct xml_node;

namespace EfiLoader {

// One thing that the configuration tells the loader to do: the action that ends the run, or one of
// the jobs before it. It keeps a pointer into the configuration's element tree, which outlives it.
// `Init` and `Execute` return their failure and throw nothing.
class Action {
 public:
  explicit Action(const xml_node* element) : element_(element) {}
  virtual ~Action() = default;

  virtual Common::Error Execute() = 0;
  // Reads the element's settings, once and before Execute. The base knows the "Loading" text.
  virtual Common::Error Init();

  // Make the object that the element names and initialise it. It is handed out only on success.
  static Common::Error CreateAction(const xml_node* element, boost::shared_ptr<Action>* action);
  static Common::Error CreateJob(const xml_node* element, boost::shared_ptr<Action>* job);

 protected:
  const std::u16string& LoadingText() const { return loading_text_; }  // empty when there is none
  const xml_node* Element() const { return element_; }

 private:
  std::u16string loading_text_;
  const xml_node* element_;
};

}  // namespace EfiLoader
