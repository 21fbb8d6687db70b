import type {
  OrchestrationLoopIteration,
  OrchestrationNodeRun,
  OrchestrationRunDebugView,
  OrchestrationRunEvent,
  OrchestrationRunEventPage,
  OrchestrationRunPage,
  OrchestrationRunRecord,
  OrchestrationRunSummary,
  StartedOrchestrationRun,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import type { OrchestrationEdgeTrace } from "@corvane/client-sdk/orchestrations/records.ts";
import { nodeOutcome } from "@corvane/client-sdk/orchestrations/nodeOutcomes.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { isTextList, ownValue, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../../agents/services.ts";
import { findFile } from "../../files/fileStore.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { allRows, fragment, joinFragments, type Fragment } from "../../storage/fragments.ts";
import { parseCount, parsePageSize } from "../../storage/paging.ts";
import { canEdit } from "../access.ts";
import { masked } from "../views.ts";
import { requireInstant } from "../versions.ts";
import { isActive } from "./liveRun.ts";
import { runOutputs } from "./outputs.ts";
import { RunPlan } from "./plan.ts";
import { createPresenter, type Present } from "./presentation.ts";
import { presentFile } from "./components/files.ts";
import { shownResult } from "./results.ts";
import { mayReadSteps } from "./readers.ts";
import {
  loadNodes,
  loadTurns,
  runContent,
  runGraph,
  selectRuns,
  type NodeState,
  type StoredRun,
} from "./store.ts";

const MAX_LISTED = 1000;
const EVENTS_PER_PAGE = 500;

export function presentSummary(run: StoredRun): OrchestrationRunSummary {
  const { id, orchestrationId, orchestrationName, definitionVersion, mode, source, sourceId, startedBy } =
    run;
  const {
    status,
    pausedBy,
    errorMessage,
    missed,
    omissions,
    isRejected,
    frozenSince,
    waitsForModel,
    nodeCount,
    completedNodeCount,
    parentRunId,
    startedAt,
    updatedAt,
    endedAt,
  } = run;
  return present({
    id,
    orchestrationId,
    orchestrationName,
    definitionVersion,
    mode,
    source,
    sourceId,
    startedBy,
    status,
    pausedBy,
    errorMessage,
    missed,
    omissions,
    isRejected,
    isFrozen: (frozenSince !== undefined && !isFinishedRunStatus(status)) || undefined,
    waitsForModel,
    nodeCount,
    completedNodeCount,
    parentRunId,
    startedAt,
    updatedAt,
    endedAt,
  });
}

const byAttempt = (one: NodeState, other: NodeState) => one.attempt - other.attempt;

function traceOf(edgeId: string, target: NodeState): OrchestrationEdgeTrace {
  const { nodeId: targetNodeId, attempt, status, startedAt, endedAt } = target;
  const state = isActive(target)
    ? "ACTIVE"
    : status === "COMPLETED" || status === "SKIPPED"
      ? status
      : "FAILED";
  return present({ edgeId, targetNodeId, attempt, status: state, startedAt, endedAt });
}

/** Which edges the run has followed, as its nodes' states have it. */
function checkpointOf(
  plan: RunPlan,
  latest: ReadonlyMap<string, NodeState>,
): OrchestrationRunRecord["checkpoint"] {
  const traversed = plan.graph.edges.filter((edge) => plan.traversed(edge, latest.get(edge.sourceNodeId)));
  return {
    traversedEdgeIds: traversed.map(({ id }) => id),
    edgeTraces: traversed.flatMap(({ id, targetNodeId }) => {
      const target = latest.get(targetNodeId);
      return target ? [traceOf(id, target)] : [];
    }),
  };
}

/** The latest states of each node: one, or in a loop one for each turn. */
function roundsOf(states: readonly NodeState[]): ReadonlyMap<string, readonly NodeState[]> {
  const placeOf = ({ frame, nodeId }: NodeState) => `${frame}/${nodeId}`;
  const latest = new Map(states.map((state) => [placeOf(state), state]));
  const byAttempt = new Map(states.map((state) => [`${state.nodeId}:${state.attempt}`, state]));
  /** The turns of a loop that has begun anew are over. */
  const isCurrent = (state: NodeState): boolean => {
    const loop = byAttempt.get(state.frame.slice(0, state.frame.lastIndexOf(":")));
    return latest.get(placeOf(state)) === state && (loop === undefined || isCurrent(loop));
  };
  return Map.groupBy(states.filter(isCurrent), ({ nodeId }) => nodeId);
}

const LEFT_OUT: readonly string[] = ["SKIPPED", "CANCELLED"];

/** Undefined for those who see only how the steps stand. */
const presenterFor = (plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun, graph: EditableGraph) =>
  mayReadSteps(plane, caller, run) ? createPresenter(plane, run, graph) : undefined;

/** Where a part of the values is all that has room, people read what the run has brought as a text, which says so. */
function presentOutputs(
  plane: ControlPlane,
  run: StoredRun,
  graph: EditableGraph,
  show: Present,
): ValueRecord {
  let isCut = false;
  const outputs = show(runOutputs(plane, run), "", () => (isCut = true));
  const file = run.resultFileId ? findFile(plane, run.resultFileId) : undefined;
  if (!isCut && !file) return outputs;
  const { files } = outputs;
  const given = [...(file ? [presentFile(file)] : []), ...(Array.isArray(files) ? files : [])];
  return { text: shownResult(plane, run, graph), files: given };
}

function look(plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun) {
  const graph = runGraph(plane, run);
  const states = loadNodes(plane, run.id).toSorted(byAttempt);
  const rounds = roundsOf(states);
  const latest = new Map(
    [...rounds].flatMap(([nodeId, all]) => {
      const shown = all.findLast(({ status }) => !LEFT_OUT.includes(status)) ?? all.at(-1);
      return shown ? [[nodeId, shown] as const] : [];
    }),
  );
  const show = presenterFor(plane, caller, run, graph);
  const record: OrchestrationRunRecord = {
    ...presentSummary(run),
    safeCheckpoint: !states.some(({ status }) => status === "RUNNING"),
    checkpoint: checkpointOf(new RunPlan(graph), latest),
    ...(show && isFinishedRunStatus(run.status) && { outputs: presentOutputs(plane, run, graph, show) }),
  };
  return { graph, latest, rounds, show, record };
}

export const presentRun = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
): OrchestrationRunRecord => look(plane, caller, run).record;

