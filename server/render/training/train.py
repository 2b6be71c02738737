"""Teaches the network of `../judgePixels.ts` what belongs to a product, and writes `../judgePixels.json`.

    node drawSamples.mjs                      takes a minute, once
    python train.py 45                        for so many minutes; Python 3.11 with jax and numpy
    python train.py 10 ../judgePixels.json    goes on from these weights
"""
import base64
import json
import sys
import time
from pathlib import Path

import jax
import jax.numpy as jnp
import numpy as np
from jax import lax, random
from jax.scipy.ndimage import map_coordinates

folder = Path(__file__).resolve().parent
edge = 128
batch = 40
ys, xs = jnp.meshgrid(jnp.arange(edge) / edge, jnp.arange(edge) / edge, indexing="ij")

# Each layer's kernel, inputs and outputs.
layers = {
    "a0": (1, 64, 48), "a1": (3, 48, 48),
    "b0": (3, 48, 64), "b1": (3, 64, 64),
    "c0": (3, 64, 64), "c1": (3, 64, 64), "c2": (3, 64, 64), "g": (1, 64, 64),
    "ub": (1, 64, 64), "b2": (3, 64, 64),
    "ua": (1, 64, 48), "a2": (3, 48, 48), "out": (1, 48, 16),
}
# `g` sees one place of each photo, and the answer needs a scale of its own.
normalised = layers.keys() - {"g", "out"}


# Photos


def dice(key):
    keys = iter(random.split(key, 32))
    return lambda low, high, shape=(): random.uniform(next(keys), shape, minval=low, maxval=high)


def blur(image, radius):
    steps = jnp.arange(edge)
    kernel = jnp.exp(-((steps[:, None] - steps) ** 2) / (2 * jnp.maximum(radius, 0.05) ** 2))
    kernel /= kernel.sum(1, keepdims=True)
    return jnp.einsum("yj,xi,jic->yxc", kernel, kernel, image)


def place(image, centre, foot, width, height):
    scale, corner = jnp.stack([height, width]), jnp.stack([foot - height, centre - width / 2])
    return jax.image.scale_and_translate(image, image.shape, (0, 1), scale, corner * edge, "linear")


def lay(image, thing):
    return image * (1 - thing[..., 3:]) + thing[..., :3]


def shade(key, outline, centre, foot, width, height):
    """How much light reaches the ground: a shadow lies on it or on the wall behind, and below the foot it is dark."""
    between = dice(key)
    lies = between(0, 1) < 0.7
    length = jnp.where(lies, between(0.06, 0.5), 1)
    lean = jnp.where(lies, between(-0.8, 0.8), 0)
    aside = jnp.where(lies, 0, between(-0.06, 0.06))
    shadow = place(outline, centre + aside, foot + between(0, 0.03), width, height * length)
    slant = lean * jnp.maximum(0, foot - ys) / length
    shadow = map_coordinates(shadow[..., 0], [ys * edge, (xs - slant) * edge], 1)[..., None]
    shadow = blur(shadow, jnp.exp(between(-0.7, 2))) * between(0, 0.65)
    across, down = (xs - centre) / (width * between(0.25, 0.5)), (ys - foot + 0.012) / between(0.012, 0.05)
    contact = jnp.exp(-(across**4) - down**2)[..., None] * between(0, 0.75)
    return (1 - shadow) * (1 - contact)


def light(key, product, ground):
    """The product in uneven light, and sometimes nearly in the colour of its ground."""
    between = dice(key)
    slope = 1 + between(-0.5, 0.5) * (xs - 0.5) + between(-0.5, 0.5) * (ys - 0.5)
    colour, cover = product[..., :3] * jnp.exp(between(-0.15, 0.15, (3,))) * slope[..., None], product[..., 3:]
    likeness = jnp.where(between(0, 1) < 0.15, between(0.3, 0.75), 0)
    likened = ground.mean((0, 1)) * (0.75 * cover + 0.5 * colour.mean(-1, keepdims=True))
    colour += likeness * (likened - colour)
    return jnp.concatenate([jnp.minimum(colour, cover), cover], -1)


