"""The empty sets: each is built around a product one unit tall that stands on the origin, lit from the upper left."""
import math
import random

from mathutils import Vector

from lights import ambient, area, sun
from materials import material, plaster, wood
from shapes import ball, box, disc, foliage, leaf, limb, ring, sweep, wall_with_arch


def studio():
    sweep(material("#d3d5cf", 0.9), back=2.6, radius=1.6)
    light = (0.78, 0.66, -0.62)
    blind = material("#ffffff")
    for i in range(7):  # slanting strips of light on the wall
        at = Vector((0.1, 2.4, 0.35 + 0.42 * i)) - Vector(light).normalized() * 4.2
        box(blind, at, (3.6, 0.02, 0.14), (0, 0, -40), 0)
    sun(light, 1.1, 3.2, "#fff0da")
    area((-3, -2.6, 4.2), (0, 0, 0.4), 2.2, 120, "#fff6ea")
    area((3.4, -3, 2.4), (0, 0.6, 0.6), 3, 35, "#eaf1ff")
    ambient("#ffffff", 0.42)


def podium():
    wall, clay, pale = plaster("#aab18e", 0.08, 3), material("#cfc8b2", 0.7), material("#ddd6c4", 0.7)
    sweep(wall, back=1.9, radius=0.02, depth=-0.3)
    disc(clay, (0, 0.1, -0.235), 0.82, 0.13, bevel=0.014)
    disc(pale, (0, 0.05, -0.085), 0.6, 0.17, bevel=0.014)
    box(material("#c2ac80", 0.7), (0.98, 0.95, 0.06), (0.46, 0.4, 0.72))
    disc(clay, (-0.98, 0.95, -0.07), 0.27, 0.46)
    ball(material("#ddd2bc", 0.5), (-0.98, 0.95, 0.35), 0.19)
    ball(material("#c0965c", 0.5), (1.2, 0.3, -0.18), 0.12)
    light = (0.8, 0.66, -0.5)
    foliage(material("#60764a", 0.6), (1, 0.1, 0.05), (-1.5, 1.9, 0.75), (1, 2, 3), light)
    sun(light, 2.9, 1.0)
    area((-2.5, -3.5, 3.2), (0, 0, 0.3), 3.5, 55)
    ambient("#eef1f5", 0.42)


def wood_table():
    table = wood("#c7a17a", "#946c49")
    for i in range(13):
        box(table, (0.31 * (i % 3) - 0.3, 0.95 - 0.42 * i, -0.05), (9, 0.416, 0.1), bevel=0.005)
    sweep(plaster("#d3c8b5", 0.12, 3.5), back=2.7, radius=0.02, depth=-1.5)
    disc(material("#e4ddd0", 0.4), (1.08, 0.62, 0.2), 0.17, 0.4, bevel=0.05)
    dry = material("#a98a5c", 0.8)
    for i in range(11):
        leaf(dry, (1.08, 0.62, 0.36), (math.cos(i * 2.4) * 0.5, math.sin(i * 2.4) * 0.35, 1), 0.7 + 0.05 * (i % 4), 0.03, 0.3, i)
    disc(material("#bfa083", 0.6), (-1.08, 0.62, 0.03), 0.3, 0.06, bevel=0.02)
    ball(material("#cf8444", 0.45), (-1.15, 0.58, 0.155), 0.1)
    ball(material("#d69a50", 0.45), (-0.98, 0.66, 0.15), 0.095)
    # the bars of a window outside the frame cut the light on the wall
    light = Vector((0.82, 0.72, -0.42)).normalized()
    middle = Vector((-0.35, 2.7, 1.15)) - light * 6.6
    bar = material("#ffffff")
    for x in (-0.95, 0, 0.95):
        box(bar, middle + Vector((0.75 * x, -0.66 * x, 0)), (0.09, 0.02, 5), (0, 0, -41), 0)
    for z in (-0.9, 0, 0.9):
        box(bar, middle + Vector((0, 0, z)), (1.9, 0.02, 0.09), (0, 0, -41), 0)
    for offset, width in ((-2.5, 3), (1.35, 0.75)):  # the wall around the window
        box(bar, middle + Vector((0.75 * offset, -0.66 * offset, 0)), (width, 0.02, 9), (0, 0, -41), 0)
    foliage(material("#60764a"), (0.8, -0.5, 0.25), (-1.2, 2.7, 0.6), (5, 6), light, 1.3, 0.6, 3.4)
    sun(light, 3.6, 0.9, "#ffe3ba")
    area((-2.5, -3.5, 3.2), (0, 0, 0.3), 3.5, 60, "#fff4e6")
    ambient("#fff3e4", 0.42)


