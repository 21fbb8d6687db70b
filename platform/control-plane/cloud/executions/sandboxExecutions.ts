import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { subscribeToEvents } from "../../events/eventLog.ts";
import { claimNext, recoverUnheldLeases } from "../../executions/leases.ts";
import { SANDBOX_RUNTIME } from "../../executions/sandboxRuntime.ts";
import { executionQueue } from "../../executions/services.ts";
import { controlPlaneModule } from "../../module.ts";

const CLAIM_INTERVAL_MS = 30_000;

const report = (failure: unknown) =>
  console.error("[control-plane] An execution in the sandbox failed.", failure);

/** Claims the executions that are meant for the sandbox. They continue while no desktop is running. */
export const sandboxExecutions = controlPlaneModule({
  name: "sandboxExecutions",
  dependsOn: ["executions", "runners"],
  start(plane) {
    const shutdown = new AbortController();
    const workspacesRoot = path.join(plane.dataRoot, "sandbox", "executions");
    /** With the attempt that each works on. */
    const running = new Map<Promise<void>, string>();
    let cleaning = Promise.resolve();
    let scheduled: NodeJS.Immediate | undefined;

    /** Results are in the file store. An execution that waits for a person resumes in its folder. */
    async function removeEndedFolders(): Promise<void> {
      for (const attemptId of await readdir(workspacesRoot).catch(() => [])) {
        if (shutdown.signal.aborted || running.values().some((id) => id === attemptId)) continue;
        const state = plane.service(executionQueue).find(attemptId)?.state;
        if (!state || isTerminalExecutionState(state))
          await rm(path.join(workspacesRoot, attemptId), { recursive: true, force: true }).catch(report);
      }
    }
    const cleanUp = () => void (cleaning = cleaning.then(removeEndedFolders).catch(report));

    function run(assignment: ExecutionAssignment): void {
      const done = import("./worker.ts")
        .then(({ executeInSandbox }) => executeInSandbox(plane, assignment, workspacesRoot, shutdown.signal))
        .catch(report)
        .finally(() => {
          running.delete(done);
          cleanUp();
        });
      running.set(done, assignment.attemptId);
    }

    function claim(): void {
      scheduled = undefined;
      cleanUp();
      try {
        for (
          let next;
          (next = plane.transaction(() => claimNext(plane, SANDBOX_RUNTIME, { asksForLogins: true })));
        )
          run(next);
      } catch (failure) {
        report(failure);
      }
    }

    plane.transaction(() => recoverUnheldLeases(plane, SANDBOX_RUNTIME, { heldLeaseIds: [] }));
    claim();
    // An execution that ends anywhere may leave room under its agent's concurrency limit.
    const unsubscribe = subscribeToEvents(plane, ({ envelope: { aggregateType, payload } }) => {
      if (aggregateType === "execution" && payload?.["state"] !== "RUNNING")
        scheduled ??= setImmediate(claim);
    });
    // An earlier workspace gets its sandbox as soon as its administrator's desktop has started.
    const waking = setInterval(claim, CLAIM_INTERVAL_MS).unref();
    return async () => {
      clearInterval(waking);
      unsubscribe();
      clearImmediate(scheduled);
      shutdown.abort();
      await Promise.all(running.keys());
      await cleaning;
    };
  },
});
