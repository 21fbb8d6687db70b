/*
 * Defines the queries for meetings, their minutes, questions and notes, together with what makes
 * each of them reload. onChanges turns the client's change events into the triggers that the
 * queries take as invalidateOn; minutes do without one, as their key holds a version. The list and
 * the notes feed load page by page, while useMeetingNotes collects all pages in one load.
 * useScopedFocusLoader stands apart: it keeps its value in component state and reloads on window
 * focus.
 */
import { oncePerInterval } from "@corvane/client-sdk/async/oncePerInterval.ts";
import type { MeetingChange, MeetingClient } from "@corvane/client-sdk/meetings/client.ts";
import type { MeetingNote } from "@corvane/client-sdk/meetings/records.ts";
import type { Translate } from "@corvane/localization";
import { useEffect, useEffectEvent, useState } from "react";
import { useCursorQuery, useQuery } from "../data/useQuery.ts";
import { meetingErrorKind } from "./rules/status.ts";

export const MEETINGS = "meetings";
const LIST_PAGE = 10;
const NOTES_PAGE = 10;
const MANY_NOTES = 100;

/** A recording changes with every sentence; lists needn't. */
const LIST_INTERVAL_MS = 2000;

export const meetingErrorText = (error: unknown, t: Translate): string =>
  t(`meetingClient.error.${meetingErrorKind(error)}`);

/** For what the user has done. Nothing does that again by itself. */
export const meetingChangeErrorText = (error: unknown, t: Translate): string =>
  meetingErrorKind(error) === "retrying" ? t("common.error.networkConnection") : meetingErrorText(error, t);

/** Reloads with these kinds of changes of a meeting, or of all, and whenever some may have been missed. */
const onChanges =
  (
    client: Pick<MeetingClient, "subscribeChanges">,
    meetingId: string | undefined,
    kinds: readonly MeetingChange["kind"][],
    intervalMs = 0,
  ) =>
  (invalidate: () => void) => {
    const changes = oncePerInterval(invalidate, intervalMs);
    // A change without a meetingId passes whatever its kind. For meeting A with the kind
    // "question.changed", such a change of A reloads and one of B doesn't, but a change that names
    // no meeting does.
    const unsubscribe = client.subscribeChanges((change) => {
      const concerns =
        change.meetingId === undefined ||
        ((meetingId === undefined || change.meetingId === meetingId) && kinds.includes(change.kind));
      if (!concerns) return;
      // Without an interval each matching change reloads at once and the limiter stays idle; just
      // the meeting list passes an interval here.
      if (intervalMs === 0) return invalidate();
      changes.request();
    });
    return () => {
      changes.cancel();
      unsubscribe();
    };
  };

export const useMeetingList = (client: MeetingClient, search: string) =>
  useCursorQuery({
    key: [MEETINGS, "list", search],
    async load(cursor?: number) {
      // Pages count from 1. With 23 meetings, page 2 reaches 20, which is below 23, so page 3
      // follows; that one reaches 30 and ends the list. The total is copied onto each item, as the
      // returned page has only items and a cursor.
      const page = cursor ?? 1;
      const found = await client.list({ page, pageSize: LIST_PAGE, ...(search !== "" && { q: search }) });
      return {
        items: found.items.map((meeting) => ({ ...meeting, total: found.total })),
        nextCursor: page * LIST_PAGE < found.total ? page + 1 : undefined,
      };
    },
    keepPrevious: true,
    invalidateOn: [onChanges(client, undefined, ["meeting.changed", "meeting.deleted"], LIST_INTERVAL_MS)],
  });

export const useMeeting = (client: MeetingClient, id: string) =>
  useQuery({
    key: [MEETINGS, "detail", id],
    load: () => client.read(id),
    invalidateOn: [onChanges(client, id, ["meeting.changed", "meeting.deleted", "capture.stop.requested"])],
  });

