#!/usr/bin/env python3
"""Has ffmpeg open the charts that ./run isp has developed, and checks their patches."""

import subprocess
import sys
from pathlib import Path

BUILD = Path(__file__).parents[3] / "build"
WIDTH, HEIGHT, COLUMNS, ROWS = 1008, 756, 6, 4


def light(column, row):
    """As RawChart::light_of."""
    if row == ROWS - 1:
        return [24 + 168 * column] * 3
    return [900 - 220 * row if (column + 1) >> i & 1 else 60 - 12 * row for i in range(3)]


def worst(name):
    rgb = subprocess.run(["ffmpeg", "-v", "error", "-i", BUILD / name, "-f", "rawvideo",
                          "-pix_fmt", "rgb24", "-"], check=True, stdout=subprocess.PIPE).stdout
    assert len(rgb) == 3 * WIDTH * HEIGHT

    def middle(column, row):
        return (2 * row + 1) * HEIGHT // (2 * ROWS) * WIDTH + (2 * column + 1) * WIDTH // (2 * COLUMNS)

    return max(abs(rgb[3 * middle(column, row) + i] - round(255 * (level / 959) ** 0.5))
               for column in range(COLUMNS) for row in range(ROWS)
               for i, level in enumerate(light(column, row)))


if __name__ == "__main__":
    right, wrong = worst("isp.png"), worst("isp-wrong.png")
    print(f"at most {right} from the scene; with a wrong first pixel, {wrong}")
    sys.exit(0 if right <= 3 and wrong > 50 else 1)
