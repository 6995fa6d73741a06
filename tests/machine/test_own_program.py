"""The program that the README shows to others, in a project of its own."""

import re
import unittest

from disks import ext_volume, lay_out, run
from machine import BUILD, ROOT


class OwnProgram(unittest.TestCase):

    def test_it_lists_a_volume_and_writes_to_it(self):
        folder = BUILD / "example"  # stays, since this builds most of the core once more
        readme = (ROOT / "README.md").read_text()
        [project] = re.findall(r"```cmake\n(.*?)```", readme, re.S)
        [program] = re.findall(r"```cpp\n(.*?)```", readme, re.S)
        lay_out(folder, {"CMakeLists.txt": project, "example.cpp": program})
        if not (folder / "vantrel").exists():
            (folder / "vantrel").symlink_to(ROOT)
        run("cmake", "-G", "Ninja", "-B", "build", cwd=folder)
        run("nice", "cmake", "--build", "build", cwd=folder)  # machines are running meanwhile

        volume = ext_volume(folder / "volume", {"boot/vmlinuz": "a kernel"})
        self.assertEqual(run(folder / "build/example", volume), b"lost+found\nboot\n")
        run("e2fsck", "-fn", volume)
        self.assertEqual(run("debugfs", "-R", "cat hello.txt", volume), b"Hello\n")
