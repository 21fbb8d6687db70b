/*
 * Reads one key of the store from context and re-renders on its changes only while the element
 * intersects the viewport. The observer sets a flag, the flag gives `subscribe` a new identity,
 * and React then resubscribes.
 */
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useState,
  useSyncExternalStore,
  type RefObject,
} from "react";

export interface KeyedStore<Value = unknown> {
  subscribe(key: string, listener: () => void): () => void;
  /** Returns the same value until it changes. */
  get(key: string): Value | undefined;
}

export const KeyedStoreContext = createContext<KeyedStore | undefined>(undefined);

/** The enclosing store's value for a key. It follows changes only while the element is on screen. */
export function useVisibleStoreValue<Value>(
  key: string,
  element: RefObject<Element | null>,
): Value | undefined {
  const store = use(KeyedStoreContext) as KeyedStore<Value> | undefined;
  const [intersecting, setIntersecting] = useState(false);
  const observable = typeof IntersectionObserver !== "undefined";

  useEffect(() => {
    if (!store || key === "" || !element.current || !observable) return;
    const observer = new IntersectionObserver((entries) =>
      setIntersecting(entries.some((entry) => entry.isIntersecting)),
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [store, key, element, observable]);

  // Without IntersectionObserver, a key that isn't empty counts as visible from the start.
  const visible = observable ? intersecting : key !== "";
  // Off screen this subscribes to nothing. React reads the snapshot again after resubscribing, so
  // a change missed meanwhile shows on return.
  const subscribe = useCallback(
    (listener: () => void) => (visible && store ? store.subscribe(key, listener) : () => undefined),
    [visible, store, key],
  );
  return useSyncExternalStore(subscribe, () => store?.get(key));
}
