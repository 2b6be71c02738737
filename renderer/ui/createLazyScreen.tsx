/*
 * Shows a loading text until the code is there; a failed load reaches the boundary, whose retry
 * starts a new attempt.
 */
import { type ComponentType, lazy, Suspense, useState } from 'react';
import { PartLoading } from './PartLoading.tsx';
import { LazyScreenErrorBoundary } from './LazyScreenErrorBoundary.tsx';

type Loader<Props> = () => Promise<{ default: ComponentType<Props> }>;

/** A screen whose code arrives with its first use. A failed arrival can be tried again. */
export function createLazyScreen<Props extends object>(loader: Loader<Props>, label: string): ComponentType<Props> {
  return function LazyScreen(props: Props) {
    // Made once per mount, since a new lazy component on each render would start over.
    const [attempt, setAttempt] = useState(() => ({ count: 0, Screen: lazy(loader) }));
    const { count, Screen } = attempt;
    // React's `lazy` keeps a failed result, so trying again takes a new one; the raised count
    // remounts the boundary.
    const retry = () => setAttempt({ count: count + 1, Screen: lazy(loader) });
    return (
      <LazyScreenErrorBoundary key={count} label={label} onRetry={retry}>
        <Suspense fallback={<PartLoading text={`正在加载${label}…`} />}>
          <Screen {...props} />
        </Suspense>
      </LazyScreenErrorBoundary>
    );
  };
}
