import { useEffect, useState } from 'react';

const growth = 6;

/** The given ids, a few more with each frame: what takes long to draw never stops the hand that moves the view. */
export function useGrowingSet(ids: readonly string[]): ReadonlySet<string> {
  const [known, setKnown] = useState<ReadonlySet<string>>(() => new Set(ids.slice(0, growth)));
  const kept = ids.filter((id) => known.has(id));
  const missing = ids.filter((id) => !known.has(id));
  const isComplete = missing.length === 0 && kept.length === known.size;
  useEffect(() => {
    if (isComplete) return;
    const frame = requestAnimationFrame(() => setKnown(new Set([...kept, ...missing.slice(0, growth)])));
    return () => cancelAnimationFrame(frame);
  });
  return known;
}
