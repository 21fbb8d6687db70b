/*
 * Settles whether an agent may take a step, and records the decision. requestApproval asks the
 * rules first: a step that is allowed and covered, or for which a permission was kept, is answered
 * at once with a directive. Otherwise it writes a PENDING record and a message, and then either
 * closes the record as DENIED or lets the execution wait in AWAITING_APPROVAL. closeApproval ends
 * the pending record and passes the decision on to the agent, the messages and, if administrators
 * were to review it, the notifier.
 */
import { createHash } from "node:crypto";
import {
  CONNECTOR_START_ACTION,
  OWN_LOGINS_ACTION,
  type ApprovalRecord,
  type ExecutionRecord,
} from "@corvane/client-sdk/executions/records.ts";
import {
  MAX_APPROVAL_TARGET_LENGTH,
  type StatusReport,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { RuleEffect } from "@corvane/client-sdk/governance/vocabulary.ts";
import { redactKnownForms } from "@corvane/client-sdk/text/redaction.ts";
import { stepRedaction } from "@corvane/client-sdk/text/runnableText.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { executionStatusMessages } from "@corvane/localization/messages/executionStatus.ts";
import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import { textForRules } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { actionReadersOf } from "../audiences/services.ts";
import { effectOf } from "../governance/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import { findMembership, listAdministrators } from "../workspaces/membership.ts";
import { appendMessages } from "./messages.ts";
import { ANSWER_WAIT_MS } from "./humanRequests.ts";
import { canAskForLogins, mayUseOwnLogins } from "./ownLogins.ts";
import { executionQueue } from "./services.ts";
import { keepStepFiles, shownText, versionOf } from "./stepFiles.ts";
import { direct, enterState, isoTime, recordOf, save, taskOf, type Execution } from "./store.ts";

/** Meanwhile the agent waits in the middle of the step, and its place stays taken. */
const HELD_WAIT_MS = 5 * 60_000;

type RequestedStep = NonNullable<StatusReport["approval"]>;

/**
 * closeApproval lays these fields over the pending record, so the status given here replaces
 * PENDING.
 */
export type Decision = Pick<ApprovalRecord, "status" | "scope" | "reviewer" | "reason">;

const MAX_SETTING_LENGTH = 1000;

/** With the names of agent and requester it must fit into what administrators are shown. */
const MAX_REVIEWED_LENGTH = 3600;
const SHOWN_DIGEST_LENGTH = 12;

/** On one line; undefined when it is too long for that. */
function reviewableText(target: string): string | undefined {
  const text = inWrittenOrder(target, "\ufffd")
    .trim()
    .replace(/\r?\n/g, " ⏎ ")
    .replace(/\p{Cc}/gu, "\ufffd");
  // Measured after the replacement, in which a single \n grows to three characters. Text that is
  // empty after trimming counts as unreadable, too.
  return text !== "" && text.length <= MAX_REVIEWED_LENGTH ? text : undefined;
}

/** Which versions the step uses belongs to it; what is in them is read beside it. */
export const measuredText = ({ target, files = [] }: Pick<ApprovalRecord, "target" | "files">): string =>
  [
    target,
    ...files.map(({ name, sha256 }) => `${name} (SHA-256 ${sha256.slice(0, SHOWN_DIGEST_LENGTH)})`),
  ].join("\n");

/** As administrators read it; undefined when it is too long for them. */
export const reviewableStep = (step: Pick<ApprovalRecord, "target" | "files">): string | undefined =>
  reviewableText(measuredText(step));

/** What the execution waits to be allowed. */
export function pendingApproval({ sql }: ControlPlane, attemptId: string): ApprovalRecord | undefined {
  // Reads a single row. requestApproval keeps to this by refusing any execution that isn't RUNNING
  // and by leaving that state once a request stays open.
  const row = sql.get`SELECT record FROM execution_approvals
    WHERE attempt_id = ${attemptId} AND record ->> 'status' = 'PENDING'`;
  return row && recordOf<ApprovalRecord>(row);
}

/** The same on one line and without secrets. */
export function pendingApprovalText(plane: ControlPlane, attemptId: string): string | undefined {
  const pending = pendingApproval(plane, attemptId);
  return pending && reviewableText(pending.target);
}

/**
 * Takes a fragment as well as an id, so that a larger query can put its own column here.
 */
export const awaitsReview = (attemptId: string | Fragment): Fragment =>
  fragment`EXISTS (SELECT 1 FROM execution_approvals WHERE attempt_id = ${attemptId}
    AND record ->> 'status' = 'PENDING' AND record ->> 'reviewedBy' = 'ADMINISTRATOR')`;

/** It waits for an administrator. */
export const isReviewed = (plane: ControlPlane, attemptId: string): boolean =>
  allRows(plane, fragment`SELECT 1 WHERE ${awaitsReview(attemptId)}`).length > 0;

export function requireApproval({ sql }: ControlPlane, approvalId: string): ApprovalRecord {
  const row = sql.get`SELECT record FROM execution_approvals WHERE id = ${approvalId}`;
  if (!row) throw new ApiError(404, "EXECUTION_APPROVAL_NOT_FOUND");
  return recordOf(row);
}

/** Nobody allows their own agent what needs an administrator. */
export const reviewersOf = (
  plane: ControlPlane,
  { workspaceId, requesterId }: Pick<ExecutionRecord, "workspaceId" | "requesterId">,
): string[] =>
  listAdministrators(plane, workspaceId).filter(
    (actorId) => actorId !== requesterId && findMembership(plane, { actorId }, workspaceId, "ADMIN"),
  );

/** Exactly what the agent wants to do, with the versions of the files that it uses. */
const digestOf = ({ action, target, settings = [], files = [] }: RequestedStep): string =>
  createHash("sha256")
    .update(JSON.stringify([action, target, settings, files.map(versionOf)]))
    .digest("hex");

/** Takes the permission that was given for this step while the agent was away. */
function takeAllowed(
  plane: ControlPlane,
  { control }: Execution,
  step: string,
  needsReview: boolean,
): ApprovalRecord | undefined {
  const { allowedStep } = control;
  // The digest covers action, target, settings and file versions. If any of them has changed
  // since, the permission doesn't fit and the step is asked about anew.
  if (allowedStep?.step !== step) return undefined;
  const approval = requireApproval(plane, allowedStep.approvalId);
  // The rules may ask for an administrator by now, while the permission came without one. It then
  // doesn't count, and stays where it is.
  if (needsReview && !approval.reviewedBy) return undefined;
  // A permission is good for one use: the same step asked for again finds nothing here.
  control.allowedStep = undefined;
  control.hasEffects = true;
  return approval;
}

/**
 * Secrets are replaced before the cut, because half a secret might no longer be recognized. The
 * cut can split a surrogate pair, which toWellFormed repairs.
 */
const shownSetting = (text: string): string =>
  redactKnownForms(text, stepRedaction).slice(0, MAX_SETTING_LENGTH).toWellFormed();

/** Nobody may approve what they can't read in full. */
function refusalOf(
  effect: RuleEffect,
  step: Pick<ApprovalRecord, "target" | "files">,
  reviewerIds: readonly string[],
) {
  if (effect === "DENY") return "executionStatus.stepRefused";
  // reviewersOf leaves out the requester, so a workspace whose sole administrator is the requester
  // ends up here.
  if (effect === "REQUIRE_APPROVAL" && reviewerIds.length === 0) return "executionStatus.stepNeedsColleague";
  // For administrators the step must fit on one line within MAX_REVIEWED_LENGTH, file names and
  // digests included. For the requester the same text is measured as it stands, against the limit
  // to which the record's target is cut.
  const isReadable =
    effect === "REQUIRE_APPROVAL"
      ? reviewableStep(step) !== undefined
      : measuredText(step).length <= MAX_APPROVAL_TARGET_LENGTH;
  return isReadable ? undefined : "executionStatus.stepTooLong";
}

/**
 * Answers the request at once or leaves it pending. Each way out has either saved the execution or
 * entered a new state.
 */
export function requestApproval(plane: ControlPlane, execution: Execution, requested: RequestedStep): void {
  const { approvalId, action, target: given, settings, files: used = [], isCheck = false } = requested;
  const { record, control } = execution;
  if (record.state !== "RUNNING") throw new ApiError(409, "EXECUTION_STATE_CONFLICT");
  const isForLogins = action === OWN_LOGINS_ACTION;
  const target = isForLogins
    ? formatMessage(executionStatusMessages["executionStatus.ownLogins"], control.locale)
    : given;
  // It is no step of the agent, and nobody but the requester can allow it.
  const effect = isForLogins
    ? "ALLOW"
    : effectOf(
        plane,
        { ...record, actorId: record.requesterId },
        {
          capability: "agent.step",
          resourceType: "tool",
          resourceId: action,
          runId: record.id,
          text: textForRules(target, used),
        },
      );
  const needsReview = effect === "REQUIRE_APPROVAL";
  // A function, so that the lookup runs only for steps that the rules allow. An approval with
  // scope TASK covers later steps with the same action, whatever their target; starting a
  // connector is excepted and needs its own.
  const isCovered = () =>
    isForLogins
      ? mayUseOwnLogins(plane, record.id)
      : action !== CONNECTOR_START_ACTION &&
        plane.sql.get`SELECT 1 FROM execution_approvals
          WHERE attempt_id = ${record.id} AND record ->> 'scope' = 'TASK' AND record ->> 'action' = ${action}`;
  // Coverage counts only under ALLOW. Where the rules demand an administrator, neither an earlier
  // approval for the task nor a mere check gets past them.
  if (effect === "ALLOW" && (isCheck || isCovered())) {
    direct(execution, { approval: { approvalId, status: "APPROVED" } });
    return save(plane, execution, "EXECUTION_PROGRESS_REPORTED");
  }
  // Taken from the request as it came, not from the shortened and redacted text that people are
  // shown. Two steps that look alike to them can still differ here.
  const step = digestOf(requested);
  // A DENY outweighs a permission that was kept from before, and leaves it unused.
  const allowed = effect === "DENY" ? undefined : takeAllowed(plane, execution, step, needsReview);
  if (allowed) {
    const { reviewer } = allowed;
    direct(execution, { approval: { approvalId, status: "APPROVED", reviewer } });
    return save(plane, execution, "EXECUTION_PROGRESS_REPORTED");
  }
  const files = used.map(versionOf);
  const shown = { target: isForLogins ? target : shownText(action, target), files };
  const reviewerIds = reviewersOf(plane, record);
  const refusal =
    isForLogins && !canAskForLogins(taskOf(plane, record.id))
      ? "executionStatus.loginsNotAgreed"
      : refusalOf(effect, shown, reviewerIds);
  const now = plane.now();
  // Its limit stands still while its computer is away.
  const { deadline = Infinity } = taskOf(plane, record.id).endsWithTime ? control : {};
  // The request doesn't outlive the execution's own limit. If that ends in 2 minutes and
  // ANSWER_WAIT_MS is longer, it expires in 2 minutes; if it has already passed, the request
  // expires now and not before its creation. Without a limit, Infinity leaves ANSWER_WAIT_MS to
  // decide.
  const expiresAt = isoTime(Math.max(now, Math.min(now + ANSWER_WAIT_MS, deadline)));
  const approval: ApprovalRecord = {
    approvalId,
    attemptId: record.id,
    workspaceId: record.workspaceId,
    workItemId: record.workItemId,
    action,
    target: shown.target.slice(0, MAX_APPROVAL_TARGET_LENGTH).toWellFormed(),
    ...(files.length > 0 && { files }),
    settings: settings?.map(({ label, value }) => ({
      label: shownSetting(label),
      value: shownSetting(value),
    })),
    status: "PENDING",
    ...(needsReview && { reviewedBy: "ADMINISTRATOR" }),
    createdAt: isoTime(now),
    expiresAt,
  };
  // Must be written before closeApproval below, which finds the approval by reading the pending
  // row.
  plane.sql
    .run`INSERT INTO execution_approvals VALUES (${approvalId}, ${record.id}, ${JSON.stringify(approval)})`;
  // For a refused step nobody will read the files, so they aren't kept.
  if (!refusal) keepStepFiles(plane, approval, used);
  const { reviewedBy } = approval;
  const content = JSON.stringify({
    approvalId,
    action,
    target: approval.target,
    settings: approval.settings,
    files: approval.files,
    readers: actionReadersOf(plane.service(executionQueue).audience(record.id)),
    expiresAt,
    ...(reviewedBy && { reviewedBy, viewerCanRespond: false }),
  });
  appendMessages(plane, execution, [{ kind: "APPROVAL_REQUEST", content }]);
  // A refused step still leaves a request and its resolution among the messages, so people can see
  // what was tried and why it failed. The execution stays RUNNING and the agent gets the reason.
  if (refusal) {
    const reason = formatMessage(executionStatusMessages[refusal], control.locale);
    closeApproval(plane, execution, { status: "DENIED", reason });
    return save(plane, execution, "EXECUTION_PROGRESS_REPORTED");
  }
  if (needsReview) {
    record.progressSummary = formatMessage(
      executionStatusMessages["executionStatus.waitsForAdministrator"],
      control.locale,
    );
    // The approval's id is the key, by which closeApproval completes the notification.
    plane.service(notifier).notify({
      workspaceId: record.workspaceId,
      recipientIds: reviewerIds,
      kind: "EXECUTION",
      source: "WORKSPACE",
      title: (translate) => translate("governance.notification.approvalNeeded", { agent: record.workerName }),
      body: reviewableStep(approval) ?? action,
      target: { type: "GOVERNANCE_APPROVAL", id: approvalId },
      key: approvalId,
      asks: "PERMISSION",
    });
  }
  // Keeps what is left of the limit before the next line overwrites it. With a deadline in 20
  // minutes that is 1,200,000 ms; without one it is 0.
  control.remainingMs = (control.deadline ?? now) - now;
  // While the step is held, the deadline measures the wait instead of the work: 5 minutes, or less
  // if the request expires sooner.
  control.deadline = Math.min(now + HELD_WAIT_MS, Date.parse(expiresAt));
  // The same digest that takeAllowed compares when the agent comes back with the step.
  control.awaitedStep = step;
  enterState(plane, execution, "AWAITING_APPROVAL");
}

/** Its agent has given up its place, or is just about to. */
export const isAway = ({ control: { lease } }: Execution): boolean => !lease || lease.directives.pause;

/** The calls that have waited for it have no result yet, and their agent will report none. */
function endCalls(plane: ControlPlane, execution: Execution, { action: tool }: ApprovalRecord): void {
  // Calls without a result, counted for this tool alone: with 3 calls and 1 result, 2 are open.
  // More results than calls would give a negative number, which is raised to 0 below.
  const { open } = plane.sql.get`SELECT
      count(*) FILTER (WHERE kind = 'TOOL_CALL') - count(*) FILTER (WHERE kind = 'TOOL_RESULT') AS open
    FROM execution_messages WHERE attempt_id = ${execution.record.id} AND tool = ${tool}` as { open: number };
  const content = JSON.stringify({ status: "failed", text: "" });
  appendMessages(
    plane,
    execution,
    Array.from({ length: Math.max(open, 0) }, () => ({ kind: "TOOL_RESULT", tool, content })),
  );
}

/** Closes the execution's pending approval, if it has one. Leaves its state to the caller. */
export function closeApproval(plane: ControlPlane, execution: Execution, decision: Decision): void {
  const pending = pendingApproval(plane, execution.record.id);
  // Callers needn't check first: without a pending approval nothing is changed or sent.
  if (!pending) return;
  const closed = { ...pending, ...decision, resolvedAt: isoTime(plane.now()) };
  const { approvalId, status, reviewer, reason, reviewedBy } = closed;
  // Set only if an administrator was to decide. Then the summary still says that the execution
  // waits for one, and their notification is still open.
  if (reviewedBy) {
    execution.record.progressSummary = undefined;
    plane.service(notifier).complete(closed.workspaceId, approvalId);
  }
  plane.sql.run`UPDATE execution_approvals SET record = ${JSON.stringify(closed)} WHERE id = ${approvalId}`;
  const person = reviewer !== undefined && { reviewer };
  direct(execution, {
    approval: { approvalId, status, ...person, ...(reason !== undefined && { reason }) },
  });
  // JSON.stringify leaves out reviewer and reason when they are undefined.
  const content = JSON.stringify({ approvalId, status, reviewer, reason });
  appendMessages(plane, execution, [{ kind: "APPROVAL_RESOLVED", content }]);
  // An agent that still holds its place hears of the refusal through the directive. After an
  // approval the calls stay open, since the step may yet be taken.
  if (status !== "APPROVED" && isAway(execution)) endCalls(plane, execution, closed);
}
