#!/usr/bin/python3
"""Writes ../controller_tables.inc: stand-ins for the modules' tuning, made for the model's lens.

The modules' own values stay: the feed-through of versions 0, 3, 21 and 22, and the
output rows of 4, 5 and 14 to 16.
"""

import pathlib
import sys

from control_design import *

EFFORT, HASTE, NOISE = 0.3, 0.1, 0.1
SAG = 40  # of a lens whose tables are fixed


def gains(hertz, quality, effort=EFFORT):
    """K for place, speed, last drive and integrated error, and L."""
    phi, gamma = held(hertz, quality)
    w = 2 * np.pi * hertz
    a = block_diag(phi, 0, 1)
    a[:2, 2:3], a[3, 0] = gamma, -PERIOD
    cost = np.diag([0.2, 0, 0, HASTE * w * w])
    return regulator(a, np.array([[0.0], [0], [1], [0]]), cost, effort), observer(phi, gamma, hertz, NOISE)


def scheduled(hertz, k, l, quality, inputs=3):
    phi, gamma = held(hertz, quality)
    a = np.zeros((4, 4))
    a[:2, :2], a[:2, :1], a[:2, 2:3] = phi, phi[:, :1] - l, gamma
    a[2], a[3, 3] = k, 1
    b = np.zeros((4, 3))
    b[3, :2], b[:2, 1:2], b[:2, 2:] = (PERIOD, -PERIOD), l, gamma * SAG
    return a, b[:, :inputs], k, np.zeros((1, inputs))


def filtered(hertz, quality, filters, feed=(0, 0), remembers=False):
    """With filters behind the gains, whose lag these know. A fed-through reference acts once."""
    phi, gamma = held(hertz, quality)
    fa, fb, fc, fd = series(filters)
    w, order = 2 * np.pi * hertz, 4 + len(fa)
    a, b = block_diag(phi, 0, 1, fa), np.vstack([np.zeros((2, 1)), [[fd]], [[0]], fb])
    a[:2, 2:3], a[3, 0], a[2, 4:], a[2, 0] = gamma, -PERIOD, fc, feed[1]
    cost = np.diag([0.2, 0, 0, HASTE * w * w] + [1e-6] * len(fa))
    k = regulator(a, b, cost, EFFORT)
    l = observer(phi, gamma, hertz, NOISE)
    a[2:4, 0] = 0  # these two see the measurement itself
    a += b @ k
    a[:2, :1] -= l
    inputs = np.zeros((order, 2))
    inputs[:2, 1:], inputs[2], inputs[3] = l, feed, (PERIOD, -PERIOD)
    c = np.hstack([np.zeros((1, 4)), fc]) + fd * k
    if remembers:
        a, inputs = block_diag(a, 0), np.vstack([inputs, [1, 0]])
        a[2, -1] = -feed[0]
        c = np.hstack([c, [[-feed[0]]]])
    return a, inputs, c, np.array([feed])


def by_output(controller, first):
    """The same controller, of whose states only the first is seen, times a given number."""
    a, b, c, d = controller
    seen = np.vstack([c @ np.linalg.matrix_power(a, i) for i in range(len(a))])
    last = np.linalg.solve(seen, np.eye(len(a))[:, -1:])
    back = np.hstack([np.linalg.matrix_power(a, i) @ last for i in reversed(range(len(a)))])
    there = np.linalg.inv(back)
    row = np.zeros((1, len(a)))
    row[0, 0] = first
    return there @ a @ back, there @ b / first, row, d


def of_error(hertz, quality, gain):
    """Sees nothing but the error: estimates how it moves, and answers some of it at once."""
    phi, gamma = held(hertz, quality)
    w = 2 * np.pi * hertz
    a, b = block_diag(phi, 1), np.vstack([gamma, [[0]]])
    a[:2, :1] -= gamma * gain
    a[2, 0] = -PERIOD
    k = regulator(a, b, np.diag([0.2, 0, HASTE * w * w]), EFFORT)
    l = observer(phi, gamma, hertz, 1.0)
    a = block_diag(phi, 1) + b @ k
    a[:2, :1] -= l
    error = np.vstack([gamma * gain - l, [[PERIOD]]])
    return a, np.hstack([error, -error]), k, np.array([[gain, -gain]])


