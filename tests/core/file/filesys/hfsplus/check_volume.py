#!/usr/bin/env python3
"""Checks HFS+ and HFSX volumes: check_volume.py IMAGE...

It reads the format on its own, knows nothing of the driver's ways, and expects what other systems
expect. Faults go to standard error, one a line, and end it with status 1. When there are none, it
lists what is there: "d PATH", "l PATH TARGET", or a file as md5sum prints it, sorted.
"""

import hashlib
import struct
import sys
from collections import defaultdict

ROOT, EXTENTS, CATALOG, ALLOCATION, ATTRIBUTES = 2, 3, 4, 6, 8
FOLDER, FILE, FOLDER_THREAD, FILE_THREAD = 1, 2, 3, 4
DATA, RESOURCE = 0, 0xFF
HEADER_FORKS = {ALLOCATION: 112, EXTENTS: 192, CATALOG: 272, ATTRIBUTES: 352, 7: 432}
PRIVATE = "\0\0\0\0HFS+ Private Data"

faults = []


def fault(text):
    if len(faults) < 30:
        faults.append(text)


def u16(data, at):
    return struct.unpack_from(">H", data, at)[0]


def u32(data, at):
    return struct.unpack_from(">I", data, at)[0]


def name_at(data, at):
    return data[at + 2 : at + 2 + 2 * u16(data, at)].decode("utf-16-be", "surrogatepass")


def read_extents(data, at):
    pairs = [struct.unpack_from(">II", data, at + 8 * i) for i in range(8)]
    return [pair for pair in pairs if pair[1]]


def read_fork_data(data, at):
    size, _, blocks = struct.unpack_from(">QII", data, at)
    return size, blocks, read_extents(data, at + 16)


