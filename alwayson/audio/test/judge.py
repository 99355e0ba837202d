"""judge.py PROBE: the keyword detector once more, in double precision and with none of its code.

It writes blobs of its own, and compares what the firmware makes of them: the transforms, exponential
and logarithm, the features of speech, every kind of layer, and the decoder with its decisions.
"""
import struct
import subprocess
import sys
from pathlib import Path

import numpy as np

DATA = Path(__file__).parent.parent / "data"
SPEECH = np.concatenate([np.fromfile(DATA / name, "<i2") for name in ("other_words.s16", "hey_ellix.s16")])
random = np.random.default_rng(1)
failures = []


def probe(what, values, blob=b""):
    given = struct.pack("<I", len(blob)) + blob + values.tobytes()
    output = subprocess.run([sys.argv[1], what], input=given, stdout=subprocess.PIPE, check=True).stdout
    return np.frombuffer(output, "<f4").astype(float)


def judge(name, got, wanted, tolerance):
    got, wanted = np.ravel(got), np.ravel(wanted)
    error = np.max(np.abs(got - wanted)) if got.shape == wanted.shape else np.inf
    print(f"{name:32} {error:9.2g} of {tolerance}")
    if not error <= tolerance:
        failures.append(name)


def floats(values):
    return np.asarray(values, "<f4")


def words(*values):
    return np.array(values).astype("<u4").tobytes()


# --- blobs -----------------------------------------------------------------------------------------

FRONT = dict(shift=1e5, length=2.5e5, emphasis=0.97, remove_dc=1, hamming=1, log_mel=0, power=0, filters=26,
             low=-1, high=7999, warp=1, half_width=0, cepstra=12, lifter=22, c0=1, c0_first=0, floor=0)
MODEL = dict(rate=16000, keyword=0, filler=-1, filler_seconds=1, latency=0, skip=0, early=0, threshold=1e9,
             early_threshold=0, hold_off=0)


def blob(front=FRONT, norm=None, model=MODEL, inputs=1, layers=((11, 1, b""),), stack=(0, 0), models=()):
    table = data = b""
    for kind, outputs, content in layers:
        table += words(kind, outputs, len(data), len(content))
        data += content
    sections = [
        struct.pack("<IIiIIIIfffB3x", *model.values(), norm is not None),
        struct.pack("<fffBBBBIffffIIBBxxff12x", *front.values(), 2),
        struct.pack("<I4xf", *(norm or (0, 0))),
        bytes(28) + words(inputs, layers[-1][1], len(layers), *stack, 5) + b"judge\0\0\0" + table + data,
        words(len(models)) + b"".join(
            words(len(states)) + b"".join(struct.pack("<If", *state) for state in states) for states in models),
    ]
    at = np.cumsum([48] + [len(section) for section in sections])
    header = words(0x4F4C4243, 0x0A317642, 2, *at[:4], at[4] - at[3], at[4], at[5] - at[4], at[5], 40960 - at[5])
    return header + b"".join(sections)


# --- kernels ---------------------------------------------------------------------------------------

def judge_kernels():
    for points in 256, 512:
        x = floats(random.normal(size=points))
        spectrum = 2 * np.fft.rfft(x.astype(float))
        spectrum[0] += 1j * spectrum[-1].real
        judge(f"transform of {points}", probe("fft", x), spectrum[:-1].view(float), 3e-5)
    near = random.normal(size=50000) * 10.0 ** random.uniform(-7, -1, 50000)
    for name, x in (("exp", [random.uniform(-103, 88.7, 200000), near]),
                    ("log", [2.0 ** random.uniform(-126, 127.9, 100000), random.uniform(0.5, 2, 100000), 1 + near])):
        x = floats(np.concatenate(x))
        exact = getattr(np, name)(x.astype(float))
        judge(f"{name}, in last places", (probe(name, x) - exact) / np.spacing(floats(np.abs(exact))), 0 * exact, 2)


# --- features --------------------------------------------------------------------------------------

