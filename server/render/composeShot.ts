import sharp, { type OverlayOptions, type Sharp } from 'sharp';
import { castLight } from './castLight.ts';
import type { CutOut, Shadow } from './cutOutProduct.ts';
import type { Light } from '../understanding/Wishes.ts';
import type { Colour } from '../understanding/readColour.ts';
import { hueTurn } from './hueTurn.ts';
import { inTurn } from './inTurn.ts';
import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';
import { toPixel } from './recolour.ts';
import { type SceneName, scenes } from './scenes.ts';
import { stillPath } from './stillPath.ts';

/** In every set a product one unit tall stands at `foot`; all as shares of the picture's edge. */
const stage = { foot: 0.711, unit: 0.383 };

export interface Shot {
  cutOut: CutOut;
  scene: SceneName;
  size: Size;
  /** The hue that a set without a colour of its own takes on, in degrees. */
  hue: number;
  /** The colour that the user has given such a set. */
  ground?: Colour;
  light?: Light;
  random: () => number;
  /** Which picture of a series this is: each has its own distance, place and side of the set. */
  variant: number;
  /** The height of the product as a share of the picture's; varies when it isn't given. */
  cover?: number;
  /** The most that its width may take of the picture's. */
  breadth?: number;
  /** Where its middle stands across the picture, 0 to 1. */
  across?: number;
}

/** Height of the product, its place across the picture, how near the set is, and the brightness of each picture of a series. */
const takes = [
  { cover: 0.6, aside: 0, zoom: 1.06, isMirrored: false, light: 1 },
  { cover: 0.74, aside: -0.05, zoom: 1, isMirrored: true, light: 1.04 },
  { cover: 0.46, aside: 0.09, zoom: 1.02, isMirrored: false, light: 0.96 },
  { cover: 0.66, aside: 0.05, zoom: 1.22, isMirrored: true, light: 0.98 },
  { cover: 0.52, aside: -0.1, zoom: 1.14, isMirrored: false, light: 1.05 },
];

/** Places a product on a set: a picture of exactly `size`, and where the product stands in it. */
export async function composeShot(shot: Shot): Promise<{ picture: Sharp; place: Place }> {
  const { cutOut, scene, size, random, across = 0.5 } = shot;
  const take = inTurn(takes, shot.variant);
  const breadth = shot.breadth ?? (scene === 'white' ? 0.78 : take.cover + 0.06);
  const cover = shot.cover ?? (scene === 'white' ? 0.7 + take.aside : take.cover) + random() * 0.03;
  const { product } = cutOut;
  const scale = Math.min((size.height * cover) / product.height, (size.width * breadth) / product.width);
  const [width, height] = [Math.round(product.width * scale), Math.round(product.height * scale)];
  const centre = size.width * (across + (scene === 'white' || shot.across ? 0 : take.aside));
  const foot = Math.min(size.height * 0.9, size.height * 0.53 + height / 2);
  const wished = { left: Math.round(centre - width / 2), top: Math.round(foot - height), width, height };

  // the ring behind a slim product would cross the title
  const set = placeSet(wished, size, scene === 'festive' ? Math.max(take.zoom, 1.3) : take.zoom);
  const place =
    scene === 'white'
      ? wished
      : { ...wished, top: Math.round(set.top + set.height * stage.foot + sink(wished) - height) };
  return { picture: await drawOnSet(shot, place, set), place };
}

/** Places a product where it is to stay, on a set that fits it as well as it can. */
export function composeAround(shot: Shot, place: Place): Promise<Sharp> {
  return drawOnSet(shot, place, placeSet(place, shot.size, 1));
}

/** The front of a product's foot lies before its middle, and so lower in the picture. */
const sink = ({ width }: Place): number => width * 0.06;

/** Where the whole set lies: as near as its stage fits the product, and covering the picture. */
function placeSet(product: Place, size: Size, zoom: number): Place {
  const unit = Math.max(product.height / 1.35, product.width);
  const edge = Math.max(unit / stage.unit, size.width, size.height) * zoom;
  const left = product.left + product.width / 2 - edge / 2;
  const top = product.top + product.height - sink(product) - edge * stage.foot;
  return {
    left: Math.round(Math.min(0, Math.max(size.width - edge, left))),
    top: Math.round(Math.min(0, Math.max(size.height - edge, top))),
    width: edge,
    height: edge,
  };
}

