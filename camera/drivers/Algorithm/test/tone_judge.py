"""tone_judge.py FILE: holds the tables that tone_values.cpp prints against NumPy and SciPy."""
import sys

import numpy as np
from scipy.interpolate import RegularGridInterpolator

rows = [line.split() for line in open(sys.argv[1])]
tables = {name: np.array(values, float) for name, *values in rows}
whole_step, zoomed_step = (2 * np.array(row[1:], float) for row in rows if row[0] == 'intervals')
WIDTH, HEIGHT, COLUMNS, ROWS = 4032, 3024, 9, 7


def judge(name, expected, tolerance):
    worst = np.abs(tables[name] - np.ravel(expected)).max()
    print(f'{name}: off by at most {worst:.2f}')
    assert worst <= tolerance, name


def nodes(step, scale=1, origin=(0, 0)):
    """Rows first, in the sensor's pixels."""
    return (origin[1] + scale * step[1] * np.arange(ROWS),
            origin[0] + scale * step[0] * np.arange(COLUMNS))


def at(grid, places):
    return RegularGridInterpolator(*grid)(tuple(np.meshgrid(*places, indexing='ij')))


# Hybrid log-gamma, by BT.2100.
light = np.arange(0, 257, 4) / 256
a = 0.17883277
b, c = 1 - 4 * a, 0.5 - a * np.log(4 * a)
judge('hlg', 65535 * np.where(light <= 1 / 12, np.sqrt(3 * light),
                              a * np.log(np.maximum(12 * light - b, 1e-9)) + c), 3)

ccm = np.array([[1.7, -0.5, -0.2], [-0.3, 1.6, -0.3], [0.05, -0.75, 1.7]])
judge('white_point', 4096 * ccm @ np.diag([1.2, 1, 0.85]) @ np.linalg.inv(ccm), 1)

# The middle half of the sensor, in a picture 1.5 times smaller. Nodes are placed to two pixels.
whole = tables['whole_grid'].reshape(ROWS, COLUMNS)
judge('zoomed_grid', at((nodes(whole_step), whole), nodes(zoomed_step, 1.5, (WIDTH / 4, HEIGHT / 4))), 6)

# The third lamp's profile, from its own grid to that of the calibration.
measured = (189 * np.arange(17), 192 * np.arange(22))
y, x = np.meshgrid(*measured, indexing='ij')
radius_squared = ((x - WIDTH / 2) ** 2 + (y - HEIGHT / 2) ** 2) / (WIDTH ** 2 + HEIGHT ** 2) * 4
judge('lamp_grid', whole * at((measured, 1 + 0.08 * radius_squared), nodes(whole_step)), 2)
