/*
 * Runs the tools of a test editor with simulated drags and checks the document, the undo stack,
 * the toasts and the rendered pixels. The default picture is 400 by 300 and reads 176, with a spot
 * of 32 around 200, 150, so the value of a pixel tells whether it was painted, filled or left
 * alone. Smart fills end later than the drag that starts them, so the tests wait for a toast or a
 * state of the store before they look. Pointer positions are in proxy pixels, which match the
 * picture's own pixels at the default size but not in the larger pictures.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { selectionToProxyMask } from '../../../renderer/personal-canvas/editor/selectionToProxyMask.ts';
import {
  createImageLayer,
  createTextLayer,
} from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import type { ImageLayer } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../../../renderer/personal-canvas/engine/selections/PersonalCanvasSelection.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

/**
 * Starts as a function that does nothing, so that the hook below can run even when a test fails
 * before its editor is open.
 */
let close = (): void => undefined;
afterEach(() => close());

async function open(size?: { width: number; height: number }) {
  const opened = await openTestEditor({}, size);
  close = opened.close;
  const { store, dispatch } = opened.editor;
  return {
    ...opened,
    /** Lays a copy of the picture over it. */
    layPicture: (place?: Partial<ImageLayer>) => {
      const layer = createImageLayer('/logo.png', 400, 300, place);
      const { rasterEngine } = store.get();
      // The layer gets the bitmap that the engine already holds, so it looks just like the picture
      // below it. The source is registered under the layer's id before the layer enters the
      // document, so the first rendering can find it.
      rasterEngine!.setImageSource(layer.id, rasterEngine!.fullResolution as ImageBitmap);
      dispatch({ type: 'layer/add', layer });
      return layer;
    },
    readDocument: () => store.get().document,
    readToast: () => store.get().editorToast?.text,
    readPixel: (x: number, y: number) => {
      const { rasterEngine, document } = store.get();
      const { data, width } = rasterEngine!.renderComposite(document);
      // This is the red byte of the pixel, which is enough in a grey picture. For 200, 150 in a
      // width of 400 it is at (150 * 400 + 200) * 4 = 240800.
      return data[(y * width + x) * 4];
    },
  };
}

