import layers from './judgePixels.json' with { type: 'json' };
import { fromRaster, type Raster, readRaster } from './Raster.ts';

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
  const sum = new Float64Array(count);
  // what a place sees other than zero, and where its weights begin; taken in fours, which is twice as fast
  const values = new Float64Array(kernel * kernel * channels + 3);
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
      values.fill(0, seen, seen + 3);
      sum.set(biases);
      for (let at = 0; at < seen; at += 4) {
        const [a, b, c, d] = [values[at]!, values[at + 1]!, values[at + 2]!, values[at + 3]!];
        const [i, j, k, l] = [starts[at]!, starts[at + 1]!, starts[at + 2]!, starts[at + 3]!];
        for (let o = 0; o < count; o++) {
          sum[o]! += a * weights[i + o]! + b * weights[j + o]! + c * weights[k + o]! + d * weights[l + o]!;
        }
      }
      result.set(sum, to);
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
 * How likely each pixel of a photo belongs to the product in its middle, as log odds, in a square of `sightEdge` pixels.
 * A small network answers, which has learnt from drawn products on drawn grounds what throws a shadow and what is one.
 * `training/` teaches it.
 */
export async function judgePixels(photo: Raster): Promise<Float32Array> {
  const sight = await readRaster(fromRaster(photo).resize(sightEdge, sightEdge, { fit: 'fill' }));
  const fine = rectify(convolve(rectify(convolve(readBlocks(sight), layers.a0)), layers.a1));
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
