#include <gtest/gtest.h>

#include <random>

#include "core/file/memory_file.h"
#include "core/xml/xml.h"
#include "tests/core/xml/canonical_xml.h"
#include "tests/simulated/command.h"

namespace {

struct Outcome {
  bool loaded;
  uint32_t line, column;
  std::string tree;
};

Outcome Load(const std::string& text) {
  buf_ifile<char> stream(text.data(), uint32_t(text.size()));
  xml_document document;
  Outcome outcome{};
  outcome.loaded = document.Load(stream, outcome.line, outcome.column);
  if (document.root) outcome.tree = Canonical(*document.root);
  return outcome;
}

std::string Nested(int levels) {
  std::string text;
  for (int i = 0; i < levels; ++i) text += "<a>";
  for (int i = 0; i < levels; ++i) text += "</a>";
  return text;
}

TEST(XmlLoad, JudgesDocumentsAsXmllintDoesButForKnownDifferences) {
  struct {
    std::string text;
    bool ours, theirs;
  } const kCases[] = {
      {"<a/>", true, true},
      {"<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<!-- c --><a b='\"'/>\n<!-- c -->", true,
       true},
      {"\xEF\xBB\xBF<a/>", true, true},
      {"<!DOCTYPE a><a/>", true, true},
      {"<a>&#x41;&#65;&quot;&lt;&gt;&amp;&apos;</a >", true, true},
      {"<a><![CDATA[ ]] > <b> &nbsp; ]]]></a>", true, true},
      {"<a>\xC2\x80\xE0\xA0\x80\xED\x9F\xBF\xEF\xBF\xBD\xF0\x90\x80\x80\xF4\x8F\xBF\xBF</a>", true,
       true},

      {"", false, false},
      {"a", false, false},
      {"<", false, false},
      {"<a", false, false},
      {"<a>", false, false},
      {"\xFF\xFE<\0a\0/\0>\0", false, false},
      {"<a b='1' b='2'/>", false, false},
      {"<a></A>", false, false},
      {"<a></a b='1'>", false, false},
      {"<a><b></a></b>", false, false},
      {"<a b/>", false, false},
      {"<a b=1/>", false, false},
      {"<a b='<'/>", false, false},
      {"<a b='&'/>", false, false},
      {"<a / >", false, false},
      {"<a>&#X41;</a>", false, false},
      {"<a>&nbsp;</a>", false, false},
      {"<a>&#;</a>", false, false},
      {"<a>&#x;</a>", false, false},
      {"<a>&#x110000;</a>", false, false},
      {"<a>&#4294967361;</a>", false, false},
      {"<a>&amp</a>", false, false},
      {"<a>\x01</a>", false, false},
      {std::string("<a>\0</a>", 8), false, false},
      {"<a>\xC0\x80</a>", false, false},
      {"<a>\xE0\x9F\xBF</a>", false, false},
      {"<a>\xED\xA0\x80</a>", false, false},
      {"<a>\xEF\xBF\xBE</a>", false, false},
      {"<a>\xF0\x8F\xBF\xBF</a>", false, false},
      {"<a>\xF4\x90\x80\x80</a>", false, false},
      {"<a>\xE2\x82</a>", false, false},
      {"<a>\x80</a>", false, false},
      {"<a/>text", false, false},
      {"<a/><b/>", false, false},
      {"<a/><", false, false},
      {"<a/><![CDATA[]]>", false, false},
      {"<a/><![CDATA[", false, false},
      {"<a/>&amp;", false, false},
      {"<a><!-- </a>", false, false},
      {Nested(256), true, true},
      {Nested(258), false, false},

      {"<a b=\"1\"c=\"2\"/>", true, false},
      {"<a>]]></a>", true, false},
      {"<a><!-- -- ---></a>", true, false},
      {"<a>&#0;</a>", true, false},
      {"<a><!DOCTYPE a>text</a>", true, false},
      {"<a/><!-- open", true, false},
      {"<a/><? open", true, false},
      {"<!DOCTYPE a [<!ENTITY b 'c'>]><a/>", false, true},
      {"<\xC3\xA4/>", false, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.text.substr(0, 80));
    EXPECT_EQ(Load(c.text).loaded, c.ours);
    EXPECT_EQ(Simulated::RunCommand("xmllint --noout in 2>&-; echo $?", c.text),
              c.theirs ? "0\n" : "1\n");
  }
}

TEST(XmlLoad, ReadsTheContentThatXmllintReads) {
  std::string text =
      "<?xml version='1.0'?>\n<!DOCTYPE menu SYSTEM 'menu.dtd'>\n"
      "<menu z='1' Z=\"'2'\" a='&lt;&#10;&quot;\xC3\xA4'><_e.1-x/>one<e f='&#x1F600;'>two words"
      "</e><e xml:space='preserve'>  kept \t\n&#13;<i> </i></e>"
      "<![CDATA[<raw> & ]] ]]>&#x20AC;\xE2\x82\xAC\xF0\x9F\x98\x80";
  for (int i = 0; i < 20000; ++i) text += "<n i='" + std::to_string(i) + "'>word</n>";
  text += "</menu>";
  const Outcome outcome = Load(text);
  EXPECT_TRUE(outcome.loaded);
  EXPECT_TRUE(outcome.tree == Simulated::RunCommand("xmllint --nonet --c14n in 2>&-", text));
}

TEST(XmlLoad, NormalisesWhiteSpaceUnlessToldToPreserveIt) {
  const std::string kCases[][2] = {
      {"<a>  x   y  </a>", "<a>x y</a>"},
      {"<a xml:space='preserve'>  x   y  </a>", "<a xml:space=\"preserve\">  x   y  </a>"},
      {"<a> <b/> <c/> </a>", "<a><b></b> <c></c></a>"},
      {"<a>x <b/>y</a>", "<a>x <b></b>y</a>"},
      {"<a>x&amp; y &#32; </a>", "<a>x&amp; y  </a>"},
      {"<a b=' 1  2 ' c='&#10;'/>", "<a b=\"1 2\" c=\"&#xA;\"></a>"},
      {"<a>x <!-- c --> y</a>", "<a>x y</a>"},
      {"<a> <![CDATA[ x\r\n]]> </a>", "<a> x\n</a>"},
      {"<a>x <![CDATA[]]></a>", "<a>x </a>"},
      {"<a><b xml:space='preserve'> <i> </i> </b> <b xml:space='preserve'/> </a>",
       "<a><b xml:space=\"preserve\"> <i> </i> </b> <b xml:space=\"preserve\"></b></a>"},
      {"<a><b xml:space='preserve'/ ></a>", "<a><b xml:space=\"preserve\"></b></a>"},
      {"<a xml:space='preserve'><b xml:space='default'> </b></a>",
       "<a xml:space=\"preserve\"><b xml:space=\"default\"> </b></a>"},
  };
  for (const auto& [text, tree] : kCases) EXPECT_EQ(Load(text).tree, tree) << text;
}

TEST(XmlLoad, TellsWhereItStopped) {
  struct {
    std::string text;
    uint32_t line, column;
  } const kCases[] = {
      {"<a>\n  <b></B></a>", 2, 6},
      {"<a>\t&x;</a>", 1, 9},
      {"<a>\n\n x \xC3\xA4 y\xFF</a>", 3, 8},
      {"<a b='1'\n b='2'/>", 2, 2},
      {"<a>\n <!-- open", 2, 2},
      {"<a>\n text\n", 3, 1},
      {"\xEF\xBB\xBF<a>&", 1, 7},
      {Nested(257), 1, 769},
  };
  for (const auto& c : kCases) {
    const Outcome outcome = Load(c.text);
    EXPECT_FALSE(outcome.loaded);
    EXPECT_EQ(outcome.line, c.line) << c.text;
    EXPECT_EQ(outcome.column, c.column) << c.text;
  }
}

// Delivers what it has in small pieces, then fails or ends.
class SlowStream : public i_file {
 public:
  SlowStream(const std::string& text, uint32_t piece, bool fails)
      : text_(text), piece_(piece), fails_(fails) {}
  using i_file::Read;
  void Read(void* to, uint32_t count, uint32_t* got) override {
    if (HasError()) return;
    *got = uint32_t(text_.copy(static_cast<char*>(to), std::min(count, piece_), position_));
    position_ += *got;
    if (*got == 0 && fails_) lastError = Common::Error({}, 0x40001);
  }

