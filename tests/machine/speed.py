"""Measures what a user waits for, side by side with what else does it. Called by ./test --speed."""

import os
import pathlib
import subprocess
import sys
import tempfile
import time

from disks import MIB, ext_volume, fat_volume, lay_out, ntfs_volume, run
from linux import archive, kernel
from machine import BUILD, LOADER, Machine

MAKE_HFSPLUS = pathlib.Path(__file__).parents[1] / "core/file/filesys/hfsplus/make_volume.py"
ROUNDS = 3  # the best one counts: what else the machine does only makes it slower
KEY_PAUSE = 4  # seconds in which the loader waits for somebody who wants another command line


def compare(what, ours, others):
    """Prints how much longer our way takes; each is a function that returns seconds."""
    times = [(ours(), others()) for _ in range(ROUNDS)]
    our_time, other_time = map(min, zip(*times))
    print(f"  {what}: {our_time / other_time:.2f} times ({our_time:.2f} s to {other_time:.2f} s)",
          flush=True)


def time_of(*command, **options):
    start = time.monotonic()
    subprocess.run(command, stdout=subprocess.DEVNULL, check=True, **options)
    return time.monotonic() - start


def time_to_kernel(folder, files, first_line):
    """Boots a machine; returns the seconds from this line to the kernel's first one."""
    machine = Machine(folder, fat_volume(folder / "disk", files, size=128 * MIB))
    try:
        machine.wait_for(first_line)
        start = time.monotonic()
        machine.wait_for("Linux version")
        return time.monotonic() - start
    finally:
        machine.stop()


def refs_volume(path, files, **_):
    """Makes a ReFS volume of a fitting size that holds these files."""
    with tempfile.TemporaryDirectory(dir=path.parent) as folder:
        lay_out(folder, files)
        run(BUILD / "release/refs_volume", path, *pathlib.Path(folder).iterdir())
    return path


def hfsplus_volume(path, _, size):
    """Makes an empty HFS+ volume. Returns its path."""
    run(sys.executable, MAKE_HFSPLUS, path, size // MIB)
    return path


def change(volume, steps):
    """Seconds that `volume change` takes for the steps, each a list of fields."""
    text = "".join("\t".join(map(str, step)) + "\n" for step in steps)
    return time_of(BUILD / "release/volume", "change", volume, input=text.encode())


def compare_saves(folder):
    """Programs save a file by writing another one, which then takes its name."""
    print("Saving 10,000 files by rename in a folder of 30,000, compared with one of 2,000:")
    content = folder / "content"
    content.write_bytes(bytes(1000))
    many_inodes = {"options": ("-N", 60000)}
    for name, make, options in [("FAT", fat_volume, {}), ("ext4", ext_volume, many_inodes),
                                ("NTFS", ntfs_volume, {}), ("HFS+", hfsplus_volume, {})]:

        def time_saves(count):
            # In the mount that has made all the files, since its cache is full of them.
            files = [f"folder/A file {i}" for i in range(count)]
            fill = [("mkdir", "folder"), *(("put", file, content) for file in files)]
            saves = []
            for i in range(10000):
                saves += ("put", "folder/new", content), ("rename", "folder/new", files[i % count])
            filling, both = (change(make(folder / name, {}, size=400 * MIB, **options), steps)
                             for steps in (fill, fill + saves))
            return both - filling

        compare(name, lambda: time_saves(30000), lambda: time_saves(2000))


def main(folder):
    content = os.urandom(400 * MIB)
    print("Reading a file of 400 MiB, compared with reading its whole volume from end to end:")
    for name, make in [("FAT", fat_volume), ("ext4", ext_volume), ("ReFS", refs_volume)]:
        volume = make(folder / name, {"file": content}, size=440 * MIB)
        compare(name, lambda: time_of(BUILD / "release/volume", "read", volume, "file"),
                lambda: time_of("cat", volume))

    print("Writing a file of 400 MiB onto an empty volume, compared with a plain file:")
    plain = folder / "plain"
    plain.write_bytes(content)
    # Each writes to a new file: what lies in memory already would be faster.
    copy = folder / "copy"
    for name, make in [("FAT", fat_volume), ("ext4", ext_volume)]:

        def put():
            (folder / name).unlink(missing_ok=True)
            volume = make(folder / name, {}, size=440 * MIB)
            return change(volume, [("put", "file", plain)])

        def write():
            copy.unlink(missing_ok=True)
            return time_of("dd", f"if={plain}", f"of={copy}", "bs=16M", "conv=fdatasync",
                           "status=none")

        compare(name, put, write)

    with tempfile.TemporaryDirectory(dir="/dev/shm") as memory:  # where no flush takes time
        compare_saves(pathlib.Path(memory))

    print("From the first line to the kernel's, compared with the firmware's shell:")
    arguments = "console=ttyS0 earlyprintk=ttyS0"
    files = {
        "kernel": kernel("i386"),
        "ramdisk": archive(folder / "ramdisk", {"data": content[:64 * MIB]})
    }
    loader = {
        "EFI/BOOT/BOOTIA32.EFI": LOADER,
        "EFI/BOOT/BOOTIA32.xml": f"""<a><LoadKernel>
            <Kernel Path="kernel" Arguments="{arguments}"/><Ramdisk Path="ramdisk"/>
          </LoadKernel></a>""",
        **files
    }
    shell = {"startup.nsh": f"echo Now\r\nfs0:\\kernel {arguments} initrd=\\ramdisk\r\n", **files}
    compare("loader", lambda: time_to_kernel(folder, loader, "Starting IA32") - KEY_PAUSE,
            lambda: time_to_kernel(folder, shell, "\nNow\n"))


if __name__ == "__main__":
    with tempfile.TemporaryDirectory(dir=BUILD) as scratch:
        main(pathlib.Path(scratch))
