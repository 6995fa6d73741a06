// Shows what the file-system drivers make of a volume, so that it can be compared with what a real
// tool says, or looked into by a person.

#include <openssl/evp.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <iostream>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/common/error_text.h"
#include "core/common/file_errors.h"
#include "core/common/text.h"
#include "core/file/filesys/framework/driver_objects.h"
#include "core/file/filesys/mount/factories.h"
#include "tests/simulated/disk.h"
#include "tests/tools/backup.h"
#include "tests/tools/change.h"
#include "tests/tools/objects.h"

namespace {

// Opens a disk image, or the part of it from an offset on, through the driver factories and runs
// one command on the root directory that they return. Listing and summing share one path: a
// recursive walk calls back for each entry, a describing function turns it into a line, and the
// lines are sorted before they are printed. File contents pass in pieces through one buffer that
// stays allocated between files. Commands that change the volume flush it after their last step.
// Failures travel as exceptions up to main, which turns them into a message and exit code 1.
constexpr Common::SourceFile kHere{"tests/tools/volume"};

constexpr char kUsage[] =
    "volume info IMAGE[@OFFSET]          type, label, size and free space\n"
    "volume list IMAGE[@OFFSET] [PATH]   every entry below PATH: type, size, seconds and path\n"
    "volume sums IMAGE[@OFFSET] [PATH]   every plain file below PATH, as sha256sum prints it\n"
    "volume read IMAGE[@OFFSET] PATH     the file's bytes\n"
    "volume change IMAGE[@OFFSET] <STEPS one step a line, its fields parted by tabs:\n"
    "                                    put PATH FILE (a file of this machine)\n"
    "                                    write PATH POSITION FILE   resize PATH BYTES\n"
    "                                    mkdir PATH   remove PATH   rmdir PATH\n"
    "                                    rename PATH NEWPATH   link PATH NEWPATH\n"
    "                                    symlink PATH TARGET   time PATH SECONDS\n"
    "                                    mode PATH OCTAL   owner PATH USER GROUP   flush\n"
    "volume save IMAGE[@OFFSET] [PATH] >FILE   the entry with all that the driver knows of it\n"
    "volume restore IMAGE[@OFFSET] PATH <FILE  makes the entry PATH from that\n"
    "  --sector N                        the disk's block size, 512 unless given\n"
    "  --count                           at the end, the requests and bytes that the disk served\n"
    "  --fail N                          the disk refuses the Nth write; N+: all after it too\n";

// A null text gives an empty string.
std::string ToUtf8(const char16_t* text) {
  std::string result;
  Common::Utf16ToUtf8(result, text ? text : u"");
  return result;
}

// Letters as in find's %y.
char TypeLetter(uint32_t type) {
  switch (type) {
    case kCharacterDevice:
      return 'c';
    case kBlockDevice:
      return 'b';
    case kFifo:
      return 'p';
    case kSocket:
      return 's';
    case kSymbolicLink:
    case kMountPoint:
    case kDirectoryLink:
      return 'l';
    default:
      // The link kinds must have their own cases above, since this comparison alone decides the
      // rest: from kDirectory upwards a type counts as a directory, below it as a file.
      return type >= kDirectory ? 'd' : 'f';
  }
}

using Visit = std::function<void(const std::string& path, i_dir& directory, i_dir::iterator&)>;

// Visits every entry below the directory, whose own path is `path`, with "/" behind it. On a
// damaged volume a directory can lead back to one of those above it.
void Walk(i_dir& directory, const std::string& path, const Visit& visit,
          std::set<uint64_t> above = {}) {
  const auto entry = Opened(directory.GetIterator(), directory);
  for (; !entry->HasError(); entry->Next()) {
    const std::string name = path + ToUtf8(entry->FileName());
    visit(name, directory, *entry);
    if (entry->FileType() != kDirectory) continue;
    // The set holds the ids of the directories between the start and this one, not of all that
    // were seen, so two entries side by side may share an id. The start itself is not in it: if A
    // holds B and B holds A, a walk from A enters B, then A, and throws when it meets B again.
    // Each level works on its own copy, and the id is erased after the descent.
    const auto [id, is_new] = above.insert(entry->InodeId());
    if (!is_new) throw Common::Error(kHere.At(), Common::kFileCorrupted);
    Walk(*Opened(directory.OpenDir(entry.get()), directory), name + "/", visit, above);
    above.erase(id);
  }
  // Reaching the end also shows as an error on the iterator, so that one code means success and
  // any other is thrown on.
  const Common::Error end = entry->TakeError();
  if (end.Code() != Common::kEndOfFile.code) throw end;
}

// Hands the file to `take` piece by piece, in order. The buffer is static and used again by the
// next read, so `take` must be done with the bytes, or have copied them, when it returns.
void ReadAll(ri_file& file, const std::function<void(const void*, size_t)>& take) {
  // Touching small pages for the first time would take longer than reading the image.
  constexpr uint64_t kLargePage = 2 << 20;
  constexpr uint64_t kLargestPiece = 64 << 20;
  static std::unique_ptr<void, decltype(&free)> piece(nullptr, free);
  static uint64_t size = 0;
  // Rounds up to whole large pages, as aligned_alloc wants a multiple of the alignment. An empty
  // file gives 2 MiB, one of 3 MiB gives 4 MiB, and from 64 MiB on it is 66 MiB. The buffer only
  // ever grows.
  const uint64_t wanted = (std::min(file.GetSize(), kLargestPiece) / kLargePage + 1) * kLargePage;
  if (wanted > size) {
    piece.reset(aligned_alloc(kLargePage, wanted));
    size = wanted;
    if (size > kLargePage) madvise(piece.get(), size, MADV_HUGEPAGE);
  }
  for (;;) {
    uint32_t got = 0;
    file.Read(piece.get(), uint32_t(size), &got);
    // The file's error is looked at before the count, so that a failed read is not taken for the
    // end of the file.
    Check(file);
    if (!got) break;
    take(piece.get(), got);
  }
}

std::string Sha256(ri_file& file) {
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                        EVP_MD_CTX_free);
  EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr);
  ReadAll(file,
          [&](const void* data, size_t size) { EVP_DigestUpdate(context.get(), data, size); });
  uint8_t digest[32];
  EVP_DigestFinal_ex(context.get(), digest, nullptr);
  std::string text;
  char digits[3];
  // Two digits and the closing zero fill `digits`; sprintf returns 2, so the zero is not appended.
  // 32 bytes give 64 characters.
  for (const uint8_t byte : digest) text.append(digits, size_t(sprintf(digits, "%02x", byte)));
  return text;
}

