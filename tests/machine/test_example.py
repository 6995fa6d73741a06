"""The configuration that the README explains, as it stands there."""

import re

from linux import kernel, ram_disk
from machine import LOADER, ROOT
from test_menu import LoaderTest


class Example(LoaderTest):

    def boot_example(self):
        [example] = re.findall(r"```xml\n(<\?xml.*?)```", (ROOT / "README.md").read_text(), re.S)
        machine = self.boot(example, {
            "debian/vmlinuz": kernel("i386"),
            "debian/initrd.img": ram_disk(self.folder / "initrd.img", "i386"),
            "EFI/other/loader.efi": LOADER,
            "EFI/other/loader.xml": "<a><Menu><Entry Key='a' Text='The other one'><Chainload/>"
                                    "</Entry></Menu></a>"
        })
        machine.wait_for("Press a key. After 10 seconds F1 starts by itself.\n"
                         "F1: Debian\nEsc: Leave\nm: More systems\n")
        return machine

    def test_left_alone_it_starts_the_kernel(self):
        self.boot_example().wait_until_off()  # which the RAM disk does

    def test_its_menus_start_another_loader(self):
        machine = self.boot_example()
        machine.press("m")
        machine.wait_for("o: Another boot loader\n")
        machine.press("o")
        machine.wait_for("The other one\n")
