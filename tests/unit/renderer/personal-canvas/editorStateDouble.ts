/*
 * Sets up editor states for tests of the history. openDocument gives a state with predictable
 * layer ids, and run feeds it actions one by one through the real reducer, so tests see the same
 * transitions as the editor.
 */
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import type { PersonalCanvasAction } from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasAction.ts';
import {
  createEditorState,
  type PersonalCanvasEditorState,
} from '../../../../renderer/personal-canvas/engine/history/PersonalCanvasEditorState.ts';
import { personalCanvasReducer } from '../../../../renderer/personal-canvas/engine/history/personalCanvasReducer.ts';

/** An open document of 1000 × 800 whose layers have the ids "original", "repair" and "adjustment". */
export function openDocument(): PersonalCanvasEditorState {
  const document = createPersonalCanvasDocument('project', 1000, 800);
  // The document is freshly made, so changing its layers in place affects nobody else. Fixed times
  // keep comparisons repeatable.
  for (const layer of document.layers) {
    layer.id = layer.kind === 'raster' ? layer.role : layer.kind;
    layer.createdAt = 0;
  }
  // The active layer is chosen after the renaming, because it must refer to one of the new ids.
  return createEditorState({ ...document, activeLayerId: 'repair' });
}

/**
 * Without actions the same state comes back. The order of the arguments is the order in which they
 * apply.
 */
export const run = (state: PersonalCanvasEditorState, ...actions: PersonalCanvasAction[]): PersonalCanvasEditorState =>
  actions.reduce(personalCanvasReducer, state);
