import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { parseDebugNode, parseOrchestrationRun } from "@corvane/client-sdk/orchestrations/records.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { startScriptedProvider, type Reply } from "../../../agent-runtime/testing/scriptedProvider.ts";
import { startControlPlane } from "../../controlPlane.ts";
import { createAccount } from "../../login/accounts.ts";
import { openLoginSession } from "../../login/sessions.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import type { ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { fireDueSchedules } from "../../triggers/schedules.ts";
import { LOCAL_HOSTS_VARIABLE } from "./components/web.ts";
import { runOutputs } from "./outputs.ts";
import { requireRun } from "./start.ts";
import { selectRuns } from "./store.ts";
import { createFlows, graphOf, nodeId, outputsOf, settled } from "./testing/flows.ts";

async function setUp() {
  const started = await startTestWorkspace();
  const flows = createFlows(started.client, started.scope);
  return {
    ...started,
    ...flows,
    run: async (graph: ReturnType<typeof graphOf>, values = {}) => {
      const { id } = await flows.start(await flows.draw(graph), values);
      await settled(started.plane, id);
      return flows.view(id);
    },
  };
}

const ref = (name: string, path = "out") => `{{upstream.${nodeId(name)}.outputs.${path}}}`;

test("a run takes the branch that holds, waits at a join and gives what its output says", async () => {
  const { run } = await setUp();
  const view = await run(
    graphOf(
      {
        begin: ["user-input"],
        check: [
          "condition",
          { conditions: [{ field: `{{${nodeId("begin")}.out}}`, operator: "contains", value: "go" }] },
        ],
        yes: ["mock-data", { data: { answer: ref("begin"), n: 2 } }],
        no: ["mock-data", { data: "never" }],
        both: ["join"],
        result: ["output", { template: `Said ${ref("yes", "out.answer")} ${ref("yes", "out.n")} times` }],
      },
      [
        ["begin", "check"],
        ["check.true", "yes"],
        ["check.false", "no"],
        ["yes", "both"],
        ["no", "both"],
        ["both", "result"],
      ],
    ),
    { input: "let it go" },
  );
  expect(view.run).toMatchObject({ status: "COMPLETED", completedNodeCount: 6, nodeCount: 6 });
  expect(view.run.outputs).toMatchObject({ text: "Said let it go 2 times" });
  expect(view.nodes.find((node) => node.nodeId === nodeId("no"))?.status).toBe("SKIPPED");
  expect(parseOrchestrationRun(view.run).traversedEdgeIds).toHaveLength(4);
  for (const node of view.nodes) parseDebugNode({ endedAt: view.run.updatedAt, ...node });
});

test("a form that was given no text gives its fields as one to steps that name nothing of it", async () => {
  const { run } = await setUp();
  const fields = ["Customer name", "Product"].map((name) => ({ name, type: "string" }));
  const steps = {
    ask: ["user-input", { fields }],
    say: ["output"],
    note: ["output", { template: `Note: ${ref("ask")}` }],
  } as const;
  const form = graphOf(steps, [
    ["ask", "say"],
    ["ask", "note"],
  ]);
  const given = { "Customer name": "Tom", Product: "Lamp" };
  const textsOf = async (input: string) => {
    const view = await run(form, { input, fields: given });
    return ["say", "note"].map((name) => outputsOf(view, name)?.["text"]);
  };
  expect(await textsOf("")).toEqual(["Customer name: Tom\n\nProduct: Lamp", "Note: "]);
  expect(await textsOf("At once")).toEqual(["At once", "Note: At once"]);
});