def garden():
    stone = plaster("#b5aea0", 0.2, 26, "#9d9687")
    disc(stone, (0, 0.1, -0.75), 1.22, 1.5, bevel=0.025)
    box(material("#55603f", 0.9), (0, 0, -0.7), (20, 20, 0.1))
    draw = random.Random(7)
    greens = [material(c, 0.5) for c in ("#4f7a31", "#6c9642", "#355c28", "#86ab52", "#28491f")]
    for i in range(1500):
        at = (draw.uniform(-3.6, 3.6), draw.uniform(3.4, 6.5), draw.uniform(-1.6, 3.8))
        towards = (draw.uniform(-1, 1), draw.uniform(-1, 0.2), draw.uniform(-0.5, 1))
        leaf(draw.choice(greens), at, towards, draw.uniform(0.35, 0.9), draw.uniform(0.05, 0.13), 0.3, draw.uniform(-1, 1))
    for i in range(240):
        at = (draw.choice((-1, 1)) * draw.uniform(0.5, 2.4), draw.uniform(1.6, 2.3), draw.uniform(-0.7, -0.3))
        leaf(draw.choice(greens), at, (draw.uniform(-0.7, 0.7), draw.uniform(-0.5, 0.2), 1), draw.uniform(0.5, 1.0), 0.05, 0.35, draw.uniform(-1, 1))
    glow = material("#f6f4c4", emission=5)
    for i in range(90):
        ball(glow, (draw.uniform(-3, 3), draw.uniform(3.2, 4.4), draw.uniform(0.6, 3.2)), draw.uniform(0.006, 0.02))
    box(material("#cfdd9a", emission=0.6), (0, 7.5, 1.2), (16, 0.1, 12))
    light = (0.75, 0.5, -0.72)
    foliage(greens[0], (1, 0.1, 0.05), (-0.5, 0.3, 0), (3, 4), light, 1.6, 0.6, 2.9)
    sun(light, 3.4, 1.0, "#fff0cf")
    area((-2.5, -3.5, 3.2), (0, 0, 0.3), 3.5, 40)
    ambient("#e6f0dc", 0.45)


def beach():
    sand = plaster("#d8c096", 0.9, 7, "#cbb081")
    box(sand, (0, 1, -0.15), (30, 11, 0.3))
    draw = random.Random(5)
    for i in range(7):  # low dunes behind the product
        ball(sand, (draw.uniform(-3.5, 3.5), draw.uniform(2.6, 5), -1.42), 1.5)
    box(material("#f4f1e6", 0.5), (0, 7.4, -0.22), (60, 0.5, 0.3), (0, 0, 2))
    box(material("#4fb2bd", 0.25), (0, 12, -0.25), (60, 9, 0.3), (0, 0, 2))
    box(material("#2f87ab", 0.25), (0, 30, -0.25), (120, 28, 0.3))
    box(material("#b5d9ea", emission=0.55), (0, 46, 12), (160, 0.1, 60))
    light = (0.75, 0.5, -0.72)
    foliage(material("#60764a", 0.6), (1, 0.3, 0.05), (-1.9, 0.9, 0), (3, 4), light, 1.7, 0.7, 4.2)
    sun(light, 2.5, 1.0, "#fff1d6")
    area((-2.5, -3.5, 3.2), (0, 0, 0.3), 3.5, 25)
    ambient("#dceef7", 0.36)


