import { isDeepStrictEqual } from "node:util";
import { isLastingModelFailure } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import { isOneOf, isTextList } from "@corvane/client-sdk/validation/values.ts";
import { executionQueue } from "../../executions/services.ts";
import { SANDBOX_RUNTIME_ID } from "../../executions/sandboxRuntime.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { requirePresent } from "../access.ts";
import { confirmedVersion } from "../confirmations.ts";
import { requireUsable } from "../governance/access.ts";
import { loadGraph, versionTable } from "../store.ts";
import { graphErrors } from "../validation.ts";
import { RUN_EXECUTION_SOURCE } from "./component.ts";
import { runComponent } from "./components/components.ts";
import { typedAtStart } from "./components/typedTexts.ts";
import { COST_LIMIT_REACHED } from "./costs.ts";
import { RunPlan } from "./plan.ts";
import { createRun, requestKeyOf, requireRun, runOfRequest, type NewRun } from "./start.ts";
import {
  findRun,
  loadNodes,
  loadTurns,
  runContent,
  runGraph,
  saveNode,
  saveRun,
  saveTurn,
  type FrameKey,
  type NodeState,
  type StoredRun,
  type TurnState,
} from "./store.ts";

const DONE = ["COMPLETED", "SKIPPED"];
const LASTING_FAILURES = [COST_LIMIT_REACHED, "ORCHESTRATION_SEARCH_NOT_CONFIGURED"];
const NOT_BEGUN = ["SKIPPED", "PAUSED"];
const CALLED_FLOW = "native.orchestration";
/** Of tools that were never called. */
const NOT_CALLED = /^ORCHESTRATION_(?:LOCAL_MCP_|TOOL_DECLINED)/;

export interface RetryRequest {
  readonly requestId?: string | undefined;
  /** The steps that may act once more. */
  readonly agreedNodeIds?: readonly string[] | undefined;
}

const mayHaveActed = (
  node: GraphNode | undefined,
  { status, inputs, errorMessage = "" }: NodeState,
): boolean =>
  node !== undefined &&
  !NOT_BEGUN.includes(status) &&
  // A called flow may have done something before it failed so.
  (node.componentKey === CALLED_FLOW || !NOT_CALLED.test(errorMessage)) &&
  runComponent(node)?.acts?.({ config: inputs }) === true;

/** Whether the agents of a step still wait for their computer, or have waited in vain. */
function isQueued(plane: ControlPlane, run: StoredRun, { wait, errorMessage }: NodeState): boolean {
  const attemptIds = wait?.["attemptIds"];
  const queue = plane.service(executionQueue);
  if (errorMessage === "EXECUTION_QUEUE_TIMEOUT") {
    const source = { type: RUN_EXECUTION_SOURCE, id: run.id } as const;
    const all = queue.list({ workspaceId: run.workspaceId, source });
    return all.length > 0 && all.every(({ startedAt }) => startedAt === undefined);
  }
  return isTextList(attemptIds) && attemptIds.every((id) => queue.find(id)?.state === "QUEUED");
}

/** Whether a run may have changed something, so that it is at work. */
export function hasActed(plane: ControlPlane, run: StoredRun): boolean {
  const { byId } = graphStructure(runGraph(plane, run));
  return loadNodes(plane, run.id).some(
    (state) => mayHaveActed(byId.get(state.nodeId), state) && !isQueued(plane, run, state),
  );
}

/** What has acted since the run ended, in the runs that went on from it. */
function actedSince(plane: ControlPlane, { continuedBy = [] }: StoredRun): string[] {
  return continuedBy.flatMap((id) => {
    const run = findRun(plane, id);
    if (!run) return [];
    const { byId } = graphStructure(runGraph(plane, run));
    const own = loadNodes(plane, id).filter(
      (state) => !state.isTakenOver && mayHaveActed(byId.get(state.nodeId), state),
    );
    return [...own.map(({ nodeId }) => nodeId), ...actedSince(plane, run)];
  });
}

