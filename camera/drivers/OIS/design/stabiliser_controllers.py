#!/usr/bin/python3
"""Writes ../controller_tables.inc: stand-ins for the modules' tuning, made for the model's lens.

The modules' own values stay: the first gain of every fixed controller and how it
integrates, the filters of A5p0X, the drive's share in the states of v14, and slot 0's gains.
"""

import pathlib
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[2] / "APS" / "design"))

from scipy.optimize import brentq

from control_design import *

# The focus's resonance shows a little in the stabiliser's sensors.
COUPLING = dict(hertz=209.921, quality=25, gain=0.05)
EFFORTLESS, NOISE = 5, 0.1


class Mode:
    """A resonance whose states turn: x' = A x + B u, y = C x. `outputs` chooses the states."""

    def __init__(self, hertz, quality, gain=1, outputs=(1, 0)):
        self.hertz, self.quality, self.gain, self.outputs = hertz, quality, gain, outputs
        phi, gamma = held(hertz, quality)
        middle = (phi[0, 0] + phi[1, 1]) / 2
        turn = np.sqrt(np.linalg.det(phi) - middle**2)
        self.a = np.array([[middle, turn], [-turn, middle]])
        self.c = np.array([outputs], float)
        self.speed = (self.c @ self.a - phi[0, 0] * self.c) / phi[0, 1]
        self.b = np.linalg.solve(np.vstack([self.c, self.speed]), gain * gamma)

    def with_drive(self, b):
        """The same resonance, in the states in which the drive has this share."""
        b = np.reshape(b, (2, 1))
        seen = np.hstack([b, self.a @ b])
        outputs = np.hstack([self.c @ self.b, self.c @ self.a @ self.b]) @ np.linalg.inv(seen)
        return Mode(self.hertz, self.quality, self.gain, outputs[0])


class Controller:
    """u = integral - K x, of an estimate x that L corrects. `integral` is a sample's gain."""

    def __init__(self, modes, integral, ease=EFFORTLESS, noise=NOISE, gains=None):
        self.modes, self.integral = modes, integral
        self.a = block_diag(*[m.a for m in modes])
        self.b = np.vstack([m.b for m in modes])
        self.c = np.hstack([m.c for m in modes])
        if gains:
            self.k, self.l = np.reshape(gains[0], (1, -1)), np.reshape(gains[1], (-1, 1))
            return
        a = block_diag(1, self.a)
        a[0, 1:] = -self.c
        b = np.vstack([[0], self.b])
        speed = np.hstack([[[0]], modes[0].speed, np.zeros((1, len(a) - 3))]) / (2 * np.pi * modes[0].hertz)
        cost = np.diag([1.0] + [1e-6] * (len(a) - 1)) + ease * speed.T @ speed

        def regulated(effort):
            return regulator(a, b, cost, 10**effort)

        # What the integral is to do fixes the price of the drive.
        self.k = -regulated(brentq(lambda it: regulated(it)[0, 0] - integral, -6, 6))[:, 1:]
        self.l = -regulator(self.a.T, self.c.T, self.b @ self.b.T + 1e-6 * np.eye(len(self.a)), noise).T

    def matrices(self, first=None, filtered=None, notched=None):
        """With `first` as the gain of the first state. Filters may stand before it, or behind the drive."""
        order = len(self.a) + 1
        first = first or self.integral / PERIOD
        a, b = np.zeros((order, order)), np.zeros((order, 2))
        a[0, 0], a[1:, :1], a[1:, 1:] = 1, self.b * first, self.a - self.l @ self.c - self.b @ self.k
        b[0], b[1:, 1:] = np.array([1, -1]) * self.integral / first, self.l
        c, d = np.hstack([[[first]], -self.k]), np.zeros((1, 2))
        if filtered:
            fa, fb, fc, fd = filtered
            a = block_diag(a, fa, fa)
            a[:1, order:order + 2], a[:1, order + 2:] = b[0, 0] * fc, b[0, 1] * fc
            b = np.vstack([b, np.hstack([fb, 0 * fb]), np.hstack([0 * fb, fb])])
            b[0] *= fd
            c = np.hstack([c, np.zeros((1, 4))])
        if notched:
            fa, fb, fc, fd = notched
            a = np.block([[a, np.zeros((order, 2))], [fb @ c, fa]])
            b, c = np.vstack([b, np.zeros((2, 2))]), np.hstack([fd * c, fc])
        return a, b, c, d


def notch_like(share):
    """A5p0X has a notch at 370 Hz. With its depth, the others' gains tell how wide theirs are."""
    depth, hertz = 0.98418, 370.5
    k = 1 - (1 - share) / (depth / 2)
    width = np.arctan((1 - k) / (1 + k)) / np.pi / PERIOD
    return notch(hertz, width, depth)


def two_modes(**first):
    return [Mode(75, 6, **first), Mode(**COUPLING)]


SLOT0 = Controller([Mode(75, 6, outputs=(0.51, -0.32)), Mode(**COUPLING, outputs=(0.5, 0.3))], 0.2269321,
                   gains=((0.31907, 0.38283, -0.04286, -0.10785), (0.58179, -0.31269, -0.0213, 0.05838)))


