/*
 * Declares the requests that drive workflow recording: those for the recordings themselves, for
 * speech recognition and for the recorder's control state. Each entry lists its argument readers
 * in order, and `returns` only states the type of the answer. A recording is begun with `start`,
 * and the requests that feed, stop, analyse or discard it then name it by workspace and session.
 * Events and analyses have structured content, so they pass through readers of their own before
 * they count as typed.
 */
import {
  isWorkflowRecorderAnalysis,
  type WorkflowRecorderAnalysis,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type {
  WorkflowRecorderAnalysisEvidence,
  WorkflowRecorderSession,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import {
  argument,
  exposedAs,
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  sentAs,
  spread,
  text,
} from "../ipc/contract.ts";
import { readBytes, refusePayload } from "../ipc/payload.ts";
import {
  WORKFLOW_RECORDER_CONTROL_COMMANDS,
  WORKFLOW_RECORDER_CONTROL_PHASES,
  type WorkflowRecorderControlState,
  type WorkflowRecorderSpeechAvailability,
} from "./control.ts";
import { readWorkflowRecorderEvent } from "./eventPayload.ts";

/**
 * Both id fields are defined once, so the requests that use them agree on the name and on how it
 * is read.
 */
const workspaceId = text("workspaceId");
const sessionId = text("sessionId");
/** Always a copy, as the page may go on with its own. */
const bytes = sentAs(
  (values: ArrayLike<number>) => new Uint8Array(values),
  argument("bytes", (payload, key): Uint8Array => readBytes(payload, key)),
);

/**
 * The guard only narrows the type: a value that passes is handed on as the same object, with any
 * further members it carries. One that fails goes to `refusePayload` and doesn't become null.
 */
export const readWorkflowRecorderAnalysis = (value: unknown): WorkflowRecorderAnalysis =>
  isWorkflowRecorderAnalysis(value) ? value : refusePayload();

/** Each changes one recording and answers with it as it is then. */
export const workflowRecorderRequests = requestGroup("workflowRecorder", {
  /** At most 100, the last changed first. */
  list: request(workspaceId).returns<readonly WorkflowRecorderSession[]>(),
  start: request(
    workspaceId,
    spread(text("title"), text("objective"), flag("microphoneEnabled"), flag("speechRecognitionEnabled")),
  ).returns<WorkflowRecorderSession>(),
  /** `sequence` counts from 0. After a failure the same chunk is sent again. */
  appendChunk: request(workspaceId, sessionId, integer("sequence"), bytes).returns<WorkflowRecorderSession>(),
  /** `sequence` counts from 1. */
  appendFrame: request(
    workspaceId,
    sessionId,
    integer("sequence"),
    integer("timestampMs"),
    bytes,
  ).returns<WorkflowRecorderSession>(),
  appendEvent: request(
    workspaceId,
    sessionId,
    parsed("event", readWorkflowRecorderEvent),
  ).returns<WorkflowRecorderSession>(),
  pause: request(workspaceId, sessionId).returns<WorkflowRecorderSession>(),
  resume: request(workspaceId, sessionId).returns<WorkflowRecorderSession>(),
  stop: request(
    workspaceId,
    sessionId,
    integer("durationMs"),
    text("transcript"),
  ).returns<WorkflowRecorderSession>(),
  updateDetails: request(
    workspaceId,
    sessionId,
    text("title"),
    text("objective"),
    text("notes"),
    text("transcript"),
  ).returns<WorkflowRecorderSession>(),
  prepareAnalysis: request(
    workspaceId,
    sessionId,
    flag("includeFrames"),
  ).returns<WorkflowRecorderAnalysisEvidence>(),
  beginAnalysis: request(
    workspaceId,
    sessionId,
    text("workbenchSessionId"),
  ).returns<WorkflowRecorderSession>(),
  saveAnalysis: request(
    workspaceId,
    sessionId,
    parsed("analysis", readWorkflowRecorderAnalysis),
    text("rawResponse"),
  ).returns<WorkflowRecorderSession>(),
  failAnalysis: request(
    workspaceId,
    sessionId,
    text("failureCode"),
    optional(text("rawResponse")),
  ).returns<WorkflowRecorderSession>(),
  markPublished: request(workspaceId, sessionId, text("skillId")).returns<WorkflowRecorderSession>(),
  discard: request(workspaceId, sessionId),
});

/** Recognition on this computer; what it hears arrives as pushes. */
export const workflowRecorderSpeechRequests = exposedAs(
  "workflowRecorderSpeech",
  requestGroup(
    "workflowRecorder",
    {
      availability: request(text("language")).returns<WorkflowRecorderSpeechAvailability>(),
      start: request(sessionId, text("language")).returns<WorkflowRecorderSpeechAvailability>(),
      stop: request(sessionId),
    },
    "speech-",
  ),
);

/**
 * Only `open` names the workspace; `update` and `command` go by the session alone. An update has
 * to carry both the phase and the elapsed time, even if just one of them has changed, while the
 * error code may be left out. Callers of `snapshot` have to be ready for null.
 */
export const workflowRecorderControlRequests = requestGroup("workflowRecorderControl", {
  snapshot: request().as("state").returns<WorkflowRecorderControlState | null>(),
  open: request(spread(sessionId, workspaceId, integer("startedAt"))).returns<WorkflowRecorderControlState>(),
  /** Null for a recording that has no window, or no longer. */
  update: request(
    spread(
      sessionId,
      oneOf("phase", WORKFLOW_RECORDER_CONTROL_PHASES),
      integer("elapsedMs"),
      optional(text("errorCode")),
    ),
  ).returns<WorkflowRecorderControlState | null>(),
  command: request(sessionId, oneOf("command", WORKFLOW_RECORDER_CONTROL_COMMANDS)),
});
