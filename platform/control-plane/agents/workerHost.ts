import { isDeepStrictEqual } from "node:util";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionEnvironment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { findOwnRuntime } from "../runtimeIdentity/ownRuntime.ts";
import type { Member } from "./services.ts";
import type { StoredConfiguration, Worker } from "./store.ts";

/** What a worker takes from a member's computer: a place to run, and variables. */

/** Members choose only among their own computers, but an edit may leave somebody else's choice alone. */
export const maySetRuntime = (
  plane: ControlPlane,
  member: Member,
  runtimeId: string | undefined,
  current?: Worker,
): boolean =>
  runtimeId === undefined ||
  runtimeId === current?.configuration.runtimeId ||
  findOwnRuntime(plane, member, runtimeId) !== undefined;

export const environmentAuthorOf = (
  { actorId }: Member,
  { environmentReferences }: StoredConfiguration,
  current?: Worker,
): string | undefined =>
  current && isDeepStrictEqual(environmentReferences, current.configuration.environmentReferences)
    ? current.environmentAuthorId
    : actorId;

export function environmentOf(worker: Worker, execution: ExecutionRecord): ExecutionEnvironment | undefined {
  const references = worker.configuration.environmentReferences;
  if (Object.keys(references).length === 0) return undefined;
  // The sandbox's variables would be those of the control plane.
  if (execution.executionBackend === "CLOUD_SANDBOX")
    throw new ApiError(422, "EXECUTION_ENVIRONMENT_UNAVAILABLE");
  return { references, needsApproval: worker.environmentAuthorId !== execution.requesterId };
}
