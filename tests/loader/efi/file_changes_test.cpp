#include <utility>

#include "core/common/error_text.h"
#include "core/xml/xml.h"
#include "loader/efi/jobs.h"
#include "loader/efi/loader_file.h"
#include "tests/loader/efi/loader_machine.h"

namespace {

class Rename : public LoaderMachine {
 protected:
  static Common::Error Move(std::u16string_view source, std::u16string_view target) {
    xml_node element("Rename");
    element.SetAttribute("FileNameSource", source);
    element.SetAttribute("FileNameTarget", target);
    return ErrorOf([&] { EfiLoader::RenameJob(element).Execute(); });
  }
};

TEST_F(Rename, MovesFilesOfAnySizeOverAnOldOne) {
  for (const size_t size : {0, 1, 0x8000, 0x8001, 3'000'000}) {
    const std::string content(size, 'n');
    volume.Add(u"EFI\\new", content);
    volume.Add(u"EFI\\old", std::string(100'000, 'o'));
    EXPECT_EQ(Move(u"\\EFI\\new", u"\\EFI\\old").Code(), 0u);
    ASSERT_TRUE(volume.Find(u"EFI\\old"));
    EXPECT_EQ(*volume.Find(u"EFI\\old"), content);
    EXPECT_FALSE(volume.Find(u"EFI\\new"));
  }
}

TEST_F(Rename, LeavesAFileAloneThatHasTheNameAlready) {
  volume.Add(u"EFI\\File", "content");
  for (const auto* target : {u"EFI\\File", u"\\efi\\FILE"}) {
    EXPECT_EQ(Move(u"\\EFI\\File", target).Code(), 0u);
    ASSERT_TRUE(volume.Find(u"EFI\\File"));
    EXPECT_EQ(*volume.Find(u"EFI\\File"), "content");
  }
}

TEST_F(Rename, TouchesNothingWhileItDoesNotKnowBothFiles) {
  volume.Add(u"old", "old");
  EXPECT_EQ(Codes(Move(u"missing", u"old")), (std::vector<uint32_t>{0x40007, 0x10D00E}));
  volume.Add(u"new", "new");
  static efi::Status (*open)(efi::File*, efi::File**, const char16_t*, uint64_t, uint64_t);
  open = volume.file.Open;
  volume.file.Open = [](efi::File* self, efi::File** file, const char16_t* name, uint64_t mode,
                        uint64_t attributes) {
    if (std::u16string_view(name) == u"old") return efi::kVolumeCorrupted;
    return open(self, file, name, mode, attributes);
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40007, 0x10D00A}));
  EXPECT_EQ(*volume.Find(u"old"), "old");
  EXPECT_EQ(*volume.Find(u"new"), "new");
}

TEST_F(Rename, NamesATargetThatItCannotWrite) {
  volume.Add(u"new", "new");
  const Common::Error error = Move(u"new", u"missing\\target");
  EXPECT_EQ(Codes(error), (std::vector<uint32_t>{0x40007, 0x10D00E}));
  EXPECT_NE(Common::FormatErrorChain(error).find(u"missing\\target"), std::u16string::npos);
  EXPECT_TRUE(volume.Find(u"new"));
}

TEST_F(Rename, KeepsTheTargetWhenTheSourceHasABadBlock) {
  volume.Add(u"old", "old");
  volume.Add(u"new", std::string(100'000, 'n'));
  static efi::Status (*read)(efi::File*, efi::Uintn*, void*);
  read = volume.file.Read;
  volume.file.Read = [](efi::File* self, efi::Uintn* size, void* buffer) {
    uint64_t position = 0;
    self->GetPosition(self, &position);
    return position + *size <= 50'000 ? read(self, size, buffer) : efi::kDeviceError;
  };
  for (const uint64_t capacity : {1'000'000, 100'100}) {  // with and without room for a copy
    volume.capacity = capacity;
    EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40001, 0x10D007}));
    EXPECT_EQ(*volume.Find(u"old"), "old");
    EXPECT_FALSE(volume.Find(u"vantrel.0"));
  }
}

TEST_F(Rename, NeedsNoRoomForTheOldFileAndTheNewOneAtOnce) {
  const std::string content(100'000, 'n');
  volume.capacity = 200'000;
  volume.Add(u"old", std::string(99'999, 'o'));
  volume.Add(u"new", content);
  EXPECT_EQ(Move(u"new", u"old").Code(), 0u);
  EXPECT_EQ(*volume.Find(u"old"), content);
  EXPECT_FALSE(volume.Find(u"new"));

  volume.Add(u"new", content + "1");
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40004, 0x10D00B}));
  EXPECT_EQ(*volume.Find(u"old"), content);
}

TEST_F(Rename, ReplacesAFileOnFirmwareThatCannotRename) {
  volume.Add(u"old", "old");
  volume.Add(u"new", "new");
  volume.file.SetInfo = [](efi::File*, const efi::Guid*, efi::Uintn, const void*) {
    return efi::kAccessDenied;
  };
  EXPECT_EQ(Move(u"new", u"old").Code(), 0u);
  EXPECT_EQ(*volume.Find(u"old"), "new");
  EXPECT_FALSE(volume.Find(u"new"));
  EXPECT_FALSE(volume.Find(u"vantrel.0"));
}

TEST_F(Rename, RefusesASourceThatItCannotDelete) {
  volume.Add(u"old", "old");
  volume.Add(u"new", "new");
  static efi::Status (*open)(efi::File*, efi::File**, const char16_t*, uint64_t, uint64_t);
  open = volume.file.Open;
  volume.file.Open = [](efi::File* self, efi::File** file, const char16_t* name, uint64_t mode,
                        uint64_t attributes) {
    if (std::u16string_view(name) == u"new" && mode & efi::kFileModeWrite)
      return efi::kAccessDenied;
    return open(self, file, name, mode, attributes);
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40007, 0x10D00F}));
  EXPECT_EQ(*volume.Find(u"old"), "old");
}

