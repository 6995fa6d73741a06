#include "core/common/error_storage.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "core/common/error_record.h"
#include "core/common/lock.h"
#include "core/common/text.h"

namespace {

using Common::ErrorLocation;
using Common::ErrorRecord;
using Common::NamedParametersRecord;

constexpr uint8_t kVersion = 1;

// Fills a block of memory and goes on counting behind its end.
class Writer {
 public:
  Writer(void* data, uint32_t capacity) : data_(static_cast<char*>(data)), capacity_(capacity) {}

  void Bytes(const void* from, size_t count) {
    if (size_ < capacity_) memcpy(data_ + size_, from, std::min<size_t>(count, capacity_ - size_));
    size_ += uint32_t(count);
  }
  template <typename Value>
  void Number(Value number) {
    Bytes(&number, sizeof number);
  }
  void Text(const char* text) { Bytes(text, strlen(text) + 1); }
  void Text(const char16_t* text) {
    std::string narrow;
    Common::Utf16ToUtf8(narrow, text);
    Text(narrow.c_str());
  }
  uint32_t Size() const { return size_; }

 private:
  char* data_;
  uint32_t capacity_;
  uint32_t size_ = 0;
};

void WriteProperty(Writer& out, const ErrorRecord* record, const char* name) {
  out.Text(name);
  if (const char* text = record->kind->GetString(record, name)) {
    out.Number('A');
    out.Text(text);
  } else if (const char16_t* wide = record->kind->GetWideString(record, name)) {
    out.Number('W');
    out.Text(wide);
  } else {
    out.Number('N');
    out.Number(record->kind->GetInteger(record, name));
  }
}

void WriteChain(Writer& out, const ErrorRecord* record) {
  out.Number(kVersion);
  for (; record; record = record->inner) {
    out.Number(record->code);
    out.Number(record->location.id);
    std::u16string message;
    record->kind->GetMessage(message, record);
    out.Text(message.c_str());
    for (const std::string& name : PropertyNames(record)) WriteProperty(out, record, name.c_str());
    const auto place = [&](const char* name, const char* text) {
      if (!text) return;
      out.Text(name);
      out.Number('A');
      out.Text(text);
    };
    place("$file", record->location.file);
    place("$func", record->location.function);
    if (record->location.line) {
      out.Text("$line");
      out.Number('N');
      out.Number(uint64_t(record->location.line));
    }
    out.Text("");
  }
}

// Answers a copy that lasts for the rest of the run, one for each text: records hold plain pointers
// to the names of files and functions.
const char* InternString(const char* text) {
  static Common::Mutex mutex;
  static std::set<std::string> texts;
  const Common::ScopedLock lock(mutex);
  return texts.insert(text).first->c_str();
}

class Reader {
 public:
  Reader(const void* data, size_t size) : next_(static_cast<const char*>(data)), left_(size) {}

  template <typename Value>
  bool Number(Value& number) {
    if (left_ < sizeof number) return false;
    memcpy(&number, next_, sizeof number);
    Skip(sizeof number);
    return true;
  }
  // Answers null when the data end before the text does.
  const char* Text() {
    const char* text = next_;
    const auto* end = static_cast<const char*>(memchr(text, 0, left_));
    if (end) Skip(end + 1 - text);
    return end ? text : nullptr;
  }

 private:
  void Skip(size_t count) {
    next_ += count;
    left_ -= count;
  }

  const char* next_;
  size_t left_;
};

// The properties of a stored record on their way into a new one.
struct Properties {
  std::string names;
  std::vector<uint32_t> offsets;  // within `values`
  std::string values;

