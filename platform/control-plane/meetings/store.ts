/*
 * Keeps meetings as JSON records, with their utterances, notes, minutes and questions in side
 * tables that triggers empty when a meeting goes. Updating and removing first pass through
 * getMeeting, which lets only the owner on; findMeeting and meetingsInState skip that check for
 * the server's own work. Changes go to the record table with an event type and a payload naming
 * the kind of change, while announceMeeting sends an event without writing a record. toMeeting
 * derives what clients see from the record, its sound and what the workspace lacks. The amount of
 * sound comes from the sound service until the record holds it, which the fields made by stopped
 * bring about.
 */
import { hash } from "node:crypto";
import { MEETING_CHANGED_EVENT, type MeetingChange } from "@corvane/client-sdk/meetings/client.ts";
import {
  MEETING_SAMPLE_RATE,
  type Meeting,
  type MeetingCaptureRecord,
  type MeetingLocation,
  type MeetingNote,
  type MeetingRequirement,
  type MeetingStopRequest,
  type MeetingUtterance,
} from "@corvane/client-sdk/meetings/records.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { memberTimeZone } from "../account/services.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { listSpeechOfferings } from "../models/speechOfferings.ts";
import { mayUse } from "../models/offerings.ts";
import { resolvePurpose } from "../models/purposes.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import {
  recordTable,
  type RecordChange,
  type StoredRecord,
  type WorkspaceScope,
} from "../storage/records.ts";
import type { MeetingSounds, StoredSound } from "./recording/sound.ts";

/**
 * Where a field takes null as well as absence, the code here reads both as nothing there.
 * toMeeting hands on only a part: actorId, captureKeyHash, isTitled, isAbandoned and
 * transcribedSamples stay on the server.
 */
export interface MeetingFields {
  readonly actorId: string;
  /**
   * As hashKey makes it; the record has no field for the key itself.
   */
  readonly captureKeyHash: string;
  readonly title: string;
  /** Whether somebody chose the title, which minutes then leave alone. */
  readonly isTitled: boolean;
  readonly locale: Locale;
  readonly epoch: number;
  readonly captureState: MeetingCaptureRecord["captureState"];
  readonly stopSeq?: number | null;
  readonly requestedStop?: MeetingStopRequest | null;
  readonly endedAt?: string;
  /** Of a recording that is over; until then the sound itself knows. */
  readonly sound?: StoredSound | null;
  /** Finished without the computer that recorded it, which may still bring more sound. */
  readonly isAbandoned?: boolean;
  /** Up to where the sound has been turned into text. */
  readonly transcribedSamples: number;
  readonly utteranceCount: number;
  readonly noteCount: number;
  readonly transcriptFailure?: string | null;
  /**
   * Once set, it wins over the WAITING that toMeeting would otherwise work out.
   */
  readonly minutesState?: Meeting["minutesState"] | null;
  readonly minutesFailure?: string | null;
  readonly previewText?: string;
  readonly previewKind?: Meeting["previewKind"];
  readonly resultVersion: number;
  readonly location?: MeetingLocation | null;
}

export type StoredMeeting = StoredRecord<MeetingFields>;

export const MEETING_NOT_FOUND = "MEETING_NOT_FOUND";

const meetingTable = recordTable<MeetingFields>({
  name: "meetings",
  aggregateType: "meeting",
  notFoundCode: MEETING_NOT_FOUND,
  // Nobody but its owner learns that there is such a meeting.
  event: ({ actorId }) => ({ targetUserId: actorId }),
});

/**
 * Order matters: "index-text" reads tables that earlier entries create. A text row's number is the
 * position shifted by 20 bits plus seq: position 3 and seq 5 give 3145728 + 5 = 3145733, and
 * deleting that meeting clears 3145728 to 4194303. So seq must stay below 1048576, or rows would
 * fall into the next meeting's range. With its two spaces "ab" yields the trigrams "ab " and "b
 * ", so a lone "b" can be found. Closing an account deletes its meetings, which in turn fires the
 * triggers on meetings.
 */