void PrintInfo(rio_dir& root) {
  FileSystemTypeRequest type{{RequestCode("GFST")}, {}};
  Send(root, type);
  char16_t label[256];
  root.GetVolumeLabel(label, std::size(label));
  Check(root);
  uint64_t total, free, available;
  root.GetDriveSize(&total, &free, &available);
  Check(root);
  printf("type %s\nlabel %s\ntotal %llu\nfree %llu\n", ToUtf8(type.name).c_str(),
         ToUtf8(label).c_str(), (unsigned long long)total, (unsigned long long)free);
}

// The line that tells of an entry, or nothing.
using Describe = std::string (*)(const std::string& path, i_dir& directory, i_dir::iterator&);

// The entries' lines, sorted by path. When the walk fails, those that it has come to.
void PrintEntries(rio_dir& root, std::string path, Describe describe) {
  while (path.ends_with('/')) path.pop_back();
  // With its trailing slashes gone, "/" becomes empty like a missing PATH, and both open the root
  // as ".". Paths below the root are then printed without a leading slash.
  const auto directory = Opened(root.OpenDir(path.empty() ? u"." : ToUtf16(path).c_str()), root);

  std::vector<std::pair<std::string, std::string>> lines;
  std::exception_ptr failure;
  try {
    Walk(*directory, path.empty() ? "" : path + "/",
         [&](const std::string& name, i_dir& parent, i_dir::iterator& entry) {
           const std::string line = describe(name, parent, entry);
           if (!line.empty()) lines.emplace_back(name, line);
         });
  } catch (...) {
    // Held back until the lines gathered so far are sorted and printed, then thrown again so that
    // the command still fails.
    failure = std::current_exception();
  }
  std::sort(lines.begin(), lines.end());
  for (const auto& [name, line] : lines) printf("%s\n", line.c_str());
  if (failure) std::rethrow_exception(failure);
}

std::string DescribeEntry(const std::string& path, i_dir&, i_dir::iterator& entry) {
  const uint32_t type = entry.FileType();
  const int64_t time = entry.ModificationTime();
  // Rounds milliseconds down, also before 1970, where division alone would round towards zero: -1
  // gives 0 - 1 = -1, -2000 gives -2, and 1999 gives 1.
  const int64_t seconds = time / 1000 - (time % 1000 < 0);
  const uint64_t size = type == kPlainFile ? entry.Size() : 0;
  return std::string(1, TypeLetter(type)) + " " + std::to_string(size) + " " +
         std::to_string(seconds) + " " + path;
}