describe('strokes', () => {
  test('the smart eraser fills what is painted over, on the repair layer that is there', async () => {
    const { editor, drag, readDocument, readToast, readPixel } = await open();
    const layers = readDocument().layers.length;
    drag([
      [20, 20],
      [60, 40],
    ]); // the move tool pans, and lets go of the repair layer
    editor.tools.selectEditorTool('smart-eraser');
    drag([
      [185, 140],
      [215, 140],
      [215, 160],
      [185, 160],
      [200, 150],
    ]);
    await vi.waitUntil(() => readToast() === '智能填充已完成。');
    // The fill is made from the grey of 176 around the spot. The bound leaves room for small
    // differences, yet is far above the 32 of the spot.
    expect(readPixel(200, 150)).toBeGreaterThan(150);
    // The same number of layers shows that the stroke found the existing repair layer, although it
    // was no longer the active one.
    expect(readDocument().layers).toHaveLength(layers);
    editor.history.undoEditor();
    expect(readPixel(200, 150)).toBe(32);
  });

  test('the smart eraser says so when what is seen is the faint trace of a picture above', async () => {
    const { editor, layPicture, drag, readToast } = await open();
    const canvas = new OffscreenCanvas(400, 300);
    const context = canvas.getContext('2d')!;
    context.fillRect(20, 20, 60, 60);
    context.globalAlpha = 0.42;
    // Black at 0.42 lets 58 percent of the grey below through, so 176 becomes about 102: a trace
    // that can be seen but belongs to the upper layer.
    context.fillRect(300, 100, 10, 10);
    context.fillStyle = 'white'; // hardly seen, over the speck
    context.fillRect(185, 140, 30, 20);
    context.globalAlpha = 1;
    context.fillRect(300, 200, 4, 4);
    // layPicture has registered the picture itself as the source; this call puts the drawn canvas
    // in its place under the same id.
    editor.store.get().rasterEngine!.setImageSource(layPicture().id, canvas);
    editor.tools.selectEditorTool('smart-eraser');
    const toasts = [];
    // The strokes go over the faint black square, over an empty part of the layer, beside the
    // small opaque square that ends at 304, 204, and over the faint white. The warning is expected
    // for the first of them.
    const strokes: Parameters<typeof drag>[0][] = [
      [[305, 105]],
      [[250, 105]],
      [[312, 202]],
      [
        [185, 145],
        [215, 145],
        [200, 155],
      ],
    ];
    for (const points of strokes) {
      drag(points);
      // Waiting within the loop ties each toast to its own stroke; otherwise a later fill could
      // replace the text before it is read.
      await editor.store.get().pendingStroke;
      toasts.push(readToast());
    }
    const done = '智能填充已完成。';
    expect(toasts).toEqual([expect.stringContaining('淡痕'), done, done, done]);
  });

  test('a picture that was laid over the first one is retouched as well, below the texts on it', async () => {
    const { editor, layPicture, drag, readDocument, readPixel } = await open();
    const picture = layPicture();
    editor.dispatch({ type: 'layer/add', layer: createTextLayer() });
    editor.tools.selectEditorTool('smart-eraser');
    // The second stroke starts without waiting for the fill of the first, and both have to end up
    // on the one new repair layer.
    for (const y of [145, 155]) {
      drag([
        [185, y],
        [215, y],
      ]);
    }
    await vi.waitUntil(() => editor.store.get().pendingStroke === null);
    expect(readPixel(200, 150)).toBeGreaterThan(150);
    const names = () => readDocument().layers.map(({ name }) => name);
    // The new layer has to sit directly above the picture it belongs to. On top of everything it
    // would cover the text.
    expect(names().slice(-3)).toEqual(['叠加图片', '新修复图层', '文字']);
    editor.layers.duplicateLayer(picture);
    // The copy brings a copy of the repair layer along, and each repair layer stays right above
    // its own picture.
    expect(names().slice(-4)).toEqual(['新修复图层', '叠加图片 副本', '新修复图层 副本', '文字']);
    editor.history.undoEditor();
    editor.layers.deleteEditorLayer(picture);
    // Deleting the picture takes its repair layer away too. The 32 is the spot of the first
    // picture, which shows again because the fill was never painted on that one.
    expect([names().slice(-2), readPixel(200, 150)]).toEqual([['全局调整', '文字'], 32]);
    editor.history.undoEditor();
    expect(readPixel(200, 150)).toBeGreaterThan(150);
  });

  test('the first stroke on a picture is undone and redone in one step, with its layer', async () => {
    const { editor, layPicture, drag, readDocument, readPixel } = await open();
    layPicture();
    editor.tools.selectEditorTool('clone');
    editor.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
    drag([[100, 100]]);
    // This dab paints 32 as well, because each stroke starts to copy at the anchor again. With the
    // offset of the first dab kept, it would read at 400, 150, beyond the last column.
    drag([[300, 100]]);
    // The first number counts the layers: the three of a new document and the picture make 4, and
    // the repair layer that comes with the first stroke makes 5.
    const read = () => [readDocument().layers.length, readPixel(100, 100), readPixel(300, 100)];
    const seen = [read()];
    for (const step of ['undo', 'undo', 'redo', 'redo'] as const) {
      // The name of the method is put together from the step, so undoEditor and redoEditor are
      // both called from here.
      editor.history[`${step}Editor`]();
      seen.push(read());
    }
    const [both, first, none] = [
      [5, 32, 32],
      [5, 32, 176],
      [4, 176, 176],
    ];
    expect(seen).toEqual([both, first, none, first, both]);
  });

  test('a picture that is moved takes along what was painted on it', async () => {
    const { editor, layPicture, drag, readDocument, readPixel } = await open();
    layPicture();
    const { rasterEngine } = editor.store.get();
    editor.tools.selectEditorTool('clone');
    editor.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
    drag([[100, 100]]);
    editor.tools.selectEditorTool('move');
    // The picture moves by the way from the first point to the last, here by 50. It is grabbed at
    // y 200, away from the dab at 100, 100.
    const move = (from: number, to: number): void =>
      drag([
        [from, 200],
        [from + 30, 200],
        [to, 200],
      ]);
    move(300, 350);
    const read = () => [100, 150, 200].map((x) => readPixel(x, 100));
    expect(read()).toEqual([176, 32, 176]);
    const place = { x: 0, y: 100, width: 400, height: 1 };
    // The region is one row that starts at x 0, so pixel 150 begins at byte 150 * 4. The full
    // resolution is rendered by a call of its own and has to agree with the preview.
    expect(rasterEngine!.renderFullResolutionRegion(readDocument(), place).data[150 * 4]).toBe(32);
    move(300, 350);
    expect(read()).toEqual([176, 176, 32]);
    // Each move is an undo step of its own, so two of them bring the dab back from 200 to 100, and
    // the stroke itself stays.
    editor.history.undoEditor();
    editor.history.undoEditor();
    expect(read()).toEqual([32, 176, 176]);
  });

  // The last column tells where the dab at 100, 100 ends up. Flipped, it is at 400 - 100 = 300.
  // Turned around the middle 200, 150, its offset -100, -50 becomes 50, -100, which gives 250, 50.
  // At half the size both numbers halve. In the warped picture it lies a quarter across and a
  // third down: 200 / 4 + 200 / 3 is about 117, and y stays 100.
  test.each<[string, Partial<ImageLayer>, [number, number]]>([
    ['flipped', { flipX: true }, [300, 100]],
    ['turned', { rotation: 90 }, [250, 50]],
    ['made smaller', { width: 200, height: 150 }, [50, 50]],
    [
      'warped',
      {
        perspective: {
          topLeft: { x: 0, y: 0 },
          topRight: { x: 200, y: 0 },
          bottomRight: { x: 400, y: 300 },
          bottomLeft: { x: 200, y: 300 },
        },
      },
      [117, 100],
    ],
  ])('a picture that is %s takes along what was painted on it', async (_, updates, [x, y]) => {
    const { editor, layPicture, drag, readDocument, readPixel } = await open();
    const picture = layPicture();
    const { rasterEngine } = editor.store.get();
    editor.tools.selectEditorTool('clone');
    editor.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
    drag([[100, 100]]);
    // The update below goes to the active layer, so the picture has to be made active after the
    // painting.
    editor.dispatch({ type: 'layer/select', layerId: picture.id });
    editor.imageLayers.updateActiveImageLayer(updates, 'test');
    expect([readPixel(x, y), readPixel(100, 100)]).toEqual([32, 176]);
    const place = { x, y, width: 1, height: 1 };
    expect(rasterEngine!.renderFullResolutionRegion(readDocument(), place).data[0]).toBe(32);
    editor.history.undoEditor();
    // One undo takes back the change of the picture and of its repair layer together; the dab is
    // kept and is at its old place again.
    expect([readPixel(x, y), readPixel(100, 100)]).toEqual([176, 32]);
  });

  test('a stroke beside a picture that was retouched goes below the texts again', async () => {
    const { editor, layPicture, drag, readDocument } = await open();
    editor.dispatch({ type: 'layer/add', layer: createTextLayer({ x: 20, y: 20 }) });
    layPicture({ x: 300, y: 200, width: 50, height: 50 });
    editor.tools.selectEditorTool('clone');
    editor.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
    // The first press is on the small picture, the second on the text and outside of the picture.
    for (const place of [
      [320, 220],
      [30, 30],
    ] as const) {
      drag([place]);
    }
    // Steps without a patch, such as the adding of a layer, give an empty array, which flatMap
    // drops. What is left are the ids of the painted layers, in the order of the strokes.
    const painted = editor.store.get().undoStack.flatMap((step) => ('patch' in step ? step.patch.layerId : []));
    const { layers } = readDocument();
    expect(painted.map((id) => layers.find((layer) => layer.id === id)?.name)).toEqual(['新修复图层', '修复图层']);
  });

  test('a quick stroke goes where the pointer went between two frames', async () => {
    const { editor, readPixel } = await open();
    const { pointerTools, store, tools } = editor;
    tools.selectEditorTool('clone');
    // A brush of 4 reaches 2 pixels to each side, so a straight line from 50, 50 to 50, 52 stays
    // far from x 57. Only the position in between can paint there, and it copies from 207, 151,
    // which is still inside the spot.
    store.set({ cloneSampleAnchor: { x: 200, y: 150 }, brushOptions: { size: 4, hardness: 100, opacity: 100 } });
    // Builds the event that a browser sends once a frame, with the positions it has gathered since
    // the last one in coalescedEvents.
    const at = (clientX: number, clientY: number, coalescedEvents: PointerEvent[] = []) =>
      new PointerEvent('pointermove', { pointerId: 1, clientX, clientY, coalescedEvents });
    pointerTools.handleCanvasPointerDown(at(50, 50));
    pointerTools.handleCanvasPointerMove(at(50, 52, [at(57, 51), at(50, 52)]));
    pointerTools.handleCanvasPointerUp(at(50, 52));
    expect(readPixel(57, 51)).toBe(32);
  });

  test('quick strokes are all kept, in the order in which they were painted', async () => {
    const { editor, drag, readPixel } = await open();
    const { store } = editor;
    editor.tools.selectEditorTool('smart-eraser');
    store.set({ smartFillOptions: { mode: 'texture', patchRadius: 3 } });
    drag([
      [185, 150],
      [215, 150],
    ]);
    // Without a fill that is still running here, the strokes below would not have to queue, and
    // the test would prove nothing.
    expect(store.get().rasterEngine!.isProcessingStroke()).toBe(true);
    store.set({ smartFillOptions: { mode: 'auto', patchRadius: 3 } });
    for (let x = 20; x < 120; x += 20) drag([[x, 50]]);
    editor.tools.selectEditorTool('clone');
    // With Alt held, the press sets the point to copy from and paints nothing, so the next drag
    // lays the grey of 300, 250 over the spot.
    drag([[300, 250]], { altKey: true });
    drag([[200, 150]]);
    await vi.waitUntil(() => store.get().pendingStroke === null);
    const labels = store.get().undoStack.map(({ label }) => label);
    // The first fill and the five at x 20 to 100 make six. The stamp comes last, although it was
    // painted while the fills were still to be done.
    expect(labels).toEqual([...Array.from({ length: 6 }, () => '智能橡皮'), '仿制图章']);
    for (const _ of labels) editor.history.undoEditor();
    expect([readPixel(200, 150), store.get().undoStack]).toEqual([32, []]);
  });

  test('a fill leaves nothing when it is cancelled', async () => {
    const { editor, drag, readDocument, readToast, readPixel } = await open();
    editor.tools.selectEditorTool('smart-eraser');
    editor.store.set({ smartFillOptions: { mode: 'texture', patchRadius: 3 } });
    drag([
      [185, 150],
      [215, 150],
    ]);
    editor.pointerTools.cancelSmartFill();
    expect(readToast()).toBe('已取消智能填充。');
    // The toast is there at once, but the engine may still be busy for a moment. The checks wait
    // for its end, since a late result would show up only then.
    await vi.waitUntil(() => !editor.store.get().rasterEngine!.isProcessingStroke());
    expect([readPixel(200, 150), editor.store.get().undoStack]).toEqual([32, []]);
    // A repair layer that was added for the fill alone would make this number larger.
    expect(readDocument().layers).toHaveLength(3);
  });

  test('undoing takes back what is still being filled, and then what was painted before', async () => {
    const { editor, drag, readPixel } = await open();
    const { store, history } = editor;
    editor.tools.selectEditorTool('clone');
    drag([[300, 250]], { altKey: true });
    drag([[200, 150]]);
    editor.tools.selectEditorTool('smart-eraser');
    store.set({ smartFillOptions: { mode: 'texture', patchRadius: 3 } });
    for (const y of [145, 155]) {
      drag([
        [185, y],
        [215, y],
      ]);
    }
    // The first two presses take back the fills that are not finished, the third the stroke of the
    // clone stamp. One step can be redone in the end, because a fill that never finished leaves
    // nothing to redo.
    for (let press = 0; press < 3; press += 1) history.undoEditor();
    await vi.waitUntil(() => store.get().pendingStroke === null);
    expect([readPixel(200, 150), store.get().undoStack.length, store.get().redoStack.length]).toEqual([32, 0, 1]);
  });

  test('a stroke over a layer that is deleted meanwhile is dropped with it', async () => {
    const { editor, drag } = await open();
    editor.tools.selectEditorTool('smart-eraser');
    drag([
      [185, 150],
      [215, 150],
    ]);
    // The layer goes while the fill for it is still being worked out. The result then has no place
    // to go, so the deletion has to be the one entry in the undo stack.
    editor.layers.deleteEditorLayer(editor.layers.findActiveLayer()!);
    await vi.waitUntil(() => editor.store.get().processingState === null);
    expect(editor.store.get().undoStack.map(({ label }) => label)).toEqual(['删除图层']);
  });

  test('a fill under way does not outlive the editor', async () => {
    const { editor, drag } = await open();
    editor.tools.selectEditorTool('smart-eraser');
    drag([
      [185, 150],
      [215, 150],
    ]);
    // The operation is fetched before the editor closes, so that its state can still be read
    // afterwards.
    const fill = editor.store.get().rasterEngine!.pendingAsyncOperation!;
    close();
    // The editor is closed already, so the hook gets a function that does nothing and does not
    // close it a second time.
    close = () => undefined;
    expect(fill.cancelled).toBe(true);
  });

  test('a stroke outside of a selection says why nothing happens', async () => {
    const { editor, drag, readToast } = await open();
    const selection = { type: 'rectangle', x: 0, y: 0, width: 20, height: 20, feather: 0 } as const;
    editor.dispatch({ type: 'selection/set', selection });
    editor.tools.selectEditorTool('smart-eraser');
    drag([
      [185, 140],
      [215, 160],
    ]);
    expect(readToast()).toContain('选区之外');
    // The stroke ends without an undo step, so the next undo would not appear to do nothing.
    expect(editor.store.get().undoStack).toEqual([]);
  });

  test('an area that is too large is refused in words, and nothing changes', async () => {
    const { editor, drag, readToast } = await open({ width: 120, height: 90 });
    editor.tools.selectEditorTool('smart-eraser');
    // A brush of 75 drawn from x 20 to 100 covers more than the width of 120, and 75 of the 90
    // rows, so hardly anything is left to fill from.
    editor.store.set({ brushOptions: { size: 75, hardness: 100, opacity: 100 } });
    drag([
      [20, 45],
      [100, 45],
    ]);
    await vi.waitUntil(() => readToast()?.startsWith('区域过大'));
    expect(editor.store.get().undoStack).toEqual([]);
  });

  test('the clone stamp copies what is seen, also from a picture that was laid over the first one', async () => {
    const { editor, layPicture, drag, readPixel } = await open();
    // Moved by 100, the upper picture has its spot at 300, 150, where the first picture is grey. A
    // 32 in the copy can therefore come only from the upper one.
    layPicture({ x: 100 });
    editor.tools.selectEditorTool('clone');
    drag([[300, 150]]);
    drag([[50, 50]]);
    expect(readPixel(50, 50)).toBe(32);
  });

  test('what stands alone on a transparent ground is not said to be filled', async () => {
    const { editor, drag, readDocument, readToast } = await open();
    // The lowest layer is the photo. With it hidden, there is no picture around the stroke that a
    // fill could be made from.
    editor.dispatch({ type: 'layer/toggle', layerId: readDocument().layers[0]!.id });
    editor.tools.selectEditorTool('smart-eraser');
    drag([[200, 150]]);
    await vi.waitUntil(() => readToast()?.includes('透明'));
    expect(editor.store.get().undoStack.map(({ label }) => label)).toEqual(['显示/隐藏图层']);
  });

  test('the clone stamp copies from where it was first pressed, also after a look at another window', async () => {
    const { editor, drag, readPixel } = await open();
    editor.tools.selectEditorTool('clone');
    drag([[200, 150]]);
    expect(editor.store.get().cloneSourcePoint).toEqual({ x: 200, y: 150 });
    // No keyup follows, since the other window would get it. If Alt still counted as held after
    // the blur, the next press would choose a new point to copy from instead of painting.
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Alt', altKey: true }));
    window.dispatchEvent(new Event('blur')); // by Alt+Tab
    drag([[100, 100]]);
    expect([readPixel(100, 100), readPixel(200, 150), readPixel(150, 100)]).toEqual([32, 32, 176]);
  });
});

