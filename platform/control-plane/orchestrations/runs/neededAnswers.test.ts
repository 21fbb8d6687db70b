import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test, vi } from "vitest";
import { actAs } from "../../executions/queue.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { createFlows, graphOf, nodeId } from "./testing/flows.ts";

type Steps = Parameters<typeof graphOf>[0];

const write = ["llm", { modelId: "m", messages: [{ role: "user", content: "Write the offer" }] }] as const;
const lock = ["member", { instructions: "Lock the gate" }] as const;
const approve = ["member", { task_kind: "APPROVAL" }] as const;
const show = ["output", { template: `{{upstream.${nodeId("ask")}.outputs.out}}` }] as const;

async function setUp() {
  const { plane, client, scope } = await startTestWorkspace();
  const flows = createFlows(client, scope);
  /** Each step follows the one before, unless it is in a loop. */
  const draw = (steps: Steps) => {
    const names = Object.keys(steps).filter((name) => !steps[name]?.[2]);
    const links = names
      .slice(1)
      .map((name, index) => [names[index]?.replace("approve", "approve.approved") ?? "", name] as const);
    const { nodes, ...graph } = graphOf(steps, links);
    const asked = nodes.map((node) => ({
      ...node,
      config: { ...node.config, ...("member_id" in node.config && { member_id: scope.actorId }) },
    }));
    return flows.draw({ ...graph, nodes: asked });
  };
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const records = plane.service(workItemRecords);
  /** Starts the flow and opens the task that it gives. */
  async function begin(flow: string) {
    await flows.start(flow);
    const row = await vi.waitFor(() => plane.sql.get`SELECT id FROM work_items` ?? expect.fail("No task"));
    const item = () => records.get(caller, String(row["id"]));
    return { item, close: () => records.update(caller, item(), { status: "DONE" }).status };
  }
  return { plane, client, scope, flows, caller, records, draw, begin };
}

test.for<[needed: boolean, what: string, Steps, ValueRecord?]>([
  [false, "nothing goes on with it", { done: ["output"] }],
  [false, "the next is somebody's chore", { lock, done: ["end"] }],
  [false, "the step needs none", { write }, { responseRequired: false }],
  [true, "a model reads what comes in", { write }],
  [true, "a later step names it", { lock, show }],
  [true, "it goes on through an approval", { approve, write }],
])("a task needs an answer to be closed: %s, where %s", async ([needed, , steps, member]) => {
  const { draw, begin } = await setUp();
  const { close } = await begin(
    await draw({
      begin: ["start"],
      ask: ["member", { instructions: "What discount may we give?", ...member }],
      ...steps,
    }),
  );
  if (needed) expect(close).toThrow("WORK_ANSWER_PENDING");
  else expect(close()).toBe("DONE");
});

test("an answer in a called flow's loop is needed by the caller's model, and a comment gives it", async () => {
  const { client, scope, flows, caller, records, draw, begin } = await setUp();
  const each = ["loop", { collection: ["Ann"] }] as const;
  const called = await draw({ begin: ["start"], each, ask: ["member", {}, "each"] });
  await client.publishOrchestrationV1(...flows.own, called, '"2"', scope.accessToken);
  const flow = await draw({ begin: ["start"], call: ["orchestration", { orchestration_id: called }], write });
  const { item, close } = await begin(flow);
  expect(close).toThrow("WORK_ANSWER_PENDING");
  records.comment(caller, item(), { text: "5 %", userText: "5 %" });
  expect(close()).toBe("DONE");
});
