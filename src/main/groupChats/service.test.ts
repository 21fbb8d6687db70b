/*
 * Runs the group chat service, and once the direct chat service, against a control plane that
 * `startTeam` sets up, with an owner and, where needed, a second member on a desktop of their own.
 * `start` builds a chat service for each and gives the tests a view and a count of stored files.
 * Tests that need a lost response or a forbidden request replace a desktop's `network.fetch` after
 * that. Each test starts its own team, so sequences and file counts begin afresh.
 */
import type { GroupChatRoomInput } from "@corvane/client-sdk/groupChats/records.ts";
import { expect, test, vi } from "vitest";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";
import { DesktopDirectChatService } from "../directChat/service.ts";
import { startTeam } from "../workItems/testing/team.ts";
import { createGroupChatContext } from "./context.ts";
import { DesktopGroupChatService } from "./service.ts";

/**
 * The content defaults to the name, so files with different names also differ in their bytes.
 */
const text = (fileName: string, content = fileName): MessageAttachment => ({
  fileName,
  mediaType: "text/plain",
  bytes: Buffer.from(content),
});

/**
 * The blanks around the title are there on purpose: a later test expects "Release" back.
 */
const input = (rest?: Partial<GroupChatRoomInput>): GroupChatRoomInput => ({
  title: " Release ",
  description: "",
  visibility: "PRIVATE",
  ...rest,
});

async function start() {
  const team = await startTeam();
  const { plane, workspaceId } = team;
  const chatOf = (desktop: typeof team.owner) => {
    const { identity, executionOrigin } = desktop.core;
    const { client } = desktop;
    return new DesktopGroupChatService(
      createGroupChatContext({
        client,
        identity,
        executionOrigin,
        baseUrl: plane.baseUrl(),
        // Looks up `desktop.network.fetch` at each call. Passing the function itself would fix it
        // at this moment, and a test that replaces it later would have no effect.
        fetchImpl: (url, init) => desktop.network.fetch(url as string, init),
      }),
    );
  };
  const member = team.join("MEMBER");
  const [ada, ben] = [chatOf(team.owner), chatOf(member)];
  // Counts the rows of all files, so an upload that no message took over shows up as well.
  const fileCount = () => Number(plane.sql.get`SELECT count(*) AS total FROM files`?.["total"]);
  // Asks for the conversation only, which is why `avatarUrls` is there even when it is empty.
  const view = (chat = ada, roomId?: string, searchQuery?: string) =>
    chat.load({ workspaceId, roomId, searchQuery, conversationOnly: true });
  return { ...team, member, ada, ben, fileCount, view };
}

