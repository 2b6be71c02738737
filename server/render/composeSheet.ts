/*
 * Turns one shot into a finished sheet of several views, or writes a heading onto a photo. The
 * colours and the fullest layout that has enough details are settled first; then the panels are
 * drawn in their order and laid on the paper. The result is rendered to pixels before the pen is
 * made, so that the pen is given the picture it will write on. Leader lines, measurements and
 * words are gathered as SVG fragments in sheet pixels and laid over in one piece. Panels are given
 * as shares of the sheet, and letters as shares of a common scale, so one template serves
 * different sizes.
 */
import sharp, { type OverlayOptions, type Sharp } from 'sharp';
import type { Corner } from '../understanding/Wishes.ts';
import { composeShot, type Shot } from './composeShot.ts';
import { createPen, type Pen } from './createPen.ts';
import { type Detail, findDetails } from './findDetails.ts';
import { inTurn } from './inTurn.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';
import { type Measure, readMeasures } from '../understanding/readMeasures.ts';
import type { SheetWords } from './chooseSheetWords.ts';
import { setLines } from './setLines.ts';
import {
  type Area,
  type Panel,
  type SheetLayout,
  type SheetTemplate,
  titledTemplate,
  varyLayout,
} from './sheetLayouts.ts';
import type { Place, Size } from './pictureSize.ts';

/** The papers of a series, each in the quiet tone of the product. */
const papers = [
  [22, 94],
  [14, 24],
  [30, 86],
] as const;

/** A template's sheet of several views: a picture of exactly the shot's size. */
export async function composeSheet(shot: Shot, template: SheetTemplate, words: SheetWords): Promise<Sharp> {
  const { size } = shot;
  const { paper, mount, accent } = chooseColours(shot);
  const { layout, details } = await chooseLayout(shot, template, words.isWordless ? 0 : words.points.length);
  // beside the product they stand as lines
  const points = words.points.filter((point) => !layout.isMeasured || readMeasures(point).length === 0);
  const panels: OverlayOptions[] = [];
  let product: Place | undefined;
  const closeUps: { detail: Detail; place: Place }[] = [];
  for (const panel of layout.panels) {
    const place = placeOf(panel.area, size);
    let drawn: Sharp;
    if (panel.show === 'product') {
      const view = await drawView(shot, panel, place);
      drawn = view.picture;
      // With several product views, leaders and measurements refer to the first one.
      product ??= view.place;
    } else {
      // The number of close-ups so far is the index of the next detail, so this must be read
      // before the push. `chooseLayout` returns as many details as there are close-up panels.
      const detail = details[closeUps.length]!;
      closeUps.push({ detail, place });
      drawn = await drawCloseUp(shot.cutOut.product, detail, place, mount);
    }
    const picture = panel.rounded ? await roundOff(drawn, place, size) : drawn;
    panels.push(toLayer(await readRaster(picture), place.left, place.top));
  }
  // This has to be rendered here: another `composite` on the same sharp pipeline would replace the
  // panels instead of adding to them.
  const sheet = await readRaster(sharp({ create: { ...size, channels: 3, background: paper } }).composite(panels));

  const write = await createPen(sheet);
  // The height limits the letters only on wide sheets: 1600 × 900 gives min(1600, 1125) = 1125,
  // and so a title of about 65 pixels, while 1000 × 1000 gives 1000.
  const scale = Math.min(size.width, size.height * (layout.isLong ? 0.56 : 1.25));
  // Later fragments paint over earlier ones, so words stay readable where a leader passes beneath
  // them.
  const drawing = [
    ...(product && layout.hasLeaders
      ? closeUps.map(({ detail, place }) => leader(detail.spot, product, place, size, accent))
      : []),
    ...(product && layout.isMeasured ? measure(product, words, scale, size, accent, write) : []),
    ...(words.isWordless
      ? []
      : [
          ...writeHeading(layout, { ...words, points }, shot, scale, write),
          ...writeLabels(layout, words, shot, scale, write),
        ]),
    ...(layout.list ? writeList(points, placeOf(layout.list, size), scale, accent, write) : []),
  ];
  return fromRaster(sheet).composite([{ input: Buffer.from(toOverlay(drawing, size)) }]);
}