export const migrations = {
  "create-meetings": meetingTable.createTable(),
  "index-owner": meetingTable.createIndex("actorId"),
  "create-contents": `
    CREATE TABLE meeting_utterances (
      meeting_id TEXT NOT NULL,
      seq INTEGER NOT NULL,
      text TEXT NOT NULL,
      data TEXT NOT NULL,
      PRIMARY KEY (meeting_id, seq)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE meeting_notes (
      position INTEGER PRIMARY KEY,
      meeting_id TEXT NOT NULL,
      id TEXT NOT NULL UNIQUE,
      text TEXT NOT NULL,
      at_ms INTEGER NOT NULL,
      created_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX meeting_notes_of_meeting ON meeting_notes (meeting_id, position);
    CREATE TABLE meeting_minutes (meeting_id TEXT PRIMARY KEY, data TEXT NOT NULL) STRICT;
    CREATE TABLE meeting_questions (
      position INTEGER PRIMARY KEY,
      meeting_id TEXT NOT NULL,
      id TEXT NOT NULL UNIQUE,
      data TEXT NOT NULL
    ) STRICT;
    CREATE INDEX meeting_questions_of_meeting ON meeting_questions (meeting_id, position);
    CREATE TRIGGER delete_meeting_contents AFTER DELETE ON meetings BEGIN
      DELETE FROM meeting_utterances WHERE meeting_id = old.id;
      DELETE FROM meeting_notes WHERE meeting_id = old.id;
      DELETE FROM meeting_minutes WHERE meeting_id = old.id;
      DELETE FROM meeting_questions WHERE meeting_id = old.id;
    END`,
  // A row's number is its meeting's position and its own. The spaces let its last characters be found by themselves.
  "index-text": `
    CREATE VIRTUAL TABLE meeting_text USING fts5(
      text, content = '', contentless_delete = 1, tokenize = 'trigram case_sensitive 1'
    );
    CREATE VIRTUAL TABLE meeting_text_terms USING fts5vocab(meeting_text, instance);
    INSERT INTO meeting_text (rowid, text) SELECT (position << 20) + seq, text || '  '
      FROM meeting_utterances JOIN meetings ON id = meeting_id;
    CREATE TRIGGER index_meeting_text AFTER INSERT ON meeting_utterances BEGIN
      INSERT INTO meeting_text (rowid, text) SELECT (position << 20) + new.seq, new.text || '  '
        FROM meetings WHERE id = new.meeting_id;
    END;
    CREATE TRIGGER unindex_meeting_text AFTER DELETE ON meetings BEGIN
      DELETE FROM meeting_text WHERE rowid BETWEEN old.position << 20 AND (old.position + 1 << 20) - 1;
    END`,
  // Nobody else can see them, nor delete them.
  "forget-closed-accounts": `
    CREATE TRIGGER meetings_of_closed_account AFTER DELETE ON accounts BEGIN
      DELETE FROM meetings WHERE data ->> '$.actorId' = old.id;
    END`,
  "note-deleted-sounds": `
    CREATE TABLE deleted_meetings (id TEXT PRIMARY KEY) STRICT;
    CREATE TRIGGER note_deleted_meeting AFTER DELETE ON meetings BEGIN
      INSERT OR IGNORE INTO deleted_meetings VALUES (old.id);
    END`,
};

export const meetingSounds = serviceKey<MeetingSounds>("meeting sounds");

/**
 * Lower-cases first, so the letter case of a key makes no difference. A key to be compared with
 * captureKeyHash has to come through here too, or equal keys could give different hashes.
 */
export const hashKey = (captureKey: string): string => hash("sha256", captureKey.toLowerCase());

/**
 * Makes a new id on each call, so calling twice creates two meetings. The start defaults to the
 * plane's clock, read at the time of the call.
 */
export const createMeeting = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  fields: MeetingFields,
  startedAt = new Date(plane.now()),
): StoredMeeting =>
  meetingTable.create(plane, caller, MEETING_CHANGED_EVENT, fields, newId(), startedAt.toISOString());

/**
 * Asks for less than a whole WorkspaceCaller: the scope to look in and the actor that getMeeting
 * compares.
 */
type Owner = WorkspaceScope & Pick<WorkspaceCaller, "actorId">;

/** To everybody but its owner a meeting doesn't exist. */
export function getMeeting(plane: ControlPlane, owner: Owner, id: string): StoredMeeting {
  const meeting = meetingTable.get(plane, owner, id);
  // The same code as the table's notFoundCode, so the answer doesn't give away that somebody else
  // has a meeting with this id.
  if (meeting.actorId !== owner.actorId) throw new ApiError(404, MEETING_NOT_FOUND);
  return meeting;
}

/**
 * Passes no version tag on, so a change that depends on current values belongs in the function
 * form, which is given the current record, rather than in values read earlier.
 */
