import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';
import { neighbourOffsets } from '../smart-fill/SmartFillState.ts';

const directionCount = 16;
const refinedCount = 3;

/** What the repair brush has painted over. */
export interface Wound {
  source: RasterImage;
  mask: CoverageMask;
  result: RasterImage;
  /** The masked pixels that are not healed yet. */
  open: CoverageMask;
}

/** A part of the wound that is healed at once, with the healthy pixels that touch it, their mean colour and highest alpha. */
export interface WoundSection {
  area: CanvasRect;
  pixels: CanvasPoint[];
  ring: CanvasPoint[];
  colour: readonly number[];
}

interface Candidate {
  /** From the wound to the texture. */
  shift: CanvasPoint;
  cost: number;
}

/** The shift whose texture fits best, or null when a smooth surface serves better than any of them. */
export function chooseTextureShift(wound: Wound, section: WoundSection, sampleRadius: number): CanvasPoint | null {
  const ring = pickSamples(section.ring, 100);
  const pixels = pickSamples(section.pixels, 25);
  const plainCost = 4 * measureFit(wound, section, ring, [], null) + 16;
  const measure = (x: number, y: number): Candidate => {
    const shift = { x: roundHalfUp(x), y: roundHalfUp(y) };
    return { shift, cost: measureFit(wound, section, ring, pixels, shift, plainCost / 2) };
  };
  const starts = [1.5 * sampleRadius, 2 * sampleRadius].flatMap((distance) =>
    Array.from({ length: directionCount }, (_, direction) => {
      const angle = (direction / directionCount) * 2 * Math.PI;
      return measure(Math.cos(angle) * distance, Math.sin(angle) * distance);
    }),
  );
  // An edge that runs through the wound goes on only where both of its ends are met to the pixel.
  const refine = (start: Candidate): Candidate => {
    let best = start;
    for (let step = sampleRadius / 4; step >= 0.5; step /= 2) {
      const { x, y } = best.shift;
      best = findCheapest([best, ...neighbourOffsets.map(([dx, dy]) => measure(x + dx * step, y + dy * step))]);
    }
    return best;
  };
  const { shift, cost } = findCheapest(
    starts
      .toSorted((a, b) => a.cost - b.cost)
      .slice(0, refinedCount)
      .map(refine),
  );
  return cost < plainCost ? shift : null;
}

const findCheapest = (candidates: readonly Candidate[]): Candidate =>
  candidates.reduce((best, candidate) => (candidate.cost < best.cost ? candidate : best));

function pickSamples(points: readonly CanvasPoint[], count: number): CanvasPoint[] {
  const step = Math.ceil(points.length / count);
  return points.filter((_, index) => index % step === 0);
}

/**
 * How unevenly the texture differs from the ring, since an even difference can be tinted away, and how far it is from
 * every colour around, which keeps other flaws and objects out. Places without a texture cost extra.
 */
function measureFit(
  wound: Wound,
  section: WoundSection,
  ring: readonly CanvasPoint[],
  pixels: readonly CanvasPoint[],
  shift: CanvasPoint | null,
  missingCost = 0,
): number {
  const { data, width } = wound.result;
  const findOffset = ({ x, y }: CanvasPoint): number => (y * width + x) * 4;
  let cost = 0;
  const sums = [0, 0, 0];
  for (const point of ring) {
    const texture = findTexture(wound, point, shift);
    if (texture < 0) cost += missingCost / ring.length;
    for (let channel = 0; channel < 3; channel += 1) {
      const difference = data[findOffset(point) + channel]! - readTexture(wound, section, texture, channel);
      sums[channel]! += difference;
      cost += (difference * difference) / ring.length;
    }
  }
  for (const sum of sums) cost -= (sum / ring.length) ** 2;

  const palette = pickSamples(ring, 16).map(findOffset);
  for (const point of pixels) {
    const texture = findTexture(wound, point, shift);
    if (texture < 0) cost += missingCost / pixels.length;
    let nearest = Infinity;
    for (const offset of palette) {
      const red = readTexture(wound, section, texture, 0) - data[offset]!;
      const green = readTexture(wound, section, texture, 1) - data[offset + 1]!;
      const blue = readTexture(wound, section, texture, 2) - data[offset + 2]!;
      nearest = Math.min(nearest, red * red + green * green + blue * blue);
    }
    cost += nearest / pixels.length;
  }
  return cost;
}

/** The pixel at a distance from the point, or -1 where nothing healthy lies. */
export function findTexture({ source, mask }: Wound, point: CanvasPoint, shift: CanvasPoint | null): number {
  if (!shift) return -1;
  const x = point.x + shift.x;
  const y = point.y + shift.y;
  if (x < 0 || y < 0 || x >= source.width || y >= source.height) return -1;
  const pixel = y * source.width + x;
  return mask[pixel] || !source.data[pixel * 4 + 3] ? -1 : pixel;
}

/** Only colours have a texture; soft edges nearby must not make the wound transparent. */
export const readTexture = ({ source }: Wound, { colour }: WoundSection, pixel: number, channel: number): number =>
  pixel < 0 || channel === 3 ? colour[channel]! : source.data[pixel * 4 + channel]!;
