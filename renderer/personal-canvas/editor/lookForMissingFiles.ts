/*
 * Retries layers with missing files when the window gets the focus or the export popover's state
 * changes, until the returned function is called.
 */
import { combineStops } from '../../utils/combineStops.ts';
import type { EditorContext } from './EditorContext.ts';
import { listMissingLayers } from './listMissingLayers.ts';
import { loadMissingPixels } from './loadLayerPixels.ts';

/** Files can come back while their picture is open, as with a drive: whenever the user does, and before an export. */
export function lookForMissingFiles({ store }: EditorContext): () => void {
  // Shared by both triggers, so a second one during a search does nothing.
  let isLooking = false;

  async function look(): Promise<void> {
    const { rasterEngine, props } = store.get();
    const missing = listMissingLayers(store.get());
    if (!rasterEngine || missing.length === 0 || isLooking) return;
    isLooking = true;
    try {
      for (const layer of missing) await loadMissingPixels(rasterEngine, layer, props.onLoadLayerRaster);
    } finally {
      isLooking = false;
    }
    // Counts finished searches, even those that found nothing; one that throws isn't counted.
    store.set(({ fileSearches }) => ({ fileSearches: fileSearches + 1 }));
  }

  const lookAgain = (): void => void look();
  window.addEventListener('focus', lookAgain);
  return combineStops(
    store.watch(({ exportPopover }) => [exportPopover.open], lookAgain),
    () => window.removeEventListener('focus', lookAgain),
  );
}
