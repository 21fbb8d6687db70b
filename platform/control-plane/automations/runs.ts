import type { ConversationReport } from "@corvane/client-sdk/controlPlane/operations/automations.ts";
import {
  DEFAULT_RELIABILITY,
  type AutomationTriggerKind,
} from "@corvane/client-sdk/automations/definition.ts";
import { extractAutomationProfile, stripAutomationProfile } from "@corvane/client-sdk/automations/profile.ts";
import { automationPrompt, NOBODY_ANSWERS } from "@corvane/client-sdk/automations/prompt.ts";
import {
  AUTOMATION_WORKSPACE_CONVERSATION_REQUESTED,
  CONVERSATION_INTERRUPTED,
  isFinishedAutomationRun,
  type AutomationRunFailure,
  type AutomationRunInput,
} from "@corvane/client-sdk/automations/runs.ts";
import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import { isSameDay } from "@corvane/client-sdk/automations/schedule.ts";
import {
  isTerminalExecutionState,
  STOP_CODES,
  type ExecutionRecord,
} from "@corvane/client-sdk/executions/records.ts";
import {
  isLastingModelFailure,
  modelFailureCodeIn,
} from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { missedTimesText, type MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import { omissionTexts, withoutSteps, type Omission } from "@corvane/client-sdk/results/omissions.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import { WORK_ITEM_AGGREGATE, WORK_ITEM_CREATED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import { appendEvent } from "../events/eventLog.ts";
import { actAs } from "../executions/queue.ts";
import { SANDBOX_RUNTIME_ID } from "../executions/sandboxRuntime.ts";
import { executionQueue, OVERNIGHT_MS, unattended, type ExecutionTask } from "../executions/services.ts";
import { isFrozen, requireAllowed, WORKSPACE_FROZEN } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier, type NewNotification } from "../notifications/services.ts";
import { orchestrationRunsOfSource, requireLauncher, type FinishedRun } from "../orchestrations/services.ts";
import { fragment } from "../storage/fragments.ts";
import { workItemRecords, type WorkItem } from "../workItems/services.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { guardedAutomation, pauseAutomation } from "./edits.ts";
import { assignedWorkers, modelProfile, requireExecutor } from "./executors.ts";
import {
  automationTable,
  forgetOldRuns,
  loadDefinition,
  opensConversation,
  openTitle,
  RUN_CHANGED,
  runTable,
  unfinishedRuns,
  type Definition,
  type RunFields,
  type StoredAutomation,
  type StoredRun,
} from "./store.ts";

const MAX_BACKOFF_MS = 6 * 60 * 60_000;
const MAX_WAITING_RUNS = 100;
const RETRIES_PER_CHECK = 100;
const MAX_QUESTIONS = 3;
const MAX_NAMED = 10;
const CLAIM_MS = 2 * 60_000;
const RUN_MISSED = "AUTOMATION_RUN_MISSED";

/** None is complete without a word on what it lacks. */
type Outcome = Partial<RunFields> &
  (
    | { readonly status: Exclude<RunFields["status"], "COMPLETED"> }
    // Of a conversation, its desktop tells it later.
    | { readonly status: "COMPLETED"; readonly omissions: readonly Omission[] | undefined }
  );

const policyOf = ({ reliabilityPolicy }: Definition) => reliabilityPolicy ?? DEFAULT_RELIABILITY;

const isoTime = (time: number) => new Date(time).toISOString();

/** The instructions are its creator's. What came with the start is anybody's. */
const userTextOf = ({ description }: Definition): string => stripAutomationProfile(description).trim();

/** The schedule's, also when it is started by hand. */
const timeZoneOf = ({ automation, input }: Pick<Start, "automation" | "input">): string | undefined =>
  input.timezone ?? automation.triggers.find(({ timezone }) => timezone)?.timezone;

const runUnattended =
  ({ definition, ...start }: Pick<Start, "automation" | "definition" | "input">) =>
  (task: ExecutionTask): ExecutionTask => ({
    ...task,
    userText: userTextOf(definition),
    timeZone: timeZoneOf(start),
    worker: unattended(task.worker),
    isUnwatched: true,
    timeoutMs: policyOf(definition).timeoutSeconds * 1000,
    queueTimeoutMs: OVERNIGHT_MS,
  });

