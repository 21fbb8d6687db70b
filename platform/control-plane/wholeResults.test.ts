import { readFileSync } from "node:fs";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { expect, test } from "vitest";
import { actAs } from "./executions/queue.ts";
import { PLACES, startAnswering } from "./executions/testing/places.ts";
import { contentPath } from "./files/contentStore.ts";
import type { ControlPlane } from "./module.ts";
import { deleteExpiredRuns } from "./orchestrations/runs/retention.ts";
import { createFlows, graphOf, nodeId, settled } from "./orchestrations/runs/testing/flows.ts";
import { orchestrationRunsOfSource } from "./orchestrations/services.ts";
import { startTestWorkspace } from "./testing/controlPlane.ts";
import { commentFiles } from "./workItems/collaboration/commentStore.ts";
import { workItemRecords } from "./workItems/services.ts";

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

const missingIn = (text: string, count: number) =>
  numbers(count).filter((row) => !text.includes(`row ${row}.`));

/** Whoever reads a part learns how many rows are missing, and finds all of them in the file. */
function expectWhole(plane: ControlPlane, read: string, count: number): void {
  const missing = missingIn(read, count).length;
  if (missing === 0) return;
  const names = (file: Readonly<Record<string, unknown>>) =>
    supportedLocales.some((locale) =>
      read.includes(partNote(count - missing, count, "rows", { locale, place: String(file["file_name"]) })),
    );
  const [file] = plane.sql.all`SELECT id, file_name FROM files`.filter(names);
  expect(missingIn(readFileSync(contentPath(plane, String(file?.["id"])), "utf8"), count)).toEqual([]);
}

test.each(Object.entries(PLACES))(
  "of an agent's answer with 900 rows, each arrives, or the count of the missing: %s",
  async (_place, give) => {
    const rows = numbers(900).map((row) => `| row ${row}. | ${"x".repeat(60)} |`);
    const content = ["| Order | Note |", "| --- | --- |", ...rows].join("\n");
    const started = await startAnswering([{ kind: "FINAL_RESPONSE", content }]);
    expectWhole(started.plane, (await give(started)).join("\n"), 900);
  },
);

test("of a flow's result with 450 rows, people read a table on its page, in a room and on a task, and get all of it", async () => {
  const { client, scope, plane } = await startTestWorkspace();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const flows = createFlows(client, scope);
  const data = numbers(450).map((row) => ({ order: `row ${row}.`, note: "x".repeat(60) }));
  const flow = await flows.draw(
    graphOf(
      {
        ask: ["user-input", { inputRequired: false }],
        orders: ["mock-data", { data }],
        say: ["output", { template: `{{upstream.${nodeId("orders")}.outputs.out}}` }],
      },
      [
        ["ask", "orders"],
        ["orders", "say"],
      ],
    ),
  );
  await client.publishOrchestrationV1(...flows.own, flow, '"2"', scope.accessToken);

  const { id: runId } = await flows.start(flow);
  await settled(plane, runId);
  const { outputs } = (await flows.view(runId)).run;
  expect(outputs).toMatchObject({ files: [{ mediaType: "text/markdown" }] });
  expectWhole(plane, String(outputs?.["text"]), 450);

  const room = await api.createGroupChatV1({
    title: "Ops",
    description: "",
    visibility: "PRIVATE",
    invocationPolicy: "EXPLICIT_MENTION",
    kind: "GROUP",
    participants: [{ id: flow, type: "ORCHESTRATION" }],
  });
  const content = `${mentionToken({ id: flow, name: "Flow", type: "ORCHESTRATION" })} list them`;
  const message = { clientMessageId: "1", content, fileIds: [], orchestrationInputs: {} };
  const { orchestrationRuns } = await api.sendGroupChatMessageV1(room.id, message);
  await settled(plane, orchestrationRuns[0]?.runId ?? "");
  const answer = (await api.getGroupChatV1(room.id, "", "", "", "")).messages.at(-1);
  expect(answer?.content).toContain("| row 1. |");
  expectWhole(plane, answer?.content ?? "", 450);
  expect(answer?.attachments).toMatchObject([{ mediaType: "text/markdown" }]);

  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const records = plane.service(workItemRecords);
  const assignees = [{ type: "ORCHESTRATION", id: flow }] as const;
  const item = records.create(caller, { title: "List them", assignees });
  records.start(caller, item, {});
  const runs = () => plane.service(orchestrationRunsOfSource)(scope, item.id);
  await settled(plane, runs()[0]?.runId ?? "");
  expectWhole(plane, runs()[0]?.outputPayload ?? "", 450);
  const [delivery] = plane.sql.all`SELECT id FROM work_comments WHERE work_item_id = ${item.id}`;
  expect(commentFiles(plane, String(delivery?.["id"]))).toMatchObject([{ mediaType: "text/markdown" }]);

  // The chat and the task keep theirs.
  const policy = { runRetentionDays: -1, debugRetentionDays: -1, snapshotRetentionDays: -1 };
  deleteExpiredRuns(plane, scope, policy as OrchestrationWorkspacePolicy);
  expect(plane.sql.all`SELECT id FROM files`).toHaveLength(2);
});
