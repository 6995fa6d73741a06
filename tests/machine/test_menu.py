"""The loader on a disk: its menu, its jobs and the images that it starts."""

import time

from disks import MIB, fat_volume, read_fat_file, run
from linux import kernel
from machine import LOADER, MachineTest

MENU = r"""<Vantrel>
  <Menu>
    <Topic Delay="{delay}" Text="What shall this machine start?"/>
    <Entry Key="F1" Text="F1 - A second Vantrel"><Chainload Executable="\EFI\second.efi"/></Entry>
    <Entry Key="F2" Text="F2 - Nothing that is there" Default="">
      <Chainload Executable="\EFI\missing.efi"/>
    </Entry>
    <Entry Key="q" Text="q - Leave" Confirmation="Leave?"><Chainload/></Entry>
  </Menu>
  <Jobs>
    <Rename FileNameSource="\new.txt" FileNameTarget="\EFI\renamed.txt"/>
  </Jobs>
</Vantrel>"""

SECOND = """<a><Menu>
  <Topic Text="The second menu"/>
  <Entry Key="x" Text="x - Leave"><Chainload/></Entry>
</Menu></a>"""


class LoaderTest(MachineTest):

    def make_disk(self, configuration, files=None, size=64 * MIB, options=("-F", "32")):
        """Makes a disk with the loader, its configuration and other files."""
        self.disk = fat_volume(
            self.folder / "disk", {
                "EFI/BOOT/BOOTIA32.EFI": LOADER,
                "EFI/BOOT/BOOTIA32.xml": configuration,
                **(files or {})
            }, size, options)

    def boot(self, configuration, files=None, **options):
        """Starts a machine from such a disk."""
        self.make_disk(configuration, files)
        return self.start(self.disk, **options)

    def check_disk(self, machine):
        """The machine has gone on to the firmware's shell, and left a sound volume behind."""
        machine.wait_for("UEFI Interactive Shell")
        machine.stop()
        run("fsck.vfat", "-n", self.disk)

    def file_names(self, folder):
        return run("mdir", "-b", "-i", self.disk, f"::/{folder}").decode().split("\n")


class Menu(LoaderTest):

    def boot_menu(self, delay=300):
        return self.boot(MENU.format(delay=delay), {
            "EFI/second.efi": LOADER,
            "EFI/second.xml": SECOND,
            "new.txt": "new"
        })

    def test_a_key_starts_its_entry(self):
        machine = self.boot_menu()
        machine.wait_for("q - Leave\n")
        machine.press("a", "f1")
        machine.wait_for("Please wait...\n")
        machine.wait_for("The second menu\nx - Leave\n")
        machine.press("x")
        # A loader always ends with a load error, so that the firmware tries its next boot option.
        machine.wait_for("Error 0x1480001: An EFI runtime error.\n")
        machine.wait_for("error 0x10d001: ")
        self.check_disk(machine)
        self.assertEqual(read_fat_file(self.disk, "EFI/renamed.txt"), b"new")
        self.assertNotIn("::/new.txt", self.file_names(""))

    def test_left_alone_it_starts_the_default_entry_and_tells_of_its_failure(self):
        machine = self.boot_menu(delay=5)
        machine.wait_for("q - Leave\n")
        machine.wait_for("Error 0x40007: Error occurred while opening the file.\n")
        machine.wait_for(r"\EFI\missing.efi")
        machine.wait_for("error 0x10d00e: Failed to find.\n")
        self.check_disk(machine)
        saved = read_fat_file(self.disk, "EFI/BOOT/BOOTIA32.err")
        self.assertIn(b"The loader error context.\0", saved)
        self.assertIn(b"Failed to find.\0", saved)

    def test_a_question_answered_with_yes_leaves_quietly(self):
        machine = self.boot_menu()
        machine.wait_for("q - Leave\n")
        machine.press("q", "y")
        self.check_disk(machine)
        self.assertNotIn("Runtime error", machine.text)
        self.assertNotIn("::/EFI/BOOT/BOOTIA32.err", self.file_names("EFI/BOOT"))

    def test_a_question_answered_with_no_ends_the_run(self):
        machine = self.boot_menu()
        machine.wait_for("q - Leave\n")
        machine.press("q")
        machine.wait_for("Leave? (Y/N)\n")
        machine.press("x", "shift-n")
        machine.wait_for("Error 0x148000c: Canceled\n")
        self.check_disk(machine)

    def test_a_loader_that_starts_itself_ends_before_the_stack_does(self):
        action = r'<Chainload Executable="\EFI\BOOT\BOOTIA32.EFI"/>'
        for _ in range(126):  # as deep as a configuration may be
            action = f'<Menu><Topic Delay="0"/><Entry Key="a" Default="">{action}</Entry></Menu>'
        machine = self.boot(f"<a>{action}</a>")
        machine.wait_for("Error 0x1480001: An EFI runtime error.\n")


class Kernel(LoaderTest):

    def test_a_kernel_file_is_an_image_too_and_read_once(self):
        image = kernel("i386")
        machine = self.boot(r'<a><Chainload Executable="\vmlinuz"/></a>', {"vmlinuz": image})
        machine.wait_for("Starting IA32 UEFI loader")
        # It logs to the graphical screen alone.
        for _ in range(60):
            if machine.memory_holds("Unable to mount root fs on unknown-block(0,0)"):
                break
            time.sleep(1)
        else:
            machine.fail("the kernel didn't start")
        sizes = image.stat().st_size + LOADER.stat().st_size
        self.assertLess(machine.transfers()["rd_bytes"], 1.1 * sizes)


class Network(MachineTest):

    def test_files_come_from_the_server_of_the_image(self):
        folder = self.folder / "network"
        (folder / "sub").mkdir(parents=True)
        (folder / "boot.efi").write_bytes(LOADER.read_bytes())
        (folder / "sub/second.efi").write_bytes(LOADER.read_bytes())
        (folder / "boot.xml").write_text(
            r"""<a><Menu>
              <Topic Text="From the network"/>
              <Entry Key="a" Text="a - An image"><Chainload Executable="sub\second.efi"/></Entry>
              <Entry Key="b" Text="b - No image"><Chainload Executable="missing.efi"/></Entry>
            </Menu></a>""")
        machine = self.start(network=folder, boot_file="boot.efi")
        machine.wait_for("From the network\na - An image\nb - No image\n")
        machine.press("a")
        machine.wait_for("Starting IA32 UEFI loader")
        machine.wait_for("From the network\n")
        machine.press("b")
        machine.wait_for("error 0x10d017: TFTP error.\n")
        machine.wait_for("Cannot save last error to 'boot.err', device 'PciRoot(0x0)")
