import { useEffect, useEffectEvent, useRef } from "react";
import { createStore, useStore } from "./store.ts";

const connection = createStore({ returns: 0 });

/** Called by whoever watches the connection, each time that the platform can be reached again. */
export const announceReconnection = (): void => connection.set({ returns: connection.get().returns + 1 });

/** Rises each time: what changed before the first connection to a workspace was announced to nobody. */
export const useReconnections = (): number => useStore(connection, ({ returns }) => returns);

/**
 * Reads again what has failed once the platform is back, also if the load ended only then, or its page was hidden.
 * Queries do so by themselves.
 */
export function useReadOnReconnection(hasFailed: boolean, read: () => void): void {
  const returns = useReconnections();
  const triedAt = useRef(returns);
  const readAgain = useEffectEvent(read);
  useEffect(() => {
    if (!hasFailed || triedAt.current === returns) return;
    triedAt.current = returns;
    readAgain();
  }, [hasFailed, returns]);
}
