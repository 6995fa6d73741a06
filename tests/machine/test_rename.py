"""The job "Rename": whatever comes in its way, it loses no file."""

import os
import shutil
import struct

from disks import MIB, read_fat_file, replay, run
from machine import Disk
from test_menu import LoaderTest

# Where a FAT32 volume notes how many free clusters it has, and where to look for one.
FREE_CLUSTERS = 512 + 488
NEXT_CLUSTER = 512 + 492


class Rename(LoaderTest):

    def make_disk_for(self, renames, files, **options):
        jobs = "".join(f'<Rename FileNameSource="\\{source}" FileNameTarget="\\{target}"/>'
                       for source, target in renames)
        self.make_disk(f"<a><Chainload/><Jobs>{jobs}</Jobs></a>", files, **options)

    def note(self, place, number):
        with open(self.disk, "r+b") as disk:
            disk.seek(place)
            disk.write(struct.pack("<I", number))

    def add_file(self, name, content):
        (self.folder / "file").write_bytes(content)
        run("mcopy", "-i", self.disk, self.folder / "file", f"::/{name}")

    def check_files(self, files):
        for name, content in files.items():
            self.assertTrue(read_fat_file(self.disk, name) == content, name)

    def test_files_of_all_sizes_arrive_whole(self):
        large = os.urandom(5_000_001)
        files = {
            "empty": b"",
            "buffer": b"b" * 32768,
            "large": large,
            "old": b"o" * 100_000,
            "usual.efi": "another boot loader",
            "long name.text": "kept",
            "Long Folder/file": "kept"
        }
        self.make_disk_for(
            [
                ("empty", "old"),
                ("buffer", "EFI\\buffer"),
                ("large", "Long Folder\\large"),
                ("usual.efi", "EFI\\BOOT\\BOOTIA32.EFI"),  # the running loader's own file
                # One file by two names each
                ("long name.text", "LONGNA~1.TEX"),
                ("Long Folder\\file", "LONGFO~1\\.\\FILE"),
                ("Long Folder\\file", "EFI\\..\\Long Folder\\file")
            ],
            files)
        run("mattrib", "-i", self.disk, "+r", "::/large", "::/old")
        self.note(FREE_CLUSTERS, 10)
        machine = self.start(self.disk)
        machine.wait_for("UEFI Interactive Shell")
        machine.stop()
        self.note(FREE_CLUSTERS, 0xFFFFFFFF)  # not known: the check would complain of a wrong one
        run("fsck.vfat", "-n", self.disk)
        self.check_files({
            "old": b"",
            "EFI/buffer": files["buffer"],
            "Long Folder/large": large,
            "EFI/BOOT/BOOTIA32.EFI": b"another boot loader",
            "long name.text": b"kept",
            "Long Folder/file": b"kept"
        })
        self.assertEqual(self.file_names(""),
                         ["::/EFI/", "::/Long Folder/", "::/long name.text", "::/old", ""])

    def test_a_file_without_room_leaves_the_old_one(self):
        files = {"large": bytes(20 * MIB), "old": os.urandom(MIB)}
        self.make_disk_for([("large", "old")], files, size=40 * MIB, options=("-F", "32", "-s", "1"))
        self.note(FREE_CLUSTERS, 70_000)  # which it hasn't
        machine = self.start(self.disk)
        machine.wait_for("The disk is full.")
        self.check_disk(machine)
        self.check_files(files)

    def test_a_full_volume_has_room_for_one_of_two_files(self):
        new = os.urandom(7 * MIB)
        files = {"new": new, "EFI/new": new[:-1], "EFI/old": bytes(6 * MIB), "USUAL.EFI": b"old"}
        self.make_disk_for([("EFI\\new", "EFI\\old"), ("new", "Usual.efi")],
                           files, size=26 * MIB, options=("-F", "16", "-a", "-r", "16"))
        for number in range(13):  # the root folder has 16 entries
            run("mcopy", "-i", self.disk, "/dev/null", f"::/{number}")
        self.check_disk(self.start(self.disk))
        self.check_files({"EFI/old": new[:-1], "USUAL.EFI": new})

    def cut_power(self, describe):
        """Lets a machine run the job, and returns the disk as power cuts would have left it: the
        first one of each kind, by what `describe` calls it. That gets a function that reads a
        file."""
        before = shutil.copyfile(self.disk, self.folder / "before")
        log = self.folder / "log"
        self.check_disk(self.start(Disk(self.disk, log=log)))

        def read(name):
            try:
                return read_fat_file(before, name)
            except AssertionError:  # there is none, or it can't be read
                return None

        cuts = {}
        for _ in replay(log, before):
            if (kind := describe(read)) and kind not in cuts:
                cuts[kind] = shutil.copyfile(before, self.folder / "-".join(kind))
        return cuts

    def test_a_power_cut_at_any_moment_leaves_the_new_file_whole_and_the_next_start_goes_on(self):
        new, old = os.urandom(300_000), os.urandom(200_000)
        own = b"somebody's own"
        self.make_disk_for([("new", "EFI\\old")], {"new": new, "EFI/old": old, "EFI/vantrel.0": own})
        targets = []

        def describe(read):
            targets.append({old: "old", new: "new"}.get(read("EFI/old"), "neither"))
            self.assertTrue(targets[-1] == "new" or read("new") == new)
            if (copy := read("EFI/vantrel.1")) is not None:
                return targets[-1], "whole copy" if copy == new else "part"

        cuts = self.cut_power(describe)
        # The name is free only while one file is deleted and the other one renamed.
        self.assertEqual(list(dict.fromkeys(targets)), ["old", "neither", "new"])
        self.assertLess(targets.count("neither"), 5)

        self.assertEqual(list(cuts), [("old", "part"), ("old", "whole copy"),
                                      ("neither", "whole copy")])
        for self.disk in cuts.values():
            self.check_disk(self.start(self.disk))
            self.check_files({"EFI/old": new, "EFI/vantrel.0": own})
            self.assertNotIn("::/EFI/vantrel.1", self.file_names("EFI"))
            self.assertNotIn("::/new", self.file_names(""))

    def test_a_power_cut_on_a_full_volume_loses_nothing_that_the_next_start_needs(self):
        new, old = os.urandom(30_000), os.urandom(200_000)
        self.make_disk_for([("new", "EFI\\old")], {"new": new},
                           size=40 * MIB,
                           options=("-F", "32", "-s", "1"))
        # The old file begins at the volume's end and goes on before it, so that the firmware needs
        # two steps to note which of its clusters are free.
        self.note(NEXT_CLUSTER, 80_500)
        self.add_file("EFI/old", old)
        free = struct.unpack_from("<I", self.disk.read_bytes(), FREE_CLUSTERS)[0]
        self.add_file("filler", bytes(512 * free))

        def describe(read):
            kinds = {old: "old", new: "new", None: "broken"}
            return kinds.get(read("EFI/old"), "part"), kinds.get(read("new"), "part")

        cuts = self.cut_power(describe)
        self.assertEqual(list(cuts), [("old", "new"), ("part", "new"), ("broken", "new"),
                                      ("new", "new"), ("new", "part"), ("new", "broken")])
        for self.disk in cuts.values():
            machine = self.start(self.disk)
            machine.wait_for("UEFI Interactive Shell")
            machine.stop()
            self.check_files({"EFI/old": new})
            self.assertNotIn("::/new", self.file_names(""))
