/*
 * Dragging beside a panel changes its width in the store, and a window event from elsewhere puts
 * the default widths back. While the props ask to remember widths, the stored ones are read at the
 * start and written again with every move of a drag.
 */
import type { EditorContext } from './EditorContext.ts';
import { clampPanelWidths, defaultPanelWidths, readPanelWidths, storePanelWidths } from './panelWidths.ts';

export const canvasLayoutResetEvent = 'lensmora:reset-canvas-layout';

/** The widths of the panels beside the picture. */
export function createPanelLayout({ store }: EditorContext) {
  function startPanelResize(event: PointerEvent, side: 'left' | 'right'): void {
    event.preventDefault();
    // The widths at the press stay the base for the whole drag. Adding up single moves would drift
    // away from the pointer once a limit is reached.
    const { panelWidths } = store.get();
    const resize = ({ clientX }: PointerEvent): void => {
      // The right panel grows as the pointer goes left: from 900 to 860 is 40 wider.
      const distance = side === 'left' ? clientX - event.clientX : event.clientX - clientX;
      const widths = clampPanelWidths({ ...panelWidths, [side]: panelWidths[side] + distance });
      store.set({ panelWidths: widths });
      if (store.get().props.rememberPanelWidths) storePanelWidths(widths);
    };
    const end = (): void => {
      window.removeEventListener('pointermove', resize);
      window.removeEventListener('pointerup', end);
      window.removeEventListener('pointercancel', end);
    };
    window.addEventListener('pointermove', resize);
    window.addEventListener('pointerup', end);
    window.addEventListener('pointercancel', end);
  }

  function answerReset(event: Event): void {
    const { detail } = event as CustomEvent<unknown>;
    if (detail === 'personal' || detail === 'all') store.set({ panelWidths: defaultPanelWidths });
  }

  function start(): () => void {
    if (store.get().props.rememberPanelWidths) store.set({ panelWidths: readPanelWidths() });
    window.addEventListener(canvasLayoutResetEvent, answerReset);
    return () => window.removeEventListener(canvasLayoutResetEvent, answerReset);
  }

  return { startPanelResize, start };
}