describe('selections', () => {
  const soft: PersonalCanvasSelection = { type: 'rectangle', x: 100, y: 100, width: 100, height: 100, feather: 20 };

  test('a dab inside a soft selection does not make it grow', async () => {
    const { editor, drag, readDocument } = await open();
    editor.dispatch({ type: 'selection/set', selection: soft });
    editor.tools.selectEditorTool('selection-brush');
    drag([[150, 150]]);
    const before = selectionToProxyMask(soft, readDocument())!;
    const after = selectionToProxyMask(readDocument().selection, readDocument())!;
    // The masks are compared pixel by pixel, the soft border included. If the feather were applied
    // once more to a border that is soft already, values there would change.
    expect(after.every((covered, pixel) => covered === before[pixel])).toBe(true);
  });

  test('a brushed selection is as round as its brush in a picture that is shown smaller, and as soft', async () => {
    const { editor, drag, readDocument } = await open({ width: 6144, height: 3072 });
    editor.tools.selectEditorTool('selection-brush');
    const brushOptions = { size: 70, hardness: 100, opacity: 100 };
    editor.store.set({ brushOptions });
    // The picture is shown at a quarter of its size, so 512, 250 means 2048, 1000. The next dab is
    // 80 pixels further right, more than the brush of 70 is wide, so Alt can take it away without
    // touching the first.
    drag([[512, 250]]);
    drag([[532, 250]]);
    drag([[532, 250]], { altKey: true });
    const { selection } = readDocument();
    const runs = selection?.type === 'pixels' ? selection.runs : [];
    // One run for each row of the circle: a brush of 70 covers 70 rows of the picture itself, not
    // of the proxy.
    expect(runs).toHaveLength(70);
    for (const { x, y, width } of runs) {
      // Half the width of the circle at the middle of a row. Row 1000 is 0.5 away from the centre,
      // which gives nearly 35; row 965 is 34.5 away, which gives about 5.9.
      const half = Math.sqrt(35 ** 2 - (y + 0.5 - 1000) ** 2);
      expect(Math.abs(x - (2048 - half))).toBeLessThanOrEqual(1);
      expect(Math.abs(x + width - (2048 + half))).toBeLessThanOrEqual(1);
    }
    expect(selection!.feather).toBe(0);
    editor.dispatch({ type: 'selection/set', selection: null });
    editor.store.set({ brushOptions: { ...brushOptions, hardness: 20 } });
    drag([[500, 250]]);
    expect(readDocument().selection!.feather).toBeGreaterThan(10);
  });

  test('Alt takes away, until nothing is left', async () => {
    const { editor, drag, readDocument, readToast } = await open();
    const small = { ...soft, width: 10, height: 10, feather: 0 };
    editor.dispatch({ type: 'selection/set', selection: small });
    editor.tools.selectEditorTool('selection-brush');
    editor.store.set({ brushOptions: { size: 60, hardness: 100, opacity: 100 } });
    // The brush reaches 30 pixels from the middle of a square whose corners are about 7 away, so
    // nothing of it remains. The selection becomes null rather than a list without runs.
    drag([[105, 105]], { altKey: true });
    expect([readDocument().selection, readToast()]).toEqual([null, '当前选区已清空。']);
  });

  test('each stroke of the brush is taken back by itself, before the edit that came before them', async () => {
    const { editor, drag, readDocument } = await open();
    editor.adjustments.setAdjustmentValue('exposure', 0.3);
    editor.tools.selectEditorTool('selection-brush');
    const read = () => [JSON.stringify(readDocument().selection), editor.store.get().undoStack.length];
    const seen = [read()];
    for (const x of [50, 150, 250]) {
      drag([[x, 100]]);
      seen.push(read());
    }
    const [none, first, second, third] = seen;
    const go = (...steps: ('undo' | 'redo')[]) =>
      steps.map((step) => {
        editor.history[`${step}Editor`]();
        return read();
      });
    // From the third stroke, undo leads to the second, redo back to the third, and two more undos
    // to the second and the first.
    expect(go('undo', 'redo', 'undo', 'undo')).toEqual([second, third, second, first]);
    await editor.saving.savePersonalCanvas('auto');
    // Saving in between must not cut off the way back. The first undo removes the last stroke, the
    // next one takes back the exposure and empties the undo stack, and redo restores the exposure.
    expect(go('undo', 'undo', 'redo')).toEqual([none, [none![0], 0], none]);
  });

  test('every other change of the selection is taken back by itself too, and a stroke that came after it first', async () => {
    const { editor, drag, readDocument } = await open();
    const { selectionTrail, history, store, tools } = editor;
    const read = () => readDocument().selection;
    editor.adjustments.setAdjustmentValue('exposure', 0.3);
    tools.selectEditorTool('rectangle-select');
    drag([
      [20, 20],
      [220, 120],
    ]);
    const frame = read();
    // The three values come in quick succession, as from a slider, and count as one change: a
    // single undo later leads from 9 straight back to the frame without a feather.
    for (const feather of [3, 6, 9]) selectionTrail.changeSelection({ type: 'selection/set-feather', feather });
    selectionTrail.changeSelection({ type: 'selection/set', selection: null });
    history.undoEditor();
    expect(read()).toMatchObject({ feather: 9 });
    history.undoEditor();
    expect(read()).toEqual(frame);

    tools.selectEditorTool('smart-eraser');
    drag([[100, 60]]);
    history.undoEditor();
    expect([read(), store.get().unfinishedStrokes]).toEqual([frame, []]);
    // What is left in the stack is the exposure. The changes of the selection are not counted
    // there, and the unfinished stroke has left no entry.
    expect(store.get().undoStack).toHaveLength(1);
  });

  test('a frame reaches the very edge of a picture that is shown smaller; a click changes nothing', async () => {
    const { editor, drag, readDocument } = await open({ width: 3072, height: 1536 });
    editor.tools.selectEditorTool('rectangle-select');
    drag([
      [1000, 100],
      [1600, 900],
    ]);
    // The picture is shown at half its size, so the drag starts at 2000, 200. Its end lies outside
    // and is held at the edge: 3072 - 2000 = 1072 and 1536 - 200 = 1336.
    const selection = { type: 'rectangle', x: 2000, y: 200, width: 1072, height: 1336, feather: 0 };
    expect(readDocument().selection).toEqual(selection);
    drag([[50, 50]]);
    // A drag that the browser breaks off has to drop its draft and leave the selection that was
    // there before.
    drag(
      [
        [10, 10],
        [80, 90],
      ],
      { end: 'pointercancel' },
    );
    expect(readDocument().selection).toEqual(selection);
    expect(editor.store.get().selectionDraft).toBeNull();
  });

  test.each([
    ['onto the edge of the object', 400, 13, 10],
    ['onto the edge of an object that is shown smaller', 2400, 13, 10],
    ['nowhere without an object', 2400, 301, 301],
  ])('refining moves the edge %s, and it stays there', async (_, width, before, after) => {
    const { editor, readDocument } = await open({ width, height: width });
    // before and after are half widths around the middle. A value of 13 gives a frame 26 wide,
    // which has to shrink to the 20 of the object; with 301 the edge is far from the object and
    // has to stay.
    const [middle, side] = [width / 2, 2 * before];
    const frame = { x: middle - before, y: middle - before, width: side, height: side };
    editor.dispatch({ type: 'selection/set', selection: { ...soft, ...frame } });
    // Several rounds show that the edge comes to rest. If each one moved it a little further, the
    // error would add up beyond the tolerance below.
    for (let time = 0; time < 5; time += 1) await editor.pointerTools.runRefineSelection();
    const { selection } = readDocument();
    const run = selection?.type === 'pixels' && selection.runs.find(({ y }) => y === middle);
    if (!run) throw new Error('Nothing is selected in the middle.');
    expect(Math.abs(run.x - (middle - after))).toBeLessThanOrEqual(1);
    expect(Math.abs(run.width - 2 * after)).toBeLessThanOrEqual(2);
  });
});

