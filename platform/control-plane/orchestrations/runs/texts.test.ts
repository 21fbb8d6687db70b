import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test } from "vitest";
import { startModel } from "../../../agent-runtime/testing/model.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { shownResult } from "./results.ts";
import { requireRun } from "./start.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

const ref = (name: string, path = "out") => `{{upstream.${nodeId(name)}.outputs.${path}}}`;

test("what people type into forms, tasks and approvals reads as they have typed it, wherever the flow brings it", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { own, draw, start, view } = createFlows(client, scope);
  const mine = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    workspaceId: scope.workspaceId,
  });
  const model = await startModel(["*Fine*"]);
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["m"],
  });
  const task = (instructions: string) => ["member", { member_id: scope.actorId, instructions }] as const;
  const called = await draw(
    graphOf({ begin: ["user-input"], inner: task("Book"), say: ["output"] }, [
      ["begin", "inner"],
      ["inner", "say"],
    ]),
  );
  await client.publishOrchestrationV1(...own, called, '"2"', scope.accessToken);
  const steps = {
    form: ["user-input", { fields: [{ name: "Sales", type: "string" }] }],
    approve: ["member", { ...task("Right?")[1], task_kind: "APPROVAL" }],
    write: ["llm", { modelId: "m", system_prompt: "Sum up" }],
    ask: task(`${ref("write")} of ${ref("form", "fields.Sales")}`),
    call: ["orchestration", { orchestration_id: called }],
    result: ["output", { template: `${ref("write")}: ${ref("call")}` }],
  } as const;
  const names = Object.keys(steps);
  const links = names.slice(1).map((name, at) => [names[at] ?? "", name] as const);
  const sales = "\tMay\tJune\nLee\t5\t\nMay\t\t7";
  const { id } = await start(
    await draw(
      graphOf(
        steps,
        links.map(([from, to]) => [from === "approve" ? "approve.approved" : from, to]),
      ),
    ),
    { input: "For *all*", fields: { Sales: sales } },
  );
  const asked = async (runId: string, name: string) => {
    await reached(plane, runId, name, "WAITING");
    const taskId = String(outputsOf(await view(runId), name)?.["task_id"]);
    return mine.getWorkItem(taskId, scope.accessToken);
  };
  const answer = async (taskId: string, response: string) =>
    client.answerOrchestrationTaskV1(...own, taskId, { response }, scope.accessToken);

  const salesTable = "|  | May | June |\n| --- | --- | --- |\n| Lee | 5 |  |\n| May |  | 7 |";
  const approval = await asked(id, "approve");
  expect(approval.description).toBe(`Right?\n\nFor \\*all\\*\n\nSales:\n\n${salesTable}`);
  const decision = { decision: "APPROVED", comment: "But\tnot\n\t_x_" } as const;
  await mine.decideWorkItemHumanDecision(approval.id, String(approval.version), decision, scope.accessToken);

  const days = ", but only on a Monday, a Wednesday or a Friday";
  const question = await asked(id, "ask");
  expect(question.description).toBe(`*Fine* of \n\n${salesTable}`);
  const told = model.requests[0]?.messages.at(-1)?.content;
  expect(told).toMatch(/^For \*all\*\n\nSales:\n\n\tMay\tJune\n.*:\n\nBut\tnot\n\t_x_$/s);
  await answer(question.id, `Bus\tTrain\n\t5 <b>${days}`);

  await reached(plane, id, "call", "WAITING");
  const inner = await asked(String(outputsOf(await view(id), "call")?.["run_id"]), "inner");
  const trains = `| Bus | Train |\n| --- | --- |\n|  | 5 \\<b>${days} |`;
  expect(inner.description?.startsWith(`Book\n\n${trains}\n\n`)).toBe(true);
  const remark = "| But | not |\n| --- | --- |\n|  | \\_x\\_ |";
  expect(
    inner.description?.endsWith(`For \\*all\\*\n\nSales:\n\n${salesTable}\n\n审批意见:\n\n${remark}`),
  ).toBe(true);
  await answer(inner.id, "Seat\tCar\n\t*9*");
  await settled(plane, id);
  expect(outputsOf(await view(id), "call")?.["out"]).toMatchObject({ text: "Seat\tCar\n\t*9*" });
  expect(shownResult(plane, requireRun(plane, scope, id))).toBe(
    "*Fine*: \n\n| Seat | Car |\n| --- | --- |\n|  | \\*9\\* |",
  );
});
