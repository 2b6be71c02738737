import sharp, { type OverlayOptions, type Sharp } from 'sharp';
import { composeShot, type Shot } from './composeShot.ts';
import { createPen, type Pen } from './createPen.ts';
import { type Detail, findDetails } from './findDetails.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';
import type { Measure } from './readBrief.ts';
import { type Area, inTurn, type Panel, type SheetLayout, varyLayout } from './sheetLayouts.ts';
import type { Place, Size } from './pictureSize.ts';

/** The papers of a series, each in the quiet tone of the product. */
const papers = [
  [22, 94],
  [14, 24],
  [30, 86],
] as const;

/** What close-ups are called, from the highest to the lowest, by their number. */
const detailNames: Record<number, string[]> = {
  2: ['上部细节', '下部细节'],
  3: ['上部细节', '中部细节', '下部细节'],
};

/** What the user says that a sheet must show. */
export interface SheetWords {
  headline: string | undefined;
  isWordless: boolean;
  measures: Measure[];
  /** Takes the place of a sheet's own note. */
  note?: string;
}

/** A template's sheet of several views: a picture of exactly the shot's size. */
export async function composeSheet(shot: Shot, template: SheetLayout, words: SheetWords): Promise<Sharp> {
  const { size, variant } = shot;
  const layout = varyLayout(template, variant);
  const hue = Math.round(shot.hue);
  const [saturation, lightness] = inTurn(papers, variant);
  const paper = `hsl(${hue}, ${saturation}%, ${lightness}%)`;
  const accent = `hsl(${hue}, 22%, 42%)`;
  const mount = `hsl(${hue}, 22%, 94%)`;
  const places = layout.panels.map(({ area }) => placeOf(area, size));
  const closeUps = layout.panels.flatMap((panel, index) =>
    panel.show === 'closeUp' ? { panel, ...places[index]! } : [],
  );
  const details = await findDetails(
    shot.cutOut.product,
    closeUps.map(({ panel, width, height }) => ({ width, height, share: panel.size })),
    closeUps.map(({ panel }) => panel.height),
    layout.isLabelled === true,
  );
  if (layout.isLabelled) details.sort((one, other) => one.spot.y - other.spot.y);
  const panels: OverlayOptions[] = [];
  let product: Place | undefined;
  let next = 0;
  const shownDetails: { detail: Detail; place: Place }[] = [];
  for (const [index, panel] of layout.panels.entries()) {
    const place = places[index]!;
    let drawn: Sharp;
    if (panel.show === 'product') {
      const view = await drawView(shot, panel, place);
      drawn = view.picture;
      product ??= view.place;
    } else {
      const detail = details[next++];
      if (!detail) continue; // better no window than one that shows nothing
      shownDetails.push({ detail, place });
      drawn = await drawCloseUp(shot.cutOut.product, detail, place, mount);
    }
    const picture = panel.rounded ? await roundOff(drawn, place, size) : drawn;
    panels.push(toLayer(await readRaster(picture), place.left, place.top));
  }
  const sheet = await readRaster(sharp({ create: { ...size, channels: 3, background: paper } }).composite(panels));

  const write = await createPen(sheet);
  const typeScale = Math.min(size.width, size.height * (layout.isLong ? 0.56 : 1.25));
  const labelHeight = typeSizes.label * typeScale;
  const drawing = [
    ...(product && layout.hasLeaders
      ? shownDetails.map(({ detail, place }) => leader(detail.spot, product, place, size, accent))
      : []),
    ...(product && layout.isMeasured ? measure(product, words.measures, typeScale, size, accent, write) : []),
    ...(layout.isLabelled && !words.isWordless
      ? shownDetails.map(({ place }, index) =>
          write({
            text: detailNames[shownDetails.length]?.[index] ?? '细节',
            x: place.left + place.width / 2,
            base: place.top + place.height + 1.4 * labelHeight,
            height: labelHeight,
            anchor: 'middle',
          }),
        )
      : []),
    ...(words.isWordless ? [] : layout.captions).map(({ text, x, y, style, centred, endsThere }) => {
      const own = { title: words.headline, note: words.note }[style as string];
      const line = own ?? inTurn([text].flat(), variant);
      return write({
        text: line,
        x: x * size.width,
        base: y * size.height,
        height: Math.min(typeSizes[style] * typeScale, (0.84 * size.width) / line.length),
        anchor: centred ? 'middle' : endsThere ? 'end' : 'start',
        isButton: style === 'button',
      });
    }),
  ];
  const overlay = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${drawing.join('')}</svg>`;
  return fromRaster(sheet).composite([{ input: Buffer.from(overlay) }]);
}

function placeOf([left, top, width, height]: Area, size: Size): Place {
  const x = Math.round(left * size.width);
  const y = Math.round(top * size.height);
  return {
    left: x,
    top: y,
    width: Math.round((left + width) * size.width) - x,
    height: Math.round((top + height) * size.height) - y,
  };
}

function drawView(shot: Shot, panel: Extract<Panel, { show: 'product' }>, { width, height }: Place) {
  const scene = panel.scene === 'chosen' ? shot.scene : inTurn([panel.scene].flat(), shot.variant);
  const { cover, breadth, across } = panel;
  return composeShot({ ...shot, scene, size: { width, height }, cover, breadth, across });
}

async function drawCloseUp(product: Raster, { part }: Detail, { width, height }: Size, mount: string): Promise<Sharp> {
  const enlarged = await readRaster(
    fromRaster(product).extract(part).resize(width, height, { fit: 'fill' }).sharpen({ sigma: 0.8 }),
  );
  return fromRaster(enlarged).flatten({ background: mount });
}

async function roundOff(picture: Sharp, { width, height }: Place, size: Size): Promise<Sharp> {
  const radius = Math.min(size.width, size.height) * 0.02;
  const shape = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="${width}" height="${height}" rx="${radius}"/></svg>`;
  const rim = shape.replace('/></svg>', ` fill="none" stroke="#fff" stroke-width="${radius * 0.3}"/></svg>`);
  const flat = await readRaster(picture.ensureAlpha());
  return fromRaster(flat).composite([{ input: Buffer.from(rim) }, { input: Buffer.from(shape), blend: 'dest-in' }]);
}

