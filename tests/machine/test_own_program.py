"""The program that the README shows to others, in a project of its own."""

import re
import unittest

from disks import ext_volume, fat_volume, lay_out, run
from machine import BUILD, ROOT

# What such a project may have: warnings, a folder and a target with names that the library uses too ...
SURROUNDINGS = """
add_compile_options(-Wall -Wextra -Werror)
include_directories(${PROJECT_SOURCE_DIR})
set(CMAKE_UNITY_BUILD ON)
add_library(core_common INTERFACE)
cmake_language(DEFER CALL target_sources example PRIVATE own_names.cpp)
set_source_files_properties(own_names.cpp PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
"""

# ... and such classes.
OWN_NAMES = """
#include <cstdlib>
#include <string>

#include "core/common/clock.h"

namespace Common {

class Mutex {
 public:
  void Lock() {
    if (locked_) abort();
    locked_ = true;
  }
  void Unlock() { locked_ = false; }

 private:
  bool locked_ = kUnlocked;
};

}  // namespace Common

struct FileNotFound {
  explicit FileNotFound(const std::string& name) : name(name) {}
  virtual ~FileNotFound() { if (name != "its name") abort(); }
  std::string name;
};

struct ReferenceCount {
  friend void intrusive_ptr_add_ref(ReferenceCount* object) { ++*object->count; }
  friend void intrusive_ptr_release(ReferenceCount* object) { --*object->count; }
  int* count;
};

const bool used = [] {
  Common::Mutex mutex;
  mutex.Lock();
  try {
    throw FileNotFound("its name");
  } catch (const FileNotFound&) {
    mutex.Unlock();
  }
  int count = 0;
  ReferenceCount counted{&count};
  intrusive_ptr_add_ref(&counted);
  intrusive_ptr_release(&counted);
  return true;
}();
"""


class OwnProgram(unittest.TestCase):

    def test_it_lists_a_volume_and_writes_to_it(self):
        folder = BUILD / "example"  # stays, since this builds most of the core once more
        readme = (ROOT / "README.md").read_text()
        [project] = re.findall(r"```cmake\n(.*?)```", readme, re.S)
        [program] = re.findall(r"```cpp\n(.*?)```", readme, re.S)
        lay_out(folder, {
            "CMakeLists.txt": project,
            "example.cpp": program,
            "surroundings.cmake": SURROUNDINGS,
            "own_names.cpp": OWN_NAMES,
            "core/common/clock.h": "constexpr bool kUnlocked = false;\n"
        })
        if not (folder / "vantrel").exists():
            (folder / "vantrel").symlink_to(ROOT)
        run("cmake", "-G", "Ninja", "-B", "build",
            f"-DCMAKE_PROJECT_example_INCLUDE={folder / 'surroundings.cmake'}", cwd=folder)
        run("nice", "cmake", "--build", "build", cwd=folder)  # machines are running meanwhile

        example = folder / "build/example"
        volume = ext_volume(folder / "volume", {"boot/vmlinuz": "a kernel"})
        self.assertEqual(run(example, volume), b"lost+found\nboot\n")
        run("e2fsck", "-fn", volume)
        self.assertEqual(run("debugfs", "-R", "cat hello.txt", volume), b"Hello\n")

        self.assertEqual(run(example, fat_volume(folder / "fat", {"kernel": "one"})), b"kernel\n")
