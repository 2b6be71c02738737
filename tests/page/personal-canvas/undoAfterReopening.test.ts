/*
 * Checks that undo, redo and painted pixels survive when a project is saved and opened again, also
 * when some of its files are away for a while. `openProject` opens an editor on a stored project
 * and wraps the few steps the tests need: painting, undoing, removing, saving and listing the
 * visible spots. The `files` map from `storeProject` is the storage behind it, so a test can take
 * a file away and put it back between two openings.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { listMissingLayers } from '../../../renderer/personal-canvas/editor/listMissingLayers.ts';
import type { RasterLayer } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { drawPng } from './openRepairLibrary.ts';
import { closeStoredProjects, openStoredProject, storeProject } from './openStoredProject.ts';

afterEach(closeStoredProjects);

/** Wide enough for two tiles. */
const size = { width: 600, height: 100 };

/** The project with its editor, as after a click on its card. */
async function openProject(activeProjectId: string) {
  const editor = await openStoredProject(activeProjectId);
  const { get: read } = editor.store;

  // Looks up the topmost raster layer anew at each call, since edits replace the document. After a
  // duplication that can be the copy, which `remove` and `listSpots` then work on.
  const findPainted = () => read().document.layers.findLast((layer): layer is RasterLayer => layer.kind === 'raster')!;
  /** Makes a spot of the painted layer white. */
  const paint = (x: number): void => {
    const engine = read().rasterEngine!;
    const { id: layerId } = findPainted();
    // 10 × 10 pixels of four bytes make 400; filled with 255 they are opaque white, while `before`
    // is fully transparent.
    const pixels = { width: 10, height: 10, data: new Uint8ClampedArray(400).fill(255) };
    const rect = { x, y: 0, width: 10, height: 10 };
    const patch = {
      layerId,
      resolution: 'document',
      rect,
      before: new Uint8ClampedArray(400),
      after: pixels.data,
    } as const;
    const command = { id: `stroke-${x}`, kind: 'raster-patch', label: '修复', createdAt: 1, patch } as const;
    // The engine changes the pixels and the dispatch records the same command in the history. Both
    // are needed, or the stroke would be either invisible or impossible to undo.
    engine.applyRasterPatch(command, 'redo');
    editor.dispatch({ type: 'history/commit', command });
  };
  const step = async (direction: 'undo' | 'redo'): Promise<void> => {
    // Undo and redo do not finish at once, so the step waits until the stack has another length.
    // With nothing to undo or redo this wait would run out.
    const { length } = read().undoStack;
    editor.history[`${direction}Editor`]();
    await vi.waitUntil(() => read().undoStack.length !== length);
  };
  const remove = (): void => editor.layers.deleteEditorLayer(findPainted());
  const save = () => editor.saving.savePersonalCanvas('auto');
  const listSpots = (): number[] => {
    const { data } = read().rasterEngine!.getRaster(findPainted().id)!;
    // Reads the alpha byte in the middle of each possible spot, 5 pixels right of and below its
    // corner. For x = 10 that is (5 × 600 + 15) × 4 + 3 = 12063.
    return [10, 50, 550].filter((x) => data[(5 * size.width + x + 5) * 4 + 3] === 255);
  };
  return { editor, paint, step, remove, save, listSpots };
}

type Opened = Awaited<ReturnType<typeof openProject>>;

// Each row gives the work done before closing, the one step taken after reopening, and the spots
// that must then be visible.
test.each<[string, (opened: Opened) => Promise<void>, 'undo' | 'redo', number[]]>([
  [
    'a deleted layer comes back without a stroke that was undone before',
    async ({ paint, step, save, remove }) => {
      paint(10);
      paint(50);
      // The tile is saved with both spots and the second is undone only afterwards, so the deleted
      // layer must not come back from that older tile.
      await save();
      await step('undo');
      remove();
    },
    'undo',
    [10],
  ],
  [
    'a deleted copy comes back with its pixels, though it was never saved',
    async ({ editor, paint, remove }) => {
      paint(10);
      // The copy is made and removed without a save in between, so its pixels must be stored for
      // the sake of the undo history alone.
      editor.layers.duplicateLayer(editor.store.get().document.layers.find(({ name }) => name === '修复图层')!);
      remove();
    },
    'undo',
    [10],
  ],
  [
    'a layer that was made for a stroke comes back with that one alone',
    async ({ editor, paint, step, save }) => {
      editor.layers.createStrokeTargetLayer();
      paint(10);
      await save();
      paint(50);
      editor.dispatch({ type: 'crop/set', cropRect: { x: 0, y: 0, width: 90, height: 90 } });
      // Takes back the crop, the stroke at 50 and the stroke at 10, in this order. The single redo
      // after reopening must bring the spot at 10 without the one at 50.
      for (let steps = 0; steps < 3; steps += 1) await step('undo');
    },
    'redo',
    [10],
  ],
])('after a project was closed, %s', async (_, work, direction, spots) => {
  const { id } = await storeProject(size);
  const before = await openProject(id);
  await work(before);
  expect(await before.save()).toBe(true);
  const after = await openProject(id);
  await after.step(direction);
  // `step` waits for the stack only, so the pixels are polled until they have followed.
  await expect.poll(after.listSpots).toEqual(spots);
});

