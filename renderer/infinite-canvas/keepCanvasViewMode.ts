import { keep } from '../page/pageStorage.ts';
import type { CanvasContext } from './CanvasContext.ts';

const key = 'lensmora.infiniteCanvasViewMode';

/** Shows the view that was last chosen on this computer, and remembers each choice. */
export function keepCanvasViewMode({ store }: Pick<CanvasContext, 'store'>): () => void {
  store.set({ canvasViewMode: localStorage.getItem(key) === 'production' ? 'production' : 'workflow' });
  return store.watch(
    ({ canvasViewMode }) => [canvasViewMode],
    () => keep(key, store.get().canvasViewMode),
    true,
  );
}
