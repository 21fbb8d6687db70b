/*
 * Takes a member's request to run an agent at once and puts it in the execution queue.
 * `enqueueDirect` lets `idempotent` answer a repeated key; otherwise `enqueue` finds the worker's
 * workspace, acts there as the caller, uses up the desktop's assertion if there is one, and checks
 * the request against the worker's current profile. `directWork` then settles the prompt and the
 * source. An invocation decides model, approvals and files by itself, while a plain request brings
 * skills and a work item.
 */
import type { DirectExecutionRequestBody } from "@corvane/client-sdk/controlPlane/operations/executions.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { DELEGATION_BACKGROUND_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import { ApiError, type Caller, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { directExecutionDigest } from "../runtimeIdentity/digests.ts";
import { originAssertions } from "../runtimeIdentity/services.ts";
import { idempotent } from "../storage/idempotency.ts";
import { isNextRun } from "./blocked.ts";
import { actAs } from "./queue.ts";
import { executionQueue, executionWorkers, type ExecutionTask } from "./services.ts";

/**
 * All parts may be missing, so a bare "PT" matches too and counts as zero.
 */
const DURATION = /^PT(?:(\d+)H)?(?:(\d+)M)?(?:(\d+(?:\.\d{1,3})?)S)?$/;
const MAX_DURATION_MS = 7 * 24 * 60 * 60_000;

const invalid = (field: string) => new ApiError(400, "REQUEST_INVALID", { field });

function parseDuration(duration: string, field: string): number {
  // Text that doesn't match leaves the three at zero, so it fails the minimum of one second below,
  // like "PT0S". "PT1H30M" gives 3600 + 1800 seconds, thus 5_400_000 ms, and seven days is the
  // longest allowed.
  const [, hours = 0, minutes = 0, seconds = 0] = DURATION.exec(duration) ?? [];
  const milliseconds = Math.round((Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000);
  if (milliseconds < 1000 || milliseconds > MAX_DURATION_MS) throw invalid(field);
  return milliseconds;
}

interface DirectWork {
  readonly workerId: string;
  readonly prompt: string;
  readonly isTest?: boolean | undefined;
  /** The workbench conversation that it belongs to, if any. */
  readonly conversationId?: string | undefined;
}

/** Each run starts afresh, and its conversation tells only what earlier ones have answered. */
export function directWork(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { workerId, prompt, isTest = false, conversationId }: DirectWork,
): Pick<ExecutionTask, "prompt" | "source"> {
  if (isTest) return { prompt, source: { type: "AGENT_TEST" } };
  if (!conversationId) return { prompt, source: { type: "DIRECT" } };
  const cutOff = isNextRun(prompt)
    ? []
    : plane.service(executionQueue).cutOffIn(caller, { conversationId, workerId });
  // The marker is added once: where a delegation has brought its own background, what was cut off
  // joins that after a blank line.
  const seam = prompt.includes(DELEGATION_BACKGROUND_MARKER) ? "\n\n" : DELEGATION_BACKGROUND_MARKER;
  const background = [
    "What you had done here before you were stopped or failed. If the task goes on with that, don't do it again; if it is a new one, do all of it:",
    ...cutOff,
  ].join("\n");
  return {
    prompt: cutOff.length === 0 ? prompt : prompt + seam + background,
    source: { type: "DIRECT", id: conversationId },
  };
}

function enqueue(
  plane: ControlPlane,
  account: Caller,
  tenantId: string,
  { originAssertion, agentInvocation: invocation, ...fields }: DirectExecutionRequestBody,
): ExecutionRecord {
  const direct = { ...fields, ...(invocation && { agentInvocation: invocation }) };
  const { workerId, request } = direct;
  const [workers] = plane.services(executionWorkers);
  const workspaceId = workers?.workspaceOf(workerId);
  // The worker tells the workspace, not the request. An unknown worker and one of another tenant
  // give the same 404.
  const caller = workspaceId === undefined ? undefined : actAs(plane, { ...account, workspaceId });
  if (!workers || caller?.tenantId !== tenantId) throw new ApiError(404, "WORKER_NOT_FOUND");
  const desktop =
    originAssertion &&
    plane.service(originAssertions).consume(caller, originAssertion, directExecutionDigest(direct));
  // Every execution works in a fresh folder of its own.
  if (request.repository !== "" || request.workingDirectory !== "workspace") {
    throw new ApiError(422, "EXECUTION_WORKING_DIRECTORY_UNSUPPORTED");
  }
  if (request.requiredCapabilities.some((capability) => capability !== "CV_AGENT")) {
    throw new ApiError(422, "EXECUTION_CAPABILITY_UNAVAILABLE");
  }
  // `??` keeps an empty prompt of an invocation, which is then refused rather than replaced by the
  // brief.
  const prompt = invocation?.prompt ?? request.taskBrief;
  if (prompt.trim() === "") throw invalid("request.taskBrief");
  const worker = workers.profile(caller, workerId, direct);
  // The worker may have been edited since the invocation was made, and would then run with other
  // settings than expected.
  if (invocation && invocation.expectedWorkerVersion !== worker.version) {
    throw new ApiError(
      409,
      invocation.agentTestRun ? "AGENT_TEST_VERSION_CHANGED" : "AGENT_RUN_VERSION_CHANGED",
    );
  }
  // A set, since a skill may be the worker's own and also be asked for in the request.
  const skillIds = new Set([...(worker.skillIds ?? []), ...request.knowledge.map(({ skillId }) => skillId)]);
  return plane.service(executionQueue).enqueue(caller, {
    // The assertion of an invocation covers nothing of `request` that could change what the agent does.
    ...(invocation
      ? {
          worker: {
            ...worker,
            model: invocation.modelSelection,
            approvalPolicy: invocation.approvalPolicy ?? worker.approvalPolicy,
          },
          inputFileIds: invocation.attachmentIds,
        }
      : {
          worker: { ...worker, skillIds: [...skillIds], hasChosenSkills: true },
          workItemId: request.workItemId,
        }),
    ...directWork(plane, caller, {
      workerId: worker.id,
      prompt,
      isTest: invocation?.agentTestRun,
      conversationId: invocation?.conversationId,
    }),
    userText: invocation?.userText ?? "",
    isReadByOthers: invocation?.isReadByOthers,
    runtimeId: desktop?.logicalRuntimeId,
    priority: request.priority,
    timeoutMs: parseDuration(request.timeout, "request.timeout"),
    queueTimeoutMs: parseDuration(request.queueTimeout, "request.queueTimeout"),
  });
}

/**
 * The assertion isn't part of `input`: a repeated key with the same four values gets the earlier
 * record without the assertion being consumed again, and one with other values conflicts.
 */
export const enqueueDirect = (
  plane: ControlPlane,
  caller: Caller,
  tenantId: string,
  body: DirectExecutionRequestBody,
): ExecutionRecord =>
  idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "enqueueExecutionV2",
      key: body.idempotencyKey,
      input: [tenantId, body.workerId, body.request, body.agentInvocation],
    },
    () => enqueue(plane, caller, tenantId, body),
  );
