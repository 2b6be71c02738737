import { clamp } from '../../../shared/clamp.ts';
import { maskBoundingBox, type CoverageMask } from './CoverageMask.ts';
import { averageColorAt, maskOuterRing } from './maskSurroundings.ts';
import type { CanvasPoint, CanvasRect } from './PersonalCanvasDocument.ts';
import { cloneRaster, type RasterImage } from './RasterImage.ts';
import { growRect } from './rects.ts';
import { roundHalfUp } from './roundHalfUp.ts';
import { cellStates, spreadInward } from './spreadInward.ts';

const directionCount = 16;
const samplesPerShift = 100;

interface Wound {
  source: RasterImage;
  mask: CoverageMask;
  result: RasterImage;
  /** The masked pixels that are not healed yet. */
  open: CoverageMask;
}

/** A part of the wound that is healed at once, with the healthy pixels that touch it and their mean colour. */
interface Section {
  area: CanvasRect;
  pixels: CanvasPoint[];
  ring: CanvasPoint[];
  colour: readonly number[];
}

/**
 * Heals the masked pixels: each takes the texture of a nearby place, changed in colour so that it joins its new
 * surroundings without a seam. A long stroke is healed part by part, each from what is near to it.
 */
export function repairBrush(
  source: RasterImage,
  mask: CoverageMask,
  { sampleRadius }: { sampleRadius: number },
): RasterImage {
  const wound: Wound = { source, mask, result: cloneRaster(source), open: new Uint8Array(mask) };
  const size = Math.max(16, Math.ceil(3 * sampleRadius));
  let areas = listAreas(wound, size);
  let areasBefore: number;
  do {
    areasBefore = areas.length;
    areas = areas.filter((area) => !healArea(wound, area, sampleRadius));
  } while (areas.length > 0 && areas.length < areasBefore); // one without healthy neighbours waits for them
  return wound.result;
}

function listAreas({ source, mask }: Wound, size: number): CanvasRect[] {
  const areas: CanvasRect[] = [];
  const box = maskBoundingBox(mask, source.width, source.height);
  if (!box) return areas;
  for (let y = box.y; y < box.y + box.height; y += size) {
    for (let x = box.x; x < box.x + box.width; x += size) {
      areas.push({ x, y, width: Math.min(size, source.width - x), height: Math.min(size, source.height - y) });
    }
  }
  return areas;
}

/** Answers false when no healthy pixel touches the area yet. */
function healArea(wound: Wound, area: CanvasRect, sampleRadius: number): boolean {
  const section = examineArea(wound, area);
  if (section.pixels.length === 0) return true;
  if (section.ring.length === 0) return false;
  const shift = chooseShift(wound, section, sampleRadius);
  const { result, open } = wound;
  const { x: left, y: top, width, height } = section.area;
  const tint = { width, height, values: new Float32Array(width * height * 4), states: new Uint8Array(width * height) };
  const findCell = ({ x, y }: CanvasPoint): number => (y - top) * width + x - left;

  for (const point of section.pixels) tint.states[findCell(point)] = cellStates.open;
  for (const point of section.ring) {
    const pixel = point.y * result.width + point.x;
    const texture = findTexture(wound, point, shift);
    const cell = findCell(point);
    tint.states[cell] = cellStates.known;
    for (let channel = 0; channel < 4; channel += 1) {
      tint.values[cell * 4 + channel] =
        result.data[pixel * 4 + channel]! - readTexture(wound, section, texture, channel);
    }
  }
  spreadInward(tint);
  for (const point of section.pixels) {
    const pixel = point.y * result.width + point.x;
    const texture = findTexture(wound, point, shift);
    const cell = findCell(point);
    open[pixel] = 0;
    for (let channel = 0; channel < 4; channel += 1) {
      const value = readTexture(wound, section, texture, channel) + tint.values[cell * 4 + channel]!;
      result.data[pixel * 4 + channel] = clamp(roundHalfUp(value), 0, 255);
    }
  }
  return true;
}

