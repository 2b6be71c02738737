import type { Backdrop } from './fitBackground.ts';
import type { Mask } from './masks.ts';
import type { Raster } from './Raster.ts';

/** How the pixels of a photo look beside the bare backdrop at their place. */
export interface Likeness {
  /** The backdrop, perhaps in shadow. */
  isBackdrop: Mask;
  /** Light and hardly coloured: the backdrop in deep shadow or coloured light, or a pale product. */
  isPale: Mask;
  /** The largest difference of two pixels in one colour, as a share of the backdrop's. */
  contrast: (a: number, b: number) => number;
  /** The pixels around which nothing changes by more than a share. */
  smooth: (mask: Mask, most: number) => Mask;
}

export function compareToBackdrop({ data, width, height, channels }: Raster, { colours, noise }: Backdrop): Likeness {
  const count = width * height;
  // each colour as a share of the backdrop's: 1 is the bare backdrop, less is shadow
  const shares = new Float32Array(count * 3);
  const [isBackdrop, isPale] = [new Uint8Array(count), new Uint8Array(count)];
  const tolerance = 0.014 + 2 * noise;
  for (let at = 0; at < count; at++) {
    const red = (shares[at * 3] = data[at * channels]! / colours[at * 3]!);
    const green = (shares[at * 3 + 1] = data[at * channels + 1]! / colours[at * 3 + 1]!);
    const blue = (shares[at * 3 + 2] = data[at * channels + 2]! / colours[at * 3 + 2]!);
    const light = (red + green + blue) / 3;
    const tint = Math.max(red, green, blue) - Math.min(red, green, blue);
    // a shadow takes nearly the same share of all colours, and never brightens
    const shadowTint = Math.min(0.06, 0.33 * (1 - light));
    if (light > 0.5 && light < 1 + tolerance && tint < tolerance + shadowTint) isBackdrop[at] = 1;
    if (light > 0.45 && light < 1.12 && tint < 0.25) isPale[at] = 1;
  }

  const contrast = (a: number, b: number): number => {
    const [from, to] = [Math.max(0, a) * 3, Math.min(count - 1, b) * 3];
    return Math.max(
      Math.abs(shares[from]! - shares[to]!),
      Math.abs(shares[from + 1]! - shares[to + 1]!),
      Math.abs(shares[from + 2]! - shares[to + 2]!),
    );
  };
  const smooth = (mask: Mask, most: number): Mask =>
    mask.map((value, at) =>
      value && contrast(at - 1, at + 1) < most && contrast(at - width, at + width) < most ? 1 : 0,
    );
  return { isBackdrop, isPale, contrast, smooth };
}
