import type { Mask } from './masks.ts';
import type { Raster } from './Raster.ts';

/** What a border between two like neighbours costs, against the pull of a single pixel. */
const stiffness = 2.2;
const stride = 0.35;

/**
 * Parts a picture into two sides. Each pixel is pulled inside by a negative and outside by a positive number; the border
 * between the sides is short and follows the edges that the picture shows. `start` speeds the search up.
 */
export function splitAlongEdges(picture: Raster, pull: Float32Array, passes: number, start?: Mask): Mask {
  const { width } = picture;
  const count = pull.length;
  const [across, down] = measureResistance(picture);
  // The relaxed problem has one best answer, to which two fields lead: who is inside, and the flow between neighbours.
  const inside = Float32Array.from(start ?? new Float32Array(count));
  const ahead = Float32Array.from(inside);
  const [flowAcross, flowDown] = [new Float32Array(count), new Float32Array(count)];
  const limit = (value: number, most: number) => (value > most ? most : value < -most ? -most : value);
  for (let pass = 0; pass < passes; pass++) {
    for (let at = 0; at < count; at++) {
      const here = ahead[at]!;
      if (at < count - 1) flowAcross[at] = limit(flowAcross[at]! + stride * (ahead[at + 1]! - here), across[at]!);
      if (at < count - width) flowDown[at] = limit(flowDown[at]! + stride * (ahead[at + width]! - here), down[at]!);
    }
    for (let at = 0; at < count; at++) {
      const arriving = flowAcross[at]! - (at > 0 ? flowAcross[at - 1]! : 0);
      const falling = flowDown[at]! - (at >= width ? flowDown[at - width]! : 0);
      const moved = inside[at]! + stride * (arriving + falling - pull[at]!);
      const next = moved < 0 ? 0 : moved > 1 ? 1 : moved;
      ahead[at] = 2 * next - inside[at]!;
      inside[at] = next;
    }
  }
  return Uint8Array.from(inside, (share) => (share > 0.5 ? 1 : 0));
}

/** How strongly each pixel holds on to its right and to its lower neighbour: the less, the more they differ. */
function measureResistance({ data, width, height, channels }: Raster): [Float32Array, Float32Array] {
  const count = width * height;
  const difference = (at: number, other: number): number => {
    let most = 0;
    for (let c = 0; c < 3; c++) most = Math.max(most, Math.abs(data[at * channels + c]! - data[other * channels + c]!));
    return most;
  };
  const across = Float32Array.from({ length: count }, (_, at) => (at % width < width - 1 ? difference(at, at + 1) : 0));
  const down = Float32Array.from({ length: count }, (_, at) => (at < count - width ? difference(at, at + width) : 0));
  const sum = (values: Float32Array) => values.reduce((total, value) => total + value * value, 0);
  const usual = Math.min(150, Math.max(9, (sum(across) + sum(down)) / count / 2));
  const hold = (value: number) => stiffness * (0.06 + 0.94 * Math.exp(-(value * value) / (2 * usual)));
  const resistance = [across.map(hold), down.map(hold)] as [Float32Array, Float32Array];
  // the end of a row has no right neighbour
  for (let at = width - 1; at < count; at += width) resistance[0][at] = 0;
  return resistance;
}
