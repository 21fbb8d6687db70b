import { oncePerInterval } from "@corvane/client-sdk/async/oncePerInterval.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { ControlPlaneFailure, isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import {
  isOneOf,
  isRecord,
  isString,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type {
  LocalMcpCallOutput,
  OrchestrationLocalMcpPort,
  PreparedMcpCall,
} from "../../connectors/ports.ts";
import { runWithWorkbenchAccess, workbenchAccessOf } from "../../identity/ownerAccess.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";
import type { OrchestrationChanged } from "../../realtime/orchestrationObserver.ts";

const EVENTS_UNAVAILABLE = "ORCHESTRATION_LOCAL_MCP_EVENTS_UNAVAILABLE";
const RETRY_MS = 1500;
const REQUEST_TIMEOUT_MS = 20_000;

/** The tools that a graph calls on the desktop of whoever starts it. */
export const LOCAL_MCP_COMPONENT = "native.mcp-call";

export const hasLocalMcpNode = (graph: unknown): boolean => {
  const nodes = valueAt(graph, "nodes");
  return Array.isArray(nodes) && nodes.some((node) => valueAt(node, "componentKey") === LOCAL_MCP_COMPONENT);
};

/** Remembers on disk which calls have begun, so that none is made twice. */
export interface LocalMcpReceipts {
  /** A call that has may have had its effect, so that no other desktop may make it. */
  hasBegun(key: string): Promise<boolean>;
  /** Never fails: an outcome that can't be known is an output too. */
  invoke(key: string, call: () => Promise<LocalMcpCallOutput>): Promise<LocalMcpCallOutput>;
  acknowledge(key: string): Promise<void>;
}

export interface LocalMcpPorts {
  /** Names the control plane in the receipts. */
  readonly endpoint: string;
  readonly receipts: () => Promise<LocalMcpReceipts>;
  /** Nothing without a script runtime. */
  readonly invoker: () => Promise<OrchestrationLocalMcpPort | undefined>;
  /** Resolves with the function that ends the subscription. */
  readonly observe: (
    workspaceId: string,
    runId: string,
    changed: OrchestrationChanged,
  ) => Promise<() => void>;
}

const limits = () => ({ signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });

interface Delivery {
  readonly nodeId: string;
  readonly attempt: number;
  readonly output: LocalMcpCallOutput;
  readonly receiptKey: string;
}

interface PendingCall {
  readonly nodeId: string;
  readonly attempt: number;
  readonly server: string;
  readonly tool: string;
  readonly arguments: ValueRecord;
}

const failed = (error: string): LocalMcpCallOutput => ({
  out: null,
  result: { content: [] },
  is_error: true,
  error,
});

/** Why a tool wasn't called. Whatever else has gone wrong, there was no connection to its server. */
const TELLING_FAILURES = ["TOOL_NOT_FOUND", "TOOL_NOT_ALLOWED", "ARGUMENTS_INVALID"].map(
  (code) => `ORCHESTRATION_LOCAL_MCP_${code}`,
);
const notCalled = (failure: unknown): LocalMcpCallOutput => {
  const code = failureText(failure);
  // Only codes: a message from elsewhere could quote arguments.
  console.warn("ORCHESTRATION_LOCAL_MCP_NOT_CALLED", /^[A-Z][A-Z0-9_]+$/.exec(code)?.[0] ?? "UNKNOWN");
  return failed(TELLING_FAILURES.includes(code) ? code : "ORCHESTRATION_LOCAL_MCP_CONNECTION_FAILED");
};

const isPendingCall = (call: unknown): call is PendingCall =>
  isRecord(call) &&
  isString(call["nodeId"]) &&
  Number.isSafeInteger(call["attempt"]) &&
  isString(call["server"]) &&
  isString(call["tool"]) &&
  isRecord(call["arguments"]);

/** The member has signed out or lost the workspace. Anything else may pass. */
const isIdentityLost = (failure: unknown) =>
  isOneOf(failureText(failure), [
    "DESKTOP_AUTH_REQUIRED",
    "DESKTOP_ORCHESTRATION_WORKSPACE_SCOPE_DENIED",
    "WORKBENCH_IDENTITY_CHANGED",
  ]);

const statusOf = (failure: unknown) => (failure instanceof ControlPlaneFailure ? failure.status : undefined);
const endsLoop = (failure: unknown) => [401, 403, 404].includes(statusOf(failure) ?? 0);

/**
 * Makes the calls of runs that wait for this desktop, one loop for each run. They go on after the member has gone to
 * another workspace, so `context` has to be there for each of theirs.
 */
