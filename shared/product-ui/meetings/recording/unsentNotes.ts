import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import * as z from "zod/mini";
import { readDraft, useDraft, writeDraft, type DraftSchema } from "../../data/drafts.ts";
import { createKeyedStore } from "../../data/keyedStore.ts";
import type { MeetingScreenClient } from "../context.ts";
import { isPassing } from "../rules/status.ts";

/** Notes that the server hasn't accepted yet. This machine keeps them until then, also without their window. */

const RETRY_MS = 3000;

export interface UnsentNote {
  readonly meetingId: string;
  readonly text: string;
  readonly atMs: number;
  /** Sending it again after a lost answer adds no second one. */
  readonly key: string;
}

const noteSchema: DraftSchema<UnsentNote> = z.lazy(() =>
  z.object({ meetingId: z.string(), text: z.string(), atMs: z.number(), key: z.string() }),
);

type Owner = Pick<MeetingScreenClient, "cacheKey">;

/** With which the keys of a member's unsent notes begin. */
export const unsentNotesOf = ({ cacheKey }: Owner): string => `meetings.note:${cacheKey}:`;

const begunNoteOf = ({ cacheKey }: Owner, meetingId: string): string =>
  `meetings.begunNote:${cacheKey}:${meetingId}`;

export const readUnsentNote = (draftKey: string): UnsentNote | undefined => readDraft(draftKey, noteSchema);

/** All windows see the drafts, but what those got in the last second before a crash is lost. */
const withNotes = createKeyedStore("cvn.unsent-notes", "notes", "strict");

function keepNote(draftKey: string, note: UnsentNote | undefined): void {
  writeDraft(draftKey, note);
  const stored: Promise<unknown> = note
    ? withNotes("readwrite", (store) => store.put(note, draftKey))
    : withNotes("readwrite", (store) => store.delete(draftKey));
  stored.catch(() => undefined);
}

export const forgetUnsentNote = (draftKey: string): void => keepNote(draftKey, undefined);

/** Brings back what a crash has taken from the drafts. */
export async function restoreUnsentNotes(client: Owner): Promise<void> {
  const prefix = unsentNotesOf(client);
  const notes = await withNotes<UnsentNote[]>("readonly", (store) =>
    store.getAll(IDBKeyRange.bound(prefix, `${prefix}\uffff`)),
  );
  for (const note of notes) {
    // Its field may still hold its beginning.
    const begun = begunNoteOf(client, note.meetingId);
    if (readUnsentNote(begun)?.key === note.key) writeDraft(begun, undefined);
    writeDraft(prefix + note.key, note);
  }
}

/** The note that is being written, which comes back with its meeting. */
export function useBegunNote(client: Owner, meetingId: string) {
  const draftKey = begunNoteOf(client, meetingId);
  return [
    useDraft(draftKey, noteSchema),
    (change: (note: UnsentNote | undefined) => UnsentNote | undefined) =>
      writeDraft(draftKey, change(readUnsentNote(draftKey))),
  ] as const;
}

export function addNote(client: MeetingScreenClient, note: UnsentNote): Promise<void> {
  const draftKey = unsentNotesOf(client) + note.key;
  keepNote(draftKey, note);
  return sendNote(client, draftKey);
}

/** For as long as it takes. It fails only when the server refuses the note, which is then still kept. */
export const sendNote = (client: MeetingScreenClient, draftKey: string): Promise<void> =>
  // Whichever window asks first; once that is gone, the next.
  navigator.locks.request(draftKey, async () => {
    for (;;) {
      const note = readUnsentNote(draftKey);
      if (!note) return;
      try {
        await client.addNote(note.meetingId, note.text, note.atMs, note.key);
        return forgetUnsentNote(draftKey);
      } catch (error) {
        // An application that has crashed hasn't refused it.
        if (!isPassing(error) && !failureText(error).includes("HOST_GONE")) throw error;
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
  });