function runtimeFor({ executionLocation, executionLogicalRuntimeId, description }: Definition) {
  const isCloud = extractAutomationProfile(description)?.executionEnvironment === "cloud";
  return isCloud || executionLocation === "SERVER"
    ? SANDBOX_RUNTIME_ID
    : (executionLogicalRuntimeId ?? undefined);
}

function rememberAttempts(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceCaller,
  runId: string,
  attempt: number,
  executions: readonly ExecutionRecord[],
): Outcome {
  for (const { id } of executions)
    sql.run`INSERT INTO automation_attempts VALUES (${id}, ${runId}, ${attempt}, ${workspaceId}, 0)`;
  const last = executions.at(-1);
  if (!last) throw new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");
  return { status: "RUNNING", attemptId: last.id };
}

/** The run of an orchestration that works on it, if one does. */
const flowRunOf = ({ sql }: ControlPlane, runId: string, attempt: number): string | undefined =>
  sql.get`SELECT attempt_id AS id FROM automation_attempts
    WHERE run_id = ${runId} AND attempt = ${attempt} AND is_flow = 1`?.["id"] as string | undefined;

/** The run of an orchestration that can go on where it has failed, without doing anything outside twice. */
function failedFlowOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, attempt, status, workItemId }: StoredRun,
): string | undefined {
  const flowId = flowRunOf(plane, id, attempt);
  if (status !== "FAILED" || !flowId || !workItemId) return undefined;
  try {
    const hasItem = plane.service(workItemRecords).find(caller, workItemId) !== undefined;
    return hasItem && requireLauncher(plane).canRetry(caller, flowId) ? flowId : undefined;
  } catch (failure) {
    // What the run had done is no longer kept.
    if (failure instanceof ApiError) return undefined;
    throw failure;
  }
}

interface Start {
  readonly automation: StoredAutomation;
  readonly definition: Definition;
  readonly runId: string;
  readonly attempt: number;
  readonly input: AutomationRunInput;
  /** Of an earlier attempt. */
  readonly workItemId: string | null;
  /** What somebody has done again as it was. */
  readonly repeated?: StoredRun | undefined;
}

function createWorkItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { definition, runId }: Start,
  prompt: string,
): WorkItem {
  const { title, projectId, executor } = definition;
  const { source, id } = executor;
  const opens = opensConversation(definition);
  // The creator answers for work that no listed agent does.
  const assignee =
    opens || source === "AUTOMATION" || source === "ORCHESTRATION"
      ? { type: "MEMBER" as const, id: caller.actorId }
      : { type: source, id };
  const item = plane.service(workItemRecords).create(caller, {
    title,
    description: prompt,
    assignees: [assignee],
    originType: "AUTOMATION",
    originId: runId,
    executionLocationPreference:
      runtimeFor(definition) === SANDBOX_RUNTIME_ID ? "CLOUD_SANDBOX" : "LOCAL_RUNTIME",
    ...(projectId && { projectId }),
    ...(source === "ORCHESTRATION" && { status: "IN_PROGRESS" }),
  });
  if (opens)
    appendEvent(plane, caller, {
      aggregateType: WORK_ITEM_AGGREGATE,
      aggregateId: item.id,
      aggregateVersion: item.version,
      eventType: WORK_ITEM_CREATED_EVENT,
      payload: { workItemId: item.id },
    });
  return item;
}

function startInWorkItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  start: Start,
  prompt: string,
): Outcome {
  const { definition, runId, attempt, repeated } = start;
  const records = plane.service(workItemRecords);
  const failedFlowId = repeated && failedFlowOf(plane, caller, repeated);
  const workItemId = failedFlowId ? repeated.workItemId : start.workItemId;
  const item = workItemId ? records.get(caller, workItemId) : createWorkItem(plane, caller, start, prompt);
  const done = { workItemId: item.id };
  if (opensConversation(definition)) {
    requireExecutor(plane, caller, definition.executorKind, definition.executorId);
    return { ...done, status: "COMPLETED", omissions: undefined, awaitsConversation: true };
  }
  const { executor } = definition;
  const runtimeId = runtimeFor(definition);
  const adapt = runUnattended(start);
  if (executor.source === "ORCHESTRATION") {
    const launcher = requireLauncher(plane);
    const earlier = failedFlowId ?? flowRunOf(plane, runId, attempt - 1);
    const begun = earlier
      ? launcher.retry(caller, earlier)
      : launcher.start(caller, {
          orchestrationId: executor.id,
          entryInput: {
            snapshotId: launcher.unattendedForm(caller, executor.id).snapshotId,
            input: prompt,
            fields: {},
          },
          isUnattended: true,
          userText: userTextOf(definition),
          fileIds: [],
          source: { type: "WORK_ITEM", id: item.id },
          runtimeId,
        });
    plane.sql.run`INSERT INTO automation_attempts
      VALUES (${begun.runId}, ${runId}, ${attempt}, ${caller.workspaceId}, 1)`;
    return { ...done, status: "RUNNING" };
  }
  const executions =
    executor.source === "AUTOMATION"
      ? [
          plane.service(executionQueue).enqueue(
            caller,
            adapt({
              worker: modelProfile(plane, caller, definition),
              prompt,
              userText: userTextOf(definition),
              source: { type: "WORK_ITEM", id: item.id },
              workItemId: item.id,
              runtimeId,
            }),
          ),
        ]
      : records.start(caller, item, { runtimeId, adapt });
  return { ...done, ...rememberAttempts(plane, caller, runId, attempt, executions) };
}

