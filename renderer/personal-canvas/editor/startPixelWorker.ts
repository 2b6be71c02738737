import type { EditorContext } from './EditorContext.ts';

/** Where a worker can't start, its work is done in the page. */
export function startPixelWorker({ store }: EditorContext): () => void {
  let pixelWorker: Worker | null = null;
  try {
    pixelWorker = new Worker(new URL('../worker/pixelWorker.ts', import.meta.url), {
      type: 'module',
      name: 'personal-canvas-pixel-worker',
    });
    // One whose program can't be loaded never answers.
    pixelWorker.addEventListener('error', () => store.set({ pixelWorker: null }));
  } catch {
    // Stays null.
  }
  store.set({ pixelWorker });
  return () => {
    store.get().rasterEngine?.cancelPendingStroke(); // It would wait for its answer for ever.
    pixelWorker?.terminate();
    store.set({ pixelWorker: null });
  };
}
