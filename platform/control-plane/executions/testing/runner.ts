import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import type {
  ClaimOrder,
  ExecutionAssignment,
  StatusReport,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { hashOf } from "../../login/secrets.ts";
import { runtimeRegistry } from "../../runtimeIdentity/services.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { executionQueue, type ExecutionTask } from "../services.ts";
import { timeOutOverdue } from "../transitions.ts";
import { testTask } from "./tasks.ts";

/** A workspace whose owner's desktop takes executions as the test says. */
export async function startTestRunner() {
  const started = await startTestWorkspace();
  const { plane, scope } = started;
  const enqueued: { idempotencyKey: string }[] = [];
  const { identity } = await registerTestDesktop(plane, scope, {
    fetch: (url, init) => {
      if (url.endsWith("/executions")) enqueued.push(JSON.parse(init.body as string) as (typeof enqueued)[0]);
      return fetch(url, init);
    },
  });
  const { logicalRuntimeId = "", registrationId = "" } =
    plane.service(runtimeRegistry).list(scope.workspaceId)[0] ?? {};
  plane.sql.run`UPDATE runtime_registrations SET credential_hash = ${hashOf("credential")}`;
  const runner = createOperationClient(runnerOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const as = [scope.tenantId, logicalRuntimeId, registrationId, "credential"] as const;
  const queue = plane.service(executionQueue);
  const claim = async (heldLeaseIds: string[] = [], waitMs = 0, order?: ClaimOrder) =>
    (await runner.claimExecutionLeaseV2(...as, { protocolVersion: 1, waitMs, heldLeaseIds, order }))
      .assignment;
  return {
    ...started,
    identity,
    enqueued,
    queue,
    claim,
    enqueue: (change?: Partial<ExecutionTask>) =>
      queue.enqueue({ ...scope, locale: "en-US" }, testTask("Count", change)).id,
    run: async (heldLeaseIds?: string[], order?: ClaimOrder) => {
      const lease = (await claim(heldLeaseIds, 0, order)) as ExecutionAssignment;
      const model = { provider: "CUSTOM", model: "test" };
      await runner.startExecutionLeaseV2(...as, lease.leaseId, { fencingToken: lease.fencingToken, model });
      return lease;
    },
    report: (
      { attemptId, leaseId, fencingToken }: ExecutionAssignment,
      sequence: number,
      rest?: Partial<StatusReport>,
    ) =>
      runner.reportExecutionStatusV2(...as, attemptId, {
        leaseId,
        fencingToken,
        sequence,
        messages: [],
        ...rest,
      }),
    keepAlive: ({ leaseId, fencingToken }: ExecutionAssignment, revision = 0, waitMs = 0) =>
      runner.keepExecutionLeaseAliveV2(...as, leaseId, { fencingToken, revision, waitMs }),
    pass: (milliseconds: number) => {
      started.wait(milliseconds);
      plane.sql.run`UPDATE runtime_registrations SET last_heartbeat_at = ${plane.now()}`;
      timeOutOverdue(plane);
    },
  };
}
