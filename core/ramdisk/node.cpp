/*
 * Converts members of a newc archive between their stored form and Node, and brings paths into one
 * form. Reading takes the fixed header, decodes its hexadecimal fields, then takes the name with
 * its fill, and so stops at the first data byte; the caller has to pass the data and their fill
 * before it reads again. Writing sends header, name and fill as one block, after which the caller
 * owes the data. Both directions share one table of type bits.
 */
#include "core/ramdisk/node.h"

#include <algorithm>

#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/ramdisk/node_format.h"

namespace LinuxEx {
namespace {

constexpr Common::SourceFile kHere{"core/ramdisk/node"};

constexpr uint32_t kTypeBits = 0xF000;
// The order is that of NodeType, since an index here is converted to the enumerator and back.
constexpr uint32_t kTypes[] = {0x8000, 0x4000, 0xA000, 0xC000, 0x1000, 0x2000, 0x6000};

constexpr uint32_t kLongestName = 4096;  // with its zero byte; kernels pass over longer ones

// A type that isn't in the table gives the index behind its end, 7, which is NodeType::Unknown.
// Mode 0x41ED leaves 0x4000, index 1, a directory.
NodeType GetType(uint32_t mode) {
  return NodeType(std::ranges::find(kTypes, mode & kTypeBits) - kTypes);
}

uint32_t hex2byte(const HexNumber& number) {
  uint32_t value = 0;
  for (const char digit : number.digits) {
    const uint8_t digit_value = DigitValue(uint8_t(digit));
    if (digit_value > 15) throw Common::Error(kHere.At(), Common::kFileCorrupted);
    value = value << 4 | digit_value;
  }
  return value;
}

HexNumber ToHex(uint32_t value) {
  HexNumber number;
  for (int i = 0; i < 8; ++i) number.digits[i] = "0123456789ABCDEF"[value >> (28 - 4 * i) & 15];
  return number;
}

}  // namespace

bool operator>>(i_file& input, Node& node) {
  // The default argument is evaluated where `check` is called, so each error carries the line of
  // its own check.
  const auto check = [](bool sound, uint32_t line = __builtin_LINE()) {
    if (!sound) throw Common::Error(kHere.Stored(line, "operator>>"), Common::kFileCorrupted);
  };
  NodeHeader header;
  uint32_t got = 0;
  input.Read(&header, sizeof(header), &got);
  if (input.HasError()) throw input.TakeError();
  // Only an input that ends exactly between members ends well; a part of a header fails in the
  // next check.
  if (got == 0) return false;
  check(got == sizeof(header) && std::string_view(header.magic, 6) == kNodeMagic);

  node.inode = hex2byte(header.inode);
  const uint32_t mode = hex2byte(header.mode);
  node.mode = mode & ~kTypeBits;
  node.uid = hex2byte(header.uid);
  node.gid = hex2byte(header.gid);
  node.link_count = hex2byte(header.link_count);
  node.mtime = hex2byte(header.mtime);
  node.size = hex2byte(header.size);
  node.device.assign(header.device_major.digits, sizeof(HexNumber));
  node.device.append(header.device_minor.digits, sizeof(HexNumber));
  node.rdev_major = hex2byte(header.rdev_major);
  node.rdev_minor = hex2byte(header.rdev_minor);

  const uint32_t name_size = hex2byte(header.name_size);
  check(name_size > 0 && name_size <= kLongestName);
  // The fill counts from the start of the header. For the trailer, 110 + 11 bytes need 3 more, so
  // 14 are read here.
  node.name.resize(name_size + FillSize(sizeof(header) + name_size));
  input.Read(node.name.data(), uint32_t(node.name.size()));
  if (input.HasError()) throw input.TakeError();
  // The first zero byte must be the last one of the stated size, which rules out both a missing
  // terminator and a zero within the name.
  check(node.name.find('\0') == name_size - 1);
  node.name.resize(name_size - 1);

  node.type = GetType(mode);
  if (node.name == kTrailerName) {
    // For kernels a link of this name is a link, and the archive goes on.
    check(node.size == 0 && node.type != NodeType::SymLink);
    // The trailer may come without type bits, so it gets a type before the check for unknown ones.
    node.type = NodeType::File;
  }
  check(node.type != NodeType::Unknown);
  return true;
}

void operator<<(o_file* output, const Node& node) {
  if (!output) throw Common::Error(kHere.At(), Common::kWriteFailed);
  NodeHeader header;
  kNodeMagic.copy(header.magic, sizeof(header.magic));
  header.inode = ToHex(node.inode);
  // Unknown has no place in the table and must not index it.
  header.mode = ToHex(node.mode | (node.type == NodeType::Unknown ? 0 : kTypes[int(node.type)]));
  header.uid = ToHex(node.uid);
  header.gid = ToHex(node.gid);
  header.link_count = ToHex(node.link_count);
  header.mtime = ToHex(node.mtime);
  header.size = ToHex(node.size);
  header.rdev_major = ToHex(node.rdev_major);
  header.rdev_minor = ToHex(node.rdev_minor);
  header.name_size = ToHex(uint32_t(node.name.size()) + 1);
  header.device_major = header.device_minor = header.check = ToHex(0);

  std::string block(reinterpret_cast<const char*>(&header), sizeof(header));
  block += node.name;
  block += '\0';
  block.resize(block.size() + FillSize(uint32_t(block.size())));
  output->Write(block.data(), uint32_t(block.size()));
  if (output->HasError()) throw output->TakeError();
}

void NormalizePath(std::string& path) {
  std::string result;
  for (size_t start = 0, end; start < path.size(); start = end + 1) {
    end = std::min(path.find('/', start), path.size());
    const std::string_view part = std::string_view(path).substr(start, end - start);
    if (part.empty() || part == ".") continue;
    if (part == "..") {
      const size_t slash = result.rfind('/');
      // At the top there is nothing to drop, so ".." never climbs out: "../etc" becomes "etc".
      result.erase(slash == result.npos ? 0 : slash);
    } else {
      if (!result.empty()) result += '/';
      result += part;
    }
  }
  path = result;
}

}  // namespace LinuxEx
