#!/usr/bin/env python3
"""Holds each frame that ./run camera-raw has saved against its own metadata."""

import struct
import sys
from pathlib import Path

INPUT, EXPOSURE = 0, 2  # sections of the metadata


def level_for_10_ms(path):
    """The greens of a grey card's middle, as if exposed for 10 ms at gain 1."""
    metadata = path.with_suffix(".metadata").read_bytes()
    sections = struct.unpack_from("<62I", metadata, 20)

    def field(section, offset, form):
        return struct.unpack_from("<" + form, metadata, sections[section] + offset)

    (stride,), (black,) = field(INPUT, 94, "H"), field(INPUT, 376, "I")
    _, _, width, height = field(INPUT, 508, "4H")
    microseconds, gain = field(EXPOSURE, 0, "IH")
    pixels, pitch = memoryview(path.read_bytes()).cast("H"), stride // 2
    middle = height // 2 * pitch + width // 2 + 1
    greens = [pixels[middle + y * pitch + x] for y in range(0, 64, 2) for x in range(0, 64, 2)]
    return (sum(greens) / len(greens) - black) * 10_000 / microseconds * 256 / gain


def main():
    paths = sorted((Path(__file__).parents[4] / "build").glob("camera-raw-*.raw"))
    levels = [level_for_10_ms(path) for path in paths]
    for path, level in zip(paths, levels):
        print(f"{path.name:20} {level:8.1f}")
    return 0 if levels and max(levels) / min(levels) < 1.01 else 1


if __name__ == "__main__":
    sys.exit(main())
