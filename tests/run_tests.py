"""Builds everything and runs every test, or those whose names hold one of the arguments. The last
line says how many tests passed and failed."""

import asyncio
import collections
import dataclasses
import os
import re
import shlex
import signal
import subprocess
import sys
import time
import traceback
import unittest

from processes import CORES, ROOT, build, run

MACHINE_TESTS = ROOT / "tests/machine"
PRESETS = ["efi", "host", "host32"]  # that of ./test --speed is built there
UNIT_TEST_PRESETS = ["host", "host32"]
MACHINE_TEST_PRESETS = {"efi", "host"}  # the loader's image, and the volume program
SECONDS = 900  # for one process; machines have shorter limits of their own
PARTS_PER_CORE = 4  # some take longer than others

# A test's name, what it printed, and how it ended.
UNIT_TEST = re.compile(r"^\[ RUN      \] (\S+)\n(.*?)\[ +(OK|FAILED|SKIPPED) +\] \1\b", re.M | re.S)
OUTCOMES = {"OK": "passed", "FAILED": "failed", "SKIPPED": "skipped"}


@dataclasses.dataclass
class Result:
    name: str
    outcome: str  # "passed", "failed" or "skipped"
    message: str = ""


def unit_tests_in(folder):
    """The command for a preset's unit tests. Some kernels run no 32-bit programs: there an emulator
    does, also for `volume`, which the tests then find as a script."""
    program = folder / "unit_tests"
    try:
        subprocess.run([program, "--gtest_list_tests"], capture_output=True)
        return [program]
    except OSError:
        script = folder / "emulated/volume"
    script.parent.mkdir(exist_ok=True)
    script.write_text(f'#!/bin/sh\nexec qemu-i386 {shlex.quote(str(folder / "volume"))} "$@"\n')
    script.chmod(0o755)
    return ["env", f"PATH={script.parent}:{os.environ['PATH']}", "qemu-i386", program]


class Run:
    """The tests of one call of ./test."""

    def __init__(self, wanted):
        self._wanted = [text.lower() for text in wanted]
        self._free_cores = asyncio.Semaphore(CORES)
        self._results = []

    async def run(self):
        """Builds one preset after the other, and tests what is built meanwhile."""
        print(f"Building {', '.join(PRESETS)}, and testing...", flush=True)
        try:
            async with asyncio.TaskGroup() as tests:
                built = set()
                for preset in PRESETS:
                    if not await build(preset):
                        self._add(Result(f"building {preset}", "failed"))
                        continue
                    built.add(preset)
                    if built == MACHINE_TEST_PRESETS:
                        for name in self._machine_tests():
                            tests.create_task(self._machine_test(name))
                    if preset in UNIT_TEST_PRESETS:
                        tests.create_task(self._unit_tests(preset))
        except* Exception:
            self._add(Result("running the tests", "failed", traceback.format_exc()))
        return self._summary()

    def _is_wanted(self, name):
        return not self._wanted or any(text in name.lower() for text in self._wanted)

    def _add(self, result, show=True):
        self._results.append(result)
        if result.outcome == "failed" or show:
            print(f"  {result.outcome}  {result.name}")
            for line in result.message.strip().splitlines():
                print("    " + line)
            sys.stdout.flush()

    def _summary(self):
        count = collections.Counter(result.outcome for result in self._results)
        if failed := [result.name for result in self._results if result.outcome == "failed"]:
            print("\nFailed:", *failed, sep="\n  ")
        print(f"\n{count['passed']} passed, {count['failed']} failed" +
              (f", {count['skipped']} skipped" if count["skipped"] else ""))
        return count["passed"] > 0 and count["failed"] == 0

    # Boots in the emulator: each test is a process

    def _machine_tests(self):
        def names(suite):
            for test in suite:
                if isinstance(test, unittest.TestSuite):
                    yield from names(test)
                else:  # a file that can't be loaded is a test of its own that fails
                    yield test.id().removeprefix("unittest.loader._FailedTest.")

        found = unittest.defaultTestLoader.discover(str(MACHINE_TESTS))
        return [name for name in names(found) if self._is_wanted(name)]

    async def _machine_test(self, name):
        async with self._free_cores:
            start = time.monotonic()
            status, output = await run(sys.executable, "-m", "unittest", "-v", name,
                                       folder=MACHINE_TESTS, seconds=SECONDS)
        seconds = f"{time.monotonic() - start:.0f} s"
        if status:
            self._add(Result(name, "failed", output))
        elif reason := re.search(r"skipped ['\"](.*)['\"]$", output, re.M):
            self._add(Result(name, "skipped", reason[1]))
        else:
            self._add(Result(f"{name} ({seconds})", "passed"))

    # Unit tests: one program a preset, run several times at once with a part of the tests each

    async def _unit_tests(self, preset):
        program = unit_tests_in(ROOT / "build" / preset)
        status, listing = await run(*program, "--gtest_list_tests")
        if status:
            self._add(Result(f"the unit tests of {preset}", "failed", listing))
            return
        # A suite stays together, since its tests may share what is costly to make. Those with
        # parameters are many and often long, and run anywhere.
        groups = collections.defaultdict(list)
        suite = ""
        for line in listing.splitlines():
            name = line.split("#")[0].strip()
            if not line.startswith(" "):
                suite = name
            elif self._is_wanted(f"{preset} {suite}{name}"):
                groups[suite + name if "/" in name else suite].append(suite + name)
        parts = [[] for _ in range(CORES * PARTS_PER_CORE)]
        for tests in sorted(groups.values(), key=len, reverse=True):
            min(parts, key=len).extend(tests)
        await asyncio.gather(*(self._unit_test_part(preset, program, part) for part in parts))
        count = sum(map(len, parts))
        if count and not self._wanted:
            print(f"  {preset}: {count} unit tests have run", flush=True)

    async def _unit_test_part(self, preset, program, tests):
        """A test that ends the program is a failed one, and the program starts again for the rest."""
        while tests:
            async with self._free_cores:
                status, output = await run(*program, f"--gtest_filter={':'.join(tests)}",
                                           seconds=SECONDS)
            done = {name: Result(f"{preset} {name}", OUTCOMES[outcome],
                                 "" if outcome == "OK" else message)
                    for name, message, outcome in UNIT_TEST.findall(output)}
            failed = any(result.outcome == "failed" for result in done.values())
            _, begun, last = output.rpartition("[ RUN      ] ")
            name, _, message = last.partition("\n")
            if begun and name not in done:
                message += f"\nThe test ended its program with status {status}."
                done[name] = Result(f"{preset} {name}", "failed", message)
            elif len(done) < len(tests) or status != int(failed):  # such as memory never freed
                self._add(Result(f"{preset} program around its tests", "failed",
                                 output.rpartition("[==========] ")[2]))
                tests = []
            for result in done.values():
                self._add(result, show=bool(self._wanted))
            tests = [name for name in tests if name not in done]


async def main():
    # Ended from outside, the run stops its programs as it does after Ctrl-C.
    loop = asyncio.get_running_loop()
    loop.add_signal_handler(signal.SIGTERM, asyncio.current_task().cancel)
    return await Run(sys.argv[1:]).run()


if __name__ == "__main__":
    try:
        sys.exit(0 if asyncio.run(main()) else 1)
    except (KeyboardInterrupt, asyncio.CancelledError):
        sys.exit("\nStopped.")
