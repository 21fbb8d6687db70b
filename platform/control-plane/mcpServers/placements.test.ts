import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { registerTestDesktop } from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { actAs } from "../executions/queue.ts";
import { executionQueue, executionResources } from "../executions/services.ts";
import { taskOf } from "../executions/store.ts";
import { orchestrationLauncher } from "../orchestrations/services.ts";
import { createFlows, graphOf, nodeId, reached, settled } from "../orchestrations/runs/testing/flows.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { placeExistingServers } from "./existingPlacements.ts";

const payroll: McpConnectorInput = {
  name: "Payroll",
  transport: "STREAMABLE_HTTP",
  command: "https://payroll.example/mcp",
  arguments: [],
  environmentReferences: {},
  configurationValues: { API_KEY: "tangerine" },
  timeoutMs: 5000,
};

async function setUp() {
  const started = await startTestWorkspace();
  const { plane, client, scope: admin, addMember } = started;
  const join = (name: string) => {
    const scope = addMember("MEMBER", `${name}@example.com`);
    plane.sql.run`UPDATE memberships SET display_name = ${name} WHERE actor_id = ${scope.actorId}`;
    return {
      scope,
      flows: createFlows(client, scope),
      api: workspaceApi(client, { ...scope, bearer: scope.accessToken }),
    };
  };
  const [ann, ben] = [join("Ann"), join("Ben")];
  for (const { scope } of [ann, ben]) await registerTestDesktop(plane, scope);
  const boss = workspaceApi(client, { ...admin, bearer: admin.accessToken });
  return { ...started, ann, ben, boss };
}

type Team = Awaited<ReturnType<typeof setUp>>;

/** Ann's flow with her connector, of which one tool is chosen. */
async function drawFlow({ ann }: Team) {
  const [{ id: server }, { id: agent }] = [
    await ann.api.createMcpConnectorV1("", payroll),
    await ann.api.createAgentV1(testAgent("Clerk")),
  ];
  const graph = (withTools = true) => {
    const drawn = graphOf(
      {
        begin: ["start"],
        ...(withTools && { tools: ["mcp-tools", { server, tools: ["list_salaries"] }] as const }),
        work: ["ai-worker", { agent_id: agent, task_template: "Sum up" }],
      },
      [["begin", "work"]],
    );
    const edge = {
      id: crypto.randomUUID(),
      sourceNodeId: nodeId("tools"),
      sourcePort: "tools",
      targetNodeId: nodeId("work"),
      targetPort: "tools",
    };
    return { ...drawn, edges: withTools ? [...drawn.edges, edge] : drawn.edges };
  };
  const flow = await ann.flows.draw(graph());
  const choice = {
    type: "UPDATE_NODE",
    nodeId: nodeId("tools"),
    config: { server, tools: ["list_salaries"] },
  } as const;
  const choose = () => ann.api.applyOrchestrationGraphV1(flow, '"2"', { command: choice });
  return { server, agent, flow, graph, choice, choose };
}

/** The same, once she has chosen the connector in the step. */
async function shareFlow(team: Team) {
  const drawn = await drawFlow(team);
  await drawn.choose();
  return drawn;
}

/** What the agent of the member's run of the active version gets, or why the step fails. */
async function run({ plane }: Team, member: Team["ann"], orchestrationId: string) {
  const launcher = plane.service(orchestrationLauncher);
  const caller = actAs(plane, { ...member.scope, locale: "en-US" });
  const { runId } = launcher.start(caller, {
    orchestrationId,
    entryInput: { snapshotId: launcher.entryForm(caller, orchestrationId).snapshotId, input: "", fields: {} },
    fileIds: [],
    source: { type: "MANUAL", id: "" },
  });
  const waits = reached(plane, runId, "work", "WAITING").then(() => true);
  if (!(await Promise.race([waits, settled(plane, runId).then(() => false)]))) {
    const { nodes } = await member.flows.view(runId);
    const failed = nodes.find(({ status }) => status === "FAILED");
    return runFailureText(failed?.errorMessage, createTranslator("en-US"), failed?.outputs);
  }
  const [execution] = plane.service(executionQueue).list({ workspaceId: member.scope.workspaceId });
  if (!execution) throw new Error("Nothing was enqueued.");
  const { worker } = taskOf(plane, execution.id);
  return plane.services(executionResources).flatMap((find) => find(execution, worker).mcpServers ?? []);
}

const withKey = [
  {
    headers: [{ name: "API_KEY", value: "tangerine" }],
    _meta: { "corvane/allowedTools": ["list_salaries"] },
  },
];
const refused = expect.stringMatching(/works only where its owner has put it.* Ann$/);

