"""Renders the empty sets on which the stand-in backend places products.

    blender --background --python grounds.py -- podium 960 64 out.png

A set is built around a product one unit tall that stands on the origin, seen by a 70 mm lens from slightly above
and lit from the upper left, like the usual packshot.
"""
import math
import random
import sys
import bpy
from mathutils import Vector

name, size, samples, target = sys.argv[sys.argv.index("--") + 1 :][:4]
scene = bpy.context.scene
bpy.ops.wm.read_factory_settings(use_empty=True)
scene = bpy.context.scene


def linear(hex_colour):
    channels = [int(hex_colour[i : i + 2], 16) / 255 for i in (1, 3, 5)]
    return [c / 12.92 if c <= 0.04045 else ((c + 0.055) / 1.055) ** 2.4 for c in channels] + [1]


def material(colour, roughness=0.6, metallic=0.0, emission=0.0, translucent=False):
    made = bpy.data.materials.new(colour)
    made.use_nodes = True
    shader = made.node_tree.nodes["Principled BSDF"]
    shader.inputs["Base Color"].default_value = linear(colour)
    shader.inputs["Roughness"].default_value = roughness
    shader.inputs["Metallic"].default_value = metallic
    if emission:
        shader.inputs["Emission"].default_value = linear(colour)
        shader.inputs["Emission Strength"].default_value = emission
    if translucent:
        shader.inputs["Transmission"].default_value = 0.0
        shader.inputs["Subsurface"].default_value = 0.0
    return made


def put(look, location=(0, 0, 0), scale=(1, 1, 1), rotation=(0, 0, 0), bevel=0.0):
    body = bpy.context.object
    body.location, body.scale = location, scale
    body.rotation_euler = [math.radians(a) for a in rotation]
    body.data.materials.append(look)
    if bevel:
        bpy.ops.object.transform_apply(location=False, rotation=False, scale=True)
        edge = body.modifiers.new("bevel", "BEVEL")
        edge.width, edge.segments, edge.limit_method = bevel, 6, "ANGLE"
    for face in body.data.polygons:
        face.use_smooth = True
    body.data.use_auto_smooth = True
    return body


def box(look, location, size, rotation=(0, 0, 0), bevel=0.012):
    bpy.ops.mesh.primitive_cube_add(size=1)
    return put(look, location, size, rotation, bevel)


def disc(look, location, radius, height, rotation=(0, 0, 0), bevel=0.012):
    bpy.ops.mesh.primitive_cylinder_add(vertices=160, radius=1, depth=1)
    return put(look, location, (radius, radius, height), rotation, bevel)


def ball(look, location, radius):
    bpy.ops.mesh.primitive_uv_sphere_add(segments=64, ring_count=32, radius=1)
    return put(look, location, (radius,) * 3)


def ring(look, location, radius, thickness, rotation=(0, 0, 0)):
    bpy.ops.mesh.primitive_torus_add(major_radius=radius, minor_radius=thickness, major_segments=160, minor_segments=24)
    return put(look, location, rotation=rotation)


def mesh(look, points, faces, smooth=True):
    data = bpy.data.meshes.new("mesh")
    data.from_pydata(points, [], faces)
    body = bpy.data.objects.new("mesh", data)
    scene.collection.objects.link(body)
    data.materials.append(look)
    for face in data.polygons:
        face.use_smooth = smooth
    return body


def sweep(look, back=2.2, radius=0.9, height=6, depth=0.0):
    """Seamless paper: a floor that rises into the wall in one curve."""
    profile = [(-8, depth), (back - radius, depth)]
    profile += [
        (back - radius + radius * math.sin(a), depth + radius - radius * math.cos(a))
        for a in (math.pi / 2 * i / 24 for i in range(1, 25))
    ]
    profile.append((back, height))
    points = [(x, y, z) for y, z in profile for x in (-9, 9)]
    return mesh(look, points, [(2 * i, 2 * i + 1, 2 * i + 3, 2 * i + 2) for i in range(len(profile) - 1)])


