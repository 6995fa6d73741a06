"""Lays out a disk with the loader and boots it in this terminal. Called by ./run."""

import os
import pathlib
import shutil
import sys

from disks import EFI_SYSTEM, LINUX_DATA, Partition, ext_volume, fat_volume, gpt_disk
from linux import CONSOLE, kernel, ram_disk
from machine import LOADER, VARIABLES, emulator_command

DATA_PARTITION = "11223344-5566-7788-99AA-BBCCDDEEFF00"
LINUX_PARTITION = "11223344-5566-7788-99AA-BBCCDDEEFF01"

# The keys are such that every terminal sends them.
CONFIGURATION = rf"""<Vantrel>
  <Menu>
    <Topic Text="What shall this machine start?"/>
    <Entry Key="1" Text="1 - Linux">
      <LoadKernel>
        <Kernel Path="\linux\vmlinuz" Arguments="{CONSOLE} quiet shell"/>
        <Ramdisk Path="\linux\ramdisk"/>
      </LoadKernel>
    </Entry>
    <Entry Key="2" Text="2 - Linux from a FAT partition">
      <LoadKernel>
        <GPT Guid="{DATA_PARTITION}"/>
        <Kernel Path="\linux\vmlinuz" Arguments="{CONSOLE} quiet shell"/>
        <Ramdisk Path="\linux\ramdisk"/>
      </LoadKernel>
    </Entry>
    <Entry Key="3" Text="3 - Linux from an ext4 partition">
      <LoadKernel>
        <GPT Guid="{LINUX_PARTITION}"/>
        <Kernel Path="/linux/vmlinuz" Arguments="{CONSOLE} quiet shell"/>
        <Ramdisk Path="/linux/ramdisk"/>
      </LoadKernel>
    </Entry>
    <Entry Key="4" Text="4 - Another menu"><Chainload Executable="\EFI\other.efi"/></Entry>
    <Entry Key="q" Text="q - Back to the firmware"><Chainload/></Entry>
  </Menu>
</Vantrel>
"""
OTHER_CONFIGURATION = r"""<Vantrel>
  <Menu>
    <Topic Text="This is another copy of the loader, with a menu of its own."/>
    <Entry Key="q" Text="q - Back to the firmware"><Chainload/></Entry>
  </Menu>
</Vantrel>
"""


def make_disk(folder):
    linux = {
        "linux/vmlinuz": kernel("i386"),
        "linux/ramdisk": ram_disk(folder / "ramdisk", "i386"),
    }
    system = {
        "EFI/BOOT/BOOTIA32.EFI": LOADER,
        "EFI/BOOT/BOOTIA32.xml": CONFIGURATION,
        "EFI/other.efi": LOADER,
        "EFI/other.xml": OTHER_CONFIGURATION,
        **linux
    }
    return gpt_disk(
        folder / "disk",
        Partition(fat_volume(folder / "system", system), type=EFI_SYSTEM, name="system"),
        Partition(fat_volume(folder / "data", linux), guid=DATA_PARTITION, name="data"),
        Partition(ext_volume(folder / "linux", linux), type=LINUX_DATA, guid=LINUX_PARTITION,
                  name="linux"),
    )


def main(folder):
    folder.mkdir(exist_ok=True)
    print("Making a disk with the loader and a Debian kernel...", flush=True)
    disk = make_disk(folder)
    variables = shutil.copyfile(VARIABLES, folder / "variables")
    print(f"""Booting {disk} on an emulated machine with 32-bit firmware.
To leave, press Ctrl-A, then X.""", flush=True)
    command = emulator_command(variables) + [
        "-nodefaults", "-vga", "std", "-m", "512", "-serial", "mon:stdio",
        "-drive", f"if=none,id=disk,format=raw,file={disk}", "-device", "virtio-blk-pci,drive=disk"
    ]
    os.execvp(command[0], command)


if __name__ == "__main__":
    main(pathlib.Path(sys.argv[1]))