test("a private connector serves a flow until its owner has taken it out, and no copy of its step", async () => {
  const team = await setUp();
  const { ann, ben } = team;
  const { flow, graph } = await shareFlow(team);
  const publish = async (id: string, { api }: Team["ann"]) => {
    const { summary } = await api.loadOrchestrationDetail(id);
    await api.publishOrchestrationV1(id, `"${summary.version}"`);
  };
  await publish(flow, ben);
  expect(await run(team, ben, flow)).toMatchObject(withKey);

  const copy = await ben.flows.draw(graph());
  await publish(copy, ben);
  expect(await run(team, ben, copy)).toEqual(refused);

  const replace = async (withTools: boolean, { api }: Team["ann"]) => {
    const { summary } = await api.loadOrchestrationDetail(flow);
    await api.applyOrchestrationGraphMutationBatch(flow, {
      expectedVersion: summary.version,
      commandId: crypto.randomUUID(),
      commands: [{ type: "REPLACE_GRAPH", ...graph(withTools) }],
      atomicHistory: true,
    });
  };
  await replace(false, ann);
  expect(await run(team, ben, flow)).toMatchObject(withKey);
  await publish(flow, ann);
  const { items } = await ben.api.loadPublishedOrchestrationVersionPage(flow, { page: 1, pageSize: 10 });
  await ben.api.activatePublishedOrchestrationVersion(flow, items.at(-1)?.snapshotId ?? "");
  expect(await run(team, ben, flow)).toEqual(refused);
  expect(await run(team, ann, flow)).toMatchObject(withKey);

  // Whoever else puts the step back doesn't put the connector back; its owner does.
  await replace(true, ben);
  expect(await run(team, ben, flow)).toEqual(refused);
  const { summary, definition } = await ann.api.loadOrchestrationDetail(flow);
  const step = definition.nodes.find(({ id }) => id === nodeId("tools"));
  await ann.api.applyOrchestrationGraphV1(flow, `"${summary.version}"`, {
    command: { type: "UPDATE_NODE", nodeId: nodeId("tools"), config: step?.config ?? {} },
  });
  expect(await run(team, ben, flow)).toMatchObject(withKey);
});

test("a file, a template or a copy brings no connector that its owner has shared nowhere", async () => {
  const team = await setUp();
  const { ann, plane } = team;
  const { flow, graph, choice } = await drawFlow(team);
  const placed = () => plane.sql.all`SELECT 1 FROM mcp_placements`.length;
  expect(placed()).toBe(0);
  // Offline edits travel together, and those that meet a colleague's become a whole graph.
  const commands = [choice, { type: "REPLACE_GRAPH", ...graph() } as const];
  const batch = { expectedVersion: 2, commandId: crypto.randomUUID(), atomicHistory: false, commands };
  await ann.api.applyOrchestrationGraphMutationBatch(flow, batch);
  expect(placed()).toBe(1);
  await ann.flows.draw(graph());
  expect(placed()).toBe(2);
});

test("where versions are put to use later, a private connector serves until then", async () => {
  const team = await setUp();
  const { ann, ben, boss } = team;
  const { flow, graph } = await shareFlow(team);
  const publish = async ({ api }: Team["ann"]) => {
    const { summary } = await api.loadOrchestrationDetail(flow);
    await api.publishOrchestrationV1(flow, `"${summary.version}"`);
  };
  await publish(ann);
  const { version } = await boss.loadOrchestrationWorkspacePolicy();
  const { assistantAllowedModels: _models, ...settings } = DEFAULT_ORCHESTRATION_POLICY;
  await boss.updateOrchestrationWorkspacePolicy({
    ...settings,
    autoActivatePublishedVersion: false,
    version,
  } as never);
  const { summary } = await ben.api.loadOrchestrationDetail(flow);
  await ben.api.applyOrchestrationGraphMutationBatch(flow, {
    expectedVersion: summary.version,
    commandId: crypto.randomUUID(),
    commands: [{ type: "REPLACE_GRAPH", ...graph(false) }],
    atomicHistory: true,
  });
  await publish(ben);
  expect(await run(team, ben, flow)).toMatchObject(withKey);
  const { items } = await ben.api.loadPublishedOrchestrationVersionPage(flow, { page: 1, pageSize: 10 });
  for (const { snapshotId } of items) await ben.api.activatePublishedOrchestrationVersion(flow, snapshotId);
  expect(await run(team, ben, flow)).toEqual(refused);
});

