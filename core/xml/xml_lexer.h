#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class i_file;

// Cuts XML text in UTF-8 into tokens. White space in text and in attribute values is normalised on
// the way: none at the ends, one space between words.
class xml_lexer {
 public:
  enum Token {
    kEndOfInput,  // stays
    kError,
    kStartTag,  // "<name"
    kTagEnd,    // ">"
    kEmptyTagEnd,
    kEndTag,  // "</name"
    kAttributeName,
    kAttributeValueStart,  // "=" and the quote; the value follows as text
    kText,                 // a piece of it: more may follow
    kBinaryMagic,          // the data is binary XML, and the stream stands right behind the magic
    kNothing,              // skipped input; Next never stops here
  };

  explicit xml_lexer(i_file& stream);  // reads the first token
  void Next();

  Token token = kNothing;
  std::string tokenName;
  std::u16string tokenText;

  // This is the place where the token begins. A tab leads to the next multiple of 8, any other byte
  // counts 1.
  uint32_t line = 1;
  uint32_t column = 0;

  bool preserve = false;  // white space between tags is text as it stands

 private:
  enum class State { Start, Content, CData, Tag, AttributeValue };
  enum class Whitespace {
    AfterMarkup,  // dropped
    Pending,      // seen, and worth one space if more text follows
    InText,
  };

  void Refill(size_t count);
  char Peek();
  bool Follows(std::string_view text) const;
  void Count(size_t end);

  Token ReadStart();
  Token ReadContent();
  Token ReadMarkup();
  Token ReadCData();
  Token ReadTag();
  Token ReadAttributeValue();
  Token ReadReference();
  Token ReadWord();

  Token SkipPast(std::string_view end, char forbidden = 0);
  Token SkipWhitespace();
  void ReadName();
  void BeginText();
  Token DecodeRun();
  Token Unexpected() const;

  i_file& stream_;
  State state_ = State::Start;
  Whitespace whitespaceMode_ = Whitespace::AfterMarkup;
  char quote_ = 0;  // the one that ends the attribute value, 0 outside of one

  std::string buffer_;  // read and not yet used up; a 0 byte stands behind the last data
  size_t counted_ = 0;  // start of the current token, up to which `line` and `column` count
  size_t scan_ = 0;     // the next byte to look at
  bool endOfData_ = false;
};
