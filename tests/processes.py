"""Runs programs side by side, and builds presets with them."""

import asyncio
import os
import pathlib
import signal
import sys
import time

ROOT = pathlib.Path(__file__).resolve().parents[1]
CORES = os.cpu_count()


async def run(*command, folder=ROOT, seconds=None):
    """Runs a program; returns its status and what it printed. It never outlives this call: when it
    takes too long, or the caller is stopped, the program and its children are stopped too."""
    process = await asyncio.create_subprocess_exec(
        "setpriv", "--pdeathsig", "INT", *map(str, command), cwd=folder, start_new_session=True,
        stdin=asyncio.subprocess.DEVNULL, stdout=asyncio.subprocess.PIPE,
        stderr=asyncio.subprocess.STDOUT)
    output = bytearray()

    async def read():
        while piece := await process.stdout.read(1 << 16):
            output.extend(piece)
        await process.wait()

    try:
        await asyncio.wait_for(read(), seconds)
    except asyncio.TimeoutError:
        output.extend(f"\nstopped after {seconds} seconds\n".encode())
    finally:
        if process.returncode is None:
            await _stop(process)
    return process.returncode, output.decode(errors="replace")


async def _stop(process):
    """Lets the program clean up, but not for long."""
    os.killpg(process.pid, signal.SIGINT)
    try:
        await asyncio.wait_for(process.wait(), 10)
    except asyncio.TimeoutError:
        os.killpg(process.pid, signal.SIGKILL)
        await process.wait()


async def build(preset):
    """Builds a preset of CMakePresets.json; returns whether it worked. Quiet unless it didn't."""
    start = time.monotonic()
    status, log = await run("cmake", "--preset", preset)
    if status == 0:
        status, log = await run("cmake", "--build", "--preset", preset, "--", "--quiet")
    if status:
        print(f"{log}\nBuilding {preset} failed.", flush=True)
    else:
        print(f"  {preset} is built ({time.monotonic() - start:.0f} s)", flush=True)
    return status == 0


if __name__ == "__main__":
    sys.exit(0 if all(asyncio.run(build(preset)) for preset in sys.argv[1:]) else 1)
