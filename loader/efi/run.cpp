#include "loader/efi/run.h"

#include <cstdio>
#include <ctime>

#include "core/common/error_storage.h"
#include "core/common/error_text.h"
#include "core/common/file_errors.h"
#include "core/common/guid.h"
#include "core/common/version.h"
#include "loader/efi/configuration.h"
#include "loader/efi/errors.h"
#include "loader/efi/file_changes.h"
#include "loader/efi/loader_file.h"
#include "loader/efi/own_image.h"

namespace EfiLoader {
namespace {

constexpr size_t kLargestErrorFile = 0xFFFF;
constexpr uint32_t kSecondsToRead = 10;  // until the firmware goes on and the text may be gone

// Answers the loader's own path up to its last ".": its other files differ only in what follows.
std::u16string GetBaseName() {
  const std::u16string& path = GetSelfPath();
  const size_t dot = path.rfind(u'.');
  if (dot == path.npos) throw Common::Error(kMainSource.Stored(95, "main"), kNoLoaderName);
  return path.substr(0, dot + 1);
}

void RunConfiguration(const std::u16string& base_name) {
  const auto stream = OpenLoaderFile(base_name + u"xml");
  try {
    DeleteFile(base_name + u"err");
  } catch (const Common::Error&) {  // mostly there is none
  }

  const ConfigurationFile configuration(*stream);
  for (uint32_t i = 0; i < configuration.GetJobsCount(); i++) configuration.GetJob(i)->Execute();
  configuration.GetAction()->Execute();
}

// Answers nothing when the machine has no clock.
std::string GetDateTime() {
  const time_t now = time(nullptr);
  const tm* local = localtime(&now);
  if (!local) return "";
  char text[128];
  snprintf(text, sizeof(text), "%04u-%02u-%02u-%02u-%02u-%02u", local->tm_year + 1900u,
           local->tm_mon + 1u, unsigned(local->tm_mday), unsigned(local->tm_hour),
           unsigned(local->tm_min), unsigned(local->tm_sec));
  return text;
}

bool SaveError(const std::u16string& path, const Common::Error& error) try {
  const std::vector<uint8_t> content = SerializeErrorChain(error);
  if (content.empty() || content.size() > kLargestErrorFile) return false;
  // A longer old file would keep its tail behind the new content.
  if (FileExists(path)) DeleteFile(path);
  const auto file = OpenLoaderEfiFile(path, kCreateFile);
  file->Write(content.data(), uint32_t(content.size()));
  file->Flush();
  return !file->HasError();
} catch (...) {
  return false;
}

void Report(const Common::Error& error, const std::u16string& error_file) {
  efi::Guid guid{};
  Common::CreateRandomGuid(guid, false);
  const std::string identifier = Common::GuidToString(guid);
  const std::string date_time = GetDateTime();

  const bool can_save = !error_file.empty();
  Common::Error context =
      Common::CreateLoaderContextError(kMainSource.Stored(150, "main"), kContext,
                                       error_file.c_str(), identifier.c_str(), date_time.c_str());
  context.SetInner(error);
  const bool saved = can_save && SaveError(error_file, context);

  Platform::Print(u"%hs:Runtime error(%hs):\n%s\n", date_time.c_str(), identifier.c_str(),
                  Common::FormatErrorChain(error).c_str());
  if (can_save && !saved)
    Platform::Print(u"Cannot save last error to '%s', device '%s'\n", error_file.c_str(),
                    GetDeviceText().c_str());
}

}  // namespace

void Run() {
  Platform::Print(Common::LocalizeMessage(u"Starting IA32 UEFI loader (v.%d.%d.%d)..."), 1, 1,
                  VANTREL_BUILD);
  Platform::Print(u"\n");

  Common::Error failure;
  std::u16string error_file;  // empty until the loader knows its own name
  try {
    const std::u16string base_name = GetBaseName();
    error_file = base_name + u"err";
    RunConfiguration(base_name);
    return;
  } catch (...) {
    failure = CaughtError();
  }
  try {
    Report(failure, error_file);
  } catch (...) {
    Platform::Print(u"%s\n", Common::kNotEnoughMemory.message);
  }
  Platform::Sleep(kSecondsToRead);
}

}  // namespace EfiLoader
