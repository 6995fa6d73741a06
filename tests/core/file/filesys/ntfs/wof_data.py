"""Compresses standard input as Windows' overlay filter does, and prints what it would store.

wof_data.py XPRESS4K|XPRESS8K|XPRESS16K|LZX
"""

import os
import re
import subprocess
import sys
import tempfile

# In these archives a file has the very form of the stream in which the filter stores it.
form = re.fullmatch("(XPRESS|LZX)(.*)", sys.argv[1])
with tempfile.TemporaryDirectory() as folder:
    archive = f"{folder}/archive"
    os.mkdir(f"{folder}/tree")
    with open(f"{folder}/tree/file", "wb") as file:
        file.write(sys.stdin.buffer.read())
    subprocess.run(["wimlib-imagex", "capture", f"{folder}/tree", archive, "--no-acls",
                    f"--compress={form[1]}", f"--chunk-size={form[2] or '32K'}"],
                   check=True, stdout=subprocess.DEVNULL)
    listing = subprocess.run(["wimlib-imagex", "info", archive, "--blobs"], check=True, text=True,
                             stdout=subprocess.PIPE).stdout
    for blob in listing.split("\n\n"):
        fields = dict(re.findall("^(.+?) *= (.*)$", blob, re.M))
        if "Offset in WIM" in fields and "METADATA" not in fields.get("Flags", ""):
            with open(archive, "rb") as data:
                data.seek(int(fields["Offset in WIM"].split()[0]))
                sys.stdout.buffer.write(data.read(int(fields["Compressed size"].split()[0])))