TEST_F(Rename, ReadsTheSourceOnceWhenItReplacesAFile) {
  const std::string content(100'000, 'n');
  volume.Add(u"old", "old");
  volume.Add(u"new", content);
  static efi::Status (*read)(efi::File*, efi::Uintn*, void*);
  static size_t delivered;
  read = volume.file.Read;
  delivered = 0;
  volume.file.Read = [](efi::File* self, efi::Uintn* size, void* buffer) {
    if (delivered >= 100'000) return efi::kDeviceError;
    const efi::Status status = read(self, size, buffer);
    delivered += *size;
    return status;
  };
  EXPECT_EQ(Move(u"new", u"old").Code(), 0u);
  ASSERT_TRUE(volume.Find(u"old"));
  EXPECT_EQ(*volume.Find(u"old"), content);
}

TEST_F(Rename, DoesNotWriteOverATargetThatItCannotDelete) {
  volume.Add(u"old", "long and old");
  volume.Add(u"new", "new");
  volume.file.Delete = [](efi::File* self) {
    self->Close(self);
    return efi::kWarnDeleteFailure;
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40008, 0x10D01A}));
  EXPECT_EQ(*volume.Find(u"old"), "long and old");
  EXPECT_TRUE(volume.Find(u"new"));
}

TEST_F(Rename, GoesOnWhenAFileHasGoneThatTheFirmwareCouldNotDelete) {
  volume.Add(u"old", "old");
  volume.Add(u"new", "new");
  static efi::File real;
  static bool is_full;
  real = volume.file;
  is_full = false;
  volume.file.Delete = [](efi::File* self) {
    is_full = true;
    real.Delete(self);
    return efi::kDeviceError;
  };
  volume.file.Open = [](efi::File* self, efi::File** file, const char16_t* name, uint64_t mode,
                        uint64_t attributes) {
    if (is_full && mode & efi::kFileModeCreate) return efi::kVolumeFull;
    return real.Open(self, file, name, mode, attributes);
  };
  EXPECT_EQ(Move(u"new", u"old").Code(), 0u);
  ASSERT_TRUE(volume.Find(u"old"));
  EXPECT_EQ(*volume.Find(u"old"), "new");
  EXPECT_FALSE(volume.Find(u"new"));
}

