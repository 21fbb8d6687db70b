import { orchestrationComponents } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { promptVariableOptions } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { expect, onTestFinished, test } from "vitest";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { startScriptedProvider } from "../../../agent-runtime/testing/scriptedProvider.ts";
import { actAs } from "../../executions/queue.ts";
import { executionQueue } from "../../executions/services.ts";
import { taskOf } from "../../executions/store.ts";
import { storeFile } from "../../files/fileStore.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";
import { presentFile } from "./components/files.ts";
import { shownResult } from "./results.ts";
import { requireRun } from "./start.ts";
import { RUN_FILE_OWNER } from "./store.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

interface Sample {
  readonly config?: ValueRecord;
  /** As such a step gives them, with "Tea" in what it is about. */
  readonly outputs: ValueRecord;
  readonly port?: string;
  /** How many turns "for each" makes of its main result. */
  readonly turns?: number;
}

const id = crypto.randomUUID();
const rows = [{ Drink: "Tea" }, { Drink: "Milk" }];
const said = { out: "Tea" };

async function setUp() {
  const { plane, client, scope } = await startTestWorkspace();
  const flows = createFlows(client, scope);
  await registerTestDesktop(plane, scope);
  const agent = await createWorkAgent(client, scope, scope.accessToken, "Ada");
  const home = await flows.draw(graphOf({ begin: ["start"], say: ["output"] }, [["begin", "say"]]));
  await client.publishOrchestrationV1(...flows.own, home, '"2"', scope.accessToken);
  const content = { fileName: "plan.txt", mediaType: "text/plain", content: Buffer.from("Tea") };
  const file = presentFile(await storeFile(plane, scope, { type: RUN_FILE_OWNER, id: home }, content));
  const files = [file];
  const person = { actorId: scope.actorId, displayName: "Tea Lover" };

  const samples: Readonly<Record<string, Sample>> = {
    start: { outputs: { out: { topic: "Tea" } } },
    webhook: { outputs: { out: { orders: rows, total: 2 } }, turns: 2 },
    "user-input": {
      config: {
        fields: [
          { name: "Your wish (short)", type: "string" },
          { name: "Who", type: "member", memberOutput: "object-v1" },
          { name: "Plan", type: "attachment" },
        ],
      },
      outputs: { out: "", fields: { "Your wish (short)": "Tea", Who: person, Plan: files }, files: [] },
    },
    "ai-worker": { config: { agent_id: agent.id }, outputs: { ...said, files } },
    "digital-employee": { config: { employee_id: id }, outputs: { ...said, files } },
    squad: { config: { squad_id: id }, outputs: { ...said, files } },
    member: { config: { member_id: scope.actorId }, outputs: { ...said, files } },
    "member-info": { config: { member_id: scope.actorId }, outputs: { ...person, out: person } },
    llm: { config: { modelId: "m" }, outputs: { ...said, text: "Tea" }, port: "text" },
    condition: { config: { conditionMode: "expression", expression: "true" }, outputs: said, port: "true" },
    join: { outputs: { ...said, data: "Tea" } },
    loop: { config: { collection: ["a"] }, outputs: { out: ["Tea", "Milk"], last: "Milk" }, turns: 2 },
    orchestration: {
      config: { orchestration_id: home },
      outputs: { out: { text: "Tea", files: [], drinks: ["Tea"] } },
      turns: 1,
    },
    output: { outputs: { ...said, text: "Tea", files } },
    "mock-data": { outputs: { out: rows }, turns: 2 },
    "http-request": { config: { url: "host" }, outputs: { out: { rows, total: 2 } }, turns: 2 },
    "sql-database": {
      config: { query: "q", connection_uri: "postgresql://a@b/c" },
      outputs: { out: { columns: ["Drink"], rows }, result: rows, columns: ["Drink"] },
      turns: 2,
    },
    "web-crawler": { config: { url: "host" }, outputs: { ...said, pages: [{ title: "Tea" }] } },
    "web-search": { config: { query: "q" }, outputs: { out: [{ title: "Tea" }] }, turns: 1 },
    "document-extractor": {
      config: { extraction_mode: "fields", model: "m", targetFields: [{ name: "Favourite drink" }] },
      outputs: { out: '{"Favourite drink":"Tea"}', fields: { "Favourite drink": "Tea" } },
    },
    file: { config: { source: file.id }, outputs: { ...said, files } },
    knowledge: {
      config: { knowledgeBaseId: id, query: "q" },
      outputs: { out: [{ title: "Drinks", content: "Tea", source: { libraryName: "House" } }] },
      turns: 1,
    },
    "mcp-call": {
      config: { server: id, tool: "t" },
      outputs: { out: [{ type: "text", text: JSON.stringify(rows) }] },
      turns: 2,
    },
  };
  return { plane, client, scope, flows, agent, home, file, samples };
}

