"""Lamps, each aimed at a spot."""
import math

import bpy
from mathutils import Vector

from materials import linear


def area(location, aim, size, power, colour="#ffffff"):
    lamp = bpy.data.lights.new("area", "AREA")
    lamp.size, lamp.energy, lamp.color = size, power, linear(colour)[:3]
    holder = bpy.data.objects.new("area", lamp)
    bpy.context.scene.collection.objects.link(holder)
    holder.location = location
    holder.rotation_euler = (Vector(aim) - Vector(location)).to_track_quat("-Z", "Y").to_euler()
    return holder


def sun(direction, power, softness, colour="#fff1dc"):
    lamp = bpy.data.lights.new("sun", "SUN")
    lamp.energy, lamp.angle, lamp.color = power, math.radians(softness), linear(colour)[:3]
    holder = bpy.data.objects.new("sun", lamp)
    bpy.context.scene.collection.objects.link(holder)
    holder.rotation_euler = Vector(direction).to_track_quat("-Z", "Y").to_euler()


def ambient(colour, strength):
    scene = bpy.context.scene
    scene.world = bpy.data.worlds.new("world")
    scene.world.use_nodes = True
    background = scene.world.node_tree.nodes["Background"]
    background.inputs["Color"].default_value = linear(colour)
    background.inputs["Strength"].default_value = strength
