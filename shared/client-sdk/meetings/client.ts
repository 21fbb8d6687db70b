import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";
import { isOneOf, valueAt } from "../validation/values.ts";
import type { MeetingAction, MeetingAnswers, MeetingCommand, MeetingCommandOf } from "./commands.ts";
import {
  STOP_REQUESTS,
  type MeetingLocation,
  type MeetingPosition,
  type MeetingStopRequest,
} from "./records.ts";

/** The event by which the control plane says that a meeting has changed, with the meeting as its aggregate. */
export const MEETING_CHANGED_EVENT = "MeetingChanged";

export const MEETING_CHANGES = [
  "meeting.changed",
  "meeting.deleted",
  "note.created",
  "note.deleted",
  "question.changed",
  "transcript.changed",
  "capture.stop.requested",
] as const;

/** Without a meeting, everything is to be read again. */
export interface MeetingChange {
  readonly kind?: (typeof MEETING_CHANGES)[number];
  readonly meetingId?: string;
  /** Set with "capture.stop.requested". */
  readonly stop?: MeetingStopRequest;
}

/** Undefined for an event that is not about the workspace's meetings. */
export function meetingChange(event: EventEnvelopeV1, workspaceId: string): MeetingChange | undefined {
  const { eventType, aggregateId, payload } = event;
  if (eventType !== MEETING_CHANGED_EVENT || valueAt(payload, "workspaceId") !== workspaceId)
    return undefined;
  const [kind, stop] = [valueAt(payload, "kind"), valueAt(payload, "stop")];
  return {
    meetingId: aggregateId,
    kind: isOneOf(kind, MEETING_CHANGES) ? kind : "meeting.changed",
    ...(isOneOf(stop, STOP_REQUESTS) && { stop }),
  };
}

type Unsubscribe = () => void;

async function withSignal<Value>(answer: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  signal?.throwIfAborted();
  if (!signal) return answer;
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  signal.addEventListener("abort", abort);
  return Promise.race([answer, aborted.promise]).finally(() => signal.removeEventListener("abort", abort));
}

/** The meetings API as the screens use it. Calls with a signal reject as soon as it aborts. */
export function createMeetingClient(
  transport: (command: MeetingCommand) => Promise<unknown>,
  audioUrl: (meetingId: string) => string,
  downloadAudio: (meetingId: string, filename: string) => Promise<boolean>,
  subscribe: (receiver: (change: MeetingChange) => void) => Unsubscribe,
  cacheKey: string,
) {
  const ask = <Action extends MeetingAction>(
    command: MeetingCommandOf<Action>,
    signal?: AbortSignal,
  ): Promise<MeetingAnswers[Action]> =>
    withSignal(transport(command) as Promise<MeetingAnswers[Action]>, signal);
  const newKey = () => crypto.randomUUID();

  return {
    cacheKey,
    audioUrl,
    downloadAudio,
    subscribeChanges: subscribe,
    capabilities: (signal?: AbortSignal) => ask<"capabilities">({ action: "capabilities" }, signal),
    list: (
      query: { readonly page: number; readonly pageSize: number; readonly q?: string },
      signal?: AbortSignal,
    ) => ask<"list">({ action: "list", ...query }, signal),
    read: (id: string, signal?: AbortSignal) => ask<"read">({ action: "read", id }, signal),
    rename: (id: string, title: string) => ask<"rename">({ action: "rename", id, title }),
    delete: (id: string) => ask<"delete">({ action: "delete", id }),
    requestStop: (id: string, stop: MeetingStopRequest) =>
      ask<"requestStop">({ action: "requestStop", id, stop }),
    transcript: (id: string, after?: number, signal?: AbortSignal) =>
      ask<"transcript">({ action: "transcript", id, ...(after !== undefined && { after }) }, signal),
    nameSpeaker: (id: string, speakerId: string, label: string) =>
      ask<"nameSpeaker">({ action: "nameSpeaker", id, speakerId, label }),
    minutes: (id: string, signal?: AbortSignal) => ask<"minutes">({ action: "minutes", id }, signal),
    analyze: (id: string) => ask<"analyze">({ action: "analyze", id }),
    notes: (id: string, page: number, pageSize: number, signal?: AbortSignal) =>
      ask<"notes">({ action: "notes", id, page, pageSize }, signal),
    /** Pass the key again when sending the same note again. */
    addNote: (id: string, text: string, atMs: number, key: string = newKey()) =>
      ask<"addNote">({ action: "addNote", id, key, text, atMs }),
    deleteNote: (id: string, noteId: string) => ask<"deleteNote">({ action: "deleteNote", id, noteId }),
    questions: (id: string, signal?: AbortSignal) => ask<"questions">({ action: "questions", id }, signal),
    /** The answer comes with a "question.changed". */
    ask: (id: string, question: string, key: string = newKey()) =>
      ask<"ask">({ action: "ask", id, key, question }),
    artifact: (id: string, resultVersion: number, kind: "image-preview") =>
      ask<"artifact">({ action: "artifact", id, resultVersion, kind }),
    preview: (id: string, resultVersion: number, kind: MeetingCommandOf<"preview">["kind"]) =>
      ask<"preview">({ action: "preview", id, resultVersion, kind }),
    setLocation: (id: string, location: MeetingLocation | null) =>
      ask<"setLocation">({ action: "setLocation", id, location }),
    nearbyLocations: async (id: string, { latitude, longitude }: MeetingPosition, signal?: AbortSignal) =>
      (await ask<"nearbyLocations">({ action: "nearbyLocations", id, latitude, longitude }, signal))
        .locations,
    suggestLocations: async (id: string, keyword: string, signal?: AbortSignal) =>
      (await ask<"suggestLocations">({ action: "suggestLocations", id, keyword }, signal)).locations,
  };
}

export type MeetingClient = ReturnType<typeof createMeetingClient>;
