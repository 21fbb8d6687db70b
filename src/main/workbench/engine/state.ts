import type { MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import type { StopNotice } from "@corvane/client-sdk/transcript/statusNotices.ts";
import type { ParticipantTarget } from "@corvane/client-sdk/workbench/mentions.ts";
import type { WorkbenchUiRequestBroker } from "@corvane/client-sdk/workbench/ui.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchMessageAttachment } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgenticCliPort } from "../../agentRuntime/agenticCli.ts";
import type { AgentSessionHandle } from "../../agentRuntime/agentSession.ts";
import type { DirectoryAuthorizer } from "../../directories/authorizer.ts";
import type {
  DigitalEmployeeMemoryConsolidationRequest,
  WorkbenchMediaAnalysisTool,
  WorkbenchPorts,
  WorkbenchRequest,
  WorkbenchSpeechTool,
  WorkbenchStopTimeouts,
} from "../ports.ts";
import type { ChangeFeed } from "../records/changeFeed.ts";
import { appendSession, type StateUpdate } from "../records/history.ts";
import type { LiveSession, SessionHead } from "../records/liveSession.ts";
import type { SessionRecords, SessionRef } from "../records/sessionRecords.ts";
import type { OpenMessage } from "../turns/openMessages.ts";
import type { TIMED_OUT } from "../turns/outcome.ts";
import type { WorkbenchSessionStore } from "../sessionStore.ts";
import type { WorkbenchUserMessageEchoFilter } from "../userMessageEchoFilter.ts";
import type { EventStream } from "./eventStream.ts";

export type WorkbenchDirectories = Pick<
  DirectoryAuthorizer,
  "authorizeDirectory" | "approve" | "forgetProject"
>;

/**
 * What the modules of the workbench share. There are no locks: whoever needs exclusive use of a session
 * claims it in these registries before the first `await`. All maps are keyed by session id.
 */
export interface WorkbenchEngine {
  readonly cli: AgenticCliPort;
  readonly directories: WorkbenchDirectories;
  readonly sessions: WorkbenchSessionStore;
  readonly now: () => number;
  readonly createId: () => string;
  readonly stopTimeouts: WorkbenchStopTimeouts;
  readonly ports: WorkbenchPorts;
  readonly records: SessionRecords;
  readonly changes: ChangeFeed;
  readonly opening: Map<string, WorkbenchOpening>;
  readonly active: Map<string, WorkbenchResidentSession>;
  /** First in, first out; each has a queued message of the same id in the record. */
  readonly queuedSubmissions: Map<string, WorkbenchQueuedSubmission[]>;
  /** Sessions whose queue is being drained. */
  readonly queuedSubmissionTasks: Set<string>;
  readonly followupAborts: Map<string, Set<AbortController>>;
  readonly followupDispatches: Map<string, Promise<void>>;
  readonly uiRequests: Map<string, WorkbenchUiRequestBroker>;
  /** By source sequence. Each waits for its writer's yes, and from then on for its success. */
  readonly memoryConsolidations: Map<string, Map<number, MemoryConsolidation>>;
  /** Run submission, for the queue and the follow-ups, which it calls in turn. */
  readonly submit: (submission: WorkbenchResubmission) => Promise<StoredWorkbenchSession>;
  quitting: boolean;
  quitTask?: Promise<void>;
}

export interface MemoryConsolidation {
  readonly offer: MemoryOffer;
  readonly turn: Omit<DigitalEmployeeMemoryConsolidationRequest, "text">;
  /** What its writer shares. Nothing leaves this computer before. */
  shared?: string;
  isInFlight: boolean;
}

export interface WorkbenchResubmission {
  readonly request: WorkbenchRequest;
  /** The history entry that already holds this message. */
  readonly reusedUserMessageSequence?: number;
  /** The message in the session's queue that this one was. */
  readonly queuedMessageId?: string;
}

export interface WorkbenchQueuedSubmission extends WorkbenchResubmission {
  readonly id: string;
}

/** A submission that is being decided or opened. */
export interface WorkbenchOpening {
  readonly abort: () => void;
  /** Resolves when the submission has ended, whatever its outcome. */
  readonly done: Promise<void>;
  readonly workspaceId: string;
  readonly ownerScope?: WorkbenchOwnerScope;
  targets: readonly ParticipantTarget[];
  /** By another client; its sender then learns of that, wherever the submission has got to. */
  isTakenOver?: boolean;
}

export type EventOutcome = { readonly ok: true } | { readonly ok: false; readonly cause: unknown };

export type InboxSession = Pick<
  SessionHead,
  "id" | "workspaceId" | "ownerScope" | "title" | "titleStatus" | "experience"
>;

/** An open runtime session, kept between the turns of a conversation. */
export interface WorkbenchResidentSession {
  readonly session: SessionRef;
  readonly loginSessionId?: string;
  readonly handle: AgentSessionHandle;
  readonly permissions: Map<string, WorkbenchPermissionRequest>;
  readonly userMessageEchoes: WorkbenchUserMessageEchoFilter;
  readonly openMessages: Set<OpenMessage>;
  /** By attachment id; those of earlier turns stay usable. */
  readonly mediaTools: Map<string, WorkbenchMediaAnalysisTool>;
  readonly speechTools: Map<string, WorkbenchSpeechTool>;
  readonly attachmentContextAborts: Set<AbortController>;
  /** The tail of the approval-policy updates; never rejects. */
  approvalUpdate?: Promise<void>;

  // The event pump, one for the life of the runtime session.
  readonly progressWaiters: (() => void)[];
  updatesConsumed: number;
  eventPump?: Promise<void>;
  eventOutcome?: EventOutcome;

  // The current turn.
  stream: EventStream;
  turnInProgress: boolean;
  /** Nobody is asked in it, until somebody writes into it. */
  isUnattended?: boolean;
  turnStartedAt: number;
  turnTargets: readonly ParticipantTarget[];
  /** Resolves when the turn has ended or the resident is released; never rejects. */
  execution?: Promise<void>;
  /** The `execution` of a turn whose final state is decided: nothing can stop or steer it any more. */
  finishing?: Promise<void>;
  submittedUserMessageSequence?: number;
  /** The user's attachments, until the runtime has echoed their message. */
  pendingAttachments?: readonly WorkbenchMessageAttachment[];
  assistantChannel?: "WEIXIN";
  /** Present when the turn reports inbox events. */
  inboxSession?: InboxSession;
  /** Permission request id to inbox event key. */
  readonly inboxPermissions: Map<string, string>;
  /** Rejects when the turn may not go on, with the reason that the user is told. */
  readonly ruledOut: PromiseWithResolvers<never>;
  stopRequested: boolean;
  userStopRequested: boolean;
  /** Why the turn is ended for good, unless its user does that. */
  stopNotice?: StopNotice | typeof TIMED_OUT;
  pauseRequested: boolean;

  // The end.
  closing: boolean;
  closeTask?: Promise<void>;
  /** The pump and the turn must no longer touch the session. */
  detached: boolean;
  /** Resolved when it leaves `active`. */
  readonly released: PromiseWithResolvers<void>;
}

export const sessionRunning = () => new Error("WORKBENCH_SESSION_RUNNING");
export const sessionNotRunning = () => new Error("WORKBENCH_SESSION_NOT_RUNNING");

export function requireAcceptingSessions(engine: WorkbenchEngine, signal?: AbortSignal): void {
  if (engine.quitting || signal?.aborted) throw new Error("WORKBENCH_SHUTTING_DOWN");
}

export const isActive = (engine: WorkbenchEngine, resident: WorkbenchResidentSession): boolean =>
  engine.active.get(resident.session.id) === resident;

export const hasTurn = ({ turnInProgress, execution }: WorkbenchResidentSession): boolean =>
  turnInProgress || execution !== undefined;

export const isBusy = (resident: WorkbenchResidentSession): boolean =>
  hasTurn(resident) || resident.stopRequested;

/** Whether the agent is working on a turn that can still take a message or a control. */
export const isTurnOpen = (resident: WorkbenchResidentSession): boolean =>
  resident.execution !== undefined && !resident.finishing && !resident.stopRequested;

/** Whether this process is working on the session, or is about to. */
export function isExecutingLocally(engine: WorkbenchEngine, sessionId: string): boolean {
  const resident = engine.active.get(sessionId);
  return (
    engine.opening.has(sessionId) ||
    engine.queuedSubmissionTasks.has(sessionId) ||
    (!!resident && isBusy(resident))
  );
}

export async function runningConversations(engine: WorkbenchEngine): Promise<readonly string[]> {
  const ids = new Set([...engine.opening.keys(), ...engine.active.keys()]);
  const running = [...ids].filter((id) => isExecutingLocally(engine, id));
  const heads = await Promise.all(running.map((id) => engine.records.loadSummary(id).catch(() => undefined)));
  return heads.map((head) => head?.title ?? head?.prompt.slice(0, 100) ?? "");
}

/** Sets a session's state and appends a status or error entry. */
export const update = (
  engine: WorkbenchEngine,
  session: SessionRef,
  next: StateUpdate,
): Promise<LiveSession> =>
  engine.records.mutate(session, (latest) => appendSession(latest, next, engine.now()));
