#!/usr/bin/python3
"""compare.py [DIRECTORY]: sums the raw pixels that ./run camera-statistics has saved, tile by tile,
and compares the means with those of the statistics record of the same frame."""

import pathlib
import sys

import numpy

WIDTH, HEIGHT, TILES, BLACK, WHITE = 1024, 768, 16, 16, 1023
TILES_OFFSET = 16448

directory = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else pathlib.Path(__file__).resolve().parents[4] / "build")
raw = numpy.fromfile(directory / "camera-statistics.raw", "<u2").reshape(HEIGHT, -1)[:, :WIDTH]
record = numpy.fromfile(directory / "camera-statistics.record", "<u4", TILES * TILES * 16, offset=TILES_OFFSET)
# By tile: red, green, blue and the count, each for four pixel filters.
sums = record.reshape(TILES, TILES, 4, 4)[..., 0].astype(float)
measured = sums[..., :3] / sums[..., 3:]

levels = (raw.astype(float) - BLACK) * 256 / (WHITE + 1 - BLACK)
quads = levels.reshape(TILES, -1, 2, TILES, WIDTH // TILES // 2, 2).mean(axis=(1, 4))
red, blue = quads[:, 0, :, 0], quads[:, 1, :, 1]
summed = numpy.stack([red, (quads[:, 0, :, 1] + quads[:, 1, :, 0]) / 2, blue], axis=-1)

overall = measured.sum(axis=(0, 1)) / summed.sum(axis=(0, 1)) - 1
by_tile = numpy.median(numpy.abs(measured - summed))
print("record against pixels: red %+.2f %%, green %+.2f %%, blue %+.2f %%;" % tuple(100 * overall),
      "half of the tiles are within %.2f of 256" % by_tile)
sys.exit(int(numpy.abs(overall).max() > 0.01 or by_tile > 1))
