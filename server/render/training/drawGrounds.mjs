// Draws the grounds of which train.py composes photos.
import { mkdir, writeFile } from 'node:fs/promises';
import sharp from 'sharp';

const edge = 128;
const folder = new URL('../../../.cache/training/', import.meta.url);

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
 * Picks a family of colours first and then draws from it, so each family is equally likely however
 * wide its ranges are.
 */
const colour = () => pick(pale, grey, earthen, vivid)();

const dark = (most = 0) => `rgb(0 0 0 / ${between(0, most)})`;

/**
 * The shapes are tags without their angle brackets, which `fill` adds together with the paint.
 */
const box = (x = 0, y = 0, width = 0, height = 0, corner = 0) =>
  `rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${corner}"`;
const oval = (x = 0, y = 0, across = 0, up = across) => `ellipse cx="${x}" cy="${y}" rx="${across}" ry="${up}"`;
const path = (way = '') => `path d="${way}"`;

/**
 * The default paint is drawn anew at each call, so shapes without a given paint differ in colour.
 */
const fill = (shape = '', paint = colour()) => `<${shape} fill="${paint}"/>`;

const blurred = (drawing = '', most = 0) => `<g style="filter: blur(${between(0.2, most)}px)">${drawing}</g>`;

/**
 * Noise laid over what is drawn before it, from `top` down. Unequal frequencies stretch it: a low
 * one across and a high one up give streaks that run sideways, like wood.
 */
function grain(across = 0, up = 0, top = 0) {
  // One matrix row that reads only the noise's red. Used for all three colours it makes the grain
  // grey, and the last row makes it opaque.
  const channel = `${between(0.4, 1.5)} 0 0 0 ${between(-0.1, 0.2)} `;
  return `<filter id="grain" x="0" y="0" width="1" height="1">
    <feTurbulence type="fractalNoise" baseFrequency="${across} ${up}" numOctaves="4" seed="${between(1, 9999)}"/>
    <feColorMatrix values="${channel.repeat(3)} 0 0 0 0 1"/></filter>
    <rect x="-10" y="${top}" width="120" height="120" filter="url(#grain)" style="mix-blend-mode: soft-light"/>`;
}

const backdrop = () => `<radialGradient id="glow" cx="${between()}" cy="${between(0, 0.7)}" r="${between(0.7, 1.4)}">
    <stop stop-color="#fff" stop-opacity=".2"/><stop offset="1" stop-opacity="${between(0, 0.3)}"/></radialGradient>
    ${fill(box(0, 0, 100, 100), pick(pale, pale, colour)())}${fill(box(0, 0, 100, 100), 'url(#glow)')}`;

function boards(top = 0) {
  const [paint, height] = [earthen(), between(8, 50)];
  const board = (y = 0) => {
    const wood = box(-10, y, 120, height);
    // All boards share one paint; a veil of random darkness tells them apart, and a thin dark line
    // marks the seam.
    return fill(wood, paint) + fill(wood, dark(0.25)) + fill(box(-10, y, 120, 0.5), '#0006');
  };
  // Enough rows to reach 110, beyond the visible part: from 50 with a height of 25, three boards
  // end at 125.
  const rows = Array.from({ length: Math.ceil((110 - top) / height) }, (_, row) => board(top + row * height));
  return rows.join('') + grain(between(0.02, 0.06), between(0.4, 1.4), top);
}

const uprightBoards = () => `<g transform="rotate(90 50 50)">${boards()}</g>`;

const stone = () => fill(box(0, 0, 100, 100)) + grain(pick(0.05, between(0.2, 1.8)), pick(0.05, between(0.2, 1.8)));

function cloth() {
  const [size, paint] = [between(6, 40), colour()];
  // Two stripes of the same direction coincide, and two of different directions make a check.
  // Opacity is set on their group, so crossings are no darker.
  const stripe = () => fill(pick(box(0, 0, size / 2, size), box(0, 0, size, size / 2)), paint);
  return `<pattern id="cloth" width="${size}" height="${size}" patternUnits="userSpaceOnUse"
    patternTransform="rotate(${pick(0, 45, between(0, 90))})">${fill(box(0, 0, size, size))}
    <g opacity="${between(0.2, 0.8)}">${stripe()}${stripe()}</g></pattern>${fill(box(0, 0, 100, 100), 'url(#cloth)')}`;
}

/** A table before a wall, with things on it. */
function room() {
  const top = between(15, 65);
  // Reaches at least 5 below the table's edge, so that no gap shows between them.
  const block = () => fill(box(between(-5, 100), top - between(5, 45), between(4, 30), 50));
  const ball = () => fill(oval(between(0, 100), top, between(4, 18)));
  const laid = `<g transform="translate(0 ${top})">${cloth()}</g>`;
  const table = pick(boards(top), fill(box(-10, top, 120, 100)), laid);
  // The table is drawn last and hides the feet of the blocks and the lower half of the balls. One
  // blur covers them all, while the backdrop stays outside it.
  return backdrop() + blurred(some(4, block) + some(3, ball) + table, 4);
}

function windowLight() {
  const [x, y, width] = [between(-20, 60), between(-20, 50), between(8, 30)];
  const fall = `l${between(-20, 20)} ${between(8, 36)}`;
  // Two slanted panes of one shape. The second starts 1.15 widths further right, so a width of 20
  // leaves a bar of 3 between them.
  const panes = path(`M${x} ${y}h${width}${fall}h${-width}zM${x + width * 1.15} ${y}h${width}${fall}h${-width}z`);
  return `<g opacity="${between(0.15, 0.55)}">${blurred(fill(panes, pick('#fff3da', '#fff', '#000')), 2)}</g>`;
}

/**
 * Repeats are weights: a backdrop comes up in 4 of 11 draws, a room in 3, each other ground in 1.
 */
const grounds = [backdrop, backdrop, backdrop, backdrop, boards, uprightBoards, stone, cloth, room, room, room];

function drawGround() {
  const drawing = pick(...grounds)() + (chance(0.2) ? windowLight() : '');
  // The view leaves out 5 units on each side, which keeps the outermost edges of the drawing out
  // of the picture.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="5 5 90 90">${drawing}</svg>`;
  // Raw pixels of three bytes, 128 × 128 × 3 = 49152 for each ground.
  return sharp(Buffer.from(svg)).resize(edge, edge).removeAlpha().raw().toBuffer();
}

await mkdir(folder, { recursive: true });
// The grounds follow one another without header or separator, so a reader must know `edge` and the
// three channels to part them. All 2400 are held in memory before writing.
await writeFile(new URL('grounds.bin', folder), await Promise.all(Array.from({ length: 2400 }, drawGround)));
