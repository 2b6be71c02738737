/*
 * Opens editors with stored documents, histories and layer pixels and checks what they show and
 * what undo can still bring back. The longer tests work in pairs: a first editor makes edits, then
 * its document and stacks are given to a second one, which has to restore the pixels. Those pixels
 * may arrive later than the call that asks for them, so the tests poll for the result. The last
 * test does without an editor and checks stored tiles directly on a raster engine.
 */
import { afterEach, expect, test } from 'vitest';
import { clearUnstoredPlaces } from '../../../renderer/personal-canvas/editor/clearUnstoredPlaces.ts';
import type { PersonalCanvasEditorProps } from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { loadLayerTiles } from '../../../renderer/personal-canvas/editor/loadLayerTiles.ts';
import { createPersonalCanvasDocument } from '../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import type { RasterLayer } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { createRepairLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { PersonalCanvasRasterEngine } from '../../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import { createRaster } from '../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { encodeHistoryPatchPng } from '../../../renderer/personal-canvas/project/historyPatchPng.ts';
import { leavePixelsStored, loadSavedHistory } from '../../../renderer/personal-canvas/project/loadPersistedHistory.ts';
import { persistHistory } from '../../../renderer/personal-canvas/project/persistHistory.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { openTestEditor, servePictures } from '../../doubles/openTestEditor.ts';

const closes: (() => void)[] = [];
afterEach(() => {
  // A test may have two editors open at once, hence a list. `splice(0)` empties it while handing
  // out its entries, so nothing is closed again after the next test.
  for (const close of closes.splice(0)) close();
});

async function open(change: Partial<PersonalCanvasEditorProps> = {}) {
  const opened = await openTestEditor(change);
  closes.push(opened.close);
  const read = opened.editor.store.get;
  // Gives the red byte of the composite: 32 where the dark spot was copied, 176 on the plain
  // photo.
  const readPixel = (x: number, y: number) => {
    const { data, width } = read().rasterEngine!.renderComposite(read().document);
    return data[(y * width + x) * 4];
  };
  return { ...opened, ...opened.editor, read, readPixel };
}

test('a document of another size gives way to a new one of the picture', async () => {
  const { read } = await open({ initialDocument: createPersonalCanvasDocument('project-1', 1024, 1024) });
  const { width, height, layers } = read().document;
  expect([width, height, layers.map(({ name }) => name)]).toEqual([400, 300, ['原始图片', '修复图层', '全局调整']]);
});

test('a document without its original picture cannot be opened', async () => {
  const initialDocument = createPersonalCanvasDocument('project-1', 400, 300);
  // The size fits the picture, so the missing first layer is the only reason for the error.
  initialDocument.layers.shift();
  const { read } = await open({ initialDocument });
  expect(read()).toMatchObject({ loadState: 'error', loadError: '修图项目缺少原始图片图层。', rasterEngine: null });
});

test('an undo brings back a deleted layer with its pixels, also after the project was closed', async () => {
  const before = await open();
  const painted = before.layers.createStrokeTargetLayer()!;
  before.tools.selectEditorTool('clone');
  before.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
  before.drag([
    [50, 50],
    [52, 50],
  ]);
  expect(before.readPixel(50, 50)).toBe(32);
  // From here on the painted pixels are needed only by the undo step, which must carry them into
  // the next editor.
  before.layers.deleteEditorLayer(before.layers.findLayer(painted.id)!);
  const { document: initialDocument, undoStack, redoStack } = before.read();

  const after = await open({ initialDocument, initialHistory: { undoStack, redoStack } });
  // Grey first, so that the 32 after the undo can only come from the restored layer.
  expect(after.readPixel(50, 50)).toBe(176);
  after.history.undoEditor();
  await expect.poll(() => after.readPixel(50, 50)).toBe(32);
});

