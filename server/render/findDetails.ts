import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';

/** A window that shows a part of a product: about so large a share of it. */
export interface Window extends Size {
  share: number;
}

export interface Detail {
  /** In pixels of the product. */
  part: Place;
  /** A spot of it that the product covers, in shares of the product. */
  spot: { x: number; y: number };
}

/** Details are found in a copy of this size. */
const edge = 160;
/** Below it a part is a plain surface. */
const plain = 2.8;
const outline = 8;

/** Where else there may be something, when a product is plain at the wished heights. */
const otherHeights = [0.3, 0.7, 0.5, 0.12, 0.88];

/**
 * What windows can show of a product: at the given heights, or elsewhere where it is plain there. Of a plain product the
 * last windows are left over.
 */
export async function findDetails(product: Raster, windows: Window[], heights: number[]): Promise<Detail[]> {
  const small = await readRaster(fromRaster(product).resize(edge, edge, { fit: 'inside' }));
  const sums = { covered: sumUp(small, coverAt), shown: sumUp(small, detailAt), written: sumUp(small, strokeAt) };
  const factor = product.width / small.width;
  const taken: Place[] = [];
  const isShown = (place: Place): boolean =>
    taken.some(
      (other) => overlap(place, other) > 0.3 * Math.min(place.width * place.height, other.width * other.height),
    );
  const rest = [...heights, ...otherHeights];
  return windows.flatMap((window) => {
    for (const height of rest) {
      const part = findDetail(small, sums, window, height, isShown);
      if (!part) continue;
      taken.push(part);
      rest.splice(rest.indexOf(height), 1);
      return { part: enlargeWithin(part, factor, product), spot: findSpot(small, part) };
    }
    return [];
  });
}

type Sum = (place: Place) => number;

/** The part that shows most and is cut off least, above all none of its letters. */
function findDetail(
  small: Size,
  { covered, shown, written }: Record<'covered' | 'shown' | 'written', Sum>,
  window: Window,
  height: number,
  isShown: (place: Place) => boolean,
): Place | undefined {
  const reach = Math.min(edge, 1.4 * Math.min(small.width, small.height)) * window.share;
  // what is called top or bottom has to lie there
  const slack = small.height * (height < 0.2 || height > 0.8 ? 0.05 : 0.13);
  let best: { worth: number; place: Place } | undefined;
  for (const zoom of [0.75, 1, 1.3]) {
    const scale = Math.min(
      (reach * zoom) / Math.max(window.width, window.height),
      small.width / window.width,
      small.height / window.height,
    );
    const [width, rows] = [window.width, window.height].map((side) => Math.max(3, Math.floor(side * scale))) as [
      number,
      number,
    ];
    const rim = Math.max(1, Math.round(Math.min(width, rows) * 0.1));
    const [area, innerArea] = [width * rows, (width - 2 * rim) * (rows - 2 * rim)];
    const middle = height * (small.height - rows);
    const lowest = Math.min(small.height - rows, middle + slack);
    for (let top = Math.max(0, Math.ceil(middle - slack)); top <= lowest; top++) {
      for (let left = 0; left <= small.width - width; left++) {
        const place = { left, top, width, height: rows };
        const inner = { left: left + rim, top: top + rim, width: width - 2 * rim, height: rows - 2 * rim };
        const detail = shown(inner) / innerArea;
        const heart = {
          left: left + (width >> 2),
          top: top + (rows >> 2),
          width: Math.ceil(width / 2),
          height: Math.ceil(rows / 2),
        };
        const middling = shown(heart) / (heart.width * heart.height);
        const cut = (0.6 * (shown(place) - shown(inner)) + 12 * (written(place) - written(inner))) / (area - innerArea);
        const cover = covered(place) / area;
        if (detail < plain || cover < 0.35 || isShown(place)) continue;
        const worth = Math.min((detail + middling) / 2, 20) * Math.min(1, cover + 0.2) - cut;
        if (!best || worth > best.worth) best = { worth, place };
      }
    }
  }
  return best?.place;
}

function overlap(one: Place, other: Place): number {
  const across = Math.min(one.left + one.width, other.left + other.width) - Math.max(one.left, other.left);
  const down = Math.min(one.top + one.height, other.top + other.height) - Math.max(one.top, other.top);
  return Math.max(0, across) * Math.max(0, down);
}

function enlargeWithin(place: Place, factor: number, { width, height }: Size): Place {
  const part = {
    width: Math.min(width, Math.round(place.width * factor)),
    height: Math.min(height, Math.round(place.height * factor)),
  };
  const left = Math.min(width - part.width, Math.round(place.left * factor));
  return { left, top: Math.min(height - part.height, Math.round(place.top * factor)), ...part };
}

/** The spot nearest to the middle of a part that the product covers. */
function findSpot({ data, width, height }: Raster, place: Place): { x: number; y: number } {
  const [middleX, middleY] = [place.left + place.width / 2, place.top + place.height / 2];
  let best = { distance: Infinity, x: middleX, y: middleY };
  for (let y = place.top; y < place.top + place.height; y++) {
    for (let x = place.left; x < place.left + place.width; x++) {
      const distance = Math.hypot(x + 0.5 - middleX, y + 0.5 - middleY);
      if (data[(y * width + x) * 4 + 3]! > 200 && distance < best.distance) best = { distance, x: x + 0.5, y: y + 0.5 };
    }
  }
  return { x: best.x / width, y: best.y / height };
}

const coverAt = ({ data }: Raster, at: number): number => data[at * 4 + 3]! / 255;

/** How much a pixel differs from the next ones; all outlines of the product count alike. */
function detailAt({ data, width }: Raster, at: number): number {
  const pixel = at * 4;
  let most = 0;
  for (const next of [pixel + 4, pixel + width * 4]) {
    const [here, there] = [data[pixel + 3]! > 127, (data[next + 3] ?? 0) > 127];
    const steps = [0, 1, 2].map((c) => Math.abs(data[pixel + c]! - data[next + c]!));
    if (here || there) most = Math.max(most, ...(here && there ? steps : [outline]));
  }
  return most;
}

/** How far a pixel stands out from both its sides, as the strokes of letters do. */
function strokeAt({ data, width }: Raster, at: number): number {
  const green = (pixel: number): number => data[pixel * 4 + 1] ?? 0;
  const strokes = [1, width].map((step) => {
    const [before, after] = [green(at) - green(at - step), green(at) - green(at + step)];
    return before * after > 0 ? Math.min(Math.abs(before), Math.abs(after)) : 0;
  });
  return data[at * 4 + 3]! > 200 ? Math.max(...strokes) : 0;
}

/** Answers the sum of a measure over any part of a picture. */
function sumUp(picture: Raster, measure: (picture: Raster, at: number) => number): Sum {
  const { width, height } = picture;
  const sums = new Float64Array((width + 1) * (height + 1));
  for (let y = 0; y < height; y++) {
    let row = 0;
    for (let x = 0; x < width; x++) {
      row += measure(picture, y * width + x);
      sums[(y + 1) * (width + 1) + x + 1] = sums[y * (width + 1) + x + 1]! + row;
    }
  }
  const at = (x: number, y: number): number => sums[y * (width + 1) + x]!;
  return ({ left, top, width: across, height: down }) =>
    at(left + across, top + down) - at(left, top + down) - at(left + across, top) + at(left, top);
}
