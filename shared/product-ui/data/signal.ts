/** Registers a listener and returns the function that removes it, like the bridge's `on…` methods. */
export type Subscribe<Value = void> = (listener: (value: Value) => void) => () => void;

/** An in-page event between screens that do not know each other. */
export function createSignal<Value = void>(): { emit: (value: Value) => void; subscribe: Subscribe<Value> } {
  const listeners = new Set<(value: Value) => void>();
  return {
    emit: (value) => new Set(listeners).forEach((listener) => listener(value)),
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export const onWindowEvent =
  (name: string): Subscribe<Event> =>
  (listener) => {
    addEventListener(name, listener);
    return () => removeEventListener(name, listener);
  };
