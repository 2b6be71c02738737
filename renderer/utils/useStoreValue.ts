import { useState, useSyncExternalStore } from 'react';
import type { Store } from './createStore.ts';
import { keepReferences } from './keepReferences.ts';

/** A part of a store's state. The component is drawn again only when this part has changed. */
export function useStoreValue<State extends object, Value>(
  store: Pick<Store<State>, 'get' | 'subscribe'>,
  select: (state: State) => Value,
): Value {
  const [remember] = useState(createMemory<Value>);
  const read = (): Value => remember(select(store.get()));
  return useSyncExternalStore(store.subscribe, read, read);
}

function createMemory<Value>(): (next: Value) => Value {
  let known: Value | undefined;
  return (next) => (known = keepReferences(known, next));
}
