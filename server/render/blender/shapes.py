"""Bodies in a scene; lengths are in product heights, angles in degrees."""
import math
import random

import bpy
from mathutils import Vector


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
    bpy.context.scene.collection.objects.link(body)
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


def foliage(look, towards, spot, seeds, light, length=1.9, leaf_length=0.85, away=3.2):
    """Palm branches outside the frame whose shadow falls on a spot."""
    ray = Vector(light).normalized()
    for i, seed in enumerate(seeds):
        root = Vector(spot) + Vector((0, 0, 0.62 * i)) - ray * away
        frond(look, root, Vector(towards) + Vector((0, 0, -0.35 * i)), length, 15, leaf_length, seed)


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


def limb(look, start, end, thick, thin):
    """A rounded body from one joint to the next."""
    start, end = Vector(start), Vector(end)
    length = (end - start).length
    round_off = [(math.sin(a), math.cos(a)) for a in (math.pi / 2 * i / 10 for i in range(11))]
    profile = [(max(0.001, thick * s), -thick * c) for s, c in round_off]
    profile += [(max(0.001, thin * s), length + thin * c) for s, c in reversed(round_off)]
    body = turned(look, profile, 48, 180)
    body.location = start
    body.rotation_euler = (end - start).to_track_quat("Z", "Y").to_euler()
    return body