def features(samples, shift, length, emphasis, remove_dc, hamming, log_mel, power, filters, low, high, warp,
             half_width, cepstra, lifter, c0, c0_first, floor):
    shift, length = int(shift * 16000 / 1e7), int(length * 16000 / 1e7)
    x = np.array([samples[at:at + length + 1] for at in range(0, len(samples) - length, shift)], float)
    y = x[:, 1:] - emphasis * x[:, :-1]
    y -= remove_dc * y.mean(1, keepdims=True)
    if hamming:
        y *= 0.54 - 0.46 * np.cos(6.28318 * np.arange(length) / (length - 1))
    spectrum = np.fft.rfft(y, 512)
    p = np.abs(spectrum) ** 2 + 1
    p[:, 0] += spectrum[:, 256].real ** 2
    p[:, 128] = spectrum[:, 128].imag ** 2 + 1

    edges = 2595 * np.log10(1 + np.array([max(low, 0), 8000 if high < 0 else high]) / 700)
    points = warp * 700 * (10 ** (np.linspace(*edges, filters + 2) / 2595) - 1) / 8000 * 257
    centre, least, bins = points[1:-1, None], half_width / 8000 * 257, np.arange(257)
    left, right = np.minimum(points[:-2, None], centre - least), np.maximum(points[2:, None], centre + least)
    bank = np.maximum(0, np.minimum((bins - left) / (centre - left), (right - bins) / (right - centre)))
    result = np.log((p if power else np.sqrt(p)) @ bank.T + 2 * floor)

    count = cepstra + c0
    if not log_mel:
        j = np.arange(count)
        cosines = np.sqrt(2 / filters) * np.cos(3.14159 / filters * j[:, None] * (np.arange(filters) + 0.5))
        weights = 1 + lifter / 2 * np.sin(3.14159 * j / (lifter or 1))
        weights[0] = 1.4144271226587684 / np.sqrt(2)
        result = result @ cosines.T * weights
    if c0 and not c0_first:
        result[:, :count] = np.roll(result[:, :count], -1, 1)
    return result


