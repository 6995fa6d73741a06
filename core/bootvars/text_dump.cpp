#include "core/bootvars/text_dump.h"

#include "core/common/guid.h"
#include "core/common/text.h"

namespace Uefi {
namespace {

constexpr const char16_t* kNewLine = u"\r\n";

void AppendLine(std::u16string& text, const char16_t* label, const Common::Error& error,
                const std::u16string& value) {
  text.append(label).append(error.Code() == 0 ? value : u"Unknown").append(kNewLine);
}

}  // namespace

void DumpLoadOptions(const LoadOptions& options, std::u16string& text) {
  std::u16string path;
  efi::Guid guid{};
  uint32_t number = 0;
  uint64_t start = 0;
  uint64_t size = 0;
  const Common::Error no_path = options.GetPath(path);
  const Common::Error no_guid = options.GetPartitionGUID(guid);
  const Common::Error no_number = options.GetPartitionNumber(number);
  const Common::Error no_start = options.GetPartitionStart(start);
  const Common::Error no_size = options.GetPartitionSize(size);
  AppendLine(text, u"Description: ", Common::NoError, options.GetDescription());
  AppendLine(text, u"Path: ", no_path, path);
  AppendLine(text, u"GUID: ", no_guid, WidenBytes(Common::GuidToString(guid)));
  AppendLine(text, u"Partition number: ", no_number, WidenBytes(FormatUnsigned64(number)));
  AppendLine(text, u"Begin: ", no_start, WidenBytes(FormatUnsigned64(start)));
  AppendLine(text, u"Partition Size: ", no_size, WidenBytes(FormatUnsigned64(size)));
  text.append(kNewLine).append(u"----------------").append(kNewLine).append(kNewLine);
}

Common::Error DumpBootEntry(BootEntry& entry, std::u16string& text) {
  text += u"---- " + WidenBytes(FormatUnsigned64(entry.GetNumber())) + u" ----" + kNewLine;
  boost::shared_ptr<LoadOptions> options;
  Common::Error error = entry.GetLoadOptions(options);
  if (error.Code() != 0) return error;
  DumpLoadOptions(*options, text);
  Bytes value;
  error = entry.GetRawData(value);
  if (error.Code() != 0) return error;
  if (!value.empty()) text.append(u"Hex dump:").append(kNewLine);
  for (const uint8_t byte : value) {
    char16_t digits[3];
    FormatHexDigits8(digits, byte, kTerminate);
    text.append(digits).append(u" ");
  }
  text += kNewLine;
  return Common::NoError;
}

}  // namespace Uefi
