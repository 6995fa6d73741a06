#include "core/xml/xml.h"

#include <gtest/gtest.h>

#include "core/common/text.h"

namespace {

using Texts = std::vector<std::u16string>;

xml_node* Append(xml_node& element, const char* name) {
  element.InsertChildAtText(element.texts.size(), std::make_unique<xml_node>(name));
  return element.children.back().get();
}

TEST(XmlNode, NumbersInAttributesReadAsStrtolReadsThem) {
  struct {
    const char16_t* text;
    int32_t i32;
    uint32_t u32;
    int64_t i64;
    uint64_t u64;
  } const kCases[] = {
      {u"", 0, 0, 0, 0},
      {u" \t+12abc", 12, 12, 12, 12},
      {u"- 1", 0, 0, 0, 0},
      {u"-1", -1, 4294967295, -1, 18446744073709551615u},
      {u"2147483648", 2147483647, 2147483648, 2147483648, 2147483648},
      {u"-2147483648", INT32_MIN, 2147483648, -2147483648, 18446744071562067968u},
      {u"4294967296", 2147483647, 4294967295, 4294967296, 4294967296},
      {u"-4294967296", INT32_MIN, 4294967295, -4294967296, 18446744069414584320u},
      {u"-9223372036854775808", INT32_MIN, 4294967295, INT64_MIN, 9223372036854775808u},
      {u"99999999999999999999", INT32_MAX, UINT32_MAX, INT64_MAX, UINT64_MAX},
      {u"-99999999999999999999", INT32_MIN, UINT32_MAX, INT64_MIN, UINT64_MAX},
      {u"\u0131\u01327", 127, 127, 127, 127},  // only the low bytes count
  };
  xml_node element("a");
  for (const auto& c : kCases) {
    SCOPED_TRACE(WideToNarrow(c.text));
    element.SetAttribute("n", c.text);
    EXPECT_EQ(element.GetAttribute("n", int32_t(7)), c.i32);
    EXPECT_EQ(element.GetAttribute("n", uint32_t(7)), c.u32);
    EXPECT_EQ(element.GetAttribute("n", int64_t(7)), c.i64);
    EXPECT_EQ(element.GetAttribute("n", uint64_t(7)), c.u64);
    EXPECT_EQ(WideToUInt(c.text), c.u32);
  }
  EXPECT_EQ(element.GetAttribute("N", 7u), 7u);
}

TEST(XmlNode, AttributesAreReplacedAndOrderedByBytes) {
  xml_node element("a");
  element.SetAttribute("b", INT64_MIN);
  element.SetAttribute("a", "\xC5");
  element.SetAttribute("B", u"x");
  element.SetAttribute("B", u"");
  std::string names;
  for (const auto& [name, value] : element.attributes) names += name;
  EXPECT_EQ(names, "Bab");
  EXPECT_EQ(element.GetAttribute("a", u""), u"\u00C5");
  EXPECT_EQ(element.GetAttribute("a", ""), "\xC5");
  EXPECT_EQ(element.GetAttribute("b", ""), "-9223372036854775808");
  EXPECT_EQ(element.GetAttribute("B", u"default"), u"");
  EXPECT_EQ(element.GetAttribute("c", u"default"), u"default");
}

TEST(XmlNode, ChildrenStandAmongTheTexts) {
  xml_node element("a");
  element.texts[0] = u"text";
  element.InsertChildAtText(1, std::make_unique<xml_node>("behind"));
  element.InsertChild(0, std::make_unique<xml_node>("before"));
  EXPECT_EQ(element.children[0]->name, "before");
  EXPECT_EQ(element.texts, (Texts{u"", u"text", u""}));
  EXPECT_EQ(element.children[1]->parent, &element);
}

TEST(XmlNode, RemovingAChildJoinsTheTextsAroundIt) {
  struct {
    Texts before;
    size_t child;
    Texts after;
  } const kCases[] = {
      {{u"x ", u" y"}, 0, {u"x y"}},          {{u"x ", u""}, 0, {u"x"}},
      {{u"x ", u"", u"y"}, 0, {u"x ", u"y"}}, {{u"", u" y"}, 0, {u"y"}},
      {{u"x", u"", u" y"}, 1, {u"x", u" y"}},
  };
  for (const auto& c : kCases) {
    xml_node element("a");
    while (element.texts.size() < c.before.size()) Append(element, "b");
    element.texts = c.before;
    const xml_node* child = element.children[c.child].get();
    EXPECT_EQ(element.RemoveChild(child).get(), child);
    EXPECT_EQ(element.texts, c.after);
    EXPECT_EQ(element.children.size() + 1, element.texts.size());
    EXPECT_EQ(element.RemoveChild(&element), nullptr);
  }
}

TEST(XmlNode, LookupsTakeTheFirstExactMatch) {
  xml_node element("a");
  Append(element, "Entry");
  xml_node* first = Append(element, "entry");
  xml_node* second = Append(element, "entry");
  second->SetAttribute("Key", u"F1");
  Append(*second, "inner");
  EXPECT_EQ(element.FindChild("entry"), first);
  EXPECT_EQ(element.FindChild("inner"), nullptr);
  EXPECT_EQ(element.FindChildWithAttribute("entry", "Key", u"F1"), second);
  EXPECT_EQ(element.FindChildWithAttribute("entry", "Key", u"f1"), nullptr);
}

TEST(XmlDocument, CopiesStandOnTheirOwn) {
  xml_document copy;
  {
    xml_document original;
    EXPECT_EQ(xml_document(original).root, nullptr);
    original.root = std::make_unique<xml_node>("a");
    Append(*Append(*original.root, "b"), "c")->texts[0] = u"text";
    copy = original;
    const xml_node part(*original.root->children[0]);
    EXPECT_EQ(part.parent, nullptr);
  }
  const xml_node& b = *copy.root->children[0];
  EXPECT_EQ(b.parent, copy.root.get());
  EXPECT_EQ(b.children[0]->parent, &b);
  EXPECT_EQ(b.children[0]->texts[0], u"text");
}

}  // namespace