export function updateMeeting(
  plane: ControlPlane,
  owner: Owner,
  id: string,
  change: RecordChange<MeetingFields> | ((current: StoredMeeting) => RecordChange<MeetingFields>),
  { kind = "meeting.changed", stop }: Pick<MeetingChange, "kind" | "stop"> = {},
): StoredMeeting {
  // Called only for its ownership check, which has to throw before anything is written.
  getMeeting(plane, owner, id);
  // Without a stop the payload has no such key at all, rather than an undefined one.
  const payload = { kind, ...(stop && { stop }) };
  return meetingTable.update(
    plane,
    owner,
    { id, tag: null, eventType: MEETING_CHANGED_EVENT, payload },
    change,
  );
}

/**
 * Contents aren't deleted here: the triggers on meetings do that as the row goes, and keep its id
 * in deleted_meetings.
 */
export function removeMeeting(plane: ControlPlane, owner: Owner, id: string): void {
  getMeeting(plane, owner, id);
  const payload = { kind: "meeting.deleted" };
  meetingTable.remove(plane, owner, { id, tag: null, eventType: MEETING_CHANGED_EVENT, payload });
}

/** Tells the owner of something that no record holds, such as words that may still change. */
export function announceMeeting(
  plane: ControlPlane,
  meeting: StoredMeeting,
  kind: MeetingChange["kind"],
): void {
  // The meeting's actorId becomes the event's target, which keeps the announcement to its owner.
  // The version is the one the record already has, since nothing is written.
  const {
    tenantId,
    workspaceId,
    actorId: targetUserId,
    id: aggregateId,
    version: aggregateVersion,
  } = meeting;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: "meeting",
      aggregateId,
      aggregateVersion,
      eventType: MEETING_CHANGED_EVENT,
      payload: { kind },
    },
  );
}

export const pageMeetings = meetingTable.pageByNumber;

/** Of all workspaces, for what the control plane does by itself. */
export const meetingsInState = (
  { sql }: ControlPlane,
  ...states: MeetingFields["captureState"][]
): StoredMeeting[] =>
  sql.all`SELECT data FROM meetings WHERE data ->> '$.captureState' IN (SELECT value FROM json_each(${JSON.stringify(states)}))`.map(
    (row) => JSON.parse(row["data"] as string) as StoredMeeting,
  );

/** How much sound the server has for good. */
export const soundOf = (plane: ControlPlane, { id, sound }: StoredMeeting): StoredSound =>
  sound ?? plane.service(meetingSounds).of(id).stored;

/** A recording that is over: its sound no longer grows. */
export const stopped = (plane: ControlPlane, meeting: StoredMeeting): Partial<MeetingFields> => ({
  captureState: "STOPPED",
  requestedStop: null,
  endedAt: new Date(plane.now()).toISOString(),
  sound: soundOf(plane, meeting),
});

/** When it was, as its owner's clock says: the server's may be elsewhere. */
export const timeOf = (
  plane: ControlPlane,
  owner: Pick<WorkspaceCaller, "workspaceId" | "actorId">,
  locale: Locale,
  time: Date,
  dateStyle: "medium" | "long",
): string => {
  // Even the date depends on the zone: 23:30 UTC on 4 May is 01:30 on 5 May for a member in
  // Berlin.
  const timeZone = plane.service(memberTimeZone)(owner);
  return new Intl.DateTimeFormat(locale, { dateStyle, timeStyle: "short", timeZone }).format(time);
};

/**
 * Rounds down to whole milliseconds. If the rate were 16000, 24007 samples would be 1500.4375 ms
 * and give 1500.
 */
export const toMs = (samples: number): number => Math.floor((samples * 1000) / MEETING_SAMPLE_RATE);

/** What the caller's workspace lacks for a transcript, and for minutes and answers. */
export function missingRequirements(plane: ControlPlane, caller: WorkspaceCaller): MeetingRequirement[] {
  const missing: MeetingRequirement[] = [];
  // One speech offering that the caller may use is enough.
  if (!listSpeechOfferings(plane, caller).some((each) => mayUse(each, caller))) missing.push("speech");
  try {
    // The result isn't needed, only whether this throws: an ApiError counts as a missing model,
    // while any other failure is passed on instead of being mistaken for one.
    resolvePurpose(plane, caller, "WORKSPACE_UTILITY");
  } catch (failure) {
    if (!(failure instanceof ApiError)) throw failure;
    missing.push("model");
  }
  return missing;
}

/**
 * The order of the checks decides. A failure wins over everything, then comes a workspace without
 * speech, then the state of the recording. A stopped meeting with 48000 samples, of which 32000
 * are transcribed, is FINALIZING, and COMPLETED once 48000 are reached; one without any sound is
 * COMPLETED at once, as 0 >= 0.
 */
