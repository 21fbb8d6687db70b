/*
 * Summarizes the runs that one source has asked for, so that they can be shown beside it. Stored
 * runs are selected newest first, and each is joined with its graph and the latest state of its
 * nodes. What a waiting run waits for is worked out from those states, with a person's answer
 * taking precedence over an agent's progress.
 */
import { INCOMPLETE, WAITING_FOR_MODEL } from "@corvane/client-sdk/executions/status.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { withoutSteps } from "@corvane/client-sdk/results/omissions.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkOrchestrationRun } from "@corvane/client-sdk/workItems/collaboration.ts";
import { createTranslator } from "@corvane/localization";
import type { ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { isActive, isWithoutModel } from "./liveRun.ts";
import { shownResult } from "./results.ts";
import { loadNodes, runGraph, selectRuns, type NodeState, type StoredRun } from "./store.ts";

const MAX_RUNS = 50;
const MAX_NAME_LENGTH = 200;

/** What a waiting run waits for: a person's answer, or only for an agent that is at work. */
function waitingState(states: readonly NodeState[]): string {
  const waiting = states.filter(({ status }) => status === "WAITING");
  const isAsking = waiting.some(
    ({ outputs, wait }) =>
      isString(outputs["pending_input_request_id"]) || wait?.["workItemIds"] || wait?.["isHeld"],
  );
  if (isAsking) return "AWAITING_INPUT";
  // Only nodes with attempts of an agent count, and the status in their outputs is the agent's
  // own, not the node's.
  const agents = waiting.flatMap(({ outputs, wait }) =>
    wait?.["attemptIds"] && isString(outputs["status"]) ? outputs["status"] : [],
  );
  // One agent that needs somebody outweighs those at work: ["RUNNING", "AWAITING_INPUT"] gives
  // "AWAITING_INPUT".
  const asking = agents.find((state) => state.startsWith("AWAITING_"));
  // The model check covers all states, not just waiting ones, since this is also called for a run
  // that waits for a model under another status.
  return asking ?? (states.some(isWithoutModel) ? WAITING_FOR_MODEL : (agents[0] ?? "RUNNING"));
}

function presentSourceRun(plane: ControlPlane, run: StoredRun): WorkOrchestrationRun {
  const {
    id,
    orchestrationId,
    startedAt,
    status,
    errorMessage,
    nodeCount,
    completedNodeCount,
    waitsForModel,
    isRejected,
  } = run;
  const omissions = withoutSteps(run.omissions);
  const graph = runGraph(plane, run);
  // Sorted by attempt, later entries overwrite earlier ones in the map, so attempts 1 and 2 of a
  // node leave just 2.
  const states = new Map(
    loadNodes(plane, id)
      .toSorted((one, other) => one.attempt - other.attempt)
      .map((state) => [state.nodeId, state]),
  );
  // The state must still be active, or a work item that has been dealt with would be offered as
  // pending.
  const asked = [...states.values()].find((state) => isActive(state) && state.wait?.["workItemIds"]);
  const task = asked?.outputs["task_id"];
  const translate = createTranslator(run.locale);
  return present({
    orchestrationId,
    startedAt,
    runId: id,
    status,
    executionState: isRejected
      ? "REJECTED"
      : status === "COMPLETED" && omissions.length > 0
        ? INCOMPLETE
        : status === "WAITING" || waitsForModel
          ? waitingState([...states.values()])
          : undefined,
    errorMessage,
    outputPayload: (isFinishedRunStatus(status) && shownResult(plane, run, graph)) || undefined,
    omissions: omissions.length > 0 ? omissions : undefined,
    pendingWorkItemId: isString(task) ? task : undefined,
    nodeCount,
    completedNodeCount,
    nodes: graph.nodes.flatMap((node) => {
      const { id: nodeId, componentKey } = node;
      const state = states.get(nodeId);
      // Nodes that the run hasn't reached have no state and are left out, so this list can be
      // shorter than nodeCount.
      if (!state) return [];
      const name = nodeName(node, graph.nodes, translate);
      // Cutting at 200 code units can split a surrogate pair; toWellFormed replaces the lone half,
      // so the name stays valid Unicode.
      return [
        {
          id: nodeId,
          componentKey,
          name: name.slice(0, MAX_NAME_LENGTH).toWellFormed(),
          status: state.status,
        },
      ];
    }),
  });
}

/** The runs that a message, a work item or a delivery has asked for, the newest first. Checks no access to it. */
export const runsOfSource = (plane: ControlPlane, { workspaceId }: WorkspaceScope, sourceId: string) =>
  selectRuns(
    plane,
    fragment`source_id = ${sourceId} AND workspace_id = ${workspaceId} ORDER BY position DESC LIMIT ${MAX_RUNS}`,
  ).map((run) => presentSourceRun(plane, run));
