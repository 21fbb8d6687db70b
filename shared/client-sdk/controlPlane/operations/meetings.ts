/*
 * Describes the HTTP operations on a workspace's meetings as one table of typed descriptors, from
 * starting a recording to exporting its results. Each entry joins a method and path template with
 * its parameter names, a body schema where one is sent and, for most, a response type. The calls
 * that steer a recording share one control body, which repeats the capture key given at creation.
 * Reading, notes, questions, minutes and places need only the ids in the path. Response types are
 * bare type arguments, so no schema for checking a response at run time is given here.
 */
import * as z from "zod/mini";
import type { FilePreviewResponse } from "../../files/previewGrant.ts";
import {
  meetingLocale,
  STOP_REQUESTS,
  type Meeting,
  type MeetingArtifact,
  type MeetingCapabilities,
  type MeetingLocation,
  type MeetingMinutes,
  type MeetingNote,
  type MeetingNotePage,
  type MeetingPage,
  type MeetingQuestion,
  type MeetingTranscript,
} from "../../meetings/records.ts";
import { boundedString, count, line, multiline, timestamp, uuid } from "../../validation/schemas.ts";
import { body, header, idempotencyKey, operation } from "../operation.ts";

/**
 * The braces have no dollar sign, so they stay in the string as placeholders. Only the constants
 * are interpolated: MEETING becomes
 * "/v2/tenants/{tenantId}/workspaces/{workspaceId}/meetings/{meetingId}".
 */
const WORKSPACE = "/v2/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * Without "as const" the interpolated template would widen to string, and the placeholders would
 * be lost to the type checker.
 */
export const MEETINGS_PATH = `${WORKSPACE}/meetings` as const;
export const MEETING_PLACES_PATH = `${WORKSPACE}/meeting-places` as const;
const MEETING = `${MEETINGS_PATH}/{meetingId}` as const;
/**
 * Kept as a tuple of literal names, so that spreading it into an operation passes "tenantId" and
 * "workspaceId" and not just some strings. The names must match the placeholders in the path.
 */
const workspace = ["tenantId", "workspaceId"] as const;
const meeting = [...workspace, "meetingId"] as const;

/** The live connection of a recording: see `meetings/liveProtocol.ts`. */
export const MEETING_LIVE_PATH = "/v2/meetings/live/ws";

/**
 * Both ends are included: coordinate(90) accepts -90 and 90 and refuses 90.5.
 */
const coordinate = (limit: number) => z.number().check(z.gte(-limit), z.lte(limit));

/**
 * Only the name is required, so a place can be recorded without an address or a position. An
 * operation that clears the place wraps this schema in z.nullable, as setMeetingLocationV2 does.
 */
export const meetingLocationSchema = z.lazy(() =>
  z.object({
    name: line(200),
    address: z.optional(line(400)),
    latitude: z.optional(coordinate(90)),
    longitude: z.optional(coordinate(180)),
  }),
);

/** Whoever has the key may go on with the recording: it never leaves the computer that began it. */
const captureKey = z.lazy(() => uuid);

/**
 * The body of connect, resume, pause, finish, interrupt and the live ticket. A change here changes
 * all six calls at once. lastSeq may be -1 but not -2, so a caller that numbers from 0 can still
 * say that it has no sequence yet.
 */
const control = z.lazy(() => z.object({ captureKey, epoch: count, lastSeq: z.int().check(z.gte(-1)) }));

/**
 * Inferred from the schema, so that the type callers fill in can't drift from what is checked.
 */
export type CaptureControlBody = z.infer<typeof control>;

/**
 * An idempotency key is declared where a meeting, note or question is created and where a
 * recording changes state, so that a repeated request can be recognised. The live ticket, the stop
 * request and the new analysis have none. Names that don't occur in the path template, such as
 * "page" or "after", are further parameters of the request. Inline bodies are wrapped in z.lazy,
 * which puts off building a schema until it is first used.
 */
