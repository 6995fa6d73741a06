#include "core/xml/xml_lexer.h"

#include <algorithm>

#include "core/common/text.h"
#include "core/file/file.h"

namespace {

constexpr uint32_t kBlock = 32768;
constexpr uint32_t kLastCodePoint = 0x10FFFF;

bool IsWhitespace(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

bool IsControl(char c) {
  return uint8_t(c) < 32 && !IsWhitespace(c);
}

bool IsNameStart(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == ':';
}

bool IsName(char c) {
  return IsNameStart(c) || (c >= '0' && c <= '9') || c == '.' || c == '-';
}

// Tells whether text or a value goes on with this byte. The quote that may end it is the caller's
// business.
bool IsWord(char c) {
  return uint8_t(c) > 32 && c != '&' && c != '<';
}

void AppendCodePoint(std::u16string& text, uint32_t value) {
  if (value > 0xFFFF) {
    text += char16_t(0xD800 | ((value - 0x10000) >> 10));
    value = 0xDC00 | (value & 0x3FF);
  }
  text += char16_t(value);
}

}  // namespace

xml_lexer::xml_lexer(i_file& stream) : stream_(stream) {
  Next();
}

void xml_lexer::Next() {
  if (token == kEndOfInput) return;
  tokenText.clear();
  do {
    Count(scan_);
    switch (state_) {
      case State::Start:
        token = ReadStart();
        break;
      case State::Content:
        token = ReadContent();
        break;
      case State::CData:
        token = ReadCData();
        break;
      case State::Tag:
        token = ReadTag();
        break;
      case State::AttributeValue:
        token = ReadAttributeValue();
        break;
    }
  } while (token == kNothing);
}

// Makes sure that `count` bytes are ready behind the scan position, unless the data ends before.
void xml_lexer::Refill(size_t count) {
  while (buffer_.size() - scan_ < count && !endOfData_) {
    buffer_.erase(0, counted_);
    scan_ -= counted_;
    counted_ = 0;
    const size_t size = buffer_.size();
    // Binary data is read by another reader, which needs the stream right behind the magic.
    const uint32_t wanted = state_ == State::Start ? uint32_t(count - size) : kBlock;
    uint32_t got = 0;
    buffer_.resize(size + wanted);
    stream_.Read(buffer_.data() + size, wanted, &got);
    buffer_.resize(size + got);
    if (got == 0) {
      endOfData_ = true;
      buffer_ += '\0';
    }
  }
}

char xml_lexer::Peek() {
  if (scan_ == buffer_.size()) Refill(1);
  return buffer_[scan_];
}

bool xml_lexer::Follows(std::string_view text) const {
  return buffer_.compare(scan_, text.size(), text) == 0;
}

void xml_lexer::Count(size_t end) {
  for (; counted_ < end; ++counted_) {
    const char c = buffer_[counted_];
    if (c == '\n') {
      ++line;
      column = 0;
    } else if (c == '\t') {
      column = (column | 7) + 1;
    } else {
      ++column;
    }
  }
}

xml_lexer::Token xml_lexer::ReadStart() {
  Refill(4);
  state_ = State::Content;
  if (Follows("BXML")) {
    scan_ += 4;
    return kBinaryMagic;
  }
  if (Follows("\xEF\xBB\xBF")) scan_ += 3;
  return kNothing;
}

xml_lexer::Token xml_lexer::ReadContent() {
  Refill(10);  // as long as the longest markup, "<!DOCTYPE "
  const char c = buffer_[scan_];
  if (IsWhitespace(c)) {
    if (!preserve) return SkipWhitespace();
    while (IsWhitespace(Peek())) ++scan_;
    BeginText();
    return DecodeRun();
  }
  if (c == '<') return ReadMarkup();
  if (c == '&') return ReadReference();
  return ReadWord();
}

xml_lexer::Token xml_lexer::ReadMarkup() {
  if (Follows("<!--")) {
    scan_ += 4;
    return SkipPast("-->");
  }
  if (Follows("<?")) {
    scan_ += 2;
    return SkipPast("?>");
  }
  if (Follows("<!DOCTYPE") && IsWhitespace(buffer_[scan_ + 9])) {
    scan_ += 9;
    return SkipPast(">", '[');  // an internal subset would hold declarations that we don't follow
  }
  if (Follows("</") && IsNameStart(buffer_[scan_ + 2])) {
    scan_ += 2;
    ReadName();
    state_ = State::Tag;
    whitespaceMode_ = Whitespace::InText;
    return kEndTag;
  }

  const bool cdata = Follows("<![CDATA[");
  if (!cdata && !IsNameStart(buffer_[scan_ + 1])) return kError;
  if (whitespaceMode_ == Whitespace::Pending) {
    BeginText();
    return kText;  // the space before the markup, which is read again
  }
  if (cdata) {
    scan_ += 9;
    state_ = State::CData;
    whitespaceMode_ = Whitespace::InText;
    return kNothing;
  }
  ++scan_;
  ReadName();
  state_ = State::Tag;
  whitespaceMode_ = Whitespace::AfterMarkup;
  return kStartTag;
}

xml_lexer::Token xml_lexer::ReadCData() {
  Refill(3);
  if (Follows("]]>")) {
    scan_ += 3;
    state_ = State::Content;
    return kText;  // even an empty section is text, which may not stand behind the root
  }
  if (Peek() == '\r') {
    ++scan_;
    return kNothing;
  }
  if (IsControl(Peek())) return kError;
  do {
    ++scan_;
  } while (!IsControl(Peek()) && Peek() != '\r' && Peek() != ']');
  return DecodeRun();
}

xml_lexer::Token xml_lexer::ReadTag() {
  Refill(2);
  const char c = buffer_[scan_];
  if (IsWhitespace(c)) {
    ++scan_;
    return kNothing;
  }
  if (IsNameStart(c)) {
    ReadName();
    return kAttributeName;
  }
  if (c == '>') {
    ++scan_;
    state_ = State::Content;
    return kTagEnd;
  }
  if (Follows("/>")) {
    scan_ += 2;
    state_ = State::Content;
    whitespaceMode_ = Whitespace::InText;
    return kEmptyTagEnd;
  }
  if (c != '=') return Unexpected();
  do {
    ++scan_;
  } while (IsWhitespace(Peek()));
  if (Peek() != '"' && Peek() != '\'') return kError;
  quote_ = buffer_[scan_++];
  state_ = State::AttributeValue;
  whitespaceMode_ = Whitespace::AfterMarkup;
  return kAttributeValueStart;
}

xml_lexer::Token xml_lexer::ReadAttributeValue() {
  Refill(6);  // as long as the longest entity, "&quot;"
  const char c = buffer_[scan_];
  if (c == quote_) {
    ++scan_;
    quote_ = 0;
    state_ = State::Tag;
    whitespaceMode_ = Whitespace::AfterMarkup;
    return kNothing;
  }
  if (IsWhitespace(c)) return SkipWhitespace();
  if (c == '&') return ReadReference();
  return ReadWord();
}

xml_lexer::Token xml_lexer::ReadReference() {
  static constexpr struct {
    std::string_view text;
    char16_t character;
  } kEntities[] = {{"&quot;", '"'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&apos;", '\''}};
  BeginText();
  for (const auto& entity : kEntities) {
    if (!Follows(entity.text)) continue;
    scan_ += entity.text.size();
    tokenText += entity.character;
    return kText;
  }

  if (!Follows("&#")) return kError;
  scan_ += 2;
  const uint32_t base = Peek() == 'x' ? 16 : 10;
  if (base == 16) ++scan_;
  if (DigitValue(Peek()) >= base) return kError;
  uint32_t value = 0;
  for (; DigitValue(Peek()) < base; ++scan_) {
    value = std::min(value * base + DigitValue(Peek()), kLastCodePoint + 1);
  }
  if (Peek() != ';' || value > kLastCodePoint) return kError;
  ++scan_;
  AppendCodePoint(tokenText, value);
  return kText;
}

xml_lexer::Token xml_lexer::ReadWord() {
  if (!IsWord(Peek())) return Unexpected();
  while (IsWord(Peek()) && Peek() != quote_) ++scan_;
  BeginText();
  return DecodeRun();
}

xml_lexer::Token xml_lexer::SkipPast(std::string_view end, char forbidden) {
  for (;; ++scan_) {
    Refill(end.size());
    if (Follows(end)) break;
    if (IsControl(buffer_[scan_]) || buffer_[scan_] == forbidden) return Unexpected();
  }
  scan_ += end.size();
  return kNothing;
}

xml_lexer::Token xml_lexer::SkipWhitespace() {
  while (IsWhitespace(Peek())) ++scan_;
  if (whitespaceMode_ == Whitespace::InText) whitespaceMode_ = Whitespace::Pending;
  return kNothing;
}

void xml_lexer::ReadName() {
  tokenName.clear();
  for (; IsName(Peek()); ++scan_) tokenName += buffer_[scan_];
}

void xml_lexer::BeginText() {
  if (whitespaceMode_ == Whitespace::Pending) tokenText += u' ';
  whitespaceMode_ = Whitespace::InText;
}

// Appends the bytes from the token's start to the scan position to its text.
xml_lexer::Token xml_lexer::DecodeRun() {
  for (size_t i = counted_; i < scan_;) {
    const uint8_t lead = uint8_t(buffer_[i]);
    const size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    uint32_t value = length == 1 ? lead : lead & (0x7F >> length);
    bool valid = lead < 0x80 || (lead >= 0xC2 && lead <= 0xF4 && length <= scan_ - i);
    for (size_t k = 1; valid && k < length; ++k) {
      const uint8_t next = uint8_t(buffer_[i + k]);
      valid = (next & 0xC0) == 0x80;
      value = value << 6 | (next & 0x3F);
    }
    // The sequence is longer than needed, a surrogate, or not a character.
    if ((length == 3 && value < 0x800) || (length == 4 && value < 0x10000) ||
        (value >= 0xD800 && value < 0xE000) || value == 0xFFFE || value == 0xFFFF ||
        value > kLastCodePoint) {
      valid = false;
    }
    if (!valid) {
      Count(i);
      return kError;
    }
    AppendCodePoint(tokenText, value);
    i += length;
  }
  return kText;
}

// Data that just stops is an end, not an error: markup may stay open behind the root.
xml_lexer::Token xml_lexer::Unexpected() const {
  return endOfData_ && scan_ + 1 == buffer_.size() ? kEndOfInput : kError;
}
