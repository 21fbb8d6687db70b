import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { subscribeToEvents } from "../../events/eventLog.ts";
import { claimNext, recoverUnheldLeases } from "../../executions/leases.ts";
import { SANDBOX_RUNTIME } from "../../executions/sandboxRuntime.ts";
import { controlPlaneModule } from "../../module.ts";

const report = (failure: unknown) =>
  console.error("[control-plane] An execution in the sandbox failed.", failure);

/** Claims the executions that are meant for the sandbox. They go on while no desktop is running. */
export const sandboxExecutions = controlPlaneModule({
  name: "sandboxExecutions",
  dependsOn: ["executions", "runners"],
  start(plane) {
    const shutdown = new AbortController();
    const running = new Set<Promise<void>>();
    let scheduled: NodeJS.Immediate | undefined;

    function run(assignment: ExecutionAssignment): void {
      const done = import("./worker.ts")
        .then(({ executeInSandbox }) => executeInSandbox(plane, assignment, shutdown.signal))
        .catch(report)
        .finally(() => running.delete(done));
      running.add(done);
    }

    function claim(): void {
      scheduled = undefined;
      try {
        for (let next; (next = plane.transaction(() => claimNext(plane, SANDBOX_RUNTIME)));) run(next);
      } catch (failure) {
        report(failure);
      }
    }

    plane.transaction(() => recoverUnheldLeases(plane, SANDBOX_RUNTIME, []));
    claim();
    // An execution that ends anywhere may leave room under its agent's concurrency limit.
    const unsubscribe = subscribeToEvents(plane, ({ envelope: { aggregateType, payload } }) => {
      if (aggregateType === "execution" && payload?.["state"] !== "RUNNING")
        scheduled ??= setImmediate(claim);
    });
    return async () => {
      unsubscribe();
      clearImmediate(scheduled);
      shutdown.abort();
      await Promise.all(running);
    };
  },
});