def night():
    box(material("#0c0d14", 0.14), (0, 1, -0.15), (12, 9, 0.1))
    box(material("#15182a", 0.8), (0, 3.2, 2), (12, 0.1, 6))
    disc(material("#1b1d29", 0.2), (0, 0.05, -0.05), 0.68, 0.1)
    ring(material("#7d8cff", emission=9), (0, 1.25, 0.62), 0.8, 0.013, (90, 0, 0))
    ring(material("#ff6fb5", emission=5), (0, 1.5, 0.62), 1.0, 0.009, (90, 0, 0))
    for x, colour, height in ((-1.6, "#7d8cff", 2.6), (1.6, "#ff6fb5", 2.6), (-1.9, "#ff6fb5", 1.7), (1.9, "#7d8cff", 1.7)):
        disc(material(colour, emission=7), (x, 2.2, height / 2 - 0.1), 0.012, height, bevel=0)
    area((-2.4, -1.8, 2.8), (0, 0, 0.2), 1.2, 30, "#cdd5ff")
    area((3, 0.5, 2.2), (0, 0, 0.3), 1.0, 30, "#ff8fc6")
    ambient("#20243a", 0.35)


def festive():
    red, deep, gold = plaster("#a91d18", 0.05, 3), material("#861310", 0.5), material("#e2b15c", 0.3, 1)
    wall_with_arch(red, 1.25, 0.98, 0.75, floor=-0.3)
    sweep(material("#bf3126", 0.8), back=1.75, radius=0.02, depth=-0.3)
    ring(gold, (0, 1.22, 0.75), 1.0, 0.018, (90, 0, 0))
    disc(deep, (0, 0.1, -0.225), 0.84, 0.15)
    disc(gold, (0, 0.1, -0.16), 0.846, 0.014, bevel=0.003)
    disc(material("#b3261f", 0.5), (0, 0.05, -0.07), 0.62, 0.14)
    disc(gold, (0, 0.05, -0.02), 0.626, 0.012, bevel=0.003)
    paper = material("#e4d0b2", 0.6)
    for x, y, s, turn in ((0.98, 0.7, 0.46, 18), (1.3, 0.32, 0.28, -14), (-1.08, 0.66, 0.36, 24)):
        look = paper if x > 0 else deep
        box(look, (x, y, -0.3 + s / 2), (s, s, s), (0, 0, turn))
        box(gold, (x, y, -0.3 + s / 2), (s * 0.13, s * 1.015, s * 1.015), (0, 0, turn), 0.002)
        box(gold, (x, y, -0.3 + s / 2), (s * 1.015, s * 0.13, s * 1.015), (0, 0, turn), 0.002)
        for way in (-38, 38):
            ring(gold, (x + math.sin(math.radians(way)) * s * 0.16, y, -0.3 + s * 1.13), s * 0.13, s * 0.022, (90, way, turn))
    for x, y, r in ((-0.98, 0.05, 0.085), (-1.22, 0.2, 0.06), (0.95, -0.1, 0.06), (-1.4, 0.45, 0.1)):
        ball(gold, (x, y, -0.3 + r), r)
    draw = random.Random(4)
    for i in range(80):
        spot = (draw.uniform(-2.2, 2.2), draw.uniform(-1.3, 1.1), -0.297)
        box(draw.choice((gold, paper)), spot, (0.035, 0.018, 0.002), (0, 0, draw.uniform(0, 180)), 0)
    area((-2.8, -2.8, 3.8), (0, 0, 0.3), 1.6, 190, "#fff0dc")
    area((3.2, -2.8, 2.2), (0, 0.3, 0.4), 2.5, 45, "#ffe2d0")
    area((0, -0.2, 4.2), (0, 1.2, 0.4), 1.2, 30, "#ffe7c4")
    ambient("#ffe9dc", 0.42)


