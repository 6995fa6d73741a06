#include <algorithm>
#include <map>

#include "core/common/text.h"
#include "core/file/file.h"
#include "core/xml/binary_xml.h"

namespace {

bool FitsFormat(const xml_node& element, uint32_t levels) {
  return levels > 0 && element.attributes.size() <= 255 &&
         std::all_of(element.children.begin(), element.children.end(),
                     [&](const auto& child) { return FitsFormat(*child, levels - 1); });
}

class BinaryXmlWriter {
 public:
  explicit BinaryXmlWriter(o_file& stream) : stream_(stream) {}

  void WriteBinaryXmlElement(const xml_node& element) {
    WriteBinaryXmlString(element.name);
    const uint8_t attributes = uint8_t(element.attributes.size());
    stream_.Write(&attributes, 1);
    for (const auto& [name, value] : element.attributes) {
      WriteBinaryXmlString(name);
      WriteBinaryXmlValue(value);
    }
    WriteLeb128(uint32_t(element.texts.size()));
    WriteBinaryXmlValue(element.texts[0]);
    for (size_t i = 0; i < element.children.size(); ++i) {
      WriteBinaryXmlElement(*element.children[i]);
      WriteBinaryXmlValue(element.texts[i + 1]);
    }
  }

 private:
  void WriteLeb128(uint32_t value) {
    uint8_t bytes[5];
    uint32_t count = 0;
    for (; value >= 0x80; value >>= 7) bytes[count++] = uint8_t(value | 0x80);
    bytes[count++] = uint8_t(value);
    stream_.Write(bytes, count);
  }

  void WriteBytes(const std::string& bytes) {
    WriteLeb128(uint32_t(bytes.size()));
    stream_.Write(bytes.data(), uint32_t(bytes.size()));
  }

  void WriteBinaryXmlString(const std::string& name) {
    const auto [known, added] = ids_.try_emplace(name, uint32_t(ids_.size()));
    WriteLeb128(known->second);
    if (added) WriteBytes(name);
  }

  void WriteBinaryXmlValue(const std::u16string& text) {
    std::string utf8;
    Common::Utf16ToUtf8(utf8, text.c_str());
    WriteBytes(utf8);
  }

  o_file& stream_;
  std::map<std::string, uint32_t> ids_;
};

}  // namespace

bool WriteBinaryXml(const xml_document& document, o_file& stream) {
  if (!document.root || !FitsFormat(*document.root, kMaxXmlLevels)) return false;
  stream.Write("BXML\1\1", 6);
  BinaryXmlWriter(stream).WriteBinaryXmlElement(*document.root);
  return !stream.HasError();
}
