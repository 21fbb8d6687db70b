/*
 * Renders the group chat page on a fake bridge and a fake shell, then acts as a person would and
 * checks the visible text and the calls that reached the bridge. Small builders give a room, a
 * message and a whole view, and a test replaces just the fields it is about. Tests of live changes
 * keep the subscription ids that the page hands to the bridge and later emit messages to those
 * ids. Where something is written, the account gets a random actor id, because outboxes outlive a
 * single page. The last tests call the route functions without rendering.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView, ShownMessage } from "@corvane/client-sdk/groupChats/views.ts";
import { SHARED_TASK_PREFIX } from "@corvane/client-sdk/messages/markers.ts";
import { entryQuestion } from "@corvane/product-ui/orchestrations/runs/entry/entryInputs.ts";
import {
  subscribeProductQuickCreate,
  type QuickCreatePreset,
} from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { act, fireEvent } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import type { RealtimeSubscriptionRequest } from "../../shared/realtime/requests.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { GroupChatPage } from "./GroupChatPage.tsx";
import { UnreadMessages } from "./UnreadMessages.ts";
import { groupChatHref, parseGroupChatRoute } from "./routes.ts";

/**
 * Shared by the tests that leave nothing written behind. Those that send or draft spread it and
 * put a fresh actorId in, so that they don't meet each other's outbox.
 */
const account = testSignedInState(["design"]);

/**
 * Starts out fully read: readSequence equals latestSequence and unreadCount is 0. A test that
 * needs unread messages has to set them itself.
 */
const room = (id: string): ListedRoom => ({
  id,
  kind: "GROUP",
  title: `Room ${id}`,
  description: "",
  visibility: "PRIVATE",
  invocationPolicy: "EXPLICIT_MENTION",
  unreadCount: 0,
  version: 1,
  preference: { muted: false, pinned: false, nickname: "" },
  readSequence: 1,
  latestSequence: 1,
  mentioned: false,
  currentRole: "OWNER",
  participantCount: 2,
  avatarTargets: [],
  avatarObjectIds: [],
});
/**
 * The id comes from the room alone, so room "a" gives "a-1", the id that runs and replies below
 * refer to. A test with several messages of one room must give them ids of their own, or they
 * would share this one.
 */
const message = (roomId: string, content: string): ShownMessage => ({
  id: `${roomId}-1`,
  senderId: "someone",
  senderType: "MEMBER",
  senderName: "Ben",
  content,
  sequence: 1,
  createdAt: "2026-05-04T08:00:00Z",
  attachments: [],
  mentions: [],
});
/**
 * Without a room there is neither an active room nor a message, as on the page's bare list. The
 * list holds "a" and "b" whichever room is opened, so a view of "left" has an active room that its
 * own list lacks.
 */
const view = (roomId?: string, content = `Talk of ${roomId}`): GroupChatWorkspaceView => ({
  currentActorId: account.actorId,
  rooms: [room("a"), room("b")],
  directory: [
    { id: "ben", type: "MEMBER", label: "Ben" },
    { id: "cai", type: "MEMBER", label: "Cai" },
  ],
  participants: [],
  messages: roomId ? [message(roomId, content)] : [],
  latestSequence: 1,
  messageVisibilityVersion: 0,
  collaborations: [],
  externalBindings: [],
  skills: [],
  foundMessages: [],
  ...(roomId && { activeRoom: room(roomId) }),
});

const recent = { conversations: [], conversationUnreadCount: 0, groupRooms: view().rooms };