/** Its version names the minutes that the meeting has now. */
export const useMinutes = (client: MeetingClient, id: string, resultVersion: number) =>
  useQuery({
    key: [MEETINGS, "minutes", id, resultVersion],
    // The version isn't sent along. It only takes part in the key, so a new version is a new entry
    // and loads again, while keepPrevious is set for the time between.
    load: () => client.minutes(id),
    keepPrevious: true,
  });

export const useQuestions = (client: MeetingClient, id: string) =>
  useQuery({
    key: [MEETINGS, "questions", id],
    load: async () => (await client.questions(id)).items,
    invalidateOn: [onChanges(client, id, ["question.changed"])],
  });

const NOTE_CHANGES = ["note.created", "note.deleted"] as const;

/** The notes as a list that grows. */
export const useMeetingNotesFeed = (client: MeetingClient, id: string, enabled: boolean, reloadKey = "") =>
  useCursorQuery({
    key: [MEETINGS, "notes", id, "feed", reloadKey],
    enabled,
    async load(cursor?: number) {
      const page = cursor ?? 1;
      const { items, total } = await client.notes(id, page, NOTES_PAGE);
      // With exactly 20 notes, page 2 gives 20 < 20, which is false, so no empty third page is
      // asked for.
      return { items, nextCursor: page * NOTES_PAGE < total ? page + 1 : undefined };
    },
    invalidateOn: [onChanges(client, id, NOTE_CHANGES)],
  });

/** All of them, to stand where they were written. */
export const useMeetingNotes = (client: MeetingClient, id: string) =>
  useQuery({
    key: [MEETINGS, "notes", id, "all"],
    async load() {
      const notes: MeetingNote[] = [];
      // The total starts at 1 so that the first page is asked for at all; the server's number then
      // replaces it. 250 notes take three rounds of 100, 100 and 50.
      for (let [page, total] = [1, 1]; notes.length < total; page += 1) {
        const found = await client.notes(id, page, MANY_NOTES);
        // If notes are deleted between two rounds, the total may be out of reach. An empty page
        // ends the loop, which would otherwise go on asking.
        if (found.items.length === 0) break;
        notes.push(...found.items);
        total = found.total;
      }
      return notes;
    },
    invalidateOn: [onChanges(client, id, NOTE_CHANGES)],
  });

/**
 * Loads at once, and again whenever the window gets the focus, as after something was set up elsewhere. A value
 * is only offered for the scope that it was loaded for.
 */
export function useScopedFocusLoader<Value>(
  load: (() => Promise<Value>) | undefined,
  scope: string,
  enabled = true,
  reloadKey = "",
): Value | undefined {
  const [loaded, setLoaded] = useState<{ readonly scope: string; readonly value: Value }>();
  const isActive = enabled && load !== undefined;
  // Calls the load function of the latest render without being a dependency of the effect. A new
  // function alone therefore reloads nothing: the scope or reloadKey must change too.
  const loadNow = useEffectEvent(() => load?.());
  useEffect(() => {
    if (!isActive) return;
    // Counts the reloads of this effect. If the focus returns while reload 1 is running, reload 2
    // raises the count, and the answer of 1 is ignored even when it comes last.
    let newest = 0;
    async function reload(): Promise<void> {
      const own = (newest += 1);
      let next: typeof loaded;
      try {
        next = { scope, value: (await loadNow()) as Value };
      } catch {
        // A failed reload clears the value that was there instead of keeping it.
        next = undefined;
      }
      if (own === newest) setLoaded(next);
    }
    void reload();
    const onFocus = () => void reload();
    addEventListener("focus", onFocus);
    return () => {
      // No reload can have this number, so an answer that comes after the cleanup is ignored.
      newest = Infinity;
      removeEventListener("focus", onFocus);
    };
  }, [scope, isActive, reloadKey]);
  // After a change of scope the state still holds the former value until the new load ends; this
  // comparison hides it from the first render on. A value already loaded for the same scope stays
  // when enabled turns false.
  return loaded?.scope === scope ? loaded.value : undefined;
}
