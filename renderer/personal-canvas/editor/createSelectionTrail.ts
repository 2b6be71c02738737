import type { PersonalCanvasAction } from '../engine/history/PersonalCanvasAction.ts';
import type { PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import type { EditorContext } from './EditorContext.ts';
import type { EditorState } from './EditorState.ts';

/** What the user has selected since the last edit, one after the other. Edits are kept with the project, this is not. */
export interface SelectionTrail {
  selections: readonly (PersonalCanvasSelection | null)[];
  place: number;
  lastChange: SelectionChange['type'];
  /** Each edit makes a new list of these, which ends the trail. */
  undoStack: EditorState['undoStack'];
  unfinishedStrokes: EditorState['unfinishedStrokes'];
}

type SelectionChange = Extract<PersonalCanvasAction, { type: `selection/${string}` }>;
type Direction = 'undo' | 'redo';

/** Takes each change of the selection back by itself, before the edit that came before it. */
export function createSelectionTrail({ store, dispatch }: EditorContext) {
  function changeSelection(change: SelectionChange): void {
    const { document: before, selectionTrail: trail } = store.get();
    const passed = trail && isOnTrail(store.get()) ? trail.selections.slice(0, trail.place + 1) : [before.selection];
    dispatch(change);
    const { document, undoStack, unfinishedStrokes } = store.get();
    if (document.selection === before.selection) return;
    // A slider reports every value on its way.
    const isSameDrag =
      change.type === 'selection/set-feather' && trail?.lastChange === change.type && passed.length > 1;
    const selections = [...(isSameDrag ? passed.slice(0, -1) : passed), document.selection];
    const place = selections.length - 1;
    store.set({ selectionTrail: { selections, place, lastChange: change.type, undoStack, unfinishedStrokes } });
  }

  /** False when there is no selection to go back or forth to. */
  function stepOnTrail(direction: Direction): boolean {
    const { selectionTrail: trail } = store.get();
    if (!trail || !canStepOnTrail(store.get(), direction)) return false;
    const place = trail.place + steps[direction];
    dispatch({ type: 'selection/set', selection: trail.selections[place]! });
    store.set({ selectionTrail: { ...trail, place, lastChange: 'selection/set' } });
    return true;
  }

  return { changeSelection, stepOnTrail };
}

const steps = { undo: -1, redo: 1 };

export const canStepOnTrail = (state: EditorState, direction: Direction): boolean =>
  state.selectionTrail?.selections[state.selectionTrail.place + steps[direction]] !== undefined && isOnTrail(state);

const isOnTrail = ({ selectionTrail: trail, undoStack, unfinishedStrokes }: EditorState): boolean =>
  trail?.undoStack === undoStack && trail.unfinishedStrokes === unfinishedStrokes;
