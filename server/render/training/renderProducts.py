"""Renders products, each with the shadow that it throws, of which train.py composes photos.

    blender --background --python renderProducts.py -- 1 1300      seed and number; half an hour

Needs Blender 3.4 and, for its Python, OpenCV (Debian: blender, python3-opencv).
"""
import math
import os
import random
import sys
import tempfile

import bpy
import cv2
import numpy
from mathutils import Vector

folder = os.path.dirname(os.path.abspath(__file__))
sys.path.insert(0, os.path.join(folder, "../blender"))
target = os.path.join(folder, "../../../.cache/training")

from lights import ambient, area, sun
from materials import material
from shapes import ball, box, disc, mesh, ring, rounded, turned

seed, count = map(int, sys.argv[sys.argv.index("--") + 1 :])
dice = random.Random(seed)
between, chance = dice.uniform, lambda share: dice.random() < share
edge = 160
scene = bpy.context.scene


def colour():
    hue, saturation, value = dice.choice((
        lambda: (between(0, 1), between(0, 0.12), between(0.8, 0.97)),  # pale
        lambda: (between(0, 1), between(0, 0.4), between(0.05, 0.3)),  # dark
        lambda: (between(0, 1), between(0, 0.15), between(0.25, 0.8)),
        lambda: (between(0.02, 0.14), between(0.25, 0.7), between(0.35, 0.9)),  # earthen
        lambda: (between(0, 1), between(0.3, 0.95), between(0.3, 0.95)),
    ))()
    sector, rest = divmod(hue * 6, 1)
    low, down, up = value * (1 - saturation), value * (1 - saturation * rest), value * (1 - saturation * (1 - rest))
    rgb = [(value, up, low), (down, value, low), (low, value, up), (low, down, value), (up, low, value), (value, low, down)]
    return "#" + "".join(f"{round(255 * part):02x}" for part in rgb[int(sector) % 6])


def surface():
    """Plain, or with a pattern in a second colour."""
    look = material(colour(), between(0.08, 0.9), float(chance(0.08)))
    if chance(0.65):
        return look
    nodes, links = look.node_tree.nodes, look.node_tree.links
    pattern = nodes.new("ShaderNodeTex" + dice.choice(("Wave", "Noise", "Voronoi", "Checker", "Magic")))
    pattern.inputs["Scale"].default_value = between(0.6, 12)
    place, ramp = nodes.new("ShaderNodeTexCoord"), nodes.new("ShaderNodeValToRGB")
    links.new(place.outputs["Object"], pattern.inputs["Vector"])
    links.new(pattern.outputs[1 if pattern.outputs[0].name == "Color" else 0], ramp.inputs["Fac"])
    stops = ramp.color_ramp
    stops.interpolation = dice.choice(("CONSTANT", "LINEAR"))
    stops.elements[0].color = nodes["Principled BSDF"].inputs["Base Color"].default_value
    stops.elements[1].position, stops.elements[1].color = between(0.35, 0.65), material(colour()).node_tree.nodes["Principled BSDF"].inputs["Base Color"].default_value
    links.new(ramp.outputs["Color"], nodes["Principled BSDF"].inputs["Base Color"])
    return look


def label(radius, low, high):
    """Paper around a round body, with a few lines of print."""
    def strip(look, reach, spread, low, high):
        angles = [math.radians(-90 - spread + spread * i / 15) for i in range(31)]
        points = [(reach * math.cos(t), reach * math.sin(t), z) for z in (low, high) for t in angles]
        mesh(look, points, [(i, i + 1, i + 32, i + 31) for i in range(30)])

    spread, height, ink = between(25, 180), high - low, material(colour())
    strip(surface(), radius * 1.004, spread, low, high)
    for _ in range(dice.randrange(5)):
        line = low + height * between(0.1, 0.85)
        strip(ink, radius * 1.008, min(50, spread) * between(0.2, 0.8), line, line + height * between(0.03, 0.15))


def handle(look, reach, height, side):
    thickness = between(0.008, 0.04)
    made = ring(look, (side * reach, 0, height * between(0.4, 0.65)), between(0.12, 0.3) * height, thickness, (90, 0, 0))
    made.scale = (between(0.6, 1.1), between(0.8, 1.3), 1)


