"""Partitions are found by their GUIDs and read through the firmware's drivers for all disks, also
those that it hasn't needed yet."""

import hashlib

from disks import (MIB, Partition, ext_volume, fat_volume, gpt_disk, ntfs_volume, read_fat_file,
                   run)
from machine import BUILD, Disk, MachineTest

WRITE_FAULT = '[inject-error]\nevent = "write_aio"\nerrno = "5"\n'


def digest(data):
    return hashlib.md5(data).hexdigest()


class Partitions(MachineTest):

    def make_disk(self, number, **options):
        """A disk with one FAT partition of this number."""
        files = {f"file{number}": b"%d " % number * 1_000_000, "A long name.text": b"short"}
        if number == 1:
            files["EFI/BOOT/BOOTIA32.EFI"] = BUILD / "efi/partitions.efi"
        volume = fat_volume(self.folder / f"volume{number}", files)
        partition = Partition(volume, guid=f"11223344-5566-7788-99AA-BBCCDDEEFF0{number}")
        disk = gpt_disk(self.folder / f"disk{number}", partition)
        with open(volume, "rb") as file:
            start = digest(file.read(MIB))
        lines = [
            f"partition {number} error 0", f"start {start}",
            f"file A long name.text {digest(b'short')} error 0",
            f"file file{number} {digest(files[f'file{number}'])} error 0"
        ]
        return Disk(disk, **options), lines

    def test_open_on_disks_of_all_kinds(self):
        written = ["new file with error 0", "written with error 0, beyond the end 10D002"]
        refused = ["new file with error 4000C", "written with error 10D008, beyond the end 10D002"]
        failed = ["new file with error 40003", "written with error 10D007, beyond the end 10D002"]
        cases = [
            (dict(interface="virtio"), written),
            (dict(interface="sata"), written),
            (dict(interface="nvme"), written),
            (dict(interface="usb"), written),
            (dict(interface="virtio", read_only=True), refused),
            (dict(interface="virtio", faults=WRITE_FAULT), failed),
        ]
        disks = []
        expected = []
        images = []
        for number, (options, last_lines) in enumerate(cases, 1):
            disk, lines = self.make_disk(number, **options)
            disks.append(disk)
            images.append(digest(disk.image.read_bytes()))
            expected += lines + last_lines
        expected += [f"partition {number} error 10D00E" for number in (7, 8, 9)]

        machine = self.start(*disks, in_a_hurry=True)
        machine.wait_for("partition 1")
        output = "partition 1" + machine.wait_for("The end")
        machine.stop()
        self.assertEqual(output.split("\n")[:-1], expected)
        for disk, image, (_, last_lines) in zip(disks, images, cases):
            if last_lines != written:
                self.assertEqual(digest(disk.image.read_bytes()), image)
                continue
            with open(disk.image, "rb") as file:
                file.seek(MIB + 64 * MIB - 512)
                self.assertEqual(file.read(512), b"\xA5" * 512)
            self.assertEqual(read_fat_file(disk.image, "new.bin", MIB),
                             bytes(i % 251 for i in range(100_000)))

    def test_read_and_write_other_file_systems(self):
        kernel = b"kernel" * 1_000_000
        system = fat_volume(self.folder / "system",
                            {"EFI/BOOT/BOOTIA32.EFI": BUILD / "efi/partitions.efi"})
        volumes = [make(self.folder / make.__name__, {"vmlinuz": kernel})
                   for make in (ext_volume, ntfs_volume)]
        disk = gpt_disk(
            self.folder / "disk", Partition(system),
            *(Partition(volume, guid=f"11223344-5566-7788-99AA-BBCCDDEEFF0{number}")
              for number, volume in enumerate(volumes, 1)))
        machine = self.start(Disk(disk))
        for _ in volumes:
            machine.wait_for(f"file vmlinuz {digest(kernel)} error 0")
            machine.wait_for("new file with error 0")
        machine.wait_for("The end")
        machine.stop()
        for start in (65 * MIB, 129 * MIB):
            self.assertEqual(run(BUILD / "host/volume", "read", f"{disk}@{start}", "new.bin"),
                             bytes(i % 251 for i in range(100_000)))
