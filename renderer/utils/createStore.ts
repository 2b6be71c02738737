export interface Store<State extends object> {
  get: () => State;
  /** Lays the given fields over the state. Listeners hear of it only when something differs. */
  set: (change: Partial<State> | ((state: State) => Partial<State>)) => void;
  subscribe: (listener: () => void) => () => void;
  /**
   * Calls back whenever one of the selected values has changed, after the change is complete.
   * The controllers' counterpart of a component's effect; `immediately` also calls at once.
   */
  watch: (select: (state: State) => readonly unknown[], callback: () => void, immediately?: boolean) => () => void;
  /** Resolves as soon as the condition holds. */
  until: (isMet: (state: State) => boolean) => Promise<void>;
}

/** One state object for the page: controllers change it, components draw it. */
export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  const store: Store<State> = {
    get: () => state,
    set(change) {
      const patch = typeof change === 'function' ? change(state) : change;
      const keys = Object.keys(patch) as (keyof State)[];
      if (keys.every((key) => Object.is(state[key], patch[key]))) return;
      state = { ...state, ...patch };
      for (const listener of listeners) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    watch(select, callback, immediately = false) {
      let known = select(state);
      if (immediately) callback();
      return store.subscribe(() => {
        const current = select(state);
        if (current.every((value, index) => Object.is(value, known[index]))) return;
        known = current;
        callback();
      });
    },
    async until(isMet) {
      while (!isMet(state)) {
        await new Promise<void>((resolve) => {
          const stop = store.subscribe(() => {
            stop();
            resolve();
          });
        });
      }
    },
  };
  return store;
}
