#include "core/xml/xml.h"

#include <algorithm>
#include <limits>
#include <type_traits>

#include "core/common/text.h"

namespace {

// Reads the text in base 10 as strtol, strtoul, strtoll or strtoull does, whichever gives a
// `Number`. The functions themselves won't do: the width of long differs between machines.
template <typename Number>
Number ParseDecimal(std::u16string_view text) {
  using Magnitude = std::make_unsigned_t<Number>;
  const auto unit = [&](size_t i) { return i < text.size() ? uint8_t(text[i]) : uint8_t(0); };
  size_t i = 0;
  while (unit(i) == ' ' || (unit(i) >= '\t' && unit(i) <= '\r')) ++i;
  const bool negative = unit(i) == '-';
  if (negative || unit(i) == '+') ++i;

  constexpr bool is_signed = std::is_signed_v<Number>;
  const Magnitude limit =
      Magnitude(std::numeric_limits<Number>::max()) + Magnitude(is_signed && negative);
  Magnitude value = 0;
  for (; unit(i) >= '0' && unit(i) <= '9'; ++i) {
    const Magnitude digit = unit(i) - '0';
    if (value > (limit - digit) / 10) {
      return is_signed && negative ? std::numeric_limits<Number>::min()
                                   : std::numeric_limits<Number>::max();
    }
    value = value * 10 + digit;
  }
  return Number(negative ? 0 - value : value);
}

template <typename Number>
Number GetNumber(const xml_node& element, std::string_view name, Number fallback) {
  const auto attribute = element.attributes.find(name);
  return attribute == element.attributes.end() ? fallback : ParseDecimal<Number>(attribute->second);
}

}  // namespace

xml_node::xml_node(const xml_node& other)
    : name(other.name), attributes(other.attributes), texts(other.texts) {
  children.reserve(other.children.size());
  for (const auto& child : other.children) {
    children.push_back(std::make_unique<xml_node>(*child));
    children.back()->parent = this;
  }
}

void xml_node::SetAttribute(std::string_view name, std::u16string_view value) {
  attributes[std::string(name)] = value;
}

void xml_node::SetAttribute(std::string_view name, std::string_view value) {
  attributes[std::string(name)] = WidenBytes(value);
}

void xml_node::InsertChild(size_t position, std::unique_ptr<xml_node> child) {
  child->parent = this;
  children.insert(children.begin() + position, std::move(child));
  texts.emplace(texts.begin() + position);
}

void xml_node::InsertChildAtText(size_t position, std::unique_ptr<xml_node> child) {
  child->parent = this;
  children.insert(children.begin() + (position ? position - 1 : 0), std::move(child));
  texts.emplace(texts.begin() + position);
}

std::unique_ptr<xml_node> xml_node::RemoveChild(const xml_node* child) {
  const auto found =
      std::find_if(children.begin(), children.end(), [&](auto& c) { return c.get() == child; });
  if (found == children.end()) return nullptr;
  const auto before = texts.begin() + (found - children.begin());
  const auto after = before + 1;

  if (before->ends_with(u' ') &&
      (after->starts_with(u' ') || (after->empty() && after + 1 == texts.end()))) {
    before->pop_back();
  } else if (before->empty() && before == texts.begin() && after->starts_with(u' ')) {
    after->erase(0, 1);
  }
  *before += *after;
  texts.erase(after);

  std::unique_ptr<xml_node> removed = std::move(*found);
  children.erase(found);
  return removed;
}

const xml_node* xml_node::FindChild(std::string_view name) const {
  for (const auto& child : children) {
    if (child->name == name) return child.get();
  }
  return nullptr;
}

const xml_node* xml_node::FindChildWithAttribute(std::string_view name, std::string_view attribute,
                                                 std::u16string_view value) const {
  for (const auto& child : children) {
    if (child->name != name) continue;
    const auto found = child->attributes.find(attribute);
    if (found != child->attributes.end() && found->second == value) return child.get();
  }
  return nullptr;
}

std::u16string xml_node::GetAttribute(std::string_view name, std::u16string_view fallback) const {
  const auto attribute = attributes.find(name);
  return std::u16string(attribute == attributes.end() ? fallback : attribute->second);
}

std::string xml_node::GetAttribute(std::string_view name, std::string_view fallback) const {
  const auto attribute = attributes.find(name);
  return attribute == attributes.end() ? std::string(fallback) : WideToNarrow(attribute->second);
}

int32_t xml_node::GetAttribute(std::string_view name, int32_t fallback) const {
  return GetNumber(*this, name, fallback);
}

uint32_t xml_node::GetAttribute(std::string_view name, uint32_t fallback) const {
  return GetNumber(*this, name, fallback);
}

int64_t xml_node::GetAttribute(std::string_view name, int64_t fallback) const {
  return GetNumber(*this, name, fallback);
}

uint64_t xml_node::GetAttribute(std::string_view name, uint64_t fallback) const {
  return GetNumber(*this, name, fallback);
}

uint32_t WideToUInt(std::u16string_view text) {
  return ParseDecimal<uint32_t>(text);
}
