/** Whether things should stay where they are, by the appearance settings or by the system. */
export function prefersReducedMotion(): boolean {
  if (typeof window === 'undefined') return false;
  return (
    document.documentElement.dataset['reduceMotion'] === 'true' ||
    matchMedia('(prefers-reduced-motion: reduce)').matches
  );
}