test("a late response never shows another room, and who has been removed reads nothing more", async () => {
  // Keeps the answer for room "a" open until the test lets it go, so that it can arrive after room
  // "b" is already on the page.
  const slow = Promise.withResolvers<GroupChatWorkspaceView>();
  const load = vi.fn(async (_workspace: string, _locale: string, roomId?: string) =>
    roomId === "a" ? slow.promise : view(roomId),
  );
  // Does nothing but record its requests. The subscription ids for room "b" are read from these
  // calls further down.
  const subscribe = vi.fn(async (_request: RealtimeSubscriptionRequest) => {});
  const { bridge, emit } = fakeBridge({
    groupChats: { load, markRead: async () => {} },
    realtime: { subscribe },
  });
  const shell = fakeShell();
  await show(shell.at("/group-chat?room=a", <GroupChatPage />), { bridge, account });
  await show(shell.at("/group-chat?room=b", <GroupChatPage />), { bridge, account });
  await screen.findByText("Talk of b");
  // The text of "b" has been found by now, so this answer is certain to be the late one.
  slow.resolve(view("a"));
  await waitFor(() => expect(screen.queryByText("Talk of a")).toBeNull());

  // From here on each load fails as it does for someone who is no longer in the room. The gap sent
  // below makes the page read again and so meet this error.
  load.mockRejectedValue(new Error("GROUPCHAT_NOT_FOUND"));
  for (const [{ scope, subscriptionId }] of subscribe.mock.calls)
    if (scope.id === "b") await emit(bridge.realtime.onMessage, { kind: "gap", subscriptionId } as never);
  await screen.findByText("The chat is gone, or you are no longer in it.");
  expect(screen.queryByText("Talk of b")).toBeNull();
});

test("a new message reads its own room again, and no list", async () => {
  const ids: string[] = [];
  const load = vi.fn(async () => view());
  const loadRecent = vi.fn(async () => recent);
  // Only loadListed returns this record. Neither load nor loadRecent knows the text "News" or the
  // count 2, so seeing them proves that the single room was read.
  const changed = {
    ...room("b"),
    unreadCount: 2,
    latestMessage: { ...message("b", "News"), attachmentNames: [] },
  };
  const { bridge, emit } = fakeBridge({
    assistant: { loadRecent },
    groupChats: { load, loadListed: async () => changed },
    realtime: { subscribe: async ({ subscriptionId }) => void ids.push(subscriptionId) },
  });
  const shell = fakeShell();
  const page = (
    <>
      <UnreadMessages />
      <GroupChatPage />
    </>
  );
  await show(shell.at("/group-chat", page), { bridge, account });
  await screen.findByText("Room b");
  // Taken once the list is on the page, so that the first reads are included. The sum must be the
  // same after the event, which shows that neither way of reading the whole list was used again.
  const reads = load.mock.calls.length + loadRecent.mock.calls.length;
  const event = { aggregateType: "group_chat", aggregateId: "b", eventType: "GROUPCHAT_MESSAGE_ADDED" };
  // The event goes to every subscription that was made, since the test doesn't care which of them
  // serves the list.
  for (const subscriptionId of ids)
    await emit(bridge.realtime.onMessage, { kind: "event", subscriptionId, event } as never);
  await screen.findByText("Ben: News");
  // Room "a" adds 0 and room "b" adds 2.
  await waitFor(() => expect(shell.shell.setBadge).toHaveBeenLastCalledWith("groupChat", 2));
  expect(load.mock.calls.length + loadRecent.mock.calls.length).toBe(reads);
});

test("a task's card in an open chat says how the task stands now", async () => {
  const ids: string[] = [];
  const taskId = crypto.randomUUID();
  // The message carries only the workspace and the task's id. Identifier and status are not in it,
  // so what the card shows of them must come from workItems.get.
  const card = SHARED_TASK_PREFIX + JSON.stringify({ workspaceSlug: "design", taskId });
  const task = { identifier: "ACME-1", title: "Call the caterer", status: "TODO", version: 1 };
  const get = vi.fn(async () => ({ ...task, allowedActions: [] }) as never);
  const { bridge, emit } = fakeBridge({
    groupChats: { load: async () => view("a", card), markRead: async () => {} },
    realtime: { subscribe: async ({ subscriptionId }) => void ids.push(subscriptionId) },
    workItems: { get },
  });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account });
  await screen.findByText("ACME-1 · To do");
  // The event below names the task but not its new status. "Cancelled" can therefore appear only
  // if the card asks for the task again, which it must do although the version is still 1.
  get.mockResolvedValue({ ...task, status: "CANCELLED", allowedActions: [] } as never);
  const event = { aggregateType: "work_item", aggregateId: taskId, eventType: "WORK_ITEM_CHANGED" };
  for (const subscriptionId of ids)
    await emit(bridge.realtime.onMessage, { kind: "event", subscriptionId, event } as never);
  await screen.findByText("ACME-1 · Cancelled");
});

