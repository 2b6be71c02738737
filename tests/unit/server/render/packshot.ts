import sharp from 'sharp';
import type { ImageRequest } from '../../../../server/render/contract.ts';

/** A small picture. Each test adds what it is about. */
export const smallPicture: ImageRequest = {
  prompt: '',
  aspectRatio: '1:1',
  area: 96 ** 2,
  format: 'png',
  transparent: false,
  references: [],
  seed: 'job:0',
  variant: 0,
};

/** A red jug with a white label on a softly lit grey backdrop, 300 × 400 or larger, as JPEG. */
export function drawPackshot(scale = 1): Promise<Buffer> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${300 * scale}" height="${400 * scale}" viewBox="0 0 300 400">
    <defs>
      <radialGradient id="light" cx=".3" cy=".3" r="1"><stop offset="0" stop-color="#e2e0db"/><stop offset="1" stop-color="#c4c2be"/></radialGradient>
      <filter id="soft" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="12"/></filter>
    </defs>
    <rect width="300" height="400" fill="url(#light)"/>
    <ellipse cx="170" cy="318" rx="80" ry="14" opacity=".35" filter="url(#soft)"/>
    <circle cx="200" cy="200" r="40" fill="none" stroke="#b3261f" stroke-width="16"/>
    <rect x="90" y="100" width="110" height="220" rx="8" fill="#b3261f"/>
    <rect x="110" y="180" width="70" height="60" fill="#f4f2ee"/>
  </svg>`;
  return sharp(Buffer.from(drawing)).jpeg({ quality: 95 }).toBuffer();
}
