// What a retouch costs on the largest photo: a brush stroke, and an edit beside a finely drawn selection.
import sharp from 'sharp';
import { createPersonalCanvasDocument } from '../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { createEditorState } from '../../renderer/personal-canvas/engine/history/PersonalCanvasEditorState.ts';
import { personalCanvasReducer } from '../../renderer/personal-canvas/engine/history/personalCanvasReducer.ts';
import { PersonalCanvasRasterEngine } from '../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';

const photo = { width: 8192, height: 3906 };

export async function measure(): Promise<Measurement[]> {
  return [...(await measureStrokes()), await measureEdit()];
}

async function measureStrokes(): Promise<Measurement[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  const create = { ...photo, channels: 3, background: '#888', noise } as const;
  // The noise has three channels and ensureAlpha adds the fourth, so this is about 128 MB of raw
  // pixels.
  const pixels = await sharp({ create }).ensureAlpha().raw().toBuffer();
  // The typed array copies the buffer, so strokes in the engine leave the pixels for sharp
  // unchanged.
  const engine = new PersonalCanvasRasterEngine({ ...photo, data: new Uint8ClampedArray(pixels) });
  const document = createPersonalCanvasDocument('project', photo.width, photo.height);
  const [original, repair] = document.layers;
  if (!original || !repair) throw new Error('The document has no layers.');
  // The first layer shows the photo as the engine's proxy, and the second starts empty to take the
  // strokes.
  engine.setRaster(original.id, engine.proxy);
  engine.createEmptyRaster(repair.id);

  // A wave from x 400 to 798, swinging 40 up and down around y 300.
  const points = Array.from({ length: 200 }, (_, step) => ({ x: 400 + 2 * step, y: 300 + 40 * Math.sin(step / 15) }));
  // Rendered once before any stroke, so the three tools all sample the same picture.
  const source = engine.renderComposite(document);
  // Returns the task instead of running it, so that measureTime can start it. The first point
  // begins the stroke and the other 199 continue it.
  const draw = (tool: 'repair' | 'blur' | 'clone') => () => {
    const options = { tool, size: 14, hardness: 70, opacity: 100, source, sampleAnchor: { x: 900, y: 600 } };
    engine.beginStroke(repair.id, points[0]!, options);
    for (const point of points.slice(1)) engine.continueStroke(point);
    const command = engine.endStroke(document);
    // Undoing puts the layer back, so a repeated run starts from the same state. A stroke may end
    // without a command, and then there is nothing to undo.
    if (command) engine.applyHistoryCommand(command, 'undo');
  };

  // The same region cut out, blurred and laid back over itself through a mask.
  const region = { left: 1900, top: 1200, width: 2400, height: 700 };
  // The region has 1.68 million pixels, about a twentieth of the photo.
  const raw = { width: region.width, height: region.height, channels: 4 } as const;
  const composite = await measureTime(async () => {
    const cut = await sharp(pixels, { raw: { ...photo, channels: 4 } })
      .extract(region)
      .raw()
      .toBuffer();
    const blurred = await sharp(cut, { raw }).blur(20).raw().toBuffer();
    await sharp(cut, { raw })
      .composite([{ input: blurred, raw }])
      .raw()
      .toBuffer();
  });
  const compare = async (name: string, tool: 'repair' | 'blur' | 'clone') =>
    compareTimes(name, await measureTime(draw(tool)), composite, 'sharp blurring and compositing the same region');
  return [
    await compare('A repair stroke of 200 points on 32 megapixels, and its undo', 'repair'),
    await compare('The same with the clone stamp', 'clone'),
    await compare('The same with the blur', 'blur'),
  ];
}

async function measureEdit(): Promise<Measurement> {
  const document = createPersonalCanvasDocument('project', photo.width, photo.height);
  // Thirty runs in each of 3,000 rows, with gaps of 110 pixels between them. Index 31 lies at x
  // 200 in row 1, as the fraction of 31 / 30 is cut off.
  const runs = Array.from({ length: 90_000 }, (_, index) => ({
    x: (index % 30) * 200,
    y: (index / 30) | 0,
    width: 90,
  }));
  // The selection has to be in the document before the editor state is made from it, so that the
  // edits carry it along.
  document.selection = { type: 'pixels', runs, feather: 2 };
  let state = createEditorState(document);
  let exposure = 0;
  // Each edit builds on the state of the last one and sets a new exposure, so none repeats a value
  // already there. The layer id can come from the first document, as edits keep the ids.
  const edit = () => {
    exposure += 0.01;
    const adjustments = { exposure };
    const layerId = document.layers[2]!.id;
    state = personalCanvasReducer(state, { type: 'layer/set-adjustments', layerId, adjustments, mergeKey: 'exposure' });
  };
  // One edit goes ahead, so the measured ones and the plain copy start from a state that has been
  // edited before.
  edit();
  const copy = await measureTime(() => structuredClone(state.document));
  return compareTimes('An edit beside a selection of 90,000 runs', await measureTime(edit, 25), copy, 'one plain copy');
}