export function presentStarted(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
): StartedOrchestrationRun {
  const { graph, record } = look(plane, caller, run);
  const { nodes, edges, viewport } = masked(graph);
  return { ...record, definitionSnapshot: { nodes, edges, viewport } };
}

/** What a step says of how it stands, and whom it asks. */
const STATE_FIELDS: Readonly<Record<string, readonly string[]>> = {
  "native.ai-worker": ["status", "waits_for_model"],
  "native.digital-employee": ["status", "waits_for_model"],
  "native.llm": ["waits_for_model"],
  "native.member": ["status", "task_id", "tasks", "decision"],
  "native.orchestration": ["status", "run_id", "waits_for_model"],
  "native.squad": ["status", "waits_for_model"],
};

function stateOutputs({ outputs }: NodeState, componentKey: string): ValueRecord {
  const fields = ownValue(STATE_FIELDS, componentKey) ?? [];
  return Object.fromEntries(Object.entries(outputs).filter(([name]) => fields.includes(name)));
}

function presentNode(
  state: NodeState,
  componentKey: string,
  show: Present | undefined,
): OrchestrationNodeRun {
  const { nodeId, attempt, status, outcome, errorMessage, frame, startedAt, endedAt } = state;
  const [loopId, , iteration] = frame.split(":");
  let isShortened: boolean | undefined;
  const cut = () => (isShortened = true);
  const [inputs, outputs] = show
    ? [show(state.inputs, componentKey, cut), show(state.outputs, "", cut)]
    : [{}, stateOutputs(state, componentKey)];
  return present({
    nodeId,
    componentKey,
    attempt,
    status,
    inputs,
    outputs,
    isShortened,
    isHidden: show ? undefined : true,
    controlOutcome: outcome,
    errorMessage,
    loop: loopId ? { nodeId: loopId, iteration: Number(iteration) } : undefined,
    startedAt,
    endedAt,
  });
}