/** Somebody else may have gone on with the run since its user was asked. */
export function requireAgreement(acting: readonly string[], { agreedNodeIds = [] }: RetryRequest): void {
  const unasked = acting.filter((id) => !agreedNodeIds.includes(id));
  if (unasked.length > 0) throw new ApiError(409, "ORCHESTRATION_RETRY_UNCONFIRMED", { nodeIds: unasked });
}

/** Whether somebody has started it in the editor, which shows what isn't published yet. */
function isFromEditor(plane: ControlPlane, { source, sourceId = "" }: StoredRun): boolean {
  const earlier = source === "RETRY" ? findRun(plane, sourceId) : undefined;
  return earlier ? isFromEditor(plane, earlier) : isOneOf(source, ["MANUAL", "DEBUG", "NODE"]);
}

/** The graph that shows how a run's steps are set by now, if it is another than the run's own. */
function presentGraphId(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
  isUnattended: boolean,
): string | undefined {
  const orchestration = requirePresent(plane, caller, run.orchestrationId);
  const { id, updatedBy, activeVersion } = orchestration;
  if (isUnattended) return confirmedVersion(plane, caller, orchestration);
  if (!isFromEditor(plane, run)) return activeVersion?.snapshotId;
  // Nobody runs what a colleague has drawn meanwhile without having looked at it.
  if (updatedBy === caller.actorId) return id;
  const isNewer = activeVersion && activeVersion.definitionVersion > run.definitionVersion;
  return isNewer ? activeVersion.snapshotId : undefined;
}

/**
 * What a run goes on with: its own steps, as they are set by now, since most are tried again because somebody has
 * corrected them. Where that no longer fits together without newer steps, they stay as they were.
 */
export function graphNow(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
  isUnattended: boolean,
): Pick<NewRun, "graph" | "definitionVersion"> {
  const graph = runGraph(plane, run);
  const asItWas = { graph, definitionVersion: run.definitionVersion };
  const graphId = presentGraphId(plane, caller, run, isUnattended);
  if (graphId === undefined) return asItWas;
  const present = new Map(loadGraph(plane, graphId).nodes.map((node) => [node.id, node]));
  const nodes = graph.nodes.map((node) => {
    const { componentKey, config } = present.get(node.id) ?? node;
    return componentKey === node.componentKey ? { ...node, config } : node;
  });
  const corrected = { ...graph, nodes };
  if (isDeepStrictEqual(corrected, graph) || graphErrors(plane, caller, corrected).length > 0) return asItWas;
  const version = versionTable.find(plane, caller, graphId);
  const { version: drawn } = requirePresent(plane, caller, run.orchestrationId);
  return { graph: corrected, definitionVersion: version?.definitionVersion ?? drawn };
}

interface Continuation {
  /** What another run takes over: all that is done, and loops with their turns. */
  readonly states: readonly NodeState[];
  readonly turns: readonly TurnState[];
  /** The steps that would run again, had begun, and change something outside. */
  readonly actingNodeIds: readonly string[];
}

