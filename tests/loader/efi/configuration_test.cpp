#include "loader/efi/configuration.h"

#include "core/common/error_record.h"
#include "core/file/memory_file.h"
#include "tests/loader/efi/loader_machine.h"

namespace {

using EfiLoader::Action;
using EfiLoader::ConfigurationFile;

class Configuration : public LoaderMachine {
 protected:
  // Reads the document and does everything that it says.
  static Common::Error Run(const std::string& document) {
    buf_ifile stream(document.data(), uint32_t(document.size()));
    boost::shared_ptr<ConfigurationFile> configuration;
    boost::shared_ptr<Action> action;
    Common::Error error = ConfigurationFile::Create(stream, &configuration);
    for (uint32_t i = 0; !error.Code() && i < configuration->GetJobsCount(); i++) {
      error = configuration->GetJob(i, &action);
      if (!error.Code()) error = action->Execute();
    }
    if (!error.Code()) error = configuration->GetAction(&action);
    return error.Code() ? error : action->Execute();
  }

  static Common::Error RunMenu(const std::string& content) {
    return Run("<a><Menu>" + content + "</Menu></a>");
  }

  void AddImage(std::u16string_view name) { volume.Add(name, "MZ"); }
};

TEST_F(Configuration, RefusesDocumentsWithTheLineThatReadersKnow) {
  const std::string entry = "<Entry Key='a'><Chainload/></Entry>";
  const std::string chosen = "<Entry Key='b' Default=''><Chainload/></Entry>";
  const std::pair<std::string, uint32_t> cases[] = {
      {"no XML", 63},
      {"", 63},
      {"<a/>", 71},
      {"<a><Chainload/><Jobs><rename/></Jobs></a>", 120},
      {"<a><Jobs/><Chainload/></a>", 216},
      {"<a><menu/></a>", 216},
      {"<a><Chainload><Loading/></Chainload></a>", 229},
      {"<a><Menu><Entry><Chainload/></Entry></Menu></a>", 259},
      {"<a><Menu><Entry Key=''><Chainload/></Entry></Menu></a>", 259},
      {"<a><Menu><Entry Key='a'/></Menu></a>", 287},
      {"<a><Menu><Entry Key='a'><Chainload/><Chainload/></Entry></Menu></a>", 287},
      {"<a><Menu>" + chosen + "<Entry Key='c' Default=''><Chainload/></Entry></Menu></a>", 798},
      {"<a><Menu>" + entry + entry + "</Menu></a>", 808},
      {"<a><Menu><Topic Delay='5'/>" + entry + "</Menu></a>", 818},
  };
  for (const auto& [document, line] : cases) {
    const Common::Error error = Run(document);
    ASSERT_EQ(error.Code(), 0x1480009u) << document;
    EXPECT_EQ(error.Record()->location.line, line) << document;
  }
  EXPECT_EQ(Run("<a><Menu><Topic Text='Nothing to choose'/></Menu></a>").Code(), 0x1480009u);
}

// A text that stands in a child counts before one in an attribute, also when it is empty.
TEST_F(Configuration, ShowsEntriesInTheOrderOfTheirKeys) {
  firmware.keyboard.Type(u"c");
  EXPECT_EQ(RunMenu(R"(<Topic Text='no'><Text>Heading</Text></Topic>
    <Entry Key='c' Text='no'><Text/><Chainload/></Entry>
    <Entry Key='b' Text='Attribute'><Chainload/></Entry>
    <Entry Key='Esc'><Text>100 %s</Text><Chainload/></Entry>
    <Entry Key='F1' Text='First'><Chainload/></Entry>)")
                .Code(),
            0u);
  EXPECT_EQ(firmware.screen.text, "Heading\nFirst\n100 %s\nAttribute\n\n>c\nPlease wait...\n");
}

TEST_F(Configuration, StartsTheDefaultEntryWithoutItsQuestion) {
  AddImage(u"default.efi");
  const std::string menu = R"(<Topic Delay='5'/>
    <Entry Key='a'><Chainload Executable='missing.efi'/></Entry>
    <Entry Key='b' Default='' Confirmation='Sure?'><Chainload Executable='default.efi'/></Entry>)";
  EXPECT_EQ(RunMenu(menu).Code(), 0u);
  EXPECT_EQ(firmware.clock.Milliseconds(), 5'000u);
  EXPECT_EQ(firmware.children.size(), 1u);
}

// Nobody is there to see it otherwise.
TEST_F(Configuration, ReturnsTheFailureOfTheDefaultEntry) {
  EXPECT_EQ(Codes(RunMenu(R"(<Topic Delay='1'/>
    <Entry Key='a' Default=''><Chainload Executable='missing.efi'/></Entry>)")),
            (std::vector<uint32_t>{0x40007, 0x10D00E}));
}

TEST_F(Configuration, WaitsALongDelayThatItCannotCount) {
  RunMenu("<Topic Delay='4294967294'/><Entry Key='a' Default=''><Chainload/></Entry>");
  EXPECT_EQ(firmware.clock.Milliseconds(), 2'147'483'000u);
}

TEST_F(Configuration, AsksBeforeAnEntryThatWantsIt) {
  AddImage(u"a.efi");
  const std::string menu =
      "<Entry Key='a' Confirmation='Sure?'><Chainload Executable='a.efi'/></Entry>";
  const std::tuple<const char16_t*, uint32_t, size_t> cases[] = {
      {u"axy", 0, 1}, {u"aY", 0, 2}, {u"an", 0x148000C, 2}, {u"aN", 0x148000C, 2}};
  for (const auto& [keys, error, started] : cases) {
    firmware.keyboard.Type(keys);
    EXPECT_EQ(RunMenu(menu).Code(), error);
    EXPECT_EQ(firmware.children.size(), started);
  }
  EXPECT_TRUE(firmware.screen.text.starts_with("\n>a\nPlease wait...\n\nSure? (Y/N)\n"));

  // A wait that fails is no answer.
  Simulated::Calls<&efi::BootServices::CreateEvent> events(firmware.boot);
  events.Fail(2, efi::kOutOfResources);
  firmware.keyboard.Type(u"a");
  EXPECT_EQ(RunMenu(menu).Code(), 0x148000Cu);
  EXPECT_EQ(firmware.children.size(), 2u);
}

TEST_F(Configuration, RunsJobsInOrderUntilOneFails) {
  volume.Add(u"1", "one");
  AddImage(u"a.efi");
  EXPECT_EQ(Run(R"(<a><Chainload Executable='a.efi'/><Jobs>
    <RemoveFakeBootNext/>
    <Rename FileNameSource='1' FileNameTarget='2'/>
    <Rename FileNameSource='1' FileNameTarget='3'/>
    <Rename FileNameSource='2' FileNameTarget='4'/></Jobs></a>)")
                .Code(),
            0x40007u);
  EXPECT_TRUE(volume.Find(u"2"));
  EXPECT_TRUE(firmware.children.empty());
}

}  // namespace
