/*
 * Tests the receipts on their own in a temporary folder, then whole desktop orchestration services
 * against a control plane from `startTeam`. `setUp` gives a `desktop` function whose services
 * share one receipts folder and one `calls` list, so building a second service plays a restart or
 * another computer. The usual path is to start a run, wait until its tool node is `WAITING`, let a
 * service serve the call, and compare the settled state and the number of calls. Waiting for
 * `WAITING` first matters, since before it there may be no call to serve.
 */
import { mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { LOCAL_MCP_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { bindToDesktop } from "../../../platform/control-plane/login/sessions.ts";
import { runScheduler } from "../../../platform/control-plane/orchestrations/runs/scheduling.ts";
import { orchestrationLauncher } from "../../../platform/control-plane/orchestrations/services.ts";
import { subscribeToEvents } from "../../../platform/control-plane/events/eventLog.ts";
import { runtimeRegistry } from "../../../platform/control-plane/runtimeIdentity/services.ts";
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
import { currentWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import { startTeam } from "../../main/workItems/testing/team.ts";
import { registerTestDesktop } from "../runtimeIdentity/testing/registeredDesktop.ts";
import { OrchestrationMcpReceipts } from "./mcpReceipts.ts";

/**
 * Registers the removal with the running test, so it has to be called from within a test and not
 * at module level.
 */
function temporaryFolder(): string {
  const folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-receipts-"));
  onTestFinished(() => folder.remove());
  return folder.path;
}

const answer = (out: unknown): LocalMcpCallOutput => ({ out, result: {}, is_error: false, error: "" });
/**
 * Compared with `toMatchObject`, which leaves `out` and `result` unchecked.
 */
const unknown = { is_error: true, error: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN" };

test("a call is made once, also after a restart; what was cut off is told as unknown", async () => {
  const folder = temporaryFolder();
  const receipts = await OrchestrationMcpReceipts.open(folder);
  const call = vi.fn(async () => answer("private"));
  await receipts.invoke("done", call);
  // Rejects after the receipt has been begun, so `lost` keeps an empty file, just as if the
  // process had stopped during the call.
  const cutOff = vi.fn(() => Promise.reject(new Error("ORCHESTRATION_LOCAL_MCP_TIMEOUT")));
  expect(await receipts.invoke("lost", cutOff)).toMatchObject(unknown);

  // A second instance on the same folder has nothing in memory from the first, so its answers must
  // come from the files.
  const restarted = await OrchestrationMcpReceipts.open(folder);
  expect(await restarted.invoke("done", call)).toEqual(answer("private"));
  expect(await restarted.invoke("lost", cutOff)).toMatchObject(unknown);
  // Each function was handed to `invoke` twice and ran once: `done` was answered from its stored
  // output, `lost` from its empty file.
  expect([call, cutOff].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  // These keys hold no owner, so their files lie directly in the folder, and the `keys` directory
  // is filtered out. Reading as `latin1` turns each byte into one character, so unsealed text
  // would show up even among binary data.
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.map(({ name }) => readFileSync(path.join(folder, name), "latin1")).join()).not.toContain(
    "private",
  );
  // Acknowledging removes the file, so the same key is called anew and the count goes from 1 to 2.
  await restarted.acknowledge("done");
  await restarted.invoke("done", call);
  expect(call).toHaveBeenCalledTimes(2);

  const broken = temporaryFolder();
  // A directory lies where the storage keeps its key file. Opening the receipts still succeeds,
  // but `invoke` gives up before the call, so the count stays at 2.
  mkdirSync(path.join(broken, "keys", "local-storage-v1.key"), { recursive: true });
  expect(await (await OrchestrationMcpReceipts.open(broken)).invoke("x", call)).toMatchObject(unknown);
  expect(call).toHaveBeenCalledTimes(2);
});

async function setUp() {
  const team = await startTeam();
  const { plane, owner } = team;
  const flows = createFlows(owner.client, owner);
  const { executionOrigin } = owner.core;
  const folder = temporaryFolder();
  const calls: unknown[] = [];
  // `call` is the tool's answer, `canCall` whether this desktop has the tool, `member` whose
  // session is used, and `startServer` what happens while the call is being prepared.
  const desktop = (
    call: () => Promise<LocalMcpCallOutput>,
    canCall = true,
    member = owner,
    startServer = async () => {},
  ) =>
    createDesktopOrchestrationService(member.client, member.core.identity, {
      files: { client: owner.client, baseUrl: plane.baseUrl(), fetchImpl: fetch },
      executionOrigin,
      localMcp: {
        endpoint: plane.baseUrl(),
        // Opened afresh from the shared folder for each load, so that one service knows of
        // another's calls through the files alone.
        receipts: () => OrchestrationMcpReceipts.open(folder),
        invoker: async () => ({
          canCall: async () => canCall,
          async prepare(...values) {
            // Runs before the call is recorded: a start that hangs or fails leaves `calls` as it
            // was.
            await startServer();
            return {
              call() {
                // Recorded before the answer is awaited, so a call that never answers is counted
                // as well.
                calls.push(values);
                return call();
              },
              [Symbol.asyncDispose]: async () => undefined,
            };
          },
        }),
        async observe(_workspace, runId, changed) {
          // Reports once straight away, so that a call already waiting is noticed, and then for
          // each event of this run.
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
/**
 * Three nodes in a row. The topic goes into the tool's argument, so `tides` becomes `{ q: "tides"
 * }`, and the tool's `out` becomes the text of the result.
 */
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
  // Drawing leaves the definition at version 2, which the start has to name. A fresh `requestId`
  // makes each start a run of its own.
  const start = (service: ReturnType<typeof desktop>) =>
    service.startRun({
      workspaceId,
      orchestrationId: id,
      inputs: { topic: "tides" },
      expectedDefinitionVersion: 2,
      requestId: crypto.randomUUID(),
    });
  const first = desktop(async () => answer("high"));
  const run = await start(first);
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect((await flows.view(run.id)).run.outputs?.["text"]).toBe("high");
  // One call, with the values in the order in which `prepare` got them: workspace, server, tool
  // and the arguments with the topic filled in.
  expect(calls).toEqual([[workspaceId, server, "look", { q: "tides" }]]);

  const begun = Promise.withResolvers<void>();
  const killed = await start(
    desktop(() => {
      // Signals that the call has been made, then returns a promise that stays pending, as with a
      // desktop that dies before the answer.
      begun.resolve();
      return new Promise(() => undefined);
    }),
  );
  await begun.promise;
  await reached(plane, killed.id, "tool", "WAITING");
  // Loading the run on a new service makes it look after the waiting call. It finds the begun
  // receipt in the shared folder and reports the outcome as unknown instead of asking for `again`.
  await desktop(async () => answer("again")).loadProductRunDebug(workspaceId, killed.id, "en-US");
  await settled(plane, killed.id);
  // One call from the completed run and one from the killed one; the restart has added none.
  expect(calls).toHaveLength(2);
  const { nodes } = await flows.view(killed.id);
  expect(nodes.find(({ nodeId: each }) => each === nodeId("tool"))).toMatchObject({
    errorMessage: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN",
  });
});

test("a tool is called on the desktop that has started the run, whoever else looks at it", async () => {
  const { plane, workspaceId, flows, desktop, calls, owner, desktopOf, signIn, client } = await setUp();
  // The same user signed in a second time, so the two desktops differ by session and not by
  // person.
  const other = desktopOf({ ...owner, ...signIn("owner@example.com") });
  const id = await flows.draw(withTool);
  const run = await flows.start(id, { topic: "tides" });
  await reached(plane, run.id, "tool", "WAITING");
  const pendingFor = async (accessToken: string) =>
    (await client.listPendingLocalMcpCallsV1(owner.tenantId, workspaceId, run.id, accessToken)).pending;
  // The waiting call isn't even listed for the other session, so that desktop has nothing to make.
  expect(await pendingFor(other.accessToken)).toEqual([]);
  // The run was started through the first session, so viewing it from there is enough to have the
  // call made; nothing here asks to serve the whole workspace.
  await desktop(async () => answer("high")).loadProductRunDebug(workspaceId, run.id, "en-US");
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect(calls).toHaveLength(1);
});

test("a run's tools are called in its workspace though its user has gone to another one", async () => {
  const { plane, workspaceId, flows, desktop, owner } = await setUp();
  const { identity } = owner.core;
  // Reports a random workspace as the current one and leaves the rest of the identity as it is, as
  // when the user has switched away from the run.
  const status = async () => ({ ...(await identity.status()), currentWorkspaceId: crypto.randomUUID() });
  const away = { ...owner, core: { ...owner.core, identity: { ...identity, status } } } as typeof owner;
  const run = await flows.start(await flows.draw(withTool), { topic: "tides" });
  await reached(plane, run.id, "tool", "WAITING");
  const places: unknown[] = [];
  const call = async () => {
    // Read inside the call, so it shows the scope in which the tool itself runs and not the one
    // the window is in.
    places.push(currentWorkbenchAccess()?.owner.workspaceId);
    return answer("high");
  };
  await desktop(call, true, away).serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect(places).toEqual([workspaceId]);
});

test("while the desktop that has started the run is off, another one calls the tools that it has, too", async () => {
  const { plane, workspaceId, flows, owner, desktopOf, signIn, client } = await setUp();
  const home = desktopOf({ ...owner, ...signIn("owner@example.com") });
  await registerTestDesktop(plane, owner);
  const [office] = plane.service(runtimeRegistry).list(workspaceId, owner.actorId);
  // Starts a run whose tool belongs to a local command with the given arguments. It returns a
  // function that counts the calls pending for `home`, so the same run can be asked about before
  // and after the change below.
  const pendingAtHome = async (command: string, args: string[]) => {
    const fields = { name: command, environmentReferences: {}, configurationValues: {}, timeoutMs: 5000 };
    const connector = await client.createMcpConnectorV1(
      owner.tenantId,
      workspaceId,
      "",
      { ...fields, transport: "STDIO", command, arguments: args },
      owner.accessToken,
    );
    const tool = ["mcp-call", { server: connector.id, tool: "look", arguments: {} }] as const;
    const id = await flows.draw(graphOf({ begin: ["start"], tool }, [["begin", "tool"]]));
    const run = await flows.start(id, {});
    await reached(plane, run.id, "tool", "WAITING");
    // Written straight into the record, so that the run counts as started by the `office` runtime
    // although `flows` has started it.
    plane.sql.run`UPDATE orchestration_runs
      SET record = json_set(record, '$.runtimeId', ${office?.logicalRuntimeId ?? ""}) WHERE id = ${run.id}`;
    return async () => {
      const scope = [owner.tenantId, workspaceId, run.id, home.accessToken] as const;
      return (await client.listPendingLocalMcpCallsV1(...scope)).pending.length;
    };
  };
  // The two connectors differ in their arguments: the first names no place on a computer, the
  // second names a folder, which another computer need not have.
  const search = await pendingAtHome("npx", ["search"]);
  const letters = await pendingAtHome("npx", ["files", "C:\\Letters"]);
  expect([await search(), await letters()]).toEqual([0, 0]);
  // Marks all registered runtimes as drained, `office` among them. The counts then go from 0 and 0
  // to 1 and 0: the search moves to the other desktop, while the call with the folder stays.
  plane.sql.run`UPDATE runtime_registrations SET readiness = 'DRAINED'`;
  expect([await search(), await letters()]).toEqual([1, 0]);
});

test("a desktop that was killed while a tool's server started calls the tool after all", async () => {
  const { plane, workspaceId, flows, desktop, calls, owner } = await setUp();
  const id = await flows.draw(withTool);
  const starting = Promise.withResolvers<void>();
  const killed = desktop(
    async () => answer("high"),
    true,
    owner,
    () => {
      // Tells that preparation has begun and then hangs there, so this desktop reaches neither the
      // call nor `calls`.
      starting.resolve();
      return new Promise(() => undefined);
    },
  );
  const run = await killed.startRun({
    workspaceId,
    orchestrationId: id,
    inputs: { topic: "tides" },
    expectedDefinitionVersion: 2,
    requestId: crypto.randomUUID(),
  });
  await starting.promise;
  // The second service shares the receipts folder and still makes the call, which shows that
  // preparing alone leaves no begun receipt. The count of 1 below is this call.
  await desktop(async () => answer("high")).serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  expect(calls).toHaveLength(1);

  // A failure while preparing comes before any call, so the run fails with the failure's own code
  // and not with an unknown outcome.
  const broken = desktop(
    async () => answer("high"),
    true,
    owner,
    () => Promise.reject(new Error("ORCHESTRATION_LOCAL_MCP_TOOL_NOT_FOUND")),
  );
  const failed = await broken.startRun({
    workspaceId,
    orchestrationId: id,
    inputs: { topic: "tides" },
    expectedDefinitionVersion: 2,
    requestId: crypto.randomUUID(),
  });
  expect(await settled(plane, failed.id)).toBe("FAILED");
  expect(await toolFailure(flows, failed.id)).toBe("ORCHESTRATION_LOCAL_MCP_TOOL_NOT_FOUND");
});

/**
 * Needs `view` alone, so it also works with flows made for another session, as the run that waits
 * twelve hours requires.
 */
const toolFailure = async ({ view }: Pick<ReturnType<typeof createFlows>, "view">, runId: string) =>
  (await view(runId)).nodes.find(({ nodeId: each }) => each === nodeId("tool"))?.errorMessage;

test("a run that started by itself gets its tools from any desktop of its owner that has them", async () => {
  const { plane, workspaceId, flows, desktop, calls, owner, desktopOf, signIn, wait } = await setUp();
  const sessions = [signIn("owner@example.com"), signIn("owner@example.com")];
  for (const session of sessions) bindToDesktop(plane, session);
  const [office, home] = sessions.map((session) => desktopOf({ ...owner, ...session }));
  const id = await flows.draw(withTool);
  // The expected version is passed in quotes, the way an entity tag is written.
  await owner.client.publishOrchestrationV1(...flows.own, id, '"2"', owner.accessToken);
  const launcher = plane.service(orchestrationLauncher);
  // Each launch has a new source id, so the three below are separate runs. They come from a
  // trigger and not from a desktop, which leaves open who makes their calls.
  const launch = () =>
    launcher.start(owner.caller(), {
      orchestrationId: id,
      entryInput: {
        snapshotId: launcher.unattendedForm(owner.caller(), id).snapshotId,
        input: "",
        fields: {},
      },
      fileIds: [],
      isReadByOthers: false,
      source: { type: "TRIGGER_DELIVERY", id: crypto.randomUUID() },
      isUnattended: true,
    }).runId;
  // Settles at the next event about a local call of this run, then unsubscribes. Events from
  // before the subscription don't count.
  const requested = (runId: string) =>
    new Promise<void>((resolve) => {
      const unsubscribe = subscribeToEvents(plane, ({ envelope }) => {
        if (envelope.aggregateId !== runId || envelope.aggregateType !== LOCAL_MCP_AGGREGATE) return;
        unsubscribe();
        resolve();
      });
    });
  const without = desktop(async () => answer(""), false, office);
  const having = desktop(async () => answer("high"), true, home);

  const first = launch();
  await reached(plane, first, "tool", "WAITING");
  // Subscribed before serving, because the event may come while the desktop is still declining and
  // would otherwise be missed.
  const declined = requested(first);
  await without.serveLocalMcpCalls(workspaceId);
  await declined;
  // The first desktop has declined for want of the tool, and the call has been offered again; the
  // one that has it makes it, once.
  await having.serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, first)).toBe("COMPLETED");
  expect(calls).toHaveLength(1);

  const second = launch();
  await reached(plane, second, "tool", "WAITING");
  const declinedAgain = requested(second);
  await without.serveLocalMcpCalls(workspaceId);
  await declinedAgain;
  // Now the second desktop declines as well. With both of the owner's desktops out, the run fails
  // as unavailable instead of waiting on.
  await desktop(async () => answer(""), false, home).serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, second)).toBe("FAILED");
  expect(await toolFailure(flows, second)).toBe("ORCHESTRATION_LOCAL_MCP_UNAVAILABLE");

  const third = launch();
  await reached(plane, third, "tool", "WAITING");
  // Twelve hours, 43,200,000 ms, pass without any desktop serving the call. The scheduler is then
  // woken to look at the run again.
  wait(12 * 60 * 60_000);
  plane.service(runScheduler).wake(third);
  expect(await settled(plane, third)).toBe("FAILED");
  // Read through a session signed in after the twelve hours, not through the one from the start.
  const later = createFlows(owner.client, { ...owner, ...signIn("owner@example.com") });
  expect(await toolFailure(later, third)).toBe("ORCHESTRATION_LOCAL_MCP_NOT_TAKEN");
});

test("a colleague's version reaches its starter's computer once they have agreed to what it calls", async () => {
  const { plane, workspaceId, flows, desktop, calls, owner, join } = await setUp();
  const bob = join("MEMBER");
  const id = await flows.draw(withTool);
  // Publishes as the colleague and returns a launcher for the owner. The snapshot is taken once,
  // so each launch from it runs the same published version.
  const publish = async (version: number) => {
    await bob.client.publishOrchestrationV1(...flows.own, id, `"${version}"`, bob.accessToken);
    const launcher = plane.service(orchestrationLauncher);
    const { snapshotId } = launcher.entryForm(owner.caller(), id);
    return () =>
      launcher.start(owner.caller(), {
        orchestrationId: id,
        entryInput: { snapshotId, input: "", fields: {} },
        fileIds: [],
        isReadByOthers: true,
        source: { type: "GROUP_CHAT", id: crypto.randomUUID() },
      }).runId;
  };
  const service = desktop(async () => answer("high"));
  const launch = await publish(2);
  const first = launch();
  await reached(plane, first, "tool", "WAITING");
  // Makes no call yet: the step is held until the starter decides, and `loadHeldToolCalls` then
  // lists it.
  await service.serveLocalMcpCalls(workspaceId);
  const [asked] = await service.loadHeldToolCalls(workspaceId, first);
  expect(asked).toMatchObject({ server, tool: "look", attempt: 1 });
  // The publisher can't agree in the starter's place; the control plane answers 403 and `calls`
  // stays empty.
  await expect(
    bob.client.decideLocalMcpCallV1(
      ...flows.own,
      first,
      { nodeId: nodeId("tool"), attempt: 1, allowed: true },
      bob.accessToken,
    ),
  ).rejects.toMatchObject({ status: 403 });
  expect(calls).toEqual([]);
  // The decision names the node and its attempt. The call itself is made by the serving that
  // follows.
  await service.decideToolCall(workspaceId, first, nodeId("tool"), 1, true);
  await service.serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, first)).toBe("COMPLETED");

  // Another run of the same published version is served without a new question, since the consent
  // given for the first one still holds.
  const second = launch();
  await reached(plane, second, "tool", "WAITING");
  await service.serveLocalMcpCalls(workspaceId);
  expect(await settled(plane, second)).toBe("COMPLETED");

  // Publishing has taken the definition from version 2 to 3, and this change takes it to 4, the
  // number published next. That new version is then declined, so its run fails.
  await bob.client.applyOrchestrationGraphMutationBatch(
    ...flows.own,
    id,
    {
      expectedVersion: 3,
      commandId: crypto.randomUUID(),
      commands: [{ type: "REPLACE_GRAPH", ...withTool, viewport: { x: 1, y: 0, zoom: 1 } }],
      atomicHistory: true,
    },
    bob.accessToken,
  );
  const third = (await publish(4))();
  await reached(plane, third, "tool", "WAITING");
  await service.decideToolCall(workspaceId, third, nodeId("tool"), 1, false);
  expect(await settled(plane, third)).toBe("FAILED");
  expect(await toolFailure(flows, third)).toBe("ORCHESTRATION_TOOL_DECLINED");
  // The first and second run made one call each; the declined third adds none.
  expect(calls).toHaveLength(2);
});

test("files go with a start once; runs are steered only as their own orchestration's", async () => {
  const { plane, workspaceId, flows, desktop } = await setUp();
  const service = desktop(async () => answer(""));
  const form = await flows.draw(graphOf({ ask: ["user-input"], end: ["output"] }, [["ask", "end"]]));
  const file = { key: "files", fileName: "a.txt", mediaType: "text/plain", bytes: new Uint8Array([65]) };
  // Shared by both starts, so the second is a repeat of the first: it returns the same run, and
  // the file, one byte long, appears once in the output.
  const requestId = crypto.randomUUID();
  const start = () =>
    service.startRun({
      workspaceId,
      orchestrationId: form,
      inputs: { input: "Hi" },
      requestId,
      attachments: [file],
    });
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
  const paused = await service.startDebugRun({
    workspaceId,
    orchestrationId: form,
    expectedDefinitionVersion: 2,
    inputs: {},
    debugPolicy: policy,
    requestId: crypto.randomUUID(),
  });
  // Waits for `PAUSED` instead of an end, because the breakpoint before `end` holds the run there.
  expect(await settled(plane, paused.id, "PAUSED")).toBe("PAUSED");
  const other = await flows.draw(withTool);
  // The run belongs to `form`. Naming another orchestration of the same workspace is refused, and
  // the steps below still find the run paused.
  await expect(service.pauseRun(workspaceId, other, paused.id)).rejects.toThrow(
    "DESKTOP_ORCHESTRATION_RUN_SCOPE_DENIED",
  );
  // The node at the breakpoint is skipped first; resuming then lets the run complete.
  await service.controlDebugRun({
    workspaceId,
    orchestrationId: form,
    runId: paused.id,
    command: "skip-node",
    nodeId: nodeId("end"),
    locale: "en-US",
  });
  await service.resumeRun(workspaceId, form, paused.id);
  expect(await settled(plane, paused.id)).toBe("COMPLETED");
});
