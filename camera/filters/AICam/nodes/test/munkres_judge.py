#!/usr/bin/python3
"""Lets SciPy judge the assignments that the probe finds: munkres_judge.py PROBE"""

import subprocess
import sys

import numpy as np
from scipy.optimize import linear_sum_assignment

random = np.random.default_rng(1)
hard = np.full((5, 5), 2, np.float32)
hard[0] = 0.5, 0.25, 0.25, 0.5, 0.25
hard[1] = 1, 0.25, 0.25, 0.5, 0.25
matrices = [hard, hard.T, np.ones((10, 10), np.float32)]
while len(matrices) < 100_000:
    size = random.integers(2, 11)
    costs = random.random((size, size), np.float32)
    steps = random.choice([0, 1, 2, 4, 8])
    if steps:  # so that many are equal
        costs = np.round(costs * steps) / steps
    real = random.integers(1, size + 1, 2)
    costs[real[0]:] = 2
    costs[:, real[1]:] = 2
    matrices.append(costs.astype(np.float32))

request = b"".join(np.uint32(len(it)).tobytes() + it.tobytes() for it in matrices)
answer = subprocess.run(sys.argv[1:], input=request, stdout=subprocess.PIPE, check=True).stdout
rows = np.frombuffer(answer, np.uint32)
for costs in matrices:
    size = len(costs)
    found, rows = rows[:size], rows[size:]
    assert sorted(found) == list(range(size)), (costs, found)
    total = costs[found, range(size)].sum(dtype=float)
    best = costs[linear_sum_assignment(costs)].sum(dtype=float)
    assert abs(total - best) < 1e-5, (costs, found, total, best)
assert len(rows) == 0
print(len(matrices), "assignments are the best")
