import type { Store } from '../utils/createStore.ts';

const pause = 400;

/**
 * The state as the components follow it. Controllers hear of each change at once; what follows from a typed letter for a
 * canvas of 500 nodes is drawn in the next pause.
 */
export function createDrawing<State extends object>({ get, subscribe: follow }: Store<State>) {
  const components = new Set<() => void>();
  let isPuttingOff = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function draw(): void {
    clearTimeout(timer);
    for (const tell of components) tell();
  }

  follow(() => {
    if (!isPuttingOff) return draw();
    clearTimeout(timer);
    timer = setTimeout(draw, pause);
  });

  function subscribe(component: () => void): () => void {
    components.add(component);
    return () => void components.delete(component);
  }

  /** For a change that the user sees already. */
  function putOff(change: () => void): void {
    isPuttingOff = true;
    try {
      change();
    } finally {
      isPuttingOff = false;
    }
  }

  return { get, subscribe, draw, putOff };
}
