"""Designs controllers for a lens on a spring, which is sampled a thousand times a second.

A controller estimates where the lens is and how fast it moves, feeds both back, and integrates what
is left of the error. Lengths are in the units of the drive: a held drive of 1 moves the lens by 1.
"""

import numpy as np
from scipy.linalg import block_diag, expm, solve_discrete_are

PERIOD = 0.001


def held(hertz, quality, time=PERIOD):
    """Place and speed of the lens after a time in which the drive was held: x' = Phi x + Gamma u."""
    w = 2 * np.pi * hertz
    a = np.array([[0, 1, 0], [-w * w, -w / quality, w * w], [0, 0, 0]])
    step = expm(a * time)
    return step[:2, :2], step[:2, 2:]


def regulator(a, b, cost, effort):
    """K of u = K x."""
    p = solve_discrete_are(a, b, cost, np.atleast_2d(effort))
    return -np.linalg.solve(effort + b.T @ p @ b, b.T @ p @ a)


def observer(phi, gamma, hertz, noise):
    """L of a filter that expects disturbances to act on the lens as its drive does."""
    w = 2 * np.pi * hertz
    disturbed = gamma @ gamma.T + 1e-6 * np.diag([1, w * w])
    return -regulator(phi.T, np.array([[1.0], [0]]), disturbed, noise).T


def notch(hertz, width, depth):
    """Takes a share `depth` off the gain around a frequency: its A, B, C and D."""
    k = (1 - np.tan(np.pi * width * PERIOD)) / (1 + np.tan(np.pi * width * PERIOD))
    middle = (1 + k) * np.cos(2 * np.pi * hertz * PERIOD)
    first, last = 1 - depth / 2 + depth / 2 * k, depth / 2 + (1 - depth / 2) * k
    return (np.array([[middle, -k], [1, 0]]), np.array([[1.0], [0]]),
            np.array([[(first - 1) * middle, last - first * k]]), first)


def low_pass(hertz):
    pole = np.exp(-2 * np.pi * hertz * PERIOD)
    return np.array([[pole]]), np.array([[1 - pole]]), np.array([[1.0]]), 0.0


def series(filters):
    """One filter behind the other."""
    a, b, c, d = np.zeros((0, 0)), np.zeros((0, 1)), np.zeros((1, 0)), 1.0
    for a2, b2, c2, d2 in filters:
        a = np.block([[a, np.zeros((len(a), len(a2)))], [b2 @ c, a2]])
        b, c, d = np.vstack([b, b2 * d]), np.hstack([d2 * c, c2]), d * d2
    return a, b, c, d


def simulate(controller, hertz, quality, delay, reference=100.0, push=0.0, samples=400):
    """The lens's places at each sample. A drive arrives a `delay` after its measurement."""
    a, b, c, d = controller
    before, rest = held(hertz, quality, delay), held(hertz, quality, PERIOD - delay)
    state, lens, last, places = np.zeros((len(a), 1)), np.zeros((2, 1)), 0.0, []
    for _ in range(samples):
        places.append(lens[0, 0])
        inputs = np.array([[reference], [lens[0, 0]], [0]])[:b.shape[1]]
        drive = (c @ state + d @ inputs)[0, 0]
        state = a @ state + b @ inputs
        lens = before[0] @ lens + before[1] * (last + push)
        lens = rest[0] @ lens + rest[1] * (drive + push)
        last = drive
    return np.array(places)


def settled(places, target, band=2.0):
    """After how many samples the lens stays within a band, and by how much it overshot."""
    late = np.flatnonzero(abs(places - target) > band)
    return (late[-1] + 1 if len(late) else 0), max(places) - target


def number(value):
    text = f"{np.float32(value):.9g}"
    return (text if "." in text or "e" in text else text + ".0") + "f"


def numbers(values):
    """Column after column."""
    return "{" + ", ".join(number(v) for v in np.asarray(values).flatten("F")) + "}"