/** How another run goes on where this one has ended. A node that had worked runs again, with all that follows it. */
function continuationOf(plane: ControlPlane, run: StoredRun, nodeId: string): Continuation {
  const graph = runGraph(plane, run);
  const plan = new RunPlan(graph);
  const { loopsOf, downstreamOf } = graphStructure(graph);
  const chosen = plan.byId.get(nodeId);
  if (!chosen) throw new ApiError(404, "ORCHESTRATION_NODE_NOT_FOUND");
  const all = loadNodes(plane, run.id).toSorted((one, other) => one.attempt - other.attempt);
  // Without what they gave, the earlier nodes would run once more.
  if (all.length === 0) throw new ApiError(409, "ORCHESTRATION_RUN_EXPIRED");
  const frames = new Map<FrameKey, Map<string, NodeState>>();
  for (const state of all) {
    const frame = frames.get(state.frame) ?? new Map<string, NodeState>();
    frames.set(state.frame, frame.set(state.nodeId, state));
  }
  const latest = [...frames.values()].flatMap((frame) => [...frame.values()]);
  const isDone = ({ nodeId: id, status, outcome }: NodeState) => {
    const node = plan.byId.get(id);
    const hasWayOn = outcome !== undefined && node && plan.settingsOf(node)["errorMode"] === "branch";
    return DONE.includes(status) || hasWayOn === true;
  };
  const again = [chosen, ...loopsOf(chosen)].findLast(({ id }) =>
    latest.every((state) => state.nodeId !== id || isDone(state)),
  );
  const repeated = new Set(again && [again.id, ...downstreamOf([again.id])]);
  const turnsOf = Map.groupBy(loadTurns(plane, run.id), (turn) => `${turn.nodeId}:${turn.attempt}`);
  const [states, turns, lost]: [NodeState[], TurnState[], NodeState[]] = [[], [], []];
  const ownTurns = ({ nodeId: id, attempt }: NodeState) => turnsOf.get(`${id}:${attempt}`) ?? [];
  const frameOf = ({ nodeId: id, attempt, iteration }: TurnState) => `${id}:${attempt}:${iteration}`;

  function lose(state: NodeState): void {
    lost.push(state);
    for (const turn of ownTurns(state)) frames.get(frameOf(turn))?.forEach(lose);
  }
  function keep(frame: FrameKey): void {
    for (const state of frames.get(frame)?.values() ?? []) {
      if (repeated.has(state.nodeId)) lose(state);
      else if (isDone(state)) {
        states.push(state);
        turns.push(...ownTurns(state));
      } else if (state.wait && plan.byId.get(state.nodeId)?.componentKey === "native.loop") {
        const { outcome: _outcome, errorMessage: _error, endedAt: _ended, ...open } = state;
        states.push({ ...open, status: "RUNNING", outputs: {} });
        for (const { endedAt, ...turn } of ownTurns(state)) {
          const isOver = turn.status === "COMPLETED";
          turns.push(isOver ? { ...turn, endedAt } : { ...turn, status: "RUNNING" });
          if (!isOver) keep(frameOf(turn));
        }
      } else lose(state);
    }
  }
  keep("");

  const acting = lost.filter((state) => mayHaveActed(plan.byId.get(state.nodeId), state));
  const kept = new Set(states.flatMap((state) => (state.frame === "" ? state.nodeId : [])));
  const since = actedSince(plane, run).filter((id) => !kept.has(id));
  return { states, turns, actingNodeIds: [...new Set([...acting.map((state) => state.nodeId), ...since])] };
}

/** The steps about which the user is asked before a node is tried again: they may have done their work already. */
export function actingAgain(plane: ControlPlane, run: StoredRun, nodeId: string): readonly string[] {
  if (run.endedAt) return continuationOf(plane, run, nodeId).actingNodeIds;
  const { byId, loopsOf } = graphStructure(runGraph(plane, run));
  const acting = loadNodes(plane, run.id).filter((state) => {
    const node = byId.get(state.nodeId);
    const isRepeated = node && (node.id === nodeId || loopsOf(node).some((loop) => loop.id === nodeId));
    return isRepeated && mayHaveActed(node, state);
  });
  return [...new Set(acting.map((state) => state.nodeId))];
}

