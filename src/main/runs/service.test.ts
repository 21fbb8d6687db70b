/*
 * Follows one run from queueing through pause, resume and cancel against a test control plane, as
 * its owner and as another member see it. The steps share that run and build on its state, so
 * their order matters.
 */
import { expect, test } from "vitest";
import { executionQueue } from "../../../platform/control-plane/executions/services.ts";
import { testTask } from "../../../platform/control-plane/executions/testing/tasks.ts";
import { registerTestDesktop } from "../../host/runtimeIdentity/testing/registeredDesktop.ts";
import { startWorkforce } from "../agents/testing/workforce.ts";
import { DesktopRunsService } from "./service.ts";

test("lists, pauses, resumes and cancels runs, and hides other members' private ones", async () => {
  const { plane, client, workspaceId, owner, join } = await startWorkforce();
  await registerTestDesktop(plane, owner.scope);
  const { id } = plane
    .service(executionQueue)
    .enqueue({ ...owner.scope, locale: "en-US" }, testTask("Count"));
  const runs = new DesktopRunsService(client, owner.identity);
  const others = new DesktopRunsService(client, (await join("MEMBER")).identity);
  expect(await others.load(workspaceId)).toEqual({ runs: [], executions: [] });
  // The run exists, but to this member it looks missing.
  await expect(others.detail(workspaceId, id)).rejects.toThrow("EXECUTION_NOT_FOUND");

  await runs.changeRunState(workspaceId, "pause", id);
  expect(await runs.load(workspaceId)).toMatchObject({ runs: [{ id, state: "PAUSED" }], executions: [] });
  await runs.changeRunState(workspaceId, "resume", id);
  expect((await runs.detail(workspaceId, id)).execution.state).toBe("QUEUED");

  // A reason of blanks is empty once trimmed, so the run is not cancelled yet.
  await expect(runs.cancelExecution(workspaceId, id, "  ")).rejects.toThrow(
    "DESKTOP_EXECUTION_REASON_INVALID",
  );
  // A run's id is well formed as a workspace id, so this reaches the scope check instead of
  // failing as malformed.
  await expect(runs.load(id)).rejects.toThrow("DESKTOP_RUNS_WORKSPACE_SCOPE_DENIED");
  await runs.cancelExecution(workspaceId, id, " Not needed ");
  expect(await runs.load(workspaceId)).toMatchObject({
    runs: [],
    executions: [{ state: "CANCELLED", cancelReason: "Not needed" }],
  });
});
