/*
 * Starts workers' runs, reports on them, and gives the execution queue and the usage ledger what
 * they need to know about workers. Starting a run checks access, version and profile, then
 * enqueues an execution. `trackExecution` observes executions, admitting new ones and keeping the
 * worker's counters, so work enqueued by other domains meets the same limits. The provided
 * services look the worker up again on each call, because it may have changed or gone since the
 * execution was enqueued.
 */
import type { AgentRunStart, ModelHealth } from "@corvane/client-sdk/agents/activity.ts";
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { SHARED_ANSWER } from "@corvane/client-sdk/agents/sharedAnswers.ts";
import {
  agentRunOperations,
  type RunStartRequest,
} from "@corvane/client-sdk/controlPlane/operations/agentRuns.ts";
import {
  isTerminalExecutionState,
  type ExecutionRecord,
  type ExecutionState,
} from "@corvane/client-sdk/executions/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import type { Readers } from "../../audiences/services.ts";
import { directWork } from "../../executions/directExecution.ts";
import { actAs } from "../../executions/queue.ts";
import {
  executionObservers,
  executionQueue,
  executionResources,
  executionWorkers,
} from "../../executions/services.ts";
import { newId } from "../../ids.ts";
import { askOffering } from "../../models/answerOffering.ts";
import { listOfferings } from "../../models/offerings.ts";
import { RULES_MODEL } from "../../models/rulesChat.ts";
import {
  ApiError,
  controlPlaneModule,
  unlessRefused,
  type ControlPlane,
  type WorkspaceCaller,
} from "../../module.ts";
import { findOwnRuntime } from "../../runtimeIdentity/ownRuntime.ts";
import { provide } from "../../services.ts";
import { modelCallObservers, modelCallWorkers } from "../../usage/services.ts";
import {
  requireEmployee,
  requireInvokable,
  requireWorker,
  workerArchived,
  workerNotFound,
} from "../access.ts";
import { pageOf } from "../directory.ts";
import { employeeMessageCheck, employeeSchedules } from "../services.ts";
import { deletedWithWorker, findWorker, type Worker } from "../store.ts";
import { requireOffering } from "../workerModels.ts";
import { requireMonthlyBudget, workerOfCall } from "./budgets.ts";
import { limitContext, recallFor } from "./context.ts";
import { evaluateReply, evaluations, FORGET_REASONS, isJudged } from "./evaluations.ts";
import { runPage, tokenUsageOf } from "./history.ts";
import { describeRole, equipmentOf, ownModelOf, profileOf, workerInstructions } from "./profile.ts";
import {
  ADD_CONVERSATION_RUNS,
  announceActivity,
  CREATE_CONVERSATION_USAGE,
  CREATE_WORKER_RUNS,
  KEEP_FORGOTTEN_RUNS,
  observeCall,
} from "./usage.ts";

const HEALTH_CHECK_TIMEOUT_MS = 30_000;
/** For whoever judges by it. */
const WORK_IS_MISSING = "What the employee was asked and has found is missing here.";

/** Every new execution passes here, whichever domain enqueues or retries it. */
function admit(
  plane: ControlPlane,
  worker: Worker,
  { retryOf, source, requesterId, workspaceId }: ExecutionRecord,
) {
  // Refusals are thrown, and `trackExecution` calls this before it counts anything, so a refused
  // execution leaves the counters alone.
  if (worker.lifecycle === "ARCHIVED") throw workerArchived();
  // `startRun` checks "USE" for a first start, but a retry arrives as a new execution without
  // passing there. The requester may have lost access since, so it is checked again, for the
  // requester and not for whoever retries.
  if (retryOf !== null && (source.type === "DIRECT" || source.type === "AGENT_TEST")) {
    requireWorker(
      plane,
      actAs(plane, { actorId: requesterId, workspaceId, locale: "en-US" }),
      worker.id,
      "USE",
    );
  }
  requireMonthlyBudget(plane, worker);
}