describe('the crop', () => {
  test('is drawn inside a fresh frame, survives a click, and holds once confirmed', async () => {
    const { editor, drag, readDocument } = await open();
    editor.tools.selectEditorTool('crop');
    drag([
      [100, 50],
      [300, 250],
    ]);
    const frame = { x: 100, y: 50, width: 200, height: 200 };
    // A click has no size, so it must not replace the frame. Until the crop is confirmed, the
    // frame is a draft in the store and the document has no crop.
    drag([[20, 20]]);
    expect([editor.store.get().cropDraft, readDocument().cropRect]).toEqual([frame, null]);
    editor.pointerTools.confirmCrop();
    expect([readDocument().cropRect, editor.store.get().activeTool]).toEqual([frame, 'move']);
  });

  test('is taken away by a frame around everything', async () => {
    const { editor, drag, readDocument } = await open();
    editor.dispatch({ type: 'crop/set', cropRect: { x: 100, y: 50, width: 200, height: 200 } });
    editor.tools.selectEditorTool('crop');
    drag([
      [100, 50],
      [-20, -20],
    ]);
    drag([
      [300, 250],
      [450, 350],
    ]);
    editor.pointerTools.confirmCrop();
    // Both corners are pulled beyond the picture, so the frame covers all of it. That is stored as
    // no crop at all, not as one of full size.
    expect(readDocument().cropRect).toBeNull();
  });
});