function startAlone(plane: ControlPlane, caller: WorkspaceCaller, start: Start, prompt: string): Outcome {
  const { definition, runId, attempt } = start;
  const executions: ExecutionRecord[] = [];
  for (const { profile, briefing, waits } of assignedWorkers(plane, caller, definition)) {
    const task = runUnattended(start)({
      worker: profile,
      prompt: [prompt, briefing].filter(Boolean).join("\n\n"),
      userText: userTextOf(definition),
      source: { type: "AUTOMATION_RUN", id: runId },
      runtimeId: runtimeFor(definition),
      after: waits ? executions.at(-1)?.id : undefined,
    });
    executions.push(plane.service(executionQueue).enqueue(caller, task));
  }
  return rememberAttempts(plane, caller, runId, attempt, executions);
}

/** Either the queue does the work, or a conversation on the creator's desktop: never both. */
function begin(plane: ControlPlane, start: Start): Outcome {
  const { automation, definition, runId, input } = start;
  const { workspaceId, createdBy: actorId, authorizedLocale: locale } = automation;
  if (locale === null) throw new ApiError(403, "AUTOMATION_RUN_AUTHORIZATION_REQUIRED");
  const caller = actAs(plane, { actorId, workspaceId, locale });
  const displayName = openTitle(automation);
  const executedBy = { type: "AUTOMATION", id: automation.id, ...(displayName && { displayName }) } as const;
  requireAllowed(plane, { ...caller, executedBy }, { ...guardedAutomation("run", automation.id), runId });
  // Its steps may take apart what came with the start, so that stands alone where nothing else was given.
  const isForFlow = definition.executor.source === "ORCHESTRATION" && userTextOf(definition) === "";
  const prompt = isForFlow
    ? (input.payload ?? "").trim()
    : automationPrompt(stripAutomationProfile(definition.description), input);
  if (definition.mode === "CREATE_WORK_ITEM") return startInWorkItem(plane, caller, start, prompt);
  if (!opensConversation(definition)) return startAlone(plane, caller, start, prompt);
  requireExecutor(plane, caller, definition.executorKind, definition.executorId);
  const result = AUTOMATION_WORKSPACE_CONVERSATION_REQUESTED;
  return { status: "COMPLETED", result, omissions: undefined, awaitsConversation: true };
}

/** What can't start has failed, and another attempt would fail in the same way. */
function tryToBegin(plane: ControlPlane, start: Start): Outcome {
  const subject = start.definition.executor.name;
  // No failure of the automation, which would soon be paused for it.
  if (isFrozen(plane, start.automation.workspaceId))
    return { status: "SKIPPED", failure: { code: WORKSPACE_FROZEN } };
  try {
    return plane.transaction(() => begin(plane, start));
  } catch (failure) {
    if (failure instanceof ApiError)
      return { status: "FAILED", failure: { code: failure.message, ...(subject && { subject }) } };
    console.error("[control-plane] An automation failed to start.", failure);
    return { status: "FAILED", failure: { code: "AUTOMATION_START_FAILED" } };
  }
}

const finished = (plane: ControlPlane, { status }: Outcome) =>
  isFinishedAutomationRun({ status }) ? { completedAt: isoTime(plane.now()), nextAttemptAt: null } : {};

const requestsConversation = ({ result }: Pick<RunFields, "result">) =>
  result === AUTOMATION_WORKSPACE_CONVERSATION_REQUESTED;

