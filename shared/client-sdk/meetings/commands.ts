import * as z from "zod/mini";
import type { Operation } from "../controlPlane/operation.ts";
import {
  MEETING_PLACES_PATH,
  meetingLocationSchema,
  meetingOperations as operations,
  meetingQuery,
  MEETINGS_PATH,
} from "../controlPlane/operations/meetings.ts";
import type { DocumentPreview } from "../files/previewGrant.ts";
import { parse } from "../validation/parse.ts";
import { count, integer, line, multiline, uuid } from "../validation/schemas.ts";
import {
  MEETING_EXPORT_KINDS,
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
} from "./records.ts";

/** What pages ask of the meetings API. The host adds the workspace and the token. */

const id = uuid;
const kind = z.lazy(() => z.enum(MEETING_EXPORT_KINDS));
const key = uuid;
const pageNumber = integer(1, 1_000_000);

const commandSchema = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.strictObject({ action: z.literal("capabilities") }),
    z.strictObject({
      action: z.literal("list"),
      page: pageNumber,
      pageSize: integer(1, 100),
      q: z.optional(meetingQuery),
    }),
    z.strictObject({ action: z.literal("read"), id }),
    z.strictObject({ action: z.literal("rename"), id, title: line(200) }),
    z.strictObject({ action: z.literal("delete"), id }),
    z.strictObject({ action: z.literal("requestStop"), id, stop: z.enum(STOP_REQUESTS) }),
    z.strictObject({
      action: z.literal("transcript"),
      id,
      after: z.optional(count),
      limit: z.optional(integer(1, 500)),
    }),
    z.strictObject({ action: z.literal("nameSpeaker"), id, speakerId: line(80), label: line(80) }),
    z.strictObject({ action: z.literal("minutes"), id }),
    z.strictObject({ action: z.literal("analyze"), id }),
    z.strictObject({ action: z.literal("notes"), id, page: pageNumber, pageSize: integer(1, 100) }),
    z.strictObject({ action: z.literal("addNote"), id, key, text: multiline(4000, 1), atMs: count }),
    z.strictObject({ action: z.literal("deleteNote"), id, noteId: uuid }),
    z.strictObject({ action: z.literal("questions"), id }),
    z.strictObject({ action: z.literal("ask"), id, key, question: multiline(2000, 1) }),
    z.strictObject({ action: z.literal("export"), id, resultVersion: count, kind }),
    z.strictObject({ action: z.literal("preview"), id, resultVersion: count, kind }),
    z.strictObject({
      action: z.literal("artifact"),
      id,
      resultVersion: count,
      kind: z.literal("image-preview"),
    }),
    z.strictObject({ action: z.literal("setLocation"), id, location: z.nullable(meetingLocationSchema) }),
    z.strictObject({
      action: z.literal("nearbyLocations"),
      id,
      latitude: z.number().check(z.gte(-90), z.lte(90)),
      longitude: z.number().check(z.gte(-180), z.lte(180)),
    }),
    z.strictObject({ action: z.literal("suggestLocations"), id, keyword: meetingQuery }),
  ]),
);

export type MeetingCommand = z.infer<typeof commandSchema>;
export type MeetingAction = MeetingCommand["action"];
export type MeetingCommandOf<Action extends MeetingAction> = Extract<MeetingCommand, { action: Action }>;

export interface MeetingAnswers {
  readonly capabilities: MeetingCapabilities;
  readonly list: MeetingPage;
  readonly read: Meeting;
  readonly rename: Meeting;
  readonly delete: void;
  readonly requestStop: Meeting;
  readonly transcript: MeetingTranscript;
  readonly nameSpeaker: void;
  readonly minutes: MeetingMinutes;
  readonly analyze: Meeting;
  readonly notes: MeetingNotePage;
  readonly addNote: MeetingNote;
  readonly deleteNote: void;
  readonly questions: { readonly items: readonly MeetingQuestion[] };
  readonly ask: MeetingQuestion;
  readonly export: MeetingArtifact;
  /** The host turns the server's grant into the document. */
  readonly preview: DocumentPreview;
  readonly artifact: MeetingArtifact;
  readonly setLocation: Meeting;
  readonly nearbyLocations: { readonly locations: readonly MeetingLocation[] };
  readonly suggestLocations: { readonly locations: readonly MeetingLocation[] };
}

/** Below the workspace. Most commands go to "meetings". */
export type MeetingResource = "meetings" | "meeting-places";

const RESOURCE_PATHS = { meetings: MEETINGS_PATH, "meeting-places": MEETING_PLACES_PATH } as const;

export interface MeetingRequest {
  readonly method: string;
  /** Below the resource's base path, with the query. */
  readonly path: string;
  readonly resource?: MeetingResource;
  readonly body?: string;
  readonly contentType?: string;
  /** Of the body, where the server checks it. */
  readonly sha256?: string;
  readonly idempotencyKey?: string;
}

