import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { testAgent } from "../../../../platform/control-plane/agents/testing/workers.ts";
import { latestCursor, readEvents } from "../../../../platform/control-plane/events/eventLog.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { createGroupChatContext } from "../../../main/groupChats/context.ts";
import { DesktopGroupChatService } from "../../../main/groupChats/service.ts";
import { DesktopGroupChatWorkService } from "../../../main/groupChats/work/service.ts";
import { createMessageTransport } from "../../../main/groupChats/work/transport.ts";
import { DesktopMessageWorkbench } from "../../../main/messageWorkbench/rooms/messageWorkbench.ts";
import { protectWorkbench } from "../../../main/workbench/access/protectWorkbench.ts";
import { createWorkbench, permission } from "../../../main/workbench/testing/workbench.ts";
import { startTeam } from "../../../main/workItems/testing/team.ts";
import type { MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import { lazy } from "../../../shared/async/lazy.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { messageWorkbenchFiles } from "./journals.ts";

type Desktop = Awaited<ReturnType<typeof startTeam>>["owner"];

async function start() {
  const team = await startTeam();
  const { plane, workspaceId, owner, scope } = team;
  const ben = team.join("MEMBER");
  const workspace = [scope.tenantId, workspaceId] as const;
  const { id: agentId } = await owner.client.createAgentV1(
    ...workspace,
    testAgent("Writer"),
    owner.accessToken,
  );
  const root = await temporaryFolder();

  /** Handing it the `saved` of another one is a restart. */
  async function run(desktop: Desktop, saved?: Map<string, StoredWorkbenchSession>) {
    const engine = createWorkbench(saved);
    const delegates = {
      resolve: async (_: string, ids: readonly string[]) =>
        ids.map((id) => ({ id, name: "Writer" }) as unknown as AgentDelegate),
    };
    engine.workbench.setAgentDelegateResolver(delegates);
    engine.workbench.setPersonalWikiSearchRootResolver({ resolve: async () => "/home/ada/wiki" });
    const status = await desktop.core.identity.status();
    const identity = { ...status, loginSessionId: "login", isAway: false };
    const load = async () =>
      ({
        ...identity,
        ...(identity.isAway && { currentWorkspaceId: crypto.randomUUID() }),
      }) as never;
    const core = createGroupChatContext({
      client: desktop.client,
      identity: { ...desktop.core.identity, status: load },
      baseUrl: plane.baseUrl(),
      fetchImpl: (url, init) => desktop.network.fetch(url as string, init),
      messageWorkbench: lazy(() => workbench),
    });
    const reported: string[] = [];
    const workbench = new DesktopMessageWorkbench({
      host: protectWorkbench(engine.workbench, load),
      directories: { approve: (place) => engine.directories.approve(place) },
      files: messageWorkbenchFiles(root),
      transport: createMessageTransport(core),
      isCurrent: async () => !identity.isAway,
      resolveModel: async () => ({ provider: "OPENAI", model: "gpt" }),
      report: (code) => reported.push(code),
    });
    onTestFinished(() => workbench.dispose());
    const chat = new DesktopGroupChatService(core);
    const work = new DesktopGroupChatWorkService(core);
    const scopeOfOwner = { tenantId: scope.tenantId, workspaceId, actorId: desktop.actorId };
    return {
      ...engine,
      delegates,
      identity,
      workbench,
      chat,
      work,
      reported,
      resume: () => workbench.resume(scopeOfOwner),
    };
  }
  const ada = await run(owner);
  const { id: roomId } = await ada.chat.createRoom(workspaceId, {
    title: "Release",
    description: "",
    visibility: "PRIVATE",
    participants: [
      { id: ben.actorId, type: "MEMBER" },
      { id: agentId, type: "AGENT" },
    ],
  });
  const mention = mentionToken({ id: agentId, name: "Writer", type: "AGENT" });
  const answers = async () =>
    (await owner.client.getGroupChatV1(...workspace, roomId, "", "", "", "", owner.accessToken)).messages
      .filter(({ senderType }) => senderType === "AGENT")
      .map(({ content, attachments }) => [content, ...attachments.map(({ fileName }) => fileName)]);
  const list = async ({ work }: Pick<typeof ada, "work">) => {
    const result = await work.execution(workspaceId, roomId, { action: "list" });
    return (result as { executions: MessageExecutionView[] }).executions;
  };
  /** Until nothing is left to be done, nor to be written. */
  const delivered = () =>
    vi.waitFor(async () => expect(await readdir(path.join(root, "active"))).toEqual([]));
  const say = (text: string) => ada.chat.sendMessage(workspaceId, roomId, `${mention} ${text}`);
  return { ...team, root, ada, ben, agentId, run, roomId, answers, list, say, delivered };
}

const updates = /\/desktop-executions\/[^/]+$/;

test("everybody sees the progress, and an answer comes once with its files though responses are lost", async () => {
  const { ada, ben, owner, run, roomId, workspaceId, root, answers, list, say, delivered } = await start();
  const { fetch } = owner.network;
  let count = 0;
  owner.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (init?.method === "PUT" && updates.test(url) && count++ % 2 === 0) throw new TypeError("fetch failed");
    return response;
  };
  await say("write the notes");
  const prompt = await ada.prompts.next();
  const { agent } = prompt;
  expect(prompt.text).toContain("write the notes");
  agent.emit({
    kind: "agent-message",
    messageId: "m1",
    text: "I look at the folder",
    messagePhase: "commentary",
  });
  const viewer = await run(ben);
  await vi.waitFor(async () => {
    const [view] = await list(viewer);
    expect(view?.observerExecution?.entries).toMatchObject([{ text: "I look at the folder" }]);
    expect(JSON.stringify(view)).not.toContain(root);
  });
  const [running] = await list(viewer);
  const stop = { action: "stop", sourceMessageId: running?.sourceMessageId ?? "" } as const;
  await expect(viewer.work.execution(workspaceId, roomId, stop)).rejects.toThrow("SCOPE_DENIED");

  await writeFile(path.join(agent.request.cwd, "notes.md"), "# Notes");
  agent.emit(
    {
      kind: "tool-call",
      toolCall: { id: "t1", title: "Write", kind: "edit", status: "completed" },
      resourceDelta: { version: 1, files: [{ op: "upsert", id: "f1", path: "notes.md", change: "created" }] },
    },
    { kind: "agent-message", messageId: "m2", text: "Here they are" },
  );
  prompt.end();
  await vi.waitFor(async () => expect((await list(viewer))[0]?.state).toBe("completed"));
  expect(await answers()).toEqual([["Here they are", "notes.md"]]);
  await delivered();
});