function countRounds(rounds: readonly NodeState[], componentKey: string): OrchestrationNodeRun["rounds"] {
  if (rounds.length < 2) return undefined;
  const outcomes = rounds.map(({ status, outcome: controlOutcome }) =>
    nodeOutcome({ componentKey, status, controlOutcome }),
  );
  return Object.fromEntries(
    [...Map.groupBy(outcomes, (outcome) => outcome)].map(([outcome, { length }]) => [outcome, length]),
  );
}

export function debugView(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
): OrchestrationRunDebugView {
  const { graph, latest, rounds, show, record } = look(plane, caller, run);
  const { nodes, edges, viewport } = masked(graph);
  const { values, policy, literalTexts } = runContent(plane, run);
  const typed = literalTexts && show?.({ literalTexts })["literalTexts"];
  return present({
    runId: run.id,
    revision: String(run.sequence),
    run: record,
    definitionSnapshot: { nodes, edges, viewport },
    bindings: show?.(values) ?? {},
    literalTexts: isTextList(typed) ? typed : undefined,
    nodes: graph.nodes.flatMap(({ id, componentKey }) => {
      const state = latest.get(id);
      if (!state) return [];
      const counts = countRounds(rounds.get(id) ?? [], componentKey);
      const omissions = run.omissions?.filter(({ nodeId }) => nodeId === id);
      return [present({ ...presentNode(state, componentKey, show), omissions, rounds: counts })];
    }),
    debugPolicy: policy && {
      ...policy,
      mockOutputs: show?.(policy.mockOutputs) ?? {},
      revision: run.policyRevision ?? 0,
    },
  });
}

/** Live runs first: clients look for the run that they steer in here. */
export const listRuns = (plane: ControlPlane, { workspaceId }: WorkspaceCaller, orchestrationId: string) =>
  selectRuns(
    plane,
    fragment`workspace_id = ${workspaceId} AND orchestration_id = ${orchestrationId}
      ORDER BY is_live DESC, position DESC LIMIT ${MAX_LISTED}`,
  ).map((run) => ({ ...presentSummary(run), safeCheckpoint: false }));

interface PageRequest {
  readonly page?: string | undefined;
  readonly pageSize?: string | undefined;
  readonly cursor?: string | undefined;
  readonly query?: string | undefined;
  readonly status?: string | undefined;
  readonly actorId?: string | undefined;
  readonly definitionId?: string | undefined;
  readonly from?: string | undefined;
  readonly to?: string | undefined;
  readonly source?: string | undefined;
  readonly mode?: string | undefined;
}