test("an agent's file stands there once, and a message forwarded alone names its author", async () => {
  const id = crypto.randomUUID();
  const file = { id, fileName: "plan.md", mediaType: "text/markdown", length: 9, version: 1 };
  // Names the same file that is also attached to the message below. Shown from both places it
  // would stand there twice, which the count of one rules out.
  const shown = view("a", `Done.\n\n- [plan.md](attachment://${id})`);
  const messages = shown.messages.map((each) => ({
    ...each,
    senderType: "AGENT" as const,
    attachments: [file],
    forwardedFrom: "Cai",
  }));
  const { bridge } = fakeBridge({
    groupChats: { load: () => ({ ...shown, messages }), markRead: async () => {} },
  });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account });
  await screen.findByText("Done.");
  expect(screen.getAllByText("plan.md")).toHaveLength(1);
  screen.getByText("Forwarded from Cai");

  // A task for it is mostly about the file.
  const requested = vi.fn<(preset: QuickCreatePreset | void) => void>();
  // The subscription returns its own end, which runs when the test is over, even if it fails.
  // Otherwise the listener would remain for the tests after it.
  onTestFinished(subscribeProductQuickCreate(requested));
  // Stands in for the download of the file. One Response object answers each fetch, and its body
  // can be read only once, so a test that reads more files would need a new Response for each.
  vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response("# My plan"));
  const row = screen.getByText("Done.").closest<HTMLElement>("[role=article]")!;
  await user.hover(row.firstElementChild!);
  const menu = await within(row).findByRole("button", { name: "More actions" });
  // The menu is opened from the keyboard. Focus is set inside act so that React has dealt with it
  // before Enter is pressed.
  act(() => menu.focus());
  await user.keyboard("{Enter}");
  await user.click(await screen.findByRole("menuitem", { name: "Create a task" }));
  await waitFor(() =>
    expect(requested.mock.calls[0]?.[0]?.files?.map(({ name }) => name)).toEqual(["plan.md"]),
  );
});

test("messages stay selected when they have left the page for later ones", async () => {
  const latestSequence = 1000;
  // Gives one message for each page, the one just below the fourth argument. With before=12 that
  // is "Note 11"; with no such argument it is 1001 - 1, so "Note 1000".
  const load = async (...[, , , before = latestSequence + 1]: unknown[]) => {
    const sequence = (before as number) - 1;
    const shown = { ...message("a", `Note ${sequence}`), id: `a-${sequence}`, sequence };
    return { ...view("a"), latestSequence, messages: [shown] };
  };
  const { bridge } = fakeBridge({ groupChats: { load, markRead: async () => {} } });
  await show(fakeShell().at("/group-chat?room=a&before=12", <GroupChatPage />), { bridge, account });
  const row = (await screen.findByText("Note 11")).closest<HTMLElement>("[role=article]")!;
  await user.hover(row.firstElementChild!);
  const menu = await within(row).findByRole("button", { name: "More actions" });
  act(() => menu.focus());
  await user.keyboard("{Enter}");
  await user.click(await screen.findByRole("menuitem", { name: "Select messages" }));
  // Replaces the page that holds "Note 11" by the latest one. While messages are being selected,
  // the click on "Note 1000" that follows adds it to the selection.
  await user.click(screen.getByRole("button", { name: "Jump to the latest message" }));
  await user.click(await screen.findByText("Note 1000"));
  // The first message is no longer rendered, so the "2 messages" in the dialog's name can't be
  // counted from the rows on the page.
  expect(screen.queryByText("Note 11")).toBeNull();
  await user.click(screen.getByRole("button", { name: "Forward" }));
  await screen.findByRole("dialog", { name: "Forward 2 messages" });
});

