import sharp from 'sharp';
import { connectedRegions } from './connectedRegions.ts';
import { fitBackground } from './fitBackground.ts';
import type { Backdrop } from './fitBackground.ts';
import { enlarge, fromRaster, readRaster } from './Raster.ts';
import type { Raster } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';

/** A product freed from its backdrop. */
export interface CutOut {
  /** Cropped to the product, with transparency. */
  product: Raster;
  /** Where it stood in the photo, in pixels of `product`. */
  place: Box;
  /** The shadow that it threw on its backdrop; missing for pictures that came without one. */
  shadow?: Shadow;
}

export interface Shadow {
  /** Darkness of the whole photo without its product: 0 none, 255 black. */
  darkness: Raster;
  /** Where the product stood, in pixels of `darkness`. */
  box: Box;
}

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

const analysisEdge = 480;

/** Frees the product from a plain backdrop or keeps the transparency it has; undefined when the photo has a real scene. */
export async function cutOutProduct(photo: Buffer, longEdge: number): Promise<CutOut | undefined> {
  const upright = sharp(photo).rotate().resize(longEdge, longEdge, { fit: 'inside', withoutEnlargement: true });
  const picture = await readRaster(upright.toColourspace('srgb').ensureAlpha());
  const small = await readRaster(fromRaster(picture).resize(analysisEdge, analysisEdge, { fit: 'inside' }).blur(0.7));
  if (hasTransparentGround(small)) {
    const place = boxOf(picture);
    return place && { product: await crop(picture, place), place };
  }

  const backdrop = fitBackground(small);
  if (!backdrop) return undefined;
  const { isProduct, isGround } = findProduct(small, backdrop);
  const share = isProduct.reduce((sum, value) => sum + value, 0) / isProduct.length;
  if (share < 0.01 || share > 0.9) return undefined;

  await applyMatte(picture, small, isProduct);
  const box = boxOf(picture);
  if (!box) return undefined;
  const scale = small.width / picture.width;
  return {
    product: await crop(picture, box),
    place: box,
    shadow: {
      darkness: await readRaster(
        fromRaster(findShadow(small, backdrop, isGround))
          .blur(1.5)
          .extractChannel(0),
      ),
      box: { left: box.left * scale, top: box.top * scale, width: box.width * scale, height: box.height * scale },
    },
  };
}

function hasTransparentGround({ data }: Raster): boolean {
  let clear = 0;
  for (let at = 3; at < data.length; at += 4) if (data[at]! < 16) clear++;
  return clear > data.length * 0.01;
}

function boxOf({ data, width, height }: Raster): Box | undefined {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      if (data[at]! < 24) continue;
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < top) top = y;
      bottom = y;
    }
  }
  return right < 0 ? undefined : { left, top, width: right - left + 1, height: bottom - top + 1 };
}

const crop = (picture: Raster, box: Box): Promise<Raster> => readRaster(fromRaster(picture).extract(box));

