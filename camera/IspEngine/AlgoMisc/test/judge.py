#!/usr/bin/python3
"""Holds results.txt against NumPy. results.cpp has the inputs."""

from pathlib import Path

import numpy as np
from numpy.testing import assert_allclose

results = {}
for line in Path(__file__).with_name("results.txt").read_text().splitlines():
    name, *values = line.split()
    results.setdefault(name, []).append(np.array(values, dtype=float))


def fixed_inverse(matrix):
    if np.linalg.matrix_rank(matrix) < 3:
        return np.zeros(9)
    return np.clip(4096 * np.linalg.inv(matrix), -32768, 32767).ravel()


for matrix, inverse, with_gains in zip(results["matrix"], results["inverse"],
                                       results["inverse_with_gains"], strict=True):
    real = matrix.reshape(3, 3) / 4096
    assert_allclose(inverse, fixed_inverse(real), atol=0.51)
    assert_allclose(with_gains, fixed_inverse(real @ np.diag([7611, 4098, 9183]) / 4096), atol=0.51)


def place_of(levels):
    return 1 - np.sqrt(1 - levels)


assert_allclose(results["mix"][0], 32768 * place_of(np.linspace(0, 1, 17)), atol=2)
# The slope is measured over a quarter of the range, so the curve's ends count otherwise.
middle = slice(12, 29)
slope = 1024 * 2 * (1 - place_of(np.linspace(0, 1, 33)))
assert_allclose(results["slopes_at_gain_8"][0][middle], slope[middle], rtol=0.002)
assert_allclose(results["slopes_at_gain_64"][0][middle], 0.65 * slope[middle], rtol=0.002)
assert not results["slopes_of_nothing"][0].any()

pixel = 0.0014
radius = np.hypot(4031 / 2 + 10, 3023 / 2) * np.arange(1, 257) / 256 * pixel
moved = (radius - radius / (1 + np.polyval([-0.02, 0.3, 0.25], radius**2) / 100)) / pixel
assert results["tile_lines"][0][0] == np.ceil(np.ptp(moved))
