#!/usr/bin/python3
"""Measures pictures with NumPy, and compares every plane and score with the probe's: judge.py PROBE

Its pictures are blocks of random grey that SciPy blurs, so it also sees whether the scores tell how
blurred they are."""

import subprocess
import sys

import numpy as np
from scipy.ndimage import gaussian_filter

SIZE = 591796
DEFAULT, FACE, TAP = range(3)
PLANES = {  # where each lies in the record, and by how much a tile's sides are halved
    "a1": (337844, 1), "hd1": (370612, 1), "vd1": (403380, 1), "d1": (436148, 1),
    "emap1": (468916, 1), "clean1": (501684, 1), "emax1": (534452, 2),
    "a2": (542644, 2), "hd2": (550836, 2), "vd2": (559028, 2), "d2": (567220, 2),
    "emap2": (575412, 2), "clean2": (583604, 2)}
random = np.random.default_rng(1)


def put(record, offset, kind, *values):
    data = np.array(values, kind).tobytes()
    record[offset:offset + len(data)] = data


def get(record, offset, kind, count=1):
    return np.frombuffer(record, kind, count, offset)


def request(picture, lux, channel=0, face=None, tap=None):
    """`picture` is level 0; the others are every other pixel of the one before."""
    record = bytearray(SIZE)
    put(record, 12, "u2", channel)
    put(record, 24, "u2", lux)
    for window, at in ((face, 0), (tap, 15)):
        if window:
            for row, value in enumerate(window):
                put(record, 26 + 32 * row + 2 * at, "u2", value)
    put(record, 154, "u2", 1, face is not None, tap is not None)
    put(record, 4612, "u4", 3)
    planes = [picture, picture[::2, ::2], picture[::4, ::4]]
    for i, plane in enumerate(planes):
        height, width = plane.shape
        put(record, 4616 + 20 * i, "u4", i, width, height, plane.size, width)
    return bytes(record) + b"".join(np.ascontiguousarray(it).tobytes() for it in planes), planes


def transform(image):
    """One level of the Haar transform: sum, vertical, horizontal and diagonal differences."""
    even, odd = image[:, ::2], image[:, 1::2]
    high = (odd - even) >> 1
    low = even + high
    diagonal = (high[1::2] - high[::2]) >> 1
    return low[::2] + low[1::2], low[1::2] - low[::2], high[::2] + diagonal, diagonal


def truncated_mean(x):
    return int(x.sum() / x.size)  # toward zero


def clean(detail, edges):
    deviation = truncated_mean(abs(detail - truncated_mean(detail)))
    threshold = truncated_mean(edges) + ((5 * deviation >> 2) >> 1)
    return np.maximum(edges - threshold, 0)


def sharpness(x):
    return x[x > 0].mean() / 16 if (x > 0).any() else 0


def measure(tile, threshold):
    it = {}
    image = tile.astype(np.int64) * 16
    for level in "12":
        image, hd, vd, d = transform(image)
        edges = np.sqrt(hd * hd + vd * vd + d * d).astype(np.int64)
        for name, plane in zip(("a", "hd", "vd", "d", "emap", "clean"),
                               (image, hd, vd, d, edges, clean(d, edges))):
            it[name + level] = plane
    fine = it["clean1"]
    height, width = fine.shape
    it["emax1"] = fine.reshape(height // 2, 2, width // 2, 2).max((1, 3))
    fine, coarse, threshold = it["emax1"] >> 4, it["clean2"] >> 4, int(threshold)
    edge = np.maximum(fine, coarse) > threshold
    soft = edge & (coarse > fine)
    conf = (edge & (fine > coarse)).sum() / edge.sum() if edge.any() else 0
    extent = (soft & (fine < threshold)).sum() / soft.sum() if soft.any() else 1
    return it, (sharpness(it["emax1"]), sharpness(it["clean2"]), conf, extent)


def judge(record, planes):
    """Answers the scores of the middle's tiles, and the sides of the last tile."""
    assert get(record, 8, "i4") == 0
    used = int(get(record, 4576, "u1")[0])
    level = record[160 + 1472 * used:][:1472]
    last = middle = None
    for k in range(4):
        scores = get(record, 4684, "f4", 256).reshape(16, 4, 4)[:, :, k]
        if not get(level, 1440, "u4", 4)[k]:
            assert not scores.any()
            continue
        columns, rows = (int(get(level, at, "i4", 4)[k]) for at in (320, 336))
        width, height = (int(get(level, at, "f8", 4)[k]) for at in (352, 384))
        xs, ys = (get(level, at + 256 * k, "f8", 16).astype(int) for at in (416, 544))
        expected = np.zeros((16, 4))
        for t in range(columns * rows):
            x, y = xs[t % columns], ys[t // columns]
            assert 0 <= x <= planes[used].shape[1] - width, (k, x)
            assert 0 <= y <= planes[used].shape[0] - height, (k, y)
            last, expected[t] = measure(planes[used][y:y + height, x:x + width],
                                        get(level, 1456, "f4", 4)[k])
        np.testing.assert_allclose(scores, expected, rtol=1e-6)
        if k == DEFAULT:
            middle = expected[:columns * rows]
    for name, (offset, _) in PLANES.items():
        plane = last[name]
        found = get(record, offset, "i2", plane.size).reshape(plane.shape)
        assert (found == plane).all(), name
    return middle, (width, height)


def blocks(height, width, sigma):
    grey = random.integers(0, 256, (height // 6 + 1, width // 6 + 1))
    picture = np.kron(grey, np.ones((6, 6)))[:height, :width]
    return np.round(gaussian_filter(picture, sigma) if sigma else picture).astype(np.uint8)


requests = [request(blocks(378, 528, sigma), lux) for lux in (100, 0) for sigma in (0, 1, 2, 4)]
requests.append(request(np.full((378, 528), 77, np.uint8), 100))
blurred = len(requests)
faces = [(300, 300, 484, 500),   # 256 by 189 pixels: the largest tile
         (300, 300, 250, 340), (0, 0, 1000, 20), (900, 900, 100, 100), (10, 10, 15, 15)]
requests += [request(blocks(378, 528, 1), 50, channel, face) for channel in (0, 1, 2)
             for face in faces]
requests += [request(blocks(755, 1055, 1), 50, 1, (100, 100, 50, 50), (500, 500, 300, 300)),
             request(blocks(2100, 2800, 1), 50), request(blocks(1100, 1500, 1), 50)]

answer = subprocess.run(sys.argv[1:], input=b"".join(it for it, _ in requests),
                        stdout=subprocess.PIPE, check=True).stdout
assert len(answer) == SIZE * len(requests)
results = [judge(answer[SIZE * i:][:SIZE], planes) for i, (_, planes) in enumerate(requests)]

assert (256, 256) in [sides for _, sides in results]
means = np.array([middle.mean(0) for middle, _ in results[:blurred]])
print("sharpnessL1, sharpnessL2, blurConf, blurExtent")
print(means.round(2))
for bright_or_dark in means[:4], means[4:8]:
    sharp = bright_or_dark[:, 0]
    assert (sharp[1:] < sharp[:-1] / 2).all()
assert means[0, 2] > 0.8 and means[3, 2] == 0 and 0.2 < means[7, 2] < 0.4
assert (means[8] == [0, 0, 0, 1]).all()
print(len(requests), "pictures agree")