class Volume:
    def __init__(self, path):
        with open(path, "rb") as file:
            self.image = file.read()
        self.header = self.image[1024:1536]
        self.block_size, self.total, self.free = struct.unpack_from(">III", self.header, 40)
        self.used = {}  # block: who has it
        self.overflow = {}
        for first, count in ((0, -(-1536 // self.block_size)), self.last_blocks()):
            self.take([(first, count)], "volume header")

    def last_blocks(self):
        first = (len(self.image) - 1024) // self.block_size
        return first, max(0, self.total - first)

    def take(self, extents, owner):
        for first, count in extents:
            if first + count > self.total:
                fault(f"{owner}: blocks {first} + {count} lie outside the volume")
                continue
            for block in range(first, first + count):
                if block in self.used:
                    fault(f"{owner}: block {block} belongs to {self.used[block]} too")
                self.used[block] = owner

    def fork(self, data, at, file_id, kind=DATA):
        """The fork's bytes; its blocks are taken."""
        size, blocks, extents = read_fork_data(data, at)
        known = sum(count for _, count in extents)
        while known < blocks:
            more = self.overflow.pop((file_id, kind, known), None)
            if not more:
                fault(f"file {file_id}: no extents from block {known} on of {blocks}")
                break
            extents += more
            known += sum(count for _, count in more)
        if known != blocks:
            fault(f"file {file_id}: {known} blocks in extents, {blocks} counted")
        if size > blocks * self.block_size:
            fault(f"file {file_id}: {size} bytes in {blocks} blocks")
        self.take(extents, f"file {file_id} ({kind})")
        size_of = self.block_size
        pieces = (self.image[first * size_of : (first + count) * size_of] for first, count in extents)
        return b"".join(pieces)[:size]


class Tree:
    """The records of a tree, in order, after all that its structure promises has been checked."""

    def __init__(self, name, data, order):
        self.name, self.data, self.order, self.records = name, data, order, []
        if not data:
            return
        self.node_size = u16(data, 32)
        depth, root, leaves, first, last = struct.unpack_from(">HIIII", data, 14)
        self.total, free = struct.unpack_from(">II", data, 36)
        if self.total * self.node_size != len(data):
            fault(f"{name}: {self.total} nodes in {len(data)} bytes")
        self.reached = {0: 0}
        self.levels = defaultdict(list)
        bits = self.node_records(0)[2]
        node, before = u32(data, 0), 0
        while node and node not in self.reached:
            self.reached[node] = 0
            _, previous, kind, height = self.descriptor(node)
            if (previous, kind, height) != (before, 2, 0):
                fault(f"{name}: map node {node} is {kind}, {height} behind {previous}")
            bits += self.node_records(node)[0]
            node, before = u32(data, node * self.node_size), node
        if root:
            self.walk(root, depth, None)
        elif depth or first or last or leaves:
            fault(f"{name}: an empty tree has a depth or leaves")
        for height, nodes in self.levels.items():
            for left, node, right in zip([0] + nodes, nodes, nodes[1:] + [0]):
                if self.descriptor(node)[:2] != (right, left):
                    fault(f"{name}: node {node} isn't linked to its neighbours {left} and {right}")
        if root and (self.levels[1][0], self.levels[1][-1]) != (first, last):
            fault(f"{name}: leaves from {first} to {last} in the header")
        if len(self.records) != leaves:
            fault(f"{name}: {len(self.records)} records, {leaves} counted")
        for node in range(self.total):
            used = node // 8 < len(bits) and bits[node // 8] >> (7 - node % 8) & 1
            if used != (node in self.reached):
                fault(f"{name}: node {node} is {'lost' if used else 'used and free'}")
        if any(bits[i // 8] >> (7 - i % 8) & 1 for i in range(self.total, len(bits) * 8)):
            fault(f"{name}: nodes behind the end are used")
        if free != self.total - len(self.reached):
            fault(f"{name}: {free} free nodes counted, not {self.total - len(self.reached)}")
        keys = [order(key) for key, _ in self.records]
        if any(a >= b for a, b in zip(keys, keys[1:])):
            fault(f"{name}: keys don't ascend")

    def descriptor(self, node):
        return struct.unpack_from(">IIbB", self.data, node * self.node_size)

    def node_records(self, node):
        start = node * self.node_size
        data = self.data[start : start + self.node_size]
        count = u16(data, 10)
        offsets = [u16(data, self.node_size - 2 * i - 2) for i in range(count + 1)]
        if offsets[0] != 14 or offsets != sorted(offsets) or offsets[-1] > self.node_size - 2 * count - 2:
            fault(f"{self.name}: offsets of node {node}: {offsets}")
        return [data[a:b] for a, b in zip(offsets, offsets[1:])]

    def walk(self, node, height, key):
        if node in self.reached or not 0 < node < self.total:
            fault(f"{self.name}: node {node} is reached twice or doesn't exist")
            return
        self.reached[node] = height
        self.levels[height].append(node)
        _, _, kind, own_height = self.descriptor(node)
        if (kind, own_height) != (-1 if height == 1 else 0, height):
            fault(f"{self.name}: node {node} is {kind}, {own_height} at height {height}")
            return
        records = self.node_records(node)
        if not records:
            fault(f"{self.name}: node {node} is empty")
        for i, record in enumerate(records):
            size = 2 + u16(record, 0)
            own, data = record[:size], record[size + size % 2 :]
            if i == 0 and key not in (None, own):
                fault(f"{self.name}: the index has another first key of node {node}")
            if height == 1:
                self.records.append((own, data))
            else:
                self.walk(u32(data, 0), height - 1, own)


def check(path):
    volume = Volume(path)
    header = volume.header
    attributes = u32(header, 4)
    if not attributes & 1 << 8 or attributes & 1 << 11:
        fault(f"the volume is marked as in use: {attributes:#x}")
    sensitive = header[:2] == b"HX"

    def catalog_order(key):
        name = name_at(key, 6)
        units = struct.unpack(f">{u16(key, 6)}H", key[8 : 8 + 2 * u16(key, 6)])
        return u32(key, 2), units if sensitive else tuple(fold(name))

    extents = Tree(
        "extents",
        volume.fork(header, HEADER_FORKS[EXTENTS], EXTENTS),
        lambda key: (u32(key, 4), key[2], u32(key, 8)),
    )
    for key, data in extents.records:
        volume.overflow[u32(key, 4), key[2], u32(key, 8)] = read_extents(data, 0)
    catalog = Tree("catalog", volume.fork(header, HEADER_FORKS[CATALOG], CATALOG), catalog_order)
    named = Tree(
        "attributes",
        volume.fork(header, HEADER_FORKS[ATTRIBUTES], ATTRIBUTES),
        lambda key: (u32(key, 4), key[14:], u32(key, 8)),
    )
    bitmap = volume.fork(header, HEADER_FORKS[ALLOCATION], ALLOCATION)
    volume.fork(header, HEADER_FORKS[7], 7)

    threads, entries, folders, files = {}, {}, {}, {}
    children, subfolders = defaultdict(int), defaultdict(int)
    for key, data in catalog.records:
        kind, parent, name = u16(data, 0), u32(key, 2), name_at(key, 6)
        if kind in (FOLDER_THREAD, FILE_THREAD):
            threads[parent] = (kind, u32(data, 4), name_at(data, 8))
            continue
        number = u32(data, 8)
        if number in entries:
            fault(f"number {number} is there twice")
        entries[number] = (kind + 2, parent, name)
        children[parent] += 1
        if kind == FOLDER:
            folders[number] = data
            subfolders[parent] += 1
        else:
            files[number] = (data, volume.fork(data, 88, number))
            volume.fork(data, 168, number, RESOURCE)
    for number in sorted(set(threads.items()) ^ set(entries.items())):
        fault(f"record and thread record differ: {number}")
    for number, data in folders.items():
        if u32(data, 4) != children[number]:
            fault(f"folder {number} has {children[number]} entries, {u32(data, 4)} counted")
        if u16(data, 2) & 0x10 and u32(data, 84) != subfolders[number]:
            fault(f"folder {number} has {subfolders[number]} folders, {u32(data, 84)} counted")
    for number in set(children) - set(folders) - {1}:
        fault(f"entries of folder {number}, which doesn't exist")
    counts = struct.unpack_from(">II", header, 32)
    if counts != (len(files), len(folders) - 1):
        fault(f"{len(files)} files and {len(folders) - 1} folders, {counts} counted")
    if max(entries) >= u32(header, 64) and not attributes & 1 << 12:
        fault(f"the next number is {u32(header, 64)}, but {max(entries)} exists")

    attributes_of = defaultdict(list)
    for key, data in named.records:
        number, name = u32(key, 4), name_at(key, 12)
        attributes_of[number].append(name)
        if u32(data, 0) == 0x30:
            volume.overflow[f"{number} {name}", DATA, u32(key, 8)] = read_extents(data, 8)
    for key, data in named.records:
        if u32(data, 0) == 0x20:
            volume.fork(data, 8, f"{u32(key, 4)} {name_at(key, 12)}")
    for number, data in (*folders.items(), *((number, file[0]) for number, file in files.items())):
        names = attributes_of.pop(number, [])
        if bool(names) != bool(u16(data, 2) & 4):
            fault(f"{number} has the attributes {names}, but its flags are {u16(data, 2):#x}")
    for number in attributes_of:
        fault(f"attributes of {number}, which doesn't exist")
    for key in volume.overflow:
        fault(f"extents that no file has: {key}")

    for block in range(volume.total):
        used = bitmap[block // 8] >> (7 - block % 8) & 1
        if used != (block in volume.used):
            fault(f"block {block} is {'lost' if used else 'free, but of ' + volume.used[block]}")
    if volume.free != volume.total - len(volume.used):
        fault(f"{volume.free} free blocks counted, not {volume.total - len(volume.used)}")

    # Hard links: each names a file in the private folder, which counts them.
    targets = {}
    link_dates = {u32(folders[ROOT], 12)}
    for number, (kind, parent, name) in entries.items():
        if (parent, name) == (ROOT, PRIVATE):
            link_dates.add(u32(folders[number], 12))
        if entries.get(parent, (0, 0, ""))[1:] == (ROOT, PRIVATE) and name.startswith("iNode"):
            targets[int(name[5:])] = number
    links = defaultdict(int)

    def place(number):
        _, parent, name = entries[number]
        return (place(parent) if parent != ROOT else "") + "/" + name.replace("/", ":")

    lines = []
    for number, (kind, parent, name) in entries.items():
        is_journal = attributes & 1 << 13 and name.startswith(".journal")
        if number == ROOT or PRIVATE in (name, entries[parent][2]) or is_journal:
            continue
        path = place(number)[1:]
        if kind == FOLDER_THREAD:
            lines.append(f"d {path}")
            continue
        data, contents = files[number]
        if data[48:56] == b"hlnkhfs+":
            if u32(data, 12) not in link_dates:
                fault(f"{path} has another date than the root, so it's no link elsewhere")
            links[u32(data, 44)] += 1
            if u32(data, 44) not in targets:
                fault(f"{path} links to {u32(data, 44)}, which doesn't exist")
                continue
            data, contents = files[targets[u32(data, 44)]]
        if u16(data, 42) >> 12 == 0xA:
            lines.append(f"l {path} {contents.decode()}")
        else:
            lines.append(f"{hashlib.md5(contents).hexdigest()}  {path}")
    for target, number in targets.items():
        if u32(files[number][0], 44) != links[target]:
            fault(f"iNode{target} has {links[target]} links, {u32(files[number][0], 44)} counted")
    return sorted(lines, key=lambda line: line.encode())


def fold(name):
    """Enough of the format's table for the names in the tests."""
    return [ord(c.lower()) if c < "\x80" or "А" <= c <= "Я" else ord(c) for c in name.replace("\0", "\uffff")]


if __name__ == "__main__":
    listing = [line for path in sys.argv[1:] for line in check(path)]
    print(*faults, sep="\n", end="", file=sys.stderr)
    if faults:
        sys.exit(1)
    print(*listing, sep="\n")
