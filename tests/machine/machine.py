"""Boots a machine with 32-bit UEFI firmware in the emulator and deals with it as a person would:
reads its console, presses keys, looks at the screen, and looks at the disks afterwards.

    class Menu(MachineTest):
        def test_a_key_starts_its_entry(self):
            disk = fat_volume(self.folder / "disk", {"EFI/BOOT/BOOTIA32.EFI": LOADER, ...})
            machine = self.start(disk)
            machine.wait_for("What shall this machine start?")
            machine.press("f1")
            machine.wait_until_off()
"""

import dataclasses
import json
import os
import pathlib
import re
import shutil
import socket
import struct
import subprocess
import tempfile
import time
import unittest

from screen import Screen

__unittest = True  # a failure's trace begins in the test

ROOT = pathlib.Path(__file__).resolve().parents[2]
BUILD = ROOT / "build"
LOADER = BUILD / "efi/BOOTIA32.EFI"

FIRMWARE = pathlib.Path("/usr/share/OVMF/OVMF32_CODE_4M.secboot.fd")
VARIABLES = pathlib.Path("/usr/share/OVMF/OVMF32_VARS_4M.fd")
# With these variables the firmware enforces Secure Boot and accepts what is signed with
# PkKek-1-snakeoil.key of the package ovmf (passphrase "snakeoil"). Its shell doesn't start then.
SECURE_BOOT_VARIABLES = pathlib.Path("/usr/share/OVMF/OVMF_VARS_4M.snakeoil.fd")

# Seconds. A program that has just asked for a key may still drop what was typed before.
REACTION_TIME = 0.5

DEVICES = {
    "virtio": "virtio-blk-pci",
    "sata": "ide-hd",  # can't be read-only
    "nvme": "nvme,serial={id}",
    "usb": "usb-storage",
}


def emulator_command(variables, emulator="i386"):
    """The emulator with the 32-bit firmware, which keeps its variables in that file."""
    return [
        f"qemu-system-{emulator}", "-machine", "q35,smm=on,accel=tcg", "-display", "none",
        "-global", "driver=cfi.pflash01,property=secure,value=on",
        "-drive", f"if=pflash,unit=0,format=raw,readonly=on,file={FIRMWARE}",
        "-drive", f"if=pflash,unit=1,format=raw,file={variables}"
    ]


@dataclasses.dataclass
class Disk:
    """A disk image and how the machine sees it."""

    image: pathlib.Path
    interface: str = "virtio"  # or "sata", "nvme", "usb"
    block_size: int = 512
    read_only: bool = False
    # Rules of the emulator's blkdebug driver, for a disk that fails:
    # '[inject-error]\nevent = "write_aio"\nerrno = "5"\n'
    faults: str = ""
    # Gets all that the machine writes, for `replay`.
    log: pathlib.Path | None = None


