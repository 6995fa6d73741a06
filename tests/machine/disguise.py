"""A RAM disk with two meanings."""

import struct
import zlib


def disguised(program):
    """A file that gzip unpacks to plain data, the files /a and /b. A kernel that is still reading
    LZ4 data finds the program /init in it. The program has at most 600 bytes."""
    data = bytearray(
        _member(b"a", 3400, 0o100644) + bytes(3400) + _member(b"b", 600_000, 0o100644) +
        bytes(600_000) + _member(b"TRAILER!!!", 0, 0))
    # For LZ4 the magic of gzip is the length of a block. `data` begins at byte 15 of the file.
    end = 0x088B1F + 4 - 15
    # The first 255 bytes are taken as they are, and a repeated byte completes the file /a. What is
    # left of the block begins with the program's member.
    repeat = b"\1\0" + _lz4_length(3400 - 143 - 19)
    rest = next(size for size in range(end, 0, -1)
                if 255 + len(repeat) + 1 + len(_lz4_length(size)) + size + 15 == end)
    block = repeat + b"\xF0" + _lz4_length(rest) + _member(b"init", len(program), 0o100755) + program
    assert 255 + len(block) < 3400, "the program is too large"
    data[255:255 + len(block)] = block

    # Stored, not packed, in pieces. The header's time and the rest of it are LZ4 for a few zeros.
    packed = b"\x1F\x8B\x08\0" + b"\x14\0\1\0\x1F\0"
    places = [0, *range(3840, len(data), 0xFFFF), len(data)]
    for start, stop in zip(places, places[1:]):
        kind = (start == 0) * 8 + (stop == len(data))
        size = stop - start
        packed += struct.pack("<BHH", kind, size, size ^ 0xFFFF) + data[start:stop]
    return packed + struct.pack("<II", zlib.crc32(data), len(data))


def _member(name, size, mode):
    """What stands before the data in an archive."""
    numbers = 9, mode, 0, 0, 1, 0, size, 0, 0, 0, 0, len(name) + 1, 0
    header = b"070701" + b"".join(b"%08x" % number for number in numbers) + name + b"\0"
    return header + bytes(-len(header) % 4)


def _lz4_length(length):
    """How a length goes on that has no room in its 4 bits."""
    return b"\xFF" * (length // 255) + bytes([length % 255])
