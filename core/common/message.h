#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

// Messages with numbered places, which arguments fill in their order:
//
//   Common::FormatMessage message(u"Cannot get file \"{0}\".");
//   message.Arg(path);
//   throw Common::Error(kHere.At(), 0x1480004, message.c_str());
//
// A place may name a form for its argument, and parameters of that form: "{0,bytesize,2}".
namespace Common::inline Vantrel {

class SubformatBase {
 public:
  virtual ~SubformatBase() = default;
  // Puts `value` into `out`, which is empty.
  virtual void Format(const std::u16string& value, std::u16string& out,
                      const std::u16string& parameters) = 0;
};

// The text of the message so far is the object's string.
class FormatMessage : public std::u16string {
 public:
  explicit FormatMessage(const std::u16string& pattern);
  FormatMessage(const FormatMessage&) = delete;
  FormatMessage& operator=(const FormatMessage&) = delete;

  // Fills every place of the next number. What doesn't read as a place stays in the text.
  void Arg(const std::u16string& value);

  // Adds a form beside "simple", "choice", "number", "bytesize" and "currency", which message.cpp
  // describes.
  void RegisterSubformat(const std::u16string& name, std::unique_ptr<SubformatBase> subformat);

 private:
  std::map<std::u16string, std::unique_ptr<SubformatBase>> subformats_;
  uint32_t index_ = 0;
};

}  // namespace Common::inline Vantrel

namespace Fdisk {
using Common::FormatMessage;  // its older name
}
