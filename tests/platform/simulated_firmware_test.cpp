// The simulated firmware must refuse what real firmware refuses, or the tests above it prove
// little.
#include <gtest/gtest.h>

#include <cstring>

#include "tests/simulated/block_io.h"
#include "tests/simulated/file_system.h"
#include "tests/simulated/firmware.h"
#include "tests/simulated/network.h"

namespace {

using Simulated::Calls;
using Simulated::Firmware;

TEST(SimulatedFirmware, PagesLieBelowTheAskedAddress) {
  Firmware firmware;
  for (const uint64_t highest : {0x30000000u, 0x80000000u, 0x12345678u}) {
    // AllocatePages reads the address as a limit and writes the place it found back into it, so
    // each round starts from a fresh copy of the limit.
    efi::PhysicalAddress address = highest;
    ASSERT_EQ(
        firmware.boot.AllocatePages(efi::kAllocateMaxAddress, efi::kLoaderData, 300, &address),
        efi::kSuccess);
    EXPECT_EQ(address % efi::kPageSize, 0u);
    // The limit is the last byte that may be used, hence the one added. Below 0x12345678, which
    // isn't on a page boundary, 300 pages (0x12C000 bytes) can start at 0x12219000 at the highest.
    EXPECT_LE(address + 300 * efi::kPageSize, highest + 1);
    std::memset(reinterpret_cast<void*>(uintptr_t(address)), 1, 300 * efi::kPageSize);
  }
  EXPECT_EQ(firmware.memory.PagesInUse(), 900u);
}

TEST(SimulatedFirmware, AChosenCallFails) {
  Firmware firmware;
  Calls<&efi::BootServices::AllocatePool> calls(firmware.boot);
  calls.Fail(2, efi::kOutOfResources);
  // The failed call never reaches the function that the table held, so buffer stays null and
  // FreePool is given null in that round. The call is recorded nevertheless, which makes three.
  for (const efi::Status expected : {efi::kSuccess, efi::kOutOfResources, efi::kSuccess}) {
    void* buffer = nullptr;
    EXPECT_EQ(firmware.boot.AllocatePool(efi::kLoaderData, 10, &buffer), expected);
    firmware.boot.FreePool(buffer);
  }
  ASSERT_EQ(calls.made.size(), 3u);
  EXPECT_EQ(std::get<1>(calls.made[0]), 10u);
}

TEST(SimulatedFirmware, AKeyOrATimerEndsTheWait) {
  Firmware firmware;
  // The clock stands at 0 here, so the key falls at 3000 ms and the timer below, 50,000,000 units
  // of 100 ns, at 5000 ms.
  firmware.keyboard.Press({0, u'a'}, 3000);
  efi::Event events[] = {firmware.keyboard.WaitForKey, nullptr};
  firmware.boot.CreateEvent(efi::kEventTimer, efi::kTplCallback, nullptr, nullptr, &events[1]);
  firmware.boot.SetTimer(events[1], efi::kTimerRelative, 50'000'000);
  efi::Uintn index = 9;
  efi::InputKey key{};
  firmware.boot.WaitForEvent(2, events, &index);
  EXPECT_EQ(index, 0u);
  EXPECT_EQ(firmware.clock.Milliseconds(), 3000u);
  EXPECT_EQ(firmware.keyboard.ReadKeyStroke(&firmware.keyboard, &key), efi::kSuccess);
  EXPECT_EQ(key.UnicodeChar, u'a');
  EXPECT_EQ(firmware.keyboard.ReadKeyStroke(&firmware.keyboard, &key), efi::kNotReady);
  // The only key has been read, so just the timer can end this wait. It was set relative to the
  // start, not to this wait, so the clock shows 5000 and not 8000.
  firmware.boot.WaitForEvent(2, events, &index);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(firmware.clock.Milliseconds(), 5000u);
  // The relative timer fires once and no more keys are due. Such a wait would last forever, so it
  // throws instead of hanging the test.
  EXPECT_THROW(firmware.boot.WaitForEvent(2, events, &index), std::logic_error);
  firmware.boot.CloseEvent(events[1]);
}

TEST(SimulatedFirmware, PrintedTextStandsOnTheScreen) {
  Firmware firmware;
  Platform::Print(u"%s has %d of %u bytes, %hs\n>%c\n", u"Ärger", -1, 4000000000u, "0x", 0);
  Platform::Print(u"%08X-%04hX %llu%%", 0xABCu, 0x1234, 1ull << 40);
  EXPECT_EQ(firmware.screen.text,
            "Ärger has -1 of 4000000000 bytes, 0x\n>\n00000ABC-1234 1099511627776%");
  EXPECT_EQ(firmware.screen.Row(1), u">");
  EXPECT_EQ(firmware.screen.mode.CursorRow, 2);
}

TEST(SimulatedFirmware, VariablesFollowTheFirmwaresRules) {
  Firmware firmware;
  const auto set = [&](const char16_t* name, uint32_t attributes, std::string_view value) {
    return firmware.runtime.SetVariable(name, &efi::kGlobalVariableGuid, attributes,
                                        efi::Uintn(value.size()), value.data());
  };
  // An empty value deletes, and here there is nothing to delete yet.
  EXPECT_EQ(set(u"BootOrder", 7, ""), efi::kNotFound);
  EXPECT_EQ(set(u"BootOrder", 7, "ab"), efi::kSuccess);
  EXPECT_EQ(set(u"BootNext", 7, "cd"), efi::kSuccess);
  // An existing variable keeps its attributes: 3 instead of the stored 7 is refused, even for a
  // deletion with an empty value.
  EXPECT_EQ(set(u"BootOrder", 3, "ef"), efi::kInvalidParameter);
  EXPECT_EQ(set(u"BootOrder", 3, ""), efi::kInvalidParameter);
  // A new variable with attribute 1 alone, non-volatile without boot-service access, is refused,
  // so its name must not appear in the list below.
  EXPECT_EQ(set(u"New", 1, "ef"), efi::kInvalidParameter);

  char data[2];
  uint32_t attributes = 0;
  efi::Uintn size = 1;
  const auto get = [&] {
    return firmware.runtime.GetVariable(u"BootOrder", &efi::kGlobalVariableGuid, &attributes, &size,
                                        data);
  };
  // The first call offers one byte for a value of two. It fails but leaves the needed size in
  // size, which the second call then offers.
  EXPECT_EQ(get(), efi::kBufferTooSmall);
  EXPECT_EQ(get(), efi::kSuccess);
  EXPECT_EQ(std::string(data, size), "ab");
  EXPECT_EQ(attributes, 7u);

  char16_t name[20] = u"";
  efi::Guid vendor{};
  std::u16string names;
  // The name is both the last one found and the place for the next, and the empty name starts the
  // list. Each call overwrites size, so it must be set to the whole buffer again. The loop ends at
  // the first status that isn't success.
  for (size = sizeof(name); !firmware.runtime.GetNextVariableName(&size, name, &vendor);
       size = sizeof(name)) {
    names += name;
  }
  EXPECT_EQ(names, u"BootOrderBootNext");
  // Attributes of 0 delete the variable whatever value comes with them.
  EXPECT_EQ(set(u"BootOrder", 0, "ab"), efi::kSuccess);
  EXPECT_EQ(get(), efi::kNotFound);
}

TEST(SimulatedFirmware, AStaleMemoryMapEndsNothing) {
  Firmware firmware;
  efi::Uintn size = 4096, key = 0, stride = 0;
  uint32_t version = 0;
  void* map = nullptr;
  firmware.boot.AllocatePool(efi::kLoaderData, size, &map);
  const auto get_map = [&] {
    return firmware.boot.GetMemoryMap(&size, static_cast<efi::MemoryDescriptor*>(map), &key,
                                      &stride, &version);
  };
  ASSERT_EQ(get_map(), efi::kSuccess);
  EXPECT_EQ(size, stride * firmware.memory.map.size());
  // Even freeing nothing counts as a change, so the key from the first map is stale and the exit
  // must be refused until a new map is fetched.
  firmware.boot.FreePool(nullptr);
  EXPECT_EQ(firmware.boot.ExitBootServices(Platform::image_handle, key), efi::kInvalidParameter);
  ASSERT_EQ(get_map(), efi::kSuccess);
  EXPECT_EQ(firmware.boot.ExitBootServices(Platform::image_handle, key), efi::kSuccess);
  EXPECT_EQ(firmware.boot.AllocatePool, nullptr);
  firmware.boot.FreePool(map);
}

TEST(SimulatedFirmware, HandlesAreFoundByTheirProtocols) {
  Firmware firmware;
  Simulated::BlockIoDisk disk(std::string(4096, 'x'));
  const efi::Handle first = firmware.Install(efi::kBlockIoGuid, &disk);
  firmware.Install(efi::kBlockIoGuid, &disk);
  efi::Uintn size = 0;
  efi::Handle found[2];
  const auto locate = [&] {
    return firmware.boot.LocateHandle(efi::kByProtocol, &efi::kBlockIoGuid, nullptr, &size, found);
  };
  // A size of 0 asks how much room is needed: one disk installed twice makes two handles.
  EXPECT_EQ(locate(), efi::kBufferTooSmall);
  EXPECT_EQ(size, sizeof(found));
  EXPECT_EQ(locate(), efi::kSuccess);
  EXPECT_EQ(found[0], first);
  void* interface = nullptr;
  EXPECT_EQ(firmware.boot.HandleProtocol(first, &efi::kBlockIoGuid, &interface), efi::kSuccess);
  EXPECT_EQ(interface, &disk);
  EXPECT_EQ(firmware.boot.HandleProtocol(first, &efi::kLoadFileGuid, &interface),
            efi::kUnsupported);
}

TEST(SimulatedFirmware, DisksRefuseWhatLiesOutside) {
  Simulated::BlockIoDisk disk(std::string(4096, 'x'), 1024);
  char block[2048];
  EXPECT_EQ(disk.ReadBlocks(&disk, 1, 3, 1024, block), efi::kSuccess);
  // Of 4096 bytes in blocks of 1024, block 3 is the last, so two blocks from there reach outside.
  EXPECT_EQ(disk.ReadBlocks(&disk, 1, 3, 2048, block), efi::kInvalidParameter);
  EXPECT_EQ(disk.ReadBlocks(&disk, 1, ~uint64_t{0}, 1024, block), efi::kInvalidParameter);
  EXPECT_EQ(disk.ReadBlocks(&disk, 1, 0, 512, block), efi::kBadBufferSize);
  EXPECT_EQ(disk.ReadBlocks(&disk, 2, 0, 1024, block), efi::kMediaChanged);
}

TEST(SimulatedFirmware, VolumesTakeTheNamesThatRealOnesTake) {
  Simulated::Volume volume;
  volume.Add(u"EFI\\BOOT\\Loader.xml", "<a/>");
  efi::File* root = nullptr;
  ASSERT_EQ(volume.OpenVolume(&volume, &root), efi::kSuccess);
  const struct {
    const char16_t* name;
    uint64_t mode;
    efi::Status expected;
  } cases[] = {
      {u"\\efi\\boot\\LOADER.XML", efi::kFileModeRead, efi::kSuccess},
      {u"EFI\\BOOT", efi::kFileModeRead, efi::kSuccess},
      {u"EFI/BOOT/Loader.xml", efi::kFileModeRead, efi::kInvalidParameter},
      {u"EFI\\BOOT\\Loader.xml", efi::kFileModeWrite, efi::kInvalidParameter},
      {u"EFI\\BOOT\\Other.xml", 3, efi::kNotFound},
      {u"EFI\\NONE\\Other.xml", 3 | efi::kFileModeCreate, efi::kNotFound},
      {u"EFI\\BOOT\\Other.xml", 3 | efi::kFileModeCreate, efi::kSuccess},
  };
  // The order matters: Other.xml must be missing in one case before a later one creates it. Mode 3
  // reads and writes; creating a file doesn't create the folder it would lie in.
  for (const auto& c : cases) {
    efi::File* file = nullptr;
    EXPECT_EQ(root->Open(root, &file, c.name, c.mode, 0), c.expected);
    if (file) file->Close(file);
  }
  EXPECT_NE(volume.Find(u"EFI\\BOOT\\Other.xml"), nullptr);
  root->Close(root);
  EXPECT_EQ(volume.open_files, 0);
}

TEST(SimulatedFirmware, FilesAreReadWrittenAndDeleted) {
  Simulated::Volume volume;
  volume.Add(u"a", "0123456789");
  efi::File *root = nullptr, *file = nullptr;
  volume.OpenVolume(&volume, &root);
  ASSERT_EQ(root->Open(root, &file, u"a", 3, 0), efi::kSuccess);
  char buffer[20];
  efi::Uintn size = 3;
  file->SetPosition(file, 8);
  // Only two bytes are left from position 8 of ten, so Read succeeds and lowers size to 2. That
  // leaves the position at 10, and the write appends.
  EXPECT_EQ(file->Read(file, &size, buffer), efi::kSuccess);
  EXPECT_EQ(std::string(buffer, size), "89");
  size = 2;
  EXPECT_EQ(file->Write(file, &size, "ab"), efi::kSuccess);
  EXPECT_EQ(*volume.Find(u"A"), "0123456789ab");
  uint64_t position = 0;
  file->SetPosition(file, efi::kEndOfFilePosition);
  file->GetPosition(file, &position);
  EXPECT_EQ(position, 12u);
  alignas(8) char info[200];
  size = 0;
  EXPECT_EQ(file->GetInfo(file, &efi::kFileInfoGuid, &size, info), efi::kBufferTooSmall);
  EXPECT_EQ(file->GetInfo(file, &efi::kFileInfoGuid, &size, info), efi::kSuccess);
  EXPECT_EQ(reinterpret_cast<efi::FileInfo*>(info)->FileSize, 12u);
  // Delete also closes the file, so only root is closed afterwards.
  EXPECT_EQ(file->Delete(file), efi::kSuccess);
  EXPECT_EQ(volume.Find(u"a"), nullptr);
  root->Close(root);
}

TEST(SimulatedFirmware, TheNetworkServesFiles) {
  Simulated::Network network("boot/loader.efi");
  network.files["boot/loader.xml"] = "<a/>";
  efi::IpAddress server{};
  std::memcpy(server.v4, network.mode.DhcpAck.Dhcpv4.BootpSiAddr, 4);
  uint64_t size = 0;
  efi::Uintn block_size = 1428;
  char buffer[10];
  const auto request = [&](efi::PxeTftpOpcode operation, const char* name) {
    return network.Mtftp(&network, operation, buffer, 0, &size, &block_size, &server, name, nullptr,
                         0);
  };
  EXPECT_EQ(request(efi::kTftpGetFileSize, "none"), efi::kTftpError);
  // The size found here stays in size and tells the next request how much room to use in buffer.
  EXPECT_EQ(request(efi::kTftpGetFileSize, "boot/loader.xml"), efi::kSuccess);
  EXPECT_EQ(request(efi::kTftpReadFile, "boot/loader.xml"), efi::kSuccess);
  EXPECT_EQ(std::string(buffer, size), "<a/>");
}

}  // namespace
