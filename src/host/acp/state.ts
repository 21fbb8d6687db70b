import { randomUUID } from "node:crypto";
import { StringDecoder } from "node:string_decoder";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import type { PromptAttachment, PromptTurnContext } from "../../main/agentRuntime/agentSession.ts";
import type { AgentDelegate } from "../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../main/agentRuntime/executionHost.ts";
import type { CloudFile } from "../../main/agentRuntime/sessionUpdate.ts";
import type {
  AcpToolCall,
  AgentPermissionRequest,
  AvailableCommand,
  RuntimeCapabilities,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchApprovalPolicy, WorkbenchRunMode } from "@corvane/client-sdk/workbench/sessions.ts";
import type { EmployeeReplyGate } from "../../main/agents/employees/collaboration.ts";
import type { AgentRunContinuation } from "./delegation/continuations.ts";
import type { FinalAnswerEchoes } from "./delegation/projection.ts";
import { AcpEventQueue } from "./eventQueue.ts";
import { ACP_STARTUP_ATTEMPT_TIMEOUT_MS } from "./protocol.ts";
import type { AcpTransport } from "./connection/transport.ts";
import { CloudPromptEchoes } from "./turns/cloudPromptEchoes.ts";
import type { CoordinationLease } from "./turns/coordinationDelegates.ts";
import { defaultRuntimeCapabilities } from "./updates/capabilities.ts";

export interface AcpSessionOptions {
  readonly applicationVersion: string;
  readonly platform: NodeJS.Platform;
  /** The budget of all requests that open the session. */
  readonly startupAttemptTimeoutMs?: number;
  /** Whether a session that opens now would get the same settings. */
  readonly isAsSet?: () => Promise<boolean>;
}

/** A client request still awaiting the agent's response. */
export interface PendingRequest {
  readonly resolve: (result: unknown) => void;
  readonly reject: (failure: Error) => void;
  readonly timer: NodeJS.Timeout | undefined;
}

export interface OpenPermission {
  /** Without an option, nobody has decided. */
  readonly respond: (optionId: string | undefined) => void;
  readonly request: AgentPermissionRequest;
}

/**
 * What a request of the agent works on, which determines what may end it early: the end of its turn doesn't
 * end a run, and the agent takes back everything but what people see.
 */
export type RequestKind = "ui" | "file" | "run";

export interface ActiveRequest {
  readonly key: string;
  readonly kind: RequestKind | undefined;
  readonly controller: AbortController;
}

/** One prompt from its sending to its end. What is begun for a turn compares the record after waiting. */
export interface PreparedReplyGate {
  readonly gate: EmployeeReplyGate;
  readonly employeeId: string;
  /** What the employee last based an answer on. */
  evidence: string;
}

export interface AcpTurn {
  readonly id: string;
  readonly mode: WorkbenchRunMode;
  readonly promptLocale: string | undefined;
  /** What the workbench does for the agent. */
  context: PromptTurnContext;
  /** What the user has typed, message by message: each may order something. */
  readonly typed: { readonly text: string; readonly at: number }[];
  /** The user requested it explicitly. */
  readonly companionMemoryImportAuthorized: boolean;
  /** The agent has the prompt, and its response ends the turn. */
  isSent: boolean;
  /** Everybody whom the agent may pass work on to, and those among them whom the user named. */
  promptDelegates: readonly AgentDelegate[];
  promptPrimaryDelegates: readonly AgentDelegate[];
  promptAttachments: readonly PromptAttachment[];
  readonly promptCoordinationLeases: Set<CoordinationLease>;
  readonly finalAnswerEchoes: FinalAnswerEchoes;
  readonly replyEvaluationGates: Map<string, PreparedReplyGate>;
}

/** Everything that is known of one session; the functions of this folder work on it. */
export interface AcpSession {
  readonly child: AcpTransport;
  readonly agentExecutionHost: AgentExecutionHost | undefined;
  readonly options: AcpSessionOptions;
  /** In the time of `performance.now`, which nobody sets back. */
  readonly startupDeadlineMs: number;
  /** Ends the connection; the first failure counts. */
  readonly fail: (failure: Error) => void;
  readonly onEnded: () => unknown;

