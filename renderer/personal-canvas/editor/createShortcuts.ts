/*
 * Turns key presses anywhere in the window into calls on the other parts of the editor. A press is
 * dropped in a text field or while a list is open; with Ctrl or Cmd it is looked up among the
 * commands, otherwise it picks a tool or acts on what is open. Space and Alt work while held: they
 * set flags in the store that are taken back when the key is released or the window loses the
 * focus.
 */
import { hasOpenList } from '../../ui/hasOpenList.ts';
import { isTextField } from '../../ui/isTextField.ts';
import type { Editor } from './createEditor.ts';
import type { EditorToolId } from './editorTools.ts';

/**
 * Pressed alone. Some letters mean something else with Ctrl or Cmd: S picks `clone`, Ctrl+S saves.
 */
const toolKeys: Partial<Record<string, EditorToolId>> = {
  v: 'move',
  j: 'smart-eraser',
  s: 'clone',
  q: 'selection-brush',
  m: 'rectangle-select',
  l: 'lasso-select',
  c: 'crop',
  t: 'text',
};

type ShortcutTargets = Pick<
  Editor,
  'store' | 'elements' | 'tools' | 'selectionTrail' | 'history' | 'layers' | 'saving' | 'exporting' | 'annotations'
>;

export function createShortcuts({
  store,
  elements,
  tools,
  selectionTrail,
  history,
  layers,
  saving,
  exporting,
  annotations,
}: ShortcutTargets) {
  // The layer is looked up at the press, not when the table is built; without an active one
  // nothing happens.
  const withActiveLayer =
    (act: (layer: NonNullable<ReturnType<typeof layers.findActiveLayer>>) => void) => (): void => {
      const layer = layers.findActiveLayer();
      if (layer) act(layer);
    };

  /** With Ctrl or Cmd; `shift+` comes first where Shift is held. */
  const commands: Partial<Record<string, () => void>> = {
    s: () => void saving.saveByHand(),
    z: history.undoEditor,
    'shift+z': history.redoEditor,
    c: withActiveLayer(layers.copyLayer),
    x: withActiveLayer(layers.cutLayer),
    v: layers.pasteLayer,
    j: withActiveLayer(layers.duplicateLayer),
    // Goes through the trail, so that undo brings the selection back.
    d: () => selectionTrail.changeSelection({ type: 'selection/set', selection: null }),
  };
  /** What else works while a dialog covers the picture. */
  const commandsBehindDialogs = ['s', 'z', 'shift+z'];

  function handleEditorShortcuts(event: KeyboardEvent): void {
    if (isTextField(event.target) || hasOpenList()) return;
    const key = event.key.toLowerCase();
    const isCovered = Boolean(elements.canvasArea?.closest('[inert]'));
    if (event.ctrlKey || event.metaKey) {
      // Shift counts for Z alone: Ctrl+Shift+S still finds `s` and saves.
      const name = event.shiftKey && key === 'z' ? 'shift+z' : key;
      const command = isCovered && !commandsBehindDialogs.includes(name) ? undefined : commands[name];
      // Unknown or covered combinations keep what the browser does with them.
      if (!command) return;
      event.preventDefault();
      command();
    } else if (!isCovered) {
      pressPlainKey(event, key);
    }
  }

  /** The control that the Tab key has led to: Space presses it, and is no hand there. */
  let reachedByKeys: EventTarget | null = null;
  // Lets a window that loses the focus without Alt held leave `cloneSamplingArmed` untouched.
  let isAltHeld = false;
  const noteFocus = ({ target }: FocusEvent): void => {
    // A button clicked with the mouse usually does not match `:focus-visible`, so Space still pans
    // after the click.
    const isPressed = target instanceof Element && target.matches('button:focus-visible, [type=radio]:focus-visible');
    reachedByKeys = isPressed ? target : null;
  };

  function pressPlainKey(event: KeyboardEvent, key: string): void {
    const { activeTool, layerContextMenu, exportPopover, annotationDraft } = store.get();
    if (key === ' ') {
      if (event.target === reachedByKeys) return;
      event.preventDefault(); // it would press the tool button that was clicked last
      store.set({ spacePanHeld: true });
    } else if (key === 'escape') {
      // One press closes one thing, from the menu down to the draft; with nothing open, it returns
      // to the move tool.
      if (layerContextMenu) store.set({ layerContextMenu: null });
      else if (exportPopover.open) exporting.closeExportPopover();
      else if (annotationDraft) annotations.cancelAnnotationDraft();
      else tools.selectEditorTool('move', false);
    } else if (key === 'alt') {
      isAltHeld = true;
      if (activeTool === 'clone') store.set({ cloneSamplingArmed: true });
    } else if (event.altKey) {
      // Alt+V must not pick a tool.
      return;
    } else if (key === 'delete' || key === 'backspace') {
      // On a slider they are meant for its value.
      const isOnControl = event.target instanceof Element && event.target.matches('input, [role=slider]');
      // Locked and original layers are refused by `deleteEditorLayer` itself.
      if (!isOnControl) withActiveLayer(layers.deleteEditorLayer)();
    } else {
      const tool = toolKeys[key];
      if (tool) tools.selectEditorTool(tool, false);
    }
  }

  function releaseKey({ key }: Pick<KeyboardEvent, 'key'>): void {
    if (key === ' ') store.set({ spacePanHeld: false });
    // `key` comes unchanged from the event here, hence the capital, unlike the lowered `alt` on
    // pressing.
    if (key !== 'Alt') return;
    isAltHeld = false;
    if (store.get().activeTool === 'clone') store.set({ cloneSamplingArmed: false });
  }

  /** Keys that are let go while another window has the focus are never heard of, such as the Alt of Alt+Tab. */
  function releaseAllKeys(): void {
    releaseKey({ key: ' ' });
    if (isAltHeld) releaseKey({ key: 'Alt' });
  }

  function start(): () => void {
    window.addEventListener('keydown', handleEditorShortcuts);
    window.addEventListener('keyup', releaseKey);
    window.addEventListener('blur', releaseAllKeys);
    window.addEventListener('focusin', noteFocus);
    return () => {
      window.removeEventListener('keydown', handleEditorShortcuts);
      window.removeEventListener('keyup', releaseKey);
      window.removeEventListener('blur', releaseAllKeys);
      window.removeEventListener('focusin', noteFocus);
    };
  }

  return { start };
}