def expose(key, photo):
    between = dice(key)
    photo = jnp.clip(blur(photo, between(0.1, 0.8)), 0, 1) ** jnp.exp(between(-0.25, 0.25))
    photo *= between(0.75, 1.12) * jnp.exp(between(-0.06, 0.06, (3,)))
    return jnp.clip(photo + between(-1, 1, photo.shape) * between(0, 0.04), 0, 1)


def compose(key, product, other, ground):
    """A photo of the product, and which of its pixels show it."""
    between = dice(key)
    shade_key, light_key, expose_key = random.split(random.fold_in(key, 1), 3)
    product, other, ground = product / 255, other / 255, ground / 255
    product, other = (jnp.concatenate([it[..., :3] * it[..., 3:], it[..., 3:]], -1) for it in (product, other))
    product = jnp.where(between(0, 1) < 0.5, product[:, ::-1], product)

    size, stretch = between(0.38, 0.95), jnp.exp(between(-0.16, 0.16))
    width, height = size * stretch, size / stretch
    centre = 0.5 + between(-1, 1) * (0.03 + 0.22 * (1 - size))
    foot = jnp.minimum(0.985, 0.52 + height / 2 + between(-0.08, 0.3) * (1 - size))
    placed = place(product, centre, foot, width, height)

    # A smaller thing behind, often cut by the border.
    small, side = between(0.12, 0.36), jnp.where(between(0, 1) < 0.5, between(-0.05, 0.14), between(0.86, 1.05))
    behind = blur(place(other, side, between(0.25, 0.95), small, small), between(0, 2))
    photo = lay(ground, behind * (between(0, 1) < 0.3))
    photo *= shade(shade_key, product[..., 3:], centre, foot, width, height)
    # Glossy grounds mirror a little.
    gloss = jnp.where(between(0, 1) < 0.15, between(0.05, 0.3), 0)
    photo = lay(photo, place(product[::-1], centre, foot + height, width, height) * gloss)
    photo = lay(photo, light(light_key, placed, ground))
    return expose(expose_key, photo), placed[..., 3] > 0.5


def read_samples(name, channels):
    return np.fromfile(folder / "../../../.cache/training" / name, np.uint8).reshape(-1, edge, edge, channels)


rng = np.random.default_rng()
products, grounds = read_samples("products.bin", 4), read_samples("grounds.bin", 3)
compose_all = jax.jit(jax.vmap(compose))


def take_photos():
    some = [samples[rng.integers(len(samples), size=batch)] for samples in (products, products, grounds)]
    return compose_all(random.split(random.key(rng.integers(2**31)), batch), *some)


# Network


def judge(weights, photos, normalise=True):
    """Log odds for each pixel, and the mean and variance of what each layer gave."""
    given = {}

    def layer(name, x, step=1):
        kernel, gain, bias = weights[name]
        reach = kernel.shape[0] // 2
        order = ("NHWC", "HWIO", "NHWC")
        y = lax.conv_general_dilated(x, kernel, (step, step), [(reach, reach)] * 2, dimension_numbers=order)
        mean, variance = given[name] = y.mean((0, 1, 2)), y.var((0, 1, 2)) + 1e-4
        if normalise and name in normalised:
            y = (y - mean) / jnp.sqrt(variance) * gain
        return y + bias

    def enlarge(x):
        return x.repeat(2, 1).repeat(2, 2)

    relu, count = jax.nn.relu, len(photos)
    offset = jnp.broadcast_to(4 * ((xs - 0.5) ** 2 + (ys - 0.5) ** 2)[..., None], (count, edge, edge, 1))
    blocks = jnp.concatenate([photos * 2 - 1, offset], -1).reshape(count, 32, 4, 32, 4, 4)
    blocks = blocks.transpose(0, 1, 3, 2, 4, 5).reshape(count, 32, 32, 64)
    fine = relu(layer("a1", relu(layer("a0", blocks))))
    middle = relu(layer("b1", relu(layer("b0", fine, 2))))
    coarse = relu(layer("c2", relu(layer("c1", relu(layer("c0", middle, 2))))))
    coarse += relu(layer("g", coarse.mean((1, 2), keepdims=True)))
    middle = relu(layer("b2", middle + enlarge(layer("ub", coarse))))
    fine = relu(layer("a2", fine + enlarge(layer("ua", middle))))
    answer = layer("out", fine).reshape(count, 32, 32, 4, 4)
    return answer.transpose(0, 1, 3, 2, 4).reshape(count, edge, edge), given


