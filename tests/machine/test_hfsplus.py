"""Linux starts from an HFS+ volume that this project's driver has filled, takes it for a sound one, and
leaves a sound one behind."""

import hashlib
import pathlib
import sys

from disks import MIB, Partition, fat_volume, gpt_disk, run
from linux import CONSOLE, archive, busybox, kernel_with_modules
from machine import BUILD, LOADER, MachineTest

SCRIPTS = pathlib.Path(__file__).parent.parent / "core/file/filesys/hfsplus"
PARTITION = "11223344-5566-7788-99AA-BBCCDDEEFF00"
CONFIGURATION = f"""<Vantrel><LoadKernel>
  <GPT Guid="{PARTITION}"/>
  <Kernel Path="boot/kernel" Arguments="{CONSOLE} quiet"/><Ramdisk Path="boot/ramdisk"/>
</LoadKernel></Vantrel>"""

MODULES = [
    *(f"drivers/virtio/virtio{part}"
      for part in ("", "_ring", "_pci_legacy_dev", "_pci_modern_dev", "_pci")),
    "drivers/block/virtio_blk", "drivers/cdrom/cdrom", "fs/nls/nls_utf8", "fs/hfsplus/hfsplus"
]

# Modules need others before them, in an order that changes.
INIT = """#!/bin/busybox sh
/bin/busybox --install -s /bin
mkdir -p /proc /dev /mnt
mount -t proc proc /proc
mount -t devtmpfs devtmpfs /dev
for try in 1 2 3 4; do for module in /*.ko; do insmod $module 2>/dev/null; done; done
while [ ! -b /dev/vda3 ]; do sleep 0.1; done
for number in 2 3; do
  mount -t hfsplus /dev/vda$number /mnt
  cd /mnt
  echo "mounted $(grep -o 'hfsplus r[wo]' /proc/mounts)"
  md5sum boot/kernel links/1 links/2
  echo "links $(stat -c %h links/1), to $(readlink links/symbolic)"
  ln links/1 links/3
  rm links/2 boot/kernel
  i=0; while [ $i -lt 200 ]; do echo $i > many/another-file-with-a-long-name-$i; i=$((i+1)); done
  rm many/file*
  echo 'from Linux' > links/new
  ln links/new links/new2
  cd /
  umount /mnt
done
dmesg | grep hfsplus:
echo "init is done"
poweroff -f
"""


def volume(*arguments, **options):
    return run(BUILD / "host/volume", *arguments, **options).decode()


class HFSPlus(MachineTest):

    def make_volume(self, name, files, *options):
        """Fills a volume by the driver."""
        path = self.folder / name
        run(sys.executable, SCRIPTS / "make_volume.py", path, 64, *options)
        steps = ["mkdir\tboot", "mkdir\tlinks", "mkdir\tmany", f"put\tlinks/1\t{__file__}",
                 "link\tlinks/2\tlinks/1", "symlink\tlinks/symbolic\t../boot/kernel"]
        steps += [f"put\tboot/{file}\t{source}" for file, source in files.items()]
        steps += [f"put\tmany/file{i}\t/dev/null" for i in range(200)]
        volume("change", path, input="\n".join(steps).encode())
        return path

    def test_linux_takes_and_leaves_sound_volumes(self):
        modules = kernel_with_modules("i386", *MODULES)
        kernel = self.folder / "kernel"
        kernel.write_bytes(modules.pop("kernel"))
        ram_disk = archive(self.folder / "ramdisk",
                           {"init": INIT, "bin/busybox": busybox("i386"), **modules})
        files = {"kernel": kernel, "ramdisk": ram_disk}
        system = {"EFI/BOOT/BOOTIA32.EFI": LOADER, "EFI/BOOT/BOOTIA32.xml": CONFIGURATION}
        disk = gpt_disk(
            self.folder / "disk", Partition(fat_volume(self.folder / "system", system)),
            Partition(self.make_volume("folding", files), guid=PARTITION),
            Partition(self.make_volume("sensitive", files, "sensitive=1", "node=8192")))
        machine = self.start(disk)
        machine.wait_for("init is done\n")
        machine.wait_until_off()

        def sum_of(path):
            return hashlib.md5(pathlib.Path(path).read_bytes()).hexdigest()

        links = "".join(f"{sum_of(__file__)}  links/{i}\n" for i in (1, 2))
        expected = (f"mounted hfsplus rw\n{sum_of(kernel)}  boot/kernel\n{links}"
                    "links 2, to ../boot/kernel\n")
        output = machine.text.replace("\r", "")
        self.assertEqual(output[output.index("mounted"):output.index("init is done")], 2 * expected)

        for start in (65 * MIB, 129 * MIB):
            after = self.folder / "after"
            run("dd", f"if={disk}", f"of={after}", "bs=1M", f"skip={start // MIB}", "count=64")
            listing = run(sys.executable, SCRIPTS / "check_volume.py", after).decode().splitlines()
            self.assertIn(f"{sum_of(__file__)}  links/3", listing)
            shown = volume("list", after).splitlines()
            self.assertEqual(len(shown), len(listing))
            self.assertEqual(volume("read", after, "links/new2"), "from Linux\n")
            self.assertEqual(volume("read", after, "links/3"), pathlib.Path(__file__).read_text())
