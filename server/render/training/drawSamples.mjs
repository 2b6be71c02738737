// Draws the products and the grounds of which train.py composes photos.
import { mkdir, writeFile } from 'node:fs/promises';
import sharp from 'sharp';

/**
 * Side of the square samples in pixels. The files hold raw pixels without a header, so whatever
 * reads them must know this number: a product takes 128 × 128 × 4 = 65,536 bytes, a ground 128 ×
 * 128 × 3 = 49,152.
 */
const edge = 128;
/**
 * The closing slash matters: without it, resolving a file name against this address would replace
 * "training" instead of going inside it.
 */
const folder = new URL('../../../.cache/training/', import.meta.url);

/**
 * Uniform, with `to` itself excluded. A single argument sets the lower end, so between(0.35) lies
 * between 0.35 and 1.
 */
const between = (from = 0, to = 1) => from + (to - from) * Math.random();
const chance = (share = 0.5) => Math.random() < share;

/** @template T @param {T[]} options */
const pick = (...options) => /** @type {T} */ (options[Math.floor(between(0, options.length))]);

/** @param {number} most @param {() => string} draw */
const some = (most, draw) => Array.from({ length: Math.round(between(0, most)) }, draw).join('');

const tone = (hue = 0, saturation = 0, lightness = 0) => `hsl(${hue}, ${saturation}%, ${lightness}%)`;
const pale = () => tone(between(0, 360), between(0, 12), between(78, 97));
const grey = () => tone(between(0, 360), between(0, 10), between(5, 75));
const earthen = () => tone(between(15, 50), between(20, 65), between(35, 80));
const vivid = () => tone(between(0, 360), between(25, 90), between(20, 75));
/**
 * Picks one of the four functions and then calls it, so each family of colours comes equally
 * often, however wide its ranges are.
 */
const colour = () => pick(pale, grey, earthen, vivid)();

const dark = (most = 0) => `rgb(0 0 0 / ${between(0, most)})`;

/**
 * The shapes come without their angle brackets, so that the same text can be filled, stroked or
 * used as a clip path.
 */
const box = (x = 0, y = 0, width = 0, height = 0, corner = 0) =>
  `rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${corner}"`;
const oval = (x = 0, y = 0, across = 0, up = across) => `ellipse cx="${x}" cy="${y}" rx="${across}" ry="${up}"`;
const path = (way = '') => `path d="${way}"`;

/**
 * The default paint is drawn anew at each call. Parts that must match therefore need one paint
 * that is drawn once and handed to them.
 */
const fill = (shape = '', paint = colour()) => `<${shape} fill="${paint}"/>`;
const stroke = (shape = '', paint = colour()) =>
  `<${shape} fill="none" stroke="${paint}" stroke-width="${between(1.5, 6)}"/>`;
/** Filled, with the light that falls on a `round` or `flat` thing. */
const solid = (shape = '', light = 'flat', paint = colour()) => fill(shape, paint) + fill(shape, `url(#${light})`);

/**
 * Rendered at 256 pixels, twice the final edge. `view` is the part of the drawing's own
 * coordinates, about 0 to 100, that fills them.
 */
