let lastNumber = 0;

/** Ids stay unique for as long as the page lives, also within one millisecond. */
export function createPersonalCanvasId(prefix: string): string {
  lastNumber += 1;
  return `${prefix}-${Date.now().toString(36)}-${lastNumber.toString(36)}`;
}