function trackExecution(
  plane: ControlPlane,
  execution: ExecutionRecord,
  previous: ExecutionState | undefined,
): void {
  // No previous state means that the execution has just been created.
  const isNew = previous === undefined;
  // Only creation and the end change the counters; steps between, such as from queued to running,
  // are ignored.
  if (!isNew && !isTerminalExecutionState(execution.state)) return;
  const worker = findWorker(plane, execution, execution.workerId);
  // A deleted worker has no row left to count on, and its executions may still end without an
  // error.
  if (!worker) return;
  if (isNew) admit(plane, worker, execution);
  // A start adds one active execution and one run; an end takes only the active one back. With 2
  // active and 10 runs, a start gives 3 and 11, and its end 2 and 11. `max` keeps the active count
  // from going below zero.
  plane.sql.run`UPDATE workers SET active_executions = max(0, active_executions + ${isNew ? 1 : -1}),
    run_count = run_count + ${Number(isNew)}, last_activity_at = ${execution.lastActivityAt} WHERE id = ${worker.id}`;
  announceActivity(plane, worker);
}

/** Desktops start runs this way only where members may choose a computer. Other work ignores the worker's. */
function startRun(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  kind: WorkerKind | undefined,
  id: string,
  request: RunStartRequest,
  isTest = false,
): AgentRunStart {
  const { prompt, userText, isReadByOthers, conversationId, approvalPolicy } = request;
  const { expectedVersion, attachmentIds = [] } = request;
  // Without a `kind`, as for tests, agents and digital employees both pass.
  const worker = requireWorker(plane, caller, id, "USE", kind);
  // Refuses to run a configuration other than the one the client last saw: a client that expects
  // version 4 gets a 409 once the worker is at 5.
  if (worker.version !== expectedVersion) {
    throw new ApiError(409, isTest ? "AGENT_TEST_VERSION_CHANGED" : "AGENT_RUN_VERSION_CHANGED");
  }
  // Throws for a provider that can't run here or a model the caller may not use, so nothing is
  // enqueued in those cases.
  const profile = profileOf(plane, caller, worker);
  const runtimeId = findOwnRuntime(plane, caller, worker.configuration.runtimeId)?.logicalRuntimeId;
  // The request's approval policy wins over the profile's, which is why it comes after the spread.
  const execution = plane.service(executionQueue).enqueue(caller, {
    worker: { ...profile, approvalPolicy: approvalPolicy ?? profile.approvalPolicy },
    runtimeId,
    ...directWork(plane, caller, { workerId: worker.id, prompt, isTest, conversationId }),
    userText,
    isReadByOthers,
    inputFileIds: attachmentIds,
  });
  return {
    attemptId: execution.id,
    state: execution.state,
    provider: execution.provider,
    model: execution.model ?? "",
    thinkingLevel: worker.configuration.thinkingLevel,
    configurationVersion: worker.version,
    // The desktop takes a runtime here for the worker's own, and cancels a run on any other.
    ...(runtimeId !== undefined && { runtimeId }),
    skillCount: profile.skillIds?.length ?? 0,
    mcpCount: profile.mcpServerIds?.length ?? 0,
    createdAt: execution.createdAt,
  };
}

/**
 * Without `check` this only resolves the configured model, for which "VIEW" is enough. With it the
 * model is really asked, which needs "USE". A model that fails is an answer with status
 * "UNAVAILABLE", not an error; only the access check and the listing of offerings stand outside
 * the `try`.
 */
async function modelHealth(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  check: boolean,
): Promise<ModelHealth> {
  const employee = requireEmployee(plane, caller, id, check ? "USE" : "VIEW");
  // With neither a model of its own nor any chat offering to fall back on, the employee is
  // answered by the rules model. No call is made for it, even with `check`.
  if (employee.configuration.model === undefined && listOfferings(plane, caller, "CHAT").length === 0) {
    return { status: "CONFIGURED", model: RULES_MODEL };
  }
  // Declared outside the `try` so that a failed call still tells which model it was. It stays
  // empty when the offering itself can't be resolved.
  let names = {};
  try {
    const offering = requireOffering(plane, caller, employee);
    names = { provider: offering.configuration.provider, model: offering.name };
    if (!check) return { status: "CONFIGURED", ...names };
    const start = performance.now();
    // Whichever comes first ends the call: the caller's own signal or the 30 seconds.
    const signal = AbortSignal.any([caller.signal, AbortSignal.timeout(HEALTH_CHECK_TIMEOUT_MS)]);
    await askOffering(plane, caller, offering, "Reply with OK.", signal);
    return { status: "HEALTHY", ...names, latencyMillis: Math.round(performance.now() - start) };
  } catch (failure) {
    // An `ApiError` carries its code as its message. Whatever else is thrown counts as an
    // unreachable provider.
    const code = failure instanceof ApiError ? failure.message : "MODEL_PROVIDER_UNREACHABLE";
    return { status: "UNAVAILABLE", ...names, code };
  }
}