// The firmware couldn't note the size of the copy, and takes the content all the same.
TEST_F(Rename, KeepsBothFilesWhenTheCopyIsEmptyOnceItIsClosed) {
  volume.Add(u"old", "old");
  volume.Add(u"new", "new");
  static efi::File real;
  static efi::File* without_size;
  real = volume.file;
  without_size = nullptr;
  volume.file.SetInfo = [](efi::File* self, const efi::Guid*, efi::Uintn, const void*) {
    without_size = self;
    return efi::kDeviceError;
  };
  volume.file.Close = [](efi::File* self) {
    if (self == std::exchange(without_size, nullptr)) {
      alignas(efi::FileInfo) char info[200];
      efi::Uintn size = sizeof(info);
      real.GetInfo(self, &efi::kFileInfoGuid, &size, info);
      reinterpret_cast<efi::FileInfo*>(info)->FileSize = 0;
      real.SetInfo(self, &efi::kFileInfoGuid, size, info);
    }
    return real.Close(self);
  };
  EXPECT_EQ(Codes(Move(u"new", u"old")), std::vector<uint32_t>{0x40003});
  EXPECT_EQ(*volume.Find(u"old"), "old");
  EXPECT_TRUE(volume.Find(u"new"));
  EXPECT_FALSE(volume.Find(u"vantrel.0"));
}

// Firmware that refuses some of the changes to the volume, counted from 0. After a refused write it
// refuses all others until the file is closed.
class RenameWithRefusals : public Rename {
 protected:
  RenameWithRefusals() {
    real = volume.file;
    volume.file.Open = [](efi::File* self, efi::File** file, const char16_t* name, uint64_t mode,
                          uint64_t attributes) {
      if (mode & efi::kFileModeCreate && Refuses()) return efi::kDeviceError;
      return real.Open(self, file, name, mode, attributes);
    };
    volume.file.Write = [](efi::File* self, efi::Uintn* size, const void* buffer) {
      if (Refuses()) failed = self;
      return self == failed ? efi::kDeviceError : real.Write(self, size, buffer);
    };
    volume.file.Close = [](efi::File* self) {
      if (self == failed) failed = nullptr;
      return real.Close(self);
    };
    volume.file.Flush = [](efi::File* self) {
      return Refuses() ? efi::kDeviceError : real.Flush(self);
    };
    volume.file.SetInfo = [](efi::File* self, const efi::Guid* type, efi::Uintn size,
                             const void* buffer) {
      return Refuses() ? efi::kDeviceError : real.SetInfo(self, type, size, buffer);
    };
    volume.file.Delete = [](efi::File* self) {
      if (self == failed) failed = nullptr;
      if (!Refuses()) return real.Delete(self);
      real.Close(self);
      return efi::kDeviceError;
    };
  }