test("what two desktops send through a broken network is there once, with its files, in one order", async () => {
  const { workspaceId, owner, member, ada, ben, view, fileCount } = await start();
  const participants = [{ id: member.actorId, type: "MEMBER" }] as const;
  const { id } = await ada.createRoom(workspaceId, input({ participants }));
  for (const { network } of [owner, member]) {
    const { fetch } = network;
    // Declared inside the loop, so each desktop counts its own sends and one can't shift the
    // other's pattern.
    let calls = 0;
    // Every other send reaches the control plane, but its response doesn't come back.
    network.fetch = async (url, init) => {
      // Awaited before anything is thrown: the message is already stored when its sender learns of
      // a failure.
      const response = await fetch(url, init);
      // The count rises only for addresses that end in "/messages", because `&&` stops before it
      // otherwise. Sends 1, 3, 5 and 7 of a desktop are lost, and 2, 4, 6 and 8 come through.
      const isLost = url.endsWith("/messages") && (calls += 1) % 2 === 1;
      if (isLost) throw new TypeError("fetch failed");
      return response;
    };
  }
  async function write(chat: DesktopGroupChatService, name: string) {
    for (let index = 0; index < 4; index += 1) {
      // Made once for both attempts. It is what lets the second be recognised as the same message;
      // an id made inside `attempt` would give two messages.
      const clientMessageId = crypto.randomUUID();
      const attempt = () =>
        chat.sendMessage({
          workspaceId,
          roomId: id,
          content: `${name} ${index}`,
          attachments: [text(`${name}${index}.txt`)],
          clientMessageId,
        });
      // The first attempt is always an odd send and fails, the second an even one and succeeds, so
      // each message takes exactly two.
      await expect(attempt()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
      expect((await attempt()).message).toMatchObject({ clientMessageId });
    }
  }
  await Promise.all([write(ada, "ada"), write(ben, "ben")]);
  const [seenByAda, seenByBen] = [await view(ada, id), await view(ben, id)];
  const summary = seenByAda.messages.map(({ content, attachments }) => [
    content,
    attachments.map(({ fileName }) => fileName),
  ]);
  // Two writers with four messages each, although sixteen sends arrived.
  expect(summary).toHaveLength(8);
  // Only Ada's own messages have a fixed order; how they mix with Ben's depends on timing.
  expect(summary.filter(([content]) => String(content).startsWith("ada"))).toEqual(
    [0, 1, 2, 3].map((index) => [`ada ${index}`, [`ada${index}.txt`]]),
  );
  expect(seenByBen.messages.map((each) => each.id)).toEqual(seenByAda.messages.map((each) => each.id));
  // The copies that the repetitions uploaded are gone.
  expect(fileCount()).toBe(8);
});

test("the rooms are read once for all that ask together, but nobody joins a read that has begun", async () => {
  const { workspaceId, owner, ada } = await start();
  const { fetch } = owner.network;
  const list = () => ada.listRooms(workspaceId);
  let reads = 0;
  let later: ReturnType<typeof list> | undefined;
  owner.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    // Matches the address of the list, with or without a query, but not that of a single room. The
    // creation below isn't a GET, and the second list makes the count 2, so neither starts this
    // branch again.
    if (init?.method === "GET" && /\/group-chats(?:\?|$)/.test(url) && (reads += 1) === 1) {
      await ada.createRoom(workspaceId, input());
      // Not awaited: if this list joined the read that is under way, it would wait for the very
      // response that is being held back here.
      later = list();
    }
    return response;
  };
  // Both get the response that was fetched before the room existed, hence two empty lists.
  expect(await Promise.all([list(), list()])).toEqual([[], []]);
  // The later list sees the new room, which shows that it has made its own read, the second and
  // last.
  expect(await later).toHaveLength(1);
  expect(reads).toBe(2);
});

test("an announcement that is published again after a lost response tells its room once", async () => {
  const { workspaceId, owner, ada, view, fileCount } = await start();
  const { id } = await ada.createRoom(workspaceId, input());
  const { network } = owner;
  const { fetch } = network;
  let isLost = true;
  network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    // The upload of the file isn't touched; only the response to the announcement gets lost, after
    // the control plane has dealt with it.
    if (isLost && url.endsWith("/announcement")) throw new TypeError("fetch failed");
    return response;
  };
  const announced = {
    content: "At five",
    publishMode: "GROUP_AND_MENTION_ALL",
    existingFileIds: [],
    attachments: [text("plan.txt")],
  } as const;
  // What the publisher had seen before. The repetition passes the same, although the first attempt
  // has already changed the announcement, and must not run into a conflict.
  const nothing = { content: "", fileIds: [] };
  await expect(ada.publishAnnouncement(workspaceId, id, announced, nothing)).rejects.toThrow("UNREACHABLE");
  isLost = false;
  await ada.publishAnnouncement(workspaceId, id, announced, nothing);
  const { messages } = await view(ada, id);
  // One message and one file: the repetition neither tells the room again nor leaves its second
  // upload behind.
  expect([messages.length, fileCount()]).toEqual([1, 1]);
});

test("a refused message leaves no files behind", async () => {
  const { workspaceId, ada, ben, fileCount } = await start();
  const { id } = await ada.createRoom(workspaceId, input());
  // Ben isn't in this private room, so he is told that it doesn't exist, and both of his files
  // have to go.
  const sent = ben.sendMessage({
    workspaceId,
    roomId: id,
    content: "",
    attachments: [text("a.txt"), text("b.txt")],
  });
  await expect(sent).rejects.toThrow("GROUPCHAT_NOT_FOUND");
  expect(fileCount()).toBe(0);
});

