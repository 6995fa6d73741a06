#include "loader/efi/load_kernel.h"

#include <cstring>

#include "core/common/error_text.h"
#include "core/file/memory_file.h"
#include "core/xml/xml.h"
#include "loader/efi/boot_parameters.h"
#include "loader/efi/linux_boot.h"
#include "tests/core/ramdisk/archives.h"
#include "tests/loader/efi/loader_machine.h"
#include "tests/loader/efi/signed_list.h"
#include "tests/simulated/block_io.h"

namespace EfiLoader {
namespace {

constexpr uint32_t kAlignment = 0x10000;
constexpr uint32_t kSetupSize = 1024;  // the setup header's own 512 bytes and a sector before them

template <typename Type>
Type& At(uint32_t address) {
  return *reinterpret_cast<Type*>(uintptr_t{address});
}

// The smallest kernel that passes every check.
std::string MakeKernel(void (*change)(BootParameters&) = [](BootParameters&) {}) {
  BootParameters header{};
  memset(header.unused_040, 'x', sizeof(header.unused_040));
  header.setup_sects = 1;
  header.boot_flag = 0xAA55;
  header.jump_distance = 0x62;
  memcpy(header.header, "HdrS", 4);
  header.version = 0x20A;
  header.loadflags = kLoadedHigh;
  header.kernel_alignment = kAlignment;
  header.relocatable_kernel = 1;
  header.init_size = 4;
  change(header);
  return std::string(reinterpret_cast<char*>(&header), kSetupSize) + "code";
}

class LoadKernelTest : public LoaderMachine {
 protected:
  LoadKernelTest() { volume.Add(u"boot\\linux", MakeKernel()); }

  // Does what a "LoadKernel" element with this content says.
  static Common::Error Run(const std::string& content) {
    const std::string text = "<LoadKernel>" + content + "</LoadKernel>";
    buf_ifile stream(text.data(), uint32_t(text.size()));
    xml_document document;
    uint32_t line = 0, column = 0;
    EXPECT_TRUE(document.Load(stream, line, column));
    return ErrorOf([&] {
      const std::unique_ptr<Action> action = Action::CreateAction(*document.root);
      try {
        action->Execute();
      } catch (const Simulated::KernelEntry&) {
      }
    });
  }

  const BootParameters& Parameters() const {
    return At<BootParameters>(firmware.kernel.boot_parameters);
  }

