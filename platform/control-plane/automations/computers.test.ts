import { automationStartIntent } from "@corvane/client-sdk/automations/intents.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { NewAutomation } from "@corvane/client-sdk/controlPlane/operations/automations.ts";
import { expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { startTestRunner } from "../executions/testing/runner.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { closeMissedRuns, startRun } from "./runs.ts";
import { automationTable } from "./store.ts";

async function startTwoComputers() {
  const office = await startTestRunner();
  const { plane, scope, client, queue } = office;
  const home = await office.addComputer();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const agent = await api.createAgentV1(testAgent("Ada"));
  return {
    office,
    home,
    api,
    create: async (change?: Partial<NewAutomation>) => {
      const { id } = await api.createAutomationV1({
        title: "Daily",
        description: "Sum up",
        mode: "RUN_ONLY",
        concurrencyPolicy: "QUEUE",
        executorKind: "AGENT",
        executorId: agent.id,
        subscriberIds: [],
        triggers: [{ kind: "SCHEDULE", enabled: true, schedule: "0 2 * * *", timezone: "Europe/Berlin" }],
        ...change,
      });
      await api.authorizeAutomationRunsV1(id);
      return id;
    },
    comeDue: (id: string) =>
      plane.transaction(() =>
        startRun(plane, automationTable.get(plane, scope, id), { triggerKind: "SCHEDULE", input: {} }),
      ),
    /** Where the latest one is to be done. */
    place: () => queue.list({ workspaceId: scope.workspaceId })[0]?.runtimeId,
    turnOn: (...computers: readonly { readonly runtimeId: string }[]) => {
      const ids = JSON.stringify(computers.map(({ runtimeId }) => runtimeId));
      plane.sql.run`UPDATE runtime_registrations SET last_heartbeat_at = ${plane.now()},
        readiness = iif(logical_runtime_id IN (SELECT value FROM json_each(${ids})), 'READY', 'DRAINED')`;
    },
  };
}

test("what starts by itself is done where its creator was last, and what they start where they do", async () => {
  const { office, home, api, create, comeDue, place, turnOn } = await startTwoComputers();
  const { scope } = office;
  await api.noteOwnLogicalRuntimeUseV2(office.runtimeId);
  office.wait(1000);
  await api.noteOwnLogicalRuntimeUseV2(home.runtimeId);
  const id = await create();
  const other = office.addMember("ADMIN");
  await expect(
    office.client.noteOwnLogicalRuntimeUseV2(
      scope.tenantId,
      scope.workspaceId,
      office.runtimeId,
      other.accessToken,
    ),
  ).rejects.toMatchObject({ status: 404 });

  // The office has given the last sign of life.
  turnOn(home);
  office.wait(1000);
  office.plane.sql.run`UPDATE runtime_registrations SET readiness = 'READY',
    last_heartbeat_at = ${office.plane.now()} WHERE logical_runtime_id = ${office.runtimeId}`;
  comeDue(id);
  expect(place()).toBe(home.runtimeId);
  await home.report(await home.run(), 1, { outcome: { type: "SUCCEEDED", response: "Done" } });

  const started = { input: { kind: "MANUAL", payload: "" }, idempotencyKey: "1" } as const;
  const intent = automationStartIntent(requestIntentDigest, scope.workspaceId, id, "1");
  const run = await office.identity.withOriginAssertion(scope.workspaceId, intent, (originAssertion) =>
    api.triggerAutomationV1(id, { ...started, originAssertion }),
  );
  expect([run.status, place()]).toEqual(["RUNNING", office.runtimeId]);
});

test("what came due at night is done by the computer that is on first, unless it is tied to the other one", async () => {
  const { office, home, api, create, comeDue, turnOn } = await startTwoComputers();
  const tied = await create({
    executionLocation: "LOGICAL_RUNTIME",
    executionLogicalRuntimeId: home.runtimeId,
  });
  const free = await create();
  await api.noteOwnLogicalRuntimeUseV2(home.runtimeId);
  turnOn();
  for (const id of [tied, free]) comeDue(id);
  office.wait(6 * 60 * 60_000);
  turnOn(office);
  closeMissedRuns(office.plane);

  const lease = await office.run();
  expect(await office.claim([lease.leaseId])).toBeUndefined();
  await office.report(lease, 1, { outcome: { type: "SUCCEEDED", response: "Done" } });
  const statusOf = async (id: string) => {
    const { accessToken } = office.signIn("owner@example.com");
    const { tenantId, workspaceId } = office.scope;
    const [run] = await office.client.listAutomationRunsV1(tenantId, workspaceId, id, undefined, accessToken);
    return [run?.status, run?.awaySince !== undefined];
  };
  expect([await statusOf(free), await statusOf(tied)]).toEqual([
    ["COMPLETED", false],
    ["RUNNING", true],
  ]);
  turnOn(home);
  expect(await home.claim()).toBeDefined();
});