async function drawOnSet(shot: Shot, place: Place, set: Place): Promise<Sharp> {
  const { cutOut, scene, size } = shot;
  const { reflection, shadow } = scenes[scene];
  const ground =
    scene === 'white' ? sharp({ create: { ...size, channels: 3, background: '#fff' } }) : await cropSet(shot, set);
  const body = await lightProduct(cutOut.product, place, scene);
  const layers = [
    ...(cutOut.shadow ? [await castShadow(cutOut.shadow, place, size, shadow)] : []),
    ...(await touchGround(body, place, size, cutOut.shadow ? 0.45 : 0.9)),
    ...(reflection > 0 ? [await mirror(body, place, size, reflection)] : []),
    ...(scene === 'white' ? [{ input: drawWhiteRim(size) }] : []),
    toLayer(body, place.left, place.top),
  ];
  const picture = sharp(await ground.raw().toBuffer(), { raw: { ...size, channels: 3 } }).composite(layers);
  // white has to stay white
  return shot.light && scene !== 'white' ? castLight(await readRaster(picture), shot.light) : picture;
}

/** The product at its size, in the light of the set. */
async function lightProduct(product: Raster, { width, height }: Size, scene: SceneName): Promise<Raster> {
  const { light, tints } = scenes[scene];
  const resized = fromRaster(product).resize(width, height, { fit: 'fill' }).modulate({ brightness: light });
  if (!tints) return readRaster(resized);
  const [left, leftStrength, right, rightStrength] = tints;
  const glow = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><linearGradient id="glow">
    <stop offset="0" stop-color="${left}" stop-opacity="${leftStrength}"/><stop offset=".4" stop-color="${left}" stop-opacity="0"/>
    <stop offset=".6" stop-color="${right}" stop-opacity="0"/><stop offset="1" stop-color="${right}" stop-opacity="${rightStrength}"/>
  </linearGradient><rect width="${width}" height="${height}" fill="url(#glow)"/></svg>`;
  return readRaster(fromRaster(await readRaster(resized)).composite([{ input: Buffer.from(glow), blend: 'atop' }]));
}

async function cropSet({ scene, size, hue, ground, variant }: Shot, place: Place): Promise<Sharp> {
  const take = inTurn(takes, variant);
  const set = sharp(stillPath('sets', scene));
  const pixels = (await set.metadata()).width;
  const scale = pixels / place.width;
  const region = {
    left: Math.floor(-place.left * scale),
    top: Math.floor(-place.top * scale),
    width: Math.min(pixels, Math.round(size.width * scale)),
    height: Math.min(pixels, Math.round(size.height * scale)),
  };
  region.left = Math.min(region.left, pixels - region.width);
  region.top = Math.min(region.top, pixels - region.height);
  if (take.isMirrored) region.left = pixels - region.left - region.width; // the stage stays under the product
  const { hue: ownHue, isColourful, wall } = scenes[scene];
  const turn = isColourful && !ground ? hueTurn(ownHue, hue) : 0;
  const cropped = set
    .extract(region)
    .flop(take.isMirrored)
    .modulate({ hue: turn, saturation: turn === 0 ? 1 : 0.75, brightness: take.light })
    .resize(size.width, size.height, { fit: 'fill', kernel: 'cubic' })
    .removeAlpha();
  if (!ground || !(isColourful || wall)) return cropped;
  const plain = await readRaster(cropped);
  const painted = paintSet(plain, ground);
  if (!wall) return painted;
  const view = [region.left, region.top, region.width, region.height].map((length) => (length / pixels) * 1000);
  const outline = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}" viewBox="${view.join(' ')}" preserveAspectRatio="none"><path d="${wall}"/></svg>`;
  const cover = await readRaster(sharp(Buffer.from(outline)).flop(take.isMirrored));
  const backdrop = painted.ensureAlpha().composite([{ ...toLayer(cover), blend: 'dest-in' }]);
  const whole = fromRaster(plain).composite([toLayer(await readRaster(backdrop))]);
  return fromRaster(await readRaster(whole)).removeAlpha();
}

/** A set all in one colour, with its light and shadow. */
function paintSet({ data, ...set }: Raster, colour: Colour): Sharp {
  const lightAt = (at: number): number => Math.round(data[at]! * 0.3 + data[at + 1]! * 0.59 + data[at + 2]! * 0.11);
  let [sum, count] = [0, 0];
  for (let at = 0; at < data.length; at += 300, count++) sum += lightAt(at);
  const shades = toPixel(colour).map((wished) =>
    Uint8Array.from({ length: 256 }, (_, light) => 255 * (1 - (1 - wished / 255) ** ((light * count) / sum))),
  );
  const painted = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 3) {
    const light = lightAt(at);
    for (let c = 0; c < 3; c++) painted[at + c] = shades[c]![light]!;
  }
  return fromRaster({ data: painted, ...set });
}

