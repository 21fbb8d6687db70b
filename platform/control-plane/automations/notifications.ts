import type { AutomationTriggerKind } from "@corvane/client-sdk/automations/definition.ts";
import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import {
  isAutomationWorkspaceConversationRun,
  type AutomationRunFailure,
} from "@corvane/client-sdk/automations/runs.ts";
import { omissionTexts } from "@corvane/client-sdk/results/omissions.ts";
import { missedTimesText } from "@corvane/client-sdk/schedules/missedTimes.ts";
import type { Translate } from "@corvane/localization";
import { executionQueue } from "../executions/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { notifier, type NewNotification } from "../notifications/services.ts";
import { requireLauncher, type StoppedOrchestration } from "../orchestrations/services.ts";
import { findAppearance } from "../workspaces/membership.ts";
import {
  automationTable,
  countingRuns,
  executionsOf,
  flowRunOf,
  type Definition,
  type StoredAutomation,
  type StoredRun,
} from "./store.ts";

const MAX_NAMED = 10;

const today = ({ now }: ControlPlane) => new Date(now()).toISOString().slice(0, 10);

export function notifySubscribers(
  plane: ControlPlane,
  run: StoredRun,
  { title, subscriberIds }: Definition,
): void {
  if (run.status === "SKIPPED" || run.status === "CANCELLED") return;
  if (run.status === "COMPLETED" && isAutomationWorkspaceConversationRun(run)) return;
  const key = run.status === "FAILED" ? "failed" : "finished";
  plane.service(notifier).notify({
    workspaceId: run.workspaceId,
    recipientIds: subscriberIds.filter((id) => id !== run.createdBy),
    kind: "SUBSCRIPTION",
    source: "AUTOMATION",
    title: (translate) => translate(`automation.notification.${key}`, { title }),
    body: (translate, format) =>
      run.status === "FAILED" && run.failure
        ? automationFailureText({ code: run.failure.code }, translate)
        : [
            run.isRejected && translate("orchestration.timeline.rejected"),
            ...omissionTexts(run.omissions ?? [], translate, format),
            run.result,
          ]
            .filter(Boolean)
            .join("\n\n"),
    target: { type: "AUTOMATION", id: run.automationId },
    completed: true,
  });
}

const notifyCreator = (
  plane: ControlPlane,
  { id, workspaceId, createdBy, authorizedLocale }: StoredAutomation,
  notification: Pick<NewNotification, "title" | "body" | "target" | "key" | "completed">,
): void =>
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [createdBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    target: { type: "AUTOMATION", id },
    ...(authorizedLocale && { fallbackLocale: authorizedLocale }),
    ...notification,
  });

const titled =
  ({ title }: StoredAutomation, what: "paused" | "failed" | "incomplete" | "missed") =>
  (translate: Translate): string =>
    translate(`automation.notification.${what}`, { title });

/** Nobody's automation stops behind their back. */
export function tellOfChange(
  plane: ControlPlane,
  { actorId, workspaceId }: WorkspaceCaller,
  automation: StoredAutomation,
  what: "disabled" | "deleted" | "flowOff" | "flowDeleted",
  name = "",
): void {
  const { title, createdBy } = automation;
  if (createdBy === actorId) return;
  const actor = findAppearance(plane, workspaceId, actorId)?.displayName ?? "";
  notifyCreator(plane, automation, {
    title: (translate) => translate(`automation.notification.${what}`, { title, actor, name }),
    ...(what === "deleted" && { target: { type: "AUTOMATION" } }),
    completed: true,
  });
}

/** Call it when an orchestration is switched off or goes to the trash. */
export function tellOfStoppedFlow(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id: executorId, name, isDeleted }: StoppedOrchestration,
): void {
  const where = { executorId, executorKind: "ORCHESTRATION", enabled: true } as const;
  for (const automation of automationTable.list(plane, caller, { where }))
    tellOfChange(plane, caller, automation, isDeleted ? "flowDeleted" : "flowOff", name);
}

export const tellOfPause = (
  plane: ControlPlane,
  automation: StoredAutomation,
  failure: AutomationRunFailure,
): void =>
  notifyCreator(plane, automation, {
    title: titled(automation, "paused"),
    body: (translate) => automationFailureText(failure, translate),
  });

/** Once for each trouble. A work item tells of what fails in it, and whoever starts a run by hand looks at it. */
export function tellOfFailure(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { failure, triggerKind, workItemId, id, attempt } = run;
  const hasWorked = plane.sql
    .get`SELECT 1 FROM automation_attempts WHERE run_id = ${id} AND attempt = ${attempt}`;
  if (!failure || triggerKind === "MANUAL" || (workItemId !== null && hasWorked)) return;
  const before = countingRuns(plane, run, 2).find((each) => each.id !== id);
  if (before?.status === "FAILED" && before.failure?.code === failure.code) return;
  notifyCreator(plane, automation, {
    title: titled(automation, "failed"),
    body: (translate) => automationFailureText(failure, translate),
  });
}

/** Once for what it does now: it would be the same each day. Whoever starts a run by hand looks at it. */
export function tellOfOmissions(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { omissions = [], triggerKind, definitionVersion } = run;
  if (omissions.length === 0 || triggerKind === "MANUAL") return;
  notifyCreator(plane, automation, {
    title: titled(automation, "incomplete"),
    body: (translate, format) => omissionTexts(omissions, translate, format).join("\n"),
    key: `incomplete:${automation.id}:${definitionVersion}`,
  });
}

export function tellOfMiss(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { missed, failure, inputSnapshot } = run;
  if (!failure || run.triggerKind === "MANUAL") return;
  notifyCreator(plane, automation, {
    title: titled(automation, "missed"),
    body: (translate, format) =>
      missed
        ? missedTimesText(missed, translate, format, inputSnapshot.timezone)
        : automationFailureText(failure, translate),
    key: `missed:${automation.id}:${today(plane)}`,
  });
}

/** Once for each run that waits for people. One that only takes long is at work, and worth a word a day. */
export function tellOfHoldUp(
  plane: ControlPlane,
  automation: StoredAutomation,
  run: StoredRun,
  next: "skipped" | "queued",
  triggerKind: AutomationTriggerKind,
): void {
  const { id: automationId, workspaceId, title } = automation;
  const flowId = flowRunOf(plane, run.id, run.attempt);
  const awaited = flowId
    ? requireLauncher(plane).awaitedMembers(flowId)
    : executionsOf(plane, run).flatMap(({ id }) => plane.service(executionQueue).awaitedMembers(id));
  const waits = awaited.length > 0;
  // Calls may come in bursts, and each gets its turn.
  if (!waits && next === "queued" && triggerKind !== "SCHEDULE") return;
  notifyCreator(plane, automation, {
    title(translate, format) {
      const names = awaited
        .slice(0, MAX_NAMED)
        .map(
          (actorId) =>
            findAppearance(plane, workspaceId, actorId)?.displayName ?? translate("permissions.formerMember"),
        );
      return translate(`automation.notification.${waits ? "waits" : "overlaps"}`, {
        title,
        names: format.list(names),
      });
    },
    body: (translate) => translate(`automation.notification.${next}`),
    key: waits ? `waits:${run.id}` : `overlaps:${automationId}:${today(plane)}`,
  });
}