function announceConversation(plane: ControlPlane, run: StoredRun): void {
  const { tenantId, workspaceId, createdBy: targetUserId, id, version, automationId } = run;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: "automation_run",
      aggregateId: id,
      aggregateVersion: version,
      eventType: AUTOMATION_WORKSPACE_CONVERSATION_REQUESTED,
      payload: { runId: id, automationId, createdBy: targetUserId },
    },
  );
}

function notifySubscribers(plane: ControlPlane, run: StoredRun, { title, subscriberIds }: Definition): void {
  if (run.status === "SKIPPED" || run.status === "CANCELLED") return;
  if (run.status === "COMPLETED" && requestsConversation(run)) return;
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
        : [...omissionTexts(run.omissions ?? [], translate, format), run.result].filter(Boolean).join("\n\n"),
    target: { type: "AUTOMATION", id: run.automationId },
    completed: true,
  });
}

function tellCreator(
  plane: ControlPlane,
  { id, workspaceId, createdBy, title, authorizedLocale }: StoredAutomation,
  what: "paused" | "failed" | "incomplete" | "missed" | "waits" | "overlaps",
  body: NewNotification["title"],
  key?: string,
  awaited: readonly string[] = [],
): void {
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [createdBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    title(translate, format) {
      const names = awaited.map(
        (actorId) =>
          findAppearance(plane, workspaceId, actorId)?.displayName ?? translate("permissions.formerMember"),
      );
      return translate(`automation.notification.${what}`, { title, names: format.list(names) });
    },
    body,
    target: { type: "AUTOMATION", id },
    ...(authorizedLocale && { fallbackLocale: authorizedLocale }),
    ...(key && { key }),
  });
}

/** Those that say how the automation does, the latest first. */
const countingRuns = (plane: ControlPlane, run: StoredRun, count: number) =>
  runTable.list(
    plane,
    run,
    {
      where: { automationId: run.automationId, status: ["COMPLETED", "FAILED"] },
      filter: fragment`ifnull(data ->> '$.failure.code', '') <> ${CONVERSATION_INTERRUPTED}`,
      descending: true,
    },
    count,
  );

/** Instead of failing all night. */
function pauseIfFailing(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): boolean {
  const { failure } = run;
  if (!automation.enabled || !failure || failure.code === CONVERSATION_INTERRUPTED) return false;
  const { failurePauseThreshold } = policyOf(automation);
  const latest = countingRuns(plane, run, failurePauseThreshold).filter(
    ({ status, createdAt }) => status === "FAILED" && createdAt >= automation.enabledAt,
  );
  if (latest.length < failurePauseThreshold) return false;
  pauseAutomation(plane, automation, failure);
  tellCreator(plane, automation, "paused", (translate) => automationFailureText(failure, translate));
  return true;
}

/** Once for each trouble. A work item tells of what fails in it, and whoever starts a run by hand looks at it. */
function tellOfFailure(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { failure, triggerKind, workItemId, id, attempt: number } = run;
  const hasWorked = plane.sql
    .get`SELECT 1 FROM automation_attempts WHERE run_id = ${id} AND attempt = ${number}`;
  if (!failure || triggerKind === "MANUAL" || (workItemId !== null && hasWorked)) return;
  const before = countingRuns(plane, run, 2).find((each) => each.id !== id);
  if (before?.status === "FAILED" && before.failure?.code === failure.code) return;
  tellCreator(plane, automation, "failed", (translate) => automationFailureText(failure, translate));
}

/** Once for what it does now: it would be the same each day. Whoever starts a run by hand looks at it. */
function tellOfOmissions(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { omissions = [], triggerKind, definitionVersion } = run;
  if (omissions.length === 0 || triggerKind === "MANUAL") return;
  tellCreator(
    plane,
    automation,
    "incomplete",
    (translate, format) => omissionTexts(omissions, translate, format).join("\n"),
    `incomplete:${automation.id}:${definitionVersion}`,
  );
}

function tellOfMiss(plane: ControlPlane, run: StoredRun, automation: StoredAutomation): void {
  const { missed, failure, inputSnapshot } = run;
  if (!failure || run.triggerKind === "MANUAL") return;
  tellCreator(
    plane,
    automation,
    "missed",
    (translate, format) =>
      missed
        ? missedTimesText(missed, translate, format, inputSnapshot.timezone)
        : automationFailureText(failure, translate),
    `missed:${automation.id}:${isoTime(plane.now()).slice(0, 10)}`,
  );
}