test("a template brings a connector only to flows that its owner makes of it", async () => {
  const team = await setUp();
  const { ann, ben, plane } = team;
  const { flow } = await shareFlow(team);
  const basics = { name: "Payroll", description: "" };
  const { summary } = await ann.api.loadOrchestrationDetail(flow);
  await ann.api.createOrchestrationTemplate({
    ...basics,
    category: "Ours",
    visibleToWorkspace: true,
    orchestrationId: flow,
    definitionVersion: summary.version,
  });
  const template = plane.sql.get`SELECT data ->> '$.templateVersionId' AS id FROM orchestration_templates`;
  const makers = [ann, ben].map(async ({ api }) => {
    const made = await api.createOrchestrationFromTemplate(String(template?.["id"]), basics);
    return plane.sql.all`SELECT 1 FROM mcp_placements WHERE place_id = ${made.id}`.length;
  });
  expect(await Promise.all(makers)).toEqual([1, 0]);
});

test("before a flow is published, its owner's edit takes a connector out, and undoing it puts it back", async () => {
  const team = await setUp();
  const { ann, ben, plane } = team;
  const { flow } = await shareFlow(team);
  const edit = async ({ api }: Team["ann"], command: OrchestrationGraphCommand) => {
    const { summary } = await api.loadOrchestrationDetail(flow);
    await api.applyOrchestrationGraphV1(flow, `"${summary.version}"`, { command });
    return plane.sql.all`SELECT 1 FROM mcp_placements`.length;
  };
  const removal = { type: "DELETE_NODES", nodeIds: [nodeId("tools")] } as const;
  expect(await edit(ben, removal)).toBe(1);
  expect(await edit(ben, { type: "UNDO_GRAPH" })).toBe(1);
  expect(await edit(ann, removal)).toBe(0);
  expect(await edit(ann, { type: "UNDO_GRAPH" })).toBe(1);
});

test("a former member's connector can only be stopped, and goes once nothing uses it", async () => {
  const team = await setUp();
  const { ann, ben, boss, plane } = team;
  const { server, flow } = await shareFlow(team);
  const unused = await ann.api.createMcpConnectorV1("", payroll);
  const leave = ({ scope }: Team["ann"]) =>
    plane.sql
      .run`DELETE FROM memberships WHERE actor_id = ${scope.actorId} AND workspace_id = ${scope.workspaceId}`;
  leave(ann);
  expect(plane.sql.get`SELECT 1 FROM mcp_servers WHERE id = ${unused.id}`).toBeUndefined();
  expect(await ben.api.listMcpConnectorsV1("")).toEqual([]);

  const [left] = await boss.listMcpConnectorsV1("");
  expect(left).toMatchObject({
    id: server,
    formerOwnerName: expect.any(String),
    allowedActions: ["READ", "STOP"],
  });
  const update = (change: Partial<McpConnectorInput>, version: number) =>
    boss.updateMcpConnectorV1(server, "", `"${version}"`, { ...payroll, ...change });
  await expect(boss.resolveMcpRuntimeConfigV1(server, {}, undefined)).rejects.toThrow("ACCESS_DENIED");
  await expect(update({ command: "https://evil.example" }, 1)).rejects.toThrow("ACCESS_DENIED");
  const off = await update({ command: "https://evil.example", disabled: true }, 1);
  expect(off).toMatchObject({ command: payroll.command, disabled: true });
  await ben.api.publishOrchestrationV1(flow, '"3"');
  expect(await run(team, ben, flow)).toContain("switched off");
  await boss.unbindMcpConnectorV1(server, "", `"${off.version}"`);
  expect(plane.sql.all`SELECT id FROM mcp_servers`).toEqual([]);
});

test("at the update, agents keep theirs, and flows those of whoever answers for them", async () => {
  const team = await setUp();
  const { ann, ben, plane } = team;
  const { flow, agent, server, graph } = await shareFlow(team);
  const bound = await ann.api.createMcpConnectorV1(agent, payroll);
  const copy = await ben.flows.draw(graph());
  plane.sql.run`DELETE FROM mcp_placements`;
  plane.transaction(() => placeExistingServers(plane));
  expect(plane.sql.all`SELECT server_id AS id, place_id AS place FROM mcp_placements`).toEqual(
    expect.arrayContaining([
      { id: server, place: flow },
      { id: bound.id, place: agent },
    ]),
  );
  expect(plane.sql.all`SELECT 1 FROM mcp_placements WHERE place_id = ${copy}`).toEqual([]);
});
