"""The command ./run, as a newcomer types it."""

import os
import pty
import select
import subprocess
import time

from machine import REACTION_TIME, ROOT, MachineTest

SECONDS = 300


class RunCommand(MachineTest):

    def test_it_boots_to_a_menu_and_a_shell_in_this_terminal(self):
        self.terminal, theirs = pty.openpty()
        command = subprocess.Popen(["setpriv", "--pdeathsig", "KILL", ROOT / "run", self.folder],
                                   stdin=theirs, stdout=theirs, stderr=theirs)
        os.close(theirs)
        self.addCleanup(os.close, self.terminal)
        self.addCleanup(command.wait)
        self.addCleanup(command.kill)

        self.read_until("Back to the firmware")
        time.sleep(REACTION_TIME)
        os.write(self.terminal, b"2")
        self.read_until("/ # ")
        os.write(self.terminal, b"uname -sm\n")
        self.read_until("Linux i686")
        os.write(self.terminal, b"\x01x")  # Ctrl-A, then X
        self.assertEqual(command.wait(timeout=SECONDS), 0)

    def read_until(self, text):
        output = b""
        ends = time.monotonic() + SECONDS
        while text.encode() not in output:
            if not select.select([self.terminal], [], [], max(0, ends - time.monotonic()))[0]:
                self.fail(f"{text!r} didn't appear in time:\n{output.decode(errors='replace')}")
            output += os.read(self.terminal, 4096)
