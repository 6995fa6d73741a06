/*
 * Checks the binary form of XML documents in both directions. Load and Write wrap the reader and
 * the writer around strings, Parse builds a document from text, and Canonical turns trees into
 * strings that can be compared. A failed load is told apart by the stream's error: 0x40002 if the
 * data ended too early, 0 if their content was wrong.
 */
#include "core/xml/binary_xml.h"

#include <gtest/gtest.h>

#include <random>

#include "core/file/memory_file.h"
#include "tests/core/file/full_disk.h"
#include "tests/core/xml/canonical_xml.h"

namespace {

using namespace std::string_literals;

struct Outcome {
  // Separate from the error, because damaged content fails without leaving one in the stream.
  bool loaded;
  uint32_t error;
  std::string tree;
};

Outcome Load(const std::string& bytes) {
  buf_ifile<char> stream(bytes.data(), uint32_t(bytes.size()));
  xml_document document;
  uint32_t line, column;
  const bool loaded = document.Load(stream, line, column);
  // A failed load may leave no root, which then counts as an empty tree.
  return {loaded, stream.TakeError().Code(), document.root ? Canonical(*document.root) : ""};
}

std::string Write(const xml_document& document) {
  const std::unique_ptr<Common::MemoryFile> file(Common::CreateMemoryFile());
  EXPECT_TRUE(WriteBinaryXml(document, *file));
  return std::string(file->GetData(), file->GetSize());
}

xml_document Parse(const std::string& text) {
  buf_ifile<char> stream(text.data(), uint32_t(text.size()));
  xml_document document;
  uint32_t line, column;
  EXPECT_TRUE(document.Load(stream, line, column));
  return document;
}

TEST(BinaryXml, ReadsBothLayouts) {
  const std::string kCases[][2] = {
      {"\1\1\0\1a\0\1\0"s, "<a></a>"},
      {"\1\7\5\1a\2\0\1b\1x\0\1y\2\2hi\5\0\1\0\0"s, "<a b=\"x\">hi<a></a></a>"},
      {"\2\1\1\1a\0\5hi\0"s, "<a></a>"},
      {"\2\1\1\1a\0\4hi\0"s, "<a>hi</a>"},
      {"\2\1\1\1a\2\1b\7xyz\2\006123\0\0\1\0\4hi\0\2.\0"s, "<a b=\"xyz\"><a>hi</a>.</a>"},
  };
  for (const auto& [bytes, tree] : kCases) {
    // The reader has to stop where the document ends, so what follows must not disturb it.
    const Outcome outcome = Load("BXML" + bytes + "more");
    EXPECT_TRUE(outcome.loaded) << tree;
    EXPECT_EQ(outcome.tree, tree);
    // Each shorter piece must fail as cut off; none may pass for a complete document.
    for (size_t size = 0; size < bytes.size(); ++size) {
      const Outcome cut = Load("BXML" + bytes.substr(0, size));
      EXPECT_FALSE(cut.loaded) << tree << size;
      EXPECT_EQ(cut.error, 0x40002u);
    }
  }
}

TEST(BinaryXml, RefusesDamage) {
  // Both strings nest exactly as deep as allowed and load once they are closed. The same strings
  // with one more level are among the refused cases.
  std::string deep = "\1\1\0\1a\0"s;
  for (uint32_t level = 1; level < kMaxXmlLevels; ++level) deep += "\2\0\0\0"s;
  std::string deep2 = "\2\1\1\1a\0\0"s;
  for (uint32_t level = 1; level < kMaxXmlLevels; ++level) deep2 += "\1\0\0"s;
  // Far more zeros than needed: they close the open levels, and the rest is ignored like other
  // bytes behind a document.
  const std::string end(1000, '\0');
  EXPECT_TRUE(Load("BXML" + deep + "\1" + end).loaded);
  EXPECT_TRUE(Load("BXML" + deep2 + end).loaded);

  const std::string kCases[] = {
      "\3\1\0\1a\0\1\0"s,                      // unknown layout
      "\1\1\0\1a\0\0\0"s,                      // no text at all
      "\1\1\200\200\200\200\20\1a\0\1\0"s,     // 33 bits
      "\1\1\200\200\200\200\200\0\1a\0\1\0"s,  // six bytes
      "\2\1\0"s,                               // an end mark for a root
      deep + "\2\0\0\0\1"s + end,
      deep2 + "\1\0\0"s + end,
  };
  for (const std::string& bytes : kCases) {
    const Outcome outcome = Load("BXML" + bytes);
    EXPECT_FALSE(outcome.loaded) << testing::PrintToString(bytes.substr(0, 20));
    EXPECT_EQ(outcome.error, 0u);
  }
  // Sizes that the data can't have must not be allocated.
  EXPECT_EQ(Load("BXML\1\1\0\377\377\377\377\17abc"s).error, 0x40002u);
  EXPECT_EQ(Load("BXML\1\1\0\1a\0\377\377\377\377\17\0"s).error, 0x40002u);
}

TEST(BinaryXml, WritesEachNameOnce) {
  EXPECT_EQ(Write(Parse("<a/>")), "BXML\1\1\0\1a\0\1\0"s);
  // The names a and b occur twice each in the text but once in the bytes, since later uses refer
  // to the first. The value "&#0;x" ends at its zero, so the only x is that of b, and the umlaut
  // takes two bytes in UTF-8.
  EXPECT_EQ(Write(Parse("<a b='x' a='&#0;x'><b/>&#xE4;</a>")),
            "BXML\1\1\0\1a\2\0\0\1\1b\1x\2\0\1\0\1\0\2\303\244"s);
}

TEST(BinaryXml, ADocumentComesBackAsItWas) {
  std::string text = "<menu delay='5'>x<e xml:space='preserve'> \n&#13;</e>&#x1F600;<big>";
  // The long text and the 200 names push sizes and name numbers beyond what a single byte of the
  // format can hold.
  text += std::string(100000, 'x') + "</big>";
  for (int i = 0; i < 200; ++i) text += "<n" + std::to_string(i) + " i='&#10;'/>";
  const xml_document document = Parse(text + "</menu>");
  const std::string bytes = Write(document);
  // Writing must not change the document, and the same document must give the same bytes.
  EXPECT_EQ(Write(document), bytes);
  EXPECT_TRUE(Load(bytes).tree == Canonical(*document.root));
}

TEST(BinaryXml, WritesNothingThatWouldReadBackDifferently) {
  const std::unique_ptr<Common::MemoryFile> file(Common::CreateMemoryFile());
  xml_document document;
  EXPECT_FALSE(WriteBinaryXml(document, *file));
  document.root = std::make_unique<xml_node>("a");
  document.root->InsertChild(0, std::make_unique<xml_node>("b"));
  // One attribute more than can be written; with 255 the same tree goes through.
  for (int i = 0; i < 256; ++i) document.root->children[0]->SetAttribute(std::to_string(i), i);
  EXPECT_FALSE(WriteBinaryXml(document, *file));
  // The excess sits in a child, yet not even the beginning was written: the whole tree is checked
  // first.
  EXPECT_EQ(file->GetSize(), 0u);
  document.root->children[0]->attributes.erase("0");
  EXPECT_EQ(Load(Write(document)).tree, Canonical(*document.root));

  document = Parse("<a/>");
  // Wraps the root once for each allowed level, which makes the tree one level too deep.
  for (uint32_t level = 0; level < kMaxXmlLevels; ++level) {
    auto outer = std::make_unique<xml_node>("a");
    outer->InsertChild(0, std::move(document.root));
    document.root = std::move(outer);
  }
  EXPECT_FALSE(WriteBinaryXml(document, *file));
  EXPECT_EQ(file->GetSize(), 0u);
}

TEST(BinaryXml, AFullDiskFailsTheWriter) {
  FullDisk disk(3);
  EXPECT_FALSE(WriteBinaryXml(Parse("<a/>"), disk));
  // The writer only returns false; the reason stays with the output until it is taken.
  EXPECT_EQ(disk.TakeError().Code(), 0x40004u);
}

TEST(BinaryXml, SurvivesDamagedData) {
  const std::string old_layout = Write(Parse("<a b='1' c='2'>x<b a='&#xE4;'/><c>y<a/></c>z</a>"));
  const std::string new_layout = "BXML\2\1\1\1a\2\1b\7xyz\2\006123\0\0\1\0\4hi\0\2.\1\0\5hi\0\0\0"s;
  // A fixed seed, so a failure comes back in the next run.
  std::mt19937 random(1);
  for (int i = 0; i < 10000; ++i) {
    std::string damaged = i % 2 ? old_layout : new_layout;
    // Spares the first four bytes. Without that mark the data would not be read as binary at all,
    // and the round would test nothing here.
    damaged[4 + random() % (damaged.size() - 4)] = char(random());
    Load(damaged);  // whatever comes of it, the sanitizers and the tree's own checks watch
  }
}

}  // namespace