/** 1 for each pixel of the product. */
function findProduct(picture: Raster, backdrop: Backdrop): { isProduct: Uint8Array; isGround: Uint8Array } {
  const { data, width, height, channels } = picture;
  const count = width * height;
  // each colour as a share of the backdrop's: 1 is the bare backdrop, less is shadow
  const shares = new Float32Array(count * 3);
  for (let at = 0; at < count; at++) {
    for (let c = 0; c < 3; c++) shares[at * 3 + c] = data[at * channels + c]! / backdrop.colours[at * 3 + c]!;
  }
  const contrast = (a: number, b: number) => {
    let most = 0;
    for (let c = 0; c < 3; c++) most = Math.max(most, Math.abs(shares[a * 3 + c]! - shares[b * 3 + c]!));
    return most;
  };
  const isSmooth = (at: number, most: number) =>
    contrast(Math.max(0, at - 1), Math.min(count - 1, at + 1)) < most &&
    contrast(Math.max(0, at - width), Math.min(count - 1, at + width)) < most;

  const tolerance = 0.014 + 2 * backdrop.noise;
  const isBare = new Uint8Array(count);
  const isPale = new Uint8Array(count);
  const hasBackdropColour = new Uint8Array(count);
  for (let at = 0; at < count; at++) {
    const [r, g, b] = [shares[at * 3]!, shares[at * 3 + 1]!, shares[at * 3 + 2]!];
    const light = (r + g + b) / 3;
    const tint = Math.max(r, g, b) - Math.min(r, g, b);
    if (Math.abs(light - 1) < tolerance && tint < tolerance) isBare[at] = 1;
    if (light > 0.45 && light < 1.12 && tint < 0.25) isPale[at] = 1;
    const shadowTint = Math.min(0.06, 0.33 * (1 - light));
    if (light > 0.5 && light < 1 + tolerance && tint < tolerance + shadowTint) hasBackdropColour[at] = 1;
  }
  const isBackdrop = hasBackdropColour.map((value, at) => (value && isSmooth(at, 0.05) ? 1 : 0));

  // the way from the border may not lead through gaps where a product as light as the backdrop melts into it
  const gap = 2;
  const closed = grow(
    isBackdrop.map((value) => 1 - value),
    width,
    gap,
  );
  const outside = new Uint8Array(count);
  for (const region of connectedRegions(
    closed.map((value) => 1 - value),
    width,
  )) {
    if (region.some((at) => at < width || at >= count - width || at % width === 0 || at % width === width - 1)) {
      for (const at of region) outside[at] = 1;
    }
  }
  const isProduct = outside.map((value) => 1 - value);
  const widen = (rings: number, through: Uint8Array) => {
    for (let ring = 0; ring < rings; ring++) {
      const beside = grow(
        isProduct.map((value) => 1 - value),
        width,
        1,
      );
      for (let at = 0; at < count; at++) if (beside[at] && through[at]) isProduct[at] = 0;
    }
  };
  widen(gap + 1, isBackdrop);
  widen(2, hasBackdropColour); // the rim, which only seemed to be an edge

  const smallest = count * 0.0008;
  // what shows through a handle has sharp edges all around; on pure white it could as well be a white label
  const seenThrough = isProduct.map((value, at) => (value && isBare[at] && backdrop.colours[at * 3]! < 248 ? 1 : 0));
  for (const region of connectedRegions(seenThrough, width)) {
    const edge = region.flatMap((at) =>
      [-1, 1, -width, width].filter((step) => !seenThrough[at + step]).map((step) => [at, at + 4 * step] as const),
    );
    const cuts = edge.filter(([at, beyond]) => contrast(at, Math.min(count - 1, Math.max(0, beyond))) > 0.045);
    if (region.length > smallest && cuts.length > edge.length * 0.7) for (const at of region) isProduct[at] = 0;
  }
  // coloured light that glass throws on the backdrop melts into it
  const glow = isProduct.map((value, at) => (value && isPale[at] && isSmooth(at, 0.02) ? 1 : 0));
  for (const region of connectedRegions(glow, width)) {
    const edge = region.flatMap((at) => [at - 1, at + 1, at - width, at + width].filter((beside) => !glow[beside]));
    const open = edge.filter((at) => !isProduct[at]);
    if (region.length > smallest && open.length > edge.length * 0.35) for (const at of region) isProduct[at] = 0;
  }

  const isGround = isProduct.map((value) => 1 - value);
  dropCable(isProduct, width, 1);
  dropCable(isProduct, width, -1);

  // at the foot, where the shadow is deepest, the rim belongs to the side whose colour it is nearer to
  const rows = [Math.floor(isProduct.indexOf(1) / width), Math.floor(isProduct.lastIndexOf(1) / width)] as const;
  const foot = rows[1] - (rows[1] - rows[0]) * 0.22;
  const isAround = isProduct.map((value) => 1 - value);
  const ground = spreadColours(picture, isAround, 12);
  const body = spreadColours(
    picture,
    grow(isAround, width, 5).map((value) => 1 - value),
    16,
  );
  const isNearerToGround = isPale.map((pale, at) => {
    if (!pale || at < foot * width) return 0;
    const distanceTo = (other: Raster) =>
      [0, 1, 2].reduce((sum, c) => sum + Math.abs(data[at * channels + c]! - other.data[at * channels + c]!), 0);
    return distanceTo(ground) < distanceTo(body) ? 1 : 0;
  });
  widen(12, isNearerToGround);

  const core = grow(
    isProduct.map((value) => 1 - value),
    width,
    5,
  ).map((value) => 1 - value);
  const solid = grow(core, width, 6);
  for (let at = Math.round(foot) * width; at < count; at++) if (isPale[at] && !solid[at]) isProduct[at] = 0;

  const pieces = connectedRegions(isProduct, width);
  const largest = Math.max(0, ...pieces.map((piece) => piece.length));
  for (const piece of pieces) if (piece.length < largest * 0.01) for (const at of piece) isProduct[at] = 0;
  return { isProduct, isGround };
}