function analysisStateOf(
  { captureState, transcribedSamples, transcriptFailure, utteranceCount }: StoredMeeting,
  samples: number,
  missing: readonly MeetingRequirement[],
): Meeting["analysisState"] {
  if (transcriptFailure) return "FAILED";
  // No transcript is to be expected. Where utterances exist already, the meeting keeps a state
  // even if the workspace has lost its speech offering since.
  if (missing.includes("speech") && utteranceCount === 0) return undefined;
  // Any state other than STOPPED and STOPPING counts as RUNNING.
  if (captureState !== "STOPPED") return captureState === "STOPPING" ? "FINALIZING" : "RUNNING";
  return transcribedSamples >= samples ? "COMPLETED" : "FINALIZING";
}

/**
 * Takes missing from outside, so one answer of missingRequirements can serve a whole list of
 * meetings. The record's version goes out as eventSeq, the same number that announceMeeting puts
 * on its events.
 */
export function toMeeting(
  plane: ControlPlane,
  stored: StoredMeeting,
  missing: readonly MeetingRequirement[],
): Meeting {
  const { lastSeq, samples } = soundOf(plane, stored);
  const analysisState = analysisStateOf(stored, samples, missing);
  // Minutes without a state of their own are WAITING, unless there is no model to write them or no
  // transcript to write them from.
  const minutesState =
    stored.minutesState ?? (missing.includes("model") || !analysisState ? undefined : "WAITING");
  // A failed transcript hides a failure of the minutes, since only one code is sent.
  const failureCode = stored.transcriptFailure ?? stored.minutesFailure;
  // Of these only stopSeq is tested by type below, because 0 is a valid number there and a plain
  // truth test would drop it.
  const { stopSeq, requestedStop, endedAt, previewText, previewKind, location } = stored;
  return {
    id: stored.id,
    epoch: stored.epoch,
    captureState: stored.captureState,
    lastCommittedSeq: lastSeq,
    samples,
    eventSeq: stored.version,
    ...(typeof stopSeq === "number" && { stopSeq }),
    ...(requestedStop && { requestedStop }),
    title: stored.title,
    locale: stored.locale,
    createdAt: stored.createdAt,
    updatedAt: stored.updatedAt,
    ...(endedAt !== undefined && { endedAt }),
    durationMs: toMs(samples),
    ...(analysisState && { analysisState }),
    ...(minutesState && { minutesState }),
    ...(failureCode && { failureCode }),
    missing,
    utteranceCount: stored.utteranceCount,
    noteCount: stored.noteCount,
    ...(previewText && { previewText, previewKind: previewKind ?? "TRANSCRIPT" }),
    resultVersion: stored.resultVersion,
    ...(location && { location }),
  };
}

/**
 * The bound is exclusive: after 40 with limit 20 gives up to twenty utterances from 41 on, and the
 * default starts at 1. A limit of -1 means no limit to SQLite.
 */
export const utterancesOf = (
  { sql }: ControlPlane,
  meetingId: string,
  after = 0,
  limit = -1,
): MeetingUtterance[] =>
  sql.all`SELECT data FROM meeting_utterances WHERE meeting_id = ${meetingId} AND seq > ${after} ORDER BY seq LIMIT ${limit}`.map(
    (row) => JSON.parse(row["data"] as string) as MeetingUtterance,
  );

/**
 * Expects a whole row of meeting_notes, where created_at is in milliseconds since the epoch.
 */
export const toNote = (row: Record<string, unknown>): MeetingNote => ({
  id: row["id"] as string,
  text: row["text"] as string,
  atMs: row["at_ms"] as number,
  createdAt: new Date(row["created_at"] as number).toISOString(),
});

/** In the order of the recording: those that had waited for a connection arrive in any. */
export const selectNotes = (meetingId: string) =>
  fragment`SELECT * FROM meeting_notes WHERE meeting_id = ${meetingId} ORDER BY at_ms, position`;

/**
 * Runs the query that selectNotes only builds. Notes at the same moment of the recording follow in
 * the order they were stored.
 */
export const notesOf = (plane: ControlPlane, meetingId: string): MeetingNote[] =>
  allRows(plane, selectNotes(meetingId)).map(toNote);

/** Checks no access: for addresses that the server itself has signed. */
export const findMeeting = ({ sql }: ControlPlane, id: string): StoredMeeting | undefined => {
  // Gives undefined for an unknown id, where getMeeting throws.
  const row = sql.get`SELECT data FROM meetings WHERE id = ${id}`;
  return row && (JSON.parse(row["data"] as string) as StoredMeeting);
};
