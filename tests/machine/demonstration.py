"""Lays out a disk with the loader and boots it in this terminal. Called by ./run."""

import os
import shutil

from disks import EFI_SYSTEM, Partition, fat_volume, gpt_disk
from machine import BUILD, LOADER, VARIABLES, emulator_command

# The keys are such that every terminal sends them.
CONFIGURATION = r"""<Vantrel>
  <Menu>
    <Topic Text="What shall this machine start?"/>
    <Entry Key="1" Text="1 - Another menu"><Chainload Executable="\EFI\other.efi"/></Entry>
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
    system = {
        "EFI/BOOT/BOOTIA32.EFI": LOADER,
        "EFI/BOOT/BOOTIA32.xml": CONFIGURATION,
        "EFI/other.efi": LOADER,
        "EFI/other.xml": OTHER_CONFIGURATION,
    }
    return gpt_disk(
        folder / "disk",
        Partition(fat_volume(folder / "system", system), type=EFI_SYSTEM, name="system"),
    )


def main():
    folder = BUILD / "demonstration"
    folder.mkdir(exist_ok=True)
    disk = make_disk(folder)
    variables = shutil.copyfile(VARIABLES, folder / "variables")
    print(f"""Booting {disk.relative_to(BUILD.parent)} on an emulated machine with 32-bit firmware.
To leave, press Ctrl-A, then X.""", flush=True)
    command = emulator_command(variables) + [
        "-nodefaults", "-m", "512", "-serial", "mon:stdio",
        "-drive", f"if=none,id=disk,format=raw,file={disk}", "-device", "virtio-blk-pci,drive=disk"
    ]
    os.execvp(command[0], command)


if __name__ == "__main__":
    main()
