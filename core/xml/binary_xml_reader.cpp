#include <algorithm>
#include <map>

#include "core/common/text.h"
#include "core/file/file.h"
#include "core/xml/binary_xml.h"

namespace {

// This is thrown at the first damage, so that nothing is made of what follows it.
struct Damaged {};

// Does what the two layouts of the format have in common.
class xml_reader_core {
 public:
  xml_reader_core(i_file& stream, xml_reader_interface& sink) : sink_(sink), stream_(stream) {}
  virtual ~xml_reader_core() = default;

  void Parse() {
    sink_.StartDocument();
    if (!Read(kMaxXmlLevels)) throw Damaged();
    sink_.EndDocument();
  }

 protected:
  // Reports one element with everything in it. Answers false when an end mark stands in its place.
  // It calls itself for each of the `levels` that are allowed, so nothing large may live there.
  virtual bool Read(uint32_t levels) = 0;

  uint8_t ReadByte() {
    uint8_t byte = 0;
    ReadExact(&byte, 1);
    return byte;
  }

  uint32_t ReadLeb128() {
    uint32_t value = 0;
    for (uint32_t shift = 0;; shift += 7) {
      const uint8_t byte = ReadByte();
      if (shift == 28 && byte > 0x0F) throw Damaged();  // more than 32 bits
      value |= uint32_t(byte & 0x7F) << shift;
      if (byte < 0x80) return value;
    }
  }

  // Reads the bytes in pieces, so that a damaged length takes no more memory than there is data.
  std::string ReadBinaryXmlBytes(uint32_t length) {
    std::string bytes;
    while (bytes.size() < length) {
      const size_t size = bytes.size();
      const uint32_t piece = std::min<uint32_t>(length - size, 32768);
      bytes.resize(size + piece);
      ReadExact(bytes.data() + size, piece);
    }
    return bytes;
  }

  std::u16string ReadBinaryXmlUtf8(uint32_t length) {
    std::u16string text;
    Common::Utf8ToUtf16(text, ReadBinaryXmlBytes(length).c_str());
    return text;
  }

  // Reads a name: its number, and at the number's first use also its text. Where an end mark is
  // allowed, 0 is one, and the answer false.
  bool ReadBinaryXmlString(std::string& out, bool end_allowed) {
    const uint32_t id = ReadLeb128();
    if (end_allowed && id == 0) return false;
    auto known = strings_.find(id);
    if (known == strings_.end()) {
      known = strings_.emplace(id, ReadBinaryXmlBytes(ReadLeb128())).first;
    }
    out = known->second;
    return true;
  }

  xml_reader_interface& sink_;

 private:
  void ReadExact(void* to, uint32_t count) {
    stream_.Read(to, count);
    if (stream_.HasError()) throw Damaged();
  }

  i_file& stream_;
  std::map<uint32_t, std::string> strings_;
};

// Reads layout 1, the one that is written: counts stand before attributes and texts.
class xml_reader_binary_old : public xml_reader_core {
  using xml_reader_core::xml_reader_core;

  bool Read(uint32_t levels) override {
    if (levels == 0) throw Damaged();
    ReadStart();
    uint32_t texts = ReadLeb128();
    if (texts == 0) throw Damaged();
    ReadText();
    while (--texts > 0) {
      Read(levels - 1);
      ReadText();
    }
    sink_.EndElement();
    return true;
  }

  void ReadStart() {
    std::string name;
    ReadBinaryXmlString(name, false);
    sink_.StartElement(name);
    for (uint8_t attributes = ReadByte(); attributes > 0; --attributes) {
      ReadBinaryXmlString(name, false);
      sink_.Attribute(name, ReadBinaryXmlUtf8(ReadLeb128()));
    }
  }

  void ReadText() { sink_.Text(ReadBinaryXmlUtf8(ReadLeb128())); }
};

// Reads layout 2: end marks stand behind attributes and children, and the low bit of a length tells
// 8-bit text from UTF-8.
class xml_reader_binary_new : public xml_reader_core {
  using xml_reader_core::xml_reader_core;

  bool Read(uint32_t levels) override {
    if (!ReadStart(levels)) return false;
    ReadBinaryXmlTextRecord();
    while (Read(levels - 1)) ReadBinaryXmlTextRecord();
    sink_.EndElement();
    return true;
  }

  bool ReadStart(uint32_t levels) {
    std::string name;
    if (!ReadBinaryXmlString(name, true)) return false;
    if (levels == 0) throw Damaged();
    sink_.StartElement(name);
    while (ReadBinaryXmlString(name, true)) {
      sink_.Attribute(name, ReadBinaryXmlUtf8(ReadLeb128() >> 1));
    }
    return true;
  }

  void ReadBinaryXmlTextRecord() {
    const uint32_t length = ReadLeb128();
    if (length & 1) {
      sink_.ByteText(ReadBinaryXmlBytes(length >> 1));
    } else {
      sink_.Text(ReadBinaryXmlUtf8(length >> 1));
    }
  }
};

}  // namespace

bool ReadBinaryXml(xml_reader_interface& sink, i_file& stream) {
  uint8_t version[2] = {};  // the layout, and a byte without a meaning
  stream.Read(version, 2);
  if (stream.HasError()) return false;
  try {
    if (version[0] == 1) {
      xml_reader_binary_old(stream, sink).Parse();
    } else if (version[0] == 2) {
      xml_reader_binary_new(stream, sink).Parse();
    } else {
      return false;
    }
  } catch (const Damaged&) {
    return false;
  }
  return true;
}

void binary_reader::StartElement(const std::string& name) {
  auto element = std::make_unique<xml_node>(name);
  xml_node* const started = element.get();
  if (element_) {
    element_->InsertChildAtText(element_->texts.size(), std::move(element));
  } else {
    target_.root = std::move(element);
  }
  element_ = started;
}

void binary_reader::Attribute(const std::string& name, const std::u16string& value) {
  element_->attributes.emplace(name, value);
}

void binary_reader::Text(const std::u16string& text) {
  element_->texts.back() = text;
}
