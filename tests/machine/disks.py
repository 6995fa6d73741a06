"""Makes volumes and disks for the machines, with the distribution's own tools."""

import dataclasses
import os
import pathlib
import struct
import subprocess
import tempfile

EFI_SYSTEM = "C12A7328-F81F-11D2-BA4B-00A0C93EC93B"
LINUX_DATA = "0FC63DAF-8483-4772-8E79-3D69D8477DE4"
BASIC_DATA = "EBD0A0A2-B9E5-4433-87C0-68B6B72699C7"
MIB = 1 << 20

DISCARDED = 4  # a flag of log entries that have no data

os.environ["PATH"] += ":/usr/sbin"  # where the tools are that only an administrator finds


def run(*command, **options):
    """Runs a tool and returns its output; a failure shows what it printed."""
    result = subprocess.run([str(part) for part in command], capture_output=True, **options)
    if result.returncode:
        output = (result.stdout + result.stderr).decode(errors="replace")
        raise AssertionError(f"{command[0]} ended with status {result.returncode}:\n{output}")
    return result.stdout


def lay_out(folder, files):
    """Writes files into a folder: {"EFI/BOOT/BOOTIA32.xml": text, bytes, or the path of a file}."""
    for name, content in files.items():
        path = pathlib.Path(folder, name)
        path.parent.mkdir(parents=True, exist_ok=True)
        if isinstance(content, pathlib.Path):
            content = content.read_bytes()
        path.write_bytes(content.encode() if isinstance(content, str) else content)


def empty_file(path, size):
    with open(path, "wb") as file:
        file.truncate(size)


def fat_volume(path, files, size=64 * MIB, options=("-F", "32")):
    """Makes a FAT volume that holds these files. Returns its path."""
    empty_file(path, size)
    run("mkfs.vfat", *options, path)
    with tempfile.TemporaryDirectory(dir=path.parent) as folder:
        lay_out(folder, files)
        if entries := sorted(pathlib.Path(folder).iterdir()):
            run("mcopy", "-s", "-i", path, *entries, "::/")
    return path


def ext_volume(path, files, size=64 * MIB, kind="ext4", options=()):
    """Makes an ext2, ext3 or ext4 volume that holds these files. Returns its path."""
    empty_file(path, size)
    with tempfile.TemporaryDirectory(dir=path.parent) as folder:
        lay_out(folder, files)
        run(f"mkfs.{kind}", "-q", "-d", folder, *options, path)
    return path


def ntfs_volume(path, files, size=64 * MIB):
    """Makes an NTFS volume that holds these files. Returns its path."""
    empty_file(path, size)
    run("mkntfs", "-F", "-q", path)
    with tempfile.TemporaryDirectory(dir=path.parent) as folder:
        os.mkdir(f"{folder}/tree")
        lay_out(f"{folder}/tree", files)
        archive = f"{folder}/archive"
        run("wimlib-imagex", "capture", f"{folder}/tree", archive, "--compress=none")
        run("wimlib-imagex", "apply", archive, 1, path)
    return path


def read_fat_file(volume, name, offset=0):
    """The bytes of a file on a FAT volume, which begins `offset` bytes into its disk."""
    return run("mcopy", "-i", f"{volume}@@{offset}", f"::/{name}", "-")


def replay(log, image):
    """Repeats in an image what a machine has written to it, and stops after each write, where the
    power could have failed."""
    with open(log, "rb") as entries, open(image, "r+b", buffering=0) as disk:
        _, _, count, sector = struct.unpack("<QQQI", entries.read(28))
        entries.seek(sector)
        for _ in range(count):
            place, length, flags, _ = struct.unpack("<4Q", entries.read(sector)[:32])
            if length and not flags & DISCARDED:
                disk.seek(place * sector)
                disk.write(entries.read(length * sector))
                yield


@dataclasses.dataclass
class Partition:
    """A volume, copied into its place, and what the partition table says of it."""

    volume: pathlib.Path
    type: str = BASIC_DATA
    guid: str = ""  # a random one
    name: str = ""


def gpt_disk(path, *partitions):
    """Makes a disk with a GPT partition table; the first partition begins at 1 MiB, and each other
    one at the next full MiB behind the one before. Returns its path."""
    table = "label: gpt\n"
    places = []
    end = MIB
    for partition in partitions:
        size = partition.volume.stat().st_size
        places.append(end)
        table += f'start={end // 512}, size={size // 512}, type={partition.type}'
        table += f', uuid={partition.guid}' if partition.guid else ""
        table += f', name="{partition.name}"\n'
        end += (size + MIB - 1) // MIB * MIB
    empty_file(path, end + MIB)
    run("sfdisk", "--quiet", path, input=table.encode())
    for partition, place in zip(partitions, places):
        run("dd", f"if={partition.volume}", f"of={path}", "bs=1M", f"seek={place // MIB}",
            "conv=notrunc,sparse")
    return path
