import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { readRasterRegion } from '../pixels/rasterRegions.ts';
import { type RasterPatchCommand, withPatches } from './HistoryCommand.ts';

/** What is smaller is kept whole: each part is a file of its own, here and in the cloud. */
const smallArea = 512 * 512;
const bandHeight = 128;
const cellWidth = 64;

/** The stroke without the pixels that it left alone: a thin one across a photo would fill the history with them. */
export function keepTouchedPixels(command: RasterPatchCommand): RasterPatchCommand {
  const { rect, before, after } = command.patch;
  if (rect.width * rect.height <= smallArea) return command;
  const parts = listTouchedParts(rect, before, after);
  const touched = parts.reduce((area, { width, height }) => area + width * height, 0);
  if (parts.length === 0 || touched > (rect.width * rect.height) / 2) return command;
  const cut = (data: Uint8ClampedArray, part: CanvasRect): Uint8ClampedArray =>
    readRasterRegion({ width: rect.width, height: rect.height, data }, part).data;
  const patches = parts.map((part) => ({
    ...command.patch,
    rect: { ...part, x: part.x + rect.x, y: part.y + rect.y },
    before: cut(before, part),
    after: cut(after, part),
  }));
  return withPatches(command, patches);
}

/** Bands of whole cells in which anything has changed, counted from the rect's corner. */
function listTouchedParts(
  { width, height }: CanvasRect,
  before: Uint8ClampedArray,
  after: Uint8ClampedArray,
): CanvasRect[] {
  const [old, painted] = [before, after].map(
    (bytes) => new Uint32Array(bytes.buffer, bytes.byteOffset, width * height),
  );
  const parts: CanvasRect[] = [];
  for (let y = 0; y < height; y += bandHeight) {
    const band = { y, height: Math.min(bandHeight, height - y) };
    const isTouched = new Uint8Array(Math.ceil(width / cellWidth));
    for (let pixel = y * width, x = 0; pixel < (y + band.height) * width; pixel += 1, x = x + 1 === width ? 0 : x + 1) {
      if (old![pixel] !== painted![pixel]) isTouched[Math.floor(x / cellWidth)] = 1;
    }
    for (let cell = isTouched.indexOf(1); cell >= 0;) {
      const end = isTouched.indexOf(0, cell);
      const right = end < 0 ? width : end * cellWidth;
      parts.push({ ...band, x: cell * cellWidth, width: right - cell * cellWidth });
      cell = end < 0 ? -1 : isTouched.indexOf(1, end);
    }
  }
  return parts;
}
