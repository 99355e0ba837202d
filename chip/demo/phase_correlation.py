"""How pictures of wide squares, each of one value, have moved against each other."""
import numpy as np


def shift_between(before, after):
    """By how many of its squares the picture has moved to the right and down."""
    window = np.outer(*map(np.hanning, before.shape))
    spectra = [np.fft.fft2((it - it.mean()) * window) for it in (before, after)]
    cross = np.conj(spectra[0]) * spectra[1]
    rows, columns = (np.fft.fftfreq(n) for n in before.shape)
    # Squares of one value say little of what is finer than they are.
    cross *= np.exp(-(rows[:, None]**2 + columns**2) / (2 * 0.12**2)) / np.maximum(np.abs(cross), 1e-9)
    peak = np.unravel_index(np.argmax(np.fft.ifft2(cross).real), cross.shape)
    at = [float((p + n // 2) % n - n // 2) for p, n in zip(peak, cross.shape)]
    for step in (0.1, 0.01):
        near = np.arange(-10, 11) * step
        down, right = (np.exp(2j * np.pi * np.outer(place + near, f)) for place, f in zip(at, (rows, columns)))
        best = np.unravel_index(np.argmax((down @ cross @ right.T).real), (21, 21))
        at = [place + near[i] for place, i in zip(at, best)]
    return np.array(at[::-1])


def shifts_of(frames):
    return np.array([shift_between(*pair) for pair in zip(frames, frames[1:])])


def rms(shifts):
    return float(np.sqrt(np.mean(np.sum(shifts**2, 1))))
