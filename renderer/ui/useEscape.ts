import { useEffect, useEffectEvent } from 'react';
import { hasOpenList } from './hasOpenList.ts';

/** What can be closed, the newest last. */
const layers: { escape: () => void; isShared: boolean }[] = [];

function escapeTopLayer(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing || hasOpenList()) return;
  event.preventDefault();
  const layer = layers.at(-1);
  if (!layer?.isShared) event.stopImmediatePropagation();
  layer?.escape();
}

/**
 * Escape belongs to the topmost popover, menu or dialog, before anything else hears it; alone, unless it `isShared`
 * with other listeners of the page.
 */
export function useEscape(onEscape: () => void, isShared = false): void {
  const escape = useEffectEvent(onEscape);
  useEffect(() => {
    const layer = { escape: () => escape(), isShared };
    if (layers.push(layer) === 1) window.addEventListener('keydown', escapeTopLayer, true);
    return () => {
      layers.splice(layers.indexOf(layer), 1);
      if (layers.length === 0) window.removeEventListener('keydown', escapeTopLayer, true);
    };
  }, [isShared]);
}
