import { randomUUID } from "node:crypto";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { StatusReport } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { byNotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { loadWorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test } from "vitest";
import { startTestRunner } from "./testing/runner.ts";

const EVERYTHING = {
  scope: "all",
  q: "",
  statuses: [],
  needsResponse: true,
  sort: "recent",
  page: 1,
  pageSize: 5,
} as const;

async function start() {
  const started = await startTestRunner();
  const { plane, scope, client } = started;
  const ofWorkspace = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", ...scope });
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const waiting = async () =>
    (await loadWorkInboxPage(ofWorkspace, scope.accessToken, EVERYTHING, String)).waiting;
  return { ...started, api, waiting };
}

const asking = (prompt: string): StatusReport["outcome"] => ({
  type: "ASKED",
  sessionId: "s",
  kind: "CLARIFICATION",
  prompt,
  questions: [],
});

test("what an agent in a conversation asks stands beside the tasks until it is answered, and a failure until it is read", async () => {
  const { plane, client, scope, api, queue, enqueue, run, report, waiting } = await start();
  const conversation = { type: "CONVERSATION", id: randomUUID() } as const;
  enqueue({ source: conversation });
  const lease = await run();
  const approvalId = randomUUID();
  await report(lease, 1, { approval: { approvalId, action: "run_command", target: "deploy" } });
  expect(await waiting()).toMatchObject([
    { asks: "PERMISSION", body: "deploy", targetType: "DIRECT_CHAT", targetId: conversation.id },
  ]);
  await client.approveExecutionV1(scope.tenantId, approvalId, scope.accessToken);
  expect(await waiting()).toEqual([]);

  // Whoever wants no notices still finds it.
  const enabledChannels = byNotificationKind(() => []);
  await api.updateNotificationPreferencesV1({ enabledChannels, expectedVersion: 0 });
  await report(lease, 2, { outcome: asking("Which day?") });
  expect(await waiting()).toMatchObject([{ asks: "ANSWER", body: "Which day?", read: true }]);
  await api.archiveAllNotificationsV1();
  expect(await waiting()).toHaveLength(1);
  const all = byNotificationKind(() => ["IN_APP"] as const);
  await api.updateNotificationPreferencesV1({ enabledChannels: all, expectedVersion: 1 });

  queue.answer(lease.attemptId, { response: "Monday", userText: "Monday" });
  const resumed = await run();
  await report(resumed, 1, {
    outcome: { type: "FAILED", code: "EXECUTION_AGENT_FAILED" },
  });
  expect(await waiting()).toMatchObject([{ asks: "FAILURE", read: false }]);
  await api.markAllNotificationsReadV1();
  expect(await waiting()).toEqual([]);

  queue.forget(scope.actorId, conversation);
  const { total } = plane.sql.get`SELECT count(*) AS total FROM notifications` ?? {};
  expect(total).toBe(0);
});

test("whoever has ordered something hears when a colleague pauses or stops it", async () => {
  const { client, scope, enqueue, addMember, waiting } = await start();
  const { accessToken } = addMember("MEMBER");
  const source = { type: "CONVERSATION", id: randomUUID() } as const;
  const attemptId = enqueue({ source, visibility: "WORKSPACE" });
  await client.pauseExecutionV1(scope.tenantId, attemptId, accessToken);
  expect(await waiting()).toMatchObject([{ asks: "ANSWER", body: expect.stringContaining("has paused it") }]);
  await client.resumeExecutionV1(scope.tenantId, attemptId, scope.accessToken);
  await client.cancelExecutionV1(scope.tenantId, attemptId, { reason: "USER_CANCELLED" }, accessToken);
  expect(await waiting()).toMatchObject([
    { asks: "FAILURE", body: expect.stringContaining("has stopped it") },
  ]);

  const own = enqueue({ source: { type: "CONVERSATION", id: randomUUID() }, visibility: "WORKSPACE" });
  await client.pauseExecutionV1(scope.tenantId, own, accessToken);
  expect(await waiting()).toHaveLength(2);
  await client.cancelExecutionV1(scope.tenantId, own, { reason: "USER_CANCELLED" }, scope.accessToken);
  expect(await waiting()).toHaveLength(1);
});
