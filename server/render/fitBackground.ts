import type { Raster } from './Raster.ts';

/** A curved surface over the picture: what a plain, softly lit backdrop looks like in one colour channel. */
const termsAt = (x: number, y: number): number[] => [1, x, y, x * x, x * y, y * y];

const valueAt = (surface: number[], terms: number[]): number =>
  surface.reduce((sum, coefficient, index) => sum + coefficient * terms[index]!, 0);

/** Solves the normal equations of a least-squares fit by elimination. */
function solve(matrix: number[][], right: number[]): number[] {
  const rows = matrix.map((row, index) => [...row, right[index]!]);
  for (let column = 0; column < rows.length; column++) {
    const rest = rows.slice(column);
    const pivot = rest.reduce((best, row) => (Math.abs(row[column]!) > Math.abs(best[column]!) ? row : best));
    rows.splice(rows.indexOf(pivot), 1);
    rows.splice(column, 0, pivot);
    for (const row of rows) {
      if (row === pivot) continue;
      const factor = row[column]! / (pivot[column]! || 1e-9);
      for (let index = column; index < row.length; index++) row[index]! -= factor * pivot[index]!;
    }
  }
  return rows.map((row, index) => row.at(-1)! / (row[index]! || 1e-9));
}

function borderOf({ width, height }: Raster): number[] {
  const border: number[] = [];
  for (const inset of [0, 2]) {
    for (let x = 0; x < width; x += 2) border.push(inset * width + x, (height - 1 - inset) * width + x);
    for (let y = 0; y < height; y += 2) border.push(y * width + inset, y * width + width - 1 - inset);
  }
  return border;
}

export interface Backdrop {
  /** What the picture would show without the product and its shadow: red, green and blue of each pixel. */
  colours: Float32Array;
  /** How far its pixels usually stray from that, as a share of their brightness. */
  noise: number;
}

/** A noisier backdrop has a pattern, which would pass for shadow or for a part of the product. */
export const isPlain = (backdrop: Backdrop | undefined): backdrop is Backdrop =>
  backdrop !== undefined && backdrop.noise < 0.009;

/** The plain backdrop of a picture, or undefined when its border doesn't show one. */
export function fitBackground(picture: Raster): Backdrop | undefined {
  const { data, width, height, channels } = picture;
  const border = borderOf(picture);
  const terms = border.map((at) => termsAt((at % width) / width - 0.5, Math.floor(at / width) / height - 0.5));

  let inliers = border.map((_, index) => index);
  let surfaces: number[][] = [];
  let misfits: number[] = [];
  for (let pass = 0; pass < 4; pass++) {
    const matrix = termsAt(0, 0).map((_, row) =>
      termsAt(0, 0).map((__, column) => inliers.reduce((sum, i) => sum + terms[i]![row]! * terms[i]![column]!, 0)),
    );
    surfaces = [0, 1, 2].map((channel) =>
      solve(
        matrix,
        termsAt(0, 0).map((_, row) =>
          inliers.reduce((sum, i) => sum + terms[i]![row]! * data[border[i]! * channels + channel]!, 0),
        ),
      ),
    );
    misfits = border.map((at, i) =>
      Math.max(...surfaces.map((surface, c) => Math.abs(valueAt(surface, terms[i]!) - data[at * channels + c]!))),
    );
    const usual = misfits.toSorted((a, b) => a - b)[Math.floor(misfits.length * 0.75)]!;
    inliers = border.map((_, index) => index).filter((index) => misfits[index]! <= Math.max(4, usual * 1.5));
  }
  if (misfits.filter((misfit) => misfit > 14).length > border.length * 0.3) return undefined;

  const colours = new Float32Array(width * height * 3);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const place = termsAt(x / width - 0.5, y / height - 0.5);
      for (const surface of surfaces) colours[at++] = Math.max(1, valueAt(surface, place));
    }
  }
  const usual = misfits.toSorted((a, b) => a - b)[Math.floor(misfits.length / 2)]!;
  return { colours, noise: usual / 200 };
}
