import { expect, test, vi } from "vitest";
import { startModel } from "../../../agent-runtime/testing/model.ts";
import { startTestRunner } from "../../executions/testing/runner.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

test("whoever goes on with what an agent claims reads what it was refused; programs don't", async () => {
  const { plane, client, scope, run, report, claim } = await startTestRunner();
  const { draw, start, view } = createFlows(client, scope);
  const model = await startModel(["Nearly all"]);
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  connectTestModel(plane, scope, { baseUrl, models: ["swift"] });
  const { id } = await createWorkAgent(client, scope, scope.accessToken, "Ada");
  const work = (task: string, more = {}) =>
    ["ai-worker", { agent_id: id, task_template: task, ...more }] as const;
  const asked = { result_schema: { type: "object", properties: { sum: { type: "number" } } } };
  const steps = {
    begin: ["start"],
    send: work("Send the invoices"),
    judge: ["llm", { modelId: "swift", system_prompt: "Judge" }],
    report: work("Report", asked),
  } as const;
  const links = [
    ["begin", "send"],
    ["send", "judge"],
    ["judge", "report"],
  ] as const;
  const { id: runId } = await start(await draw(graphOf(steps, links)));
  await reached(plane, runId, "send", "WAITING");
  const refused = { status: "failed", text: "", errorCode: "TOOL_PERMISSION_DENIED" };
  const messages = [{ kind: "TOOL_RESULT" as const, tool: "run_command", content: JSON.stringify(refused) }];
  const first = await run();
  await report(first, 1, { messages, outcome: { type: "SUCCEEDED", response: "All invoices are sent" } });
  await reached(plane, runId, "report", "WAITING");
  const text = "1 step was refused: Run a command";
  expect(JSON.stringify(model.requests[0])).toContain(text);
  const next = await vi.waitUntil(() => claim([]));
  expect(next?.prompt).toContain(text);
  if (next) await report(next, 1, { outcome: { type: "SUCCEEDED", response: "Reported" } });

  expect(await settled(plane, runId)).toBe("COMPLETED");
  const done = await view(runId);
  expect(outputsOf(done, "send")).toMatchObject({ out: "All invoices are sent", is_partial: true });
  expect(done.run.omissions).toEqual([
    { reason: "REFUSED", tool: "run_command", count: 1, nodeId: nodeId("send") },
    // It hasn't given the sum.
    { reason: "UNKNOWN", nodeId: nodeId("report") },
  ]);
  const notices = plane.sql.all`SELECT wordings FROM notifications`.map((row) => String(row["wordings"]));
  expect(notices.filter((each) => each.includes("is partly done") && each.includes(text))).toHaveLength(1);
});
