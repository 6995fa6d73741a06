#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class i_file;

// An element of an XML document with everything below it. Names are 8-bit, all other text UTF-16.
// Comments, processing instructions and the document type aren't kept.
struct xml_node {
  std::string name;
  std::map<std::string, std::u16string, std::less<>> attributes;
  std::vector<std::unique_ptr<xml_node>> children;
  // The text around the children: entry i stands before child i, the last one behind all children.
  // So there is always one entry more than children.
  std::vector<std::u16string> texts;
  xml_node* parent = nullptr;  // the element that has this one among its children

  explicit xml_node(std::string_view name) : name(name), texts(1) {}
  xml_node(const xml_node& other);  // with copies of all children, but without a parent
  xml_node& operator=(const xml_node&) = delete;

  void SetAttribute(std::string_view name, std::u16string_view value);
  void SetAttribute(std::string_view name, std::string_view value);
  void SetAttribute(std::string_view name, std::integral auto value) {
    SetAttribute(name, std::string_view(std::to_string(value)));
  }

  // The new child gets index `position` and follows an empty text.
  void InsertChild(size_t position, std::unique_ptr<xml_node> child);
  // The new child follows text `position` - 1, and an empty text follows the child. With
  // `position` = texts.size() it stands behind everything else.
  void InsertChildAtText(size_t position, std::unique_ptr<xml_node> child);
  // Hands out the child and joins the texts around it, with one space where two would meet. Answers
  // null when `child` isn't a child of this element.
  std::unique_ptr<xml_node> RemoveChild(const xml_node* child);

  // Answers the first direct child that fits, or null.
  const xml_node* FindChild(std::string_view name) const;
  const xml_node* FindChildWithAttribute(std::string_view name, std::string_view attribute,
                                         std::u16string_view value) const;

  // Answers the attribute's value in the type of the default, or the default when there is no such
  // attribute. Numbers are read as strtol and its kin do: leading digits count, none give 0, and
  // what is out of range gives the nearest number of the type.
  std::u16string GetAttribute(std::string_view name, std::u16string_view fallback) const;
  std::string GetAttribute(std::string_view name, std::string_view fallback) const;
  int32_t GetAttribute(std::string_view name, int32_t fallback) const;
  uint32_t GetAttribute(std::string_view name, uint32_t fallback) const;
  int64_t GetAttribute(std::string_view name, int64_t fallback) const;
  uint64_t GetAttribute(std::string_view name, uint64_t fallback) const;
};

struct xml_document {
  std::unique_ptr<xml_node> root;  // null in an empty document

  xml_document() = default;
  xml_document(const xml_document& other)
      : root(other.root ? std::make_unique<xml_node>(*other.root) : nullptr) {}
  xml_document(xml_document&&) = default;
  xml_document& operator=(xml_document other) {
    root = std::move(other.root);
    return *this;
  }

  // Replaces the document by the one in the stream. On failure `line` and `column`, both counted
  // from 1, tell where the reader stopped, and the root is whatever was read until then.
  bool Load(i_file& stream, uint32_t& line, uint32_t& column);
};

// Elements may nest this deep: everything that walks a tree calls itself for each level, and the
// firmware's stack is small.
inline constexpr uint32_t kMaxXmlLevels = 256;

uint32_t WideToUInt(std::u16string_view text);  // reads as GetAttribute does