  // Moves files of several sizes, with and without room for a copy, and has the firmware refuse
  // `count` changes, from each one on. `check` gets both contents and whether the job succeeded.
  template <class Check>
  void RefuseFromEachChange(int count, Check&& check) {
    const std::string old(100'000, 'o');
    for (const uint64_t capacity : {1'000'000, 220'000}) {
      for (const size_t size : {0, 10, 90'000, 110'000}) {
        const std::string content(size, 'n');
        for (int first = 0;; ++first) {
          SCOPED_TRACE(std::to_string(size) + " " + std::to_string(first));
          volume.capacity = capacity;
          volume.Add(u"new", content);
          volume.Add(u"old", old);
          changes = 0;
          first_refused = first;
          end_of_refused = first + count;
          const bool done = Move(u"new", u"old").Code() == 0;
          const bool refused = changes > first;
          end_of_refused = 0;
          check(old, content, done);
          EXPECT_EQ(done ? 0 : Move(u"new", u"old").Code(), 0u);
          ASSERT_TRUE(volume.Find(u"old"));
          EXPECT_TRUE(*volume.Find(u"old") == content);
          EXPECT_FALSE(volume.Find(u"new") || volume.Find(u"vantrel.0"));
          EXPECT_FALSE(EfiLoader::OpenLoaderEfiFile(u"old", EfiLoader::kReadFile)->GetAttributes() &
                       (efi::kFileAttributeHidden | efi::kFileAttributeSystem));
          if (!refused) break;
        }
      }
    }
  }

 private:
  static bool Refuses() {
    const int change = changes++;
    return first_refused <= change && change < end_of_refused;
  }

  static inline efi::File real;
  static inline efi::File* failed;
  static inline int changes, first_refused, end_of_refused;
};

TEST_F(RenameWithRefusals, GoesOnAfterAPowerCutBetweenAnyTwoChanges) {
  RefuseFromEachChange(1'000'000, [](auto&&...) {});
}

TEST_F(RenameWithRefusals, LeavesOneFileWholeWhenAnyOneChangeIsRefused) {
  RefuseFromEachChange(1, [&](const std::string& old, const std::string& content, bool done) {
    ASSERT_TRUE(volume.Find(u"old"));
    EXPECT_TRUE(*volume.Find(u"old") == content || (!done && *volume.Find(u"old") == old));
  });
}

TEST_F(Rename, KnowsWhetherTheTargetStillHasTheContentOfASourceThatIsHalfDeleted) {
  const std::u16string source = u"EFI\\BOOT\\usual.efi", own = u"EFI\\BOOT\\BOOTIA32.EFI";
  const std::string unfinished = "Vantrel was replacing or deleting this file.\nThe rest";
  volume.Add(source, unfinished);
  volume.Add(own, "Somebody has put Vantrel back.");
  volume.Add(u"moved", "the usual loader");
  for (const auto* target : {u"missing", u"\\efi\\boot\\bootia32.efi"}) {
    EXPECT_EQ(Codes(Move(source, target)), std::vector<uint32_t>{0x4000D});
    EXPECT_TRUE(volume.Find(source) && volume.Find(own));
  }
  volume.Add(own, std::string(unfinished.size(), 'n'));  // this loader has replaced itself
  for (const auto* target : {u"moved", own.c_str()}) {
    volume.Add(source, unfinished);
    EXPECT_EQ(Move(source, target).Code(), 0u);
    EXPECT_FALSE(volume.Find(source));
    EXPECT_TRUE(volume.Find(target));
  }
}

TEST_F(Rename, KeepsBothFilesUntilTheTargetIsOnTheDisk) {
  const std::string old(100, 'o');
  volume.Add(u"old", old);
  volume.Add(u"new", "new");
  volume.file.Flush = [](efi::File*) { return efi::kVolumeFull; };
  for (const auto* target : {u"old", u"missing"}) {
    EXPECT_EQ(Codes(Move(u"new", target)), (std::vector<uint32_t>{0x40003, 0x10D00B}));
    EXPECT_EQ(*volume.Find(u"old"), old);
    EXPECT_TRUE(volume.Find(u"new"));
  }
}

// The firmware might start an image that has lost its end.
TEST_F(Rename, LeavesTheNewFileOrTheMarkWhereTheFirmwareHasCutTheOldOneShort) {
  const std::string content(50'000, 'n');
  volume.capacity = 150'000;
  static efi::Status (*set_info)(efi::File*, const efi::Guid*, efi::Uintn, const void*);
  static uint64_t missing;  // from the wanted size
  set_info = volume.file.SetInfo;
  volume.file.SetInfo = [](efi::File* self, const efi::Guid* type, efi::Uintn size,
                           const void* buffer) {
    std::string info(static_cast<const char*>(buffer), size);
    reinterpret_cast<efi::FileInfo*>(info.data())->FileSize -= missing;
    const efi::Status status = set_info(self, type, size, info.data());
    return efi::IsError(status) ? status : efi::kDeviceError;
  };
  for (const uint64_t bytes : {0, 1}) {
    missing = bytes;
    volume.Add(u"old", std::string(100'000, 'o'));
    volume.Add(u"new", content);
    EXPECT_EQ(Codes(Move(u"new", u"old")), (std::vector<uint32_t>{0x40004, 0x10D007}));
    const std::string& old = *volume.Find(u"old");
    EXPECT_TRUE(missing ? old.starts_with("Vantrel was replacing") : old == content);
    EXPECT_TRUE(volume.Find(u"new"));
  }
}

}  // namespace
