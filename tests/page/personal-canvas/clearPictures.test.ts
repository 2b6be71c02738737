/*
 * Drives an editor on a grey photo and checks which layer a clone repair ends up on when pictures
 * with clear or half-clear parts lie over that photo. A test lays pictures with `layPicture` or
 * `layFrame`, repairs places with `stamp`, then moves, deletes, copies or undoes and samples the
 * same places again with `read`. What a place shows afterwards tells whether the repair went with
 * the picture or stayed on the photo. The helpers share one editor store, so their order matters:
 * the repair has to come after the picture it is meant to touch. Other tests use the same scene to
 * check which layer a press, a slider or an AI edit is aimed at.
 */
import { afterEach, expect, test } from 'vitest';
import type { PersonalCanvasEditorProps } from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { findAdjustmentTarget } from '../../../renderer/personal-canvas/editor/layers/createAdjustments.ts';
import type { ImageLayer } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { createImageLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

let close = (): void => undefined;
// The arrow looks `close` up when a test ends, so it reaches the function `open` put there.
// Passing `close` itself would register the empty starting function.
afterEach(() => close());

/**
 * These are red channel values, the only channel `read` returns: #202020 is 32, #b0b0b0 is 176,
 * and a red fill gives 255, so photo, spot and laid picture can be told apart by one number.
 */
const [dark, grey, red] = [32, 176, 255];

/** A grey photo with a dark spot in its middle, at 200, 150. */
async function open(change: Partial<PersonalCanvasEditorProps> = {}) {
  const exported: Blob[] = [];
  const onExport: PersonalCanvasEditorProps['onExport'] = async ({ blob }) => void exported.push(blob);
  const { editor, drag, close: stop } = await openTestEditor({ onExport, ...change });
  close = stop;
  const { store, dispatch, tools } = editor;
  // The pixels are always drawn at 400 by 300, with red preset so that a caller need only fill
  // shapes. `place` changes only the layer, so a width of 200 shows the same drawing at half size.
  const layPicture = (draw: (context: OffscreenCanvasRenderingContext2D) => void, place: Partial<ImageLayer> = {}) => {
    const canvas = new OffscreenCanvas(400, 300);
    const context = canvas.getContext('2d')!;
    context.fillStyle = 'red';
    draw(context);
    const layer = createImageLayer('/frame.png', 400, 300, { name: '相框', ...place });
    // The pixels are registered under the layer's id first, so they are there as soon as the
    // document holds the layer.
    store.get().rasterEngine!.setImageSource(layer.id, canvas);
    dispatch({ type: 'layer/add', layer });
    return layer;
  };
  return {
    ...editor,
    drag,
    layPicture,
    /** 40 pixels wide. */
    layFrame: () =>
      layPicture((context) => {
        context.fillRect(0, 0, 400, 300);
        context.clearRect(40, 40, 320, 220);
        // Lowered only after the opaque border is drawn, so just the strip from y 40 to 50 inside
        // the hole is half-clear.
        context.globalAlpha = 0.2;
        context.fillRect(40, 40, 320, 10); // its shadow
      }),
    /** Copies the dark spot to each place. */
    stamp: (...places: [number, number][]) => {
      tools.selectEditorTool('clone', false);
      store.set({ cloneSampleAnchor: { x: 200, y: 150 }, brushOptions: { size: 16, hardness: 100, opacity: 100 } });
      for (const place of places) {
        // Set again before each press so that each place copies the spot itself, whatever the
        // stroke before left as the anchor.
        store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
        drag([place]);
      }
      // Back to the move tool, because the drags that follow in the tests are meant to select and
      // move pictures, not to paint.
      tools.selectEditorTool('move', false);
    },
    // Renders the whole document anew on each call and picks the first of four bytes per pixel: at
    // width 400 the place 100, 100 is byte (100 * 400 + 100) * 4 = 160400.
    read: (...places: [number, number][]) => {
      const { rasterEngine, document } = store.get();
      const { data, width } = rasterEngine!.renderFullResolution(document);
      return places.map(([x, y]) => data[(y * width + x) * 4]);
    },
    // Goes through the export popover as a user would and decodes the newest file. The reader it
    // returns takes coordinates counted from the exported picture's own top left corner, not from
    // the canvas.
    exportAlone: async ({ id: layerId }: ImageLayer) => {
      editor.exporting.openExportPopover({ kind: 'image', layerId });
      await editor.exporting.runExportAction('export');
      const picture = await createImageBitmap(exported.at(-1)!);
      const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
      context.drawImage(picture, 0, 0);
      return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data];
    },
  };
}

