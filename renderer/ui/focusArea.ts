/** Gives the focus to an area that has no control left: the next press of the Tab key goes on from there. */
export function focusArea(area: HTMLElement): void {
  area.tabIndex = -1;
  area.style.outline = 'none';
  area.focus({ preventScroll: true });
}
