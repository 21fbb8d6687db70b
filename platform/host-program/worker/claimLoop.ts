import { randomUUID } from "node:crypto";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  MAX_CLAIM_WAIT_MS,
  RUNNER_PROTOCOL_INCOMPATIBLE,
  RUNNER_PROTOCOL_VERSION,
  type ExecutionAssignment,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { backOff, isTransient, type Runner } from "./runner.ts";
import { codeOf, type StatusFiles } from "./statusFiles.ts";

export function healthAfter(failure: unknown, wasReady: boolean): WorkerHealth["state"] {
  // Restarting the worker would not end an outage, and would cost its running executions.
  if (isTransient(failure)) return wasReady ? "READY" : "UNAVAILABLE";
  const isUnderstood = failureField(failure, "status") !== 400;
  return isUnderstood && ![RUNNER_PROTOCOL_INCOMPATIBLE, "ROUTE_NOT_FOUND"].includes(codeOf(failure))
    ? "AUTH_REQUIRED"
    : "INCOMPATIBLE";
}

/** Claims executions while a slot is free. Once the signal aborts, it returns when the last of them has ended. */
export async function claimExecutions(
  { client, identity, totalSlots }: Runner,
  { log, reportHealth }: StatusFiles,
  execute: (assignment: ExecutionAssignment) => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  const running = new Map<string, Promise<unknown>>();
  const workerId = randomUUID();
  let number = 0;
  let wasReady = false;
  let failures = 0;
  let health: WorkerHealth["state"] = "UNAVAILABLE";
  const report = (state = health) => {
    health = state;
    reportHealth(state, failures, running.size);
  };
  while (!signal.aborted) {
    if (running.size >= totalSlots) {
      await Promise.race(running.values());
      continue;
    }
    try {
      // While its health is in doubt the worker asks for an immediate response.
      const waitMs: number = wasReady && failures === 0 ? MAX_CLAIM_WAIT_MS : 0;
      const request = {
        protocolVersion: RUNNER_PROTOCOL_VERSION,
        waitMs,
        heldLeaseIds: [...running.keys()],
        order: { workerId, number: (number += 1) },
        asksForLogins: true,
      };
      const { assignment } = await client.claimExecutionLeaseV2(...identity, request, { signal });
      wasReady = true;
      failures = 0;
      report("READY");
      if (!assignment) continue;
      const { leaseId } = assignment;
      running.set(
        leaseId,
        execute(assignment).finally(() => {
          running.delete(leaseId);
          report();
        }),
      );
      report();
    } catch (failure) {
      if (signal.aborted) break;
      failures += 1;
      log("claim-failed", { code: codeOf(failure) });
      report(healthAfter(failure, wasReady));
      await backOff(failure, failures, signal).catch(() => {});
    }
  }
  await Promise.all(running.values());
}
