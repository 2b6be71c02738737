import { fromRaster, type Raster, readRaster } from './Raster.ts';

export interface Colouring {
  /** The hue that carries most colour, in degrees; missing for pictures without a clear one. */
  hue?: number;
  /** 0 black to 1 white, on average. */
  brightness: number;
}

export async function measureColouring(picture: Raster): Promise<Colouring> {
  const { data, channels } = await readRaster(fromRaster(picture).resize(24, 24, { fit: 'fill' }));
  let [across, up, light, count] = [0, 0, 0, 0];
  for (let at = 0; at < data.length; at += channels) {
    if (channels === 4 && data[at + 3]! < 128) continue;
    const [r, g, b] = [data[at]!, data[at + 1]!, data[at + 2]!];
    count++;
    light += (r + g + b) / 765;
    // the colour circle: red points right, green and blue a third of a turn each
    across += r - (g + b) / 2;
    up += (Math.sqrt(3) / 2) * (g - b);
  }
  if (count === 0) return { brightness: 0.5 };
  const hue = (Math.atan2(up, across) * 180) / Math.PI;
  const isColoured = Math.hypot(across, up) / count > 16;
  return { brightness: light / count, ...(isColoured ? { hue: (hue + 360) % 360 } : {}) };
}
