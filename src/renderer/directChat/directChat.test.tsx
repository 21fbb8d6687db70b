/*
 * Drives the direct chat page against a fake bridge, from what a person types or presses to what
 * the bridge is asked. The tests share one conversation and one stored answer, and each builds its
 * own page data around them. They cover a message that fails twice before it gets through, a
 * deletion that needs a confirmation, and an answer that arrives piece by piece. The fake `load`
 * stands for the stored state, so a test changes its result before the step that makes the page
 * read again.
 */
import type { Conversation, DirectChatPageData } from "@corvane/client-sdk/conversations/records.ts";
import type {
  DesktopRealtimeMessage,
  EventEnvelopeV1,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopDirectChatPage } from "./DesktopDirectChatPage.tsx";

const account = testSignedInState(["design"]);
const conversation: Conversation = {
  id: "c1",
  title: "Plans",
  target: { workerId: "w1" },
  version: 3,
  unreadCount: 1,
  preference: { muted: false },
  updatedAt: "2026-05-04T08:00:00Z",
};
/**
 * Its sequence is the `latestSequence` of the page data below, so the page starts with nothing
 * left to catch up on.
 */
const answer = {
  id: "m1",
  role: "ASSISTANT",
  text: "Ship on Friday",
  state: "COMPLETED",
  sequence: 4,
  context: [],
  attachments: [],
  createdAt: "2026-05-04T08:00:00Z",
} as const;
const rooms = { rooms: [], directory: [], foundMessages: [], participants: [], messages: [] };

test("a message shows at once, waits for what a crash has left, and is sent again under the same id", async () => {
  const data: DirectChatPageData = {
    agents: [{ id: "w1", name: "Scout", workerKind: "AGENT" }],
    contexts: [],
    sessions: [conversation],
    activeSession: conversation,
    messages: [answer],
    latestSequence: 4,
  };
  const load = vi.fn(async () => data);
  const sent = { ...answer, id: "m2", role: "USER", text: "And then?", sequence: 5 } as const;
  // The two rejections are used up first, in this order. Only the third call reaches the function
  // itself, which also makes the next `load` return the message as stored.
  const send = vi
    .fn(async () => void load.mockResolvedValue({ ...data, messages: [answer, sent], latestSequence: 5 }))
    .mockRejectedValueOnce(new Error("RUNTIME_REGISTRATION_PREVIOUS_BOOT_ACTIVE_LEASES"))
    .mockRejectedValueOnce(new Error("DESKTOP_HOST_STOPPED"));
  const { bridge } = fakeBridge({
    directChat: { load, send, markRead: async () => {} },
    groupChats: { load: () => rooms },
  });
  await show(fakeShell().at("/chat?conversation=c1", <DesktopDirectChatPage />), { bridge, account });
  await screen.findByText("Ship on Friday");

  await user.type(screen.getByRole("textbox", { name: "Message Scout" }), "And then?");
  await user.click(screen.getByRole("button", { name: "Send" }));
  // The first failure is one the page waits out and retries without help. The second one isn't, so
  // the button appears after exactly two calls.
  await screen.findByText("Goes out by itself");
  const again = await screen.findByRole("button", { name: "Try again" });
  expect(screen.getByRole("log").textContent).toContain("And then?");
  expect(send).toHaveBeenCalledTimes(2);

  await user.click(again);
  await waitFor(() => expect(screen.queryByText(/^Not sent/)).toBeNull());
  // The message now exists both as the page's own entry and as the stored `m2`. They have to end
  // up as one line, not two.
  expect(screen.getAllByText("And then?")).toHaveLength(1);
  const text = "And then?";
  const message = { message: text, userText: text, contextKind: undefined, contextId: undefined };
  // The fourth argument is the id of the message. Three calls with the same id leave a set of one;
  // a new id for a retry would make it larger, and the receiver couldn't tell a repeat from a
  // second message.
  const ids = new Set(send.mock.calls.map((call: readonly unknown[]) => call[3]));
  expect(ids.size).toBe(1);
  // The last argument depends on how long the test has run, so only its type is checked.
  const waited = expect.any(Number);
  expect(send).toHaveBeenLastCalledWith(expect.any(String), "c1", message, expect.any(String), waited);
});

