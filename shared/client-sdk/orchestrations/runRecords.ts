import type { FileRecord } from "../controlPlane/operations/files.ts";
import type { NodeOutcome } from "./nodeOutcomes.ts";
import type { Omission } from "../results/omissions.ts";
import type { MissedTimes } from "../schedules/missedTimes.ts";
import type { ValueRecord } from "../validation/values.ts";
import type {
  NumberedOrchestrationPage,
  ORCHESTRATION_RUN_MODES,
  ORCHESTRATION_RUN_SOURCES,
  OrchestrationListFilter,
  OrchestrationTemplateGraph,
} from "./productRecords.ts";
import type { ActionReaders } from "../toolCalls/actionCard.ts";
import type { OrchestrationEdgeTrace, OrchestrationRunStatus } from "./records.ts";

/** What the control plane tells of runs. Times are ISO 8601. Secrets in inputs and outputs are masked. */

export type OrchestrationRunSource = (typeof ORCHESTRATION_RUN_SOURCES)[number];

/** Published, switched on, and open to whoever asks. */
export interface ExecutableOrchestration {
  readonly id: string;
  readonly name: string;
}

export interface OrchestrationRunSummary {
  readonly id: string;
  readonly orchestrationId: string;
  readonly orchestrationName: string;
  /** The definition's version that the run executes. */
  readonly definitionVersion: number;
  readonly mode: (typeof ORCHESTRATION_RUN_MODES)[number];
  /** "DEBUG" runs have a debug policy. */
  readonly source: OrchestrationRunSource;
  /** Of the chat message, work item, trigger delivery or earlier run that asked for it. */
  readonly sourceId?: string | undefined;
  readonly startedBy: string;
  readonly status: OrchestrationRunStatus;
  /** Whoever has paused it. It acts in its starter's name, so nobody but these two lets it go on. */
  readonly pausedBy?: string | undefined;
  /** A code with a sentence under "orchestration.runFailure", or one of the service that failed. */
  readonly errorMessage?: string | undefined;
  /** Set in place of a run that never was: when a trigger should have started it. */
  readonly missed?: MissedTimes | undefined;
  /** What the results of its steps lack, as rows beyond a limit. Those steps' outputs have `is_partial`. */
  readonly omissions?: readonly Omission[] | undefined;
  /** It has gone through, but an approval was refused, and none that came after it was given. */
  readonly isRejected?: boolean | undefined;
  /** An administrator has frozen the workspace: its next step waits for the end of that. */
  readonly isFrozen?: boolean | undefined;
  /** The model of a step is busy or out of reach; that step has `waits_for_model` among its outputs. */
  readonly waitsForModel?: boolean | undefined;
  readonly nodeCount: number;
  /** Nodes that have finished, skipped ones included. */
  readonly completedNodeCount: number;
  /** Of the call in a loop or another orchestration's run that this run belongs to. */
  readonly parentRunId?: string | undefined;
  readonly startedAt: string;
  readonly updatedAt: string;
  /** Only once the status is final. */
  readonly endedAt?: string | undefined;
}

/** Also readable by `parseOrchestrationRun`. */
export interface OrchestrationRunRecord extends OrchestrationRunSummary {
  /** No node is at work, so that pausing or stopping the server costs nothing. */
  readonly safeCheckpoint: boolean;
  readonly checkpoint: {
    readonly traversedEdgeIds: readonly string[];
    /** The latest at most 10,000. */
    readonly edgeTraces: readonly OrchestrationEdgeTrace[];
  };
  /** What the run has given, from its output and end nodes. */
  readonly outputs?: ValueRecord | undefined;
  /** Those that its steps have made and its results name. Only its starter gets them, with the finished run itself. */
  readonly files?: readonly FileRecord[] | undefined;
}

export interface StartedOrchestrationRun extends OrchestrationRunRecord {
  /** What really runs. */
  readonly definitionSnapshot: OrchestrationTemplateGraph;
}

export const NODE_RUN_STATUSES = [
  "RUNNING",
  "RETRY_WAIT",
  /** For a person, an agent, another run, a local tool or a callback. */
  "WAITING",
  /** At a breakpoint, or before it starts in a run that is paused. */
  "PAUSED",
  "COMPLETED",
  "FAILED",
  "SKIPPED",
  "CANCELLED",
  "TIMED_OUT",
] as const;
export type NodeRunStatus = (typeof NODE_RUN_STATUSES)[number];