test("a room's people come from its candidates, and its versions guard it", async () => {
  const { workspaceId, member, ada, ben, view } = await start();
  const { id } = await ada.createRoom(workspaceId, input());
  await ada.addParticipant(workspaceId, id, member.actorId);
  // Once added, the member is no longer among the candidates that `loadDetail` returns, so the
  // same id is now stale.
  await expect(ada.addParticipant(workspaceId, id, member.actorId)).rejects.toThrow("CANDIDATE_STALE");
  const { room, participants, currentRole } = await ada.getRoom(workspaceId, id);
  expect(room).toMatchObject({ title: "Release", version: 1, invocationPolicy: "EXPLICIT_MENTION" });
  // Ada reads, so her own label is "我"; the member has no nickname and gets the label of the
  // directory.
  expect([currentRole, participants.map(({ label }) => label)]).toEqual(["OWNER", ["我", "member-2"]]);

  // These are the ids of the entries in the room, which `removeParticipant` expects.
  // `addParticipant` and `updateParticipantRole` are given the person's `actorId` instead.
  const [owner, other] = participants.map((each) => each.id);
  await expect(ada.removeParticipant(workspaceId, id, owner ?? "")).rejects.toThrow("PARTICIPANT_STALE");
  // As a plain member Ben may open the room but not change it; the role given next lets him
  // publish and edit below.
  await expect(ben.updateRoom(workspaceId, id, input(), room)).rejects.toThrow("GROUPCHAT_ACCESS_DENIED");
  await ada.updateParticipantRole(workspaceId, id, member.actorId, "ADMIN");
  const nothing = { content: "", fileIds: [] };
  const first = { content: "At five", publishMode: "SILENT", existingFileIds: [] } as const;
  await ben.publishAnnouncement(workspaceId, id, { ...first, attachments: [text("plan.txt")] }, nothing);
  // Ada claims to have seen no announcement, while Ben's stands, so her text must not replace it.
  const unseen = ada.updateAnnouncement(workspaceId, id, "At four", "SILENT", nothing);
  await expect(unseen).rejects.toThrow("VERSION_CONFLICT");
  const { announcement } = await view(ada, id);
  const fileIds = announcement?.attachments.map((file) => file.id) ?? [];
  // Now content and files match what stands. The new text is trimmed, and the file stays although
  // only the text is passed.
  await ada.updateAnnouncement(workspaceId, id, " At six ", "SILENT", { content: "At five", fileIds });
  expect((await view(ada, id)).announcement).toMatchObject({
    content: "At six",
    attachments: [{ fileName: "plan.txt" }],
  });
  // Trimmed, the title equals that of Ada's room. The anchors check that the code arrives without
  // a prefix.
  await expect(ben.createRoom(workspaceId, input())).rejects.toThrow(/^GROUPCHAT_TITLE_EXISTS$/);
  // Each has the room open as it was and changes something else; then both change the same.
  await ada.updateRoom(workspaceId, id, { ...room, description: "Quiet hours" }, room);
  // `room` is still the first version with an empty description. Ben leaves that field as he saw
  // it, so Ada's "Quiet hours" survives his new title.
  await ben.updateRoom(workspaceId, id, { ...room, title: "Launch" }, room);
  // He saw an empty description, "Quiet hours" stands there now and he wants "Loud": both have
  // changed the same field.
  const again = ben.updateRoom(workspaceId, id, { ...room, description: "Loud" }, room);
  await expect(again).rejects.toThrow("VERSION_CONFLICT");
  expect((await ada.getRoom(workspaceId, id)).room).toMatchObject({
    title: "Launch",
    description: "Quiet hours",
  });
  await ada.removeParticipant(workspaceId, id, other ?? "");
  // Removal takes the private room out of Ben's list.
  expect((await view(ben)).rooms).toEqual([]);
});

test("what has waited for a connection says when it was written, and what hasn't, nothing", async () => {
  const { workspaceId, member, ada, ben, view } = await start();
  const participants = [{ id: member.actorId, type: "MEMBER" }] as const;
  const { id } = await ada.createRoom(workspaceId, input({ participants }));
  const day = 24 * 60 * 60_000;
  // One message has waited a day, 86,400,000 ms, the other 300 ms, which is too short to be told.
  for (const waitedMs of [day, 300])
    await ada.sendMessage({ workspaceId, roomId: id, content: "Until tomorrow", waitedMs });
  const { messages } = await view(ben, id);
  // Without `writtenAt` the empty string is parsed, which gives NaN, and `toEqual` takes NaN as
  // equal to itself.
  const waits = messages.map(
    ({ createdAt, writtenAt = "" }) => Date.parse(createdAt) - Date.parse(writtenAt),
  );
  expect(waits).toEqual([day, NaN]);
});

