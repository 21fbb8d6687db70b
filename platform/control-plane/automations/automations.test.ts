import type { NewAutomation } from "@corvane/client-sdk/controlPlane/operations/automations.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { createWorkAgent } from "../workItems/testing/agents.ts";

test("a run that can't start says why", async () => {
  const { client, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const agent = await createWorkAgent(client, scope, accessToken, "Ada");
  const body: NewAutomation = {
    title: "Daily",
    description: "Sum up",
    mode: "CREATE_WORK_ITEM",
    concurrencyPolicy: "SKIP",
    executorKind: "AGENT",
    executorId: agent.id,
    subscriberIds: [],
    triggers: [{ kind: "SCHEDULE", enabled: true, schedule: "0 9 * * 1-5", timezone: "Asia/Shanghai" }],
  };
  const created = await client.createAutomationV1(tenantId, workspaceId, body, accessToken);
  expect(created).toMatchObject({ enabled: true, executor: { name: "Ada" }, runAuthorized: false });
  await client.authorizeAutomationRunsV1(tenantId, workspaceId, created.id, accessToken);
  const run = await client.triggerAutomationV1(
    tenantId,
    workspaceId,
    created.id,
    { input: { kind: "MANUAL", payload: "" }, idempotencyKey: "1" },
    accessToken,
  );
  expect(run).toMatchObject({ status: "FAILED" });
  const { items } = await client.pageAutomationsV1(
    tenantId,
    workspaceId,
    { q: "da", status: "ALL", page: 1, pageSize: 10 },
    accessToken,
  );
  expect(items).toMatchObject([{ id: created.id, recentRuns: [{ status: "FAILED" }] }]);
});