def normalised(frames, window, decay):
    ring, total, summed, result = np.zeros((window, frames.shape[1])), 0, 0, []
    for seen, frame in enumerate(frames, 1):
        ring[(seen - 1) % window] = frame
        total, summed = total + frame, summed + 1
        if seen > window // 2:
            result.append(ring[(seen + window // 2) % window] - total / summed)
            if summed == window:
                total, summed = total + max(1 - decay, 0) * summed * result[-1] - ring[seen % window], summed - 1
    return np.array(result)


def judge_features():
    speech = SPEECH + random.normal(0, 30, len(SPEECH)).astype("<i2")
    for name, changes, norm in (
            ("cepstra", {}, None),
            ("power, no C0, no lifter", dict(power=1, c0=0, lifter=0, low=60, high=-1, floor=1e4), None),
            ("log mel, warped", dict(log_mel=1, filters=40, warp=1.1, half_width=90, c0_first=1), None),
            ("frames apart, plain", dict(shift=4e5, length=3.2e5, hamming=0, remove_dc=0, lifter=15), None),
            ("even window", {}, (100, 1)), ("odd window, leaking", {}, (31, 0.99))):
        front = {**FRONT, **changes}
        wanted = features(speech, **front)
        judge(name, probe("features", speech, blob(front, norm)), normalised(wanted, *norm) if norm else wanted, 3e-3)


# --- layers: each is its entry of the table, and what it does to a sequence of inputs --------------

def sigmoid(v):
    return 1 / (1 + np.exp(-v))


def log_softmax(v):
    return v - np.logaddexp.reduce(v, axis=1, keepdims=True)


def affine(kind, inputs, outputs, after=lambda v: v, size=0.3):
    w, b = floats(size * random.normal(size=(outputs, inputs))), floats(random.normal(size=outputs))
    return (kind, outputs, w.tobytes() + b.tobytes()), lambda x: after(x @ w.T + b)


def quantised(kind, inputs, outputs, after=lambda v: v):
    w = random.integers(-128, 128, (outputs, -(-inputs // 16) * 16)).astype("i1")
    b = random.integers(-9999, 9999, outputs).astype("<i4")
    data = w.tobytes() + b.tobytes() + bytes(4) + floats(0.01).tobytes()
    return (kind, outputs, data), lambda x: after(0.01 / 255 * (np.rint(x * 255) % 256 @ w[:, :inputs].T + b))


def stacked(x, offsets):
    return np.hstack([x[np.maximum(np.arange(len(x)) + offset, 0)] for offset in offsets])


def judge_layers():
    n = 21
    f, w, b = (floats(random.normal(size=size)) for size in ((n, 2), (2, 7), 2))
    g = f[:, 0].copy()
    cases = [[layer] for layer in (
        affine(1, n, 6, sigmoid), affine(2, n, 37, log_softmax), affine(10, n, 5),
        quantised(8, n, 7, sigmoid), quantised(9, n, 18, log_softmax), quantised(12, n, 5),
        ((3, n, f.tobytes()), lambda x: (x + f[:, 0]) * f[:, 1]),
        ((4, n, g.tobytes()), lambda x: x + g), ((19, n, g.tobytes()), lambda x: x * g),
        ((11, n, b""), lambda x: np.clip(x, 0, 1)), ((13, n, b""), sigmoid),
        ((14, 5 * n, words(0, 0)), lambda x: stacked(x, range(-4, 1))),
        ((14, 3 * n, words(1, 2)), lambda x: stacked(x, (-7, -4, -1))),
        ((17, 6, w.tobytes() + b.tobytes() + words(3)), lambda x: (x.reshape(-1, 3, 7) @ w.T + b).reshape(-1, 6)),
        ((18, 5, words(17, 4, 2, 1, 0, 0)), lambda x: x[:, [17, 18, 19, 20, 2]]))]
    cases.append([affine(1, n, 40, sigmoid), affine(10, 40, 9), affine(1, 9, 30, sigmoid), affine(10, 30, 3)])
    x = floats(random.integers(-32, 96, (20, n)) / 64)  # 0.5 among them, which rounds to even
    for layers in cases:
        wanted = x.astype(float)
        for _, forward in layers:
            wanted = forward(wanted)
        entries = [entry for entry, _ in layers]
        judge(f"layers {[entry[0] for entry in entries]}", probe("network", x, blob(inputs=n, layers=entries)), wanted, 2e-5)


# --- the decoder and the decision ------------------------------------------------------------------

def detect(frames, late, forward, stack, states, filler, model):
    """A row for each packet of two frames' samples. The first frame is so many packets' halves late."""
    count, skip, delay = len(states), model["skip"], stack[0] // 2
    leave = 1 / np.array([100 * model["filler_seconds"]] + [duration for _, duration in states])
    with np.errstate(divide="ignore"):
        stay, move = np.log(1 - leave), np.log(leave)
    score, start = np.array([0] + [-np.inf] * count), np.zeros(count + 1, int)
    index = hold_off = seen = 0
    best, rows, way_out = (-1e6, 0, 0), [], (-np.inf, 0)
    for half in range(len(SPEECH) // 320 * 2):
        if half >= late:
            seen += 1
            if seen > delay and (seen - 1 - delay) % (skip + 1) == 0:
                picked = np.maximum(np.arange(seen - max(stack[0], 1), seen), 0)
                outputs = forward(frames[picked, :stack[1] or None].reshape(1, -1))[0]
                index += skip + 1
                moves = score[:-1] + move[:-1] >= score[1:] + stay[1:]
                start = np.concatenate([[index], np.where(moves, start[:-1], start[1:])])
                entered = np.where(moves, score[:-1] + move[:-1], score[1:] + stay[1:])
                score = np.concatenate([[score[0] + stay[0] + (outputs.max() if filler is None else outputs[filler])],
                                        entered + outputs[[output for output, _ in states]]])
                score -= score[0] + move[0]
                way_out = ((score[-1] + move[-1]) * (skip + 1), start[-1])
            length = index - way_out[1]
            if length and way_out[0] / length > best[0]:
                best = (way_out[0] / length, seen - max(0, seen - index + model["latency"]), length)
        if half % 2:
            is_above = best[0] > model["threshold"]
            rows.append([is_above and hold_off < 1, (best[1] - best[2]) * 160, best[1] * 160, best[0]])
            hold_off = int(100 * model["hold_off"]) if is_above else hold_off - min(2, seen) * (hold_off >= 1)
            best = (-1e6, 0, 0) if is_above else best
    return np.array(rows, float)


def judge_decoder():
    speech = (SPEECH + random.normal(0, 30, len(SPEECH)).astype("<i2"))[:len(SPEECH) // 320 * 320]
    states = [(3, 4.0), (0, 1.0), (5, 2.5), (1, 7.0)]
    for name, changes, stack, norm in (
            ("decoder", {}, (0, 0), None),
            ("stacked, skipping, late", dict(skip=2, latency=3, hold_off=0.125), (5, 0), None),
            ("even stack, filler model", dict(filler=0, filler_seconds=3, skip=1), (4, 9), (21, 1))):
        inputs = max(stack[0], 1) * (stack[1] or 13)
        layer, forward = affine(2, inputs, 6, log_softmax, 0.02)
        frames = normalised(features(speech, **FRONT), *norm) if norm else features(speech, **FRONT)
        model = {**MODEL, "keyword": 1, **changes}
        run = lambda: detect(frames, 2 + (norm[0] // 2 if norm else 0), forward, stack, states,
                             4 if model["filler"] == 0 else None, model)
        model["threshold"] = run()[-1, 3] - 0.7  # so that it triggers now and then
        wanted = run()
        got = probe("detect", speech, blob(FRONT, norm, model, inputs, [layer], stack, [[(4, 2.0)], states]))
        judge(f"{name}, {int(wanted[:, 0].sum())} triggers", got, wanted, 2e-3 if wanted[:, 0].any() else -1)


judge_kernels()
judge_features()
judge_layers()
judge_decoder()
sys.exit(f"wrong: {', '.join(failures)}" if failures else 0)
