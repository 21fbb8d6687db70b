/*
 * Sends a read and a write through callTaskKelt to a running bridge, whose taskKelt handler is
 * replaced by a mock. The upstream server answers every request with the same identity, which
 * matches the tenant and workspace in the runner.
 */
import { WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startDesktopControlPlaneBridge } from "../../../src/host/controlPlaneBridge/server.ts";
import { serve } from "../../../src/host/testing/httpServer.ts";
import { callTaskKelt } from "./kelt.ts";

const ID = "01234567-89ab-7def-8123-456789abcdef";

test("an agent in the background reads at the office platform, and writes what a person has approved", async () => {
  const upstreamUrl = await serve((_request, response) =>
    response.end(JSON.stringify({ tenantId: ID, workspaceId: ID, actorId: ID, attemptId: ID })),
  );
  const taskKelt = vi.fn(async () => ({ ok: true }));
  const bridge = await startDesktopControlPlaneBridge({
    taskBridgeToken: "launch-token",
    upstreamUrl,
    port: 0,
    fetcher: fetch,
    executionControlFetcher: fetch,
    modelStreamFetcher: fetch,
    executionClaimFetcher: fetch,
    taskKelt,
  });
  onTestFinished(bridge.close);
  // callTaskKelt reads the token from the environment when it sends a write, so it must equal the
  // one the bridge was started with.
  vi.stubEnv(WORKER_VARIABLES.bridgeToken, "launch-token");
  onTestFinished(() => void vi.unstubAllEnvs());
  const runner = { serverUrl: bridge.serverUrl, tenantId: ID, workspaceId: ID };
  const { signal } = new AbortController();
  const approve = vi.fn(async () => true);
  const call = (input: object) =>
    callTaskKelt(runner, { taskToken: "task" }, { name: "kelt_api_request", input }, approve, signal);

  // Without provider, args or method the request counts as a GET, so nobody is asked.
  expect(await call({ path: "/api/hrm/current-user" })).toEqual({ ok: true });
  expect(approve).not.toHaveBeenCalled();
  const write = {
    provider: "ostrel-work-cli",
    args: ["todo", "comment", "7", "--text", "Hi"],
    applicationId: ID,
  };
  expect(await call(write)).toEqual({ ok: true });
  // The person is shown the same string that is then hashed and sent.
  expect(approve).toHaveBeenCalledExactlyOnceWith(JSON.stringify(write));
  approve.mockResolvedValueOnce(false);
  await expect(call(write)).rejects.toThrow("OSTREL_KELT_TASK_WRITE_APPROVAL_REQUIRED");
  // One read and one approved write; the refused write threw before any request.
  expect(taskKelt).toHaveBeenCalledTimes(2);
});