/** Once for each run that waits for people. One that only takes long is at work, and worth a word a day. */
function tellOfHoldUp(
  plane: ControlPlane,
  automation: StoredAutomation,
  { id, attempt: number }: StoredRun,
  next: "skipped" | "queued",
  triggerKind: AutomationTriggerKind,
): void {
  const flowId = flowRunOf(plane, id, number);
  const awaited = flowId
    ? requireLauncher(plane).awaitedMembers(flowId)
    : executionsOf(plane, { id, attempt: number }).flatMap((execution) =>
        plane.service(executionQueue).awaitedMembers(execution.id),
      );
  const waits = awaited.length > 0;
  // Calls may come in bursts, and each gets its turn.
  if (!waits && next === "queued" && triggerKind !== "SCHEDULE") return;
  tellCreator(
    plane,
    automation,
    waits ? "waits" : "overlaps",
    (translate) => translate(`automation.notification.${next}`),
    waits ? `waits:${id}` : `overlaps:${automation.id}:${isoTime(plane.now()).slice(0, 10)}`,
    awaited.slice(0, MAX_NAMED),
  );
}

function conclude(plane: ControlPlane, run: StoredRun): void {
  if (!isFinishedAutomationRun(run)) return;
  notifySubscribers(plane, run, loadDefinition(plane, run));
  const automation = automationTable.find(plane, run, run.automationId);
  if (run.status === "FAILED" && automation) {
    if (!pauseIfFailing(plane, run, automation)) tellOfFailure(plane, run, automation);
  } else if (run.failure?.code === RUN_MISSED && automation) tellOfMiss(plane, run, automation);
  else if (requestsConversation(run)) announceConversation(plane, run);
  else if (automation) tellOfOmissions(plane, run, automation);
}

function save(plane: ControlPlane, run: StoredRun, outcome: Outcome): StoredRun {
  const updated = runTable.update(
    plane,
    run,
    { id: run.id, tag: null, eventType: RUN_CHANGED },
    { ...outcome, ...finished(plane, outcome) },
  );
  conclude(plane, updated);
  if (isFinishedAutomationRun(updated)) startWaiting(plane, updated);
  return updated;
}

/** The next of those that wait for the one before them. Once it is off, only what its creator has started goes on. */
function startWaiting(plane: ControlPlane, { tenantId, workspaceId, automationId }: StoredRun): void {
  const scope = { tenantId, workspaceId };
  const automation = automationTable.find(plane, scope, automationId);
  if (!automation) return;
  for (const next of unfinishedRuns(plane, automationId)) {
    if (next.status !== "QUEUED" || next.nextAttemptAt !== null) return;
    if (automation.enabled || next.triggerKind === "MANUAL") return attempt(plane, automation, next);
    cancelRun(plane, next, "AUTOMATION_DISABLED");
  }
}

function attempt(plane: ControlPlane, automation: StoredAutomation, run: StoredRun, number = 1): void {
  const { id: runId, inputSnapshot: input, workItemId } = run;
  const definition = loadDefinition(plane, run);
  const start = { automation, definition, runId, attempt: number, input, workItemId };
  save(plane, run, {
    ...tryToBegin(plane, start),
    attempt: number,
    nextAttemptAt: null,
    startedAt: run.startedAt ?? isoTime(plane.now()),
  });
}

function cancelRun(plane: ControlPlane, run: StoredRun, code: string): void {
  const outcome: Outcome = { status: "CANCELLED", failure: { code } };
  runTable.update(
    plane,
    run,
    { id: run.id, tag: null, eventType: RUN_CHANGED },
    { ...outcome, ...finished(plane, outcome) },
  );
  stopWork(plane, run, code);
}

/** Call it once the run no longer follows what happens to its work. */
export function stopWork(plane: ControlPlane, run: StoredRun, code: string): void {
  for (const { id } of executionsOf(plane, run)) plane.service(executionQueue).cancel(id, code);
  const flowRunId = flowRunOf(plane, run.id, run.attempt);
  if (flowRunId && run.workItemId) requireLauncher(plane).cancel(run, run.workItemId, undefined, flowRunId);
}

export interface RunRequest {
  readonly triggerKind: AutomationTriggerKind;
  readonly input: AutomationRunInput;
  /** Nothing can start any more for these times. */
  readonly missed?: MissedTimes;
  /** The run to repeat, and whether with the definition that it had. */
  readonly retry?: { readonly of: StoredRun; readonly asItWas: boolean };
}

