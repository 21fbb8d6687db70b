import type { ChatPlace } from "@corvane/product-ui/chats/drawer/listPreferences.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import { useSyncExternalStore } from "react";
import { useAccount, useWorkspace } from "../../data/pageContext.ts";

interface DrawerState {
  readonly isOpen: boolean;
  /** Stays while the drawer is closed. */
  readonly place?: ChatPlace | undefined;
  /** The reader has asked for the place, and so wants to write there. */
  readonly isChosen?: boolean;
  /** Grows whenever a place is asked for from outside the drawer. */
  readonly visit?: number;
}

const CLOSED: DrawerState = { isOpen: false };
const states = new Map<string, DrawerState>();
const { emit, subscribe } = createSignal();

/** Shared by the drawer and its button, for one account in one workspace. */
export function useChatDrawer() {
  const key = `${useAccount().actorId}:${useWorkspace().id}`;
  const state = useSyncExternalStore(subscribe, () => states.get(key) ?? CLOSED);
  const change = (next: Partial<DrawerState>) => {
    states.set(key, { ...(states.get(key) ?? CLOSED), isChosen: false, ...next });
    emit();
  };
  return [state, change] as const;
}
