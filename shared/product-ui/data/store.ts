import { useSyncExternalStore } from "react";
import { createSignal } from "./signal.ts";

/** State that handlers read after an await, and that components select from. */
export interface Store<State> {
  readonly get: () => State;
  readonly set: (change: Partial<State>) => void;
  readonly subscribe: (listener: () => void) => () => void;
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const { emit, subscribe } = createSignal();
  return {
    get: () => state,
    set(change) {
      state = { ...state, ...change };
      emit();
    },
    subscribe,
  };
}

/** Select a stored value or a primitive: a new object would render without end. */
export const useStore = <State, Value>(store: Store<State>, select: (state: State) => Value): Value =>
  useSyncExternalStore(store.subscribe, () => select(store.get()));
