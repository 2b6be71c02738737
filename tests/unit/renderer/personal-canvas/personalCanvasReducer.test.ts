/*
 * Drives the editor's state through sequences of actions and looks at the state that comes out.
 * The starting state has the layers original, repair and adjustment, listed from the bottom up, on
 * a picture of 1000 × 800. A refused or pointless action must return the same state object, which
 * is why many checks use toBe instead of comparing contents. Changes to the document are kept
 * apart from selecting and viewing, which leave the undo stack and the revision alone.
 */
import { describe, expect, test } from 'vitest';
import type { PersonalCanvasAction } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasAction.ts';
import {
  createImageLayer,
  createRepairLayer,
  createTextLayer,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { openDocument, run } from './editorStateDouble.ts';

const listIds = (state: ReturnType<typeof openDocument>) => state.document.layers.map(({ id }) => id);
/**
 * Without an index the layer goes on top of the stack.
 */
const add = (id: string, index?: number): PersonalCanvasAction => ({
  type: 'layer/add',
  layer: { ...createRepairLayer(), id },
  index,
});

describe('layers', () => {
  test('are added inside the stack and become active', () => {
    // Indexes outside the stack are pulled to its ends: 99 puts the layer last and -3 puts it
    // first. The layer added last has the focus.
    const state = run(openDocument(), add('top', 99), add('bottom', -3));
    expect(listIds(state)).toEqual(['bottom', 'original', 'repair', 'adjustment', 'top']);
    expect(state.document.activeLayerId).toBe('bottom');
    expect(state.undoStack[0]?.label).toBe('新增修复图层');
    // Nothing lies below the bottom layer, so the focus goes to the one that takes its place.
    expect(run(state, { type: 'layer/delete', layerId: 'bottom' }).document.activeLayerId).toBe('original');
  });

  test('hand the focus to the one below when deleted, unless they are locked', () => {
    const state = openDocument();
    const locked = run(state, { type: 'layer/toggle-lock', layerId: 'repair' });
    expect(run(state, { type: 'layer/delete', layerId: 'repair' }).document.activeLayerId).toBe('original');
    // The original can be neither deleted nor unlocked, and a locked repair layer is protected in
    // the same way.
    expect(run(state, { type: 'layer/delete', layerId: 'original' })).toBe(state);
    expect(run(locked, { type: 'layer/delete', layerId: 'repair' })).toBe(locked);
    expect(run(state, { type: 'layer/toggle-lock', layerId: 'original' })).toBe(state);
  });

  test('stay above the picture when they are moved', () => {
    const state = openDocument();
    const move = (layerId: string, toIndex: number) => run(state, { type: 'layer/reorder', layerId, toIndex });
    // Index 0 belongs to the original, so a layer sent there stops at 1.
    expect(listIds(move('adjustment', 0))).toEqual(['original', 'adjustment', 'repair']);
    expect(move('original', 2)).toBe(state);
  });

  test('merge into one in the place of the lowest', () => {
    const replacement = { ...createRepairLayer(), id: 'merged' };
    const state = run(openDocument(), add('hidden'), { type: 'layer/toggle', layerId: 'hidden' });
    // Repair and adjustment give way to the replacement at index 1. The original is left out of
    // the merge although it is visible, and the hidden layer stays above. Naming just a hidden
    // layer leaves nothing to merge.
    expect(listIds(run(state, { type: 'layer/merge-visible', replacement }))).toEqual(['original', 'merged', 'hidden']);
    expect(run(state, { type: 'layer/merge-visible', replacement, layerIds: ['hidden'] })).toBe(state);
  });
});

describe('a text layer', () => {
  const layer = { ...createTextLayer(), id: 'text', width: 300, height: 100 };
  const state = run(openDocument(), { type: 'layer/add', layer });
  // Angles are kept from -180 up to but not including 180. Turning keeps the centre: at 0, 0 the
  // 300 × 100 box has its centre at 150, 50, and turned by 90° about its corner at 200, -100 it
  // covers 100 to 200 by -100 to 200, with the same centre. Moving leaves 24 px in the picture, so
  // x ends at 1000 - 24 = 976 or -300 + 24 = -276, and a box only 10 px wide stays whole at 990.
  test.each([
    [{ rotation: 190 }, { rotation: -170 }],
    [{ rotation: 180 }, { rotation: -180 }],
    [{ rotation: -180 }, { rotation: -180 }],
    [{ rotation: 90 }, { x: 200, y: -100 }],
    [{ rotation: 90, x: 5000 }, { x: 1076 }],
    [{ x: -5000 }, { x: -276 }],
    [
      { x: 5000, y: Number.NaN },
      { x: 976, y: 0 },
    ],
    [{ width: 10, x: 5000 }, { x: 990 }],
    [
      { fontSize: 8, width: 0 },
      { fontSize: 12, width: 1 },
    ],
    [{ width: 100_000 }, { width: 8000 }],
    [
      { text: '新', kind: 'image' as 'text' },
      { text: '新', kind: 'text' },
    ],
  ])('changed by %j becomes %j', (updates, expected) => {
    const next = run(state, { type: 'layer/update-text', layerId: 'text', updates });
    expect(next.document.layers.at(-1)).toMatchObject(expected);
  });

  test('takes no changes while it is locked, nor those of an image', () => {
    const locked = run(state, { type: 'layer/toggle-lock', layerId: 'text' });
    expect(run(locked, { type: 'layer/update-text', layerId: 'text', updates: { x: 5 } })).toBe(locked);
    expect(run(state, { type: 'layer/update-image', layerId: 'text', updates: { x: 5 } })).toBe(state);
  });
});

test('an image loses its perspective when it is given none', () => {
  const corner = { x: 0, y: 0 };
  const perspective = { topLeft: corner, topRight: corner, bottomRight: corner, bottomLeft: corner };
  const layer = createImageLayer('a.png', 100, 100, { perspective });
  const state = run(openDocument(), { type: 'layer/add', layer });
  // A key that is present but undefined means removal, and the key itself has to go, not just its
  // value.
  const next = run(state, { type: 'layer/update-image', layerId: layer.id, updates: { perspective: undefined } });
  expect(next.document.layers.at(-1)).not.toHaveProperty('perspective');
});

test('the crop is kept inside the picture, and a whole one is none', () => {
  const state = openDocument();
  const crop = (x: number, width: number) =>
    run(state, { type: 'crop/set', cropRect: { x, y: 0, width, height: 800 } });
  // The width is cut to what remains right of x: 1000 - 500 = 500. A crop of the full 1000 × 800
  // equals having none, so the state does not change.
  expect(crop(500, 5000).document.cropRect).toEqual({ x: 500, y: 0, width: 500, height: 800 });
  expect(crop(0, 1000)).toBe(state);
});

test('selecting and looking are neither steps nor unsaved changes', () => {
  const selection = { type: 'rectangle', x: 0, y: 0, width: 5, height: 5, feather: 0 } as const;
  const state = run(
    openDocument(),
    { type: 'selection/set-feather', feather: 5 },
    { type: 'selection/set', selection },
    { type: 'selection/set-feather', feather: 250 },
    { type: 'selection/invert' },
    { type: 'layer/select', layerId: 'adjustment' },
    { type: 'view/set-zoom', zoom: 20 },
  );
  expect(state).toMatchObject({
    document: { selection: { feather: 200, inverted: true }, activeLayerId: 'adjustment', revision: 0 },
    undoStack: [],
    zoom: 8,
    dirty: false,
  });
});

test('another document keeps the zoom', () => {
  const { document } = openDocument();
  const state = run(
    openDocument(),
    { type: 'view/set-zoom', zoom: 3 },
    { type: 'view/compare-original', active: true },
    { type: 'document/replace', document, markDirty: true },
  );
  // Zoom belongs to the view and outlives the document, while comparing with the original ends.
  // The action itself decides whether the new document counts as unsaved.
  expect(state).toMatchObject({ zoom: 3, compareOriginal: false, dirty: true });
});
