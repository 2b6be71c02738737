// What the retouch editor does over and over: drawing its layers, and filling what was erased.
import sharp from 'sharp';
import { contentAwareFill } from '../../renderer/personal-canvas/engine/smart-fill/contentAwareFill.ts';
import { createPersonalCanvasDocument } from '../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { PersonalCanvasRasterEngine } from '../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import type { RasterImage } from '../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { createStrokeMask } from '../../renderer/personal-canvas/engine/brushes/strokeMask.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';

/**
 * About 1.77 million pixels, or 7 MB with four channels.
 */
const size = { width: 1536, height: 1152 };
const raw = { ...size, channels: 4 } as const;

/**
 * Both measurements use the same noise picture, and the composite is through before the fills
 * start.
 */
export async function measure(): Promise<Measurement[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  const create = { ...size, channels: 3, background: '#888', noise } as const;
  const pixels = await sharp({ create }).ensureAlpha().raw().toBuffer();
  const picture = { ...size, data: new Uint8ClampedArray(pixels) };
  return [...(await measureComposite(picture)), ...(await measureFills(picture))];
}

async function measureComposite(picture: RasterImage): Promise<Measurement[]> {
  const engine = new PersonalCanvasRasterEngine(picture);
  const document = createPersonalCanvasDocument('project', size.width, size.height);
  const [original, repair, adjustment] = document.layers;
  // The scene needs three layers in this order, with the adjustment on top. The check also tells
  // the compiler that they exist and that the third has adjustments.
  if (!original || !repair || adjustment?.kind !== 'adjustment') throw new Error('The document has no layers.');
  engine.setRaster(original.id, picture);
  // Every fourth byte, at offsets 3, 7, 11 and so on, is alpha. At 128 the upper layer covers
  // about half, so the lower one has to be blended in. map() returns a new array, so the original
  // stays opaque.
  const painted = { ...picture, data: picture.data.map((value, offset) => (offset % 4 === 3 ? 128 : value)) };
  engine.setRaster(repair.id, painted);
  // The exposure moves a little before every drawing, so the engine can't answer with a picture
  // made for the same value.
  const moveSlider = () => {
    adjustment.adjustments.exposure += 0.01;
    engine.renderComposite(document);
  };
  // Marks the whole lower layer as changed before the slider moves, so this draws what a single
  // step of the slider may be able to reuse.
  const drawAll = () => {
    engine.markProxyDirty(original.id, { x: 0, y: 0, ...size });
    moveSlider();
  };
  // Sharp does comparable work: one layer laid over another, then brightness and saturation
  // changed.
  const reference = await measureTime(async () => {
    const input = { input: Buffer.from(painted.data), raw };
    const composite = await sharp(picture.data, { raw }).composite([input]).raw().toBuffer();
    await sharp(composite, { raw }).modulate({ brightness: 1.1, saturation: 1.2 }).raw().toBuffer();
  });
  // Both times are taken while the exposure is the only adjustment being moved, as they are
  // compared with each other.
  const anew = await measureTime(drawAll, 15);
  const step = await measureTime(moveSlider, 15);
  // Set only after the slider is measured. The drawing held against sharp changes saturation as
  // well, as sharp does.
  adjustment.adjustments.saturation = 20;
  return [
    compareTimes('Three layers with one adjustment at 1536 × 1152', await measureTime(drawAll), reference, 'sharp'),
    compareTimes('A step of the exposure slider above two layers', step, anew, 'drawing all layers anew'),
  ];
}

async function measureFills(picture: RasterImage): Promise<Measurement[]> {
  const { width, height } = size;
  // A single point with a hard brush 478 wide marks a disc: 239² × 3.14 is about 180,000 pixels.
  // Around (700, 500) it lies wholly inside the picture.
  const options = { size: 478, hardness: 100, opacity: 100 };
  const { mask } = createStrokeMask(width, height, [{ x: 700, y: 500 }], options);
  // One blur of the whole picture is the base for all four fills, so their ratios can be compared
  // with each other too.
  const blur = await measureTime(() => sharp(picture.data, { raw }).blur(20).raw().toBuffer());
  const compare = async (mode: 'smooth' | 'texture', patchRadius: number) => {
    const fill = await measureTime(() => contentAwareFill(picture, mask, mode, { patchRadius }), 1);
    return compareTimes(`A ${mode} fill of 180,000 pixels, radius ${patchRadius}`, fill, blur, 'sharp blurring it all');
  };
  // The smooth fill runs with one radius, the texture fill with three, which shows how its cost
  // grows with the radius.
  return [
    await compare('smooth', 3),
    await compare('texture', 3),
    await compare('texture', 8),
    await compare('texture', 12),
  ];
}