test("a group whose second member couldn't be added goes on with them, and isn't made twice", async () => {
  const createRoom = vi.fn(async () => room("new"));
  // The first call succeeds, the second fails, and later ones fall back to the plain function and
  // succeed. So Ben is added, Cai is refused, and Cai is accepted on the next attempt.
  const addParticipant = vi
    .fn(async () => {})
    .mockResolvedValueOnce(undefined)
    .mockRejectedValueOnce(new Error("CONTROL_PLANE_UNREACHABLE"));
  const { bridge } = fakeBridge({ groupChats: { load: () => view(), createRoom, addParticipant } });
  const { at, navigation } = fakeShell();
  await show(at("/group-chat", <GroupChatPage />), { bridge, account });
  await user.click(await screen.findByRole("button", { name: "New group" }));
  // The spaces around the name are there on purpose: the room must be created with the title
  // "Launch".
  await user.type(screen.getByLabelText("Name"), " Launch ");
  await user.click(screen.getByRole("combobox", { name: "Members" }));
  for (const name of ["Ben", "Cai"]) await user.click(await screen.findByRole("option", { name }));
  await user.keyboard("{Escape}");
  await user.click(screen.getByRole("button", { name: "Create" }));
  await waitFor(() => expect(addParticipant).toHaveBeenCalledTimes(2));
  // With a member still to be added the dialog must not go on to the room, or there would be no
  // button left to try again with.
  expect(navigation.navigate).not.toHaveBeenCalled();
  await user.click(screen.getByRole("button", { name: "Create" }));
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalledWith("/group-chat?room=new"));
  expect(createRoom).toHaveBeenCalledExactlyOnceWith(
    expect.any(String),
    expect.objectContaining({ title: "Launch", kind: "GROUP" }),
  );
  // The third argument is the member's id. Ben appears once, so the second press of "Create" took
  // up the work at Cai and did not start over. Together with the single createRoom call this shows
  // that both finished steps were remembered.
  expect(addParticipant.mock.calls.map((values: unknown[]) => values[2])).toEqual(["ben", "cai", "cai"]);
});

test("what was begun for the room goes there, to whom it names, and an answer to the agent that asks", async () => {
  // An outbox belongs to its account for as long as the window is there.
  const writer = { ...account, actorId: crypto.randomUUID() };
  const maya = {
    id: "p1",
    targetId: crypto.randomUUID(),
    type: "MEMBER",
    label: "Maya Okafor",
    role: "MEMBER",
    joinedAt: "2026-05-04T08:00:00Z",
    readSequence: 0,
  } as const;
  // A run of the writer's own, started by message "a-1". The state stands both on the run and on
  // its session, so the two are set together and can't disagree.
  const run = (state: string) => ({
    sourceMessageId: "a-1",
    actorId: writer.actorId,
    revision: 1,
    state,
    session: { state },
    history: [{ kind: "agent-message", sequence: 1, at: 1, text: "Let me see" }],
  });
  // Read anew at each call of execution. Assigning it changes what the page learns at its next
  // request, without any realtime event; the test then waits for the page to show it.
  let current = run("running");
  const execution = vi.fn(async (_workspace: string, _room: string, command: { readonly action: string }) => {
    if (command.action === "answer") current = run("running");
    return { executions: [current] };
  });
  const sendMessage = vi.fn(async (..._values: unknown[]) => ({}));
  const { bridge } = fakeBridge({
    groupChats: {
      load: async () => ({ ...view("a"), participants: [maya] }),
      markRead: async () => {},
      execution,
      sendMessage,
    },
  });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  // Looks the field up each time and accepts both labels, because the label tells whether the text
  // will go to the room or to the agent as an answer.
  const composer = () => screen.getByRole("textbox", { name: /^(?:Message|Write your answer)/ });
  await screen.findByRole("button", { name: "Stop" });

  // Typed while the run is still going, so it is meant for the room. The agent's question comes
  // only afterwards and must not turn a text already begun into an answer.
  await user.type(composer(), "For @Maya Okafor, and all");
  current = run("waiting_input");
  await screen.findByText("Waiting for you");
  await user.click(screen.getByRole("button", { name: "Send" }));
  // The third argument is the content. The name typed after "@" has become a link with the
  // member's targetId, while the words around it, the comma included, are unchanged.
  await waitFor(() =>
    expect(sendMessage.mock.calls[0]?.[2]).toBe(
      `For [@Maya Okafor](mention://member/${maya.targetId}), and all`,
    ),
  );
  expect(composer().getAttribute("aria-label")).toMatch(/^Message/);

  // Lets the question go away and come back while the field is empty. This time nothing has been
  // begun for the room, so what is typed next is the answer.
  current = run("running");
  await waitFor(() => expect(screen.queryByText("Waiting for you")).toBeNull());
  current = run("waiting_input");
  await screen.findByText("Answer the agent");
  await user.type(composer(), "Customers");
  await user.click(screen.getByRole("button", { name: "Send" }));
  // The answer is tied to the run by the id of the message that started it. The fake puts the run
  // back to "running" on this command, which is why the label returns to "Message" afterwards.
  await waitFor(() =>
    expect(execution).toHaveBeenCalledWith(expect.any(String), "a", {
      action: "answer",
      sourceMessageId: "a-1",
      text: "Customers",
      userText: "Customers",
      attachmentIds: [],
    }),
  );
  await waitFor(() => expect(composer().getAttribute("aria-label")).toMatch(/^Message/));
  // The one call is the message to the room from before; the answer must not have been sent there
  // as well.
  expect(sendMessage).toHaveBeenCalledOnce();
});