def at_rest(controller):
    """The states in which a controller holds a lens at 1, where its drive is 1 too."""
    a, b, c, _ = controller
    system = np.vstack([a - np.eye(len(a)), c])
    return np.linalg.lstsq(system, np.vstack([-b.sum(axis=1, keepdims=True), [[1]]]), rcond=None)[0]


def fixed_tables():
    given4 = np.array([[-2.37474823, -0.00838625, -1.62827075, 634.46466064]])
    given5 = np.array([[-2.14365172, -0.00677876, -1.68515694, 810.84899902]])
    usual, slow = gains(75, 6), gains(75, 6, 1.0)
    inner = gains(75, 0.6)
    return {
        "v0": (75, 6, filtered(75, 20, [notch(230, 100, 0.7)], (0.02996833, 0), True)),
        "v3": (75, 6, filtered(75, 20, [low_pass(250)], (0.93697208, -0.19015381), True)),
        "v4": (75, 6, scheduled(75, given4, observer(*held(75, 20), 75, 10.0), 20, 2)),
        "v5": (85, 6, scheduled(85, given5, observer(*held(85, 20), 85, 10.0), 20, 2)),
        "v6": (75, 6, filtered(75, 20, [notch(145, 30, 0.7), notch(160, 30, 0.7)])),
        "v7": (85, 6, filtered(85, 20, [notch(150, 30, 0.7), notch(190, 30, 0.7)])),
        "v14": (75, 6, by_output(scheduled(75, *usual, 6), 266.746063)),
        "v15": (75, 6, by_output(scheduled(75, *slow, 6), 293.911011)),
        "v16": (75, 0.6, by_output(scheduled(75, *inner, 0.6), 816.419495)),
        "v21": (75, 0.9, of_error(75, 0.9, 1.0362027)),
        "v22": (75, 0.9, of_error(75, 0.9, 1.3023717)),
    }


def judged(name, controller, hertz, quality):
    """No table leaves this place that doesn't hold its lens."""
    worst = [settled(simulate(controller, hertz * off, quality, delay), 100)
             for off in (0.95, 1, 1.05) for delay in (0.0002, 0.0006)]
    calm = settled(simulate(controller, hertz, quality, 0.0004, 0, 40), 0)
    time, over = max(w[0] for w in worst), max(w[1] for w in worst)
    print(f"{name:8} {hertz:4} Hz, quality {quality:4}: {time:3} ms, {over:4.1f} % over, "
          f"a sag is gone after {calm[0]} ms", file=sys.stderr)
    return time <= 50 and over <= 15 and calm[0] <= 60


def main():
    lines = ["// Made by design/focus_controllers.py: stand-ins for the modules' tuning, but for the values listed there.", ""]
    good = True
    for name, (hertz, quality, controller) in fixed_tables().items():
        good &= judged(name, controller, hertz, quality)
        a, b, c, d = controller
        lines += [f"inline constexpr StateSpace {name} = {{{len(a)}, {b.shape[1]},",
                  f"    {numbers(a)},", f"    {numbers(b)},", f"    {numbers(c)},", f"    {numbers(d)}}};"]
        if name == "v7":
            lines.append(f"inline constexpr float {name}_at_rest[] = {numbers(at_rest(controller))};")
    for name, quality, points in (("q3x", 20, range(50, 140, 10)), ("q5x_mtm", 0.9, range(40, 140, 10)),
                                  ("q5x_alps", 0.6, range(40, 140, 10)), ("q5x_cx", 1.0, range(40, 140, 10))):
        lines.append(f"inline constexpr GainPoint {name}[] = {{")
        for hertz in points:
            k, l = gains(hertz, quality)
            good &= judged(name, scheduled(hertz, k, l, quality), hertz, 6 if quality == 20 else quality)
            lines.append(f"    {{{hertz}.0f, {numbers(l)}, {numbers(k)}}},")
        lines.append("};")
    if not good:
        sys.exit("A controller doesn't hold its lens; the tables stay as they were.")
    pathlib.Path(__file__).parent.parent.joinpath("controller_tables.inc").write_text("\n".join(lines) + "\n")


if __name__ == "__main__":
    main()