test("senders see who has read their messages", async () => {
  const { workspaceId, member, ada, ben, view } = await start();
  const participants = [{ id: member.actorId, type: "MEMBER" }] as const;
  const { id } = await ada.createRoom(workspaceId, input({ participants }));
  await ada.sendMessage({ workspaceId, roomId: id, content: "one" });
  // Ben has read up to sequence 1. The next message gets sequence 2 and stays unread for him.
  await ben.markRead(workspaceId, id, 1);
  await ada.sendMessage({ workspaceId, roomId: id, content: "two" });
  const { messages, avatarUrls } = await view(ada, id);
  // Each pair adds up to 1: the sender isn't counted among the readers.
  expect(messages.map(({ receipt }) => [receipt?.read.length, receipt?.unread.length])).toEqual([
    [1, 0],
    [0, 1],
  ]);
  expect(avatarUrls).toEqual({});
  // "tw" finds "two", so part of a word is enough, and without a room id the search isn't bound to
  // one room.
  expect((await view(ben, undefined, "tw")).foundMessages).toMatchObject([{ message: { content: "two" } }]);
});

test("what waits for its reader is what was written to them, names them or answers them", async () => {
  const { workspaceId, owner, member, ada, ben } = await start();
  const participants = [{ id: member.actorId, type: "MEMBER" }] as const;
  // The two rooms have the same people and differ in kind, which decides whether a plain message
  // counts as addressed.
  const room = await ada.createRoom(workspaceId, input({ participants }));
  const direct = await ada.createRoom(workspaceId, input({ kind: "DIRECT", participants }));
  const waiting = async () => (await ada.listUnread(workspaceId)).map(({ content }) => content);
  const write = (roomId: string, content: string) => ben.sendMessage({ workspaceId, roomId, content });
  // Sequence 1 of the group names nobody, so nothing waits.
  await write(room.id, "Lunch?");
  expect(await waiting()).toEqual([]);
  await write(direct.id, "May I say 500?");
  // Sequence 2 of the group names Ada.
  await write(room.id, `[@Ada](mention://member/${owner.actorId}) is it out?`);
  expect(await waiting()).toEqual([expect.stringContaining("is it out?"), "May I say 500?"]);
  const { newsId } = (await ada.listUnread(workspaceId))[0] ?? {};
  // Sequence 3 names nobody. The entry keeps the text and the `newsId` of sequence 2, so the same
  // mention isn't news twice.
  await write(room.id, "I think so");
  expect((await ada.listUnread(workspaceId))[0]).toMatchObject({
    newsId,
    content: expect.stringContaining("is it out?"),
  });
  // Sequence 4 names her again, and with it the `newsId` changes.
  await write(room.id, `[@Ada](mention://member/${owner.actorId}) the customer is on the phone`);
  expect((await ada.listUnread(workspaceId))[0]?.newsId).not.toBe(newsId);
  // Reads the group up to 4, which settles both mentions; the direct room stays unread.
  await ada.markRead(workspaceId, room.id, 4);
  // Ada's question is sequence 5, Ben's answer 6 and "Lunch?" 7. The answer is what was addressed
  // to her, so it is shown although a later message follows.
  const asked = await ada.sendMessage({ workspaceId, roomId: room.id, content: "Who comes?" });
  await ben.sendMessage({ workspaceId, roomId: room.id, content: "I do", replyTo: asked.message?.id });
  await write(room.id, "Lunch?");
  expect(await waiting()).toEqual(["I do", "May I say 500?"]);
});

