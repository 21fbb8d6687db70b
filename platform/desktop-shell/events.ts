import type { Dispose, Events } from "./interface.ts";

type Listener = (...values: never[]) => void;

/** A listener that throws never keeps the others, or the shell itself, from their work. */
export class Emitter<Map extends { [Name in keyof Map]: readonly unknown[] }> implements Events<Map> {
  readonly #listeners = new Map<keyof Map, Set<Listener>>();

  on<Name extends keyof Map>(name: Name, listener: (...values: Map[Name]) => void): Dispose {
    // A wrapper of its own for each call: the same function may listen twice.
    const entry: Listener = (...values) => listener(...(values as unknown as Map[Name]));
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  once<Name extends keyof Map>(name: Name, listener: (...values: Map[Name]) => void): Dispose {
    const dispose = this.on(name, (...values) => {
      dispose();
      listener(...values);
    });
    return dispose;
  }

  emit<Name extends keyof Map>(name: Name, ...values: Map[Name]): void {
    // Listeners added during this emit are not called.
    const listeners = [...(this.#listeners.get(name) ?? [])];
    for (const listener of listeners) {
      try {
        listener(...(values as unknown as never[]));
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