def wall_with_arch(look, y, width, spring, thickness=0.35, floor=0.0):
    """A wall with a round-headed niche through which the inner wall shows."""
    opening = [(-width, floor - 0.5), (-width, spring)]
    opening += [(-width * math.cos(a), spring + width * math.sin(a)) for a in (math.pi * i / 60 for i in range(1, 60))]
    opening += [(width, spring), (width, floor - 0.5)]
    points, faces = [], []
    for x, z in opening:
        points += [(x, y, z), (x, y + thickness, z)]
    n = len(opening)
    faces += [(2 * i, 2 * i + 1, 2 * i + 3, 2 * i + 2) for i in range(n - 1)]
    reveal = mesh(look, points, faces)
    # the face of the wall, as strips from the opening outwards
    outer = [(-9, floor - 0.5), (-9, spring)] + [
        (-9 * math.cos(a), spring + 9 * math.sin(a)) for a in (math.pi * i / 60 for i in range(1, 60))
    ] + [(9, spring), (9, floor - 0.5)]
    points = [(x, y, z) for pair in zip(opening, outer) for x, z in pair]
    face = mesh(look, points, [(2 * i, 2 * i + 2, 2 * i + 3, 2 * i + 1) for i in range(n - 1)], smooth=False)
    return reveal, face


def area(location, aim, size, power, colour="#ffffff"):
    lamp = bpy.data.lights.new("area", "AREA")
    lamp.size, lamp.energy, lamp.color = size, power, linear(colour)[:3]
    holder = bpy.data.objects.new("area", lamp)
    scene.collection.objects.link(holder)
    holder.location = location
    holder.rotation_euler = (Vector(aim) - Vector(location)).to_track_quat("-Z", "Y").to_euler()
    return holder


def sun(direction, power, softness, colour="#fff1dc"):
    lamp = bpy.data.lights.new("sun", "SUN")
    lamp.energy, lamp.angle, lamp.color = power, math.radians(softness), linear(colour)[:3]
    holder = bpy.data.objects.new("sun", lamp)
    scene.collection.objects.link(holder)
    holder.rotation_euler = Vector(direction).to_track_quat("-Z", "Y").to_euler()


def ambient(colour, strength):
    scene.world = bpy.data.worlds.new("world")
    scene.world.use_nodes = True
    background = scene.world.node_tree.nodes["Background"]
    background.inputs["Color"].default_value = linear(colour)
    background.inputs["Strength"].default_value = strength


def leaf(look, root, direction, length, width, droop=0.25, roll=0.0):
    """A slender leaf from its root along a direction."""
    along = Vector(direction).normalized()
    side = along.cross(Vector((0, 0, 1))).normalized()
    up = side.cross(along)
    side = side * math.cos(roll) + up * math.sin(roll)
    points = []
    steps = 14
    for i in range(steps + 1):
        t = i / steps
        centre = Vector(root) + along * (length * t) - Vector((0, 0, droop * length * t * t))
        half = width * math.sin(math.pi * min(1, t * 0.92 + 0.04)) ** 0.8
        points += [centre - side * half, centre + side * half]
    return mesh(look, [tuple(p) for p in points], [(2 * i, 2 * i + 1, 2 * i + 3, 2 * i + 2) for i in range(steps)])


def frond(look, root, direction, length, pairs, leaf_length, seed, droop=0.2):
    """A palm-like branch: leaves in pairs along a stem."""
    draw = random.Random(seed)
    along = Vector(direction).normalized()
    side = along.cross(Vector((0, 0, 1))).normalized()
    up = side.cross(along)
    for i in range(pairs):
        t = (i + 1) / pairs
        at = Vector(root) + along * length * t - Vector((0, 0, droop * length * t * t))
        for sign in (-1, 1):
            spread = along * (0.55 + 0.3 * t) + side * sign * 0.9 + up * draw.uniform(-0.15, 0.25)
            reach = leaf_length * math.sin(math.pi * (0.18 + 0.72 * t)) * draw.uniform(0.85, 1.1)
            leaf(look, at, spread, reach, reach * 0.085, 0.18, draw.uniform(-0.6, 0.6))