/** A photo as it is, under the template's heading. */
export async function titlePhoto(
  photo: Sharp,
  template: SheetTemplate,
  words: SheetWords,
  shot: Pick<Shot, 'size' | 'variant'>,
): Promise<Sharp> {
  const { size } = shot;
  // The overlay is drawn at `shot.size`, and sharp refuses a layer larger than its picture, so the
  // photo must not be smaller than that.
  const picture = await readRaster(photo);
  const { title, subtitle } = template.arrange(0, 0).heading;
  const layout = titledTemplate.arrange(0, 0);
  // The place of the heading comes from `titledTemplate`; the chosen template only lends its
  // wording.
  const heading = { ...layout.heading, title, subtitle };
  const scale = Math.min(size.width, size.height * 1.25);
  const drawing = writeHeading({ ...layout, heading }, words, shot, scale, await createPen(picture));
  return fromRaster(picture).composite([{ input: Buffer.from(toOverlay(drawing, size)) }]);
}

/**
 * Fragments are joined as they are: each must be valid SVG already, in pixels of the sheet.
 */
const toOverlay = (drawing: string[], { width, height }: Size): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${drawing.join('')}</svg>`;

/** Of the sheet, below its close-ups, and of its lines: the background that the user wants, else a tone of the product. */
function chooseColours({ scene, ground, hue, variant }: Shot): Record<'paper' | 'mount' | 'accent', string> {
  // A white scene counts as a wish for white and overrules `ground`, but keeps the hue, so that
  // the accent still has a tone.
  const wanted = scene === 'white' ? { hue, saturation: 0, lightness: 1 } : ground;
  const [saturation, lightness] = wanted ? [wanted.saturation * 100, wanted.lightness * 100] : inTurn(papers, variant);
  const tone = Math.round(wanted?.hue ?? hue);
  // The mount lies halfway between a wanted paper and 94% lightness: a ground of 50% gets a mount
  // of 72%, white one of 97%.
  return {
    paper: `hsl(${tone}, ${saturation}%, ${lightness}%)`,
    mount: wanted ? `hsl(${tone}, ${saturation}%, ${(lightness + 94) / 2}%)` : `hsl(${tone}, 22%, 94%)`,
    accent: `hsl(${tone}, 22%, 42%)`,
  };
}

/** The fullest sheet of which every window has something to show. */
async function chooseLayout({ cutOut, size, variant }: Shot, template: SheetTemplate, points: number) {
  // When a template asks for three close-ups and two details are found, the next round arranges
  // two. The details are sought again because the windows may then have other shapes.
  for (let count = template.closeUps; ;) {
    const layout = varyLayout(template.arrange(count, points), variant);
    const windows = layout.panels.flatMap((panel) =>
      panel.show === 'closeUp' ? { ...placeOf(panel.area, size), share: panel.size, at: panel.height } : [],
    );
    const details = await findDetails(
      cutOut.product,
      windows,
      windows.map(({ at }) => at),
    );
    if (details.length === windows.length) {
      // else their lines would cross
      if (layout.hasLeaders) details.sort((one, other) => one.spot.y - other.spot.y);
      return { layout, details };
    }
    count = details.length;
  }
}

/** The user's own words, else those of the template. */
function writeHeading(
  { heading, list }: SheetLayout,
  words: SheetWords,
  { size, variant }: Pick<Shot, 'size' | 'variant'>,
  scale: number,
  write: Pen,
): string[] {
  const points = list ? '' : words.points.join(' · ');
  // One title or point of the user's is enough to drop the template's subtitle, so that the two
  // never mix.
  const isOwn = words.title || points;
  const paragraphs = [
    { text: words.title ?? inTurn([heading.title].flat(), variant), height: typeSizes.title * scale },
    { text: isOwn ? points : (heading.subtitle ?? ''), height: typeSizes[isOwn ? 'point' : 'subtitle'] * scale },
  ].filter(({ text }) => text);
  const room = { width: heading.width * size.width, height: heading.height * size.height };
  const rows = setLines(paragraphs, room);
  const anchor = heading.centred ? 'middle' : heading.endsThere ? 'end' : 'start';
  const usual = { x: heading.x, y: heading.y, anchor } as const;
  const { x, y, ...place } = (heading.isMovable && words.corner && corners[words.corner]) || usual;
  // In the lower half `y` marks the last baseline, so longer text grows upwards: at a height of
  // 1000, 0.94 with a last base of 90 starts the block at 850.
  const top = y > 0.5 ? y * size.height - rows.at(-1)!.base : y * size.height;
  return rows.map(({ text, height, base }) =>
    write({ text, x: x * size.width, base: top + base, height, anchor: place.anchor }),
  );
}

const corners: Record<Corner, { x: number; y: number; anchor: 'start' | 'middle' | 'end' }> = {
  'top-left': { x: 0.06, y: 0.11, anchor: 'start' },
  'top-middle': { x: 0.5, y: 0.13, anchor: 'middle' },
  'top-right': { x: 0.94, y: 0.11, anchor: 'end' },
  'bottom-left': { x: 0.06, y: 0.94, anchor: 'start' },
  'bottom-middle': { x: 0.5, y: 0.94, anchor: 'middle' },
  'bottom-right': { x: 0.94, y: 0.94, anchor: 'end' },
};

const writeLabels = (
  { labels = [] }: SheetLayout,
  { button }: SheetWords,
  { size, variant }: Shot,
  scale: number,
  write: Pen,
): string[] =>
  labels.map(({ text, x, y, isButton }) =>
    write({
      text: (isButton && button) || inTurn([text].flat(), variant),
      x: x * size.width,
      base: y * size.height,
      height: typeSizes[isButton ? 'button' : 'label'] * scale,
      anchor: 'middle',
      isButton,
    }),
  );

/** One point below the other, each with its number. */
function writeList(
  points: string[],
  { left, top, width, height }: Place,
  scale: number,
  accent: string,
  write: Pen,
): string[] {
  const letter = typeSizes.point * scale;
  // Points share the height but never drift further apart than four letters: with letters of 38 in
  // a height of 400, four points stand 100 apart, two only 152.
  const step = Math.min(height / points.length, letter * 4);
  return points.flatMap((point, index) => {
    // The list is centred in its area: three points lie at -1, 0 and +1 steps from the middle.
    const middle = top + height / 2 + (index - (points.length - 1) / 2) * step;
    // Two letters of width are kept for the numbered disc, and 1.6 letters of height as space
    // between points.
    const rows = setLines([{ text: point, height: letter }], {
      width: width - letter * 2,
      height: step - letter * 1.6,
    });
    // Half of the last base is taken off so that further rows spread around the disc's middle; the
    // 0.36 lowers the text because letters stand on their baseline.
    const first = middle + letter * 0.36 - rows.at(-1)!.base / 2;
    return [
      `<circle cx="${left + letter * 0.7}" cy="${middle}" r="${letter * 0.7}" fill="${accent}"/><text x="${left + letter * 0.7}" y="${middle + letter * 0.27}" font-family="'Noto Sans SC'" font-size="${letter * 0.76}" text-anchor="middle" fill="#fff">${index + 1}</text>`,
      ...rows.map(({ text, height: size, base }) =>
        write({ text, x: left + letter * 2, base: first + base, height: size, anchor: 'start' }),
      ),
    ];
  });
}

/**
 * Both edges are rounded, not the width, so neighbours meet without gap or overlap: halves of 1001
 * pixels become 501 and 500.
 */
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

/**
 * The panel's values replace the shot's even when undefined, and `composeShot` then uses its own
 * defaults.
 */
function drawView(shot: Shot, panel: Extract<Panel, { show: 'product' }>, { width, height }: Place) {
  const scene = panel.scene === 'chosen' ? shot.scene : inTurn([panel.scene].flat(), shot.variant);
  const { cover, breadth, across } = panel;
  return composeShot({ ...shot, scene, size: { width, height }, cover, breadth, across });
}

async function drawCloseUp(product: Raster, { part }: Detail, { width, height }: Size, mount: string): Promise<Sharp> {
  // Rendered before flattening, as sharp orders the steps of one pipeline itself; the mount is to
  // go under the part already enlarged.
  const enlarged = await readRaster(
    fromRaster(product).extract(part).resize(width, height, { fit: 'fill' }).sharpen({ sigma: 0.8 }),
  );
  return fromRaster(enlarged).flatten({ background: mount });
}

async function roundOff(picture: Sharp, { width, height }: Place, size: Size): Promise<Sharp> {
  // Measured on the sheet, not the panel, so that large and small panels have equal corners.
  const radius = Math.min(size.width, size.height) * 0.02;
  const shape = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="${width}" height="${height}" rx="${radius}"/></svg>`;
  const rim = shape.replace('/></svg>', ` fill="none" stroke="#fff" stroke-width="${radius * 0.3}"/></svg>`);
  // A view may still have layers waiting, which the next `composite` would replace. The alpha
  // channel is what `dest-in` cuts the corners from.
  const flat = await readRaster(picture.ensureAlpha());
  // The rim goes on before the cut, which trims the half of its stroke outside the corners.
  return fromRaster(flat).composite([{ input: Buffer.from(rim) }, { input: Buffer.from(shape), blend: 'dest-in' }]);
}