/** One attempt at one node. */
export interface OrchestrationNodeRun {
  readonly nodeId: string;
  readonly componentKey: string;
  /** Counts the node's executions in the run from 1: its retries, and its turns in a loop. */
  readonly attempt: number;
  readonly status: NodeRunStatus;
  /** The configuration with its references filled in. */
  readonly inputs: ValueRecord;
  /**
   * By the names of the component's outputs. While an agent works, `task_id` is the id of its execution, `status`
   * the execution's state, and `pending_input_request_id` its question; while a member works, `task_id` is the id of
   * their work item.
   */
  readonly outputs: ValueRecord;
  /** Only the run's starter and administrators see what it took and gave: here stands no more than its state. */
  readonly isHidden?: boolean | undefined;
  /** What its results lack. */
  readonly omissions?: readonly Omission[] | undefined;
  /** The steps that follow have got more than is shown here. */
  readonly isShortened?: boolean | undefined;
  /** The way on: "completed", "error", or the name of a branch. */
  readonly controlOutcome?: string | undefined;
  readonly errorMessage?: string | undefined;
  /** The loop that it ran in, and the turn from 0. */
  readonly loop?: { readonly nodeId: string; readonly iteration: number } | undefined;
  /** Of a step that a loop has repeated: how many turns stand how. */
  readonly rounds?: Readonly<Partial<Record<NodeOutcome, number>>> | undefined;
  readonly startedAt: string;
  readonly endedAt?: string | undefined;
}

export interface DebugRunPolicy {
  readonly enabled: boolean;
  readonly breakBeforeNodeIds: readonly string[];
  /** Each `{ nodeId, expression }`: stops before the node while the expression holds. */
  readonly conditionalBreakpoints: readonly ValueRecord[];
  /** By node id: the node's outputs, which then take the place of running it. */
  readonly mockOutputs: ValueRecord;
  /** By the variable's name. */
  readonly variableOverrides: ValueRecord;
  /** Otherwise a node that would act on the outside world must have mock outputs. */
  readonly allowSideEffects: boolean;
}

export interface OrchestrationRunDebugView {
  readonly runId: string;
  /** Changes with everything in the view. */
  readonly revision: string;
  readonly run: OrchestrationRunRecord;
  readonly definitionSnapshot: OrchestrationTemplateGraph;
  /** What the run was started with. */
  readonly bindings: ValueRecord;
  /** Whatever people have typed of all that is shown here, as far as it would read otherwise as Markdown. */
  readonly literalTexts?: readonly string[] | undefined;
  /**
   * The latest attempt at each node, in a loop that of the last turn which didn't skip it. The others are in
   * `OrchestrationLoopIteration`.
   */
  readonly nodes: readonly OrchestrationNodeRun[];
  readonly debugPolicy?: (DebugRunPolicy & { readonly revision: number }) | undefined;
}

export type OrchestrationRunDebugUpdate =
  | { readonly kind: "SNAPSHOT"; readonly revision: string; readonly debug: OrchestrationRunDebugView }
  | { readonly kind: "UNCHANGED"; readonly runId: string; readonly revision: string };

export const ORCHESTRATION_RUN_EVENT_TYPES = [
  "RUN_STARTED",
  /** Its `status` is the new one. */
  "RUN_STATUS_CHANGED",
  "DEBUG_POLICY_CHANGED",
  /** Its `status` is the node's new one. */
  "NODE_STATUS_CHANGED",
] as const;

export interface OrchestrationRunEvent {
  /** From 1, rising. */
  readonly sequence: number;
  readonly type: (typeof ORCHESTRATION_RUN_EVENT_TYPES)[number];
  readonly status?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly attempt?: number | undefined;
  readonly errorMessage?: string | undefined;
  readonly occurredAt: string;
}

export interface OrchestrationRunEventPage {
  readonly events: readonly OrchestrationRunEvent[];
  /** To ask after next time. */
  readonly nextSequence: number;
  readonly hasMore: boolean;
}

export interface OrchestrationRunPageRequest extends OrchestrationListFilter {
  readonly page?: number | undefined;
  /** At most 100. */
  readonly pageSize: number;
  /** The last page's `nextCursor`, in place of `page`. */
  readonly cursor?: string | undefined;
  /** In the orchestrations' names, or the id of a run. */
  readonly query?: string | undefined;
  readonly status?: OrchestrationRunStatus | undefined;
}

/** Newest first. */
export interface OrchestrationRunPage extends NumberedOrchestrationPage<OrchestrationRunSummary> {
  readonly nextCursor?: string | undefined;
}

export interface OrchestrationLoopIteration {
  /** From 0. */
  readonly iteration: number;
  readonly status: NodeRunStatus;
  readonly startedAt: string;
  readonly endedAt?: string | undefined;
  readonly nodes: readonly OrchestrationNodeRun[];
}

/** An outside system ends the node's wait by a POST of JSON to `url`, with `token` as the bearer. */
export interface OrchestrationCallback {
  readonly url: string;
  readonly token: string;
  readonly expiresAt: string;
}

export interface PendingLocalMcpCall {
  readonly nodeId: string;
  readonly attempt: number;
  readonly server: string;
  readonly tool: string;
  readonly arguments: ValueRecord;
}

export interface HeldLocalMcpCall extends PendingLocalMcpCall {
  /** Empty when the starter can't see the connector. */
  readonly serverName: string;
  /** Missing from older control planes. */
  readonly readers?: ActionReaders;
}

export interface PendingLocalMcpCalls {
  readonly status: OrchestrationRunStatus;
  readonly pending: readonly PendingLocalMcpCall[];
}

export interface OrchestrationAssertionReport {
  readonly passed: boolean;
  readonly results: readonly { readonly passed: boolean; readonly actual: unknown }[];
}
