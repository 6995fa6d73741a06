#include "core/file/file.h"
#include "core/xml/binary_xml.h"
#include "core/xml/xml.h"
#include "core/xml/xml_lexer.h"

namespace {

bool ParseAttributes(xml_node& element, xml_lexer& lexer) {
  while (lexer.token == xml_lexer::kAttributeName) {
    const auto [attribute, added] = element.attributes.try_emplace(lexer.tokenName);
    if (!added) return false;
    lexer.Next();
    if (lexer.token != xml_lexer::kAttributeValueStart) return false;
    for (lexer.Next(); lexer.token == xml_lexer::kText; lexer.Next()) {
      attribute->second += lexer.tokenText;
    }
    if (attribute->first == "xml:space" && attribute->second == u"preserve") lexer.preserve = true;
  }
  return true;
}

// Parses from the token behind the start tag's name to the one behind the element. `levels` are
// allowed below it. It calls itself for each of them, so nothing large may live here.
bool ParseElement(xml_node& element, xml_lexer& lexer, uint32_t levels) {
  const bool preserve_around = lexer.preserve;
  if (!ParseAttributes(element, lexer)) return false;
  if (lexer.token == xml_lexer::kTagEnd) {
    lexer.Next();
    while (lexer.token != xml_lexer::kEndTag) {
      if (lexer.token == xml_lexer::kText) {
        element.texts.back() += lexer.tokenText;
        lexer.Next();
      } else if (lexer.token == xml_lexer::kStartTag && levels > 0) {
        element.InsertChildAtText(element.texts.size(),
                                  std::make_unique<xml_node>(lexer.tokenName));
        lexer.Next();
        if (!ParseElement(*element.children.back(), lexer, levels - 1)) return false;
      } else {
        return false;
      }
    }
    if (lexer.tokenName != element.name) return false;
    lexer.Next();
    if (lexer.token != xml_lexer::kTagEnd) return false;
  } else if (lexer.token != xml_lexer::kEmptyTagEnd) {
    return false;
  }
  // What follows belongs to the element around this one.
  lexer.preserve = preserve_around;
  lexer.Next();
  return true;
}

bool ParseDocument(xml_document& document, xml_lexer& lexer) {
  if (lexer.token != xml_lexer::kStartTag) return false;
  document.root = std::make_unique<xml_node>(lexer.tokenName);
  lexer.Next();
  return ParseElement(*document.root, lexer, kMaxXmlLevels - 1) &&
         lexer.token == xml_lexer::kEndOfInput;
}

}  // namespace

bool xml_document::Load(i_file& stream, uint32_t& line, uint32_t& column) {
  root.reset();
  xml_lexer lexer(stream);
  bool complete;
  if (lexer.token == xml_lexer::kBinaryMagic) {
    binary_reader builder(*this);
    complete = ReadBinaryXml(builder, stream);
  } else {
    complete = ParseDocument(*this, lexer);
  }
  line = lexer.line;
  column = lexer.column + 1;
  return complete && !stream.HasError();
}
