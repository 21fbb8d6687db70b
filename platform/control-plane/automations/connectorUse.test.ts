import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { McpConnectorInput } from "@corvane/client-sdk/connectors/records.ts";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { expect, test } from "vitest";
import { registerTestDesktop } from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { executionQueue, executionResources } from "../executions/services.ts";
import { taskOf } from "../executions/store.ts";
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

test("an automation uses a colleague's connector as its creator has agreed, and nothing that came later", async () => {
  const { plane, client, addMember } = await startTestWorkspace();
  const join = (name: string) => {
    const scope = addMember("MEMBER", `${name}@example.com`);
    return { scope, api: workspaceApi(client, { ...scope, bearer: scope.accessToken }) };
  };
  const [ann, ben] = [join("ann"), join("ben")];
  await registerTestDesktop(plane, ben.scope);
  const { id: agent } = await ann.api.createAgentV1(testAgent("Clerk"));
  const { id: server, version } = await ann.api.createMcpConnectorV1(agent, board);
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
    const queue = plane.service(executionQueue);
    const [execution] = queue.list({ workspaceId: ben.scope.workspaceId, unfinished: true });
    if (!execution) throw new Error("Nothing was enqueued.");
    const { worker } = taskOf(plane, execution.id);
    const servers = plane
      .services(executionResources)
      .flatMap((find) => find(execution, worker).mcpServers ?? []) as McpServerRuntimeConfig[];
    queue.cancel(execution.id, "TEST");
    const meta = servers[0]?._meta;
    return { tools: meta?.["corvane/autoApprove"] ?? [], starts: meta?.["corvane/foreign"] === undefined };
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