def vessel(is_open=True):
    """A mug, bowl, vase, pot or candle, or else a bottle or jar with its lid, pump or dropper."""
    height, width, look = between(0.3, 1), between(0.1, 0.32), surface()
    radii = dice.choice((
        lambda: [1, 1, 1, 1],
        lambda: [between(0.7, 0.9), 0.85, 0.95, 1],
        lambda: [between(0.4, 1) for _ in range(4)],
        lambda: [1, 1, between(0.7, 1), between(0.2, 0.45)],
    ))()
    outside = [(0, 0)] + [(width * radius, height * row / 3) for row, radius in enumerate(radii)]
    mouth = outside[-1][0]
    if is_open:
        turned(look, rounded(outside + [(mouth * 0.92, height), (mouth * 0.9, height * 0.15), (0, height * 0.15)], between(0.003, 0.08)))
        if chance(0.4):
            disc(surface(), (0, 0, height * between(0.5, 0.97)), mouth * 0.9, 0.01)
    else:
        turned(look, rounded(outside + [(0, height)], between(0.003, 0.08)))
        top = height
        for _ in range(dice.choice((1, 1, 2, 3, 4))):
            rise, wider = between(0.02, 0.22), max(0.02, mouth * between(0.2, 1.08))
            turned(surface(), rounded([(0, top), (wider, top), (wider * between(0.5, 1), top + rise), (0, top + rise)], 0.02))
            top += rise
        if chance(0.35):
            reach = between(0.05, 0.2)
            box(surface(), (0, -reach / 2, top), (0.04, reach, 0.03), (0, 0, 90 * dice.randrange(4)))
    if radii[1] == 1 and chance(0.6):
        low = between(0.05, 0.25) * height
        label(width, low, low + between(0.05, 0.06 + 0.3 * (radii[2] == 1)) * height)
    for side in dice.choice(((), (), (1,), (-1,), (1, -1))) if is_open else ():
        handle(look if chance(0.8) else surface(), width * radii[1], height, side)


def bottle():
    vessel(is_open=False)
    if chance(0.3):  # to carry it by
        top = max(part.bound_box[6][2] * part.scale[2] + part.location.z for part in scene.objects)
        loop = ring(surface(), (0, 0, top), between(0.04, 0.16), between(0.006, 0.03), (90, 0, between(-60, 60)))
        loop.scale = (1, between(0.6, 1.4), 1)


def carton():
    size, turn = [between(0.2, 0.8) for _ in range(3)], between(-60, 60)
    box(surface(), (0, 0, size[2] / 2), size, (0, 0, turn), between(0.002, 0.05))
    for _ in range(dice.randrange(3)):  # a lid or bands
        low = between(0.1, 0.9)
        box(surface(), (0, 0, size[2] * low), (size[0] * 1.01, size[1] * 1.01, size[2] * between(0.02, 0.2)), (0, 0, turn), 0.002)


def bag():
    width, height, depth, look = between(0.5, 1), between(0.35, 0.9), between(0.12, 0.35), surface()
    body = box(look, (0, 0, height / 2), (width, depth, height), bevel=between(0.01, 0.06))
    for corner in body.data.vertices:
        if corner.co.z > 0:
            corner.co.x, corner.co.y = corner.co.x * 0.8, corner.co.y * between(0.3, 0.7)
    for y in (-0.04, 0.05):
        strap = ring(look if chance(0.7) else surface(), (0, y, height), width * between(0.18, 0.32), between(0.008, 0.022), (90, 0, 0))
        strap.scale = (1, between(0.7, 1.5), 1)
    box(surface(), (0, -depth / 2, height * between(0.4, 0.7)), (width * between(0.1, 0.8), 0.02, height * between(0.08, 0.4)))


def lamp():
    height, stem, look = between(0.5, 1), between(0.008, 0.04), surface()
    disc(look, (0, 0, 0.02), between(0.1, 0.28), 0.04)
    disc(look, (0, 0, height / 2), stem, height)
    rim, top = between(0.15, 0.4), between(0.03, 0.3)
    turned(surface(), [(rim, height * between(0.55, 0.75)), (top, height), (0, height)])


def dish():
    radius, height = between(0.35, 0.5), between(0.02, 0.35)
    foot = radius * between(0.3, 0.8)
    turned(surface(), rounded([(0, 0), (foot, 0), (radius, height), (radius * 0.97, height), (foot * 0.95, height * 0.15), (0, height * 0.15)], 0.05))
    for _ in range(dice.randrange(5)):
        size = between(0.03, 0.12)
        ball(surface(), (between(-0.5, 0.5) * foot, between(-0.5, 0.5) * foot, height * 0.15 + size * 0.8), size)
    if chance(0.3):
        length = between(0.2, 0.7)
        box(surface(), (radius + length / 2 - 0.02, 0, height * 0.9), (length, between(0.03, 0.1), between(0.015, 0.05)))


def toy():
    """Soft lumps, as of a figure, a cushion or a shoe."""
    look = surface()
    ball(look, (0, 0, 0.25), 0.3).scale = (between(0.25, 0.5), between(0.2, 0.35), 0.25)
    for _ in range(dice.randrange(1, 7)):
        size = between(0.04, 0.2)
        lump = ball(look if chance(0.6) else surface(), (between(-0.3, 0.3), between(-0.2, 0.1), between(0.15, 0.5)), size)
        lump.scale = [size * between(0.6, 1.6) for _ in range(3)]


def device():
    width, depth, height = between(0.3, 1), between(0.02, 0.5), between(0.2, 0.8)
    turn = between(-35, 35)
    box(surface(), (0, 0, height / 2), (width, depth, height), (0, 0, turn), between(0.005, 0.09))
    facing = Vector((math.sin(math.radians(turn)), -math.cos(math.radians(turn)), 0))
    aside = Vector((-facing.y, facing.x, 0))
    box(surface(), facing * depth / 2 + Vector((0, 0, height * 0.55)), (width * 0.85, 0.01, height * between(0.3, 0.8)), (0, 0, turn), 0.004)
    for _ in range(dice.randrange(5)):
        at = facing * depth / 2 + aside * width * between(-0.4, 0.4) + Vector((0, 0, height * between(0.1, 0.9)))
        disc(surface(), at, between(0.01, 0.09), 0.04, (90, 0, turn), 0.004)


