#!/usr/bin/env python3
"""Makes an empty HFS+ volume: make_volume.py IMAGE MIB [OPTION=NUMBER]...

No such tool comes with the distribution. Other systems mount the volume and change it; it has no
journal and no attributes file. Options: sensitive=1 tells capitals apart (HFSX), block= and node=
give the size of allocation blocks and catalog nodes, nodes= how many of these there are.
"""

import struct
import sys

LEAF, HEADER, MAP = -1, 1, 2
CREATED = 3_800_000_000  # in 2024
NAME = "Volume".encode("utf-16-be")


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
    return tree


def main(path, megabytes, *arguments):
    options = {"sensitive": 0, "block": 4096, "node": 4096, "nodes": 64}
    options |= {name: int(value) for name, value in (text.split("=") for text in arguments)}
    block, node, sensitive = options["block"], options["node"], options["sensitive"]
    total = (int(megabytes) << 20) // block

    length = len(NAME) // 2
    root = struct.pack(">HHIIIIII4xIIBBH44x", 1, 0, 0, 2, *4 * [CREATED], 0, 0, 0, 0, 0o40755)
    records = [
        struct.pack(">HIH", 6 + len(NAME), 1, length) + NAME + root,
        struct.pack(">HIHHHIH", 6, 2, 0, 3, 0, 1, length) + NAME,
    ]
    at = -(-1536 // block)  # behind the header
    forks, data = [], []
    for contents in (
        bytes((total + 7) // 8),
        make_tree(4096, 8, 10, 0, []),
        make_tree(node, options["nodes"], 516, 0xBC if sensitive else 0xCF, records),
    ):
        size = len(contents) if forks else -(-len(contents) // block) * block
        size = max(size, (options["nodes"] * node, 8 * 4096, 0)[2 - len(forks)])
        blocks = -(-size // block)
        forks.append(struct.pack(">QIIII56x", size, size, blocks, at, blocks))
        data.append((at * block, contents))
        at += blocks
    behind = -(-1024 // block)
    bits = bytearray((total + 7) // 8)
    for used in (*range(at), *range(total - behind, total)):
        bits[used // 8] |= 0x80 >> used % 8
    data[0] = (data[0][0], bits)

    header = struct.pack(
        ">2sHI4s15IQ32x", b"HX" if sensitive else b"H+", 5 if sensitive else 4, 0x100, b"10.0", 0,
        CREATED, CREATED, 0, CREATED, 0, 0, block, total, total - at - behind, at, 65536, 65536, 16,
        1, 1,
    ) + b"".join(forks).ljust(400, b"\0")
    with open(path, "wb") as image:
        image.truncate(total * block)
        for place, contents in (*data, (1024, header), (total * block - 1024, header)):
            image.seek(place)
            image.write(contents)


if __name__ == "__main__":
    main(*sys.argv[1:])
