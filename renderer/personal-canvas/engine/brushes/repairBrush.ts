/*
 * Splits the mask into square areas and heals them one by one, in passes. For an area it collects
 * the open pixels and the healthy ring around them, picks a texture shift, and spreads the colour
 * differences found on the ring inward as a tint over that texture. Healed pixels are written to
 * the shared result and closed in the open mask, so they can serve as the ring of areas that come
 * later.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { chooseTextureShift, findTexture, readTexture, type Wound, type WoundSection } from './chooseTextureShift.ts';
import { maskBoundingBox, type CoverageMask } from '../pixels/CoverageMask.ts';
import { averageColorAt, maskOuterRing } from './maskSurroundings.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { growRect } from '../geometry/rects.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';
import { cellStates, spreadInward } from './spreadInward.ts';

/**
 * Heals the masked pixels: each takes the texture of a nearby place, changed in colour so that it joins its new
 * surroundings without a seam. A long stroke is healed part by part, each from what is near to it.
 */
export function repairBrush(
  source: RasterImage,
  mask: CoverageMask,
  { sampleRadius }: { sampleRadius: number },
): RasterImage {
  // The open mask is a copy that shrinks as pixels heal, while the mask itself stays whole:
  // texture is never taken from painted places, even healed ones.
  const wound: Wound = { source, mask, result: cloneRaster(source), open: new Uint8Array(mask) };
  const size = Math.max(16, Math.ceil(3 * sampleRadius));
  let areas = listAreas(wound, size);
  let areasBefore: number;
  do {
    areasBefore = areas.length;
    // Areas healed earlier in a pass already help the later ones. When a whole pass heals nothing,
    // the loop ends and the remaining pixels keep their source values.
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
      // An area may reach past the mask's box, but not past the picture; pixels that are not open
      // are skipped later.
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
  const shift = chooseTextureShift(wound, section, sampleRadius);
  const { result, open } = wound;
  const { x: left, y: top, width, height } = section.area;
  // The tint grid covers the area with its margin, since the ring lies in that margin or between
  // the open pixels.
  const tint = { width, height, values: new Float32Array(width * height * 4), states: new Uint8Array(width * height) };
  const findCell = ({ x, y }: CanvasPoint): number => (y - top) * width + x - left;

  for (const point of section.pixels) tint.states[findCell(point)] = cellStates.open;
  // Where the ring is 120 and the texture 100, the difference is 20, so a texture value of 90
  // inside the wound becomes 110 if that tint reaches it unchanged. Without a shift, the ring's
  // mean colour stands in for the texture.
  const differences = section.ring.map((point) => {
    const pixel = point.y * result.width + point.x;
    const texture = findTexture(wound, point, shift);
    return [0, 1, 2].map(
      (channel) => result.data[pixel * 4 + channel]! - readTexture(wound, section, texture, channel),
    );
  });
  for (const index of listUsual(differences)) {
    const cell = findCell(section.ring[index]!);
    tint.states[cell] = cellStates.known;
    // Three channels are set; the alpha difference stays 0, because alpha comes straight from the
    // section's colour.
    tint.values.set(differences[index]!, cell * 4);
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

/**
 * The positions of the colours that do not stand out. Where the texture misses an edge by a pixel, the difference does,
 * and would run into the wound as a stain.
 */
function listUsual(colours: readonly number[][]): number[] {
  const means = [0, 1, 2].map((channel) => mean(colours.map((colour) => colour[channel]!)));
  const distances = colours.map((colour) =>
    colour.reduce((sum, value, channel) => sum + (value - means[channel]!) ** 2, 0),
  );
  // With nine differences of 0 and one of 100 in a single channel, the mean is 10, the distances
  // are 100 and 8100, and the limit is 3600, so the last one drops out. If all are equal, the
  // limit is 0 and all stay.
  const limit = 4 * mean(distances);
  return [...colours.keys()].filter((index) => distances[index]! <= limit);
}

const mean = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length;

function examineArea({ result, open }: Wound, core: CanvasRect): WoundSection {
  // One pixel of margin makes room for the ring, except at the picture's edge.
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
  // For an empty ring this is -Infinity, which goes unused because healArea returns before it
  // reads the colour.
  const alpha = Math.max(...ring.map(({ x, y }) => result.data[(y * result.width + x) * 4 + 3]!));
  return { area, pixels, ring, colour: [...averageColorAt(result, ring), alpha] };
}
