#pragma once

#include <string>

#include "core/xml/xml.h"

class i_file;
class o_file;

// Binary XML holds the same tree as the text form, with each name spelled out only once.

// Receives a document piece by piece: for each element its start, its attributes, the text before
// its first child, then each child with the text behind it, and its end.
class xml_reader_interface {
 public:
  virtual ~xml_reader_interface() = default;
  virtual void StartDocument() {}
  virtual void EndDocument() {}
  virtual void StartElement(const std::string& /*name*/) {}
  virtual void EndElement() {}
  virtual void Attribute(const std::string& /*name*/, const std::u16string& /*value*/) {}
  virtual void Text(const std::u16string& /*text*/) {}
  virtual void ByteText(const std::string& /*text*/) {}
};

// Builds the tree of a document from these events. Of attributes with one name the first counts,
// and 8-bit text is left out.
class binary_reader : public xml_reader_interface {
 public:
  explicit binary_reader(xml_document& target) : target_(target) {}
  void StartDocument() override { element_ = nullptr; }
  void StartElement(const std::string& name) override;
  void EndElement() override { element_ = element_->parent; }
  void Attribute(const std::string& name, const std::u16string& value) override;
  void Text(const std::u16string& text) override;

 private:
  xml_document& target_;
  xml_node* element_ = nullptr;  // the innermost one that is still open
};

// Reads a document. The stream stands right behind the magic "BXML". Answers false when the data is
// damaged or the stream fails; nothing is reported after the damage.
bool ReadBinaryXml(xml_reader_interface& sink, i_file& stream);

// Writes a document. Answers false when the stream fails, or, with nothing written, when the format
// can't hold the document: it has no root, an element with more than 255 attributes or more than
// kMaxXmlLevels levels.
bool WriteBinaryXml(const xml_document& document, o_file& stream);