def company():
    """A table in a room in which somebody reads, too far away for a face."""
    table = wood("#c7a17a", "#946c49")
    for i in range(9):
        box(table, (0.31 * (i % 3) - 0.3, 0.95 - 0.42 * i, -0.05), (9, 0.416, 0.1), bevel=0.005)
    box(plaster("#cfc4b2", 0.05, 2), (0, 15, 3), (40, 0.1, 24))
    frame, glass = material("#f3ece0"), material("#fff1d8", emission=0.95)
    box(glass, (-3.9, 14.85, 4.4), (4.4, 0.1, 7.4))
    for x in (-6.1, -3.9, -1.7):
        box(frame, (x, 14.7, 4.4), (0.24, 0.1, 7.4))
    for z in (0.7, 3.2):
        box(frame, (-3.9, 14.7, z), (4.6, 0.1, 0.24))
    disc(frame, (-1.3, 13.6, -2.2), 0.62, 1.3)
    green = material("#6f8a55", 0.6)
    for i in range(26):
        leaf(green, (-1.3, 13.6, -1.7), (math.cos(i * 2.4) * 0.6, math.sin(i * 2.4) * 0.4, 1), 2.6 + 0.25 * (i % 5), 0.24, 0.35, i)
    cloth = material("#8f9c86", 0.9)
    box(cloth, (3.4, 12.6, -2.9), (6.6, 2.6, 1.7), bevel=0.35)
    box(cloth, (3.4, 13.7, -1.2), (6.6, 0.9, 3.4), bevel=0.4)
    box(material("#d39a5f", 0.9), (5.1, 12.8, -1.2), (1.7, 0.6, 1.5), (12, 10, 8), 0.25)
    somebody((2.3, 12.3, -2.0))
    area((-4, 4, 6), (1.5, 12, 0), 4, 1100, "#fff0da")
    area((-2.5, -3.5, 3.2), (0, 0, 0.3), 3.5, 60, "#fff4e6")
    sun((0.82, 0.72, -0.62), 1.0, 3, "#ffe3ba")
    ambient("#fff3e4", 0.42)


def somebody(seat):
    """Seated, turned a little aside, with a book."""
    x, y, z = seat
    skin, hair, knit, jeans = material("#e0ac88", 0.6), material("#4a3226", 0.5), material("#f0e6d6", 0.95), material("#5d7391", 0.9)
    limb(knit, (x, y, z + 0.1), (x, y + 0.15, z + 2.2), 0.82, 0.78)
    limb(knit, (x - 0.62, y, z + 2.1), (x + 0.62, y, z + 2.1), 0.46, 0.46)
    limb(skin, (x, y, z + 2.4), (x, y - 0.05, z + 3.0), 0.26, 0.26)
    ball(skin, (x - 0.03, y - 0.12, z + 3.4), 0.5)
    ball(hair, (x + 0.04, y + 0.04, z + 3.52), 0.58)
    limb(hair, (x + 0.1, y + 0.2, z + 3.4), (x + 0.25, y + 0.25, z + 2.5), 0.45, 0.3)
    for side in (-1, 1):
        limb(knit, (x + side * 0.92, y - 0.05, z + 2.0), (x + side * 1.1, y - 0.5, z + 0.95), 0.32, 0.27)
        limb(knit, (x + side * 1.1, y - 0.5, z + 0.95), (x + side * 0.42, y - 1.25, z + 1.35), 0.27, 0.2)
        ball(skin, (x + side * 0.34, y - 1.36, z + 1.42), 0.2)
        limb(jeans, (x + side * 0.4, y, z), (x + side * 0.55, y - 1.9, z + 0.15), 0.48, 0.38)
        limb(jeans, (x + side * 0.55, y - 1.9, z + 0.15), (x + side * 0.5, y - 1.8, z - 2.2), 0.38, 0.28)
    for way in (-14, 14):
        box(material("#c65a3c"), (x + way * 0.026, y - 1.5, z + 1.62), (0.74, 0.06, 1.0), (-20, 0, way), 0.01)