/** Goes on where a finished run has ended, in a new run. One that starts by itself takes its place, too. */
export function startRetry(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  earlier: StoredRun,
  nodeId: string,
  request: RetryRequest,
  isUnattended = false,
): StoredRun {
  return plane.transaction(() => {
    const { requestId } = request;
    const known = requestId === undefined ? undefined : runOfRequest(plane, caller, requestId);
    if (known && known.sourceId !== earlier.id) throw new ApiError(409, "ORCHESTRATION_REQUEST_ID_USED");
    if (known) return known;
    const { states, turns, actingNodeIds } = continuationOf(plane, earlier, nodeId);
    requireAgreement(actingNodeIds, request);
    const { values, policy, userText, literalTexts, madeFrom } = runContent(plane, earlier);
    const orchestration = requirePresent(plane, caller, earlier.orchestrationId);
    requireUsable(plane, caller, orchestration);
    if (!orchestration.enabled) throw new ApiError(409, "ORCHESTRATION_DISABLED");
    const run = createRun(plane, caller, orchestration, {
      ...graphNow(plane, caller, earlier, isUnattended),
      values,
      literalTexts,
      madeFrom,
      policy,
      ...(earlier.startedBy === caller.actorId && {
        userText: typedAtStart({ run: earlier, values, userText }),
      }),
      ...(isUnattended
        ? { source: earlier.source, sourceId: earlier.sourceId, isUnattended }
        : { source: "RETRY", sourceId: earlier.id }),
      ...(earlier.onlyNodeId && { onlyNodeId: earlier.onlyNodeId }),
      ...(requestId !== undefined && { requestKey: requestKeyOf(caller, requestId) }),
      ...((earlier.startedBy === caller.actorId || earlier.runtimeId === SANDBOX_RUNTIME_ID) && {
        runtimeId: earlier.runtimeId,
        isRuntimeChosen: earlier.isRuntimeChosen,
      }),
      isReadByOthers: earlier.isReadByOthers,
      isWebhook: earlier.isWebhook,
      earlier,
    });
    for (const state of states) saveNode(plane, run.id, { ...state, isTakenOver: true });
    for (const turn of turns) saveTurn(plane, run.id, turn);
    const done = states.filter(({ status }) => status !== "RUNNING").map((state) => state.nodeId);
    const kept = new Set([...states, ...turns].map((state) => state.nodeId));
    const { loopsOf, byId } = graphStructure(runGraph(plane, earlier));
    const isKept = ({ nodeId: id = "" }: Omission) => {
      const node = byId.get(id);
      return node === undefined || [node, ...loopsOf(node)].some((each) => kept.has(each.id));
    };
    const started = {
      ...run,
      omissions: earlier.omissions?.filter(isKept),
      completedNodeCount: new Set(done).size,
    };
    saveRun(plane, started);
    saveRun(plane, { ...earlier, continuedBy: [...(earlier.continuedBy ?? []), run.id] });
    return started;
  });
}

/**
 * What changes something outside isn't done twice without a question, which nobody would answer; nor is what can only
 * fail again.
 */
function unattendedRetryOf(plane: ControlPlane, scope: Pick<WorkspaceCaller, "workspaceId">, runId: string) {
  const run = requireRun(plane, scope, runId);
  const { errorMessage = "" } = run;
  if (LASTING_FAILURES.includes(errorMessage) || isLastingModelFailure(errorMessage)) return undefined;
  const failed = loadNodes(plane, run.id, fragment`frame = ''`).findLast(
    ({ status, errorMessage }) =>
      (status === "FAILED" || status === "TIMED_OUT") && errorMessage === run.errorMessage,
  );
  const isFree = failed && continuationOf(plane, run, failed.nodeId).actingNodeIds.length === 0;
  return isFree ? { run, nodeId: failed.nodeId } : undefined;
}

export const canRetryUnattended = (...run: Parameters<typeof unattendedRetryOf>): boolean =>
  unattendedRetryOf(...run) !== undefined;

export function retryUnattended(plane: ControlPlane, caller: WorkspaceCaller, runId: string): StoredRun {
  const retry = unattendedRetryOf(plane, caller, runId);
  if (!retry) throw new ApiError(409, "ORCHESTRATION_RUN_FINISHED");
  return startRetry(plane, caller, retry.run, retry.nodeId, {}, true);
}