 private:
  const std::string text_;
  const uint32_t piece_;
  const bool fails_;
  size_t position_ = 0;
};

TEST(XmlLoad, TakesShortReadsAndFailsWithTheStream) {
  const std::string text =
      "\xEF\xBB\xBF<!DOCTYPE a><a b='&quot;\xE2\x82\xAC'><![CDATA[x]]><!-- c --></a>";
  for (uint32_t piece = 1; piece < text.size(); ++piece) {
    xml_document document;
    uint32_t line, column;
    SlowStream stream(text, piece, false);
    EXPECT_TRUE(document.Load(stream, line, column));
    EXPECT_EQ(Canonical(*document.root), Load(text).tree);
    SlowStream failing(text, piece, true);
    EXPECT_FALSE(document.Load(failing, line, column));
  }
}

TEST(XmlLoad, SurvivesDamagedText) {
  const std::string text =
      "<?xml version='1.0'?><!DOCTYPE a><a b='1 2' c=\"&lt;&#x1F600;\">x <b xml:space='preserve'> "
      "</b><![CDATA[ ]] ]]><!-- c -->\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80 &#65;<c/></a>";
  ASSERT_TRUE(Load(text).loaded);
  for (size_t size = 0; size < text.size(); ++size) {
    EXPECT_FALSE(Load(std::string(text, 0, size)).loaded) << size;
  }
  std::mt19937 random(1);
  for (int i = 0; i < 5000; ++i) {
    std::string damaged = text;
    damaged[random() % damaged.size()] = char(random());
    Load(damaged);  // whatever comes of it, the sanitizers and the tree's own checks watch
  }
}

}  // namespace
