import { useEffect, useEffectEvent } from 'react';

/** What can be closed, the newest last. */
const layers: (() => void)[] = [];

function escapeTopLayer(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.isComposing) return;
  // An open list of a select closes itself first.
  if (CSS.supports('selector(select:open)') && document.querySelector('select:open')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  layers.at(-1)?.();
}

/** Escape belongs to the topmost popover, menu or dialog alone, before anything else hears it. */
export function useEscape(onEscape: () => void): void {
  const escape = useEffectEvent(onEscape);
  useEffect(() => {
    const layer = () => escape();
    if (layers.push(layer) === 1) window.addEventListener('keydown', escapeTopLayer, true);
    return () => {
      layers.splice(layers.indexOf(layer), 1);
      if (layers.length === 0) window.removeEventListener('keydown', escapeTopLayer, true);
    };
  }, []);
}