describe('layers', () => {
  test('one drag is one undo step, and a click on a corner moves nothing', async () => {
    const { editor, drag, readDocument } = await open();
    const text = createTextLayer({ x: 100, y: 100, width: 80, height: 40, fontSize: 30 });
    editor.dispatch({ type: 'layer/add', layer: text });
    const findText = () => readDocument().layers.find(({ id }) => id === text.id);
    // The corner is at 180, 140, so this press is close enough to take hold of it. Without a
    // movement, the size must not jump to the pointer.
    drag([[177, 137]]);
    expect(findText()).toEqual(text);
    drag([
      [120, 120],
      [130, 125],
      [150, 140],
    ]);
    expect(findText()).toMatchObject({ x: 130, y: 120 });
    // After the move by 30, 20 the corner is at 210, 160. Pulling it by 80, 40 doubles both sides,
    // and the font grows along from 30 to 60.
    drag([
      [210, 160],
      [290, 200],
    ]);
    expect(findText()).toMatchObject({ width: 160, height: 80, fontSize: 60 });
    // The click left no entry, and the move is one entry although it had several positions.
    expect(editor.store.get().undoStack.map(({ label }) => label)).toEqual(['新增文字', '编辑文字', '编辑文字']);
  });

  test('a press of the text tool adds a text there, whole inside the picture', async () => {
    const { editor, drag, readDocument } = await open();
    editor.tools.selectEditorTool('text');
    // The press is 10 and 5 pixels from the lower right edges, too near for a text to fit, so it
    // has to be shifted inwards.
    drag([[390, 295]]);
    const text = editor.textLayers.findActiveTextLayer()!;
    expect(text.x + text.width).toBeLessThanOrEqual(readDocument().width);
    expect(text.y + text.height).toBeLessThanOrEqual(readDocument().height);
  });

  test('the corner of a warped picture can leave the document', async () => {
    const { editor, drag } = await open();
    const layer = createImageLayer('/logo.png', 100, 80, { x: 20, y: 20 });
    editor.dispatch({ type: 'layer/add', layer });
    editor.imageLayers.startPerspective();
    drag([
      [20, 20],
      [-900, -30],
    ]);
    // The corner follows to y -30, but x stops at -400, one width of the document outside, instead
    // of going on to -900.
    expect(editor.imageLayers.findActiveImageLayer()?.perspective?.topLeft).toEqual({ x: -400, y: -30 });
    drag([
      [70, 60],
      [80, 70],
    ]);
    // The press is well away from the corner at 120, 100, which still goes along by 10, 10.
    expect(editor.imageLayers.findActiveImageLayer()?.perspective?.bottomRight).toEqual({ x: 130, y: 110 });
  });
});