// A "\" before the digest says that the name is escaped.
std::string DescribeSum(const std::string& path, i_dir& directory, i_dir::iterator& entry) {
  // The empty line makes PrintEntries leave the entry out.
  if (entry.FileType() != kPlainFile) return "";
  std::string name;
  for (const char c : path) {
    if (c == '\\')
      name += "\\\\";
    else if (c == '\n')
      name += "\\n";
    else if (c == '\r')
      name += "\\r";
    else
      name += c;
  }
  // The file is opened through the iterator's entry in its parent directory, not by path from the
  // root. A file named a\b prints as "\", the digest, two spaces and a\\b.
  return (name == path ? "" : "\\") + Sha256(*Opened(directory.Open(&entry, true), directory)) +
         "  " + name;
}

void PrintFile(rio_dir& root, const std::string& path) {
  const auto file = Opened(root.Open(ToUtf16(path).c_str(), true), root);
  ReadAll(*file, [](const void* data, size_t size) {
    if (fwrite(data, 1, size, stdout) != size) throw std::runtime_error("standard output is full");
  });
}

// Takes an option and its value out of the arguments.
std::string TakeOption(std::vector<std::string>& arguments, const std::string& name,
                       const std::string& otherwise) {
  const auto option = std::find(arguments.begin(), arguments.end(), name);
  if (option == arguments.end()) return otherwise;
  if (option + 1 == arguments.end()) throw std::runtime_error(name + " needs a value");
  // Copied before the erase, which moves the later arguments down over it.
  const std::string value = option[1];
  arguments.erase(option, option + 2);
  return value;
}

bool Run(std::vector<std::string> arguments) {
  const auto sector = uint32_t(std::stoul(TakeOption(arguments, "--sector", "512")));
  const std::string fail = TakeOption(arguments, "--fail", "");
  // All options are taken out before the arguments are counted, so they may stand anywhere on the
  // command line.
  const bool count = std::erase(arguments, "--count") != 0;
  if (arguments.size() < 2 || arguments.size() > 3 || !sector) return false;

  const std::string& command = arguments[0];
  std::string image = arguments[1];
  const std::string path = arguments.size() == 3 ? arguments[2] : "";
  uint64_t offset = 0;
  const size_t at = image.rfind('@');
  if (at != image.npos) {
    offset = std::stoull(image.substr(at + 1));
    image.resize(at);
  }

  Simulated::ImageDisk disk(image, sector);
  // stoul stops at the "+", so "3+" gives 3 and the flag for all later writes.
  if (!fail.empty()) disk.RefuseWrite(std::stoul(fail), fail.ends_with('+'));
  // The offset is in bytes and is rounded down to a block: 1048576 with blocks of 512 gives block
  // 2048. The range runs from there to the disk's last block.
  const uint64_t start = offset / sector;
  {
    // This scope closes the root before the counts are read below, so they include what closing it
    // asks of the disk.
    Common::Error reason;
    const std::unique_ptr<rio_dir> root =
        FileSystemFactoryTable[kAnyFactory].OpenFileSystemRootInRange(
            &disk, start, disk.GetLastBlock() + 1 - start, &reason);
    // A reported error is told apart from a null root without one, which means that no driver took
    // the volume.
    if (reason.Code() != 0) throw reason;
    if (!root) throw std::runtime_error("no driver takes this volume");
    if (command == "info") {
      PrintInfo(*root);
    } else if (command == "list") {
      PrintEntries(*root, path, DescribeEntry);
    } else if (command == "sums") {
      PrintEntries(*root, path, DescribeSum);
    } else if (command == "read" && !path.empty()) {
      PrintFile(*root, path);
    } else if (command == "change" && path.empty()) {
      ChangeVolume(*root, std::cin);
      Flush(*root);
    } else if (command == "save") {
      SaveEntry(*root, path, std::cout);
    } else if (command == "restore" && !path.empty()) {
      RestoreEntry(*root, path, std::cin);
      Flush(*root);
    } else {
      // Reached by an unknown command and by one whose PATH is missing or not wanted, but only
      // after the volume was opened; main then prints the usage.
      return false;
    }
  }
  if (count) {
    // Goes to stderr, so that the output of read or save holds nothing but data.
    fprintf(stderr, "requests %zu bytes %llu\n", disk.requests.size(),
            (unsigned long long)disk.bytes_moved);
  }
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    if (Run({argv + 1, argv + argc})) return 0;
    fputs(kUsage, stderr);
  } catch (const FailedStep& failure) {
    fprintf(stderr, "step %d: %s\n", failure.number,
            ToUtf8(Common::FormatErrorChain(failure.error).c_str()).c_str());
  } catch (const Common::Error& error) {
    fprintf(stderr, "%s\n", ToUtf8(Common::FormatErrorChain(error).c_str()).c_str());
  } catch (const std::exception& error) {
    fprintf(stderr, "%s\n", error.what());
  }
  return 1;
}