test("an answer that can't be delivered arrives later, beside those to later messages", async () => {
  const { ada, owner, answers, say, delivered } = await start();
  const { fetch } = owner.network;
  await say("one");
  const first = await ada.prompts.next();
  let isCut = true;
  owner.network.fetch = (url, init) =>
    isCut && updates.test(url) ? Promise.reject(new TypeError("fetch failed")) : fetch(url, init);
  first.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer one" });
  first.end();
  await say("two");
  const second = await ada.prompts.next();
  isCut = false;
  second.agent.emit({ kind: "agent-message", messageId: "m2", text: "Answer two" });
  second.end();
  await vi.waitFor(async () =>
    expect(new Set((await answers()).flat())).toEqual(new Set(["Answer one", "Answer two"])),
  );
  expect(await answers()).toHaveLength(2);
  await delivered();
});

test("an answer finished while its sender is elsewhere arrives when they are back", async () => {
  const { ada, answers, list, say, delivered } = await start();
  await say("one");
  const prompt = await ada.prompts.next();
  ada.identity.isAway = true;
  prompt.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  prompt.end();
  await ada.settle();
  ada.identity.isAway = false;
  expect(await answers()).toEqual([]);
  await ada.resume();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
  expect((await list(ada))[0]).toMatchObject({ state: "completed" });
  expect(ada.reported).toEqual([]);
  await delivered();
});

test("after a crash no message stays under way: one has failed, and the next begins by itself", async () => {
  const { ada, owner, run, answers, list, say, delivered } = await start();
  await say("one");
  await ada.prompts.next();
  await vi.waitFor(() => expect(ada.saved.size).toBe(1));
  await say("two");
  ada.identity.isAway = true;

  const restarted = await run(owner, ada.saved);
  await restarted.resume();
  const second = await restarted.prompts.next();
  expect(second.text).toContain("two");
  second.agent.emit({ kind: "agent-message", messageId: "m2", text: "Answer two" });
  second.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer two"]]));
  await vi.waitFor(async () =>
    expect((await list(restarted)).map(({ state }) => state).toSorted()).toEqual(["completed", "failed"]),
  );

  await delivered();
  // Only the conversation's last turn can be run again.
  expect((await list(restarted)).some(({ recoverable }) => recoverable)).toBe(false);
});

