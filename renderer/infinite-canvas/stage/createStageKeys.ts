import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { listSelectedNodeIds } from '../listSelectedNodeIds.ts';
import type { CanvasSelection } from './createCanvasSelection.ts';
import type { NodeCopies } from './createNodeCopies.ts';

const arrows: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** The keys of the canvas, wherever in the window they are pressed. */
export function createStageKeys(
  { store, elements, editing }: CanvasCore,
  { clearSelection, selectAllNodes }: CanvasSelection,
  { copyCanvasNodes, pasteCanvasNodes, deleteCanvasNodes, nudgeSelectedNodes }: NodeCopies,
) {
  /** Behind a dialog or the board nobody sees what a key would change. */
  const isStageInSight = (): boolean =>
    store.get().canvasViewMode === 'workflow' && !elements.stage?.closest('[inert]');

  function handleCanvasKeyDown(event: KeyboardEvent): void {
    if (event.isComposing || !isStageInSight()) return;
    const { key, target, altKey, ctrlKey, metaKey, shiftKey, repeat } = event;
    const isCommand = ctrlKey || metaKey;
    if (key === 'Escape') return clearSelection();
    if (altKey && !isCommand && (key.toLowerCase() === 'a' || event.code === 'KeyA')) {
      event.preventDefault();
      return selectAllNodes();
    }
    if (wouldScrollStage(key, target)) event.preventDefault();
    if (isEditableTarget(target)) return;
    if (key === ' ') event.preventDefault();
    const action = isCommand ? findCommand(key.toLowerCase(), shiftKey) : findAction(key, shiftKey, repeat);
    if (!action) return;
    event.preventDefault();
    action();
  }

  function findAction(key: string, isFast: boolean, isRepeated: boolean): (() => void) | undefined {
    const arrow = arrows[key];
    if (arrow && listSelectedNodeIds(store.get()).length > 0) {
      const [x, y] = arrow.map((step) => step * (isFast ? 10 : 1)) as [number, number];
      return () => nudgeSelectedNodes(x, y, isRepeated);
    }
    const { selectedNodeIds } = store.get();
    const isDelete = key === 'Delete' || key === 'Backspace';
    return isDelete && selectedNodeIds.length > 0 ? () => deleteCanvasNodes(selectedNodeIds) : undefined;
  }

  function findCommand(letter: string, isReversed: boolean): (() => void) | undefined {
    if (letter === 'z') return isReversed ? editing.redoCanvasChange : editing.undoCanvasChange;
    if (letter === 'v') return pasteCanvasNodes;
    // Text that the user has marked on a card is copied as text.
    const isTextMarked = getSelection()?.isCollapsed === false;
    return letter === 'c' && !isTextMarked ? () => copyCanvasNodes(listSelectedNodeIds(store.get())) : undefined;
  }

  /** A button keeps the keys for itself while it has the focus: nothing could be undone right after a click. */
  function releaseUsedButton({ target, type, detail }: MouseEvent): void {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('button:not([role="tab"])');
    const isByPointer = type === 'dragend' || detail > 0;
    if (!isByPointer || !button || button !== document.activeElement || !isStageInSight()) return;
    (button.closest<HTMLElement>('article[tabindex]') ?? elements.stage)?.focus({
      preventScroll: true,
      focusVisible: false,
    });
  }

  function start(): () => void {
    const end = new AbortController();
    addEventListener('keydown', handleCanvasKeyDown, end);
    // Before the click opens a dialog, which gives the focus back where it was.
    for (const use of ['click', 'dragend'] as const) {
      addEventListener(use, releaseUsedButton, { capture: true, signal: end.signal });
    }
    return () => end.abort();
  }

  return { start };
}

const scrollKeys = [...Object.keys(arrows), 'Home', 'End', 'PageUp', 'PageDown'];

/** The browser would scroll the cards out of sight, up to the end of the sheet on which they lie. */
function wouldScrollStage(key: string, target: EventTarget | null): boolean {
  if (!scrollKeys.includes(key) || !(target instanceof Element)) return false;
  if (target.matches('textarea')) return key.startsWith('Page') && target.scrollHeight <= target.clientHeight;
  if (target.matches('select')) return !key.startsWith('Arrow');
  return target.closest('input, option, [contenteditable="true"]') === null;
}

const editable = 'input, textarea, select, button, summary, [contenteditable="true"], [role="dialog"]';

/** Whether keys pressed there are meant for the element itself rather than for the canvas. */
export const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(editable) !== null;