def wood(light, dark, scale=1.0):
    made = bpy.data.materials.new("wood")
    made.use_nodes = True
    nodes, links = made.node_tree.nodes, made.node_tree.links
    shader = nodes["Principled BSDF"]
    place = nodes.new("ShaderNodeTexCoord")
    stretch = nodes.new("ShaderNodeMapping")
    stretch.inputs["Scale"].default_value = (0.55 * scale, 7 * scale, 7 * scale)
    links.new(place.outputs["Object"], stretch.inputs["Vector"])
    grain = nodes.new("ShaderNodeTexNoise")
    grain.inputs["Scale"].default_value, grain.inputs["Detail"].default_value = 2.2, 9
    grain.inputs["Roughness"].default_value, grain.inputs["Distortion"].default_value = 0.62, 0.5
    links.new(stretch.outputs["Vector"], grain.inputs["Vector"])
    colours = nodes.new("ShaderNodeValToRGB")
    colours.color_ramp.elements[0].position, colours.color_ramp.elements[0].color = 0.3, linear(dark)
    colours.color_ramp.elements[1].position, colours.color_ramp.elements[1].color = 0.68, linear(light)
    links.new(grain.outputs["Fac"], colours.inputs["Fac"])
    links.new(colours.outputs["Color"], shader.inputs["Base Color"])
    relief = nodes.new("ShaderNodeBump")
    relief.inputs["Strength"].default_value, relief.inputs["Distance"].default_value = 0.12, 0.02
    links.new(grain.outputs["Fac"], relief.inputs["Height"])
    links.new(relief.outputs["Normal"], shader.inputs["Normal"])
    shader.inputs["Roughness"].default_value = 0.42
    return made


def plaster(colour, strength=0.25, scale=5, speck=None):
    """Rough mineral surface; with `speck` also stone grains of another colour."""
    made = material(colour, 0.85)
    nodes, links = made.node_tree.nodes, made.node_tree.links
    shader = nodes["Principled BSDF"]
    place = nodes.new("ShaderNodeTexCoord")
    noise = nodes.new("ShaderNodeTexNoise")
    noise.inputs["Scale"].default_value, noise.inputs["Detail"].default_value = scale, 10
    links.new(place.outputs["Object"], noise.inputs["Vector"])
    relief = nodes.new("ShaderNodeBump")
    relief.inputs["Strength"].default_value, relief.inputs["Distance"].default_value = strength, 0.03
    links.new(noise.outputs["Fac"], relief.inputs["Height"])
    links.new(relief.outputs["Normal"], shader.inputs["Normal"])
    if speck:
        colours = nodes.new("ShaderNodeValToRGB")
        colours.color_ramp.elements[0].position, colours.color_ramp.elements[0].color = 0.36, linear(speck)
        colours.color_ramp.elements[1].position, colours.color_ramp.elements[1].color = 0.6, linear(colour)
        links.new(noise.outputs["Fac"], colours.inputs["Fac"])
        links.new(colours.outputs["Color"], shader.inputs["Base Color"])
    return made


# Where the camera stands
view = dict(distance=5.0, pitch=9, aim=0.56, fstop=0.32)


def foliage(look, towards, spot, seeds, light, length=1.9, leaf_length=0.85, away=3.2):
    """Palm branches outside the frame whose shadow falls on a spot."""
    ray = Vector(light).normalized()
    for i, seed in enumerate(seeds):
        root = Vector(spot) + Vector((0, 0, 0.62 * i)) - ray * away
        frond(look, root, Vector(towards) + Vector((0, 0, -0.35 * i)), length, 15, leaf_length, seed)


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
    view["fstop"] = 0.15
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

