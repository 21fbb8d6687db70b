import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { runComponent } from "./components/components.ts";
import { requireRun, startRetry } from "./start.ts";
import { loadNodes, runGraph, type StoredRun } from "./store.ts";

const NOT_BEGUN = ["SKIPPED", "PAUSED"];

/** Another try of a run that has failed by itself goes on at the step where it failed. */
export interface NextTry {
  readonly nodeId: string;
  /** The steps that would run again, had begun, and change something outside. */
  readonly actingNodeIds: readonly string[];
}

/** Undefined when the run hasn't failed at a step. */
export function nextTryOf(plane: ControlPlane, run: StoredRun): NextTry | undefined {
  const { byId, loopsOf, downstreamOf } = graphStructure(runGraph(plane, run));
  const states = loadNodes(plane, run.id).filter(({ status }) => !NOT_BEGUN.includes(status));
  const failed = states.findLast(
    ({ frame, status, errorMessage }) =>
      frame === "" && (status === "FAILED" || status === "TIMED_OUT") && errorMessage === run.errorMessage,
  );
  if (!failed) return undefined;
  const repeated = new Set([failed.nodeId, ...downstreamOf([failed.nodeId])]);
  const acting = states.filter(({ nodeId, inputs }) => {
    const node = byId.get(nodeId);
    return (
      node &&
      repeated.has(loopsOf(node).at(-1)?.id ?? nodeId) &&
      runComponent(node)?.acts?.({ config: inputs })
    );
  });
  return { nodeId: failed.nodeId, actingNodeIds: [...new Set(acting.map(({ nodeId }) => nodeId))] };
}

/** What changes something outside isn't done twice without a question, which nobody would answer. */
function unattendedRetryOf(plane: ControlPlane, scope: Pick<WorkspaceCaller, "workspaceId">, runId: string) {
  const run = requireRun(plane, scope, runId);
  const next = nextTryOf(plane, run);
  return next?.actingNodeIds.length === 0 ? { run, nodeId: next.nodeId } : undefined;
}

export const canRetryUnattended = (...run: Parameters<typeof unattendedRetryOf>): boolean =>
  unattendedRetryOf(...run) !== undefined;

export function retryUnattended(plane: ControlPlane, caller: WorkspaceCaller, runId: string): StoredRun {
  const retry = unattendedRetryOf(plane, caller, runId);
  if (!retry) throw new ApiError(409, "ORCHESTRATION_RUN_FINISHED");
  return startRetry(plane, caller, retry.run, retry.nodeId, undefined, true);
}
