/*
 * Carries out a script of changes on a volume. ChangeVolume reads the lines, RunStep splits each
 * into fields and finds its operation in kSteps, and that operation calls the directory or a
 * stream and throws the error left there. The table also gives the number of fields, which is
 * checked first, because the operations index the fields without looking.
 */
#include "tests/tools/change.h"

#include <fstream>
#include <functional>
#include <map>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "core/file/filesys/framework/posix.h"
#include "tests/tools/objects.h"

namespace {

using Fields = std::vector<std::string>;

// Writes from the stream's current position on, which is why Write seeks first.
void WriteFrom(rio_file& to, const std::string& path) {
  std::ifstream from(path, std::ios::binary);
  if (!from) throw std::runtime_error("can't open " + path);
  constexpr size_t kPiece = 16 << 20;
  // Made once: with sanitizers it takes longer than a small step.
  static const std::unique_ptr<void, decltype(&free)> piece(aligned_alloc(4096, kPiece), free);
  // A last, short read sets the failure bits, so gcount decides and not the stream's state: 40 MiB
  // come as 16, 16 and 8, then 0 ends the loop.
  while (from.read(static_cast<char*>(piece.get()), kPiece), from.gcount()) {
    to.Write(piece.get(), uint32_t(from.gcount()));
    Check(to);
  }
}

void Put(rio_dir& root, const Fields& fields) {
  WriteFrom(*Opened(root.Create(ToUtf16(fields[1]).c_str(), false), root), fields[2]);
}

void Write(rio_dir& root, const Fields& fields) {
  const auto file = Opened(root.Open(updating{}, ToUtf16(fields[1]).c_str(), false), root);
  file->Seek(std::stoull(fields[2]));
  WriteFrom(*file, fields[3]);
}

void Resize(rio_dir& root, const Fields& fields) {
  const auto file = Opened(root.Open(updating{}, ToUtf16(fields[1]).c_str(), false), root);
  file->Truncate(std::stoull(fields[2]));
  Check(*file);
}

// Files take their times through a stream, everything else through the directory.
void SetTime(rio_dir& root, const Fields& fields) {
  const int64_t time = std::stoll(fields[2]) * 1000;
  const std::u16string path = ToUtf16(fields[1]);
  const char16_t* name = path.c_str();
  const auto parent = Opened(root.OpenParentDir(&name), root);
  const auto entry = Opened(parent->GetIterator(name), *parent);
  if (entry->FileType() == kPlainFile) {
    const auto file = Opened(parent->Open(updating{}, name, false), *parent);
    SetTimesRequest request{{RequestCode("SFTM")}, time, time, time};
    Send(*file, request);
  } else {
    SetEntryTimesRequest request{{RequestCode("STME")}, name, time, time, time};
    Send(*parent, request);
  }
}

struct Step {
  size_t fields;  // the name's own included
  std::function<void(rio_dir& root, const Fields&)> run;
};

// An operation of the directory that takes one or two paths.
Step OnPath(void (rio_dir::*operation)(const char16_t*)) {
  // The lambda captures by copy, since the Step lives on in kSteps after this call.
  return {2, [=](rio_dir& root, const Fields& fields) {
            (root.*operation)(ToUtf16(fields[1]).c_str());
            Check(root);
          }};
}
Step OnPaths(void (rio_dir::*operation)(const char16_t*, const char16_t*)) {
  return {3, [=](rio_dir& root, const Fields& fields) {
            (root.*operation)(ToUtf16(fields[1]).c_str(), ToUtf16(fields[2]).c_str());
            Check(root);
          }};
}

const std::map<std::string, Step> kSteps{
    {"put", {3, Put}},
    {"write", {4, Write}},
    {"resize", {3, Resize}},
    {"time", {3, SetTime}},
    {"mkdir", OnPath(&rio_dir::CreateDir)},
    {"remove", OnPath(&rio_dir::Remove)},
    {"rmdir", OnPath(&rio_dir::RemoveDir)},
    {"rename", OnPaths(&rio_dir::Rename)},
    {"link",
     {3,
      [](rio_dir& root, const Fields& fields) {
        // The step names its paths in the other order than they are passed here, so OnPaths
        // doesn't fit.
        root.CreateHardLink(ToUtf16(fields[2]).c_str(), ToUtf16(fields[1]).c_str());
        Check(root);
      }}},
    {"symlink", OnPaths(&rio_dir::CreateSymLink)},
    {"mode",
     {3,
      [](rio_dir& root, const Fields& fields) {
        // The mode is read as octal: 644 becomes 420.
        root.SetUnixPermissions(ToUtf16(fields[1]).c_str(),
                                uint32_t(std::stoul(fields[2], nullptr, 8)));
        Check(root);
      }}},
    {"owner",
     {4,
      [](rio_dir& root, const Fields& fields) {
        root.SetUnixOwner(ToUtf16(fields[1]).c_str(), uint32_t(std::stoul(fields[2])),
                          uint32_t(std::stoul(fields[3])));
        Check(root);
      }}},
    {"flush", {1, [](rio_dir& root, const Fields&) { Flush(root); }}}};

void RunStep(rio_dir& root, const std::string& line) {
  Fields fields;
  std::istringstream text(line);
  // Splits at tabs alone, so paths may hold spaces. An empty field in the middle counts, one after
  // a last tab doesn't.
  for (std::string field; std::getline(text, field, '\t');) fields.push_back(field);
  const auto step = fields.empty() ? kSteps.end() : kSteps.find(fields[0]);
  // An empty line ends up here, too, as an unknown step.
  if (step == kSteps.end() || step->second.fields != fields.size()) {
    throw std::runtime_error("what is \"" + line + "\"?");
  }
  step->second.run(root, fields);
}

}  // namespace

void ChangeVolume(rio_dir& root, std::istream& steps) {
  int number = 0;
  for (std::string line; std::getline(steps, line);) {
    ++number;
    try {
      // Steps before the failed one stay done. Only a Common::Error gets the line's number; an
      // unknown step, a source that can't be opened or a number that can't be parsed passes
      // through as the standard exception it is.
      RunStep(root, line);
    } catch (const Common::Error& error) {
      throw FailedStep{number, error};
    }
  }
}
