#include "core/common/message.h"

#include <algorithm>
#include <cstdio>

#include "core/common/text.h"

namespace Common::inline Vantrel {
namespace {

std::u16string TrimSpaces(const std::u16string& text) {
  const size_t first = text.find_first_not_of(u' ');
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(u' ') + 1 - first);
}

// Reads a number. One that can't be read to its end counts as far as it went, an empty text as
// `when_empty`.
uint64_t Number(const std::u16string& text, uint64_t when_empty = 0) {
  uint64_t number = when_empty;
  ParseNumber(number, text.c_str(), 10);
  return number;
}

// Shows the argument as it is.
class SubformatSimple : public SubformatBase {
  void Format(const std::u16string& value, std::u16string& out, const std::u16string&) override {
    out = value;
  }
};

// Shows the argument as it is, or with the parameter "hex" as a hexadecimal number.
class SubformatNumber : public SubformatBase {
  void Format(const std::u16string& value, std::u16string& out,
              const std::u16string& parameters) override {
    out = value;
    if (TrimSpaces(parameters) != u"hex") return;
    char digits[17];
    snprintf(digits, sizeof digits, "%llX", static_cast<unsigned long long>(Number(value)));
    out = WidenBytes(digits);
  }
};

// Shows a number of bytes in a fitting unit, with the wanted decimals: 1536 with one is "1.5 KB".
// Decimals are cut, not rounded.
class SubformatBytesize : public SubformatBase {
  void Format(const std::u16string& value, std::u16string& out,
              const std::u16string& parameters) override {
    constexpr const char16_t* kUnits[] = {u" Bytes", u" KB", u" MB", u" GB", u" TB"};
    const uint64_t bytes = Number(value);
    uint32_t unit = 0;
    while (unit < 4 && bytes >> 10 * (unit + 1)) ++unit;
    const uint64_t divisor = uint64_t{1} << 10 * unit;
    out = WidenBytes(FormatUnsigned64(bytes / divisor));
    // Behind the fortieth decimal there are only zeros.
    uint32_t decimals = std::min<uint32_t>(uint32_t(Number(parameters)), 40);
    if (decimals) out += u'.';
    for (uint64_t rest = bytes % divisor; decimals; --decimals) {
      rest *= 10;
      out += char16_t(u'0' + rest / divisor);
      rest %= divisor;
    }
    out += kUnits[unit];
  }
};

// Cuts the decimals behind the given one; 0 leaves all.
class SubformatCurrency : public SubformatBase {
  void Format(const std::u16string& value, std::u16string& out,
              const std::u16string& parameters) override {
    const uint64_t decimals = Number(parameters);
    const size_t point = value.find(u'.');
    out = value;
    if (decimals && point != value.npos && decimals < value.size() - point - 1) {
      out.resize(point + 1 + size_t(decimals));
    }
  }
};

// Shows the text of the first case that fits the number: "0#none|1#one|1<many". "#" stands for
// equal, "<" for greater than the case's number, ">" for less. Between two U+F800 every character
// is text.
class SubformatChoice : public SubformatBase {
  void Format(const std::u16string& value, std::u16string& out,
              const std::u16string& cases) override {
    std::u16string key, conditions, text;
    std::u16string* field = &key;
    bool quoted = false;
    for (const char16_t c : cases) {
      if (c == 0xF800) {
        quoted = !quoted;
        if (field == &conditions) field = &text;
        continue;
      }
      if (!quoted) {
        if (field != &text && (IsEqualSign(c) || c == u'>' || (c == u'<' && field == &key))) {
          field = &conditions;
        } else if (c == u' ' && field == &key) {
          continue;
        } else if (c == u'|' && field != &key) {
          if (ChoiceCase(value, key, conditions, text, out)) return;
          key.clear();
          conditions.clear();
          text.clear();
          field = &key;
          continue;
        } else if (field == &conditions) {
          field = &text;
        }
      }
      *field += c;
    }
    ChoiceCase(value, key, conditions, text, out);
  }

  static bool IsEqualSign(char16_t c) { return c == u'#' || c == 0x2264; }

  static bool ChoiceCase(const std::u16string& value, const std::u16string& key,
                         const std::u16string& conditions, const std::u16string& text,
                         std::u16string& out) {
    const uint64_t number = Number(value, UINT64_MAX);
    const uint64_t limit = Number(key, UINT64_MAX);
    const bool fits = std::any_of(conditions.begin(), conditions.end(), [=](char16_t condition) {
      return IsEqualSign(condition) ? number == limit
             : condition == u'<'    ? number > limit
                                    : number < limit;
    });
    if (fits) out += text;
    return !out.empty();
  }
};

// Answers the field behind the separator at `position`, which moves to the next separator, or to
// npos when the text ends first. Braces within a field come in pairs.
std::u16string NextField(const std::u16string& text, size_t& position) {
  if (text[position] == u'}') return {};
  const size_t start = position + 1;
  uint32_t depth = 0;
  for (size_t i = start; i < text.size(); ++i) {
    if (depth == 0 && (text[i] == u',' || text[i] == u'}')) {
      position = i;
      return text.substr(start, i - start);
    }
    if (text[i] == u'{') ++depth;
    if (text[i] == u'}') --depth;
  }
  position = text.npos;
  return {};
}

}  // namespace

FormatMessage::FormatMessage(const std::u16string& pattern) : std::u16string(pattern) {
  RegisterSubformat(u"simple", std::make_unique<SubformatSimple>());
  RegisterSubformat(u"choice", std::make_unique<SubformatChoice>());
  RegisterSubformat(u"bytesize", std::make_unique<SubformatBytesize>());
  RegisterSubformat(u"currency", std::make_unique<SubformatCurrency>());
  RegisterSubformat(u"number", std::make_unique<SubformatNumber>());
}

void FormatMessage::RegisterSubformat(const std::u16string& name,
                                      std::unique_ptr<SubformatBase> subformat) {
  subformats_[name] = std::move(subformat);
}

void FormatMessage::Arg(const std::u16string& value) {
  size_t place = find(u'{');
  while (place != npos) {
    size_t position = place;
    const std::u16string index = NextField(*this, position);
    if (position == npos) break;
    uint64_t number;
    if (!ParseNumber(number, index.c_str(), 10) || number != index_) {
      place = find(u'{', position + 1);
      continue;
    }
    std::u16string name = TrimSpaces(NextField(*this, position));
    if (position == npos) break;
    const std::u16string parameters = NextField(*this, position);
    if (position == npos) break;
    if (name.empty()) name = u"simple";
    std::u16string result;
    const auto subformat = subformats_.find(name);
    if (subformat != subformats_.end()) subformat->second->Format(value, result, parameters);
    replace(place, position + 1 - place, result);
    place = find(u'{', place + result.size());
  }
  ++index_;
}

}  // namespace Common::inline Vantrel