test('a project opens without files that are missing, and has them again when they are back', async () => {
  const { id, files } = await storeProject(size);
  const before = await openProject(id);
  before.paint(10);
  before.paint(550);
  await before.save();

  // Takes away the logo and the first tile, which holds the spot at 10. The spot at 550 lies in
  // another tile and stays visible.
  const missing = ['/logo.png', [...files.keys()].find((path) => path.startsWith('tiles'))!];
  const away = missing.map((path) => [path, files.get(path)!] as const);
  for (const path of missing) files.delete(path);
  const { editor, listSpots, step, save } = await openProject(id);
  expect(listSpots()).toEqual([550]);
  expect(listMissingLayers(editor.store.get()).map(({ name }) => name)).toEqual(['修复图层', '标志']);
  expect(editor.layers.currentEditableRaster()?.name).toBe('新修复图层');
  await step('undo');
  // The copy is made while the tile is away. Once the file is back, both the copy and its original
  // must show both spots.
  editor.layers.duplicateLayer(editor.store.get().document.layers[1]!);
  expect(await save()).toBe(true);

  for (const [path, bytes] of away) files.set(path, bytes);
  const after = await openProject(id);
  expect(after.listSpots()).toEqual([10, 550]);
  after.remove(); // the copy
  expect(after.listSpots()).toEqual([10, 550]);
  expect(listMissingLayers(after.editor.store.get())).toEqual([]);
});

test('a file that comes back is shown before the picture is exported, and saved', async () => {
  const { id, files } = await storeProject(size);
  const before = await openProject(id);
  before.paint(10);
  before.paint(550);
  await before.save();
  const draw = ({ editor }: Opened) => {
    const { rasterEngine, document: edited } = editor.store.get();
    return rasterEngine!.renderFullResolution(edited).data;
  };
  // `filter` puts the paths and bytes into an array of their own, so they outlast the deletion
  // from the map.
  const away = [...files].filter(([path]) => path.startsWith('tiles') || path === '/logo.png');
  for (const [path] of away) files.delete(path);
  const opened = await openProject(id);
  const { editor, save, listSpots } = opened;
  expect(listSpots()).toEqual([]);
  for (const [path, bytes] of away) files.set(path, bytes);
  // Nothing else is called between the return of the files and the wait, so opening the popover
  // has to bring the layers back.
  editor.exporting.openExportPopover();
  await vi.waitUntil(() => listMissingLayers(editor.store.get()).length === 0);
  expect(draw(opened)).toEqual(draw(before));
  // Adds an edit, so the restored layers are saved with a changed project. The spot at 550 lies
  // outside the crop of 90 pixels and must be kept all the same.
  editor.dispatch({ type: 'crop/set', cropRect: { x: 0, y: 0, width: 90, height: 90 } });
  expect(await save()).toBe(true);
  expect((await openProject(id)).listSpots()).toEqual([10, 550]);
});

test('texts that were laid over a picture can be reached without it', async () => {
  const { id, files } = await storeProject(size);
  files.delete('/cup.png');
  const { editor, save } = await openProject(id);
  // Without the picture, the size has to come from the stored project.
  expect(editor.store.get().document).toMatchObject(size);
  // This save happens while the picture is away and must not lose the reference to it, or the next
  // opening could not show it again.
  expect(await save()).toBe(true);
  files.set('/cup.png', await drawPng(size.width, size.height));
  const after = await openProject(id);
  expect(after.editor.store.get().rasterEngine!.fullResolution).toMatchObject(size);
});
