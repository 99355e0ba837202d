#!/usr/bin/env python3
"""Reads phase detection's trace lines from a log, and shows each region's tiles:

    read_traces.py < log

Property 0x789 switches the lines on: 1 for the cells' measures, 2 for the profiles', 4 for focus maps.
"""
import base64
import json
import re
import struct
import sys

TYPES = {0: "default", 1: "tap", 2: "face", 3: "human", 4: "pet", 5: "saliency", 15: "none"}
STATES = ("N/A", "NO_DATA", "PENDING", "LOCKED", "TRACKING")


def records(lines):
    """The bytes of each trace, with what its first line says."""
    head = data = None
    for line in lines:
        if found := re.search(r":pdaf:(\{.*)\"data\":\"\.\.$", line.rstrip()):
            head, data = json.loads(found[1] + '"data":0}'), ""
        elif head and (found := re.search(r":pdaf:\.\.([A-Za-z0-9+/=]*)(\.\.|\"\})$", line.rstrip())):
            data += found[1]
            if found[2] != "..":
                yield head, base64.b64decode(data, validate=True)
                head = None


def rect(record, offset):
    x, width, y, height = struct.unpack_from("<4h", record, offset)
    return x, y, width, height


def tile(record, offset):
    word, flags, weight = struct.unpack_from("<IHB", record, offset)
    defocus = (word & 0xFFF ^ 0x800) - 0x800
    return {"defocus": defocus / 8, "confidence": (word >> 12 & 0x7FF) * 32, "count": word >> 23,
            "valid": bool(flags >> 5 & 1), "weight": weight}


def channel(record):
    version, frame, measure = struct.unpack_from("<HQB", record, 2)
    if version != 0x106:
        raise ValueError(f"version {version:#x}")
    target, flags = struct.unpack_from("<hH", record, 946)
    regions, place = [], 992
    for k in range(3):
        start = 950 + 14 * k
        kind, = struct.unpack_from("<H", record, start)
        tiling, = struct.unpack_from("<I", record, start + 10)
        columns, rows = tiling & 63, tiling >> 16 & 63
        count = columns * rows
        regions.append({"active": bool(kind & 1), "type": TYPES[kind >> 1 & 15],
                        "rect": rect(record, start + 2), "columns": columns, "rows": rows,
                        "tiles": [tile(record, place + 8 * i) for i in range(count)]})
        place += 8 * count
    return {"channel": record[0], "frame": frame, "measure": measure, "sensor": rect(record, 18),
            "lens": struct.unpack_from("<H", record, 28)[0], "window": rect(record, 150),
            "goal": record[945], "target": target / 16, "state": STATES[flags >> 9 & 7],
            "regions": regions}


def show(it):
    print(f"camera {it['channel']}, frame {it['frame']}: lens at {it['lens']}, {it['state']}, "
          f"target {it['target']:.1f}")
    for region in it["regions"]:
        if not region["active"]:
            continue
        print(f"  {region['type']} {region['rect']}")
        for row in range(region["rows"]):
            tiles = region["tiles"][row * region["columns"]:][:region["columns"]]
            print("   " + "".join(f"{t['defocus']:+6.0f}" if t["valid"] else "     ." for t in tiles))


def show_map(record):
    columns, rows = record[34], record[35]
    print(f"focus map of {columns} x {rows} tiles, lens at {struct.unpack_from('<H', record, 8)[0]}")
    for row in range(rows):
        entries = [struct.unpack_from("<hBBB", record, 48 + 8 * (row * columns + column))
                   for column in range(columns)]
        print("   " + "".join(f"{e[0] / 256:+7.2f}" if e[3] else "      ." for e in entries))


if __name__ == "__main__":
    for head, record in records(sys.stdin):
        show(channel(record)) if head["type"] == "channel" else show_map(record)