  // What the kernel finds as its RAM disk.
  std::string RamDisk(const std::vector<std::string>& files) {
    std::string elements = "<Kernel Path='boot/linux'/>";
    for (size_t i = 0; i < files.size(); i++) {
      const std::u16string name{u'r', char16_t(u'0' + i)};
      volume.Add(name, files[i]);
      elements += "<Ramdisk Path='r" + std::to_string(i) + "'/>";
    }
    Run(elements);
    return {&At<char>(Parameters().ramdisk_image), Parameters().ramdisk_size};
  }
};

TEST_F(LoadKernelTest, HandsOverWhatTheProtocolAsksFor) {
  volume.Add(u"boot\\linux", MakeKernel([](BootParameters& header) {
               header.alt_mem_k = 1;
               header.setup_data = 0;
               header.unused_22c[0] = 77;
             }));
  Simulated::Calls<&efi::RuntimeServices::SetVirtualAddressMap> calls(firmware.runtime);
  Run("<Loading Text='Linux comes.'/>"
      "<Kernel Path='boot/linux' Arguments='quiet &#xE9;&#x141;'/>");
  EXPECT_EQ(firmware.screen.text.substr(0, firmware.screen.text.find("Video")),
            "Linux comes.\nLoading protected mode kernel...\n"
            "Press <e> to edit kernel command line\n");

  const uint32_t entry = firmware.kernel.entry;
  const BootParameters& parameters = Parameters();
  ASSERT_NE(entry, 0u);
  EXPECT_EQ(entry % kAlignment, 0u);
  EXPECT_EQ(memcmp(&At<char>(entry), "code", 4), 0);
  EXPECT_EQ(parameters.code32_start, entry);
  EXPECT_EQ(parameters.unused_22c[0], 77) << "the setup header stays";
  EXPECT_EQ(parameters.unused_040[0], 0) << "what lies around it goes";
  EXPECT_EQ(parameters.unused_264[0], 0);
  EXPECT_EQ(parameters.type_of_loader, 0x50);
  EXPECT_EQ(parameters.loadflags, kLoadedHigh | kCanUseHeap);
  EXPECT_EQ(parameters.heap_end_ptr, 0x2E00);
  EXPECT_EQ(parameters.secure_boot, 0);
  EXPECT_EQ(parameters.alt_mem_k, 0x8000u);
  EXPECT_EQ(parameters.ramdisk_image, 0u);
  EXPECT_EQ(parameters.ramdisk_size, 0u);
  EXPECT_EQ(memcmp(parameters.efi_info.efi_loader_signature, "EL32", 4), 0);
  EXPECT_EQ(parameters.efi_info.efi_systab, uint32_t(uintptr_t(&firmware.system)));
  EXPECT_STREQ(&At<char>(parameters.cmd_line_ptr), "quiet \xE9\x41");
  EXPECT_EQ(parameters.e820_entries, 5);
  EXPECT_TRUE(calls.made.empty());
}

TEST_F(LoadKernelTest, CutsTheCommandLineToItsRoom) {
  const std::string line(1500, 'x');
  Run("<Kernel Path='boot/linux' Arguments='" + line + "'/>");
  EXPECT_EQ(&At<char>(Parameters().cmd_line_ptr), line.substr(0, 1023));
}

// Some kernels leave it to the loader to tell the firmware where they will call it.
TEST_F(LoadKernelTest, KnowsSuchKernelsByTheirVersion) {
  volume.Add(u"boot\\linux", MakeKernel([](BootParameters& header) {
               header.kernel_version = 0x100;
               strcpy(reinterpret_cast<char*>(&header) + 0x300, "6.1-velmora-2 (somebody)");
             }));
  Simulated::Calls<&efi::RuntimeServices::SetVirtualAddressMap> calls(firmware.runtime);
  Run("<Kernel Path='boot/linux'/>");
  EXPECT_EQ(calls.made.size(), 1u);
}

TEST_F(LoadKernelTest, JoinsRamDisksWithoutAGap) {
  const std::string page(4096, 'p');
  EXPECT_EQ(RamDisk({"12345", "", "1234567", page + "1", page}),
            "123451234567" + page + "1" + page);
}

// A kernel finds a plain archive only at a multiple of 4, and LZ4 data end only at four zeros.
TEST_F(LoadKernelTest, PartsArchives) {
  using namespace std::literals;
  EXPECT_EQ(RamDisk({"070701a", "070702b", "07070", "1c", "070701d"}),
            "070701a\0\0\0\0\0"s
            "070702b"
            "07070"
            "1c\0\0\0\0\0\0"s
            "070701d");
}

TEST_F(LoadKernelTest, PartsPackedArchives) {
  using namespace std::literals;
  // As gzip, bzip2, xz --format=lzma, xz, lzop, lz4 -l and zstd begin them.
  const std::vector<std::string> packed = {"\x1F\x8B\x08\0"s, "BZh9"s,      "\x5D\0\0\x80\0"s,
                                           "\xFD\x37zXZ\0"s,  "\x89LZO\0"s, "\2!L\x18"s,
                                           "(\xB5/\xFD"s};
  std::string expected = packed[0];
  for (size_t i = 1; i < packed.size(); i++)
    expected += std::string(-expected.size() % 4 + 4, '\0') + packed[i];
  EXPECT_EQ(RamDisk(packed), expected);
}

// Whether zeros part two files is decided by a first look at them.
TEST_F(LoadKernelTest, RefusesFilesThatLookDifferentWhenTheyAreRead) {
  static efi::Status (*read)(efi::File*, efi::Uintn*, void*);
  static const char* first_look;
  read = volume.file.Read;
  volume.file.Read = [](efi::File* self, efi::Uintn* size, void* buffer) {
    const bool is_first_look = *size == 6;
    const efi::Status status = read(self, size, buffer);
    if (is_first_look) memcpy(buffer, first_look, 6);
    return status;
  };
  volume.Add(u"one", "content");
  const std::pair<const char*, const char*> cases[] = {{"piece ", "070701 archive"},
                                                       {"070701", "piece of one"}};
  for (const auto& [look, content] : cases) {
    first_look = look;
    volume.Add(u"two", content);
    EXPECT_EQ(Run("<Kernel Path='boot/linux'/><Ramdisk Path='one'/><Ramdisk Path='two'/>").Code(),
              0x4000Du)
        << content;
  }
}

class SecureBootKernel : public LoadKernelTest {
 protected:
  SecureBootKernel() {
    firmware.variables.all = {{u"SetupMode", efi::kGlobalVariableGuid, 6, std::string(1, '\0')},
                              {u"SecureBoot", efi::kGlobalVariableGuid, 6, "\1"}};
    volume.Add(u"digests", Sign(Sha256(MakeKernel()) + Sha256("")));
  }
};

// What it can't unpack it would mount, if its command line says so.
TEST_F(SecureBootKernel, MountsNoPlainData) {
  volume.Add(u"data", Archive("touch file && chmod 644 file"));
  Run("<Kernel Path='boot/linux' Arguments='-- root=/dev/ram0'/><Ramdisk Path='data'/>"
      "<Hash Path='digests'/>");
  ASSERT_NE(firmware.kernel.entry, 0u);
  EXPECT_STREQ(&At<char>(Parameters().cmd_line_ptr), "noinitrd -- root=/dev/ram0");
}

// Without one, the kernel's option initrdmem= could name any place in memory.
class SecureBootRamDisk : public SecureBootKernel,
                          public testing::WithParamInterface<const char*> {};

TEST_P(SecureBootRamDisk, IsThereInAnyCase) {
  volume.Add(u"empty", "");
  Run("<Kernel Path='boot/linux'/><Hash Path='digests'/>" + std::string(GetParam()));
  ASSERT_NE(firmware.kernel.entry, 0u);
  EXPECT_EQ(Parameters().secure_boot, kSecureBootEnforced);
  ASSERT_EQ(Parameters().ramdisk_size, 4u);
  EXPECT_EQ(At<uint32_t>(Parameters().ramdisk_image), 0u);
  EXPECT_STREQ(&At<char>(Parameters().cmd_line_ptr), "");
}

INSTANTIATE_TEST_SUITE_P(, SecureBootRamDisk, testing::Values("", "<Ramdisk Path='empty'/>"));

TEST_F(LoadKernelTest, ReportsFilesThatCannotBeRead) {
  const std::string kernel = "<Kernel Path='boot/linux'/>";
  EXPECT_EQ(Codes(Run("<Kernel Path='boot/none'/>")), (std::vector<uint32_t>{0x40007, 0x10D00E}));
  EXPECT_EQ(Codes(Run(kernel + "<Ramdisk Path='none'/>")),
            (std::vector<uint32_t>{0x40007, 0x10D00E}));

  // It ends earlier than it said.
  volume.Add(u"short", "short");
  volume.file.Read = [](efi::File*, efi::Uintn* size, void*) {
    *size = 0;
    return efi::kSuccess;
  };
  EXPECT_EQ(Run(kernel + "<Ramdisk Path='short'/>").Code(), 0x40002u);
  EXPECT_EQ(firmware.memory.PagesInUse(), 0u);
}

TEST_F(LoadKernelTest, NamesThePartitionAndTheFileThatItMisses) {
  Simulated::BlockIoDisk disk(std::string(65536, 'x'));
  Simulated::DevicePath path = Simulated::DevicePath().HardDrive(1, {0x11223344, 0, 0, {}});
  firmware.Install(efi::kBlockIoGuid, &disk, firmware.Install(efi::kDevicePathGuid, path.Get()));
  const auto run = [](const std::string& guid) {
    return Run("<Kernel Path='boot/linux'/><GPT Guid='" + guid + "'/>");
  };
  const Common::Error error = run("aabbccdd-5566-7788-99aa-bbccddeeff00");
  EXPECT_EQ(Codes(error), (std::vector<uint32_t>{0x1480008, 0x1480018, 0x10D00E}));
  EXPECT_TRUE(Common::FormatErrorChain(error).starts_with(
      u"Error 0x1480008: Cannot get file \"boot/linux\" from the partition with GUID "
      u"AABBCCDD-5566-7788-99AA-BBCCDDEEFF00.\n"));
  EXPECT_EQ(Codes(run("11223344-0000-0000-0000-000000000000")),
            (std::vector<uint32_t>{0x1480008, 0x148000E}));
  // All zeros mean the loader's own device.
  run("00000000-0000-0000-0000-000000000000");
  EXPECT_NE(firmware.kernel.entry, 0u);
}

TEST_F(LoadKernelTest, RefusesKernelsThatItCannotStart) {
  using Header = BootParameters&;
  constexpr uint32_t kCorrupted = 0x1480002, kUnsupported = 0x1480003, kNoMemory = 0x40006;
  const struct {
    const char* name;
    void (*change)(Header);
    uint32_t code;
  } cases[] = {
      {"no boot flag", [](Header h) { h.boot_flag = 0; }, kCorrupted},
      {"no magic", [](Header h) { h.header[3] = 's'; }, kCorrupted},
      {"loaded low", [](Header h) { h.loadflags = 0; }, kUnsupported},
      {"too old", [](Header h) { h.version = 0x209; }, kUnsupported},
      {"early end", [](Header h) { h.jump_distance = 0x61; }, kCorrupted},
      {"not relocatable", [](Header h) { h.relocatable_kernel = 0; }, kUnsupported},
      {"no room to run", [](Header h) { h.init_size = 3; }, kCorrupted},
      {"nothing but set-up", [](Header h) { h.setup_sects = 2; }, kCorrupted},
      {"the default set-up", [](Header h) { h.setup_sects = 0; }, kCorrupted},
      {"cut short", [](Header h) { h.syssize = 1; }, kCorrupted},
      {"no alignment", [](Header h) { h.kernel_alignment = 0; }, kCorrupted},
      {"version outside", [](Header h) { h.kernel_version = kSetupSize - 0x200; }, kCorrupted},
      {"more than all memory", [](Header h) { h.init_size = ~0u - kAlignment + 2; }, kNoMemory},
      {"would move itself", [](Header h) { h.pref_address = 0x30000000; }, kNoMemory},
  };
  for (const auto& [name, change, code] : cases) {
    volume.Add(u"bad", MakeKernel(change));
    EXPECT_EQ(Run("<Kernel Path='bad'/>").Code(), code) << name;
  }
  volume.Add(u"bad", MakeKernel().substr(0, kSetupSize));
  EXPECT_EQ(Run("<Kernel Path='bad'/>").Code(), kCorrupted);
  EXPECT_EQ(firmware.kernel.entry, 0u);
  EXPECT_EQ(firmware.memory.PagesInUse(), 0u);
}

}  // namespace
}  // namespace EfiLoader
