/*
 * Reads the process ids that workers leave in their health files, and drives the control plane's
 * execution queue directly rather than through the desktop's page. The queue helper first waits
 * for a ready runtime, then returns functions that share one queue and one requester. An id from
 * enqueueing is what the waiting function takes to follow that execution.
 */
import type { ExecutionRecord, ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { executionQueue, type ExecutionTask } from "../../platform/control-plane/executions/services.ts";
import { testTask } from "../../platform/control-plane/executions/testing/tasks.ts";
import { runtimeRegistry } from "../../platform/control-plane/runtimeIdentity/services.ts";
import path from "node:path";
import { WORKER_HEALTH_FILE, type WorkerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { readFilesBelow } from "./files.ts";
import type { SignedInApplication } from "./signedInApplication.ts";
import { until } from "./workbench.ts";

/** The workers that have reported their health, whether or not they still run. */
export function workerPids({ instance }: SignedInApplication): number[] {
  const root = path.join(instance.userData, "runtime-host");
  // The constant is matched against the end of the name, so a prefixed file counts too. A folder
  // that doesn't exist yet gives an empty list.
  return readFilesBelow(root, (name) => name.endsWith(WORKER_HEALTH_FILE)).map(
    ({ content }) => (JSON.parse(String(content)) as WorkerHealth).pid,
  );
}

/** The queue as a domain uses it, once the desktop is a ready runtime of the current workspace. */
export async function openExecutions(app: SignedInApplication) {
  const { plane, actorId, workspace } = app;
  const queue = plane.service(executionQueue);
  // Asks the registry again at each call, so polling sees the readiness change.
  const runtime = () => plane.service(runtimeRegistry).defaultOf(workspace.id, actorId);
  await until("the desktop is a ready runtime", () => runtime()?.readiness === "READY");
  const requester = { actorId, workspaceId: workspace.id, locale: "en-US" } as const;
  return {
    queue,
    runtime,
    enqueue: (prompt: string, change?: Partial<ExecutionTask>) =>
      queue.enqueue(requester, testTask(prompt, change)).id,
    untilState: (id: string, state: ExecutionState): Promise<ExecutionRecord> =>
      until(`the execution is ${state}`, () => {
        const found = queue.find(id);
        // An execution that has finished in another state is reported with its own state and
        // message. One that isn't found, or is still under way, gives a falsy result, which means
        // another try.
        if (found?.finishedAt && found.state !== state)
          throw new Error(`${found.state}: ${found.failureSafeMessage}`);
        return found?.state === state && found;
      }),
  };
}
