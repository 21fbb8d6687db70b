import { setTimeout as delay } from "node:timers/promises";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { modelOperations } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import { runnerDeviceOperations } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import type { RuntimeHandoffRegistration } from "@corvane/client-sdk/runtimeIdentity/handoff.ts";
import { HOST_PROGRAM_VERSION } from "../version.ts";

const FIRST_RETRY_DELAY_MS = 100;
/** Well within a lease, so that one survives an outage that ends in time. */
const MAX_RETRY_DELAY_MS = 5000;
/** Few refusals end by themselves, as when a disabled workspace comes back. */
const MAX_REFUSED_DELAY_MS = 60_000;

export type RunnerRegistration = Pick<
  RuntimeHandoffRegistration,
  | "tenantId"
  | "workspaceId"
  | "logicalRuntimeId"
  | "registrationId"
  | "credential"
  | "serverUrl"
  | "totalSlots"
> &
  Partial<Pick<RuntimeHandoffRegistration, "actorId">>;

/** The worker's access to the control plane, through the desktop's bridge unless it is a device of its own. */
export function createRunner(registration: RunnerRegistration, fetchImpl?: typeof fetch) {
  const { tenantId, workspaceId, actorId, logicalRuntimeId, registrationId, credential, serverUrl } =
    registration;
  return {
    tenantId,
    workspaceId,
    /** Whose desktop it works for; nobody's when it is a device of its own. */
    owner: actorId === undefined ? undefined : { tenantId, workspaceId, actorId },
    serverUrl,
    totalSlots: registration.totalSlots,
    /** The first arguments of every runner operation. */
    identity: [tenantId, logicalRuntimeId, registrationId, credential] as const,
    client: createOperationClient(
      { ...runnerOperations, ...runnerDeviceOperations, ...modelOperations },
      { baseUrl: serverUrl, surface: "host-program", clientVersion: HOST_PROGRAM_VERSION, fetch: fetchImpl },
    ),
  };
}

export type Runner = ReturnType<typeof createRunner>;

export const isTransient = (failure: unknown): boolean =>
  failure instanceof ControlPlaneFailure &&
  (failure.status === undefined || failure.status >= 500 || failure.status === 408 || failure.status === 429);

/** With jitter, so that the workers of a workspace don't all return at once. */
export function backOff(failure: unknown, failures: number, signal: AbortSignal): Promise<void> {
  const longest = isTransient(failure) ? MAX_RETRY_DELAY_MS : MAX_REFUSED_DELAY_MS;
  const wait = Math.min(FIRST_RETRY_DELAY_MS * 2 ** failures, longest) * (0.5 + Math.random() / 2);
  return delay(wait, undefined, { signal });
}

/** Repeats a request through an outage. The execution's own time limit ends the attempts, by way of the signal. */
export async function persist<Result>(request: () => Promise<Result>, signal: AbortSignal): Promise<Result> {
  for (let failures = 0; ; failures += 1) {
    try {
      return await request();
    } catch (failure) {
      if (!isTransient(failure)) throw failure;
      await backOff(failure, failures, signal);
    }
  }
}
