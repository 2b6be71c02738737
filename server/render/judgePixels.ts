import layers from './judgePixels.json' with { type: 'json' };
import type { Raster } from './Raster.ts';

/** What the network sees and answers is a square of so many pixels. */
export const sightEdge = 128;
/** It works on blocks of so many pixels. */
const block = 4;
const blocks = sightEdge / block;

interface Layer {
  kernel: number;
  inputs: number;
  scales: number[];
  biases: number[];
  weights: string;
}

/** Values of a square, `channels` for each place, in rows. */
interface Grid {
  data: Float32Array;
  edge: number;
  channels: number;
}

const weightsOf = new Map<Layer, Float32Array>();

function readWeights(layer: Layer): Float32Array {
  let weights = weightsOf.get(layer);
  if (!weights) {
    const bytes = new Int8Array(Buffer.from(layer.weights, 'base64'));
    weights = Float32Array.from(bytes, (value, at) => value * layer.scales[at % layer.scales.length]!);
    weightsOf.set(layer, weights);
  }
  return weights;
}

/** A convolution; `step` 2 halves the edge. */
function convolve({ data, edge, channels }: Grid, layer: Layer, step = 1): Grid {
  const { kernel, biases } = layer;
  const weights = readWeights(layer);
  const [reach, size, count] = [kernel >> 1, edge / step, biases.length];
  const result = new Float32Array(size * size * count);
  // what a place sees other than zero, and where its weights begin
  const values = new Float64Array(kernel * kernel * channels);
  const starts = new Int32Array(values.length);
  for (let y = 0, to = 0; y < size; y++) {
    for (let x = 0; x < size; x++, to += count) {
      let seen = 0;
      for (let tap = 0; tap < kernel * kernel; tap++) {
        const row = y * step + Math.floor(tap / kernel) - reach;
        const column = x * step + (tap % kernel) - reach;
        if (row < 0 || column < 0 || row >= edge || column >= edge) continue;
        const from = (row * edge + column) * channels;
        for (let c = 0; c < channels; c++) {
          if (data[from + c] === 0) continue;
          values[seen] = data[from + c]!;
          starts[seen++] = (tap * channels + c) * count;
        }
      }
      // eight sums at once, which is faster than one
      for (let o = 0; o < count; o += 8) {
        let [a, b, c, d] = [biases[o]!, biases[o + 1]!, biases[o + 2]!, biases[o + 3]!];
        let [e, f, g, h] = [biases[o + 4]!, biases[o + 5]!, biases[o + 6]!, biases[o + 7]!];
        for (let at = 0; at < seen; at++) {
          const value = values[at]!;
          const from = starts[at]! + o;
          a += value * weights[from]!;
          b += value * weights[from + 1]!;
          c += value * weights[from + 2]!;
          d += value * weights[from + 3]!;
          e += value * weights[from + 4]!;
          f += value * weights[from + 5]!;
          g += value * weights[from + 6]!;
          h += value * weights[from + 7]!;
        }
        result.set([a, b, c, d, e, f, g, h], to + o);
      }
    }
  }
  return { data: result, edge: size, channels: count };
}

function rectify(grid: Grid): Grid {
  for (let at = 0; at < grid.data.length; at++) if (grid.data[at]! < 0) grid.data[at] = 0;
  return grid;
}

/** Adds a grid whose edge may be a part of this one's. */
function add(grid: Grid, other: Grid): Grid {
  const { data, edge, channels } = grid;
  const scale = edge / other.edge;
  for (let y = 0, at = 0; y < edge; y++) {
    for (let x = 0; x < edge; x++) {
      const from = (Math.floor(y / scale) * other.edge + Math.floor(x / scale)) * channels;
      for (let c = 0; c < channels; c++, at++) data[at]! += other.data[from + c]!;
    }
  }
  return grid;
}

function average({ data, edge, channels }: Grid): Grid {
  const means = new Float32Array(channels);
  for (let at = 0; at < data.length; at++) means[at % channels]! += data[at]! / edge ** 2;
  return { data: means, edge: 1, channels };
}

/** Each place holds a block of pixels: their colours from -1 to 1, and how far they lie from the middle. */
function readBlocks({ data, channels }: Raster): Grid {
  const values = new Float32Array(sightEdge ** 2 * 4);
  for (let y = 0; y < sightEdge; y++) {
    for (let x = 0; x < sightEdge; x++) {
      const place = Math.floor(y / block) * blocks + Math.floor(x / block);
      const to = (place * block ** 2 + (y % block) * block + (x % block)) * 4;
      const from = (y * sightEdge + x) * channels;
      for (let c = 0; c < 3; c++) values[to + c] = data[from + c]! / 127.5 - 1;
      values[to + 3] = 4 * ((x / sightEdge - 0.5) ** 2 + (y / sightEdge - 0.5) ** 2);
    }
  }
  return { data: values, edge: blocks, channels: block ** 2 * 4 };
}

/**
 * How likely each pixel belongs to the product in the middle of a photo, as log odds; both are squares of `sightEdge`
 * pixels. A small network answers, which has learnt from rendered products on drawn grounds what throws a shadow and what
 * is one. `training/` teaches it.
 */
export function judgePixels(photo: Raster): Float32Array {
  const fine = rectify(convolve(rectify(convolve(readBlocks(photo), layers.a0)), layers.a1));
  const middle = rectify(convolve(rectify(convolve(fine, layers.b0, 2)), layers.b1));
  const halved = rectify(convolve(middle, layers.c0, 2));
  const coarse = rectify(convolve(rectify(convolve(halved, layers.c1)), layers.c2));
  add(coarse, rectify(convolve(average(coarse), layers.g)));
  const joined = rectify(convolve(add(middle, convolve(coarse, layers.ub)), layers.b2));
  rectify(add(joined, convolve(joined, layers.b3)));
  const detailed = rectify(convolve(add(fine, convolve(joined, layers.ua)), layers.a2));
  rectify(add(detailed, convolve(detailed, layers.a3)));
  const answer = convolve(detailed, layers.out).data;
  return Float32Array.from({ length: sightEdge ** 2 }, (_, at) => {
    const [x, y] = [at % sightEdge, Math.floor(at / sightEdge)];
    const place = Math.floor(y / block) * blocks + Math.floor(x / block);
    return answer[place * block ** 2 + (y % block) * block + (x % block)]!;
  });
}
