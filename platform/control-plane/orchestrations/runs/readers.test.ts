import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { expect, test } from "vitest";
import { actAs } from "../../executions/queue.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { orchestrationLauncher } from "../services.ts";
import { createFlows, graphOf, nodeId, settled } from "./testing/flows.ts";

async function setUp() {
  const started = await startTestWorkspace();
  const { plane, client, addMember } = started;
  const asker = addMember("MEMBER", "asker@example.com");
  const flows = createFlows(client, asker);
  const inner = await flows.draw(
    graphOf(
      {
        ask: ["user-input"],
        say: ["output", { template: `{{upstream.${nodeId("ask")}.outputs.out}} metres` }],
      },
      [["ask", "say"]],
    ),
  );
  await client.publishOrchestrationV1(...flows.own, inner, '"2"', asker.accessToken);
  const flow = await flows.draw(
    graphOf({ ask: ["user-input"], call: ["orchestration", { orchestration_id: inner, input: "Nine" }] }, [
      ["ask", "call"],
    ]),
  );
  const readers = { colleague: addMember("MEMBER", "eve@example.com"), admin: addMember("ADMIN") };
  /** Who reads what the run and the one that it has called have found. */
  async function readersOf(runId: string): Promise<string> {
    await settled(plane, runId);
    const called = plane.sql.get`SELECT id FROM orchestration_runs WHERE parent_id = ${runId}`;
    const reads: string[] = [];
    for (const [name, { accessToken }] of Object.entries({ asker, ...readers })) {
      const views = await Promise.all(
        [runId, String(called?.["id"])].map((id) =>
          client.loadOrchestrationRunDebugUpdate(...flows.own, id, {}, accessToken),
        ),
      );
      const isRead = views.map((view) => JSON.stringify(view).includes("Nine metres"));
      // How the steps stand, everybody sees.
      expect(views).toMatchObject(
        isRead.map(() => ({ debug: { run: { status: "COMPLETED" }, nodes: [{}, { status: "COMPLETED" }] } })),
      );
      expect(new Set(isRead).size).toBe(1);
      if (isRead[0]) reads.push(name);
    }
    return reads.join(", ");
  }
  return { ...started, ...flows, asker, ...readers, flow, readersOf };
}

test("what a run's steps find is its starter's, unless it is debugged or answers where the colleague reads", async () => {
  const { plane, client, own, scope, asker, colleague, flow, start, debug, readersOf } = await setUp();
  const { id: manual } = await start(flow);
  const { id: debugged } = await debug(flow, {});
  await client.publishOrchestrationV1(...own, flow, '"2"', asker.accessToken);
  const caller = actAs(plane, { ...asker, locale: "en-US" });
  const records = plane.service(workItemRecords);
  const launcher = plane.service(orchestrationLauncher);
  const answerBelow = async (isConfidential: boolean) => {
    const { id } = records.create(caller, { title: "Tides", isConfidential });
    const { snapshotId } = launcher.entryForm(caller, flow);
    const entryInput = { snapshotId, input: "How high?", fields: {} };
    const source = { type: "WORK_ITEM", id } as const;
    return launcher.start(caller, { orchestrationId: flow, entryInput, fileIds: [], source }).runId;
  };
  const [open, closed] = [await answerBelow(false), await answerBelow(true)];
  /** By a digital employee that the asker has asked. */
  const answerThere = (isReadByOthers: boolean) =>
    launcher.start(caller, {
      orchestrationId: flow,
      entryInput: { ...launcher.entryForm(caller, flow), input: "How high?", fields: {} },
      fileIds: [],
      isReadByOthers,
      source: { type: "API", id: "employee" },
    }).runId;
  const [asked, askedInRoom] = [answerThere(false), answerThere(true)];
  const all = "asker, colleague, admin";
  expect(await Promise.all([manual, debugged, open, closed, asked, askedInRoom].map(readersOf))).toEqual([
    "asker, admin",
    all,
    all,
    "asker, admin",
    "asker",
    "asker, admin",
  ]);

  const retry = (runId: string) =>
    client.retryOrchestrationRunNode(...own, runId, nodeId("call"), {}, colleague.accessToken);
  await expect(retry(manual)).rejects.toThrow("ORCHESTRATION_RUN_DETAILS_DENIED");

  // Its starter wasn't told before the update.
  plane.sql
    .run`UPDATE orchestration_runs SET record = json_remove(record, '$.stepReaders') WHERE ${open} IN (id, parent_id)`;
  const { version: _version, ...policy } = DEFAULT_ORCHESTRATION_POLICY;
  expect(await readersOf(open)).toBe("asker, admin");
  await client.updateOrchestrationWorkspacePolicy(
    ...own,
    { ...policy, debugVisibilityScope: "ADMINS", version: 0 },
    scope.accessToken,
  );
  expect(await readersOf(debugged)).toBe("asker, admin");
});
