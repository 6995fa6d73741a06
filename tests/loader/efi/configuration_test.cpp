#include "loader/efi/configuration.h"

#include <fstream>
#include <set>
#include <sstream>

#include "core/common/error_record.h"
#include "core/file/memory_file.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/simulated/command.h"

namespace {

class Configuration : public LoaderMachine {
 protected:
  // Reads the document and does everything that it says.
  static Common::Error Run(const std::string& document) {
    return ErrorOf([&] {
      buf_ifile stream(document.data(), uint32_t(document.size()));
      const EfiLoader::ConfigurationFile configuration(stream);
      for (uint32_t i = 0; i < configuration.GetJobsCount(); i++)
        configuration.GetJob(i)->Execute();
      configuration.GetAction()->Execute();
    });
  }

  static Common::Error RunMenu(const std::string& content) {
    return Run("<a><Menu>" + content + "</Menu></a>");
  }

  void AddImage(std::u16string_view name) { volume.Add(name, "MZ"); }
};

// The numbers in the README's table of mistakes.
std::set<uint32_t> ExplainedNumbers() {
  std::ifstream readme(Simulated::SourceFolder() + "/../../../README.md");
  std::set<uint32_t> numbers;
  for (std::string line; std::getline(readme, line);) {
    uint32_t number;
    if (sscanf(line.c_str(), "| %u |", &number) == 1) numbers.insert(number);
  }
  return numbers;
}

// The numbers with which the sources raise mistakes. 0 stands for a raise without one.
std::set<uint32_t> RaisedNumbers() {
  const std::string find =
      R"(grep -rhozP '\([^()]*(?=\),\s+kBadConfiguration)' loader | tr '\0' '\n')";
  std::istringstream found(
      Simulated::RunCommand("cd '" + Simulated::SourceFolder() + "/../../..' && " + find, ""));
  std::set<uint32_t> numbers;
  for (std::string raise; std::getline(found, raise);) {
    uint32_t number = 0;
    sscanf(raise.c_str(), "(%u", &number);
    numbers.insert(number);
  }
  return numbers;
}

TEST_F(Configuration, TellsMistakesByTheNumbersThatTheReadmeExplains) {
  volume.Add(u"linux", "a kernel");
  const std::string entry = "<Entry Key='a'><Chainload/></Entry>";
  const std::string chosen = "<Entry Key='b' Default=''><Chainload/></Entry>";
  const std::string kernel = "<Kernel Path='linux'/>";
  const auto menu = [](const std::string& content) {
    return "<a><Menu>" + content + "</Menu></a>";
  };
  const auto load = [](const std::string& content) {
    return "<a><LoadKernel>" + content + "</LoadKernel></a>";
  };
  const std::pair<std::string, uint32_t> cases[] = {
      {"no XML", 63},
      {"", 63},
      {"<a/>", 71},
      {"<a><!-- <Chainload/> --></a>", 71},
      {"<a><Chainload/><Jobs><rename/></Jobs></a>", 120},
      {"<a><Jobs/><Chainload/></a>", 216},
      {"<a><menu/></a>", 216},
      {"<a><Chainload><Loading/></Chainload></a>", 229},
      {load(kernel + "<Loading/>"), 229},
      {menu("<Entry><Chainload/></Entry>"), 259},
      {menu("<Entry Key=''><Chainload/></Entry>"), 259},
      {menu("<Entry Key='a'/>"), 287},
      {menu("<Entry Key='a'><Chainload/><Chainload/></Entry>"), 287},
      {load(kernel + kernel), 597},
      {load(""), 606},
      {load(kernel + "<GPT Guid='11223344'/>"), 704},
      {load(kernel + "<GPT Guid='{11223344-5566-7788-99AA-BBCCDDEEFF00}'/>"), 704},
      {load("<Kernel/>"), 749},
      {load(kernel + "<Ramdisk/>"), 749},
      {menu(chosen + "<Entry Key='c' Default=''><Chainload/></Entry>"), 798},
      {menu(entry + entry), 808},
      {menu("<Entry Key='F1'><Chainload/></Entry><Entry Key='F13'><Chainload/></Entry>"), 808},
      {menu("<Topic Delay='5'/>" + entry), 818},
      {menu("<Topic Text='Nothing to choose'/>"), 828},
  };
  std::set<uint32_t> numbers;
  for (const auto& [document, number] : cases) {
    const Common::Error error = Run(document);
    ASSERT_EQ(error.Code(), 0x1480009u) << document;
    EXPECT_EQ(error.Record()->location.line, number) << document;
    EXPECT_STREQ(error.Record()->location.file, "loader/efi/config") << document;
    numbers.insert(number);
  }
  EXPECT_EQ(ExplainedNumbers(), numbers);
  numbers.insert(95);  // a job that nobody has written: the caller's mistake
  EXPECT_EQ(RaisedNumbers(), numbers);
  EXPECT_EQ(firmware.memory.PagesInUse(), 0u);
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
