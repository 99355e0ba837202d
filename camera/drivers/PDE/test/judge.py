"""judge.py PROGRAM: builds registers for random rigs, shows them points, and reads the distances back.

NumPy projects the points into the camera's picture and, along the projector's rays, into the
reference. From there on only registers count, as the engine uses them."""
import collections
import subprocess
import sys

import numpy as np
from scipy.spatial.transform import Rotation

RIGS, POINTS = 1000, 40
WIDTH, HEIGHT, PADS = 1104, 1312, (40, 60)
COLOR = np.array([2016, 1512])
rng = np.random.default_rng(1)

LENS = [('pixelSize', 'f8'), ('efl', 'f8'), ('pp', 'f8', 2), ('ideal', 'f8', 256), ('observed', 'f8', 256)]
CALIBRATION = np.dtype({
    'names': ['preset', 'projector', 'color', 'colorSize', 'colorR', 'colorT', 'referenceT', 'distance', 'normal',
              'pads', 'ir', 'irSize', 'projectorR', 'projectorT'],
    'formats': ['u4', LENS, LENS, ('u2', 2), ('f8', (3, 3)), ('f8', 3), ('f8', 3), 'f8',
                ('f8', 3), ('u2', 2), LENS, ('u2', 2), ('f8', (3, 3)), ('f8', 3)],
    'offsets': [0] + [4 + at for at in (
        0x18, 0x10C0, 0x2160, 0x2168, 0x21B0, 0x21C8, 0x21E0, 0x21E8, 0x2200, 0x2228, 0x32C8, 0x32D0, 0x3318)],
    'itemsize': 4 + 13128})


class Rig:
    """A module. Its lenses move rings of the picture by up to 3 %, and its projector stands up to `ahead` mm nearer to
    the scene than the camera, or farther from it."""

    def __init__(self, preset, exact=False, ahead=1):
        self.preset = preset
        self.scale = 0.8 if preset in (1, 2, 4, 6, 10) else 1.0
        self.pixel = rng.uniform(0.002, 0.004)
        self.efl = self.pixel * rng.uniform(850, 1000) * rng.uniform(0.97, 1.03, 2)
        self.bend = rng.uniform(-0.03, 0.03, 2) * (not exact)
        self.pp = self.pixel * (np.array([WIDTH, HEIGHT]) / 2 + rng.uniform(-20, 20, (2, 2)))
        self.reach = self.pixel * np.hypot(WIDTH + sum(PADS), HEIGHT) * 0.6
        turns = rng.uniform(-0.01, 0.01, (2, 3)) * (not exact)
        self.turn = Rotation.from_rotvec(turns[0]).as_matrix()
        self.normal = Rotation.from_rotvec(turns[1]).as_matrix()[:, 2]
        self.place = np.array([rng.uniform(15, 35), *rng.uniform(-1, 1, 2)]) * (rng.choice([-1, 1]), 1, ahead)
        self.distance = rng.uniform(400, 700)

        record = self.record = np.zeros((), CALIBRATION)
        record['preset'] = preset
        for name, which in (('ir', 0), ('projector', 1)):
            lens = record[name]
            radii = np.linspace(0, self.reach, 256)
            lens['pixelSize'], lens['efl'], lens['pp'] = self.pixel, self.efl[which], self.pp[which]
            lens['ideal'], lens['observed'] = radii, self.bent(radii, which)
        record['irSize'], record['pads'] = (WIDTH, HEIGHT), PADS
        # The colour camera stands beside the infrared one, if not exactly.
        self.colorPlace, self.colorPixel = np.array([rng.uniform(8, 14), *rng.uniform(-1, 1, 2)]), 0.0012
        self.colorEfl = self.colorPixel * rng.uniform(1500, 1700)
        self.colorTurn = Rotation.from_rotvec(turns[1]).as_matrix()
        self.colorCentre = COLOR / 2 + rng.uniform(-20, 20, 2)
        lens = record['color']
        lens['pixelSize'], lens['efl'] = self.colorPixel, self.colorEfl
        lens['pp'] = self.colorCentre * self.colorPixel
        lens['ideal'] = lens['observed'] = np.linspace(0, 2, 256)
        record['colorSize'], record['colorR'], record['colorT'] = COLOR, self.colorTurn, self.colorPlace
        record['projectorR'], record['projectorT'] = self.turn, self.place
        record['referenceT'], record['distance'], record['normal'] = self.place, self.distance, self.normal

    def bent(self, radius, which):
        return radius * (1 + self.bend[which] * (radius / self.reach) ** 2)

    def seen(self, points, which):
        """In pixels that are processed."""
        ideal = self.efl[which] * points[:, :2] / points[:, 2:]
        radius = np.hypot(*ideal.T)[:, None]
        return (self.pp[which] + ideal * self.bent(radius, which) / radius) / self.pixel * self.scale

    def pictures(self, points):
        """Where the primary and the secondary picture show points, and how far away they are."""
        if self.preset == 12: return self.pair(points)
        pictures = self.seen(points, 0), self.recorded(points)
        return *(pictures[::-1] if self.preset in (9, 10) else pictures), points[:, 2]

    def recorded(self, points):
        """Where the reference shows the dots that fall on them."""
        rays = (points - self.place) @ self.turn
        reach = (self.distance - self.normal @ self.place) / (rays @ self.normal)
        return self.seen(self.place + reach[:, None] * rays, 1) + (PADS[0] * self.scale, 0)


    def pair(self, points):
        """Two cameras: a turned crop of the colour picture, and the infrared one."""
        turned = (points - self.colorPlace) @ self.colorTurn
        x, y = (self.colorCentre + self.colorEfl / self.colorPixel * turned[:, :2] / turned[:, 2:]).T
        shrunk = 640 / 1920
        crop = np.c_[368 - (y - (COLOR[1] - 1080) / 2) * shrunk, (x - (COLOR[0] - 1920) / 2) * shrunk]
        finer = self.colorEfl / self.colorPixel * shrunk / (self.efl[0] / self.pixel)
        return crop, self.seen(points, 0) / self.scale * np.round(32 * finer) / 32, turned[:, 2]


