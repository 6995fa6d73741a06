#pragma once

#include <cstdint>
#include <string_view>

// A Linux RAM disk is a cpio archive in the format "newc". Each member is this header, the name
// with a zero byte, zeros up to a multiple of 4, the data, and zeros again.
namespace LinuxEx {

struct HexNumber {
  char digits[8];  // the most significant one first
};

struct NodeHeader {
  char magic[6];
  HexNumber inode;
  HexNumber mode;  // with the type in bits 12 to 15
  HexNumber uid;
  HexNumber gid;
  HexNumber link_count;
  HexNumber mtime;
  HexNumber size;
  HexNumber device_major;
  HexNumber device_minor;
  HexNumber rdev_major;
  HexNumber rdev_minor;
  HexNumber name_size;  // with its zero byte
  HexNumber check;
};
static_assert(sizeof(NodeHeader) == 110);

inline constexpr std::string_view kNodeMagic = "070701";
inline constexpr std::string_view kTrailerName = "TRAILER!!!";  // the member that ends an archive

// Answers how many zeros follow so many bytes.
constexpr uint32_t FillSize(uint32_t size) {
  return -size % 4;
}

}  // namespace LinuxEx
