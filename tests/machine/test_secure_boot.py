"""Secure Boot from the firmware to the kernel, with the commands that the README gives."""

import os
import re

import linux
from disguise import disguised
from disks import MIB, fat_volume, run
from machine import BUILD, LOADER, ROOT, SECURE_BOOT_VARIABLES, VARIABLES, MachineTest

FIRMWARE_KEY = "/usr/share/ovmf/PkKek-1-snakeoil"

LINUX = f"""<a><LoadKernel>
  <Kernel Path="/vmlinuz" Arguments="{linux.CONSOLE}"/>
  <Ramdisk Path="/data.img"/>
  <Ramdisk Path="/initrd.img"/>
  <Ramdisk Path="/disguised.img"/>
  <Hash Path="/digests"/>
</LoadKernel></a>"""

# It would run in place of the listed program.
PROGRAM = b"""#!/bin/busybox sh
/bin/busybox echo "an unlisted program runs"
/bin/busybox poweroff -f
"""

CHAINLOAD = r'<a><Chainload Executable="\{}"/></a>'


class SecureBoot(MachineTest):

    def run_readme(self, word):
        """Runs the README's commands that have this word in them."""
        blocks = re.findall(r"^```sh\n(.*?)^```", (ROOT / "README.md").read_text(), re.M | re.S)
        [commands] = [block for block in blocks if word in block]
        commands = commands.replace("cmake --build --preset efi\n", "")  # whoever tests has built
        run("bash", "-euc", commands, cwd=self.folder, env={**os.environ, "HOME": self.folder})

    def signed_disk(self, configuration, files):
        """A disk with a signed loader."""
        (self.folder / "build").symlink_to(BUILD)
        (self.folder / "db.pem").symlink_to(f"{FIRMWARE_KEY}.pem")
        run("openssl", "pkey", "-in", f"{FIRMWARE_KEY}.key", "-passin", "pass:snakeoil", "-out",
            self.folder / "db.key")
        self.run_readme("sbsign")
        return fat_volume(
            self.folder / "disk", {
                "EFI/BOOT/BOOTIA32.EFI": self.folder / "BOOTIA32.EFI",
                "EFI/BOOT/BOOTIA32.xml": configuration,
                **files
            })

    def boot(self, configuration, files, variables=SECURE_BOOT_VARIABLES):
        """Starts a machine from such a disk."""
        return self.start(self.signed_disk(configuration, files), variables=variables)

    def linux_files(self):
        """A kernel, its RAM disk and the signed list of both, and data that isn't listed. LZ4 data
        have no end mark: what a kernel finds behind them could be more of them."""
        if re.search("^VANTREL_KEYS:PATH=.", (BUILD / "efi/CMakeCache.txt").read_text(), re.M):
            self.skipTest("the loader is built with keys of your own")
        (self.folder / "vantrel-keys").symlink_to(BUILD / "efi/keys")
        (self.folder / "vmlinuz").write_bytes(linux.kernel("i386").read_bytes())
        linux.ram_disk(self.folder / "initrd", "i386")
        run("lz4", "-l", self.folder / "initrd", self.folder / "initrd.img")
        (self.folder / "disguised.img").write_bytes(disguised(PROGRAM))
        linux.archive(self.folder / "data.img", {"marker": "unlisted data"})
        self.run_readme("sha256sum")
        names = ["vmlinuz", "initrd.img", "data.img", "disguised.img", "digests"]
        return {name: self.folder / name for name in names}

    def test_a_listed_kernel_boots_with_plain_data(self):
        machine = self.boot(LINUX, self.linux_files())
        machine.wait_for("Kernel is locked down from EFI Secure Boot")
        machine.wait_for("/marker: unlisted data")
        machine.wait_until_off()

    def test_no_program_comes_from_memory(self):
        """The configuration isn't signed, but it lies in memory. It could bring a RAM disk along and
        tell the kernel where."""
        place = 128 * MIB
        ram_disk = linux.ram_disk(self.folder / "in memory", "i386")
        options = ["-device", f"loader,file={ram_disk},addr={place},force-raw=on"]
        option = f"initrdmem={place},{ram_disk.stat().st_size}"
        disk = self.signed_disk(
            f"""<a><LoadKernel>
              <Kernel Path="/vmlinuz" Arguments="{linux.CONSOLE} {option}"/>
              <Hash Path="/digests"/>
            </LoadKernel></a>""", self.linux_files())
        machine = self.start(disk, variables=VARIABLES, options=options)
        machine.wait_for("init is done")  # where nothing is enforced, the kernel takes it
        machine.stop()
        machine = self.start(disk, variables=SECURE_BOOT_VARIABLES, options=options)
        machine.wait_for("Kernel is locked down from EFI Secure Boot")
        machine.wait_for("Kernel panic - not syncing: VFS: Unable to mount root fs")

    def test_a_changed_kernel_does_not_start(self):
        files = self.linux_files()
        kernel = bytearray(files["vmlinuz"].read_bytes())
        kernel[-1000] ^= 1
        machine = self.boot(LINUX, {**files, "vmlinuz": bytes(kernel)})
        machine.wait_for("Error 0x1480017: Failed to verify the file signatures.")
        machine.wait_for("0x1480012")

    def test_other_machines_need_no_list(self):
        files = self.linux_files()
        del files["digests"]
        self.boot(LINUX, files, VARIABLES).wait_for("init is done")

    def test_the_firmware_judges_images(self):
        machine = self.boot(
            CHAINLOAD.format("signed.efi"), {
                "signed.efi": self.folder / "BOOTIA32.EFI",
                "signed.xml": CHAINLOAD.format("unsigned.efi"),
                "unsigned.efi": LOADER
            })
        machine.wait_for("Starting IA32 UEFI loader")
        machine.wait_for("Starting IA32 UEFI loader")
        machine.wait_for("error 0x10d00f: Access is denied.")

    def test_the_build_takes_new_keys(self):
        for path in ROOT.iterdir():
            if path.name not in [".git", "build"]:
                (self.folder / path.name).symlink_to(path)
        self.run_readme("make-keys")
        self.run_readme("VANTREL_KEYS")
        built_in = (self.folder / "build/efi/loader/public_keys.inc").read_text().replace("\\x", "")
        for name in ["rsa1", "rsa2", "dsa"]:
            self.assertIn((self.folder / f"vantrel-keys/{name}.der").read_bytes().hex(), built_in)
