import sharp, { type OverlayOptions, type Sharp } from 'sharp';
import { canWriteChinese } from './canWriteChinese.ts';
import { composeShot, type Shot } from './composeShot.ts';
import type { CutOut } from './cutOutProduct.ts';
import { findDetail } from './findDetail.ts';
import { fromRaster, readRaster, toLayer } from './Raster.ts';
import { type Area, type Caption, mirrorLayout, type Panel, type SheetLayout } from './sheetLayouts.ts';
import type { Place, Size } from './pictureSize.ts';

interface Tone {
  paper: string;
  ink: string;
  accent: string;
}

/** Paper, writing and lines in one quiet tone. */
const toneOf = (hue: number): Tone => ({
  paper: `hsl(${hue}, 22%, 94%)`,
  ink: `hsl(${hue}, 12%, 20%)`,
  accent: `hsl(${hue}, 22%, 42%)`,
});

/** A template's sheet of several views: a picture of exactly the shot's size. */
export async function composeSheet(shot: Shot, template: SheetLayout, headline: string | undefined): Promise<Sharp> {
  const { size, variant } = shot;
  const layout = variant % 2 ? mirrorLayout(template) : template;
  const tone = toneOf(Math.round(shot.hue));
  const places = layout.panels.map(({ area }) => placeOf(area, size));
  const panels: OverlayOptions[] = [];
  let product: Place | undefined;
  for (const [index, panel] of layout.panels.entries()) {
    const place = places[index]!;
    let drawn: Sharp;
    if (panel.show === 'product') {
      const view = await drawView(shot, panel, place);
      drawn = view.picture;
      product ??= view.place;
    } else {
      drawn = await drawCloseUp(shot.cutOut, panel, place, tone);
    }
    const picture = panel.rounded ? await roundOff(drawn, place, size) : drawn;
    panels.push(toLayer(await readRaster(picture), place.left, place.top));
  }

  const captions = (await canWriteChinese()) ? layout.captions : [];
  const typeScale = Math.min(size.width, size.height * (layout.isLong ? 0.56 : 0.9));
  const drawing = [
    ...(product ? (layout.leaders ?? []).map((spot) => leader(spot, product, places[spot.panel]!, size, tone)) : []),
    ...(product && layout.measured ? [measures(product, size, tone)] : []),
    ...captions.map((caption) => write(caption, headline, typeScale, size, tone)),
  ];
  const overlay = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${drawing.join('')}</svg>`;
  return sharp({ create: { ...size, channels: 3, background: tone.paper } }).composite([
    ...panels,
    { input: Buffer.from(overlay) },
  ]);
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
  const scene = panel.scene === 'chosen' ? shot.scene : panel.scene;
  const { cover, breadth, across } = panel;
  return composeShot({ ...shot, scene, size: { width, height }, cover, breadth, across });
}

async function drawCloseUp(
  { product }: CutOut,
  panel: Extract<Panel, { show: 'closeUp' }>,
  { width, height }: Place,
  tone: Tone,
): Promise<Sharp> {
  // the part shown has the window's ratio and stays inside the product, as far as that is large enough
  const reach = Math.max(product.width, product.height) * panel.size;
  const scale = Math.min(reach / Math.max(width, height), product.width / width, product.height / height);
  const part = { width: Math.max(1, Math.floor(width * scale)), height: Math.max(1, Math.floor(height * scale)) };
  const region = await findDetail(product, part, panel.height);
  const enlarged = await readRaster(
    fromRaster(product).extract(region).resize(width, height, { fit: 'fill' }).sharpen({ sigma: 0.8 }),
  );
  return fromRaster(enlarged).flatten({ background: tone.paper });
}

async function roundOff(picture: Sharp, { width, height }: Place, size: Size): Promise<Sharp> {
  const radius = Math.min(size.width, size.height) * 0.02;
  const shape = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="${width}" height="${height}" rx="${radius}"/></svg>`;
  const rim = shape.replace('/></svg>', ` fill="none" stroke="#fff" stroke-width="${radius * 0.3}"/></svg>`);
  const flat = await readRaster(picture.ensureAlpha());
  return fromRaster(flat).composite([{ input: Buffer.from(rim) }, { input: Buffer.from(shape), blend: 'dest-in' }]);
}

const typeSizes = { title: 0.058, subtitle: 0.027, label: 0.024, note: 0.018, button: 0.03 };
const fonts = "'Noto Sans SC','Noto Sans CJK SC','Source Han Sans SC','PingFang SC','Microsoft YaHei',sans-serif";

function write(caption: Caption, headline: string | undefined, scale: number, size: Size, tone: Tone): string {
  const { x, y, style, centred, endsThere, light } = caption;
  const anchor = centred ? 'middle' : endsThere ? 'end' : 'start';
  const text = style === 'title' ? (headline ?? caption.text) : caption.text;
  const height = typeSizes[style] * scale;
  const [left, base] = [x * size.width, y * size.height];
  const colour = light || style === 'button' ? '#fff6e6' : tone.ink;
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  const pill =
    style === 'button'
      ? `<rect x="${left - height * 3.6}" y="${base - height * 1.55}" width="${height * 7.2}" height="${height * 2.4}" rx="${height * 1.2}" fill="#7d1411"/>`
      : '';
  return `${pill}<text x="${left}" y="${base}" font-family="${fonts}" font-size="${height}" font-weight="${style === 'title' ? 700 : 400}" letter-spacing="${height * 0.04}" text-anchor="${anchor}" fill="${colour}">${escaped}</text>`;
}

function leader(spot: { x: number; y: number }, product: Place, panel: Place, size: Size, tone: Tone): string {
  const stroke = Math.min(size.width, size.height) * 0.0016;
  const [x, y] = [product.left + spot.x * product.width, product.top + spot.y * product.height];
  const side = panel.left > x ? panel.left : panel.left + panel.width;
  const line = `M${x} ${y}L${side} ${panel.top + panel.height / 2}`;
  return `<path d="${line}" stroke="${tone.accent}" stroke-width="${stroke}"/><circle cx="${x}" cy="${y}" r="${stroke * 4}" fill="#fff" stroke="${tone.accent}" stroke-width="${stroke * 1.5}"/>`;
}

/** A line along the height at the left and along the width below, with end marks. */
function measures({ left, top, width, height }: Place, size: Size, tone: Tone): string {
  const gap = Math.min(size.width, size.height) * 0.04;
  const mark = gap * 0.25;
  const [x, y] = [left - gap, top + height + gap];
  const upright = `M${x} ${top}V${top + height}M${x - mark} ${top}h${2 * mark}M${x - mark} ${top + height}h${2 * mark}`;
  const level = `M${left} ${y}H${left + width}M${left} ${y - mark}v${2 * mark}M${left + width} ${y - mark}v${2 * mark}`;
  return `<path d="${upright}${level}" fill="none" stroke="${tone.accent}" stroke-width="${gap * 0.05}"/>`;
}