test("a form's switch that nobody has touched says no, and has no value", async () => {
  const { run } = await setUp();
  const fields = [{ name: "With trailer", type: "boolean" }];
  const field = ref("ask", "fields.With_trailer");
  const wayOf = async (operator: string, value: string, given = {}, named = field) => {
    const expression = `${named} ${operator} ${value}`;
    const rule =
      operator === "=="
        ? { conditionMode: "expression", expression }
        : { conditions: [{ field: named, operator, value }] };
    const steps = {
      ask: ["user-input", { fields }],
      check: ["condition", rule],
      yes: ["output"],
    } as const;
    const links = [
      ["ask", "check"],
      ["check.true", "yes"],
    ] as const;
    const { nodes } = await run(graphOf(steps, links), { input: "", fields: given });
    return nodes.find((node) => node.nodeId === nodeId("yes"))?.status === "COMPLETED";
  };
  expect(await wayOf("eq", "No")).toBe(true);
  expect(await wayOf("eq", "Yes")).toBe(false);
  expect(await wayOf("eq", "Yes", { "With trailer": "true" })).toBe(true);
  expect(await wayOf("is_empty", "")).toBe(true);
  expect(await wayOf("==", "false")).toBe(true);
  expect(await wayOf("eq", "", {}, "input.other")).toBe(true);
});

test("the date is that of whoever has started the run", async () => {
  const { run, plane } = await setUp();
  const dateIn = async (zone: string) => {
    plane.sql.run`UPDATE profiles SET device_time_zone = ${zone}`;
    const result = ["output", { template: "{{sys.date}}" }] as const;
    return (await run(graphOf({ begin: ["start"], result }, [["begin", "result"]]))).run.outputs?.["text"];
  };
  // These are 25 hours apart.
  const [west, east] = [await dateIn("Pacific/Pago_Pago"), await dateIn("Pacific/Kiritimati")];
  expect(west).toMatch(/^\d{4}-\d\d-\d\d$/);
  expect(east).not.toBe(west);
});

test("a schedule's run has the date of the schedule's time zone", async () => {
  const { plane, client, scope, draw, own, wait } = await setUp();
  const zones = ["Pacific/Pago_Pago", "Pacific/Kiritimati"];
  plane.sql.run`UPDATE profiles SET device_time_zone = ${zones[0] ?? ""}`;
  const result = ["output", { template: "{{sys.date}}" }] as const;
  const id = await draw(graphOf({ begin: ["start"], result }, [["begin", "result"]]));
  await client.publishOrchestrationV1(...own, id, '"2"', scope.accessToken);
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  for (const timezone of zones)
    await api.createOrchestrationTrigger({
      definitionId: id,
      type: "CRON",
      enabled: true,
      configuration: { expression: "0 * * * * *" },
      timezone,
      misfirePolicy: "SKIP",
      maxCatchUp: 1,
    });
  wait(60_000);
  fireDueSchedules(plane);
  const runs = selectRuns(plane, fragment`1 ORDER BY position`);
  const dates = [];
  for (const run of runs) {
    await settled(plane, run.id);
    dates.push(runOutputs(plane, requireRun(plane, scope, run.id))["text"]);
  }
  expect(new Set(dates).size).toBe(2);
});