export const meetingOperations = {
  getMeetingCapabilitiesV2: operation(
    `GET ${MEETINGS_PATH}/capabilities`,
    ...workspace,
  ).returns<MeetingCapabilities>(),
  listMeetingsV2: operation(
    `GET ${MEETINGS_PATH}`,
    ...workspace,
    "page",
    "pageSize",
    "q",
  ).returns<MeetingPage>(),
  getMeetingV2: operation(`GET ${MEETING}`, ...meeting).returns<Meeting>(),
  renameMeetingV2: operation(
    `PATCH ${MEETING}`,
    ...meeting,
    body(z.lazy(() => z.object({ title: line(200) }))),
  ).returns<Meeting>(),
  deleteMeetingV2: operation(`DELETE ${MEETING}`, ...meeting),

  createMeetingV2: operation(
    `POST ${MEETINGS_PATH}`,
    ...workspace,
    idempotencyKey,
    body(
      z.lazy(() =>
        z.object({
          captureKey,
          mode: z.literal("LIVE"),
          locale: meetingLocale,
          startedAt: z.optional(timestamp),
        }),
      ),
    ),
  ).returns<Meeting>(),
  connectMeetingV2: operation(
    `POST ${MEETING}/connect`,
    ...meeting,
    idempotencyKey,
    body(control),
  ).returns<Meeting>(),
  resumeMeetingV2: operation(
    `POST ${MEETING}/resume`,
    ...meeting,
    idempotencyKey,
    body(control),
  ).returns<Meeting>(),
  pauseMeetingV2: operation(
    `POST ${MEETING}/pause`,
    ...meeting,
    idempotencyKey,
    body(control),
  ).returns<Meeting>(),
  finishMeetingV2: operation(
    `POST ${MEETING}/finish`,
    ...meeting,
    idempotencyKey,
    body(control),
  ).returns<Meeting>(),
  interruptMeetingV2: operation(
    `POST ${MEETING}/interrupt`,
    ...meeting,
    idempotencyKey,
    body(control),
  ).returns<Meeting>(),
  issueMeetingTicketV2: operation(`POST ${MEETING}/live-ticket`, ...meeting, body(control)).returns<{
    /**
     * Asked for with the same capture key, epoch and lastSeq as the control calls, and returned
     * alone, without the meeting's record.
     */
    readonly ticket: string;
  }>(),
  /** Asks the computer that records to pause or finish. */
  requestMeetingStopV2: operation(
    `POST ${MEETING}/stop-request`,
    ...meeting,
    body(z.lazy(() => z.object({ stop: z.enum(STOP_REQUESTS) }))),
  ).returns<Meeting>(),

  getMeetingAudioV2: operation(`GET ${MEETING}/audio`, ...meeting, header<string | undefined>("Range")),
  getMeetingTranscriptV2: operation(
    `GET ${MEETING}/transcript`,
    ...meeting,
    "after",
    "limit",
  ).returns<MeetingTranscript>(),
  nameMeetingSpeakerV2: operation(
    `PUT ${MEETING}/speakers/{speakerId}`,
    ...meeting,
    "speakerId",
    body(z.lazy(() => z.object({ label: line(80) }))),
  ),
  getMeetingMinutesV2: operation(`GET ${MEETING}/minutes`, ...meeting).returns<MeetingMinutes>(),
  /** Writes the transcript and the minutes again, as after a failure or once a model has been set up. */
  analyzeMeetingV2: operation(`POST ${MEETING}/analysis`, ...meeting).returns<Meeting>(),

  listMeetingNotesV2: operation(
    `GET ${MEETING}/notes`,
    ...meeting,
    "page",
    "pageSize",
  ).returns<MeetingNotePage>(),
  addMeetingNoteV2: operation(
    `POST ${MEETING}/notes`,
    ...meeting,
    idempotencyKey,
    body(z.lazy(() => z.object({ text: multiline(4000, 1), atMs: count }))),
  ).returns<MeetingNote>(),
  deleteMeetingNoteV2: operation(`DELETE ${MEETING}/notes/{noteId}`, ...meeting, "noteId"),

  listMeetingQuestionsV2: operation(`GET ${MEETING}/questions`, ...meeting).returns<{
    /**
     * The list takes no page or size, unlike the notes. Since an answer comes after the call that
     * asks, an item read here early may differ when it is read again.
     */
    readonly items: readonly MeetingQuestion[];
  }>(),
  /** The answer comes later: the question changes. */
  askMeetingV2: operation(
    `POST ${MEETING}/questions`,
    ...meeting,
    idempotencyKey,
    body(z.lazy(() => z.object({ question: multiline(2000, 1) }))),
  ).returns<MeetingQuestion>(),

  exportMeetingV2: operation(
    `GET ${MEETING}/exports/{kind}`,
    ...meeting,
    "kind",
    "resultVersion",
  ).returns<MeetingArtifact>(),
  previewMeetingV2: operation(
    `GET ${MEETING}/previews/{kind}`,
    ...meeting,
    "kind",
    "resultVersion",
  ).returns<FilePreviewResponse>(),
  getMeetingArtifactV2: operation(
    `GET ${MEETING}/artifacts/{kind}`,
    ...meeting,
    "kind",
    "resultVersion",
  ).returns<MeetingArtifact>(),

  setMeetingLocationV2: operation(
    `PUT ${MEETING}/location`,
    ...meeting,
    body(z.lazy(() => z.object({ location: z.nullable(meetingLocationSchema) }))),
  ).returns<Meeting>(),
  /** Places of the member's earlier meetings: those near a position, or those that match a text. */
  listMeetingPlacesV2: operation(
    `GET ${MEETING_PLACES_PATH}`,
    ...workspace,
    "latitude",
    "longitude",
    "q",
  ).returns<{ readonly locations: readonly MeetingLocation[] }>(),
};

/**
 * Checks a search text by itself. The operations above name "q" without a schema, so the length
 * limit holds only where this one is applied.
 */
export const meetingQuery = z.lazy(() => boundedString(200));
