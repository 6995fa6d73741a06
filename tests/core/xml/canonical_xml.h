#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/common/text.h"
#include "core/xml/xml.h"

inline std::string EscapeXml(const std::u16string& text, bool in_attribute) {
  std::string utf8, escaped;
  Common::Utf16ToUtf8(utf8, text.data(), uint32_t(text.size()));
  for (const char c : utf8) {
    if (c == '&') {
      escaped += "&amp;";
    } else if (c == '<') {
      escaped += "&lt;";
    } else if (c == '>' && !in_attribute) {
      escaped += "&gt;";
    } else if (c == '"' && in_attribute) {
      escaped += "&quot;";
    } else if (c == '\r' || (in_attribute && (c == '\t' || c == '\n'))) {
      escaped += c == '\r' ? "&#xD;" : c == '\t' ? "&#x9;" : "&#xA;";
    } else {
      escaped += c;
    }
  }
  return escaped;
}

// The tree in the canonical form that `xmllint --c14n` prints.
inline std::string Canonical(const xml_node& element) {
  std::string out = "<" + element.name;
  for (const auto& [name, value] : element.attributes) {
    out += " " + name + "=\"" + EscapeXml(value, true) + "\"";
  }
  out += ">" + EscapeXml(element.texts.at(0), false);
  EXPECT_EQ(element.texts.size(), element.children.size() + 1);
  for (size_t i = 0; i < element.children.size(); ++i) {
    EXPECT_EQ(element.children[i]->parent, &element);
    out += Canonical(*element.children[i]) + EscapeXml(element.texts.at(i + 1), false);
  }
  return out + "</" + element.name + ">";
}