class Registers:
    def __init__(self, words):
        self.words = words

    def __call__(self, offset, bits=32, fraction=0, first=0, signed=True):
        value = int(self.words[offset // 4]) >> first & (1 << bits) - 1
        return (value - (value >> bits - 1 << bits) * signed) / 2 ** fraction

    def matrix(self, offset, formats):
        return np.array([self(offset + 4 * i, *f) for i, f in enumerate(formats)]).reshape(-1, 3)

    def lens(self, pixels, centre, scale, table, entries, coarse, fine, segment):
        """Moves pixels by the table's share of their way from the centre."""
        index = np.concatenate([np.arange(2 ** (fine + segment)) * 2 ** (coarse - fine),
                                np.arange(2 ** segment, entries) * 2 ** coarse])[:entries]
        share = [self(table + 4 * i, 20, 19) for i in range(entries)]
        away = pixels - centre
        return pixels + away * np.interp((away ** 2).sum(1) * scale / 1024, index, share)[:, None]

    def shift(self):
        return np.array([self(0x90CC, 12), self(0x90CC, 11, first=16)])

    def predicted(self, plane, pixels):
        """Where the secondary picture shows pixels that lie on the first or the second plane."""
        formats = [(31, 19), (31, 19), (22, 8), (31, 19), (31, 19), (22, 8), (32, 35), (32, 35), (24, 22)]
        place = np.c_[pixels, np.ones(len(pixels))] @ self.matrix(0xA078 + 36 * plane, formats).T
        return place[:, :2] / place[:, 2:] + self.shift()

    def line(self, pixels, x):
        """How high the matches lie at x."""
        formats = [(31, 29), (31, 29), (22, 18), (31, 19), (31, 19), (22, 8), (32, 35), (32, 35), (24, 22)]
        a, b, c = self.matrix(0xA0C0, formats) @ np.c_[pixels, np.ones(len(pixels))].T
        shift = self.shift()
        return (a * (x - shift[0]) + b) / c + shift[1]

    def disparities(self, primary, secondary):
        """What the engine makes of matches."""
        primary, secondary = primary - 8, secondary - self.shift() + 0.5 - 8

        def corrected(pixels, centre, scale, table):
            return self.lens(pixels, [self(0x10000 + centre + 4 * i, 20, 9) for i in (0, 1)],
                             self(0x10000 + scale, 20, signed=False), 0x10000 + table, 316, 12, 4, 2)

        primary = corrected(primary, 0x04, 0x34, 0x200)
        secondary = corrected(secondary, 0x1C, 0x3C, 0x800)
        row = [(26, 24), (26, 24), (27, 14)]
        last = [(31, 34), (31, 34), (23, 22, 0, False)]
        first = self.matrix(0x16058, row + row + last)
        second = self.matrix(0x16040, row + last)
        corner = [self(0x1600C + 4 * i, 20, 8) for i in (0, 1)]
        offset = [self(0x16004 + 4 * i, 20, 8) for i in (0, 1)]
        primary = np.c_[primary + 8 + corner, np.ones(len(primary))] @ first.T
        secondary = np.c_[secondary + 8 + offset, np.ones(len(secondary))] @ second.T
        primary /= primary[:, 2:]
        depth = primary @ [self(0x16024, 19, 28), self(0x16028, 19, 28), self(0x16030, 24, 23, signed=False)]
        return self(0x16020, 21, 10) - self(0x16014, 24, 20) * (
            primary[:, 0] - secondary[:, 0] / secondary[:, 1]) / depth

    def distances(self, disparities):
        return 1 / (self(0x1B03C, fraction=29) - self(0x1B038, fraction=38) * disparities)

    def carried(self, bank, pixels, disparities):
        """To the pixels of the bank's other camera. For cameras that look the same way."""
        centre = [self(bank + 0x3C, 10, first=16 * i) for i in (0, 1)]
        pixels = self.lens(pixels, centre, self(bank + 0x48, 20, signed=False), bank + 0x480, 76, 14, 2, 2)
        row, last = [(26, 24), (26, 24), (25, 12)], [(31, 34), (31, 34), (24, 22)]
        pixels = np.c_[pixels, np.ones(len(pixels))]
        place = pixels @ self.matrix(bank + 0x98, row + row + last).T
        by_distance = np.polyval([self(bank + 0xC4, 25, 30), self(bank + 0xC8, 28, 25),
                                  self(bank + 0xCC, 23, 12)], disparities)
        parallax = np.array([self(bank + 0xDC, 26, 23), self(bank + 0xE0, 26, 23)])
        step = np.array([[self(bank + 0xE4 + 8 * i, 30, 34), self(bank + 0xE8 + 8 * i, 30, 34),
                          self(bank + 0xD0 + 4 * i, 26, 23)] for i in (0, 1)])
        place[:, :2] += by_distance[:, None] * (pixels @ step.T)
        pixels = place[:, :2] / place[:, 2:] + by_distance[:, None] * parallax
        centre = [self(bank + 0x54 + 4 * i, 18, 7) for i in (0, 1)]
        return self.lens(pixels, centre, self(bank + 0x6C, 20, signed=False), bank + 0x300, 76, 14, 2, 2)


def build(rigs):
    found = subprocess.run([sys.argv[1]], input=b''.join(rig.record.tobytes() for rig in rigs),
                           stdout=subprocess.PIPE, check=True).stdout
    return zip(rigs, map(Registers, np.frombuffer(found, '<u4').reshape(len(rigs), -1)))


def points(rig, nearest, farthest):
    z = rng.uniform(nearest, farthest, POINTS)
    view = rig.pixel / rig.efl[0] * (0.45 * np.array([WIDTH, HEIGHT]))
    return np.c_[rng.uniform(-1, 1, (POINTS, 2)) * view * z[:, None], z]


def report(what, worst, limit):
    print(f'{what}: {worst:.5f}, may be {limit}')
    assert worst < limit


def rigs(presets, count, **how):
    return build([Rig(preset, **how) for preset in rng.choice(presets, count)])


def off(found, expected):
    return np.abs(found / expected - 1).max()


worst = collections.defaultdict(float)


def note(what, error):
    worst[what] = max(worst[what], error)


for rig, registers in rigs([0, 1, 2], RIGS):
    primary, secondary, z = rig.pictures(points(rig, 200, 2000))
    note('distance', off(registers.distances(registers.disparities(primary, secondary)), z))

for rig, registers in rigs([0, 1, 2], 50, exact=True, ahead=3):
    scene = points(rig, 200, 2000)
    primary, secondary, _ = rig.pictures(scene)
    disparities = registers.disparities(primary, secondary)
    beside = registers.carried(0x17000, (primary - 8) / 2, disparities)
    map_pixels = registers.carried(0x19000, beside, disparities)
    note("depth map's pixel", np.abs(map_pixels - rig.seen(scene, 0) / rig.scale * 552 / WIDTH).max())

for rig, registers in rigs([0, 1, 9, 10, 12], 100, exact=True, ahead=0):
    nearest = 300 if rig.preset == 12 else 160 if rig.scale == 0.8 else 200
    # The first plane is that whose matches lie further left.
    mirrored = rig.preset != 12 and rig.place[0] > 0
    for plane, z in enumerate((nearest, 5000) if mirrored != (rig.preset in (9, 10)) else (5000, nearest)):
        primary, secondary, _ = rig.pictures(points(rig, z, z))
        note('predicted match', np.abs(registers.predicted(plane, primary) - secondary).max())
    primary, secondary, z = rig.pictures(points(rig, nearest, 2000))
    note('line of matches', np.abs(registers.line(primary, secondary[:, 0]) - secondary[:, 1]).max())
    note('distance, exact lenses', off(registers.distances(registers.disparities(primary, secondary)), z))

print({what: round(error, 5) for what, error in worst.items()})
limits = {'distance': 0.001, "depth map's pixel": 0.01, 'predicted match': 0.01, 'line of matches': 0.01,
          'distance, exact lenses': 0.0005}
assert all(worst[what] < limit for what, limit in limits.items())
