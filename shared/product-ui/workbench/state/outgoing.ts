import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedStore } from "../../data/keyedStore.ts";
import type { Store } from "../../data/store.ts";
import {
  changedDraft,
  EMPTY_DRAFT,
  readDrafts,
  withoutSent,
  type Drafts,
  type OutgoingMessage,
} from "./drafts.ts";

const outgoingOf = (drafts: Drafts): Drafts =>
  Object.fromEntries(
    Object.entries(drafts).flatMap(([key, draft]) => {
      const { unsent, steering } = draft ?? EMPTY_DRAFT;
      return unsent.length + steering.length > 0 ? [[key, { ...EMPTY_DRAFT, unsent, steering }]] : [];
    }),
  );

const withOutgoing = createKeyedStore("cvn.workbench-outgoing", "messages");

/** A database that hangs must not keep messages back. */
const STORE_TIMEOUT_MS = 1000;

export interface OutgoingMessages {
  /** Settles once the drafts hold what an earlier run has left. */
  readonly restored: Promise<unknown>;
  /** Settles once all that is on its way or waits for its turn outlives a crash. */
  readonly stored: () => Promise<unknown>;
}

/**
 * Also keeps in the browser's database what the user has sent, until the host has it: what `localStorage` got in the last
 * second is lost in a crash.
 */
export function keepOutgoing(key: string, drafts: Store<Drafts>, unconfirmed: Set<string>): OutgoingMessages {
  const early = drafts.get();
  let written = "";

  async function restore(): Promise<void> {
    const stored = await withOutgoing<unknown>("readonly", (store) => store.get(key));
    if (typeof stored !== "string") return;
    written = stored;
    for (const [name, left] of Object.entries(readDrafts(parseJson(stored)))) {
      const all = Object.values(drafts.get()).flatMap((draft) => [
        ...(draft?.unsent ?? []),
        ...(draft?.steering ?? []),
      ]);
      const isNew = ({ id }: OutgoingMessage) => all.every((message) => message.id !== id);
      const [unsent = [], steering = []] = [left?.unsent.filter(isNew), left?.steering.filter(isNew)];
      const found = [...unsent, ...steering].map(({ id }) => id);
      if (found.length === 0) continue;
      for (const id of found) unconfirmed.add(id);
      const now = drafts.get()[name] ?? EMPTY_DRAFT;
      const lists = { unsent: [...now.unsent, ...unsent], steering: [...now.steering, ...steering] };
      // The field may still hold its beginning.
      const before = early[name];
      const isBegun = before?.id !== undefined && before.id === now.id && found.includes(before.id);
      const kept = isBegun ? changedDraft(now, withoutSent(before, now)) : now;
      drafts.set({ [name]: { ...kept, ...lists, autoSteering: false } });
    }
  }

  async function write(): Promise<void> {
    const outgoing = outgoingOf(drafts.get());
    const next = Object.keys(outgoing).length > 0 ? JSON.stringify(outgoing) : "";
    if (next === written) return;
    await withOutgoing("readwrite", (store) => store.put(next, key));
    written = next;
  }

  const restored = restore().catch(() => undefined);
  let last: Promise<unknown> = restored;
  const store = () => (last = last.then(write).catch(() => undefined));
  drafts.subscribe(() => void store());
  const timeout = () => new Promise((resolve) => setTimeout(resolve, STORE_TIMEOUT_MS));
  return { restored: Promise.race([restored, timeout()]), stored: () => Promise.race([store(), timeout()]) };
}