const typeSizes = { title: 0.058, subtitle: 0.027, label: 0.024, note: 0.018, button: 0.03 };

function leader(spot: { x: number; y: number }, product: Place, panel: Place, size: Size, accent: string): string {
  const stroke = Math.min(size.width, size.height) * 0.0016;
  const [x, y] = [product.left + spot.x * product.width, product.top + spot.y * product.height];
  const side = panel.left > x ? panel.left : panel.left + panel.width;
  const line = `M${x} ${y}L${side} ${panel.top + panel.height / 2}`;
  // the pale rim shows it on products of its own colour
  return `<path d="${line}" stroke="#fff" stroke-opacity=".6" stroke-width="${stroke * 2.5}"/><path d="${line}" stroke="${accent}" stroke-width="${stroke}"/><circle cx="${x}" cy="${y}" r="${stroke * 4}" fill="#fff" stroke="${accent}" stroke-width="${stroke * 1.5}"/>`;
}

/** Lines along the outer side and below a product, and under them what else the user has told. */
function measure(product: Place, measures: Measure[], scale: number, size: Size, accent: string, write: Pen): string[] {
  const { left, top, width, height } = product;
  const gap = scale * 0.04;
  const mark = gap * 0.25;
  const isAtLeft = left + width / 2 < size.width / 2;
  const [x, y] = [isAtLeft ? left - gap : left + width + gap, top + height + gap];
  const upright = measures.find(({ name }) => name === '高');
  const level = measures.find(({ name }) => /长|宽|径/.test(name));
  const others = measures.filter((one) => one !== upright && one !== level);
  const draw = (path: string): string =>
    `<path d="${path}" fill="none" stroke="${accent}" stroke-width="${gap * 0.05}"/>`;
  const label = (told: Measure[], centre: number, base: number): string => {
    const text = told.map(({ name, value }) => `${name} ${value}`).join(' · ');
    return write({ text, x: centre, base, height: typeSizes.label * scale, anchor: 'middle' });
  };
  const [besides, middle] = [isAtLeft ? x - gap * 0.4 : x + gap, top + height / 2];
  return [
    upright
      ? draw(`M${x} ${top}V${top + height}M${x - mark} ${top}h${2 * mark}M${x - mark} ${top + height}h${2 * mark}`) +
        `<g transform="rotate(-90 ${besides} ${middle})">${label([upright], besides, middle)}</g>`
      : '',
    level
      ? draw(`M${left} ${y}H${left + width}M${left} ${y - mark}v${2 * mark}M${left + width} ${y - mark}v${2 * mark}`) +
        label([level], left + width / 2, y + gap)
      : '',
    others.length > 0 ? label(others, left + width / 2, y + 2 * gap) : '',
  ];
}
