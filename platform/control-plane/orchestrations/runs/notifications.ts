import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { Translate } from "@corvane/localization";
import type { ControlPlane } from "../../module.ts";
import type { StrandedWork } from "../../memberships/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { notifier } from "../../notifications/services.ts";
import { isFormerMember, listAdministrators, listMemberNames } from "../../workspaces/membership.ts";
import { workspacePolicy } from "../governance/policy.ts";
import type { FinishedRun } from "../services.ts";
import { failedStep, runGraph, selectRuns, type NodeState, type StoredRun } from "./store.ts";

const outcomes = { COMPLETED: "completed", FAILED: "failed", TIMED_OUT: "timedOut" } as const;
type Outcome = keyof typeof outcomes;

const wants = (policy: OrchestrationWorkspacePolicy, outcome: Outcome) =>
  ({ COMPLETED: policy.notifyOnSuccess, FAILED: policy.notifyOnFailure, TIMED_OUT: policy.notifyOnTimeout })[
    outcome
  ];

const approvalKey = (runId: string, { nodeId, attempt }: Pick<NodeState, "nodeId" | "attempt">) =>
  `orchestration-approval:${runId}:${nodeId}:${attempt}`;

/** Whoever the run works for decides. Those who try a flow out see that it has stopped. */
export function askForApproval(plane: ControlPlane, run: StoredRun, node: GraphNode, state: NodeState): void {
  if (run.source === "DEBUG" || run.source === "NODE") return;
  plane.service(notifier).notify({
    workspaceId: run.workspaceId,
    recipientIds: [run.startedBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    title: (translate) =>
      translate("orchestration.runNotification.approval", { name: run.orchestrationName }),
    body: (translate) => nodeName(node, runGraph(plane, run).nodes, translate),
    fallbackLocale: run.locale,
    target: { type: "ORCHESTRATION_RUN", id: run.id },
    key: approvalKey(run.id, state),
  });
}

export const endApproval = (plane: ControlPlane, { id, workspaceId }: StoredRun, state: NodeState): void =>
  plane.service(notifier).complete(workspaceId, approvalKey(id, state));

/**
 * A flow that fails every minute says so once, and again when it fails otherwise, after a success and on another day.
 * Runs that somebody has asked for are each told of.
 */
function endKey({ sql, now }: ControlPlane, run: FinishedRun): string {
  const { id, workspaceId, orchestrationId, definitionVersion, status, source, errorMessage } = run;
  if (source !== "TRIGGER_DELIVERY" || status === "COMPLETED") return `orchestration-run:${id}`;
  const success = sql.get`SELECT position FROM orchestration_runs
    WHERE workspace_id = ${workspaceId} AND orchestration_id = ${orchestrationId} AND status = 'COMPLETED'
    ORDER BY position DESC LIMIT 1`;
  const day = new Date(now()).toISOString().slice(0, 10);
  const occasion = [orchestrationId, definitionVersion, success?.["position"], day, status, errorMessage];
  return `orchestration-failure:${occasion.join(":")}`;
}

/** At which step, why, and what to do. What the step has said beyond that may be for the run's starter only. */
export function whyFailed(
  plane: ControlPlane,
  run: Pick<FinishedRun, "id" | "status" | "errorMessage">,
  showsDetails = true,
): (translate: Translate) => string {
  const { node, nodes, details } = failedStep(plane, run);
  const message = showsDetails || run.status === "TIMED_OUT" ? details : "";
  return (translate) => {
    const reason = runFailureText(run.errorMessage, translate, { error: { message } });
    return node
      ? translate("orchestration.runNotification.step", { step: nodeName(node, nodes, translate), reason })
      : reason;
  };
}

/** As the workspace's policy wants it. Whoever tries a flow out sees how it ends. */
export function notifyOfEnd(plane: ControlPlane, run: FinishedRun): void {
  const { workspaceId, startedBy, status, source, parentRunId } = run;
  if (!Object.hasOwn(outcomes, status) || parentRunId || source === "DEBUG" || source === "NODE") return;
  const outcome = status as Outcome;
  const policy = workspacePolicy(plane, run);
  if (!wants(policy, outcome)) return;
  const everybody = () => listMemberNames(plane, workspaceId).map(({ id }) => id);
  const recipientIds = {
    STARTER: () => [startedBy],
    ADMINS: () => listAdministrators(plane, workspaceId),
    ALL_MEMBERS: everybody,
  }[policy.notificationRecipientScope]();
  const reason = whyFailed(plane, run, policy.notificationRecipientScope !== "ALL_MEMBERS");
  plane.service(notifier).notify({
    workspaceId,
    recipientIds,
    kind: "EXECUTION",
    source: "AUTOMATION",
    title: (translate) =>
      translate(`orchestration.runNotification.${outcomes[outcome]}`, { name: run.orchestrationName }),
    body: (translate) => (outcome === "COMPLETED" ? "" : reason(translate)),
    fallbackLocale: run.locale,
    target: { type: "ORCHESTRATION_RUN", id: run.id },
    key: endKey(plane, run),
    completed: true,
  });
}

/** Runs that have stopped for somebody's consent. */
export const strandedApprovals = (plane: ControlPlane): StrandedWork[] =>
  selectRuns(
    plane,
    fragment`is_live = 1 AND status = 'PAUSED'
      AND ${isFormerMember(fragment`orchestration_runs.workspace_id`, fragment`record ->> 'startedBy'`)}`,
  ).map(({ workspaceId, startedBy: actorId, orchestrationName: name }) => ({
    workspaceId,
    actorId,
    kind: "approval",
    name,
  }));
