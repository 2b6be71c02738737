/** Whether the list of a select is open: it takes every key, and Escape closes it alone. */
export const hasOpenList = (): boolean =>
  CSS.supports('selector(select:open)') && document.querySelector('select:open') !== null;
