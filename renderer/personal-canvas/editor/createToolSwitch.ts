/*
 * Switches the active tool and, in the same store update, drops whatever the previous tool had
 * begun. The sidebar section of the new tool opens with it, while sections already open stay so;
 * they can also be toggled by hand.
 */
import type { EditorContext } from './EditorContext.ts';
import { type EditorSectionId, type EditorToolId, findToolSection, resolveToolToggle } from './editorTools.ts';
import type { createArtboard } from './createArtboard.ts';
import type { createView } from './createView.ts';

export function createToolSwitch(
  { store, elements }: EditorContext,
  artboard: ReturnType<typeof createArtboard>,
  view: ReturnType<typeof createView>,
) {
  /** Ends whatever the pointer was doing. With `toggle`, the active tool is put down. */
  function selectEditorTool(tool: EditorToolId, toggle = true): void {
    const { activeTool: previous, rasterEngine, openSections } = store.get();
    const activeTool = toggle ? resolveToolToggle(previous, tool) : tool;
    rasterEngine?.cancelStroke();
    artboard.clearStrokePreview();
    if (elements.brushCursor) elements.brushCursor.hidden = true;
    // Putting `clone` down gives `move`, which has no section, so the open sections stay as they
    // are.
    const section = findToolSection(activeTool);
    store.set({
      activeTool,
      pointerOperation: null,
      cloneSamplingArmed: false,
      selectionDraft: null,
      cropDraft: null,
      openSections: section ? { ...openSections, [section]: true } : openSections,
      ...(activeTool === 'crop' && { cropAspect: 'free' }),
    });
    // The crop tool shows the whole proxy, the others only the cropped part, so both entering and
    // leaving it change what has to fit.
    if (activeTool === 'crop' || previous === 'crop') view.fitSoon();
  }

  function toggleSection(section: EditorSectionId): void {
    store.set(({ openSections }) => ({ openSections: { ...openSections, [section]: !openSections[section] } }));
  }

  return { selectEditorTool, toggleSection };
}
