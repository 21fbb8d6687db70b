/*
 * Starts a workspace with a registered desktop and lets a test act as that desktop's worker over
 * HTTP. A test queues work with `enqueue`, claims and starts it with `run`, and passes the
 * assignment it got to `report` and `keepAlive`, which take the lease id and fencing token from
 * it. Time is moved with `pass`. These share one control plane, and a further computer from
 * addComputer is registered in the same workspace.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import type {
  ClaimOrder,
  ExecutionAssignment,
  StatusReport,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { hashOf } from "../../login/secrets.ts";
import { runtimeRegistry, type RuntimeRegistration } from "../../runtimeIdentity/services.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { executionQueue, type ExecutionTask } from "../services.ts";
import { timeOutOverdue } from "../transitions.ts";
import { testTask } from "./tasks.ts";

type TestPlane = Awaited<ReturnType<typeof startTestWorkspace>>["plane"];

/** What the worker of a registered computer calls. */
function workerOf(plane: TestPlane, registration: RuntimeRegistration | undefined) {
  const { tenantId = "", logicalRuntimeId = "", registrationId = "" } = registration ?? {};
  // Gives all registrations the same known credential, so the worker can sign in as its computer.
  // A later call for another computer writes the same hash, and the first worker goes on working.
  plane.sql.run`UPDATE runtime_registrations SET credential_hash = ${hashOf("credential")}`;
  const runner = createOperationClient(runnerOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const as = [tenantId, logicalRuntimeId, registrationId, "credential"] as const;
  const claim = async (heldLeaseIds: string[] = [], waitMs = 0, order?: ClaimOrder) =>
    (await runner.claimExecutionLeaseV2(...as, { protocolVersion: 1, waitMs, heldLeaseIds, order }))
      .assignment;
  return {
    runtimeId: logicalRuntimeId,
    claim,
    // Something has to be queued already: the claim is made with a wait of 0, and the cast hides a
    // missing assignment.
    run: async (heldLeaseIds?: string[], order?: ClaimOrder) => {
      const lease = (await claim(heldLeaseIds, 0, order)) as ExecutionAssignment;
      const model = { provider: "CUSTOM", model: "test" };
      await runner.startExecutionLeaseV2(...as, lease.leaseId, { fencingToken: lease.fencingToken, model });
      return lease;
    },
    // `rest` comes last, so a test can replace the empty messages or add an outcome or an
    // approval.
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
  };
}

/** A workspace whose owner's desktop takes executions as the test says. */
export async function startTestRunner() {
  const started = await startTestWorkspace();
  const { plane, scope } = started;
  const enqueued: { idempotencyKey: string }[] = [];
  const { identity, root } = await registerTestDesktop(plane, scope, {
    fetch: (url, init) => {
      // Noted before the request goes out, so one that fails or is repeated is in the list as
      // well.
      if (url.endsWith("/executions")) enqueued.push(JSON.parse(init.body as string) as (typeof enqueued)[0]);
      return fetch(url, init);
    },
  });
  const queue = plane.service(executionQueue);
  const registry = plane.service(runtimeRegistry);
  return {
    ...started,
    ...workerOf(plane, registry.list(scope.workspaceId)[0]),
    identity,
    /** Of what the desktop has stored. */
    root,
    enqueued,
    queue,
    enqueue: (change?: Partial<ExecutionTask>) =>
      queue.enqueue({ ...scope, locale: "en-US" }, testTask("Count", change)).id,
    /** Another computer of the owner. */
    async addComputer() {
      // The new registration is found as the one that wasn't there before, which doesn't depend on
      // the order of the list.
      const earlier = registry.list(scope.workspaceId).map(({ registrationId }) => registrationId);
      const { identity: other } = await registerTestDesktop(plane, scope);
      const added = registry
        .list(scope.workspaceId)
        .find(({ registrationId }) => !earlier.includes(registrationId));
      return { ...workerOf(plane, added), identity: other };
    },
    /** All computers stay on. */
    pass: (milliseconds: number) => {
      // The heartbeats are set after the clock has moved and before the timeouts are applied;
      // otherwise the computers would seem silent for all that time.
      started.wait(milliseconds);
      plane.sql.run`UPDATE runtime_registrations SET last_heartbeat_at = ${plane.now()}`;
      timeOutOverdue(plane);
    },
  };
}