  readonly updates: AcpEventQueue;
  readonly pending: Map<string, PendingRequest>;
  nextRequestId: number;
  readonly stdoutDecoder: StringDecoder;
  readonly lines: LineSplitter;
  stderrTail: string;

  /** Empty until the agent has named it; updates may name it earlier than the response does. */
  sessionId: string;
  announcedSession: string;
  commands: readonly AvailableCommand[];
  capabilities: RuntimeCapabilities;
  dedicatedSteering: boolean;
  separateDisplayPrompt: boolean;
  supportsAssistantConversation: boolean;

  turn: AcpTurn | undefined;
  /** Rises with every cancel, so that a prompt that is still being prepared notices. */
  cancellations: number;
  cancelWatchdog: NodeJS.Timeout | undefined;
  approvalPolicy: WorkbenchApprovalPolicy;
  readonly permissions: Map<string, OpenPermission>;
  /** The files that the user gave the agent, by id, the latest at the end. */
  readonly sessionAuthorizedAttachments: Map<string, PromptAttachment>;
  readonly cloudPromptEchoes: CloudPromptEchoes;
  todayHomeTurnToken: string | undefined;
  ownsTodayHomeTurn: boolean;

  readonly toolCalls: Map<string, AcpToolCall>;
  readonly deliveredCloudFiles: Map<string, CloudFile>;
  readonly activeRequests: Set<ActiveRequest>;
  /** Requests of the agent that a turn doesn't end without. */
  readonly agentRunTasks: Set<Promise<void>>;
  /** By attempt id. */
  readonly agentRunContinuations: Map<string, AgentRunContinuation>;
  readonly personalSkillMaterializationScopeId: string;

  closing: boolean;
  failing: boolean;
  ended: boolean;
  readonly closed: PromiseWithResolvers<void>;
  terminationTask: Promise<void> | undefined;
  personalSkillCleanupTask: Promise<void> | undefined;
}

type Given = Pick<AcpSession, "child" | "agentExecutionHost" | "options" | "fail" | "onEnded">;

export function createAcpSession(given: Given): AcpSession {
  const { agentExecutionHost, options } = given;
  const budget = Math.max(1, options.startupAttemptTimeoutMs ?? ACP_STARTUP_ATTEMPT_TIMEOUT_MS);
  return {
    ...given,
    startupDeadlineMs: performance.now() + budget,
    updates: new AcpEventQueue(),
    pending: new Map(),
    nextRequestId: 1,
    stdoutDecoder: new StringDecoder("utf8"),
    lines: new LineSplitter(),
    stderrTail: "",
    sessionId: "",
    announcedSession: "",
    commands: [],
    capabilities: defaultRuntimeCapabilities,
    dedicatedSteering: false,
    separateDisplayPrompt: false,
    supportsAssistantConversation: false,
    turn: undefined,
    cancellations: 0,
    cancelWatchdog: undefined,
    approvalPolicy: "on-request",
    permissions: new Map(),
    sessionAuthorizedAttachments: new Map(),
    cloudPromptEchoes: new CloudPromptEchoes(),
    todayHomeTurnToken: agentExecutionHost?.todayHomeTurnToken,
    ownsTodayHomeTurn: false,
    toolCalls: new Map(),
    deliveredCloudFiles: new Map(),
    activeRequests: new Set(),
    agentRunTasks: new Set(),
    agentRunContinuations: new Map(),
    personalSkillMaterializationScopeId: randomUUID(),
    closing: false,
    failing: false,
    ended: false,
    closed: Promise.withResolvers(),
    terminationTask: undefined,
    personalSkillCleanupTask: undefined,
  };
}

/** The session's id, which a turn needs. */
export function boundSessionId({ sessionId }: AcpSession): string {
  if (sessionId === "") throw new Error("WORKBENCH_ACP_NOT_INITIALIZED");
  return sessionId;
}

/** Waits until the cloud computer is there, if the agent works on one. */
export async function prepareTurn({ agentExecutionHost }: AcpSession): Promise<void> {
  await agentExecutionHost?.cloudSandbox?.ensureReady();
}
