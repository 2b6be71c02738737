"""The products for requests without a photo. What takes on the colour that a request names is blue here."""
import math

from materials import material
from shapes import ball, box, mesh, ring, rounded, turned


def coloured(roughness=0.42):
    return material("#3f78b5", roughness)


def pale(roughness=0.5):
    return material("#e9e5dc", roughness)


def bottle():
    turned(coloured(0.3), rounded([(0, 0), (0.2, 0), (0.2, 0.62), (0.07, 0.68), (0.07, 0.72)], 0.05))
    turned(pale(), rounded([(0, 0.71), (0.085, 0.71), (0.085, 0.82), (0.03, 0.82), (0.03, 0.9), (0, 0.9)], 0.01))
    turned(pale(), rounded([(0, 0.9), (0.075, 0.9), (0.075, 0.94), (0, 0.94)], 0.012))
    box(pale(), (0, -0.09, 0.925), (0.045, 0.2, 0.028), bevel=0.012)
    label(0.2005, 0.2, 0.46)


def label(radius, low, high, spread=58):
    steps = 40
    angles = [math.radians(-90 - spread + 2 * spread * i / steps) for i in range(steps + 1)]
    points = [(radius * math.cos(t), radius * math.sin(t), z) for z in (low, high) for t in angles]
    mesh(pale(0.75), points, [(i, i + 1, i + steps + 2, i + steps + 1) for i in range(steps)])
    ink = material("#3a3733", 0.7)
    middle = (low + high) / 2
    for z, share, height in ((middle + 0.03, 0.5, 0.022), (middle - 0.02, 0.34, 0.008), (middle - 0.045, 0.34, 0.008)):
        part = [t for t in angles if abs(math.degrees(t) + 90) <= spread * share + 0.1]
        n = len(part) - 1
        points = [((radius + 0.0006) * math.cos(t), (radius + 0.0006) * math.sin(t), z + dz) for dz in (0, height) for t in part]
        mesh(ink, points, [(i, i + 1, i + n + 2, i + n + 1) for i in range(n)])


def jar():
    turned(coloured(0.3), rounded([(0, 0), (0.36, 0), (0.36, 0.36), (0, 0.36)], 0.05))
    turned(pale(0.4), rounded([(0, 0.365), (0.375, 0.365), (0.375, 0.53), (0, 0.53)], 0.025))
    label(0.3605, 0.1, 0.27, 42)


def tumbler():
    turned(coloured(), rounded([(0, 0), (0.16, 0), (0.2, 0.72), (0, 0.72)], 0.025))
    turned(pale(0.4), rounded([(0, 0.725), (0.21, 0.725), (0.21, 0.86), (0, 0.86)], 0.03))
    turned(material("#c9c7c2", 0.25, 1), [(0.201, 0.715), (0.203, 0.73)])
    ring(material("#b98a56", 0.5), (0, 0, 0.87), 0.12, 0.016, (90, 0, 14))


def gift_box():
    box(coloured(0.55), (0, 0, 0.24), (0.66, 0.66, 0.48), (0, 0, 28), 0.008)
    box(coloured(0.55), (0, 0, 0.5), (0.69, 0.69, 0.13), (0, 0, 28), 0.008)
    satin = pale(0.35)
    box(satin, (0, 0, 0.285), (0.09, 0.696, 0.572), (0, 0, 28), 0.002)
    box(satin, (0, 0, 0.285), (0.696, 0.09, 0.572), (0, 0, 28), 0.002)
    for way in (-1, 1):
        loop = ring(satin, (way * 0.1, -way * 0.02, 0.625), 0.085, 0.014, (90, way * 28, 12))
        loop.scale = (1.25, 0.75, 3)
    ball(satin, (0, 0, 0.59), 0.032)


def lamp():
    turned(material("#2f2d2b", 0.5), rounded([(0, 0), (0.2, 0), (0.2, 0.04), (0.025, 0.045), (0.022, 0.6), (0, 0.6)], 0.012))
    dome = [(0.36 * math.cos(a), 0.56 + 0.34 * math.sin(a)) for a in (math.pi / 2 * i / 40 for i in range(41))]
    turned(coloured(0.45), [(0.33, 0.57)] + dome)


def vase():
    curve = [(0.0, 0), (0.13, 0), (0.2, 0.08), (0.25, 0.22), (0.25, 0.36), (0.19, 0.5), (0.1, 0.6), (0.08, 0.7), (0.1, 0.78), (0.085, 0.78), (0.07, 0.7)]
    turned(coloured(0.35), rounded(curve, 0.06, 8), smooth_angle=60)


def mug():
    turned(coloured(0.35), rounded([(0, 0), (0.23, 0), (0.25, 0.46), (0.225, 0.46), (0.21, 0.05), (0, 0.05)], 0.015))
    handle = ring(coloured(0.35), (0.29, 0, 0.24), 0.12, 0.028, (90, 0, 0))
    handle.scale = (1, 1.1, 1)
