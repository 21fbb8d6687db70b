import { createContext, use, useEffect, useEffectEvent } from "react";
import { createSignal } from "../../data/signal.ts";

/** Resolves to whether the tab's content may be discarded; undefined when nothing would be lost by now. */
export type CloseGuard = () => boolean | undefined | Promise<boolean | undefined>;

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

/**
 * While `dirty`, `guard` is asked before the tab is closed or navigated elsewhere, and before the window, the workspace
 * or the sign-in ends. What is typed outside of tabs is asked about only then.
 */
export function useTabCloseGuard(dirty: boolean, guard: CloseGuard): void {
  const addCloseGuard = use(DocumentTabContext)?.addCloseGuard ?? addWindowGuard;
  const ask = useEffectEvent(guard);
  useEffect(() => (dirty ? addCloseGuard(() => ask()) : undefined), [dirty, addCloseGuard]);
}

/** All that is unsaved in this window, with the tab that holds it. */
const closeGuards = new Map<CloseGuard, string | undefined>();
const { emit, subscribe } = createSignal();

export function registerCloseGuard(tabKey: string | undefined, guard: CloseGuard): () => void {
  closeGuards.set(guard, tabKey);
  emit();
  return () => {
    closeGuards.delete(guard);
    emit();
  };
}

const addWindowGuard: DocumentTab["addCloseGuard"] = (guard) => registerCloseGuard(undefined, guard);

/** Asks once, however much there is; undefined when there is nothing, so that nobody has to wait. */
function confirmDiscard(isLeft: (tabKey: string | undefined) => boolean): Promise<boolean> | undefined {
  const guards = [...closeGuards].filter(([, tabKey]) => isLeft(tabKey));
  if (guards.length === 0) return undefined;
  return (async () => {
    // A form whose own answer leads away is busy from then on.
    await Promise.resolve();
    for (const [guard] of guards) {
      const mayDiscard = await guard();
      if (mayDiscard !== undefined) return mayDiscard;
    }
    return true;
  })();
}

export const confirmDocumentTabsClose = (tabKeys: readonly string[]): Promise<boolean> | undefined =>
  confirmDiscard((tabKey) => tabKey !== undefined && tabKeys.includes(tabKey));

/** Before all that the window shows goes. */
export const confirmWindowLeave = (): Promise<boolean> | undefined => confirmDiscard(() => true);

export const hasUnsaved = (): boolean => closeGuards.size > 0;
export const onUnsavedChange = subscribe;
