/*
 * Checks that undo and redo steps survive being saved with a project. persistHistory turns steps
 * into plain records and writes patch pixels through a callback; the loaders check the records and
 * build the steps again. A map stands in for the files, so the tests can count writes and make
 * files disappear. Most records also pass through JSON first, because a saved project keeps
 * neither typed arrays nor shared references.
 */
import { expect, test } from 'vitest';
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import {
  type DocumentCommand,
  type HistoryCommand,
  historyCommandCost,
  type RasterPatchCommand,
  trimHistory,
} from '../../../../renderer/personal-canvas/engine/history/HistoryCommand.ts';
import type { PersonalCanvasAction } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasAction.ts';
import { createEditorState } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasEditorState.ts';
import { personalCanvasReducer } from '../../../../renderer/personal-canvas/engine/history/personalCanvasReducer.ts';
import {
  createAdjustmentLayer,
  createImageLayer,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import {
  loadPersistedHistory,
  leavePixelsStored,
  loadSavedHistory,
} from '../../../../renderer/personal-canvas/project/loadPersistedHistory.ts';
import type {
  PersistedDocumentCommand,
  PersistedPatchCommand,
  PersistedPersonalCanvasHistory,
} from '../../../../renderer/personal-canvas/project/PersistedPersonalCanvasHistory.ts';
import { persistHistory } from '../../../../renderer/personal-canvas/project/persistHistory.ts';

/**
 * The rect has two pixels, so both sides need 8 bytes; the loader checks this relation. A change
 * can replace any field of the patch.
 */
const createPatch = (id: string, change: Partial<RasterPatchCommand['patch']> = {}): RasterPatchCommand => ({
  id,
  kind: 'raster-patch',
  label: '画笔',
  createdAt: 5,
  patch: {
    layerId: 'layer',
    rect: { x: 1, y: 2, width: 2, height: 1 },
    before: new Uint8ClampedArray(8),
    after: new Uint8ClampedArray(8).fill(9),
    ...change,
  },
});

/**
 * The state before has one layer more than the one after. Its path contains a quote and
 * backslashes, which JSON must escape.
 */
function createDeletion(): DocumentCommand {
  const after = createPersonalCanvasDocument('p', 40, 30);
  const layer = createImageLayer('C:\\data\\"mug".png', 40, 30);
  const before = { ...after, layers: [...after.layers, layer] };
  return { id: 'deletion', kind: 'document', label: '删除图层', createdAt: 6, mergeKey: 'k', before, after };
}

/** Keeps pixels under names, as the library does. */
function openFiles() {
  const files = new Map<string, Uint8ClampedArray>();
  const write = async (pixels: Uint8ClampedArray): Promise<string> => {
    // Names count upwards from the number of files, so they stay unique as long as none is
    // removed.
    const path = `/history/${files.size}.png`;
    files.set(path, pixels);
    return path;
  };
  const read = async (path: string): Promise<Uint8ClampedArray> => {
    const pixels = files.get(path);
    if (!pixels) throw new Error('missing');
    return pixels;
  };
  return { files, write, read };
}

const reload = (history: PersistedPersonalCanvasHistory): PersistedPersonalCanvasHistory =>
  JSON.parse(JSON.stringify(history));

test('the steps of an editing session can be undone in the next one, and their pixels are stored once', async () => {
  const { files, write, read } = openFiles();
  const stacks = { undoStack: [createDeletion(), createPatch('a')], redoStack: [createPatch('b')] };
  const stored = reload(await persistHistory(stacks, null, write));
  expect(await loadPersistedHistory(stored, read)).toEqual(stacks);
  // Two patches with two sides each; the deletion stores no pixels.
  expect(files.size).toBe(4);
  // Given the earlier record, a second save reuses its paths instead of writing again.
  expect(await persistHistory(stacks, stored, write)).toEqual(stored);
  expect(files.size).toBe(4);
  // The id alone doesn't make a patch the same.
  await persistHistory({ undoStack: [createPatch('a', { resolution: 'document' })], redoStack: [] }, stored, write);
  expect(files.size).toBe(6);
});

test('a stroke in parts is one step again, though each part is stored as a step', async () => {
  const { write, read } = openFiles();
  const stroke = createPatch('a');
  // Two more parts of the same stroke, which differ just in where they lie.
  const otherPatches = [4, 7].map((x) => ({ ...stroke.patch, rect: { ...stroke.patch.rect, x } }));
  const stacks = { undoStack: [createPatch('b'), { ...stroke, otherPatches }], redoStack: [createPatch('c')] };
  const stored = reload(await persistHistory(stacks, null, write));
  // The first 1 belongs to patch b. The stroke follows as three entries in the order of its parts.
  expect(stored.undoStack.map((entry) => 'patch' in entry && entry.patch.rect.x)).toEqual([1, 1, 4, 7]);
  expect(await loadPersistedHistory(stored, read)).toEqual(stacks);
  // Another app on the account takes the parts back one after another.
  stored.redoStack.push(...stored.undoStack.splice(-3).toReversed());
  const { redoStack } = await loadPersistedHistory(stored, read);
  expect(redoStack.map(historyCommandCost)).toEqual(
    [...stacks.redoStack, stacks.undoStack[1]!].map(historyCommandCost),
  );
});

/** The steps with a number for each list of runs: to compare the same one for every step takes up to a minute. */
function numberLists(steps: HistoryCommand[]) {
  const lists: unknown[] = [];
  const text = JSON.stringify(steps, (key, value) => {
    if (key !== 'runs') return value;
    if (!lists.includes(value)) lists.push(value);
    return lists.indexOf(value);
  });
  return { lists, steps: JSON.parse(text) as unknown };
}

test('a brushed area that a hundred steps show is counted and stored once', async () => {
  // With 20,000 runs, a copy in each of the 201 steps would be enormous.
  const runs = Array.from({ length: 20_000 }, (_, y) => ({ x: y, y, width: 9 }));
  const area = { type: 'pixels', runs, feather: 4 } as const;
  let state = createEditorState(createPersonalCanvasDocument('p', 4000, 3000));
  const act = (action: PersonalCanvasAction): void => void (state = personalCanvasReducer(state, action));
  act({ type: 'layer/add', layer: createAdjustmentLayer('局部调整', area) });
  // Relies on the new layer being the last in the list.
  const { id: layerId } = state.document.layers.at(-1)!;
  // Each opacity differs from the one before, so there is one step for each, and one for adding
  // the layer.
  for (let step = 0; step < 200; step += 1) act({ type: 'layer/set-opacity', layerId, opacity: step / 200 });
  expect(state.undoStack).toHaveLength(201);

  const { write, read } = openFiles();
  const stored = reload(await persistHistory(state, null, write));
  // Leaves room for about two copies of the runs and 5000 characters a step, far less than a copy
  // for each step.
  expect(JSON.stringify(stored).length).toBeLessThan(2 * JSON.stringify(runs).length + 201 * 5000);
  const loaded = await loadPersistedHistory(stored, read);
  expect(numberLists(loaded.undoStack)).toEqual(numberLists(trimHistory(state).undoStack));
  // Opening the loaded history again must not drop steps, which it would if the shared area were
  // charged to each of them.
  expect(createEditorState(state.document, loaded).undoStack).toHaveLength(201);
});

test('a long history without brushed areas is stored in plain documents', async () => {
  const undoStack = Array.from({ length: 1000 }, (_, step) => ({ ...createDeletion(), id: `${step}` }));
  const stored = await persistHistory({ undoStack, redoStack: [] }, null, openFiles().write);
  // An additional field beside these three would fail the comparison, so nothing is set apart for
  // shared areas when there are none.
  expect(stored).toEqual({ schemaVersion: 1, undoStack: expect.objectContaining({ length: 1000 }), redoStack: [] });
});

test('steps of an earlier session are kept without reading their pixels', async () => {
  const { write, files } = openFiles();
  const stacks = { undoStack: [createDeletion(), createPatch('a')], redoStack: [createPatch('b')] };
  const stored = reload(await persistHistory(stacks, null, write));
  // From here on reading any pixels would throw.
  files.clear();
  // The cast gives the loader a project with just its history. leavePixelsStored takes the place
  // of a reader and keeps the steps tied to their stored files.
  const opened = await loadSavedHistory({ personalCanvasHistory: stored } as never, leavePixelsStored);
  expect(opened.undoStack.map(historyCommandCost)).toEqual(stacks.undoStack.map(historyCommandCost));
  // Also in a project of another id, which has stored none of them.
  expect(await persistHistory(opened, null, write)).toEqual(stored);
  expect(files.size).toBe(0);
});

test('the files of deleted layers are named for the library, and found where it has put them', async () => {
  const { write, read } = openFiles();
  const stored = reload(await persistHistory({ undoStack: [createDeletion()], redoStack: [] }, null, write));
  const [command] = stored.undoStack as [PersistedDocumentCommand];
  // The path is listed beside the documents, where it can be replaced without searching them.
  expect(command.assetPaths).toEqual(['C:\\data\\"mug".png']);
  command.assetPaths = ['/home/mug.png'];
  const { undoStack } = await loadPersistedHistory(stored, read);
  // The new path takes the place of the old one by its position in the list, also inside the
  // deleted layer.
  expect((undoStack[0] as DocumentCommand).before.layers.at(-1)).toMatchObject({ sourcePath: '/home/mug.png' });
  command.assetPaths = [];
  await expect(loadPersistedHistory(stored, read)).rejects.toThrow('gone');
});

// Each row spoils one thing in a valid record. The proper length is 16, two sides of 2 × 1 × 4
// bytes. The last two rows have a length that fits their rect, so that check can't catch them: in
// one the stored files hold 8 bytes a side instead of 4, and the other asks for about 138 million
// bytes.
test.each<[string, (patch: PersistedPatchCommand, history: PersistedPersonalCanvasHistory) => void]>([
  ['another version', (_patch, history) => Object.assign(history, { schemaVersion: 2 })],
  ['an empty label', (command) => (command.label = '')],
  ['a size that is no whole number', ({ patch }) => (patch.rect.width = 1.5)],
  ['a wrong length', ({ patch }) => (patch.byteLength = 15)],
  ['a missing file', ({ patch }) => (patch.beforePath = '/gone.png')],
  [
    'pixels of another size',
    ({ patch }) => Object.assign(patch, { rect: { x: 0, y: 0, width: 1, height: 1 }, byteLength: 8 }),
  ],
  [
    'more than fits',
    ({ patch }) =>
      Object.assign(patch, { rect: { x: 0, y: 0, width: 8192, height: 2100 }, byteLength: 8192 * 2100 * 8 }),
  ],
])('a history with %s is not loaded', async (_fault, damage) => {
  const { write, read } = openFiles();
  const stored = reload(await persistHistory({ undoStack: [createPatch('a')], redoStack: [] }, null, write));
  // Spoils the record after it has been saved and read back, so the files themselves stay intact.
  damage(stored.undoStack[0] as PersistedPatchCommand, stored);
  await expect(loadPersistedHistory(stored, read)).rejects.toThrow();
});