const typeSizes = { title: 0.058, subtitle: 0.027, point: 0.038, label: 0.024, button: 0.03 };

function leader(spot: { x: number; y: number }, product: Place, panel: Place, size: Size, accent: string): string {
  const stroke = Math.min(size.width, size.height) * 0.0016;
  const [x, y] = [product.left + spot.x * product.width, product.top + spot.y * product.height];
  // The line ends at the panel's edge facing the spot: for a spot at 400, a panel from 600 to 900
  // is met at 600, one from 50 to 250 at 250.
  const side = panel.left > x ? panel.left : panel.left + panel.width;
  const line = `M${x} ${y}L${side} ${panel.top + panel.height / 2}`;
  // the pale rim shows it on products of its own colour
  return `<path d="${line}" stroke="#fff" stroke-opacity=".6" stroke-width="${stroke * 2.5}"/><path d="${line}" stroke="${accent}" stroke-width="${stroke}"/><circle cx="${x}" cy="${y}" r="${stroke * 4}" fill="#fff" stroke="${accent}" stroke-width="${stroke * 1.5}"/>`;
}

/** Lines along the outer side and below a product, and under them what else the user has told. */
function measure(product: Place, words: SheetWords, scale: number, size: Size, accent: string, write: Pen): string[] {
  const { measures, isWordless } = words;
  const { left, top, width, height } = product;
  const gap = scale * 0.04;
  const mark = gap * 0.25;
  const isAtLeft = left + width / 2 < size.width / 2;
  const [x, y] = [isAtLeft ? left - gap : left + width + gap, top + height + gap];
  const high = measures.find(({ name }) => name === '高');
  // The first match gets the line; a second one, such as 宽 after 长, goes to the row below through
  // `others`.
  const wide = measures.find(({ name }) => /^(?:长|宽|直径|口径|底径)$/.test(name));
  // without numbers the lines only have their names
  const [upright, level] = high || wide ? [high, wide] : [{ name: '高' }, { name: '宽' }];
  const others = measures.filter((one) => one !== high && one !== wide);
  const draw = (path: string): string =>
    `<path d="${path}" fill="none" stroke="${accent}" stroke-width="${gap * 0.05}"/>`;
  const label = (told: Partial<Measure>[], centre: number, base: number): string => {
    // A wordless sheet keeps its lines and loses only their labels.
    if (isWordless) return '';
    const text = told.map(({ name, value = '' }) => `${name} ${value}`.trim()).join(' · ');
    return write({ text, x: centre, base, height: typeSizes.label * scale, anchor: 'middle' });
  };
  const [besides, middle] = [isAtLeft ? x - gap * 0.7 : x + gap * 0.7, top + height / 2];
  // a name without its number would lie on its side
  const turn = high ? `rotate(-90 ${besides} ${middle})` : '';
  // If only one of the two measures is known, the other line is left out. Below a product ending
  // at 700 with a gap of 40, the line lies at 740, its label at 780 and the other measures at 820.
  return [
    upright
      ? draw(`M${x} ${top}V${top + height}M${x - mark} ${top}h${2 * mark}M${x - mark} ${top + height}h${2 * mark}`) +
        `<g transform="${turn}">${label([upright], besides, middle + gap * 0.22)}</g>`
      : '',
    level
      ? draw(`M${left} ${y}H${left + width}M${left} ${y - mark}v${2 * mark}M${left + width} ${y - mark}v${2 * mark}`) +
        label([level], left + width / 2, y + gap)
      : '',
    others.length > 0 ? label(others, left + width / 2, y + 2 * gap) : '',
  ];
}