class Machine:
    """A running machine. It lives until `stop`, or until the program that started it ends.

    disks      image files or `Disk`s; the firmware boots from the first one that it can
    emulator   "i386" or "x86_64": the processor's kind; the firmware is the same 32-bit one
    cpu        the emulator's name of a processor model
    network    a folder that the machine can read over TFTP
    boot_file  the file in it that DHCP names; the machine then boots from the network
    variables  the firmware's variable store to begin with, which is copied; `machine.variables` is
               this machine's own, with which another one can go on
    in_a_hurry whether the firmware looks at no other disk than the first
    resolution of the graphical screen; (640, 480) has a text console of 80 by 25 characters
    seconds    the machine's time limit: a wait that reaches it fails
    options    more arguments for the emulator
    """

    def __init__(self, folder, *disks, emulator="i386", memory=512, cpu=None, network=None,
                 boot_file=None, variables=VARIABLES, in_a_hurry=False, resolution=(1280, 800),
                 seconds=300, options=()):
        self._ends = time.monotonic() + seconds
        self._console = folder / "console"
        self._messages = folder / "emulator.log"
        self._seen = 0
        self._off = None
        self.variables = folder / "variables"
        shutil.copyfile(variables, self.variables)

        # A boot index makes the firmware connect only the devices that have one.
        boot_order = iter(range(100 if boot_file else 1 if in_a_hurry else 0))

        def device(arguments):
            index = next(boot_order, None)
            return ["-device", arguments + (f",bootindex={index}" if index is not None else "")]

        # setpriv: the emulator never outlives its test, however that ends.
        command = ["setpriv", "--pdeathsig", "KILL", *emulator_command(self.variables, emulator),
                   "-m", str(memory), "-serial", "stdio", "-no-reboot", "-no-shutdown"]
        command += ["-vga", "none", "-device", "VGA,xres={},yres={}".format(*resolution)]
        if cpu:
            command += ["-cpu", cpu]
        if network:
            command += ["-netdev", f"user,id=network,restrict=on,tftp={network}" +
                        (f",bootfile={boot_file}" if boot_file else "")]
            command += device("virtio-net-pci,netdev=network,romfile=")
        else:
            command += ["-nic", "none"]
        disks = [disk if isinstance(disk, Disk) else Disk(disk) for disk in disks]
        if any(disk.interface == "usb" for disk in disks):
            command += ["-device", "qemu-xhci"]
        for number, disk in enumerate(disks):
            name = f"disk{number}"
            image = str(disk.image)
            if disk.faults:
                rules = folder / f"{name}.faults"
                rules.write_text(disk.faults)
                image = f"blkdebug:{rules}:{image}"
            source = f"format=raw,file={image}"
            if disk.log:
                disk.log.touch()
                source = f"driver=blklogwrites,file.filename={image},log.filename={disk.log}"
            command += ["-drive", f"if=none,id={name},{source}" +
                        (",readonly=on" if disk.read_only else "")]
            command += device(f"{DEVICES[disk.interface].format(id=name)},drive={name},"
                              f"logical_block_size={disk.block_size},"
                              f"physical_block_size={disk.block_size}")

        self._monitor, theirs = socket.socketpair()
        command += ["-chardev", f"socket,id=monitor,fd={theirs.fileno()}",
                    "-mon", "chardev=monitor,mode=control", *options]
        with open(self._console, "wb") as console, open(self._messages, "wb") as messages:
            self._process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=console,
                                             stderr=messages, pass_fds=[theirs.fileno()])
        theirs.close()
        self._answers = self._monitor.makefile("r")
        try:
            self._answers.readline()  # the greeting
            self.command("qmp_capabilities")
        except BaseException:
            self.stop()
            raise

    def stop(self):
        """Ends the machine at once. Its disks and variables stay, and another one can take them."""
        self._process.kill()
        self._process.wait()
        self._process.stdin.close()
        self._answers.close()
        self._monitor.close()

    # Reading

    @property
    def text(self):
        """All that the console has printed, as text without its control sequences."""
        text = self._console.read_bytes().decode("utf-8", "replace").replace("\r", "")
        text = re.sub(r"\x1b(\[[0-9;=?]*)?$", "", text)  # the beginning of one
        return re.sub(r"\x1b(\[[0-9;=?]*[a-zA-Z]|[()].|[^\[()])", "", text)

    def screen(self, width=80, height=25):
        """The lines of a terminal of that size that shows the console."""
        return Screen(width, height).show(self._console.read_bytes().decode("utf-8", "replace")).lines

    def wait_for(self, what, seconds=None):
        """Waits for a text, or a compiled regular expression, behind what was last waited for.
        Returns the text from there up to its end, or the expression's match."""
        pattern = what if isinstance(what, re.Pattern) else re.compile(re.escape(what))
        match = None

        def found():
            nonlocal match
            match = pattern.search(self.text, self._seen)
            return match

        self._wait(found, f"{pattern.pattern if match else what!r} didn't appear", seconds)
        before = self._seen
        self._seen = match.end()
        return match if isinstance(what, re.Pattern) else match.string[before:match.end()]

    def wait_until_off(self, seconds=None):
        """Waits until the machine has switched itself off. A reset, as after a crash, fails."""
        self._wait(lambda: self._has_ended(), "the machine didn't switch itself off", seconds)
        if self._off != "guest-shutdown":
            self.fail(f"the machine didn't switch itself off: {self._off}")

    def wait_until_reset(self, seconds=None):
        """Waits until the machine has reset itself; it doesn't start again."""
        self._wait(lambda: self._has_ended(), "the machine didn't reset itself", seconds)
        if self._off != "guest-reset":
            self.fail(f"the machine didn't reset itself: {self._off}")

    def fail(self, reason):
        """Fails the test, and tells what the console showed."""
        lines = re.split(r"\s*\n\s*| {20,}", self.text)  # a full-screen program sends many spaces
        text = "\n".join("    " + line for line in lines if line)
        raise AssertionError(f"{reason}; the console:\n{text}\n{self._messages.read_text()}")

    # Acting

    def press(self, *keys):
        """Presses keys on the keyboard, such as "f1", "shift-y", "esc", "ret", "up"."""
        time.sleep(REACTION_TIME)
        for key in keys:
            answer = self.command("human-monitor-command", **{"command-line": f"sendkey {key}"})
            assert not answer, answer
            time.sleep(0.15)  # the emulator holds each for 0.1 seconds

    def type(self, text):
        """Types text on the terminal at the serial line; "\\r" is its Enter key."""
        time.sleep(REACTION_TIME)
        self._process.stdin.write(text.encode())
        self._process.stdin.flush()

    # Looking

    def screenshot(self, path):
        """Saves the graphical screen as a PNG file; returns its width and height."""
        self.command("screendump", filename=str(path), format="png")
        return struct.unpack(">II", path.read_bytes()[16:24])

    def transfers(self, number=0):
        """What the disk with this number has served since the start: "rd_bytes",
        "rd_operations", "wr_bytes" and more. Also works when the machine is off."""
        for disk in self.command("query-blockstats"):
            if disk.get("device") == f"disk{number}":
                return disk["stats"]
        raise KeyError(number)

    def memory_holds(self, text):
        """Whether the text lies somewhere in the first 512 MiB of memory: finds what a kernel
        has logged when no console shows it."""
        dump = self._console.with_name("memory")
        self.command("pmemsave", val=0, size=512 << 20, filename=str(dump))
        found = text.encode() in dump.read_bytes()
        dump.unlink()
        return found

    def command(self, name, **arguments):
        """Gives the emulator a command of its monitor protocol and returns the answer."""
        self._monitor.sendall(json.dumps({"execute": name, "arguments": arguments}).encode())
        while line := self._answers.readline():
            answer = json.loads(line)
            if answer.get("event") == "SHUTDOWN":
                self._off = answer["data"]["reason"]
            elif "error" in answer:
                raise RuntimeError(f"{name}: {answer['error']['desc']}")
            elif "return" in answer:
                return answer["return"]
        self.fail("the emulator has ended")

    def _has_ended(self):
        self.command("query-status")  # brings the events along
        return self._off

    def _wait(self, condition, otherwise, seconds):
        ends = min(self._ends, time.monotonic() + (seconds or float("inf")))
        while not condition():
            if self._has_ended() and not condition():
                self.fail(f"{otherwise} before the machine ended ({self._off})")
            if time.monotonic() > ends:
                self.fail(f"{otherwise} in time")
            time.sleep(0.1)


class MachineTest(unittest.TestCase):
    """A test with a folder of its own, which goes when it ends, and with it all its machines."""

    maxDiff = None

    def setUp(self):
        scratch = BUILD / "scratch"
        scratch.mkdir(parents=True, exist_ok=True)
        folder = tempfile.TemporaryDirectory(dir=scratch, prefix=f"{type(self).__name__}-")
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)

    def start(self, *disks, **options):
        """Starts a `Machine`; its arguments are described there."""
        machine = Machine(pathlib.Path(tempfile.mkdtemp(dir=self.folder)), *disks, **options)
        self.addCleanup(machine.stop)
        return machine