/** Removes a cable or cord that leaves the photo at one side: it would end in mid-air. */
function dropCable(isProduct: Uint8Array, width: number, step: 1 | -1): void {
  const height = isProduct.length / width;
  const thinnest = height * 0.035;
  const edge = step === 1 ? 0 : width - 1;
  for (let row = 0; row < height; row++) {
    if (!isProduct[row * width + edge]) continue;
    let [top, bottom] = [row, row];
    while (isProduct[(bottom + 1) * width + edge]) bottom++;
    row = bottom + 1;
    for (let x = edge; x >= 0 && x < width && top <= bottom && bottom - top < thinnest; x += step) {
      for (let y = top; y <= bottom; y++) isProduct[y * width + x] = 0;
      // the cord goes on where the next column continues this one
      let [above, below] = [top - 1, bottom + 1];
      while (above <= below && !isProduct[above * width + x + step]) above++;
      while (below >= above && !isProduct[below * width + x + step]) below--;
      while (above <= below && isProduct[(above - 1) * width + x + step]) above--;
      while (above <= below && isProduct[(below + 1) * width + x + step]) below++;
      [top, bottom] = [above, below];
    }
  }
}

/** The mask widened by so many pixels on all sides. */
function grow(mask: Uint8Array, width: number, by: number): Uint8Array {
  let grown = mask;
  for (let ring = 0; ring < by; ring++) {
    const before = grown;
    grown = before.map((value, at) =>
      value || before[at - 1] || before[at + 1] || before[at - width] || before[at + width] ? 1 : 0,
    );
  }
  return grown;
}

function findShadow(picture: Raster, backdrop: Backdrop, isGround: Uint8Array): Raster {
  const { data, width, height, channels } = picture;
  const darkness = Buffer.alloc(width * height);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at++) {
      const light = data[at * channels + 1]! / backdrop.colours[at * 3 + 1]!;
      // towards the edges of the photo it fades, since there it would end in a line
      const fade = Math.min(1, (8 * Math.min(x, width - 1 - x)) / width, (8 * Math.min(y, height - 1 - y)) / height);
      darkness[at] = Math.round(255 * fade * Math.min(1, Math.max(0, 0.965 - light)));
    }
  }
  const isBare = grow(
    isGround.map((value) => 1 - value),
    width,
    2,
  ).map((value) => 1 - value);
  return spreadColours({ data: darkness, width, height, channels: 1 }, isBare);
}

/** Gives the full picture its transparency and frees the rim from the backdrop's colour. */
async function applyMatte(picture: Raster, small: Raster, isProduct: Uint8Array): Promise<void> {
  const { data, width, height } = picture;
  const isGround = isProduct.map((value) => 1 - value);
  const surelyGround = grow(isProduct, small.width, 1).map((value) => 1 - value);
  const surelyProduct = grow(isGround, small.width, 2).map((value) => 1 - value);
  const mask: Raster = {
    data: Buffer.from(isProduct.map((value) => value * 255)),
    width: small.width,
    height: small.height,
    channels: 1,
  };
  const [cover, ground, body] = await Promise.all([
    readRaster(fromRaster(mask).blur(1.2).extractChannel(0)).then((soft) => enlarge(soft, width, height)),
    enlarge(spreadColours(small, surelyGround, 8), width, height),
    enlarge(spreadColours(small, surelyProduct, 5), width, height),
  ]);

  for (let at = 0; at < width * height; at++) {
    const inside = cover.data[at]! / 255;
    if (inside < 0.02 || inside > 0.98) {
      data[at * 4 + 3] = inside < 0.5 ? 0 : 255;
      continue;
    }
    // a pixel of the rim mixes the colours on both sides: how far it lies between them is its cover
    let [along, distance] = [0, 0];
    for (let c = at * 4; c < at * 4 + 3; c++) {
      const span = body.data[c]! - ground.data[c]!;
      along += (data[c]! - ground.data[c]!) * span;
      distance += span * span;
    }
    const trust = Math.min(1, Math.max(0, (distance - 400) / 1600));
    const byColour = Math.min(1, Math.max(0, along / Math.max(1, distance)));
    const byPlace = Math.min(1, Math.max(0, inside * 2.4 - 0.9));
    const share = byPlace + (byColour - byPlace) * trust;
    for (let c = at * 4; c < at * 4 + 3; c++) {
      data[c] = Math.min(255, Math.max(0, data[c]! + (1 - share) * (body.data[c]! - ground.data[c]!)));
    }
    data[at * 4 + 3] = Math.round(255 * share);
  }
}
