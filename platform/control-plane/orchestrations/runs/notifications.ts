import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { OrchestrationRunSource } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { hasRefusedSteps, omissionKinds } from "@corvane/client-sdk/results/omissions.ts";
import { stepOmissionTexts } from "@corvane/client-sdk/orchestrations/omissionTexts.ts";
import { dataText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { textExcerpt } from "@corvane/client-sdk/text/excerpt.ts";
import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { COMPUTER_NOTES, wasComputerOff, type WaitingNotice } from "../../executions/services.ts";
import { REQUESTS } from "../../executions/waitingNotices.ts";
import type { StrandedWork } from "../../memberships/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { notifier, WATCHED_MS } from "../../notifications/services.ts";
import { orderExcerpt } from "../../triggers/services.ts";
import {
  findAppearance,
  hasStoppedWorking,
  listAdministrators,
  listMemberNames,
} from "../../workspaces/membership.ts";
import { workspacePolicy } from "../governance/policy.ts";
import { orchestrationEndKey, type FinishedRun } from "../services.ts";
import {
  failedStep,
  findRun,
  loadNodes,
  runContent,
  runGraph,
  selectRuns,
  type NodeState,
  type StoredRun,
} from "./store.ts";

const MAX_ASKED_LENGTH = 500;
const outcomes = { COMPLETED: "completed", FAILED: "failed", TIMED_OUT: "timedOut" } as const;
type Outcome = keyof typeof outcomes;
const isOutcome = (status: string): status is Outcome => Object.hasOwn(outcomes, status);

const wants = (policy: OrchestrationWorkspacePolicy, outcome: Outcome) =>
  ({ COMPLETED: policy.notifyOnSuccess, FAILED: policy.notifyOnFailure, TIMED_OUT: policy.notifyOnTimeout })[
    outcome
  ];

const approvalKey = (runId: string, { nodeId, attempt }: Pick<NodeState, "nodeId" | "attempt">) =>
  `orchestration-approval:${runId}:${nodeId}:${attempt}`;

/** Whoever tries a flow out looks at it, and sees that it has stopped. */
const isTriedOut = ({ source }: Pick<StoredRun, "source">) => source === "DEBUG" || source === "NODE";

/** Whoever the run works for decides. */
export function askForApproval(plane: ControlPlane, run: StoredRun, node: GraphNode, state: NodeState): void {
  if (isTriedOut(run)) return;
  plane.service(notifier).notify({
    workspaceId: run.workspaceId,
    recipientIds: [run.startedBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    always: run.isUnattended,
    title: (translate) =>
      translate("orchestration.runNotification.approval", { name: run.orchestrationName }),
    body: (translate) => nodeName(node, runGraph(plane, run).nodes, translate),
    fallbackLocale: run.locale,
    target: { type: "ORCHESTRATION_RUN", id: run.id },
    key: approvalKey(run.id, state),
    asks: "PERMISSION",
  });
}

/** Anybody may stop a run, and its starter counts on it. */
export function notifyOfHalt(
  plane: ControlPlane,
  run: StoredRun,
  { actorId }: Pick<WorkspaceCaller, "actorId">,
  what: "stoppedBy" | "pausedBy",
): void {
  const { id, workspaceId, startedBy, orchestrationName: name, locale } = run;
  if (actorId === startedBy || isTriedOut(run)) return;
  const actor = findAppearance(plane, workspaceId, actorId)?.displayName ?? "";
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [startedBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    always: run.isUnattended,
    title: (translate) => translate(`orchestration.runNotification.${what}`, { actor, name }),
    fallbackLocale: locale,
    target: { type: "ORCHESTRATION_RUN", id },
    completed: true,
  });
}

/** A question, a permission or a halt of the run's agents, which nobody may be looking at. Its end tells of failures. */
export const notifyOfAgent =
  (plane: ControlPlane) =>
  (
    { id, requesterId, workerName: agent, source }: ExecutionRecord,
    { about, body = "", key }: WaitingNotice,
  ): void => {
    const run = source.id ? findRun(plane, source.id) : undefined;
    if (!run || isTriedOut(run) || about === "review" || about === "failed") return;
    const { nodes } = runGraph(plane, run);
    const step = loadNodes(plane, run.id).find(({ wait }) => {
      const attemptIds = wait?.["attemptIds"];
      return isTextList(attemptIds) && attemptIds.includes(id);
    });
    const node = nodes.find((each) => each.id === step?.nodeId);
    // A step stands as it would be taken.
    const note = COMPUTER_NOTES.get(about);
    const asked = (about === "approval" || note ? body : textExcerpt(body, "markdown"))
      .slice(0, MAX_ASKED_LENGTH)
      .toWellFormed();
    plane.service(notifier).notify({
      workspaceId: run.workspaceId,
      recipientIds: [requesterId],
      kind: "EXECUTION",
      source: "AUTOMATION",
      always: run.isUnattended,
      title: (translate) =>
        translate(`orchestration.runNotification.agent.${about}`, {
          name: run.orchestrationName,
          agent,
          computer: asked,
        }),
      body: (translate) => {
        const name = node ? nodeName(node, nodes, translate) : "";
        const reason = note ? translate(note) : asked;
        return name && reason
          ? translate("orchestration.runNotification.step", { step: name, reason })
          : name || reason;
      },
      fallbackLocale: run.locale,
      target: { type: "ORCHESTRATION_RUN", id: run.id },
      key,
      asks: REQUESTS[about],
    });
  };

export const endApproval = (plane: ControlPlane, { id, workspaceId }: StoredRun, state: NodeState): void =>
  plane.service(notifier).complete(workspaceId, approvalKey(id, state));

/**
 * A flow that fails every minute says so once, and again when it fails otherwise, after a success and on another day.
 * Runs that somebody has asked for, or another program has ordered, are each told of.
 */
function endKey({ sql, now }: ControlPlane, run: FinishedRun, isOrder = false): string {
  const { id, workspaceId, orchestrationId, definitionVersion, status, source, errorMessage } = run;
  if (source !== "TRIGGER_DELIVERY" || isOrder || status === "COMPLETED") return orchestrationEndKey(id);
  const success = sql.get`SELECT position FROM orchestration_runs
    WHERE workspace_id = ${workspaceId} AND orchestration_id = ${orchestrationId} AND status = 'COMPLETED'
    ORDER BY position DESC LIMIT 1`;
  const day = new Date(now()).toISOString().slice(0, 10);
  const occasion = [orchestrationId, definitionVersion, success?.["position"], day, status, errorMessage];
  return `orchestration-failure:${occasion.join(":")}`;
}

/** Whether what a trigger's run lacks was missing in the one before, too, of which its owner knows. */
function isKnownLack(plane: ControlPlane, run: FinishedRun): boolean {
  const { id, workspaceId, orchestrationId, source, omissions } = run;
  if (source !== "TRIGGER_DELIVERY") return false;
  const [before] = selectRuns(
    plane,
    fragment`workspace_id = ${workspaceId} AND orchestration_id = ${orchestrationId}
      AND record ->> 'source' = ${source} AND status IN ('COMPLETED', 'FAILED', 'TIMED_OUT')
      AND position < (SELECT position FROM orchestration_runs WHERE id = ${id}) ORDER BY position DESC LIMIT 1`,
  );
  return before?.status === "COMPLETED" && omissionKinds(before.omissions) === omissionKinds(omissions);
}

/** At which step, why, and what to do. What the step has said beyond that may be for the run's starter only. */
export function whyFailed(
  plane: ControlPlane,
  run: Pick<FinishedRun, "id" | "status" | "errorMessage">,
  showsDetails = true,
): (translate: Translate) => string {
  const { node, nodes, details } = failedStep(plane, run);
  const message = showsDetails || run.status === "TIMED_OUT" ? details : "";
  // A step that calls another flow has failed at a step of that one.
  const called =
    node?.componentKey === "native.orchestration"
      ? selectRuns(plane, fragment`parent_id = ${run.id}`).find(
          ({ status, errorMessage }) => status !== "COMPLETED" && errorMessage === run.errorMessage,
        )
      : undefined;
  const whyCalledFailed = called && whyFailed(plane, called, showsDetails);
  return (translate) => {
    const reason =
      whyCalledFailed?.(translate) ?? runFailureText(run.errorMessage, translate, { error: { message } });
    return node
      ? translate("orchestration.runNotification.step", { step: nodeName(node, nodes, translate), reason })
      : reason;
  };
}

/** Whoever has read that an attempt failed reads that the next one, which nobody has asked for, went well. */
function isRecovery(plane: ControlPlane, policy: OrchestrationWorkspacePolicy, { id, status }: FinishedRun) {
  const { continues, isUnattended } = findRun(plane, id) ?? {};
  const earlier = status === "COMPLETED" && isUnattended && continues ? findRun(plane, continues) : undefined;
  return earlier !== undefined && isOutcome(earlier.status) && wants(policy, earlier.status);
}

/** A room shows the answer, and the digital employee that has started a run for somebody waits for it and tells them. */
const ANSWERED_SOURCES: readonly OrchestrationRunSource[] = ["GROUP_CHAT", "API"];

/** Somebody has started it, and does something else by now. */
const isAwaited = (
  { now }: ControlPlane,
  { source, startedAt }: FinishedRun,
  isUnattended: boolean,
): boolean =>
  !isUnattended && !ANSWERED_SOURCES.includes(source) && now() - Date.parse(startedAt) >= WATCHED_MS;

/** As the workspace's policy wants it, and whoever waits for it in any case. Whoever tries a flow out sees how it ends. */
export function notifyOfEnd(plane: ControlPlane, run: FinishedRun): void {
  const { workspaceId, startedBy, status, parentRunId } = run;
  if (!isOutcome(status) || parentRunId || isTriedOut(run)) return;
  const stored = findRun(plane, run.id);
  // An automation tells that its computer was off.
  const isAutomations = stored?.isUnattended && run.source !== "TRIGGER_DELIVERY";
  if (isAutomations && wasComputerOff(run.errorMessage)) return;
  const outcome = status;
  const policy = workspacePolicy(plane, run);
  const { omissions = [], isRejected } = run;
  const isIncomplete = outcome === "COMPLETED" && omissions.length > 0;
  const end = isRejected ? "rejected" : isIncomplete ? "incomplete" : outcomes[outcome];
  // An automation tells of its runs itself.
  const isRefused = isIncomplete && hasRefusedSteps(omissions) && !isAutomations;
  const isNews = isRecovery(plane, policy, run) || (isRefused && !isKnownLack(plane, run));
  const isForAll = wants(policy, outcome) || isNews;
  const awaiting = isAwaited(plane, run, stored?.isUnattended === true) ? [startedBy] : [];
  if (!isForAll && awaiting.length === 0) return;
  const everybody = () => listMemberNames(plane, workspaceId).map(({ id }) => id);
  const choose = {
    STARTER: () => [startedBy],
    ADMINS: () => listAdministrators(plane, workspaceId),
    ALL_MEMBERS: everybody,
  }[policy.notificationRecipientScope];
  const recipientIds = [...(isForAll ? choose() : []), ...awaiting];
  const reason = whyFailed(plane, run, policy.notificationRecipientScope !== "ALL_MEMBERS");
  const nodes = stored ? runGraph(plane, stored).nodes : [];
  // What came with the call is for whoever answers for it.
  const isStarters = policy.notificationRecipientScope === "STARTER";
  const order =
    isStarters && stored?.isOrder ? orderExcerpt(dataText(runContent(plane, stored).values["payload"])) : "";
  plane.service(notifier).notify({
    workspaceId,
    recipientIds,
    kind: "EXECUTION",
    source: "AUTOMATION",
    always: stored?.isUnattended && isStarters && end !== "completed",
    title: (translate) => translate(`orchestration.runNotification.${end}`, { name: run.orchestrationName }),
    body: (translate, format) =>
      outcome === "COMPLETED"
        ? stepOmissionTexts(omissions, nodes, translate, format).join("\n")
        : [reason(translate), order].filter(Boolean).join("\n\n"),
    fallbackLocale: run.locale,
    target: { type: "ORCHESTRATION_RUN", id: run.id },
    key: endKey(plane, run, stored?.isOrder),
    completed: true,
    asks: isStarters && outcome !== "COMPLETED" ? "FAILURE" : undefined,
  });
}

/** Runs that have stopped for somebody's consent. */
export const strandedApprovals = (plane: ControlPlane): StrandedWork[] =>
  selectRuns(
    plane,
    fragment`is_live = 1 AND status = 'PAUSED'
      AND ${hasStoppedWorking(fragment`orchestration_runs.workspace_id`, fragment`record ->> 'startedBy'`)}`,
  ).map(({ id, workspaceId, startedBy: actorId, orchestrationName: name }) => ({
    id,
    workspaceId,
    actorId,
    kind: "approval",
    name,
  }));
