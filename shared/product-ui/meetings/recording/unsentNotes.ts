import * as z from "zod/mini";
import { readDraft, useDraft, writeDraft, type DraftSchema } from "../../data/drafts.ts";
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

/** With which the keys of a member's unsent notes begin. */
export const unsentNotesOf = ({ cacheKey }: Pick<MeetingScreenClient, "cacheKey">): string =>
  `meetings.note:${cacheKey}:`;

export const readUnsentNote = (draftKey: string): UnsentNote | undefined => readDraft(draftKey, noteSchema);

export const forgetUnsentNote = (draftKey: string): void => writeDraft(draftKey, undefined);

/** The note that is being written, which comes back with its meeting. */
export function useBegunNote({ cacheKey }: MeetingScreenClient, meetingId: string) {
  const draftKey = `meetings.begunNote:${cacheKey}:${meetingId}`;
  return [
    useDraft(draftKey, noteSchema),
    (change: (note: UnsentNote | undefined) => UnsentNote | undefined) =>
      writeDraft(draftKey, change(readUnsentNote(draftKey))),
  ] as const;
}

export function addNote(client: MeetingScreenClient, note: UnsentNote): Promise<void> {
  const draftKey = unsentNotesOf(client) + note.key;
  writeDraft(draftKey, note);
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
        if (!isPassing(error)) throw error;
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
  });