test("a call fills in the fields of the called flow's form, not the text that it hands on", async () => {
  const { plane, client, scope, own, draw, start, view, wait } = await setUp();
  const fields = [
    { name: "to", type: "string", required: true },
    { name: "cc", type: "string" },
    { name: "tone", type: "string", required: true, defaultValue: "kind" },
  ];
  const inner = await draw(graphOf({ ask: ["user-input", { fields }] }, []));
  await client.publishOrchestrationV1(...own, inner, '"2"', scope.accessToken);
  const caller = (given: ValueRecord) => {
    const call = ["orchestration", { orchestration_id: inner, fields: given }] as const;
    const page = ["mock-data", { data: { to: "eve", cc: "eve" } }] as const;
    return draw(
      graphOf({ begin: ["start"], page, call }, [
        ["begin", "page"],
        ["page", "call"],
      ]),
    );
  };
  await expect(start(await caller({ to: " " }))).rejects.toMatchObject({
    details: { errors: [{ code: "REQUIRED", path: "fields" }] },
  });
  const { id: partial } = await start(await caller({ to: "{{sys.nothing}}" }));
  await settled(plane, partial);
  expect(requireRun(plane, scope, partial).omissions).toMatchObject([{ reason: "FIELD_EMPTY" }]);

  const flow = await caller({ to: "bob" });
  await client.publishOrchestrationV1(...own, flow, '"2"', scope.accessToken);
  await workspaceApi(client, { ...scope, bearer: scope.accessToken }).createOrchestrationTrigger({
    definitionId: flow,
    type: "CRON",
    enabled: true,
    configuration: { expression: "0 * * * * *" },
    timezone: "UTC",
    misfirePolicy: "SKIP",
    maxCatchUp: 1,
  });
  wait(60_000);
  fireDueSchedules(plane);
  const [run] = selectRuns(plane, fragment`record ->> 'orchestrationId' = ${flow}`);
  expect(await settled(plane, run?.id ?? "")).toBe("COMPLETED");
  const [called] = selectRuns(plane, fragment`parent_id = ${run?.id ?? ""}`);
  expect(outputsOf(await view(called?.id ?? ""), "ask")).toMatchObject({
    fields: { to: "bob", cc: null, tone: "kind" },
  });
});

