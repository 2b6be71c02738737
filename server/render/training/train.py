"""Teaches the network of `../judgePixels.ts` what belongs to a product, and writes `../judgePixels.json`.

    node drawGrounds.mjs
    blender --background --python renderProducts.py -- 1 1300     and so on, with other seeds
    python train.py 45                                            for so many minutes; Python 3.11 with torch and numpy
    python train.py 20 on                                         goes on from the weights that are there
"""
import base64
import json
import math
import random
import sys
import time
from collections import deque
from pathlib import Path

import numpy as np
import torch
from torch import nn
from torch.nn import functional as F

folder = Path(__file__).resolve().parent
samples = folder / "../../../.cache/training"
edge, batch = 128, 40
torch.set_num_threads(2)


# Photos


def read_samples(name, size, channels):
    files = sorted(samples.glob(name))
    data = np.concatenate([np.fromfile(file, np.uint8) for file in files])
    data = data[: len(data) // (size * size * channels) * size * size * channels]
    return torch.from_numpy(data.reshape(-1, size, size, channels)).permute(0, 3, 1, 2).contiguous()


def between(low, high):
    """One number for each photo."""
    return low + (high - low) * torch.rand(batch, 1, 1, 1)


def chance(share):
    return (torch.rand(batch, 1, 1, 1) < share).float()


def pick(things):
    return torch.randint(len(things), (batch,))


grounds = read_samples("grounds.bin", edge, 3)
rendered = read_samples("rendered-*.bin", 160, 5)
rendered = rendered[(rendered[:, 4] > 127).sum((1, 2)) > 600]


def span(line):
    """Where the product begins and ends across the picture or down, from -1 to 1."""
    first, last = line.float().argmax(1), 160 - line.flip(1).float().argmax(1)
    return torch.stack([first, last], 1) / 80 - 1


across, down = span((rendered[:, 4] > 127).any(1)), span((rendered[:, 4] > 127).any(2))


def layers(picture):
    """The light that comes from the product, its cover, and the shadow beside it, which fades out before it is cut off."""
    colour, both, cover = (picture / 255).split([3, 1, 1])
    ends = torch.linspace(-1, 1, 160).abs()
    fade = ((1 - torch.maximum(ends[:, None], ends)) * 6).clamp(max=1)
    shadow = ((both - cover) / (1.001 - cover)).clamp(0, 1) * fade
    return torch.cat([colour * both * (cover > 0), cover, shadow]).mul(255).round().to(torch.uint8)


products = torch.stack([layers(picture) for picture in rendered])
ys, xs = torch.meshgrid(*[(torch.arange(edge) + 0.5) / edge] * 2, indexing="ij")


def place(chosen, centre, foot, width, height, turn=0.0):
    """The layers of products where they are to stand in the photo."""
    (left, right), (top, bottom) = across[chosen].T.reshape(2, -1, 1, 1), down[chosen].T.reshape(2, -1, 1, 1)
    x, y = (xs - centre[:, 0]) / width[:, 0], (ys - foot[:, 0]) / height[:, 0]
    x = x + turn * (y + 0.5)
    grid = torch.stack([(left + right) / 2 + x * (right - left), bottom + y * (bottom - top)], -1)
    return F.grid_sample(products[chosen] / 255, grid, align_corners=False).split([3, 1, 1], 1)


def soften(image, share):
    near = F.avg_pool2d(image, 3, 1, 1, count_include_pad=False)
    return image + share * (near - image)


def hide_part(colour, cover, ground):
    """Gives one part, as a lid or a handle, nearly the colour of the ground; its light and shade remain."""
    own = colour / cover.clamp(min=0.05)
    chosen = torch.multinomial((cover > 0.9).flatten(1) + 1e-6, 1)
    model = own.flatten(2).gather(2, chosen[:, None].expand(-1, 3, -1))[..., None]
    part = (-((own - model) ** 2).sum(1, keepdim=True) / 0.02).exp() * cover
    light = (own.mean(1, keepdim=True) / model.mean(1, keepdim=True).clamp(min=0.05)).clamp(0.4, 1.6)
    alike = part * chance(0.35) * between(0.5, 0.97)
    return colour + alike * (ground.flip(2).roll(1, 3) * light * between(0.85, 1.15) * cover - colour)


def take_photos():
    """Photos of products, and how much of each pixel shows them."""
    ground = grounds[pick(grounds)] / 255
    ground = torch.where(chance(0.5) > 0, ground, ground.flip(3))
    darkness = between(0.3, 1.6)

    small, side = between(0.12, 0.4), torch.where(chance(0.5) > 0, between(-0.05, 0.14), between(0.86, 1.05))
    colour, cover, shadow = place(pick(products), side, between(0.25, 0.95), small, small * between(0.8, 1.6))
    is_there, far = chance(0.3), between(0, 1)
    cover, shadow = soften(cover, far) * is_there, shadow * is_there
    photo = ground * (1 - shadow) ** darkness * (1 - cover) + soften(colour, far) * is_there

    # A whole photo, or as the second look crops it: with even margins, whatever the product's form.
    chosen = pick(products)
    wide = (across[chosen] @ torch.tensor([-1.0, 1]) / (down[chosen] @ torch.tensor([-1.0, 1]))).reshape(-1, 1, 1, 1)
    form = torch.where(chance(0.6) > 0, between(0.85, 1.18), wide * between(0.7, 1.4))
    size = between(0.4, 0.88)
    width, height = size * form.clamp(max=1), size / form.clamp(min=1)
    centre = 0.5 + between(-0.5, 0.5) * (1 - width) * 0.7
    foot = (0.5 + height / 2 + between(-0.5, 0.5) * (1 - height) * 0.8).clamp(max=0.985)
    colour, cover, shadow = place(chosen, centre, foot, width, height, between(-0.05, 0.05)[:, 0])
    photo = photo * (1 - shadow) ** darkness

    gloss = chance(0.15) * between(0.05, 0.3)  # some grounds mirror a little
    mirrored = place(chosen, centre, foot, width, -height)
    photo = photo * (1 - mirrored[1] * gloss) + mirrored[0] * gloss

    # The product in another colour and light, and sometimes nearly in the colour of its ground.
    colour = colour[:, torch.randperm(3)] * torch.exp(torch.rand(batch, 3, 1, 1) * 0.4 - 0.2) * between(0.7, 1.3)
    alike = chance(0.2) * between(0.3, 0.8)
    bright = colour.mean(1, keepdim=True)
    colour = colour + alike * (ground.mean((2, 3), keepdim=True) * (0.7 * cover + 0.5 * bright) - colour)
    colour = hide_part(colour, cover, ground)
    photo = photo * (1 - cover) + torch.minimum(colour, cover)

    # Now and then something outside throws its shadow on everything.
    photo = photo * (1 - cover.roll(1, 0).flip(2) * chance(0.25) * between(0.1, 0.55))
    slope = 1 + between(-0.4, 0.4) * (xs - 0.5) + between(-0.4, 0.4) * (ys - 0.5)
    photo = soften(photo * slope, between(0, 0.7)).clamp(0, 1) ** torch.exp(between(-0.3, 0.3))
    photo = photo * between(0.75, 1.12) * torch.exp(torch.rand(batch, 3, 1, 1) * 0.12 - 0.06)
    return (photo + torch.randn_like(photo) * between(0, 0.025)).clamp(0, 1), cover[:, 0]


class Photos(torch.utils.data.IterableDataset):
    def __iter__(self):
        while True:
            yield take_photos()


# Network


def layer(kernel, inputs, outputs, step=1):
    convolution = nn.Conv2d(inputs, outputs, kernel, step, kernel // 2, bias=False)
    return nn.Sequential(convolution, nn.BatchNorm2d(outputs, momentum=0.02))


class Sight(nn.Module):
    """Log odds for each pixel."""

    def __init__(self):
        super().__init__()
        self.a0, self.a1 = layer(1, 64, 48), layer(3, 48, 48)
        self.b0, self.b1 = layer(3, 48, 64, 2), layer(3, 64, 64)
        self.c0, self.c1, self.c2 = layer(3, 64, 96, 2), layer(3, 96, 96), layer(3, 96, 96)
        self.g = nn.Sequential(nn.Conv2d(96, 96, 1))
        self.ub, self.b2, self.b3 = layer(1, 96, 64), layer(3, 64, 64), layer(3, 64, 64)
        self.ua, self.a2, self.a3 = layer(1, 64, 48), layer(3, 48, 48), layer(3, 48, 48)
        self.out = nn.Sequential(nn.Conv2d(48, 16, 1))

    def forward(self, photos):
        count, relu = len(photos), F.relu
        offset = (4 * ((xs - 0.5) ** 2 + (ys - 0.5) ** 2)).expand(count, 1, edge, edge)
        blocks = torch.cat([photos * 2 - 1, offset], 1).reshape(count, 4, 32, 4, 32, 4)
        blocks = blocks.permute(0, 3, 5, 1, 2, 4).reshape(count, 64, 32, 32).to(memory_format=torch.channels_last)
        fine = relu(self.a1(relu(self.a0(blocks))))
        middle = relu(self.b1(relu(self.b0(fine))))
        coarse = relu(self.c2(relu(self.c1(relu(self.c0(middle))))))
        coarse = coarse + relu(self.g(coarse.mean((2, 3), keepdim=True)))
        middle = relu(self.b2(middle + F.interpolate(self.ub(coarse), scale_factor=2)))
        middle = relu(middle + self.b3(middle))
        fine = relu(self.a2(fine + F.interpolate(self.ua(middle), scale_factor=2)))
        fine = relu(fine + self.a3(fine))
        return self.out(fine).reshape(count, 4, 4, 32, 32).permute(0, 3, 1, 4, 2).reshape(count, edge, edge)


def measure_loss(odds, truth):
    sure = odds.sigmoid()
    overlap = (sure * truth).sum((1, 2)) / (sure + truth - sure * truth).sum((1, 2))
    return 2 * F.binary_cross_entropy_with_logits(odds, truth) + 0.5 * (1 - overlap.mean())


def write_weights(sight):
    stored = {}
    for name, (convolution, *norm) in sight.named_children():
        kernel, bias = convolution.weight.detach(), convolution.bias
        for it in norm:
            gain = it.weight / (it.running_var + it.eps).sqrt()
            kernel, bias = kernel * gain[:, None, None, None], it.bias - it.running_mean * gain
        scales = kernel.abs().amax((1, 2, 3)) / 127 + 1e-12
        whole = (kernel / scales[:, None, None, None]).round().permute(2, 3, 1, 0)
        stored[name] = {
            "kernel": kernel.shape[2],
            "inputs": kernel.shape[1],
            "scales": [float(f"{scale:.4g}") for scale in scales],
            "biases": [float(f"{value:.4g}") for value in bias],
            "weights": base64.b64encode(whole.detach().to(torch.int8).contiguous().numpy().tobytes()).decode(),
        }
    (folder / "../judgePixels.json").write_text(json.dumps(stored, separators=(",", ":")))


def read_weights(sight, photos):
    """Layers are stored without their normalisation, which is set so that it changes nothing for these photos."""

    def settle(norm, seen, biases):
        norm.running_mean.data, norm.running_var.data = seen[0].mean((0, 2, 3)), seen[0].var((0, 2, 3), unbiased=False)
        norm.weight.data, norm.bias.data = (norm.running_var + norm.eps).sqrt(), norm.running_mean + biases

    stored, hooks = json.loads((folder / "../judgePixels.json").read_text()), []
    for name, (convolution, *norm) in sight.named_children():
        layer = stored[name]
        biases, shape = torch.tensor(layer["biases"]), (layer["kernel"], layer["kernel"], layer["inputs"], -1)
        whole = np.frombuffer(base64.b64decode(layer["weights"]), np.int8).reshape(shape)
        kernel = torch.from_numpy(whole * np.float32(layer["scales"])).permute(3, 2, 0, 1)
        convolution.weight.data = kernel.contiguous(memory_format=torch.channels_last)
        if not norm:
            convolution.bias.data = biases
        for it in norm:
            hooks.append(it.register_forward_pre_hook(lambda norm, seen, biases=biases: settle(norm, seen, biases)))
    with torch.no_grad():
        sight(photos)
    for hook in hooks:
        hook.remove()


if __name__ == "__main__":
    minutes, pace = float(sys.argv[1]), 5e-4 if sys.argv[2:] else 3e-3
    sight = Sight().to(memory_format=torch.channels_last)
    if sys.argv[2:]:
        read_weights(sight, take_photos()[0])
    adam = torch.optim.AdamW(sight.parameters(), weight_decay=1e-3)
    photographer = iter(torch.utils.data.DataLoader(Photos(), batch_size=None, num_workers=1, prefetch_factor=8))
    step, error, began, shown = 0, 1.0, time.time(), deque(maxlen=50)
    while (passed := (time.time() - began) / 60 / minutes) < 1:
        step += 1
        adam.param_groups[0]["lr"] = pace * min(1, step / 200) * max(0.005, math.cos(passed * math.pi / 2) ** 1.5)
        if step % 2:
            shown.append(next(photographer))
            photos, truth = shown[-1]
        else:  # composing takes longer than learning
            photos, truth = (image.flip(-1) for image in random.choice(shown))
        loss = measure_loss(sight(photos), truth)
        adam.zero_grad()
        loss.backward()
        adam.step()
        error += 0.01 * (loss.item() - error)
        if step % 500 == 0:
            print(f"{passed:4.0%}  step {step}  loss {error:.3f}", flush=True)
            write_weights(sight)
    write_weights(sight)
