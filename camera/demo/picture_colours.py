#!/usr/bin/env python3
"""Has ffmpeg convert the buffer that ./run camera-picture has saved, and checks the chart's colours."""

import subprocess
import sys
from pathlib import Path

BUILD = Path(__file__).parents[2] / "build"


def main():
    lines = (BUILD / "chart.txt").read_text().splitlines()
    (stride, height), *patches = ([int(word) for word in line.split()] for line in lines)
    rgb = subprocess.run(
        ["ffmpeg", "-v", "error", "-f", "rawvideo", "-pix_fmt", "nv12", "-s", f"{stride}x{height}",
         "-i", BUILD / "chart.nv12", "-vf",
         "scale=in_range=full:in_color_matrix=bt601:flags=neighbor+accurate_rnd+full_chroma_int",
         "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], check=True, stdout=subprocess.PIPE).stdout

    def worst(first):
        return max(abs(rgb[3 * (y * stride + x) + i] - colours[first + i])
                   for x, y, *colours in patches for i in range(3))

    print(f"{len(patches)} patches: at most {worst(0)} from the scene, {worst(3)} from our own RGB")
    return 0 if worst(0) <= 3 and worst(3) <= 2 else 1


if __name__ == "__main__":
    sys.exit(main())