test("a message that is found by its file says which", async () => {
  // Neither the text "Signed" nor the room's title contains the searched word. The file's name is
  // the only sign of why the message was found.
  const found = {
    roomId: "b",
    roomTitle: "b",
    message: { ...message("b", "Signed"), attachmentNames: ["Offer.pdf"] },
  };
  const load = async (...[, , roomId]: unknown[]) => ({ ...view(roomId as string), foundMessages: [found] });
  const { bridge } = fakeBridge({ groupChats: { load, markRead: async () => {} } });
  await show(fakeShell().at("/group-chat?search=offer", <GroupChatPage />), { bridge, account });
  expect((await screen.findByText("Signed")).closest("button")?.textContent).toContain("Offer.pdf");
});

test("a search over all chats goes on below the newest fifty messages", async () => {
  const found = (text: string) => ({ roomId: "b", roomTitle: "b", message: message("b", text) });
  // Ids "m0" to "m49" replace the common "b-1". The last of them is what the next request has to
  // start below.
  const newest = Array.from({ length: 50 }, (_, index) => {
    const each = found(`Delivery ${index}`);
    return { ...each, message: { ...each.message, id: `m${index}` } };
  });
  const load = async (...[, , roomId]: unknown[]) => ({ ...view(roomId as string), foundMessages: newest });
  const findMessages = vi.fn(async () => [found("The price of a delivery")]);
  const { bridge } = fakeBridge({ groupChats: { load, findMessages, markRead: async () => {} } });
  await show(fakeShell().at("/group-chat?search=delivery", <GroupChatPage />), { bridge, account });
  fireEvent.click(await screen.findByRole("button", { name: "Load more" }));
  await screen.findByText(/The price of a/);
  // No room is given, since the search covers all chats, and "m49" is the oldest message already
  // shown. The single result that comes back ends the search, so the button goes away.
  expect(findMessages).toHaveBeenCalledExactlyOnceWith("design", undefined, "delivery", "ALL", "m49");
  expect(screen.queryByRole("button", { name: "Load more" })).toBeNull();
});

test("an order to another agent than the one that asks goes to the room", async () => {
  const writer = { ...account, actorId: crypto.randomUUID() };
  const tom = { id: "p1", targetId: crypto.randomUUID(), type: "DIGITAL_EMPLOYEE", label: "Tom" } as const;
  const questions = [{ id: "q", question: "Which one?", options: [] }];
  // The tool call itself is completed while its question is still open; awaitingUserInput is what
  // says so.
  const toolCall = { id: "t", name: "request_user_input", status: "completed", awaitingUserInput: true };
  // The question comes from Bella, who is not the agent in the participants. Her name in the actor
  // is what "Answer Bella" is made from.
  const asked = {
    kind: "tool",
    sequence: 1,
    at: 1,
    actor: { id: "bella", name: "Bella", type: "AGENT" },
    toolCall: { ...toolCall, title: "Ask", kind: "other", input: { questions } },
  };
  const session = { state: "waiting_input" };
  const run = { sourceMessageId: "a-1", actorId: writer.actorId, revision: 1, session, history: [asked] };
  const execution = vi.fn(async () => ({ executions: [{ ...run, state: "waiting_input" }] }));
  const sendMessage = vi.fn(async (..._values: unknown[]) => ({}));
  const load = async () => ({ ...view("a"), participants: [tom] });
  const { bridge } = fakeBridge({ groupChats: { load, markRead: async () => {}, execution, sendMessage } });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  await screen.findByText("Answer Bella");
  // The field is in answering mode, yet the text calls Tom. It must go to the room, with the name
  // written in small letters resolved to the participant "Tom".
  await user.type(screen.getByRole("textbox", { name: "Write your answer" }), "@tom order flowers");
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(sendMessage.mock.calls[0]?.[2]).toMatch(/^\[@Tom\].* order flowers$/));
  // Begun as an answer to Bella. Choosing "Reply" on a message afterwards turns the same text into
  // a message to the room, without it having to be typed again.
  await user.type(screen.getByRole("textbox", { name: "Write your answer" }), "I agree");
  await user.hover(screen.getByText("Talk of a"));
  fireEvent.click(await screen.findByRole("button", { name: "Reply" }));
  await user.type(await screen.findByRole("textbox", { name: /^Message/ }), "{Enter}");
  // The third and fourth arguments are the content and the id of the message replied to.
  await waitFor(() => expect(sendMessage.mock.calls[1]?.slice(2, 4)).toEqual(["I agree", "a-1"]));
  expect(execution).not.toHaveBeenCalledWith(
    expect.any(String),
    "a",
    expect.objectContaining({ action: "answer" }),
  );
});