/**
 * The migrations build on each other: `CREATE_WORKER_RUNS` copies from `conversation_usage` and
 * needs the columns that `ADD_CONVERSATION_RUNS` adds, and `KEEP_FORGOTTEN_RUNS` updates the table
 * it creates. New ones belong at the end.
 */
export const agentRuns = controlPlaneModule({
  name: "agentRuns",
  dependsOn: ["agents"],
  operations: agentRunOperations,
  migrations: {
    "create-evaluations": evaluations.createTable(),
    "index-evaluations": evaluations.createIndex("employeeId"),
    "own-evaluations": deletedWithWorker("reply_evaluations", "employeeId"),
    "create-conversation-usage": CREATE_CONVERSATION_USAGE,
    "add-conversation-runs": ADD_CONVERSATION_RUNS,
    "create-worker-runs": CREATE_WORKER_RUNS,
    "forget-evaluation-reasons": FORGET_REASONS,
    "keep-forgotten-runs": KEEP_FORGOTTEN_RUNS,
  },
  provides: [
    provide(modelCallWorkers, workerOfCall),
    provide(modelCallObservers, observeCall),
    provide(employeeMessageCheck, (plane) => async (caller, employeeId, { content, evaluationId }) => {
      const employee = requireEmployee(plane, caller, employeeId, "USE");
      const known = evaluationId && evaluations.find(plane, caller, evaluationId);
      if (known && known.passed && known.employeeId === employee.id) return;
      const message = { query: "", answer: content, evidence: WORK_IS_MISSING };
      const purpose = "MESSAGE_DELIVERY";
      const { passed, reasons } = await evaluateReply(plane, caller, employee, { ...message, purpose });
      if (!passed) throw new ApiError(422, "EMPLOYEE_REPLY_EVALUATION_REJECTED", { reasons });
    }),
    provide(executionWorkers, (plane) => ({
      workspaceOf: (id) =>
        plane.sql.get`SELECT workspace_id FROM workers WHERE id = ${id.toLowerCase()}`?.["workspace_id"] as
          | string
          | undefined,
      // When an agent is invoked directly the caller brings the model, so the worker's own isn't
      // resolved and can't make this throw.
      profile: (caller, id, direct) =>
        profileOf(plane, caller, requireWorker(plane, caller, id, "USE"), !direct?.agentInvocation),
      // Reads the worker as it is now, not as it was when the execution was enqueued. A deleted
      // worker gives undefined.
      settings(execution) {
        const worker = findWorker(plane, execution, execution.workerId);
        if (!worker) return undefined;
        // A function, so that the requester is only looked up when the model is needed, and within
        // `unlessRefused`.
        const caller = () =>
          actAs(plane, { ...execution, actorId: execution.requesterId, locale: defaultLocale });
        // A conversation brings its own model along.
        const hasOwnModel = !isOneOf(execution.source.type, ["DIRECT", "AGENT_TEST"]);
        // If the requester may no longer use the model, no model keys are returned at all:
        // spreading `false` or undefined adds nothing.
        const model = hasOwnModel && unlessRefused(() => ownModelOf(plane, caller(), worker));
        return { instructions: workerInstructions(worker), ...equipmentOf(plane, worker), ...model };
      },
      isJudged(execution) {
        const worker = findWorker(plane, execution, execution.workerId);
        return worker !== undefined && isJudged(worker);
      },
      // Unlike `settings` and `isJudged`, this throws for a deleted worker, since there is nobody
      // left to evaluate for.
      evaluate(execution, reply) {
        const { id, workerId, requesterId, workspaceId } = execution;
        const worker = findWorker(plane, execution, workerId);
        if (!worker) throw workerNotFound();
        const queue = plane.service(executionQueue);
        const caller = actAs(plane, {
          actorId: requesterId,
          workspaceId,
          locale: queue.localeOf(id) ?? defaultLocale,
        });
        // Leaves out the recall below for a worker whose replies aren't judged.
        if (!isJudged(worker)) return evaluateReply(plane, caller, worker, reply);
        const recalled = recallFor(
          plane,
          worker,
          requesterId,
          queue.audience(id).readers,
          queue.subjectOf(id),
        );
        // Its worker tells all that it was told.
        const isTold = reply.evidence.includes(recalled);
        // Puts what was recalled before the evidence unless the evidence already has it word for
        // word. An empty recall counts as contained, so it adds no blank lines.
        const evidence = isTold ? reply.evidence : `${recalled}\n\n${reply.evidence}`;
        return evaluateReply(plane, caller, worker, { ...reply, evidence });
      },
    })),
    provide(
      executionObservers,
      (plane) => (execution, previous) => trackExecution(plane, execution, previous),
    ),
    provide(executionResources, (plane) => (execution) => {
      const { id, workerId, requesterId } = execution;
      const queue = plane.service(executionQueue);
      const { readers, place } = queue.audience(id);
      // The note is added when others than the member read the answer, except on the phone.
      const note = readers === "member" || place === "phone" ? "" : SHARED_ANSWER;
      const worker = findWorker(plane, execution, workerId);
      // Agents, and workers deleted meanwhile, get the note but no recalled background.
      if (worker?.workerKind !== "DIGITAL_EMPLOYEE") return { instructions: note };
      const recalled = recallFor(plane, worker, requesterId, readers, queue.subjectOf(id));
      return { instructions: note, background: limitContext(recalled) };
    }),
  ],
  handlers: (plane) => {
    // An agent gets the same error here as a worker that doesn't exist.
    const invokedEmployee: typeof requireInvokable = (...target) => {
      const worker = requireInvokable(...target);
      if (worker.workerKind !== "DIGITAL_EMPLOYEE") throw workerNotFound();
      return worker;
    };
    // The role comes before what is recalled for these readers and this task. Trimming first keeps
    // blank ends from using up the limit. The snapshot id is new on each call, and nothing is
    // stored under it here.
    function prepareContext(
      employee: Worker,
      { actorId }: WorkspaceCaller,
      readers: Readers,
      { runId, taskBrief }: { readonly runId: string; readonly taskBrief: string },
    ) {
      const context = `${describeRole(employee)}\n\n${recallFor(plane, employee, actorId, readers, taskBrief)}`;
      return { snapshotId: newId(), runId, renderedContext: limitContext(context.trim()) };
    }
    return {
      startAgentTestV1: (caller, _tenant, _workspace, id, request) =>
        startRun(plane, caller, undefined, id, request, true),
      startAgentRunV1: (caller, _tenant, _workspace, id, request) =>
        startRun(plane, caller, "AGENT", id, request),
      startDigitalEmployeeRunV1: (caller, _tenant, _workspace, id, request) =>
        startRun(plane, caller, "DIGITAL_EMPLOYEE", id, request),
      // "VIEW" opens the list, and `runPage` then leaves out executions that this member may not
      // see.
      listWorkerRunsV1: (caller, _tenant, _workspace, id, query) =>
        runPage(plane, caller, requireWorker(plane, caller, id, "VIEW"), query),
      listDigitalEmployeeSchedulesV1(caller, _tenant, _workspace, id, query) {
        const employee = requireEmployee(plane, caller, id, "VIEW");
        // Gathers the schedules of all providers before paging; without a provider the page is
        // empty.
        const schedules = plane.services(employeeSchedules).flatMap((list) => list(caller, employee.id));
        return pageOf(schedules, query);
      },
      digitalEmployeeTokenUsage: (caller, _tenant, _workspace, id, range) =>
        tokenUsageOf(plane, requireEmployee(plane, caller, id, "VIEW"), range),
      // Only the text "true" makes a real model call.
      digitalEmployeeModelHealth: (caller, _tenant, _workspace, id, check) =>
        modelHealth(plane, caller, id, check === "true"),
      // Differs from the open variant below only in its readers, which decide what may be
      // recalled: the member alone here, everybody there.
      prepareWorkbenchDigitalEmployeeContextV1: (caller, _tenant, _workspace, id, { invocation, ...task }) =>
        prepareContext(invokedEmployee(plane, caller, id, invocation), caller, "member", task),
      prepareOpenDigitalEmployeeContextV1: (caller, _tenant, _workspace, id, { invocation, ...task }) =>
        prepareContext(invokedEmployee(plane, caller, id, invocation), caller, "everybody", task),
      evaluateEmployeeReplyV1: (caller, _tenant, _workspace, id, request) =>
        evaluateReply(plane, caller, invokedEmployee(plane, caller, id, request.invocation), request),
    };
  },
});
