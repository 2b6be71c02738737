import { fairCurve } from './fairCurve.ts';
import type { Raster } from './Raster.ts';
import type { Point } from './traceOutlines.ts';

/** The outline runs a little within the edge, so that no rim of the surroundings shows. */
const inset = 0.5;
/** Pixels between two points of an outline. */
const spacing = 2.5;
/** Beyond this a stronger edge is hardly better, so that those within the product don't draw the outline. */
const clearEdge = 45;
const faintEdge = 32;
/** In points of the outline. */
const halfBay = 22;

/** Moves a rough closed outline, by at most `reach` pixels, to where the picture shows an edge all along it. */
export function refineOutline(picture: Raster, rough: Point[], reach: number): Point[] {
  const line = resample(soften(rough, 10), spacing);
  const count = line.length;
  const offsets = 2 * reach + 1;
  const normals = line.map((_, at): Point => {
    const [before, after] = [line[(at + count - 2) % count]!, line[(at + 2) % count]!];
    const [x, y] = [after[0] - before[0], after[1] - before[1]];
    const length = Math.hypot(x, y) || 1;
    return [y / length, -x / length]; // outwards
  });
  const rows = line.map(([, y]) => y);
  // on the ground lie cords and coloured light
  const ground = Math.min(...rows) * 0.15 + Math.max(...rows) * 0.85;
  const edges = line.map((point, at) => {
    const found = measureEdges(picture, point, normals[at]!, reach);
    return point[1] < ground ? keepTinted(found, picture, point, normals[at]!, reach) : found;
  });

  // the best way along all edges; two rounds, of which the second has forgotten where the first began
  const rounds = 2 * count;
  const cameFrom = new Int8Array(rounds * offsets);
  let worth = new Float64Array(offsets);
  for (let step = 0; step < rounds; step++) {
    const next = new Float64Array(offsets);
    for (let offset = 0; offset < offsets; offset++) {
      let best = -Infinity;
      for (let turn = -2; turn <= 2; turn++) {
        const from = offset + turn;
        if (from < 0 || from >= offsets) continue;
        const value = worth[from]! - Math.abs(turn) * 5;
        if (value > best) [best, cameFrom[step * offsets + offset]] = [value, turn];
      }
      const edge = edges[step % count]![offset]!;
      next[offset] = best + Math.min(edge, clearEdge) + edge * 0.4 - (Math.abs(offset - reach) / reach) * 6;
    }
    worth = next;
  }
  let offset = worth.indexOf(Math.max(...worth));
  const chosen: number[] = [];
  for (let step = rounds - 1; step >= 0; step--) {
    // the middle of both rounds is far from either end
    if (step < count * 1.5 && step >= count * 0.5) chosen[step % count] = offset;
    offset += cameFrom[step * offsets + offset]!;
  }
  const found = line.map(([x, y], at): Point => {
    const distance = chosen[at]! - reach - inset;
    return [x + normals[at]![0] * distance, y + normals[at]![1] * distance];
  });
  const trust = chosen.map((place, at) => {
    const isChip =
      isInBay(found, normals[at]!, at) &&
      picture.channels === 4 &&
      measureEdges(picture, line[at]!, normals[at]!, reach, 3)[place]! < faintEdge;
    return isChip ? 0 : Math.min(1, edges[at]![place]! / clearEdge);
  });
  return soften(fairCurve(found, trust), 5);
}

/**
 * Whether the outline runs a little inwards there: where a bright rim melts into a bright backdrop, it takes a faint edge
 * within the product for its end, as if that were chipped.
 */
function isInBay(outline: Point[], [dx, dy]: Point, at: number): boolean {
  const [x, y] = outline[at]!;
  const [before, after] = [outline.at((at - halfBay) % outline.length)!, outline[(at + halfBay) % outline.length]!];
  const depth = ((before[0] + after[0]) / 2 - x) * dx + ((before[1] + after[1]) / 2 - y) * dy;
  return depth > 1 && depth < 9;
}

/** The pixels at each distance outwards from a point. */
function walk({ width, height, channels }: Raster, [x, y]: Point, [dx, dy]: Point): (distance: number) => number {
  return (distance) => {
    const column = Math.min(width - 1, Math.max(0, Math.round(x + dx * distance - 0.5)));
    const row = Math.min(height - 1, Math.max(0, Math.round(y + dy * distance - 0.5)));
    return (row * width + column) * channels;
  };
}

/** The steps in any channel at each distance from a point, from the innermost to the outermost. */
function measureEdges(
  picture: Raster,
  point: Point,
  normal: Point,
  reach: number,
  channels = picture.channels,
): number[] {
  const { data } = picture;
  const at = walk(picture, point, normal);
  return Array.from({ length: 2 * reach + 1 }, (_, index) => {
    const [inner, outer] = [at(index - reach - 1.5), at(index - reach + 1.5)];
    let most = 0;
    for (let c = 0; c < channels; c++) most = Math.max(most, Math.abs(data[inner + c]! - data[outer + c]!));
    return most;
  });
}

/**
 * Weakens the edges beyond which the picture still has a tint that its backdrop lacks: a glaze or a gleam within a rim is
 * often clearer than the rim itself.
 */
function keepTinted(edges: number[], picture: Raster, point: Point, normal: Point, reach: number): number[] {
  if (picture.channels < 4) return edges;
  const at = walk(picture, point, normal);
  let beyond = 0;
  return edges
    .toReversed()
    .map((edge, index) => {
      const kept = edge - beyond;
      beyond += 0.1 * Math.max(0, picture.data[at(reach - index) + 3]! - 10);
      return kept;
    })
    .toReversed();
}

/** Without the steps of pixels. */
function soften(points: Point[], passes: number): Point[] {
  let line = points;
  for (let pass = 0; pass < passes; pass++) {
    line = line.map(([x, y], at) => {
      const [before, after] = [line.at(at - 1)!, line[(at + 1) % line.length]!];
      return [(before[0] + 2 * x + after[0]) / 4, (before[1] + 2 * y + after[1]) / 4];
    });
  }
  return line;
}

function resample(points: Point[], distance: number): Point[] {
  const resampled: Point[] = [];
  let rest = 0;
  points.forEach((from, at) => {
    const to = points[(at + 1) % points.length]!;
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
    for (; rest < length; rest += distance) {
      const share = rest / length;
      resampled.push([from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
    }
    rest -= length;
  });
  return resampled;
}
