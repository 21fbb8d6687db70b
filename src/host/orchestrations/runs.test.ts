import { mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { subscribeToEvents } from "../../../platform/control-plane/events/eventLog.ts";
import {
  createFlows,
  graphOf,
  nodeId,
  outputsOf,
  reached,
  settled,
} from "../../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LocalMcpCallOutput } from "../../main/connectors/ports.ts";
import { createDesktopOrchestrationService } from "../../main/orchestrations/service.ts";
import { startTeam } from "../../main/workItems/testing/team.ts";
import { OrchestrationMcpReceipts } from "./mcpReceipts.ts";

function temporaryFolder(): string {
  const folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-receipts-"));
  onTestFinished(() => folder.remove());
  return folder.path;
}

const answer = (out: unknown): LocalMcpCallOutput => ({ out, result: {}, is_error: false, error: "" });
const unknown = { is_error: true, error: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN" };

test("a call is made once, also after a restart; what was cut off is told as unknown", async () => {
  const folder = temporaryFolder();
  const receipts = await OrchestrationMcpReceipts.open(folder);
  const call = vi.fn(async () => answer("private"));
  await receipts.invoke("done", call);
  const cutOff = vi.fn(() => Promise.reject(new Error("ORCHESTRATION_LOCAL_MCP_TIMEOUT")));
  expect(await receipts.invoke("lost", cutOff)).toMatchObject(unknown);

  const restarted = await OrchestrationMcpReceipts.open(folder);
  expect(await restarted.invoke("done", call)).toEqual(answer("private"));
  expect(await restarted.invoke("lost", cutOff)).toMatchObject(unknown);
  expect([call, cutOff].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.map(({ name }) => readFileSync(path.join(folder, name), "latin1")).join()).not.toContain(
    "private",
  );
  await restarted.acknowledge("done");
  await restarted.invoke("done", call);
  expect(call).toHaveBeenCalledTimes(2);

  const broken = temporaryFolder();
  mkdirSync(path.join(broken, "keys", "local-storage-v1.key"), { recursive: true });
  expect(await (await OrchestrationMcpReceipts.open(broken)).invoke("x", call)).toMatchObject(unknown);
  expect(call).toHaveBeenCalledTimes(2);
});

async function setUp() {
  const team = await startTeam();
  const { plane, owner } = team;
  const flows = createFlows(owner.client, owner);
  const { identity, executionOrigin } = owner.core;
  const folder = temporaryFolder();
  const calls: unknown[] = [];
  const desktop = (call: () => Promise<LocalMcpCallOutput>) =>
    createDesktopOrchestrationService(owner.client, identity, {
      files: { client: owner.client, baseUrl: plane.baseUrl(), fetchImpl: fetch },
      executionOrigin,
      localMcp: {
        endpoint: plane.baseUrl(),
        receipts: () => OrchestrationMcpReceipts.open(folder),
        invoker: async () => ({
          call(...values) {
            calls.push(values);
            return call();
          },
        }),
        async observe(_workspace, runId, changed) {
          changed();
          return subscribeToEvents(plane, ({ envelope }) => {
            if (envelope.aggregateId === runId) changed();
          });
        },
      },
    });
  return { ...team, flows, desktop, calls };
}

const server = crypto.randomUUID();
const withTool = graphOf(
  {
    begin: ["start"],
    tool: ["mcp-call", { server, tool: "look", arguments: { q: "{{input.topic}}" } }],
    result: ["output", { template: `{{upstream.${nodeId("tool")}.outputs.out}}` }],
  },
  [
    ["begin", "tool"],
    ["tool", "result"],
  ],
);

test("a run's local tools are called on this desktop, and a restart repeats none", async () => {
  const { plane, workspaceId, flows, desktop, calls } = await setUp();
  const id = await flows.draw(withTool);
  const start = (service: ReturnType<typeof desktop>) =>
    service.startRun(workspaceId, id, { topic: "tides" }, 2, crypto.randomUUID());
  const first = desktop(async () => answer("high"));
  const run = await start(first);
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect((await flows.view(run.id)).run.outputs?.["text"]).toBe("high");
  expect(calls).toEqual([[workspaceId, server, "look", { q: "tides" }]]);

  const begun = Promise.withResolvers<void>();
  const killed = await start(
    desktop(() => {
      begun.resolve();
      return new Promise(() => undefined);
    }),
  );
  await begun.promise;
  await reached(plane, killed.id, "tool", "WAITING");
  await desktop(async () => answer("again")).loadProductRunDebug(workspaceId, killed.id, "en-US");
  await settled(plane, killed.id);
  expect(calls).toHaveLength(2);
  const { nodes } = await flows.view(killed.id);
  expect(nodes.find(({ nodeId: each }) => each === nodeId("tool"))).toMatchObject({
    errorMessage: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN",
  });
});

test("a tool is called on the desktop that has started the run, whoever else looks at it", async () => {
  const { plane, workspaceId, flows, desktop, calls, owner, desktopOf, signIn, client } = await setUp();
  const other = desktopOf({ ...owner, ...signIn("owner@example.com") });
  const id = await flows.draw(withTool);
  const run = await flows.start(id, { topic: "tides" });
  await reached(plane, run.id, "tool", "WAITING");
  const pendingFor = async (accessToken: string) =>
    (await client.listPendingLocalMcpCallsV1(owner.tenantId, workspaceId, run.id, accessToken)).pending;
  expect(await pendingFor(other.accessToken)).toEqual([]);
  await desktop(async () => answer("high")).loadProductRunDebug(workspaceId, run.id, "en-US");
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect(calls).toHaveLength(1);
});

test("files go with a start once; runs are steered only as their own orchestration's", async () => {
  const { plane, workspaceId, flows, desktop } = await setUp();
  const service = desktop(async () => answer(""));
  const form = await flows.draw(graphOf({ ask: ["user-input"], end: ["output"] }, [["ask", "end"]]));
  const file = { key: "files", fileName: "a.txt", mediaType: "text/plain", bytes: new Uint8Array([65]) };
  const requestId = crypto.randomUUID();
  const start = () => service.startRun(workspaceId, form, { input: "Hi" }, undefined, requestId, [file]);
  const run = await start();
  expect((await start()).id).toBe(run.id);
  await settled(plane, run.id);
  expect(outputsOf(await flows.view(run.id), "ask")).toMatchObject({ files: [{ name: "a.txt", size: 1 }] });

  const policy = {
    enabled: true,
    breakBeforeNodeIds: [nodeId("end")],
    conditionalBreakpoints: [],
    mockOutputs: {},
    variableOverrides: {},
    allowSideEffects: false,
    colour: "red",
  };
  const paused = await service.startDebugRun(workspaceId, form, 2, {}, policy, crypto.randomUUID());
  expect(await settled(plane, paused.id, "PAUSED")).toBe("PAUSED");
  const other = await flows.draw(withTool);
  await expect(service.pauseRun(workspaceId, other, paused.id)).rejects.toThrow(
    "DESKTOP_ORCHESTRATION_RUN_SCOPE_DENIED",
  );
  await service.controlDebugRun(workspaceId, form, paused.id, "skip-node", nodeId("end"), "en-US");
  await service.resumeRun(workspaceId, form, paused.id);
  expect(await settled(plane, paused.id)).toBe("COMPLETED");
});
