import { isSameContent, writeContent } from '../engine/document/documentText.ts';
import type { PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import type { EditorContext } from './EditorContext.ts';

/** What the selection brush has left with each stroke since the last edit, to go back and forth between. */
export function createSelectionTrail({ store, dispatch }: EditorContext) {
  let trail: (PersonalCanvasSelection | null)[] = [];
  let place = 0;
  /** Each edit makes a new list. */
  let lastEdits: unknown;

  function isOnTrail(): boolean {
    const { document, undoStack } = store.get();
    const [known, shown] = [trail[place], document.selection].map((selection) => writeContent({ selection }));
    return undoStack === lastEdits && isSameContent(known!, shown!);
  }

  function setBrushedSelection(selection: PersonalCanvasSelection | null): void {
    const { document, undoStack } = store.get();
    trail = [...(isOnTrail() ? trail.slice(0, place + 1) : [document.selection]), selection];
    place = trail.length - 1;
    lastEdits = undoStack;
    dispatch({ type: 'selection/set', selection });
  }

  /** False when there is no stroke to be taken back, or brought back. */
  function stepOnTrail(direction: 'undo' | 'redo'): boolean {
    const next = direction === 'undo' ? place - 1 : place + 1;
    const selection = trail[next];
    if (selection === undefined || !isOnTrail()) return false;
    place = next;
    dispatch({ type: 'selection/set', selection });
    return true;
  }

  return { setBrushedSelection, stepOnTrail };
}
