"""Reads the lines of numbers_test.cpp, and fails on the first that is wrong."""

import collections
import sys

import crcmod
import numpy
from scipy.spatial.transform import Rotation

HALVES = numpy.arange(0x10000, dtype=numpy.uint16).view(numpy.float16).astype(float)
CRC8 = crcmod.mkCrcFun(0x1D5, initCrc=0, rev=False)


def half(bits, ours):
    """The modules know neither subnormal numbers nor not-a-number."""
    bits = int(bits)
    exponent, sign = bits >> 10 & 31, -1.0 if bits >> 15 else 1.0
    expected = {0: sign * 0.0, 31: sign * numpy.inf}.get(exponent, HALVES[bits])
    return float.fromhex(ours).hex() == float(expected).hex()


def crc(ours, data):
    return int(ours) == CRC8(bytes.fromhex(data))


def turn(model, *angles):
    given, ours = numpy.array(angles, dtype=float).reshape(2, 3)
    signs = [-1, -1, -1] if model == "1" else [-1, 1, -1]
    inverse = Rotation.from_euler("xyz", given * signs, degrees=True).inv()
    return numpy.allclose(inverse.as_euler("xyz", degrees=True) * [1, -1, -1], ours, atol=1e-4)


seen = collections.Counter()
for line in sys.stdin:
    kind, *words = line.split()
    if not {"half": half, "crc": crc, "turn": turn}[kind](*words):
        sys.exit("wrong: " + line)
    seen[kind] += 1
sys.exit(0 if seen["half"] == 0x10000 and seen["crc"] and seen["turn"] else f"too few: {seen}")