function examineArea({ result, open }: Wound, core: CanvasRect): Section {
  const area = growRect(core, 1, result.width, result.height);
  const hole = new Uint8Array(area.width * area.height);
  const pixels: CanvasPoint[] = [];
  for (let y = core.y; y < core.y + core.height; y += 1) {
    for (let x = core.x; x < core.x + core.width; x += 1) {
      if (!open[y * result.width + x]) continue;
      hole[(y - area.y) * area.width + x - area.x] = 1;
      pixels.push({ x, y });
    }
  }
  const ring = maskOuterRing(hole, area.width, area.height)
    .map(({ x, y }) => ({ x: x + area.x, y: y + area.y }))
    .filter(({ x, y }) => !open[y * result.width + x] && result.data[(y * result.width + x) * 4 + 3]);
  return { area, pixels, ring, colour: [...averageColorAt(result, ring), 255] };
}

/** The pixel at a distance from the point, or -1 where nothing healthy lies. */
function findTexture({ source, mask }: Wound, point: CanvasPoint, shift: CanvasPoint | null): number {
  if (!shift) return -1;
  const x = point.x + shift.x;
  const y = point.y + shift.y;
  if (x < 0 || y < 0 || x >= source.width || y >= source.height) return -1;
  const pixel = y * source.width + x;
  return mask[pixel] || !source.data[pixel * 4 + 3] ? -1 : pixel;
}

const readTexture = ({ source }: Wound, { colour }: Section, pixel: number, channel: number): number =>
  pixel < 0 ? colour[channel]! : source.data[pixel * 4 + channel]!;

/** The shift whose texture fits best, or null when a smooth surface serves better than any of them. */
function chooseShift(wound: Wound, section: Section, sampleRadius: number): CanvasPoint | null {
  const ring = pickSamples(section.ring);
  const pixels = pickSamples(section.pixels);
  const plainCost = 4 * measureFit(wound, section, ring, pixels, null) + 16;
  let best: CanvasPoint | null = null;
  let lowestCost = plainCost;
  for (const distance of [1.5 * sampleRadius, 2 * sampleRadius]) {
    for (let direction = 0; direction < directionCount; direction += 1) {
      const angle = (direction / directionCount) * 2 * Math.PI;
      const shift = { x: roundHalfUp(Math.cos(angle) * distance), y: roundHalfUp(Math.sin(angle) * distance) };
      const samples = [...ring, ...pixels];
      const misses = samples.filter((point) => findTexture(wound, point, shift) < 0).length / samples.length;
      const cost = measureFit(wound, section, ring, pixels, shift) + misses * plainCost;
      if (cost >= lowestCost) continue;
      best = shift;
      lowestCost = cost;
    }
  }
  return best;
}

function pickSamples(points: readonly CanvasPoint[]): CanvasPoint[] {
  const step = Math.ceil(points.length / samplesPerShift);
  return points.filter((_, index) => index % step === 0);
}

/**
 * How unevenly the texture differs from the ring, since an even difference can be tinted away, and how far it is from
 * the colours around, which keeps other flaws and objects out.
 */
function measureFit(
  wound: Wound,
  section: Section,
  ring: readonly CanvasPoint[],
  pixels: readonly CanvasPoint[],
  shift: CanvasPoint | null,
): number {
  const { data, width } = wound.result;
  let cost = 0;
  for (let channel = 0; channel < 3; channel += 1) {
    let sum = 0;
    let squares = 0;
    for (const point of ring) {
      const texture = readTexture(wound, section, findTexture(wound, point, shift), channel);
      const difference = data[(point.y * width + point.x) * 4 + channel]! - texture;
      sum += difference;
      squares += difference * difference;
    }
    cost += (squares - (sum * sum) / ring.length) / ring.length;
    let strangeness = 0;
    for (const point of pixels) {
      const texture = readTexture(wound, section, findTexture(wound, point, shift), channel);
      strangeness += (texture - section.colour[channel]!) ** 2;
    }
    cost += strangeness / pixels.length;
  }
  return cost;
}
