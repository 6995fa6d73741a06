"""The loader boots Debian's kernels, which tell what they were given."""

import gzip
import os

from disks import EFI_SYSTEM, MIB, Partition, ext_volume, fat_volume, gpt_disk
from linux import CONSOLE, INIT, archive, kernel, kernel_with_modules, ram_disk
from machine import LOADER, MachineTest

PARTITION = "11223344-5566-7788-99AA-BBCCDDEEFF00"

# Writes a variable of the firmware, where the kernel offers them.
WRITE_VARIABLE = f"""
insmod /efivarfs.ko
mkdir /variables
mount -t efivarfs efivarfs /variables
printf '\\7\\0\\0\\0value' > /variables/Name-{PARTITION.lower()}
"""


def kernel_of_64_bits():
    """The kernel, and the module for the firmware's variables, by their names."""
    return kernel_with_modules("amd64", "fs/efivarfs/efivarfs")


class Kernel(MachineTest):

    def boot(self, arguments, files, place="", **options):
        """Starts a kernel by the menu. `files` are its RAM disks and the kernel itself; with a
        `place` for the configuration they lie on an ext4 partition, else beside the loader."""
        ram_disks = "".join(f'<Ramdisk Path="boot/{name}"/>' for name in files if name != "kernel")
        configuration = f"""<Vantrel><Menu>
          <Topic Text="What shall this machine start?"/>
          <Entry Key="1" Text="1 - Linux"><LoadKernel>{place}
            <Kernel Path="boot/kernel" Arguments="{arguments}"/>{ram_disks}
          </LoadKernel></Entry>
        </Menu></Vantrel>"""
        files = {f"boot/{name}": content for name, content in files.items()}
        system = {"EFI/BOOT/BOOTIA32.EFI": LOADER, "EFI/BOOT/BOOTIA32.xml": configuration}
        partitions = []
        if place:
            volume = ext_volume(self.folder / "files", files)
            partitions.append(Partition(volume, guid=PARTITION))
        else:
            system.update(files)
        volume = fat_volume(self.folder / "system", system, size=128 * MIB)
        disk = gpt_disk(self.folder / "disk", Partition(volume, type=EFI_SYSTEM), *partitions)
        machine = self.start(disk, **options)
        machine.wait_for("1 - Linux\n")
        machine.press("1")
        machine.wait_for("Please wait...\n")
        return machine

    def check_kernel(self, machine, command_line):
        """The kernel knows its firmware and its memory, and its RAM disk has run."""
        for line in ("BIOS-e820: [mem 0x", "efi: EFI v2.70", "ACPI: RSDP ",
                     f"\ncommand line: {command_line}\n", "init is done\n", "reboot: Power down"):
            machine.wait_for(line)
        machine.wait_until_off()

    def test_32_bits_with_ram_disks_of_both_kinds(self):
        packed = ram_disk(self.folder / "first", "i386", {"marker1": "packed"}).read_bytes()
        # A plain archive behind it has to begin at the next multiple of 4.
        packed = next(file for file in (gzip.compress(packed, level) for level in range(1, 10))
                      if len(file) % 2)
        plain = archive(self.folder / "second", {"marker2": "plain", "large": os.urandom(32 * MIB)})
        files = {"kernel": kernel("i386"), "packed": packed, "plain": plain}
        machine = self.boot(CONSOLE, files)
        self.check_kernel(machine, CONSOLE)
        self.assertIn("\n/marker1: packed\n/marker2: plain\n", machine.text)
        self.assertIn("efifb: mode is 1024x768x32, linelength=4096,", machine.text)
        self.assertEqual(machine.screenshot(self.folder / "screen"), (1024, 768))
        sizes = sum(path.stat().st_size for path in (LOADER, kernel("i386"), plain)) + len(packed)
        self.assertLess(machine.transfers()["rd_bytes"], 1.1 * sizes)

    def test_32_bits_on_a_64_bit_processor_from_another_partition(self):
        packed = gzip.compress(
            ram_disk(self.folder / "whole", "i386", {"marker": "one of two pieces"}).read_bytes())
        files = {"kernel": kernel("i386"), "piece1": packed[:300_001], "piece2": packed[300_001:]}
        machine = self.boot(f"{CONSOLE} vga=0x31B", files, f'<GPT Guid="{PARTITION}"/>',
                            emulator="x86_64", memory=3072)
        machine.wait_for("Press <e> to edit kernel command line\n")
        machine.press("e")
        machine.wait_for("<Esc> - to keep unchanged\n")
        machine.type(" unwanted")
        machine.press("esc")
        self.check_kernel(machine, f"{CONSOLE} vga=0x31B")
        self.assertIn("\n/marker: one of two pieces\n", machine.text)
        # The largest mode of the usual shape within 1280 by 1024.
        self.assertIn("efifb: mode is 1280x960x32, linelength=5120,", machine.text)

    def test_64_bits_with_an_edited_command_line(self):
        files = kernel_of_64_bits()
        init = INIT.replace("\necho ", f"{WRITE_VARIABLE}\necho ", 1)
        files["ram disk"] = ram_disk(self.folder / "first", "amd64",
                                     {"init": init, "efivarfs.ko": files.pop("efivarfs.ko")})
        arguments = f"{CONSOLE} " + " ".join(f"option{i}=value{i}" for i in range(10))
        machine = self.boot(arguments, files, emulator="x86_64", memory=3072)
        machine.wait_for("Press <e> to edit kernel command line\n")
        machine.press("e")
        machine.wait_for("<Esc> - to keep unchanged\n")
        machine.type(" vga=0x317X\b")
        machine.press("home", "delete", "c", "ret")
        self.check_kernel(machine, f"{arguments} vga=0x317")
        # No mode has so few colors, so the picture stays as the firmware made it.
        self.assertIn("efifb: mode is 1280x800x32, linelength=5120,", machine.text)

    def test_64_bits_on_a_32_bit_processor(self):
        machine = self.boot(CONSOLE, {"kernel": kernel_of_64_bits()["kernel"]})
        machine.wait_for("Error 0x1480003: An unsupported kernel version.")

    def test_no_ram_disk(self):
        machine = self.boot(CONSOLE, {"kernel": kernel("i386")})
        machine.wait_for("Kernel panic - not syncing: VFS: Unable to mount root fs")
        self.assertNotIn("RAMDISK:", machine.text)