test("a reply calls the agent whose message it answers, where it calls nobody else", async () => {
  const writer = { ...account, actorId: crypto.randomUUID() };
  const agents = ["Tom", "Mia"].map((label) => ({
    id: `p-${label}`,
    targetId: crypto.randomUUID(),
    type: "AGENT" as const,
    label,
  }));
  // Sequences 2 and 3 follow Ben's message, which has 1. Each senderId equals the targetId of a
  // participant, which is the link from a message back to the agent to be called.
  const [tom, mia] = agents.map(({ targetId, label }, index) => ({
    ...message("a", `${label} answers`),
    id: label,
    sequence: index + 2,
    senderId: targetId,
    senderType: "AGENT" as const,
    senderName: label,
  }));
  const messages = [message("a", "Ben asks"), tom!, mia!];
  const sendMessage = vi.fn(async (..._values: unknown[]) => ({}));
  const load = async () => ({ ...view("a"), participants: agents, messages, latestSequence: 3 });
  const { bridge } = fakeBridge({ groupChats: { load, markRead: async () => {}, sendMessage } });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  const field = await screen.findByRole("textbox", { name: /^Message/ });
  await within(await screen.findByRole("log")).findByText("Mia answers");
  // Presses "Reply" on the message with this text and returns what the field holds then. The "×"
  // is removed because it is part of the field's textContent but not of what was written.
  const reply = async (text: string) => {
    const row = within(screen.getByRole("log")).getByText(text).closest<HTMLElement>("[role=article]")!;
    await user.hover(row.firstElementChild!);
    fireEvent.click(await within(row).findByRole("button", { name: "Reply" }));
    return field.textContent?.replace("×", "");
  };
  // Asked for twice on the same message, the mention must not be doubled. Moving on to Ben's
  // message takes it out again, since he is no agent, and moving to Mia's puts hers in.
  expect(await reply("Tom answers")).toBe("@Tom ");
  expect(await reply("Tom answers")).toBe("@Tom ");
  expect(await reply("Ben asks")).toBe("");
  expect(await reply("Mia answers")).toBe("@Mia ");
  await user.click(screen.getByRole("button", { name: "Cancel reply" }));
  expect(field.textContent).toBe("");
  // Once the writer calls an agent on their own, a reply to Mia leaves the text alone. Without
  // such a call, as with "shorter" below, her mention is put in front of what is already written.
  await user.type(field, "@tom shorter");
  expect(await reply("Mia answers")).toBe("@tom shorter");
  await user.clear(field);
  await user.type(field, "shorter");
  expect(await reply("Mia answers")).toBe("@Mia shorter");
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(sendMessage.mock.calls[0]?.[2]).toMatch(/^\[@Mia\]\(mention:.* shorter$/));
});