const svg = (drawing = '', view = '') =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="${view}">${drawing}</svg>`);

/**
 * Defines the gradients "round" and "flat" to which `solid` refers by id, so they must be in the
 * same drawing as the shapes.
 */
function lights() {
  // The opacity lies between a third of `most` and `most`: 0.3 gives 0.1 to 0.3.
  const stop = (offset = 0, paint = '', most = 0) =>
    `<stop offset="${offset}" stop-color="${paint}" stop-opacity="${between(most / 3, most)}"/>`;
  // Dark at both ends and bright at 30 %, as on a cylinder lit from one side. Turning the gradient
  // by 180 degrees moves the light to the other side.
  const round = stop(0, '#000', 0.3) + stop(0.3, '#fff', 0.3) + stop(0.7, '#000', 0.2) + stop(0.95, '#000', 0.6);
  return `<linearGradient id="round" gradientTransform="rotate(${pick(0, 180)} .5 .5)">${round}</linearGradient>
    <linearGradient id="flat" x2="${between()}" y2="1">${stop(0, '#fff', 0.2)}${stop(1, '#000', 0.3)}</linearGradient>`;
}

/**
 * A printed patch with lines of text shown as bars. `ink` is drawn once, so that all bars match.
 */
function label(x = 0, y = 0, width = 0, height = 0) {
  const ink = colour();
  const text = () => {
    const length = width * between(0.2, 0.8);
    // Centres the bar: in a width of 50, one of 20 starts 15 from the left. It starts at 85 % of
    // the height at the lowest and is a twelfth high, so it ends at about 93 %, within the patch.
    return fill(box(x + (width - length) / 2, y + height * between(0.1, 0.85), length, height / 12), ink);
  };
  // `some` rounds, so none and four bars are each half as likely as one, two or three.
  return fill(box(x, y, width, height, 1), pick(pale, colour)()) + some(4, text);
}

/** A bottle, jar, mug, vase or candle. */
function vessel() {
  const [top, radius, tilt, paint] = [between(5, 40), between(25, 40), between(0.04, 0.2), colour()];
  const height = 96 - top;
  // Half widths at four equally spaced heights from mouth to foot, as shares of `radius`:
  // straight, tapering, irregular, or a narrow neck on a wide body.
  const radii = pick(
    () => [1, 1, 1, 1],
    () => [1, 0.9, 0.8, 0.7],
    () => [between(0.35), between(0.35), between(0.35), between(0.35)],
    () => [between(0.25, 0.45), between(0.25, 0.45), 1, between(0.85)],
  )().map((share) => share * radius);
  const [mouth = 0, , , foot = 0] = radii;

  // One smooth curve down or up to the given row. Its control point has the same x, so the outline
  // passes each row vertically. With top 36 and height 60, row 1 ends at y 56, with the control
  // point at 46 on the way down (`ahead` 0.5) and at 66 on the way up (-0.5).
  const bend = (x = 0, row = 0, ahead = 0) =>
    `S${x} ${top + (height * (row - ahead)) / 3} ${x} ${top + (height * row) / 3}`;
  // Row 0 ends where the outline already stands. It is there for its control point above the
  // mouth, which the next S mirrors, so that the side leaves straight downwards.
  const left = radii.map((r, row) => bend(50 - r, row, 0.5)).join('');
  // The rows are numbered before the order is reversed, because this side climbs from foot to
  // mouth and each radius must keep its own height.
  const right = radii
    .map((r, row) => bend(50 + r, row, -0.5))
    .toReversed()
    .join('');
  // The arc closes the foot as half an ellipse that bulges below 96, by 8 at most (40 × 0.2),
  // which the view of `drawProduct` still shows.
  const body = path(`M${50 - mouth} ${top}${left}A${foot} ${foot * tilt} 0 0 0 ${50 + foot} 96${right}z`);

  const side = 50 + radius * pick(-1, 1);
  const handle = () => stroke(oval(side, top + height * between(0.3, 0.6), 14, between(10, 24)), pick(paint, colour()));
  const band = () => fill(box(0, top + height * between(), 100, height * between(0.03, 0.5)));
  const width = radius * between(0.7, 1.6);
  const print = () => label(50 - width / 2, top + height * between(0.35, 0.6), width, height * between(0.12, 0.35));
  // Always 27 high, so it reaches at least 2 below the mouth, where the body drawn over it hides
  // the lower edge.
  const cap = () => solid(box(50 - mouth, top - between(5, 25), mouth * 2, 27, between(0, 5)), 'round');
  const opening = () =>
    solid(oval(50, top, mouth, mouth * tilt), 'flat', paint) + solid(oval(50, top, mouth * 0.9, mouth * tilt * 0.9));
  // The order makes the depth: handle and cap lie behind the body, bands and print are clipped to
  // its outline, and the shading comes after them so that it falls on them too. The opening goes
  // on top.
  return `${some(1, handle)}${chance(0.35) ? cap() : ''}${fill(body, paint)}
    <clipPath id="body"><${body}/></clipPath><g clip-path="url(#body)">${some(2, band)}${some(1, print)}</g>
    ${fill(body, 'url(#round)')}${some(1, opening)}`;
}

function carton() {
  const [x, y, width, height] = [between(5, 20), between(25, 45), between(30, 55), between(20, 55)];
  const [depth, rise, paint] = [between(10, 35), between(4, 16), colour()];
  // Side and lid are slanted from the front's edges by the same `depth` and `rise`, so they meet
  // along one line. A dark film on the side and a light one on the lid tell the faces apart.
  const side = path(`M${x + width} ${y}l${depth} ${-rise}v${height}l${-depth} ${rise}z`);
  const lid = path(`M${x} ${y}l${depth} ${-rise}h${width}l${-depth} ${rise}z`);
  const print = () => label(x + width * 0.15, y + height * 0.2, width * 0.6, height * 0.4);
  return `${fill(box(x, y, width, height), paint)}${fill(side, paint)}${fill(side, dark(0.4))}
    ${fill(lid, paint)}${fill(lid, '#fff3')}${some(1, print)}`;
}

function bag() {
  const [inset, top, paint] = [between(12, 25), between(35, 50), colour()];
  // Shares the top edge of the bag but narrows less steeply than the body widens, ending between
  // 60 and 82.
  const flap = () => solid(path(`M${inset} ${top}H${100 - inset}L90 ${between(60, 82)}H10z`), 'flat', paint);
  return `${stroke(oval(50, top, between(14, 20), between(16, 32)), pick(paint, colour()))}
    ${solid(path(`M${inset} ${top}H${100 - inset}L95 96H5z`), 'flat', paint)}
    ${some(1, flap)}${some(1, () => label(44, 65, 12, 7))}`;
}

function lamp() {
  const [rim, reach, stem, paint] = [between(30, 50), between(28, 48), between(2, 7), colour()];
  // The arc's height is `rim` - 3, so the top of the dome is at y 3 for any rim. The stem starts 3
  // above the rim, and the shade drawn last covers its end.
  const dome = `M${50 - reach} ${rim}A${reach} ${rim - 3} 0 0 1 ${50 + reach} ${rim}z`;
  const cone = `M${50 - reach / 2} 4h${reach}L${50 + reach} ${rim}H${50 - reach}z`;
  return `${solid(box(50 - stem / 2, rim - 3, stem, 94 - rim), 'round', paint)}
    ${solid(oval(50, 93, between(12, 32), between(2, 6)), 'round', paint)}${solid(path(pick(dome, cone)), 'round')}`;
}

function dish() {
  // `tilt` is the height of the rim's ellipse relative to its width, hence how far one looks into
  // the dish; `depth` lowers the underside. With 0.2 and 20 the rim's front is at 59.4 and the
  // middle of the underside at 79.
  const [tilt, depth, paint] = [between(0.15, 0.6), between(1, 35), colour()];
  // The spread up and down shrinks with `tilt`, so the food stays near the middle of the plate
  // seen at that angle.
  const food = () => solid(oval(between(30, 70), 50 + between(-9, 9) * tilt, between(3, 10)));
  return `${solid(path(`M3 50Q15 ${50 + depth + 47 * tilt} 50 ${50 + depth + 45 * tilt}T97 50z`), 'flat', paint)}
    ${solid(oval(50, 50, 47, 47 * tilt), 'flat', paint)}
    ${solid(oval(50, 51, 38, 38 * tilt), 'flat', pick(paint, colour()))}${some(3, food)}`;
}

/** A toy, cushion or shoe: soft lumps. */
function lumps() {
  const paint = colour();
  // Drawn before the main body, which hides the parts that reach into it.
  const lump = () =>
    solid(oval(between(25, 75), between(15, 60), between(8, 25), between(8, 25)), 'round', pick(paint, colour()));
  return `${some(4, lump)}${solid(oval(50, 62, between(28, 42), between(20, 34)), 'round', paint)}
    ${some(1, () => label(40, 55, 20, 14))}`;
}

function device() {
  const [width, height] = [between(40, 94), between(25, 90)];
  const [x, y] = [50 - width / 2, 96 - height];
  const button = () => solid(oval(x + width * between(0.15, 0.85), y + height * between(0.15, 0.9), between(1, 6)));
  const screen = box(x + width * 0.1, y + height * 0.1, width * 0.8, height * between(0.4, 0.8), between(0, 6));
  return solid(box(x, y, width, height, between(1, 14))) + solid(screen) + some(4, button);
}

function headphones() {
  const [paint, across, up] = [colour(), between(7, 14), between(12, 20)];
  // The cups come after the band so that they cover its two ends at y 70.
  return `${stroke(path('M14 70C5 0 95 0 86 70'))}${solid(oval(17, 74, across, up), 'round', paint)}
    ${solid(oval(84, 74, across, up), 'round', paint)}`;
}

// The commonest products come most often.
const products = [
  vessel,
  vessel,
  vessel,
  vessel,
  vessel,
  vessel,
  carton,
  carton,
  bag,
  lamp,
  dish,
  lumps,
  device,
  headphones,
];

/**
 * The product is cut to its outline and then scaled to touch the square's edges, standing on the
 * lower one with transparency around it. One of 200 × 100 pixels becomes 128 × 64 in the lower
 * half.
 */
async function drawProduct() {
  const drawing = svg(lights() + pick(...products)(), '-6 -6 112 112');
  const trimmed = await sharp(drawing).trim({ background: '#0000', threshold: 1 }).png().toBuffer();
  return sharp(trimmed)
    .resize(edge, edge, { fit: 'contain', position: 'bottom', background: '#0000' })
    .ensureAlpha()
    .raw()
    .toBuffer();
}

const blurred = (drawing = '', most = 0) => `<g style="filter: blur(${between(0.2, most)}px)">${drawing}</g>`;

function grain(across = 0, up = 0, top = 0) {
  // One row of the colour matrix, used for red, green and blue alike: each becomes the noise's red
  // times a contrast plus an offset, which makes the grain grey. The row after them sets the
  // opacity to 1.
  const channel = `${between(0.4, 1.5)} 0 0 0 ${between(-0.1, 0.2)} `;
  return `<filter id="grain" x="0" y="0" width="1" height="1">
    <feTurbulence type="fractalNoise" baseFrequency="${across} ${up}" numOctaves="4" seed="${between(1, 9999)}"/>
    <feColorMatrix values="${channel.repeat(3)} 0 0 0 0 1"/></filter>
    <rect x="-10" y="${top}" width="120" height="120" filter="url(#grain)" style="mix-blend-mode: soft-light"/>`;
}

/**
 * Three in four are pale: two thirds directly, and a quarter of the remaining third through
 * `colour`.
 */
const backdrop = () => `<radialGradient id="glow" cx="${between()}" cy="${between(0, 0.7)}" r="${between(0.7, 1.4)}">
    <stop stop-color="#fff" stop-opacity=".2"/><stop offset="1" stop-opacity="${between(0, 0.3)}"/></radialGradient>
    ${fill(box(0, 0, 100, 100), pick(pale, pale, colour)())}${fill(box(0, 0, 100, 100), 'url(#glow)')}`;

/**
 * Planks from `top` downwards in one paint, each darkened a little differently and with a dark
 * seam. They overhang the picture by 10, so that blurring or turning them shows no edge.
 */
function boards(top = 0) {
  const [paint, height] = [earthen(), between(8, 50)];
  const board = (y = 0) => {
    const wood = box(-10, y, 120, height);
    return fill(wood, paint) + fill(wood, dark(0.25)) + fill(box(-10, y, 120, 0.5), '#0006');
  };
  // Enough rows to reach y 110: with top 30 and height 25, 80 / 25 rounds up to 4.
  const rows = Array.from({ length: Math.ceil((110 - top) / height) }, (_, row) => board(top + row * height));
  // The low frequency across and the high one up stretch the noise into streaks along the planks.
  return rows.join('') + grain(between(0.02, 0.06), between(0.4, 1.4), top);
}

const uprightBoards = () => `<g transform="rotate(90 50 50)">${boards()}</g>`;

const stone = () => fill(box(0, 0, 100, 100)) + grain(pick(0.05, between(0.2, 1.8)), pick(0.05, between(0.2, 1.8)));

function cloth() {
  const [size, paint] = [between(6, 40), colour()];
  // Half a tile, upright or lying. Two of the same direction give stripes, two different ones a
  // check.
  const stripe = () => fill(pick(box(0, 0, size / 2, size), box(0, 0, size, size / 2)), paint);
  return `<pattern id="cloth" width="${size}" height="${size}" patternUnits="userSpaceOnUse"
    patternTransform="rotate(${pick(0, 45, between(0, 90))})">${fill(box(0, 0, size, size))}
    <g opacity="${between(0.2, 0.8)}">${stripe()}${stripe()}</g></pattern>${fill(box(0, 0, 100, 100), 'url(#cloth)')}`;
}

/** A table before a wall, with things on it. */
function room() {
  const top = between(15, 65);
  // Starts at most 45 above the table's edge and is 50 high, so its foot always ends behind the
  // table, which is drawn later.
  const block = () => fill(box(between(-5, 100), top - between(5, 45), between(4, 30), 50));
  const ball = () => fill(oval(between(0, 100), top, between(4, 18)));
  const table = chance() ? boards(top) : fill(box(-10, top, 120, 100));
  return backdrop() + blurred(some(4, block) + some(3, ball) + table, 4);
}

/**
 * Two slanted panes with a gap of 15 % of their width. `fall` is drawn once, so they stay
 * parallel. In black they are a shadow instead of light.
 */
function windowLight() {
  const [x, y, width] = [between(-20, 60), between(-20, 50), between(8, 30)];
  const fall = `l${between(-20, 20)} ${between(8, 36)}`;
  const panes = path(`M${x} ${y}h${width}${fall}h${-width}zM${x + width * 1.15} ${y}h${width}${fall}h${-width}z`);
  return `<g opacity="${between(0.15, 0.55)}">${blurred(fill(panes, pick('#fff3da', '#fff', '#000')), 2)}</g>`;
}

/**
 * Repeats are weights: 4 of 11 grounds are plain backdrops and 3 are rooms.
 */
const grounds = [backdrop, backdrop, backdrop, backdrop, boards, uprightBoards, stone, cloth, room, room, room];

const drawGround = () =>
  sharp(svg(pick(...grounds)() + (chance(0.2) ? windowLight() : ''), '0 0 100 100'))
    .resize(edge, edge)
    .removeAlpha()
    .raw()
    .toBuffer();

/** @param {string} name @param {number} count @param {() => Promise<Buffer>} draw */
async function write(name, count, draw) {
  // All samples are drawn before the file is written, so they are in memory together. They follow
  // one another without separators: sample n starts at n times the size of one.
  await writeFile(new URL(name, folder), await Promise.all(Array.from({ length: count }, draw)));
}

await mkdir(folder, { recursive: true });
await write('products.bin', 2400, drawProduct);
await write('grounds.bin', 1800, drawGround);
