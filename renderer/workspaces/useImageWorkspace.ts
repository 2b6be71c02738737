import type { AppState } from '../page/AppState.ts';
import { usePageState } from '../page/usePage.ts';
import { deriveImageWorkspace, type ImageWorkspaceFacts } from './deriveImageWorkspace.ts';

const derived = new WeakMap<AppState, ImageWorkspaceFacts>();

/** What follows from the image workspace, worked out once for each state of the page. */
export function useImageWorkspace<Value>(select: (facts: ImageWorkspaceFacts) => Value): Value {
  return usePageState((state) => {
    let facts = derived.get(state);
    if (!facts) derived.set(state, (facts = deriveImageWorkspace(state)));
    return select(facts);
  });
}
