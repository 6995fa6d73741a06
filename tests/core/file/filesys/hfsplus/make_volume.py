#!/usr/bin/env python3
"""Makes an HFS+ volume: make_volume.py IMAGE MIB [OPTION=NUMBER]...

No such tool comes with the distribution. Other systems mount the volume and change it. Options:
sensitive=1 tells capitals apart (HFSX), block= and node= give the size of allocation blocks and
catalog nodes, nodes= how many of these there are, journal= the size of an empty journal in MiB, and
compressed=1 adds files that macOS would have compressed, whose contents contents() tells.
"""

import os
import struct
import sys
import zlib

LEAF, HEADER, MAP = -1, 1, 2
CREATED = 3_800_000_000  # in 2024
NAME = "Volume"
CHUNK = 65536


def make_node(size, kind, records, height=0, links=(0, 0)):
    node = bytearray(struct.pack(">IIbBHH", *links, kind, height, len(records), 0).ljust(size, b"\0"))
    at = 14
    for i, record in enumerate([*records, b""]):
        struct.pack_into(">H", node, size - 2 - 2 * i, at)
        node[at : at + len(record)] = record
        at += len(record)
    return bytes(node)


def make_tree(size, nodes, longest_key, order, records):
    """A tree with at most one leaf. Map nodes follow it when the header's map is too short."""
    first_map = 2 if records else 1
    in_header, in_node = size - 256, size - 20
    map_nodes = max(0, -(-(nodes - in_header * 8) // (in_node * 8)))
    used = first_map + map_nodes
    bits = ((1 << used) - 1 << in_header * 8 - used).to_bytes(in_header, "big")
    root = 1 if records else 0
    header = struct.pack(
        ">HIIIIHHIIHIBBI64x", root, root, len(records), root, root, size, longest_key, nodes,
        nodes - used, 0, nodes * size, 0, order, 6 if records else 2,
    )
    maps = [*range(first_map, used), 0]
    tree = make_node(size, HEADER, [header, bytes(128), bits], links=(maps[0], 0))
    if records:
        tree += make_node(size, LEAF, records, 1)
    for i, following in enumerate(maps[1:]):
        tree += make_node(size, MAP, [bytes(in_node)], links=(following, maps[i - 1] if i else 0))
    return tree.ljust(nodes * size, b"\0")


def make_key(parent, name):
    return struct.pack(">HIH", 6 + 2 * len(name), parent, len(name)) + name.encode("utf-16-be")


def make_journal(size, at):
    """Its header, for a journal that begins at this byte, and what tells where that is."""
    header = struct.pack("<IIQQQIII", 0x4A4E4C78, 0x12345678, 512, 512, size, 4096, 0, 512)
    total = 0
    for byte in header:
        total = (total + byte ^ total << 8) & 0xFFFFFFFF
    header = header[:36] + struct.pack("<I", ~total & 0xFFFFFFFF) + header[40:]
    return header.ljust(size, b"\0"), struct.pack(">I32xQQ128x", 1, at, size)


def contents(name):
    """Of the compressed files."""
    count = {"chunks": 40_000, "inline": 1_000, "newer": 1_000, "stored": 100}[name]
    return "".join(f"{i}\n" for i in range(count)).encode()


def compress(name):
    """The attribute and the resource fork that hold a file's contents."""
    data = contents(name)
    method = {"chunks": 4, "newer": 8}.get(name, 3)
    attribute = b"fpmc" + struct.pack("<IQ", method, len(data))
    if name != "chunks":
        return attribute + (b"\xFF" + data if name == "stored" else zlib.compress(data)), b""
    chunks = [data[i : i + CHUNK] for i in range(0, len(data), CHUNK)]
    chunks = [b"\xFF" + chunks[0], *map(zlib.compress, chunks[1:])]
    at = 4 + 8 * len(chunks)
    table = struct.pack("<I", len(chunks))
    for chunk in chunks:
        table += struct.pack("<II", at, len(chunk))
        at += len(chunk)
    return attribute, struct.pack(">I252xI", 256, at) + table + b"".join(chunks)


class Volume:
    def __init__(self, block):
        self.block = block
        self.end = -(-1536 // block)  # of the blocks in use; the header lies in the first ones
        self.data = {}
        self.entries, self.attributes = [], []  # the records of both trees

    def add_fork(self, data):
        """Writes the data to the next blocks, and returns what describes them."""
        blocks = -(-len(data) // self.block)
        if not blocks:
            return bytes(80)
        fork = struct.pack(">QIIII56x", len(data), blocks * self.block, blocks, self.end, blocks)
        self.data[self.end * self.block] = data
        self.end += blocks
        return fork

    def add_file(self, name, data, resources=b"", attribute=b""):
        number = 16 + len(self.entries) // 2
        record = struct.pack(
            ">HHIIIIII4xIIBBH44x", 2, 6 if attribute else 2, 0, number, *4 * [CREATED], 0, 0, 0, 0x20 if attribute else 0,
            0o100644,
        ) + self.add_fork(data) + self.add_fork(resources)
        thread = struct.pack(">HHI", 4, 0, 2) + make_key(0, name)[6:]
        self.entries += [(make_key(2, name), record), (make_key(number, ""), thread)]
        if attribute:
            name = "com.apple.decmpfs"
            key = struct.pack(">HHIIH", 12 + 2 * len(name), 0, number, 0, len(name))
            value = struct.pack(">III", 0x10, 0, 0) + struct.pack(">I", len(attribute)) + attribute
            self.attributes.append(key + name.encode("utf-16-be") + value + len(value) % 2 * b"\0")


def main(path, megabytes, *arguments):
    options = {"sensitive": 0, "block": 4096, "node": 4096, "nodes": 64, "journal": 0, "compressed": 0}
    options |= {name: int(value) for name, value in (text.split("=") for text in arguments)}
    block, sensitive = options["block"], options["sensitive"]
    total = (int(megabytes) << 20) // block
    volume = Volume(block)

    info_block = 0
    if options["journal"]:
        data, info = make_journal(options["journal"] << 20, volume.end * block)
        volume.add_file(".journal", data)
        info_block = volume.end
        volume.add_file(".journal_info_block", info)
    if options["compressed"]:
        for name in ("chunks", "inline", "newer", "stored"):
            attribute, resources = compress(name)
            volume.add_file(name, b"", resources, attribute)

    files = len(volume.entries) // 2
    root = struct.pack(">HHIIIIII4xIIBBH44x", 1, 0, files, 2, *4 * [CREATED], 0, 0, 0, 0, 0o40755)
    thread = struct.pack(">HHI", 3, 0, 1) + make_key(0, NAME)[6:]
    volume.entries += [(make_key(1, NAME), root), (make_key(2, ""), thread)]
    volume.entries.sort(key=lambda entry: (entry[0][2:6], entry[0][8:]))
    records = [key + data for key, data in volume.entries]
    catalog = make_tree(options["node"], options["nodes"], 516, 0xBC if sensitive else 0xCF, records)
    forks = [
        volume.add_fork(bytes(-(-total // 8 // block) * block)),
        volume.add_fork(make_tree(4096, 8, 10, 0, [])),
        volume.add_fork(catalog),
        volume.add_fork(make_tree(8192, 4, 266, 0, volume.attributes) if volume.attributes else b""),
    ]
    behind = -(-1024 // block)
    bits = bytearray(-(-total // 8))
    for used in (*range(volume.end), *range(total - behind, total)):
        bits[used // 8] |= 0x80 >> used % 8
    volume.data[struct.unpack_from(">I", forks[0], 16)[0] * block] = bits

    header = struct.pack(
        ">2sHI4s15IQ32x", b"HX" if sensitive else b"H+", 5 if sensitive else 4,
        0x2100 if info_block else 0x100, b"HFSJ" if info_block else b"10.0", info_block, CREATED,
        CREATED, 0, CREATED, files, 0, block, total, total - volume.end - behind, volume.end, 65536,
        65536, 16 + files, 1, 1,
    ) + b"".join(forks) + bytes(80)
    volume.data[1024] = volume.data[total * block - 1024] = header
    with open(path, "r+b" if os.path.exists(path) else "wb") as image:  # old bytes stay between
        image.truncate(total * block)
        for place, data in volume.data.items():
            image.seek(place)
            image.write(data)


if __name__ == "__main__":
    main(*sys.argv[1:])