// The workspace's id also serves as the room's id: it has the right form, and these calls must
// fail before anybody looks for such a room.
test.each<readonly [string, (chat: DesktopGroupChatService, workspaceId: string) => Promise<unknown>]>([
  ["WORKSPACE_INVALID", (chat) => chat.listRooms("team")],
  ["WORKSPACE_SCOPE_DENIED", (chat) => chat.listRooms(crypto.randomUUID())],
  ["CURSOR_INVALID", (chat, id) => chat.getRoom(id, id, 0)],
  ["MESSAGE_INVALID", (chat, id) => chat.sendMessage({ workspaceId: id, roomId: id, content: " \n " })],
  ["MESSAGE_INVALID", (chat, id) => chat.sendMessage({ workspaceId: id, roomId: id, content: "bell \u{7}" })],
  ["SEQUENCE_INVALID", (chat, id) => chat.markRead(id, id, -1)],
  [
    "COORDINATOR_REQUIRED",
    (chat, id) => chat.createRoom(id, input({ invocationPolicy: "COORDINATOR_ONLY" })),
  ],
  ["DIRECT_PARTICIPANT_REQUIRED", (chat, id) => chat.createRoom(id, input({ kind: "DIRECT" }))],
])("refuses with %s before it asks the control plane", async (code, call) => {
  const { workspaceId, owner, ada } = await start();
  // Replaced only after `start`, which needs the network itself. A request that got out would fail
  // with this text instead of the expected code.
  owner.network.fetch = () => Promise.reject(new Error("Nothing may be sent."));
  await expect(call(ada, workspaceId)).rejects.toThrow(`DESKTOP_GROUP_CHAT_${code}`);
});

test("a message doesn't wait for what a crash has left running", async () => {
  const { workspaceId, owner, plane } = await start();
  const left = "RUNTIME_REGISTRATION_PREVIOUS_BOOT_ACTIVE_LEASES";
  // Stands in for the desktop's proof of origin, so that the test chooses why it fails.
  const withOriginAssertion = vi.fn().mockRejectedValue(new Error(left));
  const { identity } = owner.core;
  const executionOrigin = { withOriginAssertion };
  const context = { client: owner.client, identity, executionOrigin, baseUrl: plane.baseUrl() };
  const chat = new DesktopGroupChatService(createGroupChatContext(context));
  const { id } = await chat.createRoom(workspaceId, input({}));
  expect(await chat.sendMessage({ workspaceId, roomId: id, content: "Still there?" })).toMatchObject({
    message: { content: "Still there?" },
  });
  // From here on the failure is another one, and this one does stop the message: only what a crash
  // has left running is passed over.
  withOriginAssertion.mockRejectedValue(new Error("DESKTOP_RUNTIME_IDENTITY_V2_DISABLED"));
  await expect(chat.sendMessage({ workspaceId, roomId: id, content: "Hello" })).rejects.toThrow(
    "V2_DISABLED",
  );
});

test("a conversation with a worker opens with what its messages can refer to", async () => {
  const { workspaceId, owner } = await start();
  const { identity, executionOrigin } = owner.core;
  const chat = new DesktopDirectChatService({
    identity,
    executionOrigin,
    workspaceClient: () => owner.client,
  });
  const { tenantId, accessToken } = owner;
  const agent = await owner.client.createAgentV1(tenantId, workspaceId, testAgent("Scout"), accessToken);
  const { id: contextId } = await owner.createProject("Release");
  const id = await chat.create(workspaceId, agent.id, "Plans");
  const context = { contextKind: "PROJECT", contextId } as const;
  // The blanks around the text are trimmed away, and the project travels with the message as its
  // context.
  await chat.send(workspaceId, id, { message: " What is left? ", ...context });
  const data = await chat.load(workspaceId, id);
  expect(data).toMatchObject({
    agents: [{ name: "Scout" }],
    contexts: [{ kind: "PROJECT", title: "Release" }],
    sessions: [{ id, title: "Plans" }],
    messages: [{ text: "What is left?", context: [{ id: contextId }] }],
    pending: { streamId: expect.any(String) },
  });
  const { contextKind } = context;
  // A kind without an id names no context, so the message is refused.
  await expect(chat.send(workspaceId, id, { message: "Hi", contextKind })).rejects.toThrow("CONTEXT_INVALID");
  // The workspace's id is well formed but belongs to no agent.
  await expect(chat.create(workspaceId, workspaceId, "Plans")).rejects.toThrow("AGENT_SCOPE_DENIED");
});
