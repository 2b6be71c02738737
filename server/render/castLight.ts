/*
 * Relights a picture by laying a coloured radial glow over it as soft light, then adjusting
 * brightness and saturation. A missing tone or side falls back to neutral light from the left.
 */
import sharp, { type Sharp } from 'sharp';
import type { Light } from '../understanding/Wishes.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';

const colours = {
  warm: ['#ffd08a', '#9a7a58', '#5a4430'],
  cool: ['#cfe4ff', '#72839c', '#44506a'],
  neutral: ['#fffaf2', '#868482', '#5d5c60'],
} as const;
/**
 * The centre of the glow as shares of width and height; from the top it lies a tenth above the
 * edge.
 */
const middles = { left: [0, 0.3], right: [1, 0.3], top: [0.5, -0.1] } as const;
const brightness = { bright: 1.14, dim: 0.84 } as const;

/** A picture in other light: its tone, the side from which it comes, and how bright it is. */
export async function castLight(picture: Raster, { tone, side, strength }: Light): Promise<Sharp> {
  const { width, height } = picture;
  const [light, middle, dark] = colours[tone ?? 'neutral'];
  const [x, y] = middles[side ?? 'left'];
  const reach = strength === 'dim' ? 0.8 : 1.1; // a lamp leaves the corners dark
  const glow = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><radialGradient id="g" cx="${x}" cy="${y}" r="${reach}"><stop offset="0" stop-color="${light}"/><stop offset=".55" stop-color="${middle}"/><stop offset="1" stop-color="${dark}"/></radialGradient><rect width="64" height="64" fill="url(#g)"/></svg>`;
  // The glow is drawn at 64 pixels and stretched to the picture's size, which a soft gradient
  // bears well.
  const layer = await readRaster(
    sharp(await sharp(Buffer.from(glow)).png().toBuffer())
      .resize(width, height, { fit: 'fill', kernel: 'cubic' })
      .removeAlpha(),
  );
  // Blending needs a copy without transparency; the picture's own alpha is applied again
  // afterwards.
  const opaque = await readRaster(fromRaster(picture).removeAlpha());
  const lit = await readRaster(
    fromRaster(opaque).composite([
      { ...toLayer(layer), blend: 'soft-light' },
      { ...toLayer(picture), blend: 'dest-in' }, // a cut-out stays one
    ]),
  );
  return fromRaster(lit).modulate({ brightness: strength ? brightness[strength] : 1.04, saturation: 1.04 });
}
