import { companions, topDialog } from './useModal.ts';

/** Browsers count a press as one more click when it comes so soon, in milliseconds, and so near. */
const seriesTime = 500;
const seriesWidth = 8;
const eventTypes = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick'] as const;

/**
 * A double click is one wish: what its first click has uncovered or opened does not get the second one. Nor does anything
 * get the end of a press that began on a dialog which has closed since, or the repeats of a key that was pressed elsewhere.
 * Returns the way to end it.
 */
export function keepClicksTogether(): () => void {
  let press: PointerEvent | undefined;
  /** The dialogs on top when the series and its newest press began. */
  let seriesDialog: HTMLElement | undefined;
  let pressedDialog: HTMLElement | undefined;
  let pressedButton: HTMLButtonElement | null = null;
  /** What had the focus when the key went down that is held. */
  let keyTarget: EventTarget | null = null;
  let isStray = false;

  function beginPress(event: PointerEvent): void {
    const isNext =
      press !== undefined &&
      event.timeStamp - press.timeStamp < seriesTime &&
      Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) < seriesWidth;
    pressedDialog = event.target instanceof Element && event.target.closest(companions) ? undefined : topDialog();
    if (!isNext) seriesDialog = topDialog();
    isStray = isNext && (topDialog() !== seriesDialog || pressedButton?.isConnected === false);
    pressedButton = event.target instanceof Element ? event.target.closest('button') : null;
    press = event;
  }
  function judge(event: MouseEvent): void {
    if (event.type === 'pointerdown') beginPress(event as PointerEvent);
    else if (event.type === 'mousedown' && event.detail === 1) isStray = false; // the browser counts better
    else if (pressedDialog && !pressedDialog.isConnected) isStray = true;
    const isByKeyboard = event.type === 'click' && event.detail === 0;
    if (!isStray || isByKeyboard) return;
    event.stopImmediatePropagation();
    if (event.type !== 'pointerdown') event.preventDefault(); // else the browser would not count the press
  }
  function judgeKey(event: KeyboardEvent): void {
    if (!event.repeat) keyTarget = event.target;
    else if (event.key === 'Enter' && event.target !== keyTarget) event.preventDefault();
  }
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  for (const type of eventTypes) window.addEventListener(type, judge, options);
  window.addEventListener('keydown', judgeKey, options);
  return () => listeners.abort();
}