test("people read what steps give as texts, and programs as the data that it is", async () => {
  const { run } = await setUp();
  const said = { text: "One", files: [] };
  const failure = { code: "ORCHESTRATION_ADDRESS_DENIED", message: "127.0.0.1" };
  const joined = { [nodeId("said")]: said, [nodeId("list")]: ["Two"] };
  const given = { said, list: ["One", "Two"], failure, joined, rows: [{ n: 1 }] };
  const steps = Object.keys(given).flatMap((name) => {
    const value = ref(name);
    return [
      [`${name} whole`, ["output", { template: value }]],
      [`${name} read`, ["output", { template: `So: ${value}` }]],
      [`${name} json`, ["output", { template: `{"all": ${value}}` }]],
      [`${name} kept`, ["mock-data", { data: { value, line: `So: ${value}` } }]],
    ] as const;
  });
  const sources = Object.entries(given).map(([name, data]) => [name, ["mock-data", { data }]] as const);
  const view = await run(
    graphOf({ begin: ["start"], ...Object.fromEntries([...sources, ...steps]) }, [
      ...sources.map(([name]) => ["begin", name] as const),
      ...steps.map(([name]) => [name.split(" ")[0] ?? "", name] as const),
    ]),
  );
  const out = (name: string) => outputsOf(view, name)?.["out"];
  for (const [name, value] of Object.entries(given)) {
    const json = JSON.stringify(value);
    expect(out(`${name} whole`)).toBe(json);
    expect(out(`${name} json`)).toBe(`{"all": ${json}}`);
    expect(out(`${name} kept`)).toEqual({ value, line: `So: ${json}` });
  }
  expect(Object.keys(given).map((name) => out(`${name} read`))).toEqual([
    "So: One",
    "So: One\n\nTwo",
    expect.stringMatching(/^So: [^{]+ 127\.0\.0\.1$/),
    "So: One\n\nTwo",
    'So: [{"n":1}]',
  ]);
});

test("a loop gives each turn's result, with its own state", async () => {
  const { run, client, own, scope } = await setUp();
  const view = await run(
    graphOf(
      {
        begin: ["start"],
        each: [
          "loop",
          {
            collection: "{{input.list}}",
            initial_state: { sum: "" },
            state_mapping: { sum: "{{loop.state.sum}}{{loop.item}}" },
            result_mapping: { text: `${ref("twice")}/{{loop.index}}/{{loop.state.sum}}` },
          },
        ],
        twice: ["mock-data", { data: "{{loop.item}}{{loop.item}}" }, "each"],
        result: ["output", { outputMode: "json", output_variables: [{ name: "all", value: ref("each") }] }],
      },
      [
        ["begin", "each"],
        ["each", "result"],
      ],
    ),
    { list: ["a", "b", "c"] },
  );
  expect(view.run.status).toBe("COMPLETED");
  expect(view.run.outputs?.["all"]).toEqual([{ text: "aa/0/" }, { text: "bb/1/a" }, { text: "cc/2/ab" }]);
  const page = { page: 1, pageSize: 2 };
  const turns = await client.loadOrchestrationLoopRuns(
    ...own,
    view.runId,
    nodeId("each"),
    page,
    scope.accessToken,
  );
  expect(turns).toMatchObject({ total: 3, items: [{ iteration: 0, status: "COMPLETED" }, { iteration: 1 }] });
  expect(turns.items[1]?.nodes).toMatchObject([{ outputs: { out: "bb" }, loop: { iteration: 1 } }]);
});

test.each([
  ["a model's answer", "Here they are:\n```json\n[1, 2]\n```"],
  ["a tool's", [{ type: "text", text: "[1,2]" }]],
  ["within a service's answer", { code: 0, data: { total: 2, rows: [1, 2] } }],
  ["several texts of a tool", ["1", "2"].map((text) => ({ type: "text", text: `No. ${text}` }))],
])("a loop has a turn for each element of a list that is %s", async (_whose, data) => {
  const { run } = await setUp();
  const steps = {
    begin: ["start"],
    list: ["mock-data", { data }],
    each: ["loop", { collection: ref("list") }],
    write: ["mock-data", { data: "{{loop.item}}" }, "each"],
  } as const;
  const links = [
    ["begin", "list"],
    ["list", "each"],
  ] as const;
  expect(outputsOf(await run(graphOf(steps, links)), "each")?.["out"]).toHaveLength(2);
});

const said = (data: unknown) => ({ type: "text", text: JSON.stringify(data) });

test.each([
  ["a tool says", [said({ rows: [{ name: "Ann" }, { name: "Bob" }] })], "out.rows.1.name"],
  ["a tool says one by one", [said({ name: "Ann" }), said({ name: "Bob" })], "out.1.name"],
  ["a model writes", '```json\n{"rows":[{"name":"Ann"},{"name":"Bob"}]}\n```', "out.rows.1.name"],
])("later steps read the fields of rows that %s", async (_how, data, path) => {
  const { run } = await setUp();
  const steps = {
    begin: ["start"],
    list: ["mock-data", { data }],
    last: ["mock-data", { data: ref("list", path) }],
    each: ["loop", { collection: ref("list") }],
    write: ["mock-data", { data: "Dear {{loop.item.name}}" }, "each"],
  } as const;
  const links = [
    ["begin", "list"],
    ["list", "last"],
    ["list", "each"],
  ] as const;
  const view = await run(graphOf(steps, links));
  expect(outputsOf(view, "last")?.["out"]).toBe("Bob");
  expect(outputsOf(view, "each")?.["out"]).toEqual(["Dear Ann", "Dear Bob"]);
});

test("an element of what a tool has said fills texts as text", async () => {
  const { run } = await setUp();
  const data = ["Ann", "Bob"].map((text) => ({ type: "text", text }));
  const steps = {
    begin: ["start"],
    list: ["mock-data", { data }],
    each: ["loop", { collection: ref("list") }],
    write: ["mock-data", { data: "Dear {{loop.item}} ({{input}}, {{loop.item.text}})" }, "each"],
  } as const;
  const links = [
    ["begin", "list"],
    ["list", "each"],
  ] as const;
  const view = await run(graphOf(steps, links));
  expect(outputsOf(view, "each")?.["out"]).toEqual(["Dear Ann (Ann, Ann)", "Dear Bob (Bob, Bob)"]);
});

test("a loop that goes on until a rating is high enough ends with the model's text", async () => {
  const { run } = await setUp();
  const until = { loop_mode: "CONDITION", exit_expression: `${ref("rate")} >= 8`, max_iterations: 3 };
  const steps = {
    begin: ["start"],
    improve: ["loop", until],
    rate: ["mock-data", { data: "9\n" }, "improve"],
  } as const;
  const view = await run(graphOf(steps, [["begin", "improve"]]));
  expect([view.run.status, outputsOf(view, "improve")?.["items"]]).toEqual(["COMPLETED", ["9\n"]]);
});

test("of a step in a loop, the run says how each turn has ended", async () => {
  const { run } = await setUp();
  const isOwing = { conditionMode: "expression", expression: "{{loop.item}} > 0" };
  const view = await run(
    graphOf(
      {
        begin: ["start"],
        each: ["loop", { collection: "{{input.debts}}" }],
        check: ["condition", isOwing, "each"],
        remind: ["mock-data", { data: "Please pay" }, "each"],
      },
      [
        ["begin", "each"],
        ["check.true", "remind"],
      ],
    ),
    { debts: [5, 7, 0] },
  );
  expect(view.nodes.find((node) => node.nodeId === nodeId("remind"))).toMatchObject({
    status: "COMPLETED",
    rounds: { COMPLETED: 2, SKIPPED: 1 },
  });
  expect(view.nodes.find((node) => node.nodeId === nodeId("begin"))?.rounds).toBeUndefined();
});

test("a failure goes its own way, where it reads as a sentence, or ends the run", async () => {
  const { run } = await setUp();
  const call = { url: "http://127.0.0.1:1/secret" };
  const begin = ["start"] as const;
  const template = `${ref("call", "error.code")}: ${ref("call", "error")}`;
  const mended = ["output", { template }] as const;
  const branching = graphOf({ begin, call: ["http-request", { ...call, errorMode: "branch" }], mended }, [
    ["begin", "call"],
    ["call.error", "mended"],
  ]);
  expect((await run(branching)).run).toMatchObject({
    status: "COMPLETED",
    outputs: { text: expect.stringMatching(/^ORCHESTRATION_ADDRESS_DENIED: [^{]+ 127\.0\.0\.1:1$/) },
  });
  // Nothing takes it up, so the end names it.
  const ignoring = graphOf({ begin, call: ["http-request", { ...call, errorMode: "branch" }] }, [
    ["begin", "call"],
  ]);
  expect((await run(ignoring)).run).toMatchObject({
    status: "COMPLETED",
    omissions: [{ reason: "STEP_FAILED", nodeId: nodeId("call") }],
  });
  // Whoever reads what has come together would take it for all, unless one of the branches is enough.
  const joined = async (policy: string) => {
    const unreached = ["http-request", { ...call, errorMode: "branch" }] as const;
    const steps = { begin, call: unreached, own: ["mock-data", { data: "40 sold" }] } as const;
    const links = [
      ["begin", "call"],
      ["begin", "own"],
      ["call", "both"],
      ["own", "both"],
    ] as const;
    const view = await run(graphOf({ ...steps, both: ["join", { join_policy: policy }] }, links));
    return view.run.omissions?.map(({ reason }) => reason);
  };
  expect([await joined("ALL_COMPLETED"), await joined("ANY_SUCCESS")]).toEqual([["STEP_FAILED"], undefined]);
  // A list of what is out of reach is whole.
  const each = ["loop", { collection: [1], result_mapping: { why: ref("call", "error.code") } }] as const;
  const naming = { begin, each, call: ["http-request", { ...call, errorMode: "branch" }, "each"] } as const;
  expect((await run(graphOf(naming, [["begin", "each"]]))).run.omissions ?? []).toEqual([]);
  const failing = graphOf({ begin, call: ["http-request", call] }, [["begin", "call"]]);
  expect((await run(failing)).run).toMatchObject({
    status: "FAILED",
    errorMessage: "ORCHESTRATION_ADDRESS_DENIED",
  });
});

test("what takes a failed step's place comes together with the rest", async () => {
  const { run } = await setUp();
  const steps = {
    begin: ["start"],
    call: ["http-request", { url: "http://127.0.0.1:1/rates", errorMode: "branch" }],
    usual: ["mock-data", { data: "1.1" }],
    both: ["join"],
    say: ["output", { template: "Done" }],
  } as const;
  const links = [
    ["begin", "call"],
    ["call", "both"],
    ["call.error", "usual"],
    ["usual", "both"],
    ["both", "say"],
  ] as const;
  expect((await run(graphOf(steps, links))).run.outputs).toMatchObject({ text: "Done" });
});

test("a step that a loop has tried until it went well leaves nothing out", async () => {
  const { run } = await setUp();
  let calls = 0;
  const site = await serve((_request, response) =>
    response.writeHead((calls += 1) < 3 ? 503 : 200).end("up"),
  );
  vi.stubEnv(LOCAL_HOSTS_VARIABLE, new URL(site).host);
  const until = { loop_mode: "CONDITION", exit_expression: ref("look", "status"), max_iterations: 5 };
  const steps = {
    begin: ["start"],
    wait: ["loop", until],
    look: ["http-request", { url: site, errorMode: "branch" }, "wait"],
  } as const;
  const view = await run(graphOf(steps, [["begin", "wait"]]));
  expect([view.run.status, view.run.omissions ?? [], calls]).toEqual(["COMPLETED", [], 3]);

  // The next page doesn't replace the one that is missing.
  calls = 0;
  const pages = { ...until, exit_expression: "{{loop.index >= 3}}" };
  const look = ["http-request", { url: `${site}/{{loop.index}}`, errorMode: "branch" }, "wait"] as const;
  const paged = await run(graphOf({ ...steps, wait: ["loop", pages], look }, [["begin", "wait"]]));
  expect(paged.run.omissions).toMatchObject([{ reason: "STEP_FAILED" }]);
});

test("a debug run stops, steps, skips, retries and takes mock data", async () => {
  const { plane, client, own, scope, draw, debug, view } = await setUp();
  const { accessToken } = scope;
  const id = await draw(
    graphOf(
      {
        begin: ["start"],
        first: ["mock-data", { data: 1 }],
        second: ["http-request", { url: "http://127.0.0.1:1" }],
        third: ["output", { template: `${ref("first")}${ref("second")}` }],
      },
      [
        ["begin", "first"],
        ["first", "second"],
        ["second", "third"],
      ],
    ),
  );
  const { id: runId } = await debug(id, { breakBeforeNodeIds: [nodeId("first")] });
  const statusOf = async (name: string) => {
    await settled(plane, runId, "PAUSED");
    return (await view(runId)).nodes.findLast((node) => node.nodeId === nodeId(name))?.status;
  };
  expect(await statusOf("first")).toBe("PAUSED");
  await client.stepOrchestrationRun(...own, runId, accessToken);
  expect(await statusOf("first")).toBe("COMPLETED");
  expect(await statusOf("second")).toBe("PAUSED");
  await client.resumeOrchestrationRunV1(...own, runId, accessToken);
  expect(await statusOf("second")).toBe("FAILED");
  const policy = (await view(runId)).debugPolicy;
  if (!policy) throw new Error("No policy.");
  const { revision: expectedRevision, ...rest } = policy;
  const mocked = { ...rest, expectedRevision, mockOutputs: { [nodeId("second")]: { out: "ok" } } };
  await client.configureOrchestrationRunDebug(...own, runId, mocked, accessToken);
  await expect(
    client.configureOrchestrationRunDebug(...own, runId, mocked, accessToken),
  ).rejects.toMatchObject({
    status: 409,
  });
  await client.retryOrchestrationRunNode(...own, runId, nodeId("second"), {}, accessToken);
  expect(await settled(plane, runId)).toBe("COMPLETED");
  expect(outputsOf(await view(runId), "third")).toMatchObject({ text: "1ok" });
});

test("after a restart a run goes on, and of the calls that were cut off it repeats those that only read", async () => {
  const calls: string[] = [];
  const called = Promise.withResolvers<void>();
  const outside = await serve(({ method = "" }) => {
    if (calls.push(method) === 2) called.resolve();
  });
  vi.stubEnv(LOCAL_HOSTS_VARIABLE, new URL(outside).host);
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-runs-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(dataRoot, { recursive: true, force: true });
  });
  const first = await startControlPlane({ dataRoot, passwordHashCost: 16 });
  const { accessToken } = openLoginSession(first, createAccount(first, "ann@example.com").id);
  const client = createControlPlaneClient({ baseUrl: first.baseUrl(), surface: "test" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  const flows = createFlows(client, { tenantId, workspaceId, accessToken });
  let answer: Reply | Promise<Reply> = (response) => response.writeHead(503).end("{}");
  const model = await startScriptedProvider(() => answer);
  onTestFinished(model[Symbol.dispose]);
  connectTestModel(first, { tenantId, workspaceId }, { baseUrl: model.baseUrl, models: ["swift"] });
  const call = { url: outside, errorMode: "branch", timeoutSeconds: 3 };
  const steps = {
    begin: ["start"],
    each: [
      "loop",
      {
        collection: "{{input.list}}",
        result_mapping: { change: ref("change", "error.code"), look: ref("look", "error.code") },
      },
    ],
    change: ["http-request", { ...call, method: "POST" }, "each"],
    look: ["http-request", call, "each"],
    result: ["output", { outputMode: "json", output_variables: [{ name: "all", value: ref("each") }] }],
  } as const;
  const flow = await flows.draw(
    graphOf(steps, [
      ["begin", "each"],
      ["each", "result"],
    ]),
  );
  const think = ["llm", { modelId: "swift", user_prompt: "Why?", retryCount: 10 }] as const;
  const thinking = await flows.start(
    await flows.draw(graphOf({ begin: ["start"], think }, [["begin", "think"]])),
  );
  const waitsForModel = (plane: ControlPlane) =>
    requireRun(plane, { workspaceId }, thinking.id).waitsForModel;
  await expect.poll(() => waitsForModel(first)).toBe(true);
  // Last, as its calls have three seconds.
  const { id } = await flows.start(flow, { list: ["a"] });
  await called.promise;
  await first.close();

  const asked = model.requests.length;
  const answered = Promise.withResolvers<Reply>();
  answer = answered.promise;
  const second = await startControlPlane({ dataRoot, passwordHashCost: 16 });
  onTestFinished(second.close);
  await expect.poll(() => model.requests.length).toBe(asked + 1);
  expect(waitsForModel(second)).toBeUndefined();
  answered.resolve("Because.");
  expect(await settled(second, thinking.id)).toBe("COMPLETED");
  expect(await settled(second, id)).toBe("COMPLETED");
  const [unknown, late] = ["ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN", "ORCHESTRATION_NODE_TIMED_OUT"];
  expect(runOutputs(second, requireRun(second, { workspaceId }, id))["all"]).toEqual([
    { change: unknown, look: late },
  ]);
  expect(calls.toSorted()).toEqual(["GET", "GET", "POST"]);
});

test("a node runs alone with what it is given", async () => {
  const { plane, client, own, scope, draw, view } = await setUp();
  const steps = {
    begin: ["start"],
    first: ["mock-data"],
    last: ["mock-data", { data: ref("first", "out.name") }],
  } as const;
  const flow = await draw(
    graphOf(steps, [
      ["begin", "first"],
      ["first", "last"],
    ]),
  );
  const values = { [nodeId("first")]: { out: { name: "Ada" } } };
  const body = { inputs: { values }, requestId: crypto.randomUUID() };
  const start = () =>
    client.startOrchestrationNodeRunV1(...own, flow, nodeId("last"), body, scope.accessToken);
  const { id } = await start();
  expect((await start()).id).toBe(id);
  expect(await settled(plane, id)).toBe("COMPLETED");
  expect((await view(id)).nodes).toMatchObject([{ nodeId: nodeId("last"), outputs: { out: "Ada" } }]);
});