test('a photo keeps what was repaired through the clear middle of a frame', async () => {
  const { layFrame, stamp, read, drag, layers, history } = await open();
  const frame = layFrame();
  stamp([100, 100], [52, 150]); // the second one reaches under the frame
  expect(read([100, 100], [50, 150], [38, 150])).toEqual([dark, dark, red]);
  drag([
    [10, 100],
    [10, 130],
  ]);
  // The frame was taken by its border and moved 30 down, so its top edge now covers y 30 to 70: 60
  // is red and 20 shows the photo again. The repair at 100, 100 did not move along.
  expect(read([100, 100], [100, 60], [10, 20])).toEqual([dark, red, grey]);
  history.undoEditor();
  // The layer is looked up by id again, because the move and the undo may have replaced the object
  // that `layFrame` returned.
  layers.deleteEditorLayer(layers.findLayer(frame.id)!);
  expect(read([100, 100], [50, 150], [10, 20])).toEqual([dark, dark, grey]);
});

test('what was repaired on the frame itself goes with it', async () => {
  const { layFrame, stamp, read, drag, layers } = await open();
  const frame = layFrame();
  stamp([20, 150], [100, 100]);
  drag([
    [10, 100],
    [10, 130],
  ]);
  // The stamp on the border moved with the frame from y 150 to 180 and left plain red behind,
  // while the one made through the hole stayed at 100, 100.
  expect(read([20, 150], [20, 180], [100, 100])).toEqual([red, dark, dark]);
  layers.deleteEditorLayer(layers.findLayer(frame.id)!);
  expect(read([20, 150], [20, 180], [100, 100])).toEqual([grey, grey, dark]);
});

test('what was repaired across the edge of a cut-out stays on the photo beside it, and goes with it on it', async () => {
  const { layPicture, stamp, read, drag, layers, history, store } = await open();
  const cutOut = layPicture((context) => context.fillRect(50, 50, 60, 60));
  const { length } = store.get().document.layers;
  // The cut-out ends at x 110, so one stamp at 107 falls on both layers: 104 is on the cut-out,
  // 113 on the photo beside it.
  stamp([107, 80]);
  const places: [number, number][] = [
    [104, 80],
    [113, 80],
  ];
  expect(read(...places)).toEqual([dark, dark]);
  drag([
    [60, 100],
    [160, 100],
  ]);
  // After a move of 100 to the right the cut-out's half of the repair is at 204. At 213, past its
  // new edge at 210, the photo is untouched, and the photo's half is still at 113.
  expect(read([204, 80], [213, 80], ...places)).toEqual([dark, grey, grey, dark]);
  drag([
    [160, 100],
    [80, 100],
  ]);
  // The cut-out now lies 20 right of where it began and covers x 70 to 130, hiding the photo's
  // repair without wiping it out.
  expect(read([113, 80])).toEqual([red]);
  layers.deleteEditorLayer(layers.findLayer(cutOut.id)!);
  expect(read(...places)).toEqual([grey, dark]);
  // Three steps take back the deletion and the two moves. The next undo removes the stroke from
  // both layers at once, so a repair that is split between layers must still be a single step, and
  // any layer added for it must go too.
  for (let step = 0; step < 3; step += 1) history.undoEditor();
  expect(read(...places)).toEqual([dark, dark]);
  history.undoEditor();
  expect(read(...places)).toEqual([red, grey]);
  expect(store.get().document.layers).toHaveLength(length);
  history.redoEditor();
  expect(read(...places)).toEqual([dark, dark]);
});

test('what was repaired in the soft shadow of a cut-out goes with it', async () => {
  const { layPicture, stamp, read, drag, layers } = await open();
  const cutOut = layPicture((context) => {
    context.fillRect(50, 50, 60, 60);
    context.globalAlpha = 0.4;
    context.fillRect(110, 50, 40, 60);
  });
  // Taken at y 100, away from the stamp, as the value of the bare shadow over grey: about 0.4 *
  // 255 + 0.6 * 176 = 208.
  const [shadow] = read([116, 100]);
  stamp([112, 80]);
  expect(read([108, 80], [116, 80])).toEqual([dark, dark]);
  drag([
    [60, 100],
    [60, 160],
  ]);
  expect(read([108, 80], [116, 80], [108, 140])).toEqual([grey, grey, dark]);
  // The shadow moved 60 down and carries its part of the repair, so it is darker here than the
  // bare shadow was.
  expect(read([116, 140])[0]).toBeLessThan(shadow!);
  layers.deleteEditorLayer(layers.findLayer(cutOut.id)!);
  expect(read([108, 80], [116, 80], [108, 140], [116, 140])).toEqual([grey, grey, grey, grey]);
});

