import { composeAutomationDescription } from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import { automationConversationId } from "@corvane/client-sdk/automations/runs.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { expect, test } from "vitest";
import { registerTestDesktop } from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { executionQueue, executionResources } from "../executions/services.ts";
import { taskOf } from "../executions/store.ts";
import { createFlows, graphOf } from "../orchestrations/runs/testing/flows.ts";
import { createTestSquad } from "../squads/testing/squads.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

const board: McpConnectorInput = {
  name: "Board",
  transport: "STDIO",
  command: "board-server",
  arguments: ["--team", "ours"],
  environmentReferences: {},
  configurationValues: { BOARD_TOKEN: "tangerine" },
  timeoutMs: 5000,
  autoApprove: ["post_notice"],
};

/** Ann shares an agent with her connector; Ben has automations, which run on his computer. */
async function startColleagues() {
  const started = await startTestWorkspace();
  const { plane, client, addMember } = started;
  const join = (name: string) => {
    const scope = addMember("MEMBER", `${name}@example.com`);
    return { scope, api: workspaceApi(client, { ...scope, bearer: scope.accessToken }) };
  };
  const [ann, ben] = [join("ann"), join("ben")];
  await registerTestDesktop(plane, ben.scope);
  const { id: agent } = await ann.api.createAgentV1(testAgent("Clerk"));
  const { id: server, version } = await ann.api.createMcpConnectorV1(agent, board);
  /** What the agent may do without asking in what has been enqueued last, which then ends. */
  function nextUse() {
    const queue = plane.service(executionQueue);
    const [execution] = queue.list({ workspaceId: ben.scope.workspaceId, unfinished: true });
    if (!execution) return undefined;
    const { worker } = taskOf(plane, execution.id);
    const servers = plane
      .services(executionResources)
      .flatMap((find) => find(execution, worker).mcpServers ?? []) as McpServerRuntimeConfig[];
    queue.cancel(execution.id, "TEST");
    const meta = servers[0]?._meta;
    return { tools: meta?.["corvane/autoApprove"] ?? [], starts: meta?.["corvane/foreign"] === undefined };
  }
  return { ...started, ann, ben, agent, server, version, nextUse };
}

test("an automation uses a colleague's connector as its creator has agreed, and nothing that came later", async () => {
  const { ann, ben, agent, server, version, nextUse } = await startColleagues();
  const offered = await ben.api.listAutomationConnectorsV1("AGENT", agent);
  expect(offered).toEqual([
    {
      serverId: server,
      name: "Board",
      ownerName: expect.any(String),
      target: "BOARD_TOKEN=… board-server --team ours",
      tools: ["post_notice"],
    },
  ]);
  expect(await ann.api.listAutomationConnectorsV1("AGENT", agent)).toEqual([]);

  const create = async (connectorUse: typeof offered) => {
    const { id } = await ben.api.createAutomationV1({
      title: "Notice",
      description: "Post the notice",
      mode: "RUN_ONLY",
      concurrencyPolicy: "QUEUE",
      executorKind: "AGENT",
      executorId: agent,
      subscriberIds: [],
      triggers: [{ kind: "MANUAL", enabled: true }],
      connectorUse: connectorUse.map(({ serverId, target, tools }) => ({ serverId, target, tools })),
    });
    await ben.api.authorizeAutomationRunsV1(id);
    return id;
  };
  /** What its run may do without asking. */
  const run = async (id: string) => {
    const started = { input: { kind: "MANUAL", payload: "" }, idempotencyKey: crypto.randomUUID() } as const;
    await ben.api.triggerAutomationV1(id, started);
    return nextUse();
  };
  const [agreed, silent] = [await create(offered), await create([])];
  expect(await run(silent)).toEqual({ tools: [], starts: false });
  expect(await run(agreed)).toEqual({ tools: ["post_notice"], starts: true });

  const change = (fields: Partial<McpConnectorInput>, tag: number) =>
    ann.api.updateMcpConnectorV1(server, agent, `"${tag}"`, { ...board, ...fields });
  const more = await change({ autoApprove: ["post_notice", "delete_board"] }, version);
  expect(await run(agreed)).toEqual({ tools: ["post_notice"], starts: true });
  await change({ arguments: ["--team", "theirs"] }, more.version);
  expect(await run(agreed)).toEqual({ tools: [], starts: false });
});