  void Add(const char* name, char tag, const void* value, size_t size) {
    if (!offsets.empty()) names += ',';
    names += name;
    if (values.size() % 2 == 0) values += '\0';  // the value behind the tag lies at an even offset
    offsets.push_back(uint32_t(values.size()));
    values += tag;
    values.append(static_cast<const char*>(value), size);
  }
};

bool ReadProperties(Reader& in, Properties& properties, ErrorLocation& location) {
  for (;;) {
    const char* name = in.Text();
    if (!name) return false;
    if (!*name) return true;
    // The names are kept as a list with commas: a comma in one would shift all values behind it.
    if (strchr(name, ',')) return false;
    char tag;
    if (!in.Number(tag)) return false;
    if (tag == 'N') {
      uint64_t number;
      if (!in.Number(number)) return false;
      if (strcmp(name, "$line") == 0) {
        location.line = uint32_t(number);
      } else {
        properties.Add(name, tag, &number, sizeof number);
      }
    } else if (tag == 'A' || tag == 'W') {
      const char* text = in.Text();
      if (!text) return false;
      if (tag == 'W') {
        std::u16string wide;
        if (!Common::Utf8ToUtf16(wide, text)) return false;
        properties.Add(name, tag, wide.c_str(), (wide.size() + 1) * sizeof(char16_t));
      } else if (strcmp(name, "$file") == 0) {
        location.file = InternString(text);
      } else if (strcmp(name, "$func") == 0) {
        location.function = InternString(text);
      } else {
        properties.Add(name, tag, text, strlen(text) + 1);
      }
    } else {
      return false;
    }
  }
}

ErrorRecord* BuildRecord(uint32_t code, const ErrorLocation& location,
                         const std::u16string& message, const Properties& properties) {
  const size_t message_at =
      sizeof(NamedParametersRecord) + properties.offsets.size() * sizeof(uint32_t);
  const size_t names_at = message_at + (message.size() + 1) * sizeof(char16_t);
  const size_t values_at = (names_at + properties.names.size() + 1 + 1) & ~size_t{1};
  auto* record = static_cast<NamedParametersRecord*>(NewErrorRecord(
      Common::NamedParametersKind, location, code, values_at + properties.values.size()));
  if (!record) return nullptr;
  char* start = reinterpret_cast<char*>(record);
  record->message = uint32_t(message_at);
  record->names = uint32_t(names_at);
  auto* offset = reinterpret_cast<uint32_t*>(record + 1);
  for (const uint32_t value : properties.offsets) *offset++ = uint32_t(values_at) + value;
  memcpy(start + message_at, message.c_str(), names_at - message_at);
  memcpy(start + names_at, properties.names.c_str(), properties.names.size() + 1);
  memcpy(start + values_at, properties.values.data(), properties.values.size());
  return record;
}

// Answers null at the end of the chain, at damaged data and without memory.
ErrorRecord* ReadRecord(Reader& in) {
  uint32_t code;
  ErrorLocation location{};
  if (!in.Number(code) || !in.Number(location.id) || code == 0) return nullptr;
  std::u16string message;
  const char* text = in.Text();
  if (!text || !Common::Utf8ToUtf16(message, text)) return nullptr;
  Properties properties;
  if (!ReadProperties(in, properties, location)) return nullptr;
  return BuildRecord(code, location, message, properties);
}

}  // namespace

std::vector<uint8_t> SerializeErrorChain(const Common::Error& error) {
  try {
    Writer measure(nullptr, 0);
    WriteChain(measure, error.Record());
    std::vector<uint8_t> bytes(measure.Size());
    Writer out(bytes.data(), measure.Size());
    WriteChain(out, error.Record());
    return bytes;
  } catch (...) {  // what a failed allocation raises depends on the caller's handler
    return {};
  }
}

uint32_t SerializeErrorChainStatic(const Common::Error& error, void* buffer, uint32_t capacity) {
  Writer out(buffer, capacity);
  try {
    WriteChain(out, error.Record());
  } catch (...) {
    // What was written so far still tells something.
  }
  return out.Size();
}

Common::Error DeserializeErrorChain(const void* data, int32_t size) {
  Common::Error chain;
  if (size < 1) return chain;
  Reader in(data, size);
  uint8_t version;
  if (!in.Number(version) || version != kVersion) return chain;
  try {
    ErrorRecord* last = nullptr;
    while (ErrorRecord* record = ReadRecord(in)) {
      if (last) {
        record->references = 1;  // held by the record before it
        last->inner = record;
      } else {
        chain = Common::Error(record);
      }
      last = record;
    }
  } catch (...) {
    // The records so far are complete.
  }
  return chain;
}

Common::Error Common::Error::DeepCopy() const {
  if (Code() == 0) return *this;
  const std::vector<uint8_t> bytes = SerializeErrorChain(*this);
  const Error copy = DeserializeErrorChain(bytes.data(), int32_t(bytes.size()));
  // A failure must not turn into success because memory is short.
  return copy.Code() != 0 ? copy : Error(GetOutOfMemoryErrorRecord());
}