def loss(weights, photos, truth):
    odds, _ = judge(weights, photos)
    wrong = (jax.nn.softplus(odds) - odds * truth).mean()
    sure = jax.nn.sigmoid(odds)
    overlap = (sure * truth).sum((1, 2)) / (sure + truth - sure * truth).sum((1, 2))
    return 2 * wrong + 0.5 * (1 - overlap.mean())


@jax.jit
def learn(state, photos, truth, pace, step):
    """A step of Adam."""
    weights, drift, spread = state
    error, slope = jax.value_and_grad(loss)(weights, photos, truth)
    drift = jax.tree.map(lambda old, new: 0.9 * old + 0.1 * new, drift, slope)
    spread = jax.tree.map(lambda old, new: 0.99 * old + 0.01 * new**2, spread, slope)
    pace = pace * jnp.sqrt(1 - 0.99**step) / (1 - 0.9**step)
    weights = jax.tree.map(lambda w, d, s: w - pace * d / (jnp.sqrt(s) + 1e-8), weights, drift, spread)
    return (weights, drift, spread), error


# Weights


def draw_weights():
    return {
        name: (rng.normal(0, (2 / (k * k * i)) ** 0.5, (k, k, i, o)).astype("f"), np.ones(o, "f"), np.zeros(o, "f"))
        for name, (k, i, o) in layers.items()
    }


def measure(weights, normalise=True):
    """What the layers give on average: their means and variances."""
    given = [jax.jit(judge, static_argnums=2)(weights, take_photos()[0], normalise)[1] for _ in range(20)]
    return jax.tree.map(lambda *values: np.mean(values, 0), *given)


def read_weights(path):
    """Stored weights contain the normalisation, which learning needs apart."""
    weights = {}
    for name, layer in json.loads(Path(path).read_text()).items():
        size, inputs, outputs = layers[name]
        kernel = np.frombuffer(base64.b64decode(layer["weights"]), np.int8).reshape(size, size, inputs, outputs)
        scales, bias = np.array(layer["scales"], "f"), np.array(layer["biases"], "f")
        weights[name] = kernel * scales, np.ones_like(bias), bias
    given = measure(weights, normalise=False)
    for name in normalised:
        (kernel, _, bias), (mean, variance) = weights[name], given[name]
        weights[name] = kernel, np.sqrt(variance), bias + mean
    return weights


def write_weights(weights):
    given, stored = measure(weights), {}
    for name, (kernel, gain, bias) in weights.items():
        if name in normalised:
            mean, variance = given[name]
            gain = gain / np.sqrt(variance)
            kernel, bias = kernel * gain, bias - mean * gain
        scales = np.abs(kernel).max((0, 1, 2)) / 127 + 1e-12
        stored[name] = {
            "kernel": kernel.shape[0],
            "inputs": kernel.shape[2],
            "scales": [float(f"{scale:.4g}") for scale in scales],
            "biases": [float(f"{value:.4g}") for value in bias],
            "weights": base64.b64encode(np.round(kernel / scales).astype(np.int8).tobytes()).decode(),
        }
    (folder / "../judgePixels.json").write_text(json.dumps(stored, separators=(",", ":")))


minutes, start = float(sys.argv[1]), sys.argv[2:]
weights, pace = (read_weights(start[0]), 1.6e-3) if start else (draw_weights(), 4e-3)
nothing = jax.tree.map(np.zeros_like, weights)
state, step, errors, began = (weights, nothing, nothing), 0, [], time.time()
while (passed := (time.time() - began) / 60 / minutes) < 1:
    step += 1
    slowed = pace * min(1, step / 25) * max(0.01, np.cos(passed * np.pi / 2) ** 1.5)
    state, error = learn(state, *take_photos(), slowed, step)
    errors.append(float(error))
    if step % 20 == 0:
        print(f"{passed:4.0%}  loss {np.mean(errors[-20:]):.3f}", flush=True)
write_weights(jax.tree.map(np.asarray, state[0]))