test('strokes of an earlier session are read when they are undone, in the order of the wish', async () => {
  const before = await open();
  before.tools.selectEditorTool('clone');
  before.store.set({ cloneSampleAnchor: { x: 200, y: 150 } });
  for (const x of [50, 80, 110]) before.drag([[x, 50]]);
  const { document: initialDocument, undoStack, redoStack } = before.read();
  const files = new Map<string, Uint8Array>();
  const stored = await persistHistory({ undoStack, redoStack }, null, async (pixels, width, height) => {
    // The name is fixed before the encoding is awaited, and the size is read again afterwards for
    // the returned path. The two agree only while patches are written one after another.
    files.set(`/${files.size}.png`, await encodeHistoryPatchPng(pixels, width, height));
    return `/${files.size - 1}.png`;
  });
  // Leaves the patches as paths, so that a file is read only once an undo or redo needs it.
  const initialHistory = await loadSavedHistory({ personalCanvasHistory: stored } as never, leavePixelsStored);
  const after = await open({ initialDocument, initialHistory });
  const reads: string[] = [];
  const readLocalImageForCanvas = async (path: string) => {
    reads.push(path);
    const bytes = files.get(path);
    return bytes ? { bytes, mimeType: 'image/png' as const } : Promise.reject(new Error('busy'));
  };
  Object.assign(window, { lensmora: createScriptedBridge({ readLocalImageForCanvas }).api });
  // Three wishes are made without waiting in between. They must be carried out in this order, with
  // one read each, which leaves one of the three strokes undone.
  after.history.undoEditor();
  after.history.undoEditor();
  after.history.redoEditor();
  await expect.poll(() => [reads.length, after.read().redoStack.length]).toEqual([3, 1]);

  const kept = new Map(files);
  // With the files gone each read is rejected. The undo must then keep its step, so the stack
  // stays at 2, and the same undo works once the files are back.
  files.clear();
  after.history.undoEditor();
  await expect.poll(() => after.read().editorToast?.tone).toBe('error');
  expect(after.read().undoStack).toHaveLength(2);
  for (const [path, bytes] of kept) files.set(path, bytes);
  after.history.undoEditor();
  await expect.poll(() => after.read().undoStack.length).toBe(1);
});

test('a copied layer that was deleted comes back with the pixels that were stored for it', async () => {
  const before = await open();
  const copied = before.read().document.layers[0]!;
  before.layers.duplicateLayer(copied);
  // Stands for a save: the raster layers now name a stored tile, and the deletion below must
  // remember it for the copy.
  const stored = [{ x: 0, y: 0, width: 400, height: 300, imagePath: '/data/tile.png', contentHash: '' }];
  const layers = before
    .read()
    .document.layers.map((layer) => (layer.kind === 'raster' ? { ...layer, tiles: stored } : layer));
  before.dispatch({ type: 'document/sync-saved', document: { ...before.read().document, layers } });
  before.layers.deleteEditorLayer(before.layers.findActiveLayer()!);
  const { document: initialDocument, undoStack, redoStack } = before.read();

  const onLoadLayerRaster = async ({ tiles }: RasterLayer, width: number, height: number) =>
    tiles ? createRaster(width, height, new Uint8ClampedArray(width * height * 4).fill(255)) : null;
  const after = await open({ initialDocument, initialHistory: { undoStack, redoStack }, onLoadLayerRaster });
  after.history.undoEditor();
  await expect.poll(() => after.readPixel(5, 5)).toBe(255);
});

test('a stored tile shows nothing beyond its edge', async () => {
  closes.push(await servePictures());
  // A picture 1200 wide is held in a proxy 500 wide, 2.4 picture pixels to one. The tile edge at
  // 512 falls at 512 / 2.4 = 213.3, inside proxy pixel 213, the last one painted below.
  const engine = new PersonalCanvasRasterEngine(createRaster(1200, 60), 500);
  const tile = { x: 0, y: 0, width: 512, height: 60, imagePath: '/data/tile.png', contentHash: '' };
  const layer = { ...createRepairLayer(), tiles: [tile] };
  const painted = engine.createEmptyRaster(layer.id);
  painted.data.fill(255, 0, 214 * 4); // the last of these pixels lies on both sides of the edge
  await loadLayerTiles(engine, layer);
  // Follows the loading of the stored tile. If the share of pixel 213 beyond 512 still counted, a
  // second tile starting at x 512 would be listed.
  clearUnstoredPlaces(engine, layer);
  expect(engine.getFullResolutionLayerTiles(layer.id).map(({ x }) => x)).toEqual([0]);
});