/** Joins the caller's transaction. The record is written last, in the state that the run has by then. */
export function startRun(
  plane: ControlPlane,
  automation: StoredAutomation,
  { triggerKind, input, retry, missed }: RunRequest,
): StoredRun {
  const definitionVersion = retry?.asItWas ? retry.of.definitionVersion : automation.definitionVersion;
  const definition = retry?.asItWas ? loadDefinition(plane, retry.of) : automation;
  const runId = newId();
  const create = (outcome: Outcome) => {
    const fields: RunFields = {
      automationId: automation.id,
      triggerKind,
      inputSnapshot: present(input),
      definitionVersion,
      attempt: 1,
      maxAttempts: policyOf(definition).maxAttempts,
      workItemId: null,
      nextAttemptAt: null,
      failure: null,
      artifacts: [],
      retryOf: retry?.of.id,
      createdBy: automation.createdBy,
      ...outcome,
      ...(outcome.status !== "QUEUED" && { startedAt: isoTime(plane.now()) }),
      ...finished(plane, outcome),
    };
    const run = runTable.create(plane, automation, RUN_CHANGED, fields, runId);
    forgetOldRuns(plane, run);
    conclude(plane, run);
    return run;
  };
  if (missed) return create({ status: "SKIPPED", failure: { code: RUN_MISSED }, missed });
  const isMissed =
    input.catchUp === true &&
    input.scheduledAt !== undefined &&
    opensConversation(definition) &&
    !isSameDay(input.scheduledAt, plane.now(), input.timezone);
  if (isMissed) return create({ status: "SKIPPED", failure: { code: RUN_MISSED } });

  const earlier = unfinishedRuns(plane, automation.id);
  const [holder] = earlier;
  if (holder && definition.concurrencyPolicy !== "REPLACE") {
    const isQueued = definition.concurrencyPolicy === "QUEUE" && earlier.length <= MAX_WAITING_RUNS;
    // Whoever starts it by hand looks at it.
    if (triggerKind !== "MANUAL")
      tellOfHoldUp(plane, automation, holder, isQueued ? "queued" : "skipped", triggerKind);
    return create(
      isQueued ? { status: "QUEUED" } : { status: "SKIPPED", failure: { code: "AUTOMATION_RUN_OVERLAP" } },
    );
  }
  for (const run of earlier) cancelRun(plane, run, "AUTOMATION_RUN_REPLACED");
  const repeated = retry?.asItWas ? retry.of : undefined;
  const start = { automation, definition, runId, attempt: 1, input, workItemId: null, repeated };
  return create(tryToBegin(plane, start));
}

/** In the order in which they were enqueued, which ids of the same millisecond don't keep. */
const executionsOf = (plane: ControlPlane, { id, attempt: number }: Pick<StoredRun, "id" | "attempt">) =>
  plane.sql.all`SELECT attempt_id FROM automation_attempts JOIN executions ON executions.id = attempt_id
    WHERE run_id = ${id} AND attempt = ${number} ORDER BY position`.flatMap(
    (row) => plane.service(executionQueue).find(String(row["attempt_id"])) ?? [],
  );

const failureOf = ({
  failureCode,
  failureSafeMessage,
  workerName,
}: ExecutionRecord): AutomationRunFailure => ({
  code: failureCode ?? "EXECUTION_AGENT_FAILED",
  subject: workerName,
  ...(failureSafeMessage && { message: failureSafeMessage }),
});

/** A failed attempt is followed by another, unless it may have left something behind. */
function failedOutcome(
  plane: ControlPlane,
  run: StoredRun,
  failure: AutomationRunFailure,
  mayRetry: boolean,
): Outcome {
  if (!mayRetry || run.attempt >= run.maxAttempts) return { status: "FAILED", failure };
  const { initialBackoffSeconds } = policyOf(loadDefinition(plane, run));
  const backoffMs = Math.min(initialBackoffSeconds * 1000 * 2 ** (run.attempt - 1), MAX_BACKOFF_MS);
  return { status: "QUEUED", failure, nextAttemptAt: isoTime(plane.now() + backoffMs) };
}

