/*
 * Tests the assistant service against a control plane with a real team: unread counts, history
 * pages, sending with files, and a refresh that overtakes a running read. `start` wires the
 * service to the owner's client and identity. Worker answers are appended straight to the
 * conversation store, so the service learns of them only by reading.
 */
import { expect, test } from "vitest";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import { appendMessage, requireConversation } from "../../../platform/control-plane/conversations/store.ts";
import { startTeam } from "../workItems/testing/team.ts";
import { DesktopAssistantService } from "./service.ts";

async function start() {
  const team = await startTeam();
  const { plane, workspaceId, owner } = team;
  const agentOf = async (name: string) =>
    (await owner.client.createAgentV1(owner.tenantId, workspaceId, testAgent(name), owner.accessToken)).id;
  const service = new DesktopAssistantService({
    client: owner.client,
    identity: owner.core.identity,
    executionOrigin: owner.core.executionOrigin,
    baseUrl: plane.baseUrl(),
    // `fetch` is looked up at each call, so a replacement that a test installs later is used as
    // well.
    fetchImpl: (url, init) => owner.network.fetch(url as string, init),
    createMessageId: () => crypto.randomUUID(),
  });
  const answer = (id: string, text = "Done") =>
    appendMessage(plane, requireConversation(plane, owner, id), {
      role: "ASSISTANT",
      text,
      state: "COMPLETED",
      fileIds: [],
    });
  const create = async (workerId: string, title: string) =>
    (await owner.client.createConversationV1(workspaceId, { workerId, title }, owner.accessToken)).id;
  return { ...team, service, agentOf, answer, create };
}

test("unread answers count wherever their conversation stands, unless it is muted", async () => {
  const { workspaceId, service, agentOf, answer, create } = await start();
  const worker = await agentOf("Clerk");
  // This one gets a single answer, the muted one gets two. Together with the 20 created afterwards
  // there are 22 conversations, and a page holds 20, so neither of these two is on it.
  const oldest = await create(worker, "Oldest");
  answer(oldest);
  const loud = await create(worker, "Loud");
  answer(loud);
  answer(loud);
  await service.updatePreference(workspaceId, loud, { muted: true });
  for (let index = 0; index < 20; index += 1) await create(worker, `Newer ${index}`);

  const recent = await service.loadRecent(workspaceId, "en-US");
  expect(recent.conversations).toHaveLength(20);
  // One from "Oldest", though it is off the page, and none of the two from the muted conversation.
  expect(recent.conversationUnreadCount).toBe(1);
  // One that only a search finds opens, too, and is read then.
  expect((await service.searchConversations(workspaceId)).map(({ title }) => title)).toContain("Oldest");
  // The conversation is missing from the newest page, so the service appends it, which is why it
  // is expected in last place.
  const opened = await service.selectConversation(workspaceId, oldest);
  expect(opened.conversations.at(-1)).toMatchObject({ id: oldest, unreadCount: 0 });
  // The service does not wait for the read mark to arrive, so the count has to be polled.
  await expect
    .poll(async () => (await service.loadRecent(workspaceId, "en-US")).conversationUnreadCount)
    .toBe(0);
});

test("history pages mark nothing read, and bad requests are refused", async () => {
  const { workspaceId, service, agentOf, answer, create } = await start();
  const id = await create(await agentOf("Clerk"), "Talk");
  for (const text of ["1", "2", "3"]) answer(id, text);
  // The cursor is exclusive: of the sequences 1, 2 and 3, those before 3 are returned.
  const page = await service.selectConversation(workspaceId, id, 3);
  expect([page.messages.map(({ text }) => text), page.agents, page.conversations]).toEqual([
    ["1", "2"],
    [],
    [],
  ]);
  // All three answers are still unread, including the two that the history page has just returned.
  expect((await service.loadRecent(workspaceId, "en-US")).conversationUnreadCount).toBe(3);
  // Sequences are counted from 1, so nothing can stand before 0.
  await expect(service.selectConversation(workspaceId, id, 0)).rejects.toThrow("CHAT_HISTORY_CURSOR_INVALID");
  // `toThrow` with a string looks for a part of the message, so the prefix DESKTOP_ can be left
  // out.
  await expect(service.selectConversation(workspaceId, "x")).rejects.toThrow(
    "ASSISTANT_CONVERSATION_INVALID",
  );
  await expect(service.load(crypto.randomUUID())).rejects.toThrow("ASSISTANT_WORKSPACE_SCOPE_DENIED");
});

test("a message to a worker opens a conversation with its files; a refused one leaves no files", async () => {
  const { plane, workspaceId, service, agentOf } = await start();
  const workerId = await agentOf("Clerk");
  const file = { fileName: "plan.txt", mediaType: "text/plain", bytes: Buffer.from("plan") };
  // The blank prompt is trimmed to nothing, and the attached file alone makes the message valid.
  const input = { workerId, prompt: " ", resetConversation: false, attachments: [file] };
  // Without a conversation id a new conversation is created, titled with the worker's name.
  const sent = await service.send(workspaceId, input);
  expect(sent).toMatchObject({
    directPending: true,
    conversations: [{ id: sent.conversationId, title: "Clerk" }],
    messages: [{ role: "USER", attachments: [{ fileName: "plan.txt" }] }],
  });
  const again = await service.selectWorkerConversation(workspaceId, workerId);
  expect(again.conversationId).toBe(sent.conversationId);

  const files = () => Number(plane.sql.get`SELECT count(*) AS total FROM files`?.["total"]);
  const before = files();
  // A random id is well formed, so it passes the local check and is refused by the control plane.
  // Equal counts before and after show that no file stays behind.
  const gone = service.send(workspaceId, { ...input, conversationId: crypto.randomUUID() });
  await expect(gone).rejects.toThrow("CONVERSATION_NOT_FOUND");
  expect(files()).toBe(before);
  // The same blank prompt without a file leaves nothing to send.
  await expect(service.send(workspaceId, { ...input, attachments: [] })).rejects.toThrow("MESSAGE_INVALID");
  // The worker is looked up in the directory, so an unknown one is refused before a conversation
  // is created for it.
  const unknown = service.send(workspaceId, { ...input, workerId: crypto.randomUUID() });
  await expect(unknown).rejects.toThrow("ASSISTANT_AGENT_SCOPE_DENIED");
});

test("a directory that was being read during a refresh is read again", async () => {
  const { workspaceId, service, owner, agentOf } = await start();
  await agentOf("First");
  const held = Promise.withResolvers<void>();
  const { fetch } = owner.network;
  let isFirst = true;
  // The response is fetched before the wait, so the held answer was made while "First" was the
  // only worker. The flag is cleared before waiting too, which lets later directory requests pass.
  owner.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (isFirst && /\/workers\b/.test(url)) {
      isFirst = false;
      await held.promise;
    }
    return response;
  };
  const early = service.load(workspaceId);
  // "Second" must not exist before the first answer has been fetched, or the early read would
  // contain it without reading again.
  await expect.poll(() => isFirst).toBe(false);
  await agentOf("Second");
  const refreshed = await service.load(workspaceId, true);
  // Released only after the refresh has finished, so the early read finds a newer revision,
  // discards its answer and starts again.
  held.resolve();
  const names = ({ agents }: typeof refreshed) => agents.map(({ name }) => name).toSorted();
  expect([names(refreshed), names(await early)]).toEqual([
    ["First", "Second"],
    ["First", "Second"],
  ]);
});
