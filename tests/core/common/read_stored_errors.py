#!/usr/bin/env python3
"""Prints a last-error file, reading it from the layout of its bytes alone."""
import struct
import sys

data = open(sys.argv[1], "rb").read()
position = 0


def take(layout):
    global position
    values = struct.unpack_from("<" + layout, data, position)
    position += struct.calcsize("<" + layout)
    return values


def text():
    global position
    end = data.index(0, position)
    value = data[position:end].decode("utf-8", "surrogatepass")
    position = end + 1
    return value


assert take("B") == (1,)
while position < len(data):
    code, location = take("IQ")
    print(f"{code:#x} at {location:#x}: {text()}")
    while name := text():
        (tag,) = take("c")
        value = take("Q")[0] if tag == b"N" else text()
        print(f"  {name} {tag.decode()} {value}")