function outcomeOf(plane: ControlPlane, run: StoredRun, executions: readonly ExecutionRecord[]): Outcome {
  const failed = executions.find(({ state }) => state === "FAILED" || state === "EXPIRED");
  if (failed) {
    const queue = plane.service(executionQueue);
    // Those before it in a squad have done their part already.
    const hasActed = failed.failureOperatorAction || executions.some(({ id }) => queue.mayHaveActed(id));
    const modelFailure = modelFailureCodeIn(failed.failureSafeMessage ?? "") ?? "";
    const mayRetry =
      !hasActed &&
      !isOneOf(failed.failureCode, ["TASK_BLOCKED", ...STOP_CODES]) &&
      !isLastingModelFailure(modelFailure);
    return failedOutcome(plane, run, failureOf(failed), mayRetry);
  }
  const cancelled = executions.find(({ state }) => state === "CANCELLED");
  if (cancelled)
    return {
      status: "CANCELLED",
      failure: { code: "AUTOMATION_RUN_CANCELLED", subject: cancelled.workerName },
    };
  const { responses, omissions, files } = plane
    .service(executionQueue)
    .results(executions.map(({ id }) => id));
  return {
    status: "COMPLETED",
    failure: null,
    omissions,
    // Lists show its beginning, and whoever takes the last turn at a text has the final word.
    result: responses.toReversed().filter(Boolean).join("\n\n---\n\n"),
    artifacts: (run.workItemId ? [] : files).map(({ id, fileName, createdAt }) => ({
      id,
      artifactType: "FILE",
      name: fileName,
      uri: id,
      createdAt,
    })),
  };
}

/** Its requester may be away for days, and the next run would wait for this one. */
function answerForAbsent(plane: ControlPlane, { id: attemptId, state }: ExecutionRecord): void {
  const questions = plane
    .service(executionQueue)
    .answer(attemptId, { response: NOBODY_ANSWERS, userText: "" });
  if (questions <= MAX_QUESTIONS) return;
  // It has asked nothing, but stopped each time before it was done.
  const code = state === "AWAITING_INTERVENTION" ? "AUTOMATION_UNFINISHED" : "AUTOMATION_QUESTION_UNANSWERED";
  plane.service(executionQueue).stop(attemptId, code);
}

function flowOutcome(plane: ControlPlane, run: StoredRun, flow: FinishedRun): Outcome {
  const { id, status, errorMessage = "ORCHESTRATION_RUN_TIMED_OUT", orchestrationName: subject } = flow;
  if (status === "CANCELLED") return { status, failure: { code: "AUTOMATION_RUN_CANCELLED", subject } };
  if (status !== "COMPLETED") {
    const launcher = requireLauncher(plane);
    const failure = { code: errorMessage, subject, reason: launcher.whyFailed(flow) };
    return failedOutcome(plane, run, failure, launcher.canRetry(flow, id));
  }
  const runs = run.workItemId ? plane.services(orchestrationRunsOfSource)[0]?.(flow, run.workItemId) : [];
  const result = runs?.find(({ runId }) => runId === id)?.outputPayload;
  return {
    status,
    failure: null,
    omissions: withoutSteps(flow.omissions),
    isRejected: flow.isRejected,
    result,
  };
}

/** The run whose present attempt this is. */
export function runOfAttempt(
  plane: ControlPlane,
  attempt: Pick<ExecutionRecord, "id" | "tenantId" | "workspaceId">,
): StoredRun | undefined {
  const row = plane.sql.get`SELECT run_id, attempt FROM automation_attempts WHERE attempt_id = ${attempt.id}`;
  const run = row && runTable.find(plane, attempt, String(row["run_id"]));
  return run?.status === "RUNNING" && run.attempt === row?.["attempt"] ? run : undefined;
}

/** Call it with each change of those who work on a run. */
export function noteModelWait(plane: ControlPlane, attempt: ExecutionRecord | FinishedRun): void {
  const run = runOfAttempt(plane, attempt);
  if (!run) return;
  const waitsForModel = [attempt, ...executionsOf(plane, run)].some((each) => each.waitsForModel === true);
  if (waitsForModel !== (run.waitsForModel ?? false))
    runTable.update(plane, run, { id: run.id, tag: null, eventType: RUN_CHANGED }, { waitsForModel });
}

/** The automation's run ends when the orchestration's does, and as it did. */
export function followFlow(plane: ControlPlane, flow: FinishedRun): void {
  const run = runOfAttempt(plane, flow);
  if (run) save(plane, run, flowOutcome(plane, run, flow));
}

const ASKING: readonly string[] = ["AWAITING_INPUT", "AWAITING_INTERVENTION"];

