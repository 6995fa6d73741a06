"""The image starts on real firmware, and what it needs of its runtime works there."""

import re

from disks import fat_volume
from machine import BUILD, LOADER, MachineTest


class Start(MachineTest):

    def test_the_runtime_keeps_its_promises(self):
        """proof.efi tries exceptions, constructors, 64-bit fields and more where only the real
        firmware can judge them."""
        disk = fat_volume(self.folder / "disk",
                          {"EFI/BOOT/BOOTIA32.EFI": BUILD / "efi/proof.efi"})
        output = self.start(disk).wait_for("proof done")
        self.assertEqual(re.findall(r"^failed .*", output, re.M), [])
        self.assertGreater(len(re.findall(r"^ok ", output, re.M)), 0)

    def test_the_loader_says_its_name_and_returns_to_the_firmware(self):
        disk = fat_volume(self.folder / "disk", {"EFI/BOOT/BOOTIA32.EFI": LOADER})
        machine = self.start(disk)
        machine.wait_for("Starting IA32 UEFI loader (v.1.1.307)...")
        machine.wait_for(": Load Error")  # what the firmware says of an image that returns