test("what is written while an orchestration asks for more stays in the field", async () => {
  const id = crypto.randomUUID();
  const sendMessage = vi.fn(async (..._values: unknown[]) => ({}));
  const { bridge } = fakeBridge({
    groupChats: { load: async () => view("a"), markRead: async () => {}, sendMessage },
  });
  const writer = { ...account, actorId: crypto.randomUUID() };
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  const composer = await screen.findByRole("textbox", { name: /^Message/ });
  // Gives the field plain text as a clipboard would, with no files. The async act also waits for
  // updates that follow the paste in a later microtask.
  const paste = (text: string) =>
    act(
      async () =>
        void fireEvent.paste(composer, { clipboardData: { files: [], types: [], getData: () => text } }),
    );
  await paste(`[@Report](mention://orchestration/${id}) Go`);
  await user.click(screen.getByRole("button", { name: "Send" }));
  // The question is held outside the page, so it is polled here. While there is none the rejected
  // promise makes waitFor try again, and it gives the question as soon as it is asked.
  const question = await waitFor(() => entryQuestion.get().current ?? Promise.reject(new Error("not asked")));
  // Written while the first message waits for its inputs. The message must go out as it was when
  // "Send" was pressed, ending in "Go", and this text must remain with its leading space.
  await paste(" and rest");
  const inputs = { [id]: { snapshotId: id, input: "Go", fields: {} } };
  await act(async () => question.answer({ inputs, fieldFiles: {} }));
  await waitFor(() => expect(sendMessage.mock.calls[0]?.[2]).toMatch(/ Go$/));
  expect(composer.textContent).toBe(" and rest");
});

test("a colleague's run that could not begin offers no steps", async () => {
  const run = { sourceMessageId: "a-1", actorId: "colleague", revision: 1 };
  // The list says only that the run failed. Its details, asked for with "show", hold no entries,
  // so there is nothing that steps could be made of.
  const execution = vi.fn(
    async (_workspace: string, _room: string, { action }: { readonly action: string }) =>
      action === "show"
        ? { execution: { ...run, state: "failed", observerExecution: { entries: [] } } }
        : { executions: [{ ...run, state: "failed" }] },
  );
  const { bridge } = fakeBridge({
    groupChats: { load: async () => view("a"), markRead: async () => {}, execution },
  });
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge });
  await screen.findByText("No answer came");
  // Waits until the details have been requested. Before that, a missing "Show steps" would say
  // nothing about what the page does with them.
  await waitFor(() =>
    expect(execution).toHaveBeenCalledWith(
      expect.any(String),
      "a",
      expect.objectContaining({ action: "show" }),
    ),
  );
  expect(screen.queryByText("Show steps")).toBeNull();
});

test("the list of chats tells which messages have not gone out", async () => {
  // Refuses each message, so that it stays in the outbox as not sent and the list has something to
  // tell about room "a".
  const sendMessage = vi.fn(async () => Promise.reject(new Error("GROUPCHAT_ACCESS_DENIED")));
  const load = async (_workspace: string, _locale: string, roomId?: string) => view(roomId);
  const { bridge } = fakeBridge({
    assistant: { loadRecent: async () => recent },
    groupChats: { load, markRead: async () => {}, sendMessage },
  });
  const writer = { ...account, actorId: crypto.randomUUID() };
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  await user.type(await screen.findByRole("textbox", { name: /^Message/ }), "Lunch?{Enter}");
  const row = await screen.findByRole("button", { name: /Room a/ });
  await waitFor(() => expect(row.textContent).toContain("Not sent · Lunch?"));
  expect(screen.getByRole("button", { name: /Room b/ }).textContent).not.toContain("Not sent");
});