def fixed_tables():
    """By label: the matrices, and after how many milliseconds they hold their lens."""
    def plain(gain, first, **options):
        return Controller(two_modes(), gain * first, **options).matrices(first)

    drive = np.array([5.11748, -0.76290, -0.72526, -0.28654]) / 10.8703
    v14 = [mode.with_drive(b) for mode, b in zip(two_modes(), (drive[:2], drive[2:]))]
    # These gains have to suit a slow integral as well: they hardly stiffen the lens, but damp it.
    v16 = Controller(two_modes(), 0.03125 * 8.0175)
    main = v16.modes[0]
    v16.k = np.hstack([0.25 * main.c + 1.3 / (2 * np.pi * main.hertz) * main.speed, np.zeros((1, 2))])
    v18 = [np.copy(it) for it in v16.matrices(8.0175)]
    v18[1][0] /= 4  # the gains of v16, which integrate more slowly
    m3p05 = Controller(two_modes(), 0.2088349)
    tables = {
        "LQGv14": Controller(v14, 0.03125 * 10.8703).matrices(10.8703),
        "LQGv15": plain(0.03125, 10.3182),
        "LQGv16": v16.matrices(8.0175),
        "LQGv17": plain(0.015625, 94.8054, ease=0.5, noise=10),
        "LQGv18": v18,
        "LQIvM3p05X": m3p05.matrices(filtered=notch_like(0.69655)),
        "LQIvM3p05Y": m3p05.matrices(filtered=notch_like(0.77941)),
        "LQIvA3p11X": SLOT0.matrices(),
        "LQIvA3p11Y": plain(0.001, 230.6290),
        "LQIvA5p0X": Controller(two_modes(), 0.2672767).matrices(filtered=notch_like(0.78230)),
        "LQIvA5p0Y": Controller(two_modes(), 0.2900181).matrices(filtered=notch_like(0.78167)),
        "LQIvM4p1X": plain(0.001, 264.3899),
        "LQIvM4p1Y": plain(0.001, 266.7427),
    }
    return {label: (it, 60 if label == "LQGv18" else 40) for label, it in tables.items()}


USUAL_BAND = (70, 80, 4, 9, 193.1, 226.7, 17.5, 32.5)
NOTCH = notch(230, 150, 0.7)
INNER = 0.15  # the chip's own loop has damped the lens already


def slots():
    """The controllers of each slot, one for each band: its limits, the controller, and a notch."""
    result = {0: [(USUAL_BAND, SLOT0, None)]}
    for slot, gain in ((1, 0.2306290), (10, 0.2643899), (11, 0.2667427)):
        result[slot] = [(USUAL_BAND, Controller(two_modes(), gain), None)]
    for slot, gain in ((2, 0.21), (3, 0.21), (14, 0.2), (15, 0.2), (18, 0.21), (19, 0.21), (20, 0.2), (21, 0.2)):
        result[slot] = [(USUAL_BAND, Controller(two_modes(), gain), NOTCH)]

    def inner(low, high, q_max, hertz):
        return (low, high, -1, q_max, 0, 0, 0, 0), Controller([Mode(hertz, 1)], INNER), None

    result[22] = result[23] = [inner(60, 75, 4, 68.7655)]
    for slot in range(24, 28):
        result[slot] = [inner(52, 59, 5, 60), inner(59, 64, 5, 67), inner(64, 71, 5, 74)]
    return result


def judged(name, matrices, hertz, qualities, patience):
    """No table leaves this place that doesn't hold its lens."""
    worst = [settled(simulate(matrices, hertz * off, quality, delay, 50), 50, 2.5)
             for off in (0.95, 1, 1.05) for quality in qualities for delay in (0.0002, 0.0006)]
    time, over = max(w[0] for w in worst), max(w[1] for w in worst)
    print(f"{name:12} {hertz:7.2f} Hz: {time:3} ms, {over:4.1f} um over", file=sys.stderr)
    return time <= patience and over <= 16


def padded(values, size=4):
    return numbers(list(np.ravel(values)) + [0] * (size - np.size(values)))


def band(limits, controller):
    modes = controller.modes + [None] * (2 - len(controller.modes))

    def each(value):
        return ", ".join(number(value(m) if m else 0) for m in modes)

    outputs = [o for m in controller.modes for o in m.outputs]
    return (f"    {{{numbers(limits)},\n"
            f"     {{{{{each(lambda m: m.hertz)}}}, {{{each(lambda m: m.quality)}}}}},\n"
            f"     {{{number(-controller.integral / PERIOD)}, {padded(controller.k)},\n"
            f"      {padded(controller.l)}, {{{each(lambda m: m.gain)}}}, {{{each(lambda m: 1)}}},\n"
            f"      {padded(outputs)}}}}},")


def main():
    lines = ["// Made by design/stabiliser_controllers.py: stand-ins for the modules' tuning, but for the values listed there.", ""]
    good = True
    for label, (matrices, patience) in fixed_tables().items():
        good &= judged(label, matrices, 75, (6,), patience)
        a, b, c, d = matrices
        lines += [f"inline constexpr StateSpace {label} = {{{len(a)}, 2,",
                  f"    {numbers(a)},", f"    {numbers(b)},", f"    {numbers(c)},", f"    {numbers(d)}}};"]
    for slot, bands in slots().items():
        lines.append(f"inline constexpr OisBand slot{slot}[] = {{")
        for limits, controller, notched in bands:
            first = controller.modes[0]
            good &= judged(f"slot {slot}", controller.matrices(notched=notched), first.hertz,
                           (0.6, 1) if first.quality == 1 else (6,), 40)
            lines.append(band(limits, controller))
        lines.append("};")
    if not good:
        sys.exit("A controller doesn't hold its lens; the tables stay as they were.")
    pathlib.Path(__file__).parent.parent.joinpath("controller_tables.inc").write_text("\n".join(lines) + "\n")


if __name__ == "__main__":
    main()
