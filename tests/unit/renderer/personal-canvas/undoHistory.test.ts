/*
 * Sends actions through run, one after another, and checks the editor state that comes out: its
 * undo and redo stacks, revision, selection and history size. A step is either a document command
 * with snapshots before and after, or a raster patch with the bytes of one rectangle. Several
 * tests go on from one state in different ways, which relies on run leaving the state it is given
 * unchanged.
 */
import { expect, test } from 'vitest';
import {
  historyCommandCost,
  trimHistory,
  type RasterPatchCommand,
} from '../../../../renderer/personal-canvas/engine/history/HistoryCommand.ts';
import type { PersonalCanvasAction } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasAction.ts';
import { createEditorState } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasEditorState.ts';
import { openDocument, run } from './editorStateDouble.ts';

const undo = { type: 'history/undo' } as const;
const redo = { type: 'history/redo' } as const;

/**
 * Changes with the same mergeKey can join into one step, so the key stands for one slider; another
 * key starts a new step.
 */
const setExposure = (exposure: number, mergeKey = 'exposure'): PersonalCanvasAction => ({
  type: 'layer/set-adjustments',
  layerId: 'adjustment',
  adjustments: { exposure },
  mergeKey,
});

/**
 * Builds a patch one pixel high, so bytes has to be a multiple of 4. The pixels are held twice,
 * before and after. The mergeKey equals that of setExposure on purpose for the merge test: a
 * matching key alone must not join an edit to a stroke.
 */
const createPatch = (bytes: number, id = 'stroke'): RasterPatchCommand => ({
  id,
  kind: 'raster-patch',
  label: '修复笔刷',
  createdAt: 0,
  mergeKey: 'exposure',
  patch: {
    layerId: 'repair',
    rect: { x: 0, y: 0, width: bytes / 4, height: 1 },
    before: new Uint8ClampedArray(bytes),
    after: new Uint8ClampedArray(bytes),
  },
});

test('a slider drag is one step, two sliders are two', () => {
  const start = openDocument();
  const once = run(start, setExposure(1));
  const state = run(once, setExposure(2), setExposure(3, 'other'));
  expect(state.undoStack).toHaveLength(2);
  const [drag] = state.undoStack;
  // The joined step keeps the id and the before snapshot of the first change and takes its after
  // from the second, so one undo goes back to the start of the drag.
  expect(drag).toMatchObject({ id: once.undoStack[0]?.id, before: start.document, after: { revision: 2 } });
  expect(run(state, undo, undo).document.layers).toEqual(start.document.layers);
  expect(run(state, undo, undo, redo, redo).document.layers).toEqual(state.document.layers);
});

test('a merge reaches a step that an undo has exposed, but never a stroke', () => {
  // The undo takes the 'other' step away and leaves the exposure step on top. The last change
  // joins that step, so one remains, and the redo stack is emptied.
  const state = run(openDocument(), setExposure(1), setExposure(2, 'other'), undo, setExposure(3));
  expect(state.undoStack).toHaveLength(1);
  expect(state.redoStack).toHaveLength(0);
  const stroke = { type: 'history/commit', command: createPatch(4) } as const;
  // One exposure step, two strokes and the new edit make 4: strokes do not join each other, nor
  // does an edit join the stroke before it.
  expect(run(state, stroke, stroke, setExposure(4)).undoStack).toHaveLength(4);
});

test('an undone edit brings its revision back, an undone stroke adds one', () => {
  const stroke = { type: 'history/commit', command: createPatch(4) } as const;
  const edited = run(openDocument(), setExposure(1), stroke);
  // The edit leads to revision 1 and the stroke to 2. Undoing the stroke counts on to 3, while
  // undoing the edit restores the revision stored in its snapshot, 0, and redoing it gives 1.
  expect(edited.document.revision).toBe(2);
  expect(run(edited, undo).document.revision).toBe(3);
  expect(run(edited, undo, undo).document.revision).toBe(0);
  expect(run(edited, undo, undo, redo).document.revision).toBe(1);
});

test('nothing to undo, redo or change gives back the very same state', () => {
  const state = openDocument();
  // The exposure is already 0 and no layer is called 'none', so these actions change nothing. The
  // check is for the same object, not an equal one.
  for (const action of [undo, redo, setExposure(0), { type: 'layer/toggle', layerId: 'none' } as const]) {
    expect(run(state, action)).toBe(state);
  }
});

test('costs count the JSON text of both snapshots', () => {
  const runs = Array.from({ length: 50 }, (_, y) => ({ x: y, y, width: 1000 - y }));
  const state = run(
    openDocument(),
    { type: 'selection/set', selection: { type: 'pixels', runs, feather: 0 } },
    { type: 'layer/set-name', layerId: 'repair', name: '划痕' },
  );
  const [command] = state.undoStack;
  if (command?.kind !== 'document') throw new Error('no step');
  // Counts two bytes for each unit of text length plus a fixed 512. As historyBytes equals the
  // cost of this one command, setting the selection has added no step of its own.
  const cost = 2 * (JSON.stringify(command.before).length + JSON.stringify(command.after).length) + 512;
  expect([historyCommandCost(command), state.historyBytes]).toEqual([cost, cost]);
});

test('the oldest steps fall away first, undo before redo', () => {
  const undoStack = Array.from({ length: 60_000 }, (_, index) => createPatch(4, `undo-${index}`));
  const redoStack = Array.from({ length: 50_000 }, (_, index) => createPatch(4, `redo-${index}`));
  const state = createEditorState(openDocument().document, { undoStack, redoStack });
  // Both stacks share a limit of 100,000 steps. Of the 110,000 given, the 10,000 oldest undo steps
  // go and the redo steps stay.
  expect([state.undoStack.length, state.undoStack[0]?.id]).toEqual([50_000, 'undo-10000']);
  expect(state.redoStack).toHaveLength(50_000);
  expect(state.historyBytes).toBe(100_000 * (8 + 512));

  // A patch of this size takes 128 MiB with both of its copies, too much for the history to keep.
  const half = 64 * 1024 * 1024;
  const heavy = trimHistory({ undoStack: [createPatch(half)], redoStack: [createPatch(4, 'a'), createPatch(4, 'b')] });
  expect(heavy.undoStack).toHaveLength(0);
  expect(heavy.redoStack).toHaveLength(2);
  // The small exposure step is older and goes as well, which leaves the history empty. The
  // document still counts as dirty, because the changes themselves remain.
  expect(run(openDocument(), setExposure(1), { type: 'history/commit', command: createPatch(half) })).toMatchObject({
    undoStack: [],
    historyBytes: 0,
    dirty: true,
  });
});

test('undo and redo leave what is selected now', () => {
  const selection = { type: 'rectangle', x: 0, y: 0, width: 5, height: 5, feather: 0 } as const;
  const brighter = run(openDocument(), { type: 'layer/set-opacity', layerId: 'repair', opacity: 0.5 });
  // The selection is set after the opacity step, whose snapshots know nothing of it. Undo has to
  // carry the current selection over instead of restoring the one in the snapshot, and the redo
  // below does the same with null.
  const undone = run(brighter, { type: 'selection/set', selection }, { type: 'history/undo' });
  expect(undone.document.selection).toEqual(selection);
  const redone = run(undone, { type: 'selection/set', selection: null }, { type: 'history/redo' });
  expect(redone.document).toMatchObject({ selection: null, layers: [{}, { opacity: 0.5 }, {}] });
});