export function followExecution(plane: ControlPlane, execution: ExecutionRecord): void {
  const isAsking = ASKING.includes(execution.state);
  if (!isAsking && !isTerminalExecutionState(execution.state)) return noteModelWait(plane, execution);
  const run = runOfAttempt(plane, execution);
  if (!run) return;
  if (isAsking) return plane.afterCommit(() => answerForAbsent(plane, execution));
  const executions = executionsOf(plane, run);
  if (executions.every(({ state }) => isTerminalExecutionState(state)))
    save(plane, run, outcomeOf(plane, run, executions));
}

/** Starts the attempts whose time has come. Returns whether more may be due. */
export function startDueAttempts(plane: ControlPlane): boolean {
  const due = plane.sql.all`SELECT data FROM automation_runs
    WHERE data ->> '$.nextAttemptAt' <= ${isoTime(plane.now())} LIMIT ${RETRIES_PER_CHECK}`;
  for (const row of due) {
    const run = JSON.parse(String(row["data"])) as StoredRun;
    plane.transaction(() => {
      const automation = automationTable.find(plane, run, run.automationId);
      if (automation) attempt(plane, automation, run, run.attempt + 1);
    });
  }
  return due.length === RETRIES_PER_CHECK;
}

function requireOwnRun(plane: ControlPlane, caller: WorkspaceCaller, id: string): StoredRun {
  const run = runTable.get(plane, caller, id.toLowerCase());
  if (run.createdBy !== caller.actorId) throw new ApiError(403, "AUTOMATION_OWNER_REQUIRED");
  return run;
}

/** Its creator may be signed in on several desktops that all know the folder. */
export function claimConversation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  runId: string,
  desktop: string,
): boolean {
  return plane.transaction(() => {
    const { id, status, conversationOpenedAt, conversationClaim: held } = requireOwnRun(plane, caller, runId);
    const isHeld = held !== undefined && held.desktop !== desktop && held.until > plane.now();
    if (status !== "COMPLETED" || conversationOpenedAt !== undefined || isHeld) return false;
    const claim = JSON.stringify({ desktop, until: plane.now() + CLAIM_MS });
    // Without an event, which would have the desktops look again.
    plane.sql.run`UPDATE automation_runs SET data = json_set(data, '$.conversationClaim', json(${claim}))
      WHERE workspace_id = ${caller.workspaceId} AND id = ${id}`;
    return true;
  });
}

/** The creator's desktop alone knows what has become of it. `hasBegun` tells a failed turn from one that never was. */
export function followConversation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  runId: string,
  { failure, hasBegun = false, omissions }: ConversationReport,
): void {
  plane.transaction(() => {
    const run = requireOwnRun(plane, caller, runId);
    // It was opened in time, and the report comes late.
    const isLate = run.failure?.code === RUN_MISSED && run.awaitsConversation === false;
    if ((run.status !== "COMPLETED" && !isLate) || (run.conversationOpenedAt && !hasBegun)) return;
    if (!opensConversation(loadDefinition(plane, run))) return;
    const { conversationOpenedAt = isoTime(plane.now()) } = run;
    if (failure) {
      const trace = hasBegun ? { conversationOpenedAt } : { result: "" };
      return void save(plane, run, { status: "FAILED", failure, awaitsConversation: false, ...trace });
    }
    const updated = runTable.update(
      plane,
      run,
      { id: run.id, tag: null, eventType: RUN_CHANGED },
      { status: "COMPLETED", failure: null, omissions, awaitsConversation: false, conversationOpenedAt },
    );
    const automation = automationTable.find(plane, run, run.automationId);
    if (automation) tellOfOmissions(plane, updated, automation);
  });
}

/** A conversation starts only on the run's own day. */
export function closeMissedConversations(plane: ControlPlane): void {
  const now = plane.now();
  for (const row of plane.sql
    .all`SELECT data FROM automation_runs WHERE data ->> '$.awaitsConversation' = 1`) {
    const run = JSON.parse(String(row["data"])) as StoredRun;
    const { inputSnapshot, createdAt, conversationClaim } = run;
    const isBeingOpened = conversationClaim !== undefined && conversationClaim.until > now;
    if (isBeingOpened || isSameDay(inputSnapshot.scheduledAt ?? createdAt, now, inputSnapshot.timezone))
      continue;
    plane.transaction(() =>
      save(plane, run, { status: "SKIPPED", failure: { code: RUN_MISSED }, awaitsConversation: false }),
    );
  }
}
