/** Gestures go on without it: the pointer may have left before the press is handled. */
export function capturePointer(element: Element | null, pointerId: number): void {
  try {
    element?.setPointerCapture(pointerId);
  } catch (error) {
    console.warn('[InfiniteCanvas] The pointer could not be captured.', error);
  }
}
