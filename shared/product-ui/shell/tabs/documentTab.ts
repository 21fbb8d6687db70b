import { createContext, use, useEffect, useEffectEvent } from "react";

/** Resolves to whether the tab's content may be discarded. */
export type CloseGuard = () => boolean | Promise<boolean>;

export interface DocumentTab {
  /** Returns the function that removes the guard. */
  readonly addCloseGuard: (guard: CloseGuard) => () => void;
  /** Gives the tab another route and keeps its title. */
  readonly replaceRoute: (route: string) => Promise<boolean>;
}

export const DocumentTabContext = createContext<DocumentTab | undefined>(undefined);
export const DocumentTabVisibleContext = createContext(true);

/** Whether the enclosing tab is the one on screen; true outside of tabs. */
export const useDocumentTabVisible = (): boolean => use(DocumentTabVisibleContext);

/** While `dirty`, `guard` is asked before the tab is closed or navigated elsewhere. */
export function useTabCloseGuard(dirty: boolean, guard: CloseGuard): void {
  const addCloseGuard = use(DocumentTabContext)?.addCloseGuard;
  const ask = useEffectEvent(guard);
  useEffect(() => (dirty ? addCloseGuard?.(() => ask()) : undefined), [dirty, addCloseGuard]);
}

const closeGuards = new Map<CloseGuard, string>();

export function registerCloseGuard(tabKey: string, guard: CloseGuard): () => void {
  closeGuards.set(guard, tabKey);
  return () => void closeGuards.delete(guard);
}

/** Asks the guards of these tabs in turn; undefined when they have none, so that nobody has to wait. */
export function confirmDocumentTabsClose(tabKeys: readonly string[]): Promise<boolean> | undefined {
  const guards = [...closeGuards].filter(([, tabKey]) => tabKeys.includes(tabKey));
  if (guards.length === 0) return undefined;
  return (async () => {
    for (const [guard] of guards) if (!(await guard())) return false;
    return true;
  })();
}