test("a failed run is run again by its sender, and a coordinator may find that nothing is to be answered", async () => {
  const { ada, workspaceId, roomId, agentId, answers, list, say, delivered } = await start();
  await say("one");
  (await ada.prompts.next()).fail(new Error("MODEL_PROVIDER_UNAVAILABLE"));
  await vi.waitFor(async () =>
    expect((await list(ada))[0]).toMatchObject({ state: "failed", recoverable: true }),
  );
  const [{ sourceMessageId } = { sourceMessageId: "" }] = await list(ada);
  await ada.work.execution(workspaceId, roomId, { action: "recover", sourceMessageId });
  const again = await ada.prompts.next();
  // What only its sender may know stays out of the room, also in what is run again.
  expect(again.agent.request.roomConversation).toBe(true);
  expect(JSON.stringify([again.text, again.options])).not.toContain("wiki");
  again.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  again.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
  await delivered();

  const coordinator = { id: agentId, type: "AGENT" } as const;
  const rules = { description: "", visibility: "PRIVATE", invocationPolicy: "ACTIVE_RESPONSE" } as const;
  await ada.chat.updateRoom(workspaceId, roomId, { title: "Release", ...rules, coordinator });
  await ada.chat.sendMessage(workspaceId, roomId, "Good morning");
  const unasked = await ada.prompts.next();
  expect(unasked.text).toContain("NO_ANSWER_NEEDED");
  unasked.agent.emit({ kind: "agent-message", messageId: "m2", text: "NO_ANSWER_NEEDED" });
  unasked.end();
  await vi.waitFor(async () =>
    expect((await list(ada)).map(({ state }) => state)).toEqual(["completed", "completed"]),
  );
  expect(await answers()).toEqual([["Answer"]]);
  await delivered();
});

test("an agent that wants a permission waits for its sender, and what was asked later waits for it", async () => {
  const { ada, ben, run, plane, scope, workspaceId, roomId, list, say } = await start();
  await say("one");
  const { agent } = await ada.prompts.next();
  const since = latestCursor(plane);
  agent.emit({ kind: "permission-request", request: permission() });
  await say("two");
  const viewer = await run(ben);
  await vi.waitFor(async () =>
    expect(await list(viewer)).toMatchObject([{ state: "waiting_input" }, { isQueued: true }]),
  );
  const reader = { tenantId: scope.tenantId, workspaceId, actorId: scope.actorId };
  const payloads = (readEvents(plane, reader, since, 500) ?? []).map(({ payload }) => payload);
  expect(payloads).toContainEqual(
    expect.objectContaining({ state: "waiting_input", actorId: scope.actorId }),
  );

  const [{ sourceMessageId, permissions = [] } = { sourceMessageId: "" }] = await list(ada);
  const [{ requestId } = { requestId: "" }] = permissions;
  const decision = { action: "permission", sourceMessageId, requestId, optionId: "yes" } as const;
  await ada.work.execution(workspaceId, roomId, decision);
  agent.emit({ kind: "permission-resolved", requestId, requestedTool: permission().toolCall });
  await vi.waitFor(async () => expect((await list(viewer))[0]).toMatchObject({ state: "running" }));
});

test("an agent that may not be used says so, and the next message is answered", async () => {
  const { ada, workspaceId, roomId, answers, list, say } = await start();
  const { resolve } = ada.delegates;
  ada.delegates.resolve = async () => {
    throw new Error("DESKTOP_AGENT_DELEGATION_SCOPE_DENIED");
  };
  await say("one");
  await vi.waitFor(async () => expect((await list(ada))[0]).toMatchObject({ state: "failed" }));
  const [{ sourceMessageId } = { sourceMessageId: "" }] = await list(ada);
  const shown = await ada.work.execution(workspaceId, roomId, { action: "show", sourceMessageId });
  expect(shown).toMatchObject({ execution: { failure: "WORKBENCH_AGENT_DELEGATION_SCOPE_DENIED" } });
  ada.delegates.resolve = resolve;
  await say("two");
  const prompt = await ada.prompts.next();
  prompt.agent.emit({ kind: "agent-message", messageId: "m1", text: "Answer" });
  prompt.end();
  await vi.waitFor(async () => expect(await answers()).toEqual([["Answer"]]));
});

test("a run ends with its room, where nobody could stop it any more", async () => {
  const { ada, workspaceId, roomId, say, delivered } = await start();
  await say("one");
  const { agent } = await ada.prompts.next();
  await ada.chat.deleteRoom(workspaceId, roomId);
  agent.emit({ kind: "agent-message", messageId: "m1", text: "I look", messagePhase: "commentary" });
  await vi.waitFor(() => expect([...ada.saved.values()]).toMatchObject([{ state: "cancelled" }]));
  await delivered();
});
