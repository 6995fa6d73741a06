"""The firmware's own shell sees the boot entries that the loader writes, and the other way round."""

import re

from disks import EFI_SYSTEM, Partition, fat_volume, gpt_disk
from machine import BUILD, LOADER, MachineTest

PARTITION = "11223344-5566-7788-99AA-BBCCDDEEFF00"
CONFIGURATION = "<a><Jobs><RemoveFakeBootNext/></Jobs><Chainload/></a>"
SHOW = "dmpstore -guid 8be4df61-93ca-11d2-aa0d-00e098032b8c\necho The end"


def boot_variables(text):
    """The boot manager's variables by their names, from what the shell printed."""
    parts = re.split(r"^Variable .*:(\w+)' DataSize.*\n", text, flags=re.M)
    return {
        name: bytes.fromhex("".join(re.findall(r"^  [0-9A-F]{8}: ([0-9A-F -]{48})", dump, re.M))
                            .replace("-", " "))
        for name, dump in zip(parts[1::2], parts[2::2]) if name.startswith("Boot")
    }


class BootEntries(MachineTest):

    def start_shell(self, script, files, **options):
        """Without \\EFI\\BOOT on the disk the firmware starts its shell, which runs the script."""
        volume = fat_volume(self.folder / "volume",
                            {"startup.nsh": script.replace("\n", "\r\n"), "loader.efi": LOADER,
                             "loader.xml": CONFIGURATION, **files})
        disk = gpt_disk(self.folder / "disk", Partition(volume, EFI_SYSTEM, PARTITION))
        return self.start(disk, **options)

    def test_the_loader_removes_the_temporary_entry_and_nothing_else(self):
        machine = self.start_shell(f"""fs0:
            bcfg boot add 3 fs0:\\loader.efi "Temp entry"
            bcfg boot -opt 3 fs0:\\tag.bin
            {SHOW}
            loader.efi
            {SHOW}
            loader.efi
            {SHOW}
            reset -s""", {"tag.bin": "Fake_tag"})
        before, after, again = (boot_variables(machine.wait_for("\nThe end")) for _ in range(3))
        order = before["BootOrder"]
        number = order[6:8]
        name = f"Boot{int.from_bytes(number, 'little'):04X}"
        self.assertTrue(before.pop(name).endswith(b"Fake_tag"))
        self.assertEqual(after, before | {"BootOrder": order[:6] + order[8:]})
        self.assertEqual(again, after)
        machine.wait_until_off()

    def test_a_temporary_entry_starts_the_loader_once(self):
        script = f"""fs0:
            if not exist sent then
              echo sent > sent
              temporary_entry.efi
            endif
            {SHOW}
            reset -s"""
        machine = self.start_shell(
            script, {"temporary_entry.efi": BUILD / "efi/temporary_entry.efi"})
        machine.wait_for("written with error 0\n")
        sent = boot_variables(machine.wait_for("\nThe end"))
        machine.wait_until_off()
        machine.stop()
        number = sent["BootNext"]
        name = f"Boot{int.from_bytes(number, 'little'):04X}"
        self.assertEqual(sent["BootOrder"][:2], number)
        self.assertTrue(sent[name].endswith(b"Fake_tag"))

        machine = self.start(self.folder / "disk", variables=machine.variables)
        machine.wait_for(f'starting {name} "Only once"')
        machine.wait_for("Starting IA32 UEFI loader")
        back = boot_variables(machine.wait_for("\nThe end"))
        self.assertNotIn(name, back)
        self.assertEqual(back["BootOrder"], sent["BootOrder"][2:])
