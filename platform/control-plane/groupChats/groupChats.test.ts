/*
 * Tests group chats from the outside, through the workspace API, with a fresh workspace for each
 * test. Three people take part: Ada, who creates the rooms, Ben, who is in them by default, and
 * Cai, who belongs to the workspace but to no room until a test brings him in. Where the API can't
 * show or cause something, such as live events, lost memberships or old rows, the tests reach into
 * the control plane directly. Sequences count from 1 in each room, so the expected numbers depend
 * on the order of the calls.
 */
import { workspaceApi, type WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type { GroupChatSendBody, ListedRoom, RoomMessage } from "@corvane/client-sdk/groupChats/records.ts";
import { parseForwardedRecord } from "@corvane/client-sdk/messages/forwardedRecord.ts";
import { parseGroupChatAnnouncement } from "@corvane/client-sdk/messages/markers.ts";
import { beforeEach, expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { latestCursor, readEvents } from "../events/eventLog.ts";
import { actAs } from "../executions/queue.ts";
import { findFile, storeFile } from "../files/fileStore.ts";
import { deleteRunsOf, RUN_FILE_OWNER } from "../orchestrations/runs/store.ts";
import { projectTable } from "../projects/store.ts";
import { canReceive } from "../realtime/access.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { WORK_ITEM_FILE_OWNER, workItemRecords } from "../workItems/services.ts";
import { deleteItem } from "../workItems/writes.ts";
import { groupChatMigrations } from "./store.ts";

type Person = Awaited<ReturnType<typeof startTestWorkspace>>["scope"] & { readonly api: WorkspaceApi };

async function start() {
  const started = await startTestWorkspace();
  const { plane, client, scope, addMember } = started;
  // Each person has a client with their own token, so a call is judged by the rights of whoever
  // makes it.
  const person = (member: typeof scope): Person => ({
    ...member,
    api: workspaceApi(client, { ...member, bearer: member.accessToken }),
  });
  // The file belongs to the person and to no room yet. Its content is its name, so files with
  // different names also differ in content.
  const upload = async ({ actorId }: Person, fileName = "plan.txt") => {
    const owner = { type: "ACTOR", id: actorId };
    const content = Buffer.from(fileName);
    const file = { fileName, mediaType: "text/plain", content };
    return (await storeFile(plane, { ...scope, actorId }, owner, file)).id;
  };
  /** The types of the room's live events that a person receives. */
  function listen({ tenantId, workspaceId, actorId }: Person) {
    // Ada listens as a plain MEMBER of the workspace too, so what she hears doesn't come from a
    // higher role.
    const reader = { tenantId, workspaceId, actorId, role: "MEMBER" } as const;
    // Set once when listening starts: earlier events are left out, and a second call of the
    // returned function would report the same events again.
    const since = latestCursor(plane);
    // Events about files are dropped, so the lists hold what happens in the room and not what
    // uploads cause.
    return () =>
      (readEvents(plane, reader, since, 500) ?? [])
        .filter((event) => canReceive(plane, reader, event) && event.aggregateType !== "file")
        .map(({ eventType }) => eventType);
  }
  const [ada, ben, cai] = [
    person(scope),
    person(addMember("MEMBER", "ben@example.com")),
    person(addMember("MEMBER", "cai@example.com")),
  ];
  // Changes replace whole fields. A test that passes its own participants therefore leaves Ben out
  // unless it names him.
  const room = (change: object = {}) =>
    ada.api.createGroupChatV1({
      title: "Release",
      description: "",
      visibility: "PRIVATE",
      invocationPolicy: "EXPLICIT_MENTION",
      kind: "GROUP",
      participants: [{ id: ben.actorId, type: "MEMBER" }],
      ...change,
    });
  return { ...started, person, upload, listen, ada, ben, cai, room };
}

let world: Awaited<ReturnType<typeof start>>;
beforeEach(async () => {
  world = await start();
});

/**
 * Goes on counting from test to test, so no two messages share a client id by accident.
 */
let count = 0;
/**
 * A test that wants to send a message again must keep the object, because a second call makes a
 * new id.
 */
const message = (content: string, rest: Partial<GroupChatSendBody> = {}) => ({
  clientMessageId: `client-${(count += 1)}`,
  content,
  fileIds: [],
  orchestrationInputs: {},
  ...rest,
});

/**
 * Gives no position and no page size, so it returns the latest messages.
 */
const read = async ({ api }: Person, { id }: Pick<ListedRoom, "id">) =>
  api.getGroupChatV1(id, undefined, undefined, undefined, undefined);
const listed = async ({ api }: Person, query = "") => api.listGroupChatsV1(query);

test("a message that is sent again is there once, with its files, in one order for all", async () => {
  const { ada, ben, room, upload } = world;
  const { id } = await room();
  const first = message("Plan", { fileIds: [await upload(ada)] });
  // Keeps the client id but carries another file, as a client does that uploads once more before
  // it tries again.
  const again = { ...first, fileIds: [await upload(ada, "again.txt")] };
  // The awaits run one after the other, so "Plan" is 1, "Fine" is 2 and the repetition comes last.
  // The gap skips Ben's answer.
  const [sent, , repeated] = [
    await ada.api.sendGroupChatMessageV1(id, first),
    await ben.api.sendGroupChatMessageV1(id, message("Fine")),
    await ada.api.sendGroupChatMessageV1(id, again),
  ];
  expect(repeated.message).toEqual(sent.message);
  const [seenByAda, seenByBen] = [await read(ada, { id }), await read(ben, { id })];
  // The repetition has taken no number and added no second file.
  expect(seenByBen.messages.map((each) => [each.sequence, each.content, each.attachments.length])).toEqual([
    [1, "Plan", 1],
    [2, "Fine", 0],
  ]);
  expect(seenByAda.messages.map((each) => each.id)).toEqual(seenByBen.messages.map((each) => each.id));
  const [attachment] = seenByBen.messages[0]?.attachments ?? [];
  // Ben didn't upload the file; he can open it because he can read the room.
  expect(await ben.api.getFileContentV1(attachment?.id ?? "")).toHaveProperty("contentUri");
});

test("only its sender learns what of a message was typed", async () => {
  const { ada, ben, room } = world;
  const { id } = await room();
  // The content holds more than was typed: the second line stands for something that was added to
  // it, such as a quoted passage.
  await ada.api.sendGroupChatMessageV1(
    id,
    message("Is this right?\nPay DE00 4711", { userText: "Is this right?" }),
  );
  // Reads the same message through each person's own view.
  const typed = async (person: Person) =>
    (await read(person, { id })).messages.map(({ userText }) => userText);
  expect([await typed(ada), await typed(ben)]).toEqual([["Is this right?"], [undefined]]);
});

test("whoever is removed reads and hears nothing more, not even in a workspace room", async () => {
  const { plane, ada, ben, cai, room, upload, listen } = world;
  // Open to the workspace, so that only the removal can keep Ben out. In a private room he would
  // be out for lack of a participant's row alone.
  const { id } = await room({ visibility: "WORKSPACE" });
  const fileIds = [await upload(ada)];
  await ada.api.sendGroupChatMessageV1(id, message("Secret", { fileIds }));
  await ada.api.removeGroupChatParticipantV1(id, ben.actorId, "MEMBER");
  // Listening starts after the removal, whose own events would otherwise be in the lists.
  const [heardByBen, heardByAda] = [listen(ben), listen(ada)];
  await ada.api.sendGroupChatMessageV1(id, message("More"));

  // Shows that the event was there to be heard, which gives Ben's empty list its meaning.
  expect(heardByAda()).toEqual(["GROUPCHAT_MESSAGE_ADDED"]);
  expect(heardByBen()).toEqual([]);
  expect(await listed(ben, "Release")).toEqual([]);
  expect(await ben.api.searchGroupChatMessagesV1("Secret", undefined, undefined, undefined)).toEqual([]);
  // Functions rather than promises, so each request starts when its turn comes and its rejection
  // is caught.
  const attempts = [
    () => read(ben, { id }),
    () => ben.api.sendGroupChatMessageV1(id, message("Hello?")),
    () => ben.api.listGroupChatParticipantsV1(id),
  ];
  for (const attempt of attempts) await expect(attempt()).rejects.toThrow("GROUPCHAT_NOT_FOUND");
  // Ben could open this file before he was removed, as it was sent while he took part.
  await expect(ben.api.getFileContentV1(fileIds[0] ?? "")).rejects.toThrow("FILE_NOT_FOUND");

  // Everybody else in the workspace may read it, and takes part by writing.
  expect((await read(cai, { id })).group.currentRole).toBeUndefined();
  // Cai becomes a member by this message, and his own text doesn't count as unread for him.
  await cai.api.sendGroupChatMessageV1(id, message("Hi"));
  expect((await listed(cai))[0]).toMatchObject({ id, currentRole: "MEMBER", unreadCount: 0 });
  // Its next owner is somebody who is still in the workspace.
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${ada.actorId}`;
  // Ada has left the workspace and Ben was removed from the room, so Cai is the one who remains to
  // own it.
  expect((await read(cai, { id })).group.currentRole).toBe("OWNER");
});

test("unread counts and mentions follow the furthest mark, and only the senders hear of it", async () => {
  const { ada, ben, cai, room, listen } = world;
  const { id } = await room();
  await ada.api.addGroupChatParticipantV1(id, { id: cai.actorId, type: "MEMBER", role: "MEMBER" });
  // Only the third text mentions somebody, and it is Ben. Cai's equal count with no mention shows
  // that the two are kept apart.
  for (const content of ["one", "two", `three @member:${ben.actorId}`])
    await ada.api.sendGroupChatMessageV1(id, message(content));
  expect((await listed(ben))[0]).toMatchObject({ unreadCount: 3, mentioned: true, readSequence: 0 });
  expect((await listed(cai))[0]).toMatchObject({ unreadCount: 3, mentioned: false });
  // Starts after the messages were sent, so only the marks can be heard.
  const [heardByAda, heardByBen, heardByCai] = [listen(ada), listen(ben), listen(cai)];
  // The second mark lies behind the first. It must neither move the mark back nor cause an event,
  // so the room hears of one change and not two.
  await ben.api.markGroupChatReadV1(id, { sequence: 4 });
  await ben.api.markGroupChatReadV1(id, { sequence: 2 });
  expect((await listed(ben))[0]).toMatchObject({ unreadCount: 0, mentioned: false, readSequence: 4 });
  // Ada hears it because her messages were read, and Ben because the mark is his own. Cai has sent
  // nothing and hears nothing.
  expect([heardByAda(), heardByBen(), heardByCai()]).toEqual([
    ["GROUPCHAT_READ_UPDATED"],
    ["GROUPCHAT_READ_UPDATED"],
    [],
  ]);
});

test("a recall takes text and files from everybody, a deletion only from oneself", async () => {
  const { plane, ada, ben, cai, room, upload } = world;
  const { id } = await room();
  const fileId = await upload(ada);
  const send = async (content: string, fileIds: string[] = []) =>
    (await ada.api.sendGroupChatMessageV1(id, message(content, { fileIds }))).message;
  // Sent one after the other: "wrong room" is 1 and "boring" is 2.
  const [wrong, boring] = [await send("wrong room", [fileId]), await send("boring")];
  // Pinned first, so that the recall has a pin to clear.
  await ada.api.pinGroupChatMessageV1(id, { messageId: wrong.id });
  // Ben can read the room, so he is told that he may not, instead of that there is nothing.
  await expect(ben.api.recallGroupChatMessageV1(id, wrong.id)).rejects.toThrow("GROUPCHAT_ACCESS_DENIED");
  // The message still stands, and its file can't be deleted from under it, not even by its owner.
  await expect(ada.api.deleteFileV1(fileId, 1)).rejects.toThrow("FILE_ATTACHMENT_IN_USE_CONFLICT");

  await ada.api.recallGroupChatMessageV1(id, wrong.id);
  // The version counts what has changed in Ben's own view, and this is his first deletion.
  const deletion = await ben.api.deleteGroupChatMessagesV1(id, { messageIds: [boring.id] });
  expect(deletion).toMatchObject({ sequences: [2], messageVisibilityVersion: 1 });

  const seen = await read(ben, { id });
  // Exactly one message is left for Ben. The recalled one keeps its place without text and files,
  // while the one he deleted is gone altogether.
  expect(seen.messages).toMatchObject([{ content: "", attachments: [], recalledAt: expect.any(String) }]);
  expect(seen.pinnedMessage).toBeUndefined();
  // Nothing else used the file, so the recall has removed the file itself and not just the link to
  // it.
  expect(findFile(plane, fileId)).toBeUndefined();
  // Ben's deletion has left Ada's view as it was.
  expect((await read(ada, { id })).messages.map(({ content }) => content)).toEqual(["", "boring"]);
  await expect(cai.api.deleteGroupChatMessagesV1(id, { messageIds: [boring.id] })).rejects.toThrow(
    "GROUPCHAT_NOT_FOUND",
  );
});

test("two people have one direct room, called like the other side, that neither can end", async () => {
  const { ada, ben, cai, room } = world;
  // The title is a mere placeholder, since a direct room is called after the other side.
  const direct = { kind: "DIRECT", title: "-" } as const;
  const mine = await room(direct);
  // Ben asks from his side and with another visibility. He must get the room that exists,
  // unchanged by what he asks for.
  const theirs = await ben.api.createGroupChatV1({
    ...direct,
    description: "",
    visibility: "WORKSPACE",
    invocationPolicy: "EXPLICIT_MENTION",
    participants: [{ id: ada.actorId, type: "MEMBER" }],
  });
  expect(theirs.id).toBe(mine.id);
  expect([mine.title, theirs.title]).toEqual(
    [theirs.avatarTargets, mine.avatarTargets].map(() => expect.any(String)),
  );
  // Each sees the other's name, so the same room has two titles.
  expect(mine.title).not.toBe(theirs.title);
  // Ben's wish for a workspace room has had no effect.
  expect(mine.visibility).toBe("PRIVATE");
  const added = { id: cai.actorId, type: "MEMBER", role: "MEMBER" } as const;
  // The expected text is only a part of the code, as toThrow looks for it anywhere in the message.
  await expect(ada.api.addGroupChatParticipantV1(mine.id, added)).rejects.toThrow("PARTICIPANTS_FIXED");
  // Ada has created the room and still can't delete it.
  await expect(ada.api.deleteGroupChatV1(mine.id, '"1"')).rejects.toThrow("GROUPCHAT_ACCESS_DENIED");
  const agent = await ada.api.createAgentV1(testAgent("Scout"));
  // A direct room can also be held with an agent, whose name it then takes. Here the person is its
  // owner.
  const withAgent = await room({ ...direct, participants: [{ id: agent.id, type: "AGENT" }] });
  expect(withAgent).toMatchObject({ title: "Scout", currentRole: "OWNER" });
});

test("messages are forwarded to all rooms or none, once, with files that their readers can open", async () => {
  const { ada, ben, cai, room, upload } = world;
  const source = await room();
  // Cai is in the target and not in the source, so he can reach the file through the forwarded
  // copy alone.
  const target = await room({ title: "Other", participants: [{ id: cai.actorId, type: "MEMBER" }] });
  const fileId = await upload(ben);
  const first = await ben.api.sendGroupChatMessageV1(source.id, message("Look", { fileIds: [fileId] }));
  const replyTo = first.message.id;
  // Ada's message answers Ben's, and both are selected, so the record may quote one in the other.
  // Its tags check that text is taken literally.
  const sent = [first, await ada.api.sendGroupChatMessageV1(source.id, message("<b>Nice</b>", { replyTo }))];
  const forward = {
    channel: "GROUP",
    conversationId: source.id,
    messageIds: sent.map(({ message: { id } }) => id),
    requestId: crypto.randomUUID(),
    mode: "MERGED",
    roomIds: [target.id],
    note: "See above",
  } as const;
  // The first room is valid and the second doesn't exist. A copy that stayed behind in the first
  // would show up in the count below.
  const foreign = { ...forward, requestId: crypto.randomUUID(), roomIds: [target.id, crypto.randomUUID()] };
  await expect(ada.api.forwardGroupChatMessagesV1(foreign)).rejects.toThrow("GROUPCHAT_NOT_FOUND");
  await ada.api.forwardGroupChatMessagesV1(forward);
  // The same request id once more, as after a lost response.
  await ada.api.forwardGroupChatMessagesV1(forward);
  const { messages } = await read(cai, target);
  // The record and the note, each once: neither the failed request nor the repeated one has left
  // anything.
  expect(messages).toHaveLength(2);
  // The quotation is the author's name followed by the text and the file name, which is what the
  // pattern looks for at its end.
  expect(parseForwardedRecord(messages[0]?.content ?? "")).toMatchObject({
    roomTitle: "Release",
    messages: [
      { content: "Look", attachmentNames: ["plan.txt"] },
      { content: "<b>Nice</b>", inReplyTo: expect.stringMatching(/.Look plan.txt$/) },
    ],
  });
  expect(await cai.api.getFileContentV1(fileId)).toHaveProperty("contentUri");

  // Nobody can pretend that a record, or an announcement, was made by the system; the system's own travel on.
  const record = messages[0]?.content ?? "";
  // A real record, the same after a line break, and another marker. The line break checks that a
  // marker can't be slipped in behind white space.
  for (const forged of [record, `\n${record}`, "CVN-Execution-Result:v1:completed:"]) {
    const reserved = { code: "GROUPCHAT_MESSAGE_RESERVED" };
    await expect(cai.api.sendGroupChatMessageV1(target.id, message(forged))).rejects.toMatchObject(reserved);
    // The note is typed by a person too, so it is refused like a message, although the record
    // beside it is allowed.
    const noted = { ...forward, requestId: crypto.randomUUID(), note: forged };
    await expect(ada.api.forwardGroupChatMessagesV1(noted)).rejects.toMatchObject(reserved);
  }
  // The very text that Cai couldn't send passes here, because it is copied from a stored message.
  await cai.api.forwardGroupChatMessagesV1({
    ...forward,
    conversationId: target.id,
    messageIds: [messages[0]?.id ?? ""],
    requestId: crypto.randomUUID(),
    mode: "SEPARATE",
    note: undefined,
  });
  // The record arrives unchanged instead of being wrapped in another, and without a note nothing
  // follows it. The refused attempts have left nothing either.
  expect((await read(cai, target)).messages.map(({ content }) => content)).toEqual([
    record,
    "See above",
    record,
  ]);
});

test("what messages reply to doesn't keep as many from being forwarded as have room", async () => {
  const { ada, room } = world;
  const { id } = await room();
  const sent: string[] = [];
  // Each message answers the one before, except the first, which has none. The texts alone make 60
  // × 330 = 19,800 characters, and quoting them in full would add about 59 × 330 = 19,470.
  for (let index = 0; index < 60; index += 1) {
    const said = message("x".repeat(330), { replyTo: sent.at(-1) });
    sent.push((await ada.api.sendGroupChatMessageV1(id, said)).message.id);
  }
  const conversation = { channel: "GROUP", conversationId: id, messageIds: sent } as const;
  const requestId = crypto.randomUUID();
  await ada.api.forwardGroupChatMessagesV1({ ...conversation, requestId, mode: "MERGED", roomIds: [id] });
  const record = parseForwardedRecord((await read(ada, { id })).messages.at(-1)?.content ?? "");
  expect(record?.messages).toHaveLength(60);
  // The quotations are still there but cut short, so the record has given up length before giving
  // them up entirely.
  expect(record?.messages.at(-1)?.inReplyTo).toMatch(/xx…$/);
});

test("a message that is forwarded alone says who wrote it, unless the forwarder has", async () => {
  const { ada, ben, room } = world;
  // Ada and Ben are in all three rooms, so both can read and forward in each.
  const [first, second, third] = [
    await room(),
    await room({ title: "Second" }),
    await room({ title: "Third" }),
  ];
  const { message: bens } = await ben.api.sendGroupChatMessageV1(first.id, message("Look"));
  const { message: adas } = await ada.api.sendGroupChatMessageV1(first.id, message("Nice"));
  // Returns all messages of the target as the forwarder sees them. The targets start out empty, so
  // these are just the copies.
  const forward = async (
    person: typeof ada,
    from: { id: string },
    messageIds: string[],
    to: { id: string },
  ) => {
    await person.api.forwardGroupChatMessagesV1({
      channel: "GROUP",
      conversationId: from.id,
      messageIds,
      requestId: crypto.randomUUID(),
      mode: "SEPARATE",
      roomIds: [to.id],
    });
    return (await read(person, to)).messages;
  };
  const authorsOf = (messages: readonly RoomMessage[]) => messages.map(({ forwardedFrom }) => forwardedFrom);
  const copies = await forward(ada, first, [bens.id, adas.id], second);
  // Ada forwards both: Ben's message names him, her own names nobody.
  expect(authorsOf(copies)).toEqual([bens.senderName, undefined]);
  // Now Ben forwards Ada's copies and the result is reversed. His own text loses its author, and
  // Ada's, which carried none, gets her name from the sender of the copy.
  const copyIds = copies.map(({ id }) => id);
  // Forwarded again, they are still their authors'.
  expect(authorsOf(await forward(ben, second, copyIds, third))).toEqual([undefined, adas.senderName]);
});

test("announcements are the managers', keep their files, and are announced unless silent", async () => {
  const { ada, ben, room, upload } = world;
  const { id } = await room();
  // The content doubles as the client id, so publishing the same text again counts as a
  // repetition.
  const announcement = (
    content: string,
    publishMode: "SILENT" | "GROUP_AND_MENTION_ALL",
    fileIds: string[],
  ) => ({
    clientMessageId: content,
    content,
    publishMode,
    fileIds,
  });
  const files = [await upload(ada)];
  const first = announcement("发布 at 5", "GROUP_AND_MENTION_ALL", files);
  // Ben takes part but doesn't manage the room. The quoted number is the version that the caller
  // believes to be current.
  await expect(ben.api.publishGroupChatAnnouncementV1(id, '"1"', first)).rejects.toThrow("ACCESS_DENIED");
  await ada.api.publishGroupChatAnnouncementV1(id, '"1"', first);
  // Sent again after a lost response, with the file uploaded once more.
  const again = await upload(ada);
  // The repetition is recognized by its client id and changes nothing. The version stays at 2,
  // which is why the next announcement can still state 2.
  await ada.api.publishGroupChatAnnouncementV1(id, '"2"', { ...first, fileIds: [again] });
  // The second upload serves no announcement and is cleared away.
  await expect(ada.api.getFileContentV1(again)).rejects.toThrow("FILE_NOT_FOUND");
  await ada.api.publishGroupChatAnnouncementV1(id, '"2"', announcement("At 6", "SILENT", files));
  const late = announcement("At 7", "SILENT", files);
  // The silent announcement has raised the version to 3, so 2 is out of date.
  await expect(ada.api.publishGroupChatAnnouncementV1(id, '"2"', late)).rejects.toThrow("VERSION_CONFLICT");
  const seen = await read(ben, { id });
  expect(seen.announcement).toMatchObject({ content: "At 6", attachments: [{ fileName: "plan.txt" }] });
  // The silent announcement is the current one but has left no message in the room, and the
  // repeated one has left no second.
  expect(seen.messages.map(({ content }) => parseGroupChatAnnouncement(content))).toEqual([
    { content: "发布 at 5", mentionAll: true },
  ]);
  // Ben is mentioned by nobody in particular; the announcement to all is enough.
  expect((await listed(ben))[0]?.mentioned).toBe(true);
  // The same client id as the first, but another announcement has come since. This time it isn't
  // taken for a repetition and becomes current again.
  await ada.api.publishGroupChatAnnouncementV1(id, '"3"', first);
  expect((await read(ben, { id })).announcement).toMatchObject({ content: "发布 at 5" });
});

test("no name looks different from what it says", async () => {
  const { ada, room, upload } = world;
  // U+202E makes the text after it run from right to left. Without its removal the file name below
  // would be shown as "exe.jpg".
  const { id, title } = await room({ title: "Q\u202e3" });
  const fileIds = [await upload(ada, "\u202egpj.exe")];
  await ada.api.sendGroupChatMessageV1(id, message("Look", { fileIds }));
  const { messages, group } = await read(ada, { id });
  // The title of the room, the attachment in the message and the preview in the room's details
  // each show a name.
  const names = [
    title,
    messages[0]?.attachments[0]?.fileName,
    ...(group.latestMessage?.attachmentNames ?? []),
  ];
  expect(names).toEqual(["Q3", "gpj.exe", "gpj.exe"]);
});

test("pages follow each other without gaps in either direction, and searches ignore wildcards", async () => {
  const { ada, ben, room } = world;
  const { id } = await room();
  // The third message alone contains a percent sign, which the search at the end looks for.
  for (let index = 1; index <= 7; index += 1)
    await ada.api.sendGroupChatMessageV1(id, message(index === 3 ? "100%" : `message ${index}`));
  // Three messages a page. The second value is where the next older page starts, or nothing when
  // there is none.
  const page = async (before?: number, after?: number) => {
    const { messages, next } = await ben.api.getGroupChatV1(id, before, 3, after, undefined);
    return [messages.map(({ sequence }) => sequence), next?.beforeSequence];
  };
  // Of seven messages the newest three come first. The position isn't part of the next page, so
  // before 5 come 2 to 4, and before 2 only 1 is left.
  expect(await page()).toEqual([[5, 6, 7], 5]);
  expect(await page(5)).toEqual([[2, 3, 4], 2]);
  expect(await page(2)).toEqual([[1], undefined]);
  // Read forwards, the page starts right after the position and names no older page.
  expect(await page(undefined, 2)).toEqual([[3, 4, 5], undefined]);
  // As a wildcard of LIKE the sign would match all seven messages.
  const found = await ben.api.searchGroupChatMessagesV1("%", undefined, undefined, undefined);
  expect(found).toMatchObject([{ roomId: id, roomTitle: "Release", message: { content: "100%" } }]);
});

test("messages of one kind are found without a text, however far back, and with one", async () => {
  const { ada, ben, room, upload } = world;
  const { id } = await room();
  await ada.api.sendGroupChatMessageV1(id, message("The plan", { fileIds: [await upload(ada)] }));
  await ada.api.sendGroupChatMessageV1(id, message("See https://corvane.example/plan"));
  for (let index = 0; index < 60; index += 1)
    await ben.api.sendGroupChatMessageV1(id, message(`www. is no address ${index}`));
  const found = async (filter: string, query = "", before?: string) =>
    (await ben.api.searchGroupChatMessagesV1(query, id, before, filter)).map((each) => each.message);
  const sequences = async (...search: Parameters<typeof found>) =>
    (await found(...search)).map(({ sequence }) => sequence);
  expect(await sequences("FILE")).toEqual([1]);
  expect(await sequences("LINK")).toEqual([2]);
  expect(await sequences("MEDIA")).toEqual([]);
  // The word is in the later messages and the file in the first, and no message has both.
  expect(await sequences("FILE", "address")).toEqual([]);
  const newest = await found("TEXT");
  expect(newest).toHaveLength(50);
  // 50 and 11 make 61: the sixty messages and one of the first two, which counts as text as well.
  expect(await sequences("TEXT", "", newest.at(-1)?.id)).toHaveLength(11);
});

test("searches find what people read, also in messages from before, and nothing that was recalled", async () => {
  const { plane, ada, ben, room, upload } = world;
  const { id } = await room();
  // Message 1 holds a mention, an umlaut written as letter and accent, bold text and a link.
  // Searches should see the text as it is read and not the notation.
  const { message: sent } = await ada.api.sendGroupChatMessageV1(
    id,
    message(
      `[@Ben Groß](mention://member/${ben.actorId}) ${"ÄRGER".normalize("NFD")}: the **total** [budget](https://a.example)`,
    ),
  );
  const lunch = { content: "Lunch at noon", publishMode: "GROUP", fileIds: [] } as const;
  await ada.api.publishGroupChatAnnouncementV1(id, '"1"', { ...lunch, clientMessageId: "lunch" });
  // This is message 3. It is forwarded as message 4 before it is recalled, so its words live on in
  // the copy.
  const { message: wrong } = await ben.api.sendGroupChatMessageV1(id, message("wrong room"));
  const forwarded = {
    channel: "GROUP",
    conversationId: id,
    messageIds: [wrong.id],
    requestId: crypto.randomUUID(),
    mode: "MERGED",
    roomIds: [id],
  } as const;
  await ada.api.forwardGroupChatMessagesV1(forwarded);
  await ben.api.recallGroupChatMessageV1(id, wrong.id);
  const found = async (query: string) =>
    (await ben.api.searchGroupChatMessagesV1(query, undefined, undefined, undefined)).map(
      (each) => each.message.sequence,
    );
  // Found are a name, words across formatting, and a query of 8,400 characters. Not found are ids,
  // markers and sequence numbers, which nobody reads in a message. Hits come newest first, and the
  // recalled message 3 is missing even for the sender's name.
  const cases: [string, number[]][] = [
    ["@ben groß ärger", [1]],
    ["the total budget", [1]],
    ["budget ".repeat(1200), [1]],
    [ben.actorId, []],
    ["mention:", []],
    ["cvn-", []],
    ["noon", [2]],
    ["wrong room", [4]],
    [sent.senderName, [4, 2, 1]],
    ["4", []],
  ];
  for (const [query, expected] of cases) expect([query, await found(query)]).toEqual([query, expected]);
  const [record] = await ben.api.searchGroupChatMessagesV1("wrong room", undefined, undefined, undefined);
  // A hit in a record comes back as readable text, with the author above the words, and not as the
  // stored record.
  expect(record?.message.content).toMatch(/^.+:\nwrong room$/);
  // 495 characters stand before the words that are searched for. What the search returns must
  // still contain them, with their formatting.
  await ben.api.sendGroupChatMessageV1(id, message(`${"word ".repeat(99)}the **late** fee`));
  const [late] = await ben.api.searchGroupChatMessagesV1("late fee", undefined, undefined, undefined);
  expect(late?.message.content).toMatch(/the \*\*late\*\* fee$/);

  // Brings the table back to the state before texts for searching were stored, and then has the
  // migration build them from the messages. The same cases must give the same results, so both
  // ways of filling the column have to agree.
  plane.database.exec("ALTER TABLE chat_messages DROP COLUMN search_text");
  (groupChatMigrations["add-search-texts"] as (of: typeof plane) => void)(plane);
  for (const [query, expected] of cases) expect([query, await found(query)]).toEqual([query, expected]);

  await ada.api.sendGroupChatMessageV1(
    id,
    message("Signed", { fileIds: [await upload(ada, "Angebot Müller.txt")] }),
  );
  // The first query has another word order and no umlaut. The second takes one word from the
  // message and one from the file name.
  expect([await found("muller angebot"), await found("signed ANGEBOT")]).toEqual([[6], [6]]);
});

test("a chat keeps the files that it has from a task or an orchestration, whoever deletes those", async () => {
  const { plane, ada, ben, room } = world;
  const caller = actAs(plane, { ...ada, locale: "en-US" });
  const task = plane.service(workItemRecords).create(caller, { title: "Send the contract" });
  const flowId = crypto.randomUUID();
  // Stores a file that belongs to a task or an orchestration instead of a person, so deleting the
  // owner would normally take it along.
  const store = async (fileName: string, type: string, id: string) => {
    const file = { fileName, mediaType: "text/plain", content: Buffer.from(fileName) };
    return (await storeFile(plane, ada, { type, id }, file)).id;
  };
  const fileIds = [
    await store("contract.txt", WORK_ITEM_FILE_OWNER, task.id),
    await store("report.txt", RUN_FILE_OWNER, flowId),
  ];
  // Belongs to the same task but is never sent to a chat.
  const draft = await store("draft.txt", WORK_ITEM_FILE_OWNER, task.id);
  const { id } = await room();
  await ada.api.sendGroupChatMessageV1(id, message("Here they are", { fileIds }));
  // Both owners go after the files were sent, one by each way of deleting.
  deleteItem(plane, caller, task);
  deleteRunsOf(plane, ada, flowId);
  const [received] = (await read(ben, { id })).messages;
  expect(received?.attachments.map(({ fileName }) => fileName)).toEqual(["contract.txt", "report.txt"]);
  // The draft is gone with its task. So the deletion does remove files, and the other two were
  // spared because a chat uses them.
  expect(findFile(plane, draft)).toBeUndefined();
});

test("whoever shares a task learns who of the chats' members can't see it", async () => {
  const { plane, ada, ben, cai, room } = world;
  const caller = actAs(plane, { ...ada, locale: "en-US" });
  // Private and shared with nobody, so a task in it is hidden from Ben and Cai unless something
  // else lets them see it.
  const { id: projectId } = projectTable.create(plane, caller, "ProjectCreated", {
    name: "Salaries",
    nameKey: "salaries",
    description: "",
    status: "PLANNED",
    priority: "NONE",
    assigneeId: null,
    visibility: "PRIVATE",
    sharingTargets: [],
    createdBy: ada.actorId,
  } as never);
  // The people asked become the task's assignees, which opens the task to them despite the private
  // project.
  const task = (asked: readonly string[]) =>
    plane.service(workItemRecords).create(caller, {
      title: "Salaries",
      projectId,
      assignees: asked.map((id) => ({ type: "MEMBER" as const, id })),
    }).id;
  const { id: roomId } = await room();
  // Asks about the room's members, Ada and Ben, and about Cai, who is named on his own.
  const without = async (taskId: string, { api } = ada) =>
    (await api.findMembersWithoutTaskV1({ taskId, roomIds: [roomId], memberIds: [cai.actorId] })).memberIds;
  // Cai is an assignee and Ada has created the task, so Ben is the one left out.
  expect(await without(task([cai.actorId]))).toEqual([ben.actorId]);
  // Without a project the task is visible to all three, and nobody is reported.
  expect(await without(plane.service(workItemRecords).create(caller, { title: "Party" }).id)).toEqual([]);
  await expect(without(task([]), ben)).rejects.toThrow("WORK_ITEM_NOT_FOUND");
});