test('what was repaired beside a picture is adjusted with the photo', async () => {
  const { layPicture, stamp, read, adjustments } = await open();
  layPicture((context) => context.fillRect(50, 50, 60, 60));
  stamp([107, 80]);
  adjustments.setAdjustmentValue('brightness', 20);
  const [repaired, spot] = read([113, 80], [200, 150]);
  // Equal values show that the repair on the photo got the brightness exactly as often as the
  // original spot did; left out it would still be 32.
  expect(repaired).toBe(spot);
  expect(repaired).toBeGreaterThan(dark);
});

test('a repair across the edges of two pictures leaves on the photo what lies beside both', async () => {
  const { layPicture, stamp, read, layers, history, store } = await open();
  const card = layPicture((context) => context.fillRect(40, 40, 71, 80));
  layPicture((context) => context.fillRect(50, 50, 55, 60));
  const { length } = store.get().document.layers;
  stamp([107, 80]);
  layers.deleteEditorLayer(layers.findLayer(card.id)!);
  // The card reaches to x 111 and the upper picture to 105. So 102 belongs to the upper picture
  // and stays, 108 belonged to the card and went with it, and 113 lies beside both, on the photo.
  expect(read([102, 80], [108, 80], [113, 80])).toEqual([dark, grey, dark]);
  for (let step = 0; step < 2; step += 1) history.undoEditor();
  expect(store.get().document.layers).toHaveLength(length);
});

test('a photo is repaired where it is seen, also above earlier repairs that lie over a frame', async () => {
  const { layFrame, stamp, read, layers, store } = await open();
  layFrame();
  const earlier = layers.createStrokeTargetLayer('新修复图层', store.get().document.layers.length)!;
  const { data, ...size } = store.get().rasterEngine!.proxy;
  store.get().rasterEngine!.setRaster(earlier.id, {
    ...size,
    data: data.map((_, offset) => ((offset / 4) % 400 < 150 ? 255 : 0)),
  });
  stamp([100, 100]);
  expect(read([100, 100])).toEqual([dark]);
});

test('a veil over the whole photo takes no repairs either, but can be selected', async () => {
  const { layPicture, stamp, read, drag, layers } = await open();
  const veil = layPicture((context) => {
    context.globalAlpha = 0.3;
    context.fillRect(0, 0, 400, 300);
  });
  stamp([100, 100]);
  // A press without movement selects what lies there, so the veil can be chosen although the stamp
  // passed through it to the photo.
  drag([[300, 200]]);
  expect(layers.findActiveLayer()?.id).toBe(veil.id);
  layers.deleteEditorLayer(veil);
  expect(read([100, 100], [300, 200])).toEqual([dark, grey]);
});

test('a press on the photo means the photo, also for an AI edit', async () => {
  const { layPicture, layFrame, drag, layers, store, aiEdits } = await open();
  const photo = layPicture((context) => context.fillRect(0, 0, 400, 300));
  const frame = layFrame();
  drag([[10, 150]]);
  expect(layers.findActiveLayer()?.id).toBe(frame.id);
  const move = (): void =>
    drag([
      [150, 60],
      [180, 60],
    ]);
  const readPlaces = () => [photo, frame].map(({ id }) => (layers.findLayer(id) as ImageLayer).x);
  move(); // what is chosen can be taken anywhere
  expect(readPlaces()).toEqual([0, 30]);
  // A drag of one pixel counts as a press: it selects the photo through the hole but does not
  // shift it, or the photo would end at 31 instead of 30.
  drag([
    [150, 60],
    [151, 61],
  ]);
  move();
  expect(readPlaces()).toEqual([30, 30]);
  store.set({
    overallPrompt: '更明亮',
    props: { ...store.get().props, onQuoteAiEdit: async (request) => request as never },
  });
  await aiEdits.prepareAiEditQuote();
  expect(store.get().pendingAiQuote?.attachment.targetLayerId).toBe(photo.id);
});

test('the brightness of a photo is that of its sliders also under a frame', async () => {
  const { layFrame, adjustments, store, read } = await open();
  adjustments.setAdjustmentValue('brightness', 20);
  const [bright] = read([100, 100]);
  layFrame();
  expect(findAdjustmentTarget(store.get())?.adjustments.brightness).toBe(20);
  adjustments.setAdjustmentValue('brightness', 20);
  expect(read([100, 100], [10, 10])).toEqual([bright, red]);
  // The three layers a new document starts with and the frame; setting the same value again must
  // not add another adjustment layer.
  expect(store.get().document.layers).toHaveLength(4);
});