test("an answer, which nobody else has, isn't deleted without a question", async () => {
  const data: DirectChatPageData = {
    agents: [{ id: "w1", name: "Scout", workerKind: "AGENT" }],
    contexts: [],
    sessions: [conversation],
    activeSession: conversation,
    messages: [answer],
    latestSequence: 4,
  };
  const deleteMessages = vi.fn(async () => ({ messageIds: ["m1"], sequences: [4] }));
  const { bridge } = fakeBridge({
    directChat: { load: async () => data, markRead: async () => {} },
    groupChats: { load: () => rooms, deleteMessages },
  });
  await show(fakeShell().at("/chat?conversation=c1", <DesktopDirectChatPage />), { bridge, account });
  await user.hover(await screen.findByText("Ship on Friday"));
  // The search stays inside the log, because a button of the same name elsewhere on the page would
  // make it ambiguous.
  within(screen.getByRole("log")).getByRole("button", { name: "More actions" }).focus();
  await user.keyboard("{Enter}");
  (await screen.findByRole("menuitem", { name: "Delete for me" })).focus();
  await user.keyboard("{Enter}");
  const confirm = await screen.findByRole("button", { name: "Delete" });
  // Choosing the menu item has only opened the question. The bridge is asked after the second
  // button, and then once.
  expect(deleteMessages).not.toHaveBeenCalled();
  await user.click(confirm);
  await waitFor(() => expect(deleteMessages).toHaveBeenCalledOnce());
});

test("an answer grows as it is written, and is read again after a gap", async () => {
  // The text written so far reaches up to `seq` 3, so the next piece that fits without a gap is 4.
  const pending = {
    streamId: "a1",
    attemptId: "a1",
    startedAt: answer.createdAt,
    progress: [],
    written: { text: "Ship", seq: 3 },
  };
  const data: DirectChatPageData = {
    agents: [{ id: "w1", name: "Scout", workerKind: "AGENT" }],
    contexts: [],
    sessions: [conversation],
    activeSession: conversation,
    messages: [{ ...answer, role: "USER", text: "When?" }],
    latestSequence: 4,
    pending,
  };
  const load = vi.fn(async () => data);
  // The page chooses the ids of its subscriptions itself. They are collected here because an event
  // has to name the one it is meant for.
  const subscriptions: string[] = [];
  const { bridge, emit } = fakeBridge({
    directChat: { load, markRead: async () => {} },
    groupChats: { load: () => rooms },
    realtime: { subscribe: async ({ subscriptionId }) => void subscriptions.push(subscriptionId) },
  });
  await show(fakeShell().at("/chat?conversation=c1", <DesktopDirectChatPage />), { bridge, account });
  const log = await screen.findByRole("log");
  await waitFor(() => expect(log.textContent).toContain("Ship"));

  // The event goes to each subscription made so far, since the test can't tell which of them
  // follows the answer.
  const say = async (seq: number, content: string) => {
    const messages = [{ seq, kind: "TEXT", content, occurredAt: answer.createdAt }];
    const event = {
      aggregateType: "execution",
      aggregateId: "a1",
      eventType: "EXECUTION_MESSAGES_APPENDED",
      payload: { messages },
    } as unknown as EventEnvelopeV1;
    for (const subscriptionId of subscriptions)
      await emit(bridge.realtime.onMessage, {
        kind: "event",
        subscriptionId,
        event,
      } as DesktopRealtimeMessage);
  };
  // 4 and 5 follow directly on 3, so "Ship", " on" and " Friday" are joined without reading the
  // page again.
  await say(4, " on");
  await say(5, " Friday");
  await waitFor(() => expect(log.textContent).toContain("Ship on Friday"));

  // 6 never arrives, so 7 reveals a gap. The new result has to be in place before the event, which
  // sets off the reading. Simply appending the piece would give "Ship on FridayMonday"; the
  // expected text can only come from `load`.
  load.mockResolvedValue({ ...data, pending: { ...pending, written: { text: "Ship on Monday", seq: 7 } } });
  await say(7, "Monday");
  await waitFor(() => expect(log.textContent).toContain("Ship on Monday"));
});
