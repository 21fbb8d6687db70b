import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { inTime, keepOutgoingText } from "../../data/outgoingText.ts";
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

export interface OutgoingMessages {
  /** Settles once the drafts hold what an earlier run has left. */
  readonly restored: Promise<unknown>;
  /** Settles once all that is on its way or waits for its turn outlives a crash. */
  readonly stored: () => Promise<unknown>;
}

/** What the user has sent outlives a crash at once, until the host has it. */
export function keepOutgoing(
  key: string,
  drafts: Store<Drafts>,
  unconfirmed: Set<string>,
  going: readonly string[],
): OutgoingMessages {
  const early = drafts.get();

  function restore(stored: string): void {
    for (const [name, left] of Object.entries(readDrafts(parseJson(stored), going))) {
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
      drafts.set({ [name]: { ...kept, ...lists, autoSteering: going.includes(name) } });
    }
  }

  function read(): string {
    const outgoing = outgoingOf(drafts.get());
    return Object.keys(outgoing).length > 0 ? JSON.stringify(outgoing) : "";
  }

  const { restored, store } = keepOutgoingText(key, read, restore);
  drafts.subscribe(() => void store());
  return { restored, stored: () => inTime(store()) };
}
