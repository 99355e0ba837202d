#!/usr/bin/python3
"""Writes numpy_cases.inc to standard output: what NumPy makes of random curves."""
import numpy as np

random = np.random.default_rng(1)


def braces(values):
    return "{" + ", ".join(map(str, values)) + "}"


print("// Made by numpy_cases.py.\n// clang-format off\nconst PercentileCase percentile_cases[] = {")
for count in [*range(3, 17)] * 2:
    samples = sorted(random.integers(0, 10000, count), reverse=True)
    percent = random.integers(0, 101)
    print(f"    {{{braces(samples)}, {percent}, {np.percentile(samples, percent, method='hazen'):.6f}}},")
print("};\nconst FitCase fit_cases[] = {")
for _ in range(28):
    positions = random.choice(256, 7, replace=False)
    scores = random.integers(1, 100000, 7)
    order = np.argsort(positions)
    peak = random.integers(1, 6)
    scores[order[peak]] = random.integers(100000, 400000)
    three = order[peak - 1:peak + 2]
    a, b, _ = np.polyfit(positions[three], np.log(scores[three]), 2)
    print(f"    {{{braces(scores)}, {braces(positions)}, {-b / (2 * a):.3f}}},")
print("};\n// clang-format on")
