#!/usr/bin/env python3
"""Compares a trace with the debug record of the same frame. The first line of the input is the expected
defocus, the second the debug record in hexadecimal digits; a log follows."""
import pathlib
import sys

sys.path.append(str(pathlib.Path(__file__).parents[2] / "debug"))
import read_traces

wanted = float(sys.stdin.readline())
debug = bytes.fromhex(sys.stdin.readline())
traces = [read_traces.channel(record) for _, record in read_traces.records(sys.stdin)]
trace = traces[-1]
frame = int.from_bytes(debug[12:16], "little")
assert trace["frame"] == frame, (trace["frame"], frame)
tiles = 0
for k, region in enumerate(trace["regions"]):
    start = 12 + 956 + 1048 * k
    if region["active"]:
        assert read_traces.rect(debug, start + 2) == region["rect"]
    for i, tile in enumerate(region["tiles"]):
        assert read_traces.tile(debug, start + 16 + 8 * i) == tile
        assert tile["valid"] and abs(tile["defocus"] - wanted) <= 0.125, tile
        tiles += 1
assert tiles >= 24, tiles
