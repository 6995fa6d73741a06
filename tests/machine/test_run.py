"""The command ./run, as a newcomer types it."""

import os
import pty
import select
import time

from machine import ROOT, MachineTest

SECONDS = 120


class RunCommand(MachineTest):

    def test_it_boots_to_a_menu_that_answers_in_this_terminal(self):
        process, terminal = pty.fork()
        if process == 0:
            os.execv(ROOT / "run", ["./run"])
        self.addCleanup(os.close, terminal)
        self.read_until(terminal, "Back to the firmware")
        os.write(terminal, b"1")
        self.read_until(terminal, "This is another copy of the loader")
        os.write(terminal, b"\x01x")  # Ctrl-A, then X
        self.read_until(terminal, "Terminated")
        self.assertEqual(os.waitpid(process, 0)[1], 0)

    def read_until(self, terminal, text):
        output = b""
        ends = time.monotonic() + SECONDS
        while text.encode() not in output:
            if not select.select([terminal], [], [], max(0, ends - time.monotonic()))[0]:
                self.fail(f"{text!r} didn't appear in time:\n{output.decode(errors='replace')}")
            output += os.read(terminal, 4096)