export function localMcpRuns(
  context: (workspaceId: string) => Promise<WorkspaceApiScope>,
  ports: LocalMcpPorts | undefined,
) {
  const running = new Set<string>();

  /** Undefined for a call that this desktop can't make. */
  async function invoke(
    { workspaceId }: WorkspaceApiScope,
    call: PendingCall,
    receiptKey: string,
  ): Promise<LocalMcpCallOutput | undefined> {
    const [receipts, invoker] = await Promise.all([ports?.receipts(), ports?.invoker()]);
    if (!receipts) return failed("ORCHESTRATION_LOCAL_MCP_UNAVAILABLE");
    if (await receipts.hasBegun(receiptKey))
      return receipts.invoke(receiptKey, () => Promise.reject(new Error("ORCHESTRATION_RECEIPT_LOST")));
    if (!invoker || !(await invoker.canCall(workspaceId, call.server))) return undefined;
    let prepared: PreparedMcpCall;
    try {
      // Starting a server takes seconds. Who is cut off meanwhile has done nothing yet, and can begin again.
      prepared = await invoker.prepare(workspaceId, call.server, call.tool, call.arguments);
    } catch (failure) {
      if (isNetworkConnectionFailure(failure)) throw failure;
      return notCalled(failure);
    }
    await using session = prepared;
    return await receipts.invoke(receiptKey, () => session.call());
  }

  async function drive(initial: WorkspaceApiScope, runId: string): Promise<void> {
    if (!ports) throw new Error(EVENTS_UNAVAILABLE);
    const { endpoint, observe, receipts } = ports;
    const { tenantId, workspaceId, actorId } = initial;
    const invoked = new Set<string>();
    const outbox = new Map<string, Delivery>();
    const state = { isEnded: false, changes: 0, needsRefresh: true };
    let wake = () => {};
    const signal = () => {
      state.changes += 1;
      wake();
    };
    const { request: retryLater, cancel: cancelRetry } = oncePerInterval(signal, RETRY_MS);

    /** False once the run needs this desktop no more. */
    async function callPending(scope: WorkspaceApiScope): Promise<boolean> {
      state.needsRefresh = false;
      /** The run may wait for this very call, and then no event would ever tell. */
      const tryAgain = () => {
        state.needsRefresh = true;
        retryLater();
        return true;
      };
      let answer: unknown;
      try {
        answer = await scope.api.listPendingLocalMcpCallsV1(runId, limits());
      } catch (failure) {
        return !endsLoop(failure) && tryAgain();
      }
      const [status, pending] = [valueAt(answer, "status"), valueAt(answer, "pending")];
      if (!isString(status) || !Array.isArray(pending)) return true;
      if (isFinishedRunStatus(status)) return false;
      for (const call of pending.filter(isPendingCall)) {
        const { nodeId, attempt } = call;
        const key = `${nodeId}:${attempt}`;
        if (invoked.has(key)) continue;
        const receiptKey = JSON.stringify([endpoint, tenantId, workspaceId, actorId, runId, key]);
        try {
          const output = await invoke(scope, call, receiptKey);
          // The application is closing, with the servers that it has started.
          if (state.isEnded) return false;
          if (output) outbox.set(key, { nodeId, attempt, output, receiptKey });
          else await scope.api.declineLocalMcpCallV1(runId, { nodeId, attempt }, limits());
          invoked.add(key);
        } catch (failure) {
          if (endsLoop(failure)) return false;
          tryAgain();
        }
      }
      return true;
    }

    async function deliver({ api }: WorkspaceApiScope): Promise<boolean> {
      for (const [key, { receiptKey, ...result }] of outbox) {
        try {
          await api.deliverLocalMcpResultV1(runId, { ...result, output: { ...result.output } }, limits());
          outbox.delete(key);
          await (await receipts()).acknowledge(receiptKey).catch(() => undefined);
        } catch (failure) {
          if (endsLoop(failure)) return false;
          if (statusOf(failure) === 409) outbox.delete(key);
        }
      }
      if (outbox.size > 0) retryLater();
      return true;
    }

    /** False when the loop is over. */
    async function pass(): Promise<boolean> {
      let scope: WorkspaceApiScope;
      try {
        scope = await context(workspaceId);
      } catch (failure) {
        if (isIdentityLost(failure)) return false;
        retryLater();
        return true;
      }
      if (scope.actorId !== actorId || scope.tenantId !== tenantId) return false;
      return (!state.needsRefresh || (await callPending(scope))) && (await deliver(scope));
    }

    const stop = await observe(workspaceId, runId, (ended = false) => {
      state.isEnded = ended;
      state.needsRefresh = true;
      signal();
    });
    try {
      while (!state.isEnded) {
        const seen = state.changes;
        if (!(await pass())) return;
        if (state.changes === seen) await new Promise<void>((resolve) => (wake = resolve));
      }
    } finally {
      cancelRetry();
      stop();
    }
  }

  /** In the background; a run that has a loop gets no second one. */
  const startLocalMcpLoop = (scope: WorkspaceApiScope, runId: string): void => {
    if (running.has(runId)) return;
    running.add(runId);
    void runWithWorkbenchAccess(workbenchAccessOf(scope), () => drive(scope, runId))
      .catch(() => console.warn(EVENTS_UNAVAILABLE))
      .finally(() => running.delete(runId));
  };

  return {
    startLocalMcpLoop,
    /** For all of the user's runs in the workspace, however they were started. */
    async serveLocalMcpCalls(workspaceId: string): Promise<void> {
      if (!ports) return;
      const scope = await context(workspaceId);
      const { runIds } = await scope.api.listLocalMcpRunsV1(limits());
      for (const runId of runIds) startLocalMcpLoop(scope, runId);
    },
    /** After a restart of the desktop, for a run that may still wait for it. */
    reconnectLocalMcp: (
      scope: WorkspaceApiScope,
      { runId, run, definitionSnapshot }: OrchestrationRunDebugView,
    ): void => {
      const isLive = isOneOf(run.status, ["WAITING", "PAUSED", "RUNNING"]);
      if (ports && isLive && run.startedBy === scope.actorId && hasLocalMcpNode(definitionSnapshot))
        startLocalMcpLoop(scope, runId);
    },
  };
}

export type LocalMcpRuns = ReturnType<typeof localMcpRuns>;