def headphones():
    look, reach = surface(), between(0.25, 0.34)
    ring(look, (0, 0, 0.4), reach, between(0.01, 0.035), (90, 0, 0)).scale = (1, between(1, 1.3), 1)
    for side in (-1, 1):
        pad = between(0.12, 0.17)
        disc(surface(), (side * reach, 0, 0.18), pad, 0.12, (0, 90, between(-30, 30)), 0.03)


def raise_on_feet():
    corners = [part.matrix_world @ Vector(corner) for part in scene.objects for corner in part.bound_box]
    width, depth = [max(abs(corner[axis]) for corner in corners) * between(0.35, 0.75) for axis in (0, 1)]
    rise, thickness, look = between(0.03, 0.35), between(0.01, 0.05), surface()
    for part in scene.objects:
        part.location.z += rise
    for x, y in ((-1, -1), (1, -1), (1, 1), (-1, 1)):
        disc(look, (x * width * 0.7, y * depth * 0.7, rise / 2 + 0.01), thickness, rise + 0.02, bevel=0)


# The commonest products come most often.
products = [vessel] * 6 + [bottle] * 6 + [carton] * 3 + [bag, bag, lamp, dish, dish, toy, toy, device, device, headphones]


def light():
    ambient("#ffffff", between(0.15, 1))
    for _ in range(dice.randrange(1, 4)):
        way, rise, distance = between(0, 2 * math.pi), between(0.5, 3), between(1.5, 3)
        area((math.cos(way) * distance, math.sin(way) * distance, rise), (0, 0, 0.3), between(0.1, 2.5), between(10, 110))
    if chance(0.3):
        sun((between(-1, 1), between(-0.5, 1), between(-1.2, -0.4)), between(1, 4), between(0.5, 8))


def look_at(size, height):
    """The product takes more than half of the picture; the rest is for its shadow."""
    camera = bpy.data.cameras.new("camera")
    holder = scene.camera = bpy.data.objects.new("camera", camera)
    scene.collection.objects.link(holder)
    aim, pitch = Vector((0, 0, height / 2)), math.radians(between(2, 50))
    holder.location = aim + Vector((0, -math.cos(pitch), math.sin(pitch))) * between(2.6, 4)
    holder.rotation_euler = (aim - holder.location).to_track_quat("-Z", "Y").to_euler()
    camera.lens = 36 * (holder.location - aim).length / (size * between(1.65, 1.9))


def render(samples, bounces):
    scene.cycles.samples, scene.cycles.max_bounces, scene.cycles.use_denoising = samples, bounces, False
    scene.render.filepath = os.path.join(scratch, "product.png")
    bpy.ops.render.render(write_still=True)
    return cv2.imread(scene.render.filepath, cv2.IMREAD_UNCHANGED)


def photograph():
    """Red, green and blue, the cover of product and shadow, and that of the product alone."""
    bpy.ops.wm.read_factory_settings(use_empty=True)
    global scene
    scene = bpy.context.scene
    settings = scene.render
    settings.engine, settings.resolution_x, settings.resolution_y = "CYCLES", edge, edge
    settings.film_transparent, settings.image_settings.color_mode = True, "RGBA"
    settings.threads_mode, settings.threads = "FIXED", 1
    scene.view_settings.view_transform = "Standard"
    dice.choice(products)()
    if chance(0.12):
        bpy.context.view_layer.update()
        raise_on_feet()
    turn = bpy.data.objects.new("turn", None)
    scene.collection.objects.link(turn)
    for part in scene.objects:
        if part != turn:
            part.parent = turn
    turn.rotation_euler.z = math.radians(between(-40, 40))
    bpy.context.view_layer.update()
    corners = [part.matrix_world @ Vector(corner) for part in scene.objects if part.type == "MESH" for corner in part.bound_box]
    height = max(corner.z for corner in corners)
    width = 2 * max(abs(corner.x) for corner in corners)
    light()
    look_at(max(width, height), height)
    alone = render(8, 0)[..., 3]
    ground = material("#b0b0b0")
    floors = [box(ground, (0, 0, -0.05), (20, 20, 0.1))]
    if chance(0.25):
        floors.append(box(ground, (0, between(0.5, 1.5), 5), (20, 0.1, 10)))
    for floor in floors:
        floor.is_shadow_catcher = True
    picture = render(28, 3)[..., [2, 1, 0, 3]]
    is_ground = cv2.dilate(alone, numpy.ones((5, 5))) == 0
    picture[is_ground, 3] = cv2.medianBlur(picture[..., 3], 5)[is_ground]
    return numpy.dstack([picture, alone])


os.makedirs(target, exist_ok=True)
with tempfile.TemporaryDirectory() as scratch, open(os.path.join(target, f"rendered-{seed}.bin"), "wb") as file:
    for _ in range(count):
        file.write(photograph().tobytes())
