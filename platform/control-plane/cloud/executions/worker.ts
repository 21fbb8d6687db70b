import path from "node:path";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { AgentProcesses } from "../../../host-program/execution/agentProcess.ts";
import { execute } from "../../../host-program/execution/execute.ts";
import { createRunner } from "../../../host-program/worker/runner.ts";
import { SANDBOX_RUNTIME, SANDBOX_RUNTIME_CREDENTIAL } from "../../executions/sandboxRuntime.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";

/** In a checkout, or beside the control plane in the build. */
const agentRuntime = {
  node: process.execPath,
  entry: path.join(
    import.meta.dirname,
    import.meta.filename.endsWith(".ts") ? "../../../agent-runtime/main.ts" : "../agentic-cli/dist/index.js",
  ),
};

/** Runs an execution as a desktop's worker does, over the same protocol, in a folder of the control plane. */
export async function executeInSandbox(
  plane: ControlPlane,
  assignment: ExecutionAssignment,
  workspacesRoot: string,
  shutdown: AbortSignal,
) {
  const { attemptId } = assignment;
  const execution = plane.service(executionQueue).find(attemptId);
  if (!execution) throw new Error("EXECUTION_NOT_FOUND");
  const { tenantId, workspaceId } = execution;
  const serverUrl = await plane.origin;
  const runner = createRunner(
    { ...SANDBOX_RUNTIME, tenantId, workspaceId, serverUrl, credential: SANDBOX_RUNTIME_CREDENTIAL },
    // A worker waits out an outage, but this one ends with the server.
    async (...request) => (shutdown.aborted ? new Response(null, { status: 410 }) : fetch(...request)),
  );
  // Nobody else's execution may get its process.
  const agents = new AgentProcesses(agentRuntime, workspacesRoot);
  const context = { runner, agents, workspacesRoot, log: () => undefined, shutdown, removesFolders: true };
  await execute(context, assignment);
  await agents.close();
}