test("what its creator has agreed to holds where an agent whose instructions they may not read works in its conversation", async () => {
  const { ben, agent, nextUse } = await startColleagues();
  const offered = await ben.api.listAutomationConnectorsV1("AGENT", agent);
  const { id } = await ben.api.createAutomationV1({
    title: "Notice",
    description: composeAutomationDescription("Post the notice", {
      ...defaultAutomationProfile(),
      showInWorkspace: true,
    }),
    mode: "RUN_ONLY",
    concurrencyPolicy: "QUEUE",
    executorKind: "AGENT",
    executorId: agent,
    subscriberIds: [],
    triggers: [{ kind: "MANUAL", enabled: true }],
    connectorUse: offered.map(({ serverId, target, tools }) => ({ serverId, target, tools })),
  });
  await ben.api.authorizeAutomationRunsV1(id);
  const started = { input: { kind: "MANUAL", payload: "" }, idempotencyKey: id } as const;
  const run = await ben.api.triggerAutomationV1(id, started);
  const { version: expectedVersion } = await ben.api.getAgentV1(agent);
  async function work(conversationId: string) {
    const prompt = "Post the notice";
    await ben.api.startAgentRunV1(agent, { expectedVersion, prompt, userText: prompt, conversationId });
    return nextUse()?.tools;
  }
  const conversation = automationConversationId(run.id);
  expect(await work("another")).toEqual([]);
  expect(await work(conversation)).toEqual(["post_notice"]);
  // Afterwards its creator is there to be asked.
  await ben.api.reportAutomationConversationV1(run.id, { hasBegun: true, omissions: [] });
  expect(await work(conversation)).toEqual([]);
});

test("its creator is asked about the connectors of everybody who may come to work for it, also in a flow", async () => {
  const { client, ben, agent, server, nextUse } = await startColleagues();
  const leaderId = (await ben.api.createAgentV1(testAgent("Leader"))).id;
  const squad = await createTestSquad(
    client,
    ben.scope,
    { name: "Office", leaderId, routingStrategy: "CAPABILITY_MATCH" },
    { [agent]: "Posts notices" },
  );
  async function publish(steps: Parameters<typeof graphOf>[0], links: Parameters<typeof graphOf>[1]) {
    const id = await createFlows(client, ben.scope).draw(graphOf(steps, links));
    await ben.api.publishOrchestrationV1(id, '"2"');
    return id;
  }
  const post = ["ai-worker", { agent_id: agent, task_template: "Post it" }] as const;
  const called = await publish({ begin: ["start"], post }, [["begin", "post"]]);
  const call = ["orchestration", { orchestration_id: called }] as const;
  const calling = await publish({ first: ["start"], call }, [["first", "call"]]);

  const [offered] = await ben.api.listAutomationConnectorsV1("AGENT", agent);
  for (const [kind, id] of [
    ["SQUAD", squad.id],
    ["ORCHESTRATION", called],
    ["ORCHESTRATION", calling],
  ] as const)
    expect(await ben.api.listAutomationConnectorsV1(kind, id)).toEqual([offered]);

  const { id } = await ben.api.createAutomationV1({
    title: "Notice",
    description: "Post the notice",
    mode: "CREATE_WORK_ITEM",
    concurrencyPolicy: "QUEUE",
    executorKind: "ORCHESTRATION",
    executorId: calling,
    subscriberIds: [],
    triggers: [{ kind: "MANUAL", enabled: true }],
    connectorUse: [{ serverId: server, target: offered?.target ?? "", tools: ["post_notice"] }],
  });
  await ben.api.authorizeAutomationRunsV1(id);
  await ben.api.triggerAutomationV1(id, { input: { kind: "MANUAL", payload: "" }, idempotencyKey: id });
  await expect.poll(nextUse).toEqual({ tools: ["post_notice"], starts: true });
});

test("who has yet to give a key of their own agrees to the connector all the same", async () => {
  const { ann, ben } = await startColleagues();
  const { id: employee } = await ann.api.createDigitalEmployeeV1(testAgent("Ada"));
  const { id: serverId } = await ann.api.createMcpConnectorV1(employee, board);
  const offered = () => ben.api.listAutomationConnectorsV1("AGENT", employee);
  const shared = await offered();
  await ann.api.executeEmployeeMcpV1(employee, { action: "setCredentialMode", serverId, mode: "PERSONAL" });
  expect(await offered()).toEqual(shared);
  const keys = { action: "saveKeys", serverId, values: { BOARD_TOKEN: "apricot" } } as const;
  await ben.api.executeEmployeeMcpV1(employee, keys);
  expect(await offered()).toEqual(shared);
});