test("who has been taken out of a chat can take along what they wrote there", async () => {
  const load = vi.fn(async (_workspace: string, _locale: string, roomId?: string) => view(roomId));
  const sendMessage = vi.fn(async () => Promise.reject(new Error("GROUPCHAT_NOT_FOUND")));
  const subscribe = vi.fn(async (_request: RealtimeSubscriptionRequest) => {});
  const { bridge, emit } = fakeBridge({
    assistant: { loadRecent: async () => recent },
    groupChats: { load, markRead: async () => {}, sendMessage },
    realtime: { subscribe },
  });
  const writer = { ...account, actorId: crypto.randomUUID() };
  await show(fakeShell().at("/group-chat?room=left", <GroupChatPage />), { bridge, account: writer });
  // Enter sends "Lunch?", which is refused, and "At one" stays behind as a draft. The two kinds of
  // leftover must both survive the loss of the room.
  await user.type(await screen.findByRole("textbox", { name: /^Message/ }), "Lunch?{Enter}At one");

  // Only requests for a room fail now. The plain list still loads, so the page itself goes on
  // working after the writer was removed.
  load.mockImplementation(async (_workspace, _locale, roomId) =>
    roomId ? Promise.reject(new Error("GROUPCHAT_NOT_FOUND")) : view(),
  );
  for (const [{ scope, subscriptionId }] of subscribe.mock.calls)
    if (scope.id === "left") await emit(bridge.realtime.onMessage, { kind: "gap", subscriptionId } as never);
  await screen.findByText("At one");
  await screen.findByText("Lunch?");
  await screen.findByRole("button", { name: /Not sent · Lunch\?/ });
  // Each is asked about.
  for (const name of ["Delete", "Delete", "Delete", "Delete"])
    await user.click((await screen.findAllByRole("button", { name }))[0]!);
  await waitFor(() => expect(screen.queryByText(/Lunch\?|At one/)).toBeNull());
});

test("a viewer is told why they can't write", async () => {
  const { bridge } = fakeBridge({
    groupChats: { load: async (_workspace, _locale, roomId) => view(roomId), markRead: async () => {} },
  });
  // The role is set on the workspace. The room still names this person as its owner, so it is the
  // workspace's role that takes the field away.
  const viewer = { ...account, workspaces: [testWorkspace("design", { role: "VIEWER" })] };
  await show(fakeShell().at("/group-chat?room=a", <GroupChatPage />), { bridge, account: viewer });
  await screen.findByText(/You are a viewer in this workspace/);
  expect(screen.queryByRole("textbox", { name: /^Message/ })).toBeNull();
});

test("a draft for a chat that one has left stays in the list", async () => {
  const left = crypto.randomUUID();
  // Both fakes read this variable when they are called, so replacing it later changes the list as
  // well as the view.
  let rooms = [room("a"), room(left)];
  const { bridge } = fakeBridge({
    assistant: { loadRecent: async () => ({ ...recent, groupRooms: rooms }) },
    groupChats: {
      load: async (_workspace, _locale, roomId) => ({ ...view(roomId), rooms }),
      markRead: async () => {},
    },
  });
  const writer = { ...account, actorId: crypto.randomUUID() };
  const shell = fakeShell();
  await show(shell.at(`/group-chat?room=${left}`, <GroupChatPage />), { bridge, account: writer });
  await user.type(await screen.findByRole("textbox", { name: /^Message/ }), "At one");
  // Takes the page away, so the draft has to be kept somewhere other than in the page's own state.
  await show(null);

  // Only the draft still knows this room. The entry must appear all the same, with the reason and
  // the text in its name.
  rooms = [room("a")];
  await show(shell.at("/group-chat?room=a", <GroupChatPage />), { bridge, account: writer });
  await screen.findByRole("button", { name: /no longer in it.*At one/ });
});

// The room's spaces are trimmed and 12 is taken as a number, while 0 and "abc" are dropped. A
// search of 250 characters is cut to 200. The kind in capitals, and with no room beside it, gives
// "GROUP".
test.each([
  [
    "room=%20r1%20&before=12&kind=direct",
    { roomId: "r1", beforeSequence: 12, searchQuery: "", kind: "DIRECT" },
  ],
  ["before=0&kind=DIRECT", { searchQuery: "", kind: "GROUP" }],
  [`before=abc&search=${"x".repeat(250)}`, { searchQuery: "x".repeat(200), kind: "GROUP" }],
])("the query %s opens %j", (query, expected) => {
  // toEqual treats a property that is undefined like one that is absent, so a dropped value may be
  // either.
  expect(parseGroupChatRoute(new URLSearchParams(query))).toEqual(expected);
});

// The counterpart of the parsing above: the kind is written in small letters, as the parser's
// first case has it, and the space in the search becomes "+".
test("a room's address holds what was looked for", () => {
  expect(groupChatHref({ kind: "DIRECT", roomId: "r1", searchQuery: "a b" })).toBe(
    "/group-chat?kind=direct&room=r1&search=a+b",
  );
});