export function pageRuns(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: PageRequest,
): OrchestrationRunPage {
  const { query, status, actorId, definitionId, from, to, source, mode, cursor } = request;
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  const conditions: Fragment[] = [
    fragment`workspace_id = ${caller.workspaceId}`,
    // Others see their own.
    ...(canEdit(plane, caller) ? [] : [fragment`record ->> 'startedBy' = ${caller.actorId}`]),
    ...(definitionId ? [fragment`orchestration_id = ${definitionId}`] : []),
    ...(status ? [fragment`status = ${status}`] : []),
    ...(actorId ? [fragment`record ->> 'startedBy' = ${actorId}`] : []),
    ...(source ? [fragment`record ->> 'source' = ${source}`] : []),
    ...(mode ? [fragment`record ->> 'mode' = ${mode}`] : []),
    ...(from ? [fragment`record ->> 'startedAt' >= ${requireInstant(from)}`] : []),
    ...(to ? [fragment`record ->> 'startedAt' < ${requireInstant(to)}`] : []),
    ...(query ? [fragment`(id = ${query} OR holds_words(record ->> 'searchText', ${foldText(query)}))`] : []),
  ];
  const matching = joinFragments(conditions, " AND ");
  const [counted] = allRows(
    plane,
    fragment`SELECT count(*) AS total FROM orchestration_runs WHERE ${matching}`,
  );
  const before = cursor ? fragment`AND position < ${parseCount(cursor, "cursor")}` : fragment``;
  const rows = allRows(
    plane,
    fragment`SELECT position, record FROM orchestration_runs WHERE ${matching} ${before}
      ORDER BY position DESC LIMIT ${pageSize + 1} OFFSET ${cursor ? 0 : (page - 1) * pageSize}`,
  );
  const shown = rows.slice(0, pageSize);
  return present({
    items: shown.map((row) => presentSummary(JSON.parse(row["record"] as string) as StoredRun)),
    total: Number(counted?.["total"]),
    page,
    pageSize,
    nextCursor: rows.length > pageSize ? String(shown.at(-1)?.["position"]) : undefined,
  });
}

export function listEvents(
  plane: ControlPlane,
  run: StoredRun,
  {
    afterSequence,
    nodeId,
    eventType,
  }: { readonly [Key in "afterSequence" | "nodeId" | "eventType"]?: string },
): OrchestrationRunEventPage {
  const after = parseCount(afterSequence, "afterSequence");
  const rows = allRows(
    plane,
    fragment`SELECT record FROM orchestration_run_events WHERE run_id = ${run.id} AND sequence > ${after}
      AND ${nodeId ? fragment`record ->> 'nodeId' = ${nodeId}` : fragment`TRUE`}
      AND ${eventType ? fragment`record ->> 'type' = ${eventType}` : fragment`TRUE`}
      ORDER BY sequence LIMIT ${EVENTS_PER_PAGE + 1}`,
  );
  const events = rows
    .slice(0, EVENTS_PER_PAGE)
    .map((row) => JSON.parse(row["record"] as string) as OrchestrationRunEvent);
  const hasMore = rows.length > EVENTS_PER_PAGE;
  const last = events.at(-1)?.sequence ?? after;
  return { events, nextSequence: hasMore ? last : Math.max(last, run.sequence), hasMore };
}

/** Of the loop's latest attempt. */
export function pageIterations(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
  loopId: string,
  request: { readonly page?: string; readonly pageSize?: string },
) {
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  const graph = runGraph(plane, run);
  const show = presenterFor(plane, caller, run, graph);
  const keys = new Map(graph.nodes.map(({ id, componentKey }) => [id, componentKey]));
  const latest = fragment`AND node_id = ${loopId} AND attempt = (
    SELECT max(attempt) FROM orchestration_run_turns WHERE run_id = ${run.id} AND node_id = ${loopId})`;
  const [counted] = allRows(
    plane,
    fragment`SELECT count(*) AS total FROM orchestration_run_turns WHERE run_id = ${run.id} ${latest}`,
  );
  const turns = loadTurns(
    plane,
    run.id,
    fragment`${latest} ORDER BY iteration LIMIT ${pageSize} OFFSET ${(page - 1) * pageSize}`,
  );
  const items = turns.map(
    ({ attempt, iteration, status, startedAt, endedAt }): OrchestrationLoopIteration => {
      const frame = `${loopId}:${attempt}:${iteration}`;
      const nodes = loadNodes(plane, run.id, fragment`frame = ${frame}`).toSorted(byAttempt);
      return present({
        iteration,
        status,
        startedAt,
        endedAt,
        nodes: nodes.map((state) => presentNode(state, keys.get(state.nodeId) ?? "", show)),
      });
    },
  );
  return { items, total: Number(counted?.["total"]), page, pageSize };
}
