"""Surfaces, by their colour as screens show it."""
import bpy


def linear(hex_colour):
    channels = [int(hex_colour[i : i + 2], 16) / 255 for i in (1, 3, 5)]
    return [c / 12.92 if c <= 0.04045 else ((c + 0.055) / 1.055) ** 2.4 for c in channels] + [1]


def material(colour, roughness=0.6, metallic=0.0, emission=0.0):
    made = bpy.data.materials.new(colour)
    made.use_nodes = True
    shader = made.node_tree.nodes["Principled BSDF"]
    shader.inputs["Base Color"].default_value = linear(colour)
    shader.inputs["Roughness"].default_value = roughness
    shader.inputs["Metallic"].default_value = metallic
    if emission:
        shader.inputs["Emission"].default_value = linear(colour)
        shader.inputs["Emission Strength"].default_value = emission
    return made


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