test('a photo that has taken the place of the first one is adjusted without the frame over it', async () => {
  const { layPicture, layFrame, adjustments, read } = await open();
  layPicture((context) => {
    context.fillStyle = '#b0b0b0';
    context.fillRect(0, 0, 400, 300);
  });
  layFrame();
  // The second value has to replace the first. The photo must end between 116 and 156, and the
  // frame above must stay at 255.
  for (const brightness of [-10, -20]) adjustments.setAdjustmentValue('brightness', brightness);
  const [photo, frame] = read([100, 100], [10, 10]);
  expect(frame).toBe(red);
  expect(photo).toBeLessThan(grey - 20);
  expect(photo).toBeGreaterThan(grey - 60); // and not twice
});

test('the sliders change a cut-out that lies on nothing, once', async () => {
  const { dispatch, layPicture, adjustments, store, layFrame } = await open();
  dispatch({ type: 'layer/toggle', layerId: store.get().document.layers[0]!.id });
  layPicture((context) => context.fillRect(120, 100, 60, 60));
  for (const brightness of [-10, -20]) adjustments.setAdjustmentValue('brightness', brightness);
  layFrame();
  adjustments.setAdjustmentValue('brightness', -30);
  const values = store
    .get()
    .document.layers.flatMap((layer) => ('adjustments' in layer ? layer.adjustments.brightness : []));
  // The 0 is the untouched global adjustment; the single -30 is the cut-out's, overwritten by each
  // slider change, even after a frame was laid over it.
  expect(values).toEqual([0, -30]);
});

// The pair is how far the copy should lie from its original. In the last case the picture is
// turned half round about its corner at 400, 300 and so covers the canvas exactly, leaving no room
// for a shift either.
test.each<[string, Partial<ImageLayer>, [number, number]]>([
  ['beside its original', { width: 200, height: 150 }, [24, 24]],
  ['on its original, where there is no other room', {}, [0, 0]],
  ['turned upside down', { x: 400, y: 300, rotation: -180 }, [0, 0]],
])('a copy of a retouched picture is retouched too: %s', async (_, place, [right, down]) => {
  const { layPicture, stamp, read, layers, history, exportAlone, store } = await open();
  const picture = layPicture((context) => {
    context.fillRect(0, 0, 400, 300);
    context.fillStyle = '#202020';
    // A full-size picture hides the photo's dark spot, so it gets one of its own at 200, 150 for
    // `stamp` to sample.
    context.fillRect(190, 140, 20, 20);
  }, place);
  stamp([100, 100]);
  const steps = store.get().undoStack.length;
  layers.copyLayer(picture);
  layers.pasteLayer();
  const copy = layers.findActiveLayer() as ImageLayer;
  expect(copy.x).toBeCloseTo(picture.x + right);
  expect(copy.y).toBeCloseTo(picture.y + down);
  expect(read([100 + right, 100 + down], [60, 60])).toEqual([dark, red]);
  layers.deleteEditorLayer(picture);
  expect(read([100 + right, 100 + down], [60, 60])).toEqual([dark, red]);
  const readAlone = await exportAlone(copy);
  // For the turned picture x and y name the corner at the bottom right, while its exported file
  // begins at 0, 0 of the canvas.
  const corner = place.rotation ? [0, 0] : [copy.x, copy.y];
  expect(readAlone(100 + right - corner[0]!, 100 + down - corner[1]!)).toEqual([dark, dark, dark, 255]);
  // The two steps are the deletion and the paste, so pasting a picture together with its repairs
  // has to count as one.
  history.undoEditor();
  history.undoEditor();
  expect(store.get().undoStack).toHaveLength(steps);
});

test('a picture that fills the canvas still does once it is turned upside down', async () => {
  const { layPicture, imageLayers, read } = await open();
  layPicture((context) => context.fillRect(0, 0, 400, 300));
  // Half a turn is reached by way of 90 degrees, where the picture doesn't fit the canvas. The
  // outermost pixels would show grey if either step left it a pixel off.
  for (const rotation of [90, 180]) imageLayers.updateActiveImageLayer({ rotation }, 'rotate-90');
  expect(read([0, 0], [399, 0], [0, 299], [399, 299])).toEqual([red, red, red, red]);
});