test("what each step gives reaches agents, people and texts, also past a condition and an approval", async () => {
  const { plane, client, scope, flows, agent, file, samples } = await setUp();
  const steps = orchestrationComponents.filter(
    ({ key, role }) => key !== "native.end" && ["entry", "step"].includes(role),
  );
  expect(Object.keys(samples).toSorted()).toEqual(steps.map(({ key }) => key.slice(7)).toSorted());

  const found: ValueRecord = {};
  const expected: ValueRecord = {};
  for (const [key, { config = {}, outputs, port = "out", turns }] of Object.entries(samples)) {
    const isEntry = ["start", "webhook", "user-input"].includes(key);
    const main = `${nodeId("given")}.${key === "llm" ? "text" : "out"}`;
    const draw = (template: string) =>
      graphOf(
        {
          ...(!isEntry && { begin: ["start"] }),
          given: [key, config],
          ...(key === "loop" && { inner: ["output", {}, "given"] }),
          check: ["condition", { conditionMode: "expression", expression: "true" }],
          approve: ["member", { member_id: scope.actorId, task_kind: "APPROVAL" }],
          work: ["ai-worker", { agent_id: agent.id, task_template: "Make it" }],
          ask: ["member", { member_id: scope.actorId, instructions: "Look at it" }],
          tell: ["output", { template }],
          ...(turns && {
            each: ["loop", { collection: `{{${main}}}` }],
            turn: ["output", { template: "One: {{loop.item}}" }, "each"],
          }),
        },
        [
          ...(isEntry ? [] : [["begin", "given"] as const]),
          [`given.${port}`, "check"],
          ["check.true", "approve"],
          ["approve.approved", "work"],
          ["approve.approved", "ask"],
          ["approve.approved", "tell"],
          ...(turns ? [["approve.approved", "each"] as const] : []),
        ],
      );
    const { nodes, edges } = draw("");
    const tell = nodes.find((node) => node.id === nodeId("tell"));
    if (!tell) throw new Error("No step.");
    const offered = promptVariableOptions({ nodes, edges }, tell, createTranslator("en-US"))
      .filter(({ sourceNodeId }) => sourceNodeId === nodeId("given"))
      .map(({ value }) => value);
    const mockOutputs = {
      [nodeId("given")]: outputs,
      [nodeId("approve")]: { out: "Fine", comment: "Fine", decision: "APPROVED", files: [] },
    };
    const flow = await flows.draw(draw(`Told: ${offered.join(", ")}`));
    const { id: runId } = await flows.debug(flow, { mockOutputs }, isEntry ? outputs : {});
    await reached(plane, runId, "work", "WAITING");
    await reached(plane, runId, "ask", "WAITING");
    await reached(plane, runId, "tell", "COMPLETED");
    if (turns) await reached(plane, runId, "each", "COMPLETED");
    const view = await flows.view(runId);
    const [execution] = plane.service(executionQueue).list({ workspaceId: scope.workspaceId });
    const task = taskOf(plane, execution?.id ?? "");
    const records = plane.service(workItemRecords);
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    const item = records.get(caller, String(outputsOf(view, "ask")?.["task_id"]));
    const hasFile = JSON.stringify(outputs).includes(file.id);
    const list = outputsOf(view, "each")?.["out"];
    found[key] = {
      work: /Tea[^]*Fine/.test(task.prompt),
      ask: /Tea[^]*Fine/.test(item.description),
      tell: /Tea/.test(String(outputsOf(view, "tell")?.["text"])),
      files: [task.inputFileIds?.length, records.files(caller, item).length],
      turns: Array.isArray(list) ? list.length : undefined,
    };
    const count = Number(hasFile);
    // After a condition, earlier steps are named.
    const tells = key !== "condition";
    expected[key] = { work: true, ask: true, tell: tells, files: [count, count], turns };
    await client.cancelOrchestrationRunV1(...flows.own, runId, { reason: "" }, scope.accessToken);
  }
  expect(found).toEqual(expected);
});

test("what each step gives reaches the next model and whoever asked, as text, whatever the flow ends with", async () => {
  const { plane, scope, flows, home, samples } = await setUp();
  const provider = await startScriptedProvider(() => "Milk");
  onTestFinished(provider[Symbol.dispose]);
  connectTestModel(plane, scope, { provider: "DEEPSEEK", baseUrl: provider.baseUrl, models: ["m"] });
  const approval = ["member", { member_id: scope.actorId, task_kind: "APPROVAL" }] as const;
  const ways = {
    output: { last: ["output"] },
    end: { last: ["end"] },
    call: { last: ["orchestration", { orchestration_id: home }] },
    join: { next: ["join"], last: ["output"] },
    // Two colleagues approve one thing.
    approvals: { next: approval, other: approval, last: ["output"] },
    model: { last: ["llm", { modelId: "m", system_prompt: "Sum it up", retryCount: 0 }] },
  } as const;
  const approved = { out: "Approved", comment: "", decision: "APPROVED", files: [] };
  const wrong: unknown[] = [];
  for (const [key, { config = {}, outputs, port = "out" }] of Object.entries(samples)) {
    const isEntry = ["start", "webhook", "user-input"].includes(key);
    for (const [way, steps] of Object.entries(ways)) {
      const given = `given.${port}`;
      const graph = graphOf(
        {
          ...(!isEntry && { begin: ["start"] }),
          given: [key, config],
          ...(key === "loop" && { inner: ["output", {}, "given"] }),
          ...steps,
        },
        [
          ...(isEntry ? [] : [["begin", "given"] as const]),
          ...("next" in steps ? [[given, "next"] as const] : [[given, "last"] as const]),
          ...(way === "join" ? [["next", "last"] as const] : []),
          ...("other" in steps
            ? ([
                [given, "other"],
                ["next.approved", "last"],
                ["other.approved", "last"],
              ] as const)
            : []),
        ],
      );
      const mockOutputs = {
        [nodeId("given")]: outputs,
        ...("other" in steps && { [nodeId("next")]: approved, [nodeId("other")]: approved }),
      };
      const asked = provider.requests.length;
      const { id: runId } = await flows.debug(await flows.draw(graph), { mockOutputs }, { input: "Juice" });
      await settled(plane, runId);
      const told =
        way === "model"
          ? JSON.stringify(provider.requests.slice(asked))
          : shownResult(plane, requireRun(plane, scope, runId));
      // Past a condition, what came to it goes on.
      const expected = key === "condition" ? "Juice" : "Tea";
      const isText = way !== "model" && outputs["out"] === "Tea";
      if (isText ? told !== expected : !told.includes(expected)) wrong.push([key, way, told]);
    }
  }
  expect(wrong).toEqual([]);
});