/** The path of a workspace's meetings API. */
export const meetingBase = (
  tenantId: string,
  workspaceId: string,
  resource: MeetingResource = "meetings",
): string => fillPath(RESOURCE_PATHS[resource], { tenantId, workspaceId });

const fillPath = (path: string, values: Readonly<Record<string, unknown>>) =>
  path.replace(/\{(\w+)\}/g, (_placeholder, name: string) => encodeURIComponent(String(values[name])));

interface RequestParts {
  readonly path?: Readonly<Record<string, string>>;
  readonly query?: Readonly<Record<string, string | number | undefined>>;
  readonly body?: object;
  readonly key?: string;
}

function describe(operation: Operation, parts: RequestParts = {}): MeetingRequest {
  const resource = operation.path.startsWith(MEETING_PLACES_PATH) ? "meeting-places" : "meetings";
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parts.query ?? {}))
    if (value !== undefined && value !== "") query.set(name, String(value));
  const path = fillPath(operation.path.slice(RESOURCE_PATHS[resource].length), parts.path ?? {});
  return {
    method: operation.method,
    path: query.size === 0 ? path : `${path}?${query.toString()}`,
    ...(resource !== "meetings" && { resource }),
    ...(parts.body && { body: JSON.stringify(parts.body), contentType: "application/json" }),
    ...(parts.key !== undefined && { idempotencyKey: parts.key }),
  };
}

const requests: {
  readonly [Action in MeetingAction]: (command: MeetingCommandOf<Action>) => MeetingRequest;
} = {
  capabilities: () => describe(operations.getMeetingCapabilitiesV2),
  list: ({ page, pageSize, q }) => describe(operations.listMeetingsV2, { query: { page, pageSize, q } }),
  read: ({ id: meetingId }) => describe(operations.getMeetingV2, { path: { meetingId } }),
  rename: ({ id: meetingId, title }) =>
    describe(operations.renameMeetingV2, { path: { meetingId }, body: { title } }),
  delete: ({ id: meetingId }) => describe(operations.deleteMeetingV2, { path: { meetingId } }),
  requestStop: ({ id: meetingId, stop }) =>
    describe(operations.requestMeetingStopV2, { path: { meetingId }, body: { stop } }),
  transcript: ({ id: meetingId, after, limit }) =>
    describe(operations.getMeetingTranscriptV2, { path: { meetingId }, query: { after, limit } }),
  nameSpeaker: ({ id: meetingId, speakerId, label }) =>
    describe(operations.nameMeetingSpeakerV2, { path: { meetingId, speakerId }, body: { label } }),
  minutes: ({ id: meetingId }) => describe(operations.getMeetingMinutesV2, { path: { meetingId } }),
  analyze: ({ id: meetingId }) => describe(operations.analyzeMeetingV2, { path: { meetingId } }),
  notes: ({ id: meetingId, page, pageSize }) =>
    describe(operations.listMeetingNotesV2, { path: { meetingId }, query: { page, pageSize } }),
  addNote: ({ id: meetingId, key: idempotencyKey, text, atMs }) =>
    describe(operations.addMeetingNoteV2, { path: { meetingId }, body: { text, atMs }, key: idempotencyKey }),
  deleteNote: ({ id: meetingId, noteId }) =>
    describe(operations.deleteMeetingNoteV2, { path: { meetingId, noteId } }),
  questions: ({ id: meetingId }) => describe(operations.listMeetingQuestionsV2, { path: { meetingId } }),
  ask: ({ id: meetingId, key: idempotencyKey, question }) =>
    describe(operations.askMeetingV2, { path: { meetingId }, body: { question }, key: idempotencyKey }),
  export: ({ id: meetingId, ...command }) => documentRequest(operations.exportMeetingV2, meetingId, command),
  preview: ({ id: meetingId, ...command }) =>
    documentRequest(operations.previewMeetingV2, meetingId, command),
  artifact: ({ id: meetingId, ...command }) =>
    documentRequest(operations.getMeetingArtifactV2, meetingId, command),
  setLocation: ({ id: meetingId, location }) =>
    describe(operations.setMeetingLocationV2, { path: { meetingId }, body: { location } }),
  nearbyLocations: ({ latitude, longitude }) =>
    describe(operations.listMeetingPlacesV2, { query: { latitude, longitude } }),
  suggestLocations: ({ keyword }) => describe(operations.listMeetingPlacesV2, { query: { q: keyword } }),
};

const documentRequest = (
  operation: Operation,
  meetingId: string,
  command: { readonly kind: string; readonly resultVersion: number },
) =>
  describe(operation, {
    path: { meetingId, kind: command.kind },
    query: { resultVersion: command.resultVersion },
  });

/** Throws "MEETING_INPUT_INVALID" for anything that is no command. */
export function meetingRequest(command: unknown): MeetingRequest {
  const parsed = parse(commandSchema, command, "MEETING_INPUT_INVALID");
  return (requests[parsed.action] as (command: MeetingCommand) => MeetingRequest)(parsed);
}
