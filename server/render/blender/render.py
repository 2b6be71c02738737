"""Renders the sets and products on which the stand-in backend draws, as they lie in `../stills`.

    blender --background --python render.py -- sets/podium

takes some minutes for a set. Needs Blender 3.4 and, for its Python, OpenCV (Debian: blender, python3-opencv).
"""
import math
import os
import sys
import tempfile

import bpy
import cv2
import numpy
from mathutils import Vector

folder = os.path.dirname(os.path.abspath(__file__))
sys.path.insert(0, folder)
bpy.ops.wm.read_factory_settings(use_empty=True)

import products
import sets
from lights import ambient, area

scene = bpy.context.scene


def look(distance, height, aperture):
    """A 70 mm lens a little above the product, like the usual packshot."""
    camera = bpy.data.cameras.new("camera")
    holder = bpy.data.objects.new("camera", camera)
    scene.collection.objects.link(holder)
    scene.camera = holder
    aim, pitch = Vector((0, 0, height)), math.radians(9)
    holder.location = aim + Vector((0, -math.cos(pitch), math.sin(pitch))) * distance
    holder.rotation_euler = (aim - holder.location).to_track_quat("-Z", "Y").to_euler()
    camera.lens, camera.sensor_width = 70, 36
    camera.dof.use_dof, camera.dof.aperture_fstop = True, aperture
    camera.dof.focus_distance = (Vector((0, -0.1, 0.2)) - holder.location).length


def render(size, samples):
    settings, cycles = scene.render, scene.cycles
    settings.engine, settings.resolution_x, settings.resolution_y = "CYCLES", size, size
    cycles.samples, cycles.use_adaptive_sampling, cycles.adaptive_threshold = samples, True, 0.01
    cycles.use_denoising, cycles.max_bounces, cycles.sample_clamp_indirect = False, 6, 4
    scene.view_settings.view_transform = "Standard"
    with tempfile.TemporaryDirectory() as place:
        settings.image_settings.file_format, settings.filepath = "PNG", os.path.join(place, "still.png")
        bpy.ops.render.render(write_still=True)
        return cv2.imread(settings.filepath, cv2.IMREAD_UNCHANGED)


def without_noise(picture, strength):
    colours = cv2.fastNlMeansDenoisingColored(picture[..., :3], None, strength, strength, 5, 15)
    return numpy.dstack([colours, picture[..., 3:]])


def render_set(build, aperture=0.32):
    build()
    look(distance=5.0, height=0.56, aperture=aperture)
    return without_noise(render(1600, 96), 6)[..., :3]


def render_product(build):
    """Alone, without a ground, and cropped."""
    build()
    area((-2.6, -2.8, 3.0), (0, 0, 0.4), 2.2, 125, "#fff8ee")
    area((3.0, -2.2, 1.8), (0, 0, 0.4), 2.4, 42, "#eef3ff")
    area((0.4, 2.2, 2.6), (0, 0, 0.5), 1.6, 60)
    ambient("#ffffff", 0.4)
    look(distance=2.75, height=0.46, aperture=8)
    scene.render.film_transparent, scene.render.image_settings.color_mode = True, "RGBA"
    picture = without_noise(render(1400, 128), 3)
    left, top, width, height = cv2.boundingRect(picture[..., 3])
    return picture[top : top + height, left : left + width]


stills = {
    "sets/studio": lambda: render_set(sets.studio),
    "sets/podium": lambda: render_set(sets.podium),
    "sets/wood": lambda: render_set(sets.wood_table),
    "sets/garden": lambda: render_set(sets.garden, aperture=0.15),
    "sets/beach": lambda: render_set(sets.beach),
    "sets/night": lambda: render_set(sets.night),
    "sets/company": lambda: render_set(sets.company),
    "sets/festive": lambda: render_set(sets.festive),
    "products/bottle": lambda: render_product(products.bottle),
    "products/jar": lambda: render_product(products.jar),
    "products/tumbler": lambda: render_product(products.tumbler),
    "products/box": lambda: render_product(products.gift_box),
    "products/lamp": lambda: render_product(products.lamp),
    "products/vase": lambda: render_product(products.vase),
    "products/mug": lambda: render_product(products.mug),
}
for name in sys.argv[sys.argv.index("--") + 1 :]:
    target = os.path.join(folder, "..", "stills", f"{name}.webp")
    cv2.imwrite(target, stills[name](), [cv2.IMWRITE_WEBP_QUALITY, 90])
