#!/usr/bin/python3
"""Lets NumPy and SciPy judge what a lens's measures find: measures_judge.py PROBE"""

import subprocess
import sys

import numpy as np
from scipy.signal import cont2discrete

random = np.random.default_rng(7)


def probe(what, records, dtype):
    request = b"".join(it.tobytes() for it in records)
    answer = subprocess.run([sys.argv[1], what], input=request, stdout=subprocess.PIPE,
                            check=True).stdout
    return np.frombuffer(answer, dtype).reshape(len(records), -1).astype(float)


def step(hertz, quality, time):
    """Where a lens is that a new force draws from 0 to 1."""
    decay, turn = np.pi * hertz / quality, 2 * np.pi * hertz * np.sqrt(1 - 0.25 / quality**2)
    return 1 - np.exp(-decay * time) * (np.cos(turn * time) + decay / turn * np.sin(turn * time))


def spectrum_at_resonance(places, near):
    """By the FFT: where the speed's spectrum is imaginary, next to its largest such part."""
    moved = np.zeros(4096)
    moved[1:398] = places[1:398] - places[2:399]
    bins = int(near * 4.096) - 30 + np.arange(61)
    part = np.fft.fft(moved)[bins]
    largest = np.argmax(np.abs(part.imag))
    rises = np.nonzero((part.real[:-1] <= 0) & (part.real[1:] > 0))[0]
    falls = rises[rises >= largest] if part.real[largest] <= 0 else rises[rises < largest][::-1]
    k = falls[0]
    share = -part.real[k] / (part.real[k + 1] - part.real[k])
    return (bins[k] + share) / 4.096, (1 - share) * abs(part[k]) + share * abs(part[k + 1])


def gel(places, hertz, quality):
    """Recursive least squares, as matrices."""
    w = 2 * np.pi * hertz
    spring = np.array([[0, 1], [-w * w, -w / quality]]), np.array([[0], [w * w]])
    a, b, c, _, _ = cont2discrete((*spring, np.eye(1, 2), np.zeros((1, 1))), 0.001)
    through, off = [0.0], [0.0, 0.0]
    real, ideal = np.zeros((2, 1)), np.zeros((2, 1))
    for k, place in enumerate(places[:399]):
        through.append((c @ real).item())
        off.append(off[-1] + (c @ ideal).item() - place)
        real, ideal = a @ real + b * place, a @ ideal + b * (k > 0)
    p = np.array([[-782.38717373725, 1557.406991565868, 1787.351548577735, 1554.778901775566],
                  [4157.355251890671, -4642.883214258104, 2577.401305783334, -3288.133121884382],
                  [2922.073295595544, 3491.293058687771, 24313.24681249162, 2060.460880196088],
                  [4594.92426392903, 4339.932477575505, -1077.729804658318, -4681.671536225793]])
    estimate = np.zeros(4)
    for k in range(1, 399):
        r = np.array([-through[k - 1], off[k + 1], off[k], off[k - 1]])
        p = p - np.outer(p @ r, r @ p) / (1 + r @ p @ r)
        estimate = estimate + p @ r * (through[k] - r @ estimate)
    return estimate


lenses, steps = [], []
for _ in range(200):
    hertz, quality = random.uniform(50, 110), random.uniform(3, 15)
    start, length = random.uniform(0, 100), random.uniform(15, 60)
    places = np.float32(start + length * step(hertz, quality, np.arange(401) / 1000))
    factory = hertz * random.uniform(0.9, 1.1), quality * random.uniform(0.8, 1.2)
    lenses.append((hertz, quality, factory, start, length, places))
    steps.append(np.float32([*factory, start, start + length, *places]))
for (hertz, quality, factory, start, length, places), row in zip(
        lenses, probe("steps", steps, np.float32)):
    (rings, decay, overshoot), (found, height), parameters = row[:3], row[3:5], row[5:]
    assert abs(rings / hertz - 1) < 0.05, (hertz, rings)
    assert abs(0.5 / decay / quality - 1) < 0.35, (quality, decay)
    assert abs(0.5 / overshoot / quality - 1) < 0.35, (quality, overshoot)
    expected, amplitude = spectrum_at_resonance(places.astype(float), rings)
    assert abs(found - expected) < 1e-3, (found, expected)
    assert abs(height * length / amplitude - 1) < 1e-3, (height, amplitude / length)
    late = np.pi * hertz * 0.001  # a speed counts half a sample too early
    assert abs(found / hertz - 1 - late / (2 * quality)) < 0.015, (found, hertz, quality)
    assert abs(height / quality - 1) < 0.15, (height, quality)
    wanted = gel((places.astype(float) - start) / length, *factory)
    assert np.allclose(parameters, wanted, rtol=0.02, atol=0.02), (parameters, wanted)

grids = [np.column_stack([random.uniform(-90, 90, (9, 2)), random.uniform(-50, 50, 9)])
         for _ in range(200)]
for points, surface in zip(grids, probe("surfaces", grids, np.float64)):
    x, y, values = points.T
    design = np.column_stack([np.ones(9), x, x * x, y, x * y, y * y])
    wanted = np.linalg.lstsq(design, values, rcond=None)[0]
    assert np.allclose(surface, wanted, rtol=1e-6, atol=1e-9), (surface, wanted)
print(len(lenses), "lenses and", len(grids), "surfaces are found")