def turned(look, profile, segments=160, smooth_angle=35):
    """A body of rotation from (radius, height) points, lowest first."""
    points = [(r * math.cos(t), r * math.sin(t), z) for r, z in profile for t in (2 * math.pi * i / segments for i in range(segments))]
    faces = [
        (row * segments + i, row * segments + (i + 1) % segments, (row + 1) * segments + (i + 1) % segments, (row + 1) * segments + i)
        for row in range(len(profile) - 1)
        for i in range(segments)
    ]
    body = mesh(look, points, faces)
    body.data.use_auto_smooth, body.data.auto_smooth_angle = True, math.radians(smooth_angle)
    return body


def rounded(corners, radius=0.02, steps=6):
    """The profile with its inner corners rounded."""
    path = [corners[0]]
    for before, corner, after in zip(corners, corners[1:], corners[2:]):
        c = Vector(corner)
        start = c + (Vector(before) - c).normalized() * min(radius, (Vector(before) - c).length / 2)
        end = c + (Vector(after) - c).normalized() * min(radius, (Vector(after) - c).length / 2)
        for i in range(steps + 1):
            t = i / steps
            path.append(tuple(start * (1 - t) ** 2 + c * 2 * t * (1 - t) + end * t**2))
    return path + [corners[-1]]


# what takes on the colour that a request names is blue here
coloured = lambda roughness=0.42: material("#3f78b5", roughness)
pale = lambda roughness=0.5: material("#e9e5dc", roughness)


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


def packshot(form):
    """A product alone, without a ground, as large as the frame allows."""
    form()
    area((-2.6, -2.8, 3.0), (0, 0, 0.4), 2.2, 125, "#fff8ee")
    area((3.0, -2.2, 1.8), (0, 0, 0.4), 2.4, 42, "#eef3ff")
    area((0.4, 2.2, 2.6), (0, 0, 0.5), 1.6, 60)
    ambient("#ffffff", 0.4)
    view.update(distance=2.75, aim=0.46, fstop=8)
    scene.render.film_transparent = True
    scene.render.image_settings.color_mode = "RGBA"


sets = {"studio": studio, "podium": podium, "wood": wood_table, "garden": garden, "night": night, "festive": festive}
forms = {"bottle": bottle, "jar": jar, "tumbler": tumbler, "box": gift_box, "lamp": lamp, "vase": vase, "mug": mug}
if name in sets:
    sets[name]()
else:
    packshot(forms[name])

camera = bpy.data.cameras.new("camera")
holder = bpy.data.objects.new("camera", camera)
scene.collection.objects.link(holder)
pitch = math.radians(view["pitch"])
aim = Vector((0, 0, view["aim"]))
holder.location = aim + Vector((0, -math.cos(pitch), math.sin(pitch))) * view["distance"]
holder.rotation_euler = (aim - holder.location).to_track_quat("-Z", "Y").to_euler()
camera.lens, camera.sensor_width = 70, 36
camera.dof.use_dof, camera.dof.focus_distance, camera.dof.aperture_fstop = True, (Vector((0, -0.1, 0.2)) - holder.location).length, view["fstop"]
scene.camera = holder

render = scene.render
render.engine, render.resolution_x, render.resolution_y = "CYCLES", int(size), int(size)
render.threads_mode, render.threads = "FIXED", int(sys.argv[-1]) if sys.argv[-1].isdigit() else 4
scene.cycles.samples, scene.cycles.use_adaptive_sampling, scene.cycles.adaptive_threshold = int(samples), True, 0.01
scene.cycles.use_denoising = False
scene.cycles.max_bounces, scene.cycles.sample_clamp_indirect = 6, 4
scene.view_settings.view_transform = "Standard"
render.image_settings.file_format, render.filepath = "PNG", target
bpy.ops.render.render(write_still=True)

from bpy_extras.object_utils import world_to_camera_view
foot, head = (world_to_camera_view(scene, holder, Vector((0, 0, z))) for z in (0, 1))
print("GROUND", name, "foot", round(1 - foot.y, 4), "unit", round(head.y - foot.y, 4))
