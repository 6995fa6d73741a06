"""Files of the distribution's packages, for machines of either architecture. The packages are only
unpacked, below build/, and come through a package state of the project's own: the set-up of the
machine at hand stays as it was."""

import fcntl
import pathlib
import subprocess

from machine import BUILD

KERNELS = {"i386": "linux-image-686", "amd64": "linux-image-amd64"}


def unpack(package, architecture):
    """The folder with the package's files. Fetched once; packages that only name another one are
    followed to that one."""
    state = BUILD / "packages" / architecture
    folder = state / package
    state.mkdir(parents=True, exist_ok=True)
    with open(state / "lock", "w") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)  # several tests may want it at once
        if not folder.exists():
            _fetch(package, architecture, state, folder)
    return folder


def kernel(architecture):
    """The distribution's kernel file: "i386" or "amd64"."""
    return next(unpack(KERNELS[architecture], architecture).glob("boot/vmlinuz-*"))


def _fetch(package, architecture, state, folder):
    for part in ("lists/partial", "archives/partial"):
        (state / part).mkdir(parents=True, exist_ok=True)
    (state / "status").touch()
    options = [
        "-o", f"APT::Architecture={architecture}", "-o", f"APT::Architectures={architecture}",
        "-o", f"Dir::State={state}", "-o", f"Dir::State::status={state}/status", "-o",
        f"Dir::Cache={state}", "-o", "APT::Sandbox::User=", "-qq"
    ]

    def apt(tool, *arguments):
        return subprocess.run([f"apt-{tool}", *options, *arguments], cwd=state, check=True,
                              stdout=subprocess.PIPE, text=True).stdout

    if not any((state / "lists").glob("*Packages*")):
        apt("get", "update")
    depends = apt("cache", "depends", package).split()
    real = next((name for name in depends if name.startswith("linux-image-") and name != package),
                package)
    apt("get", "download", real)
    unpacked = pathlib.Path(f"{folder}.new")
    subprocess.run(["dpkg-deb", "-x", next(state.glob(f"{real}_*.deb")), unpacked], check=True)
    unpacked.rename(folder)