/** Shadow and reflection end before a white picture does: shops want its rim pure. */
function drawWhiteRim({ width, height }: Size): Buffer {
  const sides = ['x2="1" y2="0"', 'x1="1" x2="0" y2="0"', 'x2="0" y2="1"', 'x2="0" y1="1" y2="0"'].map(
    (way, at) =>
      `<linearGradient id="s${at}" ${way}><stop offset=".02" stop-color="#fff"/><stop offset=".14" stop-color="#fff" stop-opacity="0"/></linearGradient><rect width="100%" height="100%" fill="url(#s${at})"/>`,
  );
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${sides.join('')}</svg>`,
  );
}

/** The part of a soft layer that lies inside the picture, enlarged to its place. */
async function softLayer(soft: Raster, place: Place, size: Size): Promise<OverlayOptions> {
  const scale = place.width / soft.width;
  const left = Math.max(0, Math.floor(-place.left / scale));
  const top = Math.max(0, Math.floor(-place.top / scale));
  const right = Math.min(soft.width, Math.ceil((size.width - place.left) / scale));
  const bottom = Math.min(soft.height, Math.ceil((size.height - place.top) / scale));
  const region = { left, top, width: right - left, height: bottom - top };
  const [x, y] = [Math.round(place.left + left * scale), Math.round(place.top + top * scale)];
  const enlarged = await readRaster(
    fromRaster(soft)
      .extract(region)
      .resize(Math.round(region.width * scale), Math.round(region.height * scale), { fit: 'fill', kernel: 'cubic' })
      .extract({
        left: Math.max(0, -x),
        top: Math.max(0, -y),
        width: Math.min(size.width - Math.max(0, x), Math.round(region.width * scale) - Math.max(0, -x)),
        height: Math.min(size.height - Math.max(0, y), Math.round(region.height * scale) - Math.max(0, -y)),
      }),
  );
  return toLayer(enlarged, Math.max(0, x), Math.max(0, y));
}

/** Black with the given darkness as its cover. */
function shade({ data, width, height }: Raster, strength: number): Raster {
  const pixels = Buffer.alloc(width * height * 4);
  for (let at = 0; at < data.length; at++) pixels[at * 4 + 3] = Math.min(255, data[at]! * strength);
  return { data: pixels, width, height, channels: 4 };
}

function castShadow({ darkness, box }: Shadow, place: Place, size: Size, strength: number): Promise<OverlayOptions> {
  const scale = place.width / box.width;
  const whole = {
    left: place.left - box.left * scale,
    top: place.top - box.top * scale,
    width: darkness.width * scale,
    height: darkness.height * scale,
  };
  return softLayer(shade(darkness, strength), whole, size);
}

/** The row at which each column of a product ends above the floor, or -1 for columns that don't reach it. */
function footLine({ data, width, height }: Raster): number[] {
  return Array.from({ length: width }, (_, x) => {
    let end = height - 1;
    while (end > height * 0.86 && data[(end * width + x) * 4 + 3]! < 128) end--;
    return end > height * 0.86 ? end : -1;
  });
}

/** The dark line where the product touches the floor, and a wide, weak shade around it. */
async function touchGround(body: Raster, place: Place, size: Size, strength: number): Promise<OverlayOptions[]> {
  const small = await readRaster(fromRaster(body).resize(200, 200, { fit: 'inside' }));
  const margin = 40;
  const [width, height] = [small.width + 2 * margin, small.height + 2 * margin];
  const line = Buffer.alloc(width * height);
  footLine(small).forEach((end, x) => {
    if (end < 0) return;
    const rows = [-4, -3, -2, -1, 0, 1].map((step) => end + step);
    for (const y of rows) {
      line[(y + 1 + margin) * width + x + margin] = small.data[(y * small.width + x) * 4 + 3] ?? 0;
    }
  });
  const scale = place.width / small.width;
  const whole = {
    left: place.left - margin * scale,
    top: place.top - margin * scale,
    width: width * scale,
    height: height * scale,
  };
  const soften = async (sigma: number, darkness: number): Promise<OverlayOptions> => {
    const soft = await readRaster(fromRaster({ data: line, width, height, channels: 1 }).blur(sigma).extractChannel(0));
    return softLayer(shade(soft, darkness), whole, size);
  };
  return Promise.all([soften(1.6, strength), soften(9, strength * 1.4)]);
}

/** What a polished floor shows: each column of the product mirrored at its own lower end, fading. */
async function mirror(body: Raster, place: Place, size: Size, strength: number): Promise<OverlayOptions> {
  const small = await readRaster(fromRaster(body).resize(240, 240, { fit: 'inside' }));
  const { data, width, height } = small;
  const depth = Math.round(height * 0.28);
  const pixels = Buffer.alloc(width * (height + depth) * 4);
  footLine(small).forEach((end, x) => {
    if (end < 0) return;
    for (let step = 0; step < depth; step++) {
      const from = ((end - step) * width + x) * 4;
      const to = ((end + 1 + step) * width + x) * 4;
      data.copy(pixels, to, from, from + 3);
      pixels[to + 3] = Math.round(data[from + 3]! * strength * (1 - step / depth) ** 1.5);
    }
  });
  const mirrored: Raster = { data: pixels, width, height: height + depth, channels: 4 };
  const soft = await readRaster(fromRaster(mirrored).blur(0.8));
  return softLayer(soft, { ...place, height: (place.height * (height + depth)) / height }, size);
}
