"""Debian's kernels, and small RAM disks for them: the judges of whether a machine has come up."""

import fcntl
import pathlib
import subprocess
import tarfile
import tempfile

from disks import lay_out, run
from machine import BUILD

# Options that let a kernel talk on the serial line. Its test of the timer fails now and then when the
# emulator gets too little of a busy processor.
CONSOLE = "console=ttyS0 no_timer_check"

KERNELS = {"i386": "linux-image-686", "amd64": "linux-image-amd64"}

# What the kernel starts. "shell" on its command line gives a shell; else it tells what it got and
# switches the machine off.
INIT = """#!/bin/busybox sh
/bin/busybox --install -s /bin
mkdir -p /proc /sys /dev
mount -t proc proc /proc
mount -t sysfs sysfs /sys
mount -t devtmpfs devtmpfs /dev
if grep -qw shell /proc/cmdline; then
  exec setsid cttyhack sh
fi
echo "command line: $(cat /proc/cmdline)"
for file in /marker*; do
  [ -f "$file" ] && echo "$file: $(cat "$file")"
done
echo "init is done"
poweroff -f
"""


def kernel(architecture):
    """The kernel file of Debian's newest kernel for "i386" or "amd64"."""
    return _packaged_file(KERNELS[architecture], architecture, _member("./boot/vmlinuz-*"))


def kernel_with_modules(architecture, *modules):
    """The contents of the kernel file and of modules such as "fs/hfsplus/hfsplus", by their names,
    "kernel" and "hfsplus.ko"."""
    members = ["./boot/vmlinuz-*", *(f"./lib/modules/*/kernel/{module}.ko" for module in modules)]

    def select(contents):
        with tempfile.TemporaryDirectory(dir=BUILD) as folder:
            run("tar", "-x", "--wildcards", *members, input=contents, cwd=folder)
            return run("tar", "-c", ".", cwd=folder)

    package = KERNELS[architecture]
    path = _packaged_file(package, architecture, select, f"{package}-{len(modules)}-modules")
    files = {}
    with tarfile.open(path) as archive:
        for member in filter(tarfile.TarInfo.isfile, archive):
            name = pathlib.Path(member.name).name
            files["kernel" if name.startswith("vmlinuz") else name] = archive.extractfile(member).read()
    return files


def busybox(architecture):
    """A program that is a shell and all common tools and needs no libraries."""
    return _packaged_file("busybox-static", architecture, _member("./bin/busybox"))


def archive(path, files):
    """Packs files as a RAM disk; programs are those that begin with "#!" or as an ELF file."""
    with tempfile.TemporaryDirectory(dir=path.parent) as folder:
        lay_out(folder, files)
        names = []
        for file in sorted(pathlib.Path(folder).rglob("*")):
            names.append(str(file.relative_to(folder)))
            if file.is_file() and file.read_bytes()[:4].startswith((b"#!", b"\x7fELF")):
                file.chmod(0o755)
        path.write_bytes(run("cpio", "--quiet", "-o", "-H", "newc", "--owner=0:0", cwd=folder,
                             input="\n".join(names).encode()))
    return path


def ram_disk(path, architecture, files=None):
    """A RAM disk whose init prints the kernel's command line and each file /marker*, then "init is
    done", and switches the machine off; with "shell" on the command line it gives a shell."""
    return archive(path, {"init": INIT, "bin/busybox": busybox(architecture), **(files or {})})


def _member(name):
    return lambda contents: run("tar", "-xO", "--wildcards", name, input=contents)


def _packaged_file(package, architecture, select, name=""):
    """What `select` takes from the files of a Debian package, fetched once and kept in the build
    folder."""
    folder = BUILD / "debian" / architecture
    folder.mkdir(parents=True, exist_ok=True)
    result = folder / (name or package)
    with open(folder / "lock", "w") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)  # tests run side by side
        if not result.exists():
            with tempfile.TemporaryDirectory(dir=folder) as download:
                _fetch(package, architecture, pathlib.Path(download))
                [deb] = pathlib.Path(download).glob("*.deb")
                part = pathlib.Path(download, "part")
                part.write_bytes(select(run("dpkg-deb", "--fsys-tarfile", deb)))
                part.rename(result)
    return result


def _fetch(package, architecture, folder):
    """Downloads a package, or the kernel that it stands for. The package lists are this project's
    own, made from the machine's package sources, so that the machine's set-up stays as it is."""
    lists = folder.parent / "lists"
    (lists / "partial").mkdir(parents=True, exist_ok=True)
    options = []
    for name, value in {
            "APT::Architecture": architecture,
            "APT::Architectures": architecture,
            "APT::Sandbox::User": "root",
            "Acquire::Languages": "none",
            "Dir::State::lists": lists,
            "Dir::State::status": "/dev/null",
            "Dir::Cache": folder,
    }.items():
        options += ["-o", f"{name}={value}"]

    def apt_get(*arguments):
        return subprocess.run(["apt-get", *options, *arguments], cwd=folder, text=True,
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT)

    # A source that fails, perhaps another vendor's, doesn't matter when the package comes.
    log = apt_get("update").stdout
    # A package server can list a version before it serves it: take the newest one that comes.
    for entry in run("apt-cache", *options, "show", package).decode().strip().split("\n\n"):
        fields = dict(line.split(": ", 1) for line in entry.splitlines() if ": " in line)
        wanted = f"{package}={fields['Version']}"
        if package.startswith("linux-image"):
            wanted = fields["Depends"].split()[0].rstrip(",")
        result = apt_get("download", wanted)
        if result.returncode == 0:
            return
        log += result.stdout
    raise AssertionError(f"{package} for {architecture} can't be fetched:\n{log}")
