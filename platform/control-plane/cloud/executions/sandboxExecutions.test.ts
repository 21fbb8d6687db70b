import { readdir } from "node:fs/promises";
import path from "node:path";
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { runnerOperations } from "@corvane/client-sdk/controlPlane/operations/runner.ts";
import { expect, test, vi } from "vitest";
import { startTeam } from "../../../../src/main/workItems/testing/team.ts";
import { startScriptedProvider, type Reply } from "../../../agent-runtime/testing/scriptedProvider.ts";
import { SANDBOX_RUNTIME_ID } from "../../executions/sandboxRuntime.ts";
import { executionQueue } from "../../executions/services.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";

test("a work item runs in the sandbox without a desktop, and is re-executed on one and back", async () => {
  const replies: Reply[] = [
    { tool: "run_command", input: { command: "echo 42 > answer.txt; echo It is $(date +%F)" } },
    "It is 42.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Again 42.");
  const { plane, owner, workspaceId, scope } = await startTeam();
  const { client, items, accessToken, tenantId } = owner;
  // Where it is another day now than here.
  const timeZone = new Date().getUTCHours() < 11 ? "Pacific/Pago_Pago" : "Pacific/Kiritimati";
  await client.reportTimeZoneV1(workspaceId, { timeZone }, accessToken);
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const agent = await createWorkAgent(client, scope, accessToken, "Analyst");
  const { id } = owner.create("Find the answer", { assignees: [agent], status: "TODO" });
  const queue = plane.service(executionQueue);
  const latest = (state: string) =>
    vi.waitUntil(() => queue.list({ workspaceId }, 1).find((run) => run.state === state));

  await items.collaborate(workspaceId, id, {
    command: "create",
    blocks: [{ kind: "PARAGRAPH", text: "Go" }],
    executionLocationOverride: "CLOUD_SANDBOX",
  });
  const { id: attemptId, executionBackend } = await latest("AWAITING_APPROVAL");
  expect([executionBackend, owner.network.signed]).toEqual(["CLOUD_SANDBOX", 0]);
  await expect(
    createOperationClient(runnerOperations, {
      baseUrl: plane.baseUrl(),
      surface: "test",
    }).claimExecutionLeaseV2(tenantId, SANDBOX_RUNTIME_ID, SANDBOX_RUNTIME_ID, "guess", {
      protocolVersion: 1,
      waitMs: 0,
      heldLeaseIds: [],
    }),
  ).rejects.toThrow("RUNTIME_REGISTRATION");
  const approvalId = plane.sql.get`SELECT id FROM execution_approvals`?.["id"] as string;
  await client.approveExecutionV1(tenantId, approvalId, accessToken);
  await latest("SUCCEEDED");
  expect(queue.result(attemptId)).toMatchObject({
    response: expect.stringContaining("It is 42."),
    files: [{ fileName: "answer.txt" }],
  });
  const today = new Date().toLocaleDateString("sv-SE", { timeZone });
  const told = JSON.stringify(provider.requests.at(-1));
  expect(told).toContain(`今天是 ${today}`);
  expect(told).toContain(`It is ${today}`);
  const untilFoldersAreGone = () =>
    vi.waitFor(async () =>
      expect(await readdir(path.join(plane.dataRoot, "sandbox/executions"))).toEqual([]),
    );
  await untilFoldersAreGone();

  expect(await items.retryExecution(workspaceId, id, attemptId, "Here", "LOCAL_RUNTIME")).toMatchObject({
    ok: true,
    executionBackend: "LOCAL_RUNTIME",
  });
  const local = queue.cancel((await latest("QUEUED")).id, "Too slow");
  expect(await items.retryExecution(workspaceId, id, local.id, "There", "CLOUD_SANDBOX")).toMatchObject({
    ok: true,
    executionBackend: "CLOUD_SANDBOX",
  });
  expect(await latest("SUCCEEDED")).toMatchObject({ retryOf: local.id, resultSummary: "Again 42." });

  replies.push({
    tool: "request_user_input",
    input: { questions: [{ question: "Which answer?", options: [{ label: "Old" }, { label: "New" }] }] },
  });
  await items.collaborate(workspaceId, id, {
    command: "create",
    blocks: [{ kind: "PARAGRAPH", text: "Once more" }],
    executionLocationOverride: "CLOUD_SANDBOX",
  });
  const waiting = await latest("AWAITING_INPUT");
  expect(await readdir(path.join(plane.dataRoot, "sandbox/executions"))).toContain(waiting.id);
  queue.cancel(waiting.id, "Never mind");
  await untilFoldersAreGone();
});

test("an agent that gives up leaves what it has made so far", async () => {
  const letter = { tool: "write_file", input: { path: "letter 1.txt", content: "Dear Bo" } };
  const replies: Reply[] = [letter, "Ann's address is missing.\n\n**CORVANE_RESULT: BLOCKED**"];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  const { plane, owner, workspaceId, scope } = await startTeam();
  const { client, items, accessToken } = owner;
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const agent = await createWorkAgent(client, scope, accessToken, "Writer");
  const { id } = owner.create("Write to Bo and Ann", { assignees: [agent], status: "TODO" });
  await items.collaborate(workspaceId, id, {
    command: "create",
    blocks: [{ kind: "PARAGRAPH", text: "Go" }],
    executionLocationOverride: "CLOUD_SANDBOX",
  });
  const queue = plane.service(executionQueue);
  const { failureSafeMessage } = await vi.waitUntil(() =>
    queue.list({ workspaceId }, 1).find(({ state }) => state === "FAILED"),
  );
  expect(failureSafeMessage).toBe("Ann's address is missing.");
  const { comments } = await items.loadCollaboration(workspaceId, id);
  expect(JSON.stringify(comments)).toContain("letter 1.txt");
});
