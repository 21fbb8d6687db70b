/*
 * Drives the notice watchers and handlers against a fake bridge and checks which desktop notices
 * come out, with which text and in which order. setUp builds the context that they work in and
 * collects in shown what reaches the fake host. A test then emits bridge changes, hands over
 * events or refreshes a list, and waits with expectShown. Notices arrive asynchronously, so a case
 * that must stay silent is usually followed by one that must speak, and the whole list is compared
 * to reveal a notice too many.
 */
import {
  byNotificationKind,
  type InboxNotification,
  type NotificationChannel,
  type NotificationKind,
} from "@corvane/client-sdk/inbox/types.ts";
import type { RoomMention } from "@corvane/client-sdk/groupChats/records.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import {
  workbenchSessionStates,
  type WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { createTranslator } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  readDesktopSystemNotification,
  type DesktopSystemNotification,
} from "../../../shared/notifications/types.ts";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { NOTIFICATION_READ_EVENT } from "../windowEvents.ts";
import { createChatNotices } from "./chatMessages.ts";
import { showNotice, type NoticeContext } from "./context.ts";
import { watchCompanionConversation } from "./companionConversation.ts";
import { createRoomRunNotices } from "./roomRuns.ts";
import { createTaskCompletionNotices } from "./taskCompletions.ts";
import { watchChatsElsewhere, watchInboxElsewhere } from "./elsewhere.ts";
import { watchRemindersElsewhere } from "./reminders.ts";
import { watchUnread } from "./unread.ts";
import { watchWorkbench } from "./workbench.ts";

const uuid = () => crypto.randomUUID();
const [workspaceId, actorId] = [uuid(), uuid()];
const at = (seconds: number) => new Date(seconds * 1000).toISOString();

/**
 * Builds a context with an unfocused window, a granted permission and the desktop channel for each
 * kind. Fakes for inbox and shell are merged member by member over these defaults, whereas the
 * productSettings here replace any that are passed in. When the test ends, the signal is aborted
 * to stop the watchers that are still running.
 */
function setUp(
  fakes: Parameters<typeof fakeBridge>[0] = {},
  channelsOf: (kind: NotificationKind) => NotificationChannel[] = () => ["DESKTOP"],
) {
  const shown: DesktopSystemNotification[] = [];
  const { bridge, emit } = fakeBridge({
    ...fakes,
    inbox: {
      getPreferences: () => ({ enabledChannels: byNotificationKind(channelsOf) }),
      getNoticeSettings: () => ({
        enabledChannels: byNotificationKind(channelsOf),
        nativeNotifications: true,
      }),
      ...fakes.inbox,
    },
    productSettings: { getPersonalPreferences: () => ({ nativeNotifications: true }) },
    shell: {
      notificationPermission: () => ({ state: "granted" }),
      // The notice is read before it is pushed, so if reading throws, shown stays as it was. Tests
      // see notices in the form that this reader returns.
      showNotification: (notice) => void shown.push(readDesktopSystemNotification(notice)),
      ...fakes.shell,
    },
  });
  const controller = new AbortController();
  const focus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(() => (controller.abort(), focus.mockRestore()));
  const view = {
    t: createTranslator("en-US"),
    locale: "en-US",
    workspaceSlug: "acme",
    activeRoute: "/",
  } as const;
  // startedAt is second 10 on the scale of at(), so an event at second 20 comes after the start
  // and one at second 5 before it.
  const context: NoticeContext = {
    bridge,
    workspaceId,
    actorId,
    startedAt: 10_000,
    signal: controller.signal,
    current: () => view,
  };
  // Compares the complete list in order, again and again until it fits or waitFor gives up. It
  // succeeds at the first match, so a surplus notice that comes later is caught only by the next
  // comparison.
  const expectShown = (field: "title" | "body", texts: unknown[]) =>
    vi.waitFor(() => expect(shown.map((notice) => notice[field])).toEqual(texts));
  return { context, bridge, emit, shown, focus, expectShown };
}

/**
 * aggregateId is random here. A test that needs a particular room either takes the id from the
 * event or overrides it.
 */
const event = (aggregateType: string, eventType: string, seconds: number, payload: object) =>
  ({
    eventId: uuid(),
    aggregateId: uuid(),
    aggregateType,
    eventType,
    targetUserId: actorId,
    occurredAt: at(seconds),
    payload: { workspaceId, ...payload },
  }) as unknown as EventEnvelopeV1;

test("the workbench announces new permission requests and completions, in a form that the host accepts", async () => {
  const sessions = new Map<string, object>([
    ["old", { state: "running", title: "Old" }],
    ["pet", { state: "running", experience: "digital-companion" }],
  ]);
  // Holds back the session list, so that the first three changes arrive while the watcher is still
  // starting.
  const baseline = Promise.withResolvers<void>();
  const listed = async () => {
    await baseline.promise;
    return [...sessions].map(([id, session]) => ({ id, ...session }));
  };
  const request = (title: string) => ({ requestId: title, toolCall: { title } });
  const pending: Record<string, ReturnType<typeof request>[]> = { old: [request("rm -f *old*")] };
  const { context, bridge, emit, shown, expectShown } = setUp({
    workbench: {
      list: listed,
      listPage: async () => ({ items: await listed() }),
      permissions: (id) => pending[id] ?? [],
    },
  });
  // Without a state this is a change of permissions, with one a change of the session itself. The
  // owner is the user unless a test names somebody else.
  const change = (sessionId: string, sessionState?: WorkbenchSessionState, owner: string = actorId) =>
    emit(bridge.workbench.onChanged, {
      workspaceId,
      sessionId,
      sessionState,
      ownerScope: { tenantId: "t", workspaceId, actorId: owner },
      areas: [sessionState ? "session" : "permissions"],
    });
  watchWorkbench(context);
  // Neither of the first two may be announced: one belongs to a session with the digital-companion
  // experience, the other to another owner. The third is about the permissions of "old", where a
  // request is pending.
  await change("pet", "completed");
  await change("old", "completed", "somebody else");
  await change("old");
  baseline.resolve();
  // That change came during the start, so what was pending counts as news.
  await expectShown("body", [expect.stringContaining("rm -f *old*")]);

  // Each emoji takes two UTF-16 units, so this title has 200 units but 100 code points. The 60
  // whole emoji expected below show that the cut counts code points and doesn't split a pair.
  sessions.set("new", { state: "running", title: "😀".repeat(100) });
  pending["new"] = [request("curl -H 'Authorization: Bearer abc1' example.com")];
  // The request of "old" still has the same requestId and must not be told twice. "new" gives one
  // notice for its permission and one for its first completion; completed_degraded after completed
  // adds none. With the completion of "old", that makes four titles.
  await change("old");
  await change("new", "running");
  await change("new");
  await change("new", "completed");
  await change("new", "completed_degraded");
  await change("old", "completed");
  await expectShown("title", ["Old", "😀".repeat(60), "😀".repeat(60), "Old"]);
  // The command stands on a line of its own. "Bearer" and the token are each replaced by four
  // dots, though one has six characters and the other four.
  expect(shown[1]?.body).toMatch(/\ncurl -H 'Authorization: •••• ••••' example.com$/);
  expect(shown[2]).toMatchObject({
    body: "Finished",
    target: { type: "WORKBENCH_SESSION", id: "new" },
  });
});

test("whoever has a conversation, chat or task before them isn't told of it, but is in another program", async () => {
  const [sessionId, chatId, workItemId, elsewhereId, coveredId] = [uuid(), uuid(), uuid(), uuid(), uuid()];
  // The first three elements count as being before the user. The last two don't: one is hidden by
  // display: none, the other lies within an inert parent.
  document.body.innerHTML = `<p data-notification-session="${sessionId}"></p>
    <p data-notification-chat="${chatId}"></p>
    <p data-notification-work-item="${workItemId}" data-notification-workspace="${workspaceId}"></p>
    <p data-notification-session="${elsewhereId}" style="display: none"></p>
    <div inert><p data-notification-session="${coveredId}"></p></div>`;
  const toast = vi.spyOn(productToast, "info");
  onTestFinished(() => (document.body.replaceChildren(), toast.mockRestore()));
  const { context, focus, shown, expectShown } = setUp({}, () => ["IN_APP", "DESKTOP"]);
  // TODAY_COMPANION carries the id of the same visible conversation, so one session element has to
  // silence both types.
  const targets: DesktopSystemNotification["target"][] = [
    { type: "WORKBENCH_SESSION", id: sessionId },
    { type: "TODAY_COMPANION", id: sessionId },
    { type: "WORK_ITEM", id: workItemId },
    { type: "WORKBENCH_SESSION", id: elsewhereId },
    { type: "WORKBENCH_SESSION", id: coveredId },
  ];
  async function tell() {
    for (const target of targets) {
      const notice = { notificationId: uuid(), kind: "EXECUTION", categoryLabel: "Work", body: "" } as const;
      await showNotice(context, { ...notice, title: target.type, target });
    }
    const answer = { messageId: uuid(), roomId: chatId, channel: "DIRECT", title: "Ada", body: "Done" };
    // The loader is a bare mock that returns nothing, so title and body must come from the event
    // itself. Unlike showNotice above, the handler isn't awaited.
    createChatNotices(context, vi.fn())(event("conversation", "WORK_MESSAGE_NOTIFICATION", 20, answer));
  }
  focus.mockReturnValue(true);
  await tell();
  // Focus is asked once for each of the five targets and once for the chat. Waiting for the sixth
  // call makes sure that the chat has got this far before its absence is checked.
  await vi.waitFor(() => expect(focus).toHaveBeenCalledTimes(targets.length + 1));
  expect(shown.map(({ target }) => target.id)).toEqual([elsewhereId, coveredId]);
  expect(toast).not.toHaveBeenCalled();

  focus.mockReturnValue(false);
  await tell();
  // shown still holds the two notices of the focused round, so the list is 2 + 5 + 1 = 8 titles
  // long.
  await expectShown("title", [
    "WORKBENCH_SESSION",
    "WORKBENCH_SESSION",
    ...targets.map(({ type }) => type),
    "Ada",
  ]);
  expect(toast).toHaveBeenCalledOnce();
});

test("whoever has gone to another workspace hears of a conversation in the one before, unless that is switched off in either", async () => {
  const shownWorkspaceId = uuid();
  const session = { id: "talk", title: "Offers", state: "running" };
  const permissions = vi.fn<(...ids: string[]) => object[]>(() => []);
  let quietId = "";
  // Stands in for both settings calls and records which workspace each asks about. The workspace
  // whose id is in quietId has no channels.
  const settingsOf = vi.fn<(id: string) => object>((id) => ({
    enabledChannels: byNotificationKind(() => (id === quietId ? [] : ["DESKTOP"])),
    nativeNotifications: true,
  }));
  const { context, bridge, emit, expectShown } = setUp({
    workbench: { list: () => [session], listPage: () => ({ items: [session] }), permissions },
    inbox: { getPreferences: settingsOf, getNoticeSettings: settingsOf },
  } as never);
  watchWorkbench({ ...context, elsewhere: { shownWorkspaceId, name: "Acme" } });
  // The start has then asked for pending requests and been given none, so those set in the loop
  // are new.
  await vi.waitFor(() => expect(permissions).toHaveBeenCalledWith("talk", workspaceId));
  const ownerScope = { tenantId: "t", workspaceId, actorId };
  const change = { workspaceId, sessionId: "talk", ownerScope, areas: ["permissions"] } as const;
  // Each title doubles as requestId and quietId. The first round silences the workspace of the
  // conversation, the second the one on screen, and the third matches neither, so "rm old" alone
  // may be told.
  for (const title of [workspaceId, shownWorkspaceId, "rm old"]) {
    quietId = title;
    settingsOf.mockClear();
    permissions.mockReturnValue([{ requestId: title, toolCall: { title } }]);
    await emit(bridge.workbench.onChanged, change);
    // Both workspaces have to be asked, the shown one first. Waiting for it also keeps the rounds
    // apart, since the next one changes quietId.
    await vi.waitFor(() => expect(settingsOf.mock.calls).toEqual([[shownWorkspaceId], [workspaceId]]));
  }
  await expectShown("body", [expect.stringContaining("rm old")]);
});

test("of a conversation's states, the user hears those in which it needs them", async () => {
  const texts: Partial<Record<WorkbenchSessionState, string>> = {
    waiting_input: "The agent is waiting for your answer.\nWhich day?",
    waiting_external: "The agent has stopped, and waits for you to go on.",
    budget_limited: "The agent has stopped, and waits for you to go on.",
    failed: "The agent couldn't finish.",
    completed: "Finished",
  };
  // The question is put through a tool call, so the notice for waiting_input has to find "Which
  // day?" in the history.
  const toolCall = {
    id: "q",
    name: "request_user_input",
    input: { questions: [{ question: "Which day?" }] },
  };
  const history = [{ kind: "tool", sequence: 1, toolCall }];
  const home = { sessionId: uuid(), history };
  const session = { id: "talk", title: "Offers", state: "running", history };
  const { context, bridge, emit, shown, expectShown } = setUp({
    workbench: {
      // Knows "talk" alone. The companion's conversation is followed by
      // watchCompanionConversation, and its notices bear the name that load returns.
      list: (_: string, id: string) => (id === "talk" ? [session] : []),
      listPage: () => ({ items: [session] }),
      history: () => history,
      permissions: () => [],
    },
    digitalCompanion: { conversationPage: () => home, load: () => ({ name: "Cora" }) },
  } as never);
  watchWorkbench(context);
  watchCompanionConversation(context, async () => home as never);
  const change = (sessionId: string, sessionState: WorkbenchSessionState) =>
    emit(bridge.workbench.onChanged, {
      workspaceId,
      sessionId,
      sessionState,
      ownerScope: { tenantId: "t", workspaceId, actorId },
      areas: ["session"],
    });
  for (const [id, title] of [
    ["talk", "Offers"],
    [home.sessionId, "Cora"],
  ] as const) {
    // Emptied in place, because the fake host keeps pushing into this same array.
    shown.length = 0;
    for (const state of workbenchSessionStates) {
      // Each state is entered from running, not from the state that precedes it in the list.
      await change(id, "running");
      // Once more with a new title.
      for (let index = 0; index < 2; index += 1) await change(id, state);
    }
    const expected = workbenchSessionStates.flatMap((state) => texts[state] ?? []);
    // The bodies may come in any order. This wait has to be first, because the expected titles
    // below are built from the notices that are there at that moment.
    await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(expect.arrayContaining(expected)));
    await expectShown(
      "title",
      shown.map(() => title),
    );
  }
});

test.each([
  ["failed", false],
  // Its agent has said that it couldn't do it.
  ["completed", true],
] as const)(
  "in an automation's conversation that has %s, its user hears of what they have asked themselves",
  async (sessionState, isBlocked) => {
    // The id of the user message tells what began the run: a schedule, a start by hand with a
    // further part behind the kind, or, without an id, no automation run at all. The last two
    // count as asked by the user and are told; the scheduled one stays silent.
    const lastMessages = new Map([
      ["automation-1", "automation-run:SCHEDULE"],
      ["automation-2", "automation-run:MANUAL:attempt-2"],
      ["automation-3", undefined],
    ]);
    const sessions = [...lastMessages.keys()].map((id) => ({ id, title: id, state: "running" }));
    const { context, bridge, emit, expectShown, shown } = setUp({
      workbench: {
        list: () => sessions,
        listPage: () => ({ items: sessions }),
        // With isBlocked on the agent's message, a completed run is told as one that couldn't
        // finish, so both cases expect the same body.
        history: (id: string) => [
          { kind: "user-message", messageId: lastMessages.get(id) },
          { kind: "agent-message", text: "The shop is closed.", isBlocked },
        ],
        permissions: () => [],
      },
      autopilots: { loadRun: (_: string, triggerKind: string) => ({ triggerKind }) },
    } as never);
    watchWorkbench(context);
    for (const { id: sessionId } of sessions)
      await emit(bridge.workbench.onChanged, {
        workspaceId,
        sessionId,
        sessionState,
        ownerScope: { tenantId: "t", workspaceId, actorId },
        areas: ["session"],
      });
    await expectShown("title", ["automation-2", "automation-3"]);
    expect(shown[0]?.body).toContain("couldn't finish");
  },
);

test("a task's completion is announced unless it is old, superseded or invalidated, or the window has the focus", async () => {
  // The title is the id of the work item, so the body of a notice tells which completion it stands
  // for.
  const { context, focus, expectShown } = setUp({
    workItems: { get: (_, id) => ({ identifier: "A-1", title: id }) },
  });
  const handle = createTaskCompletionNotices(context);
  // Hands over a completion and returns the ids by which a later event can refer to it.
  const complete = (seconds = 20, workItemId = uuid()) => {
    const completion = event("task_completion_notification", "TASK_COMPLETION_NOTIFICATION", seconds, {
      workItemId,
    });
    handle(completion);
    return { workItemId, completionEventId: completion.eventId };
  };
  // Second 5 lies before startedAt. In the next two calls the argument is evaluated first, so the
  // completion is handled before the event at second 21 that supersedes or invalidates it.
  complete(5);
  handle(event("execution", "EXECUTION_STARTED", 21, complete()));
  handle(event("task_completion_notification", "TASK_COMPLETION_NOTIFICATION_INVALIDATED", 21, complete()));
  // Holds for a single hasFocus call, so the last completion finds the window unfocused again.
  focus.mockReturnValueOnce(true);
  complete();
  // The argument sends the last completion before the waiting begins. Of the five sent, it is the
  // only one that may be told.
  await expectShown("body", [complete().workItemId]);
});

test("a chat message that arrives by both routes is announced once", async () => {
  const { context, expectShown } = setUp();
  const messageId = uuid();
  const added = event("group_chat", "GROUPCHAT_MESSAGE_ADDED", 20, { messageId });
  const roomId = added.aggregateId;
  const handle = createChatNotices(context, async () => ({
    messages: [{ id: messageId, content: "Lunch?\nAt 12*30*", mentions: [] }],
    rooms: [{ id: roomId, kind: "GROUP", title: "Team" }],
  }));
  const direct = (id: string, body: string) =>
    event("work_message", "WORK_MESSAGE_NOTIFICATION", 20, {
      messageId: id,
      roomId,
      channel: "GROUP",
      title: "Team",
      body,
    });
  handle(added);
  // The line break becomes a space, while the single asterisks stay as typed.
  await expectShown("body", ["Lunch? At 12*30*"]);
  // randomUUID returns lower case, so the same message comes back under an id that differs only in
  // its letters' case. The next one is really new, and its notice shows that the handler went on
  // after leaving out the repeat.
  handle(direct(messageId.toUpperCase(), "Lunch?"));
  handle(direct(uuid(), "Yes"));
  await expectShown("body", ["Lunch? At 12*30*", "Yes"]);
});

test("after a sleep, a chat tells of its last message and of those that name the user, but of none that was read or taken back", async () => {
  const { context, expectShown } = setUp();
  const roomId = uuid();
  const me = { id: actorId, type: "MEMBER", name: "Ann" } as const;
  // Sequence 3 names the user and sequence 6 was taken back. For the others the spread of false
  // adds nothing.
  const messages = [[], [], [me], [], [], []].map((mentions, index) => ({
    id: uuid(),
    sequence: index + 1,
    content: String(index + 1),
    mentions,
    ...(index === 5 && { recalledAt: at(20) }),
  }));
  const room = { id: roomId, kind: "GROUP", title: "Team", readSequence: 1 };
  const handle = createChatNotices(context, async () => ({ messages, rooms: [room] }));
  // Hands over an event for each message so far, old ones included. aggregateId is overridden
  // because it has to match the room that the loader returns.
  const wake = () => {
    for (const { id: messageId } of messages)
      handle({
        ...event("group_chat", "GROUPCHAT_MESSAGE_ADDED", 20, { messageId }),
        aggregateId: roomId,
      });
  };
  // With readSequence 1, message 1 is read. 3 is told for its mention, and 5 as the last one left
  // once 6 is out; 2 and 4 are passed over.
  wake();
  await expectShown("body", ["3", "5"]);
  // The loader returns this same object and so sees the new value. Now 7 and 8 count as read, 9 is
  // told, and 3 and 5 aren't repeated.
  room.readSequence = 8;
  for (const sequence of [7, 8, 9]) {
    messages.push({ id: uuid(), sequence, content: String(sequence), mentions: [] });
    if (sequence > 7) wake();
  }
  await expectShown("body", ["3", "5", "9"]);
});

test("with messages off, members hear of those that mention them or everybody, unless the group is muted", async () => {
  const { context, expectShown } = setUp({}, (kind) => (kind === "MENTION" ? ["DESKTOP"] : []));
  // Each message gets a handler and a room of its own, so no call depends on what another has
  // announced.
  const send = (content: string, mentions: readonly RoomMention[], muted = false) => {
    const messageId = uuid();
    const added = event("group_chat", "GROUPCHAT_MESSAGE_ADDED", 20, { messageId });
    createChatNotices(context, async () => ({
      messages: [{ id: messageId, content, mentions }],
      rooms: [{ id: added.aggregateId, kind: "GROUP", title: "Team", muted }],
    }))(added);
  };
  const [me, somebody, everybody] = [
    { id: actorId, type: "MEMBER", name: "Ann" },
    { id: uuid(), type: "MEMBER", name: "Bob" },
    { id: uuid(), type: "ALL", name: "" },
  ] as const;
  send("Lunch?", []);
  send("Call Bob", [somebody]);
  send("Hush", [me], true);
  send(`@member:${actorId} call me`, [somebody, me]);
  await expectShown("body", ["@Ann call me"]);
  // This mention has a random id and an empty name, so its type ALL is what makes it concern the
  // user.
  send("Fire drill", [everybody]);
  await expectShown("body", ["@Ann call me", "Fire drill"]);
});

test("an agent that waits in a room tells its sender what it wants, unless they look at the room", async () => {
  const [roomId, sourceMessageId] = [uuid(), uuid()];
  const run = (rest: object) => ({ executions: [{ sourceMessageId, ...rest }] });
  // The first load of the execution brings a pending permission, the later ones bring none.
  const execution = vi
    .fn<() => unknown>(() => run({}))
    .mockReturnValueOnce(run({ permissions: [{ toolCall: { title: "rm *old*" } }] }));
  const { context, expectShown, shown } = setUp({ groupChats: { execution } });
  // The room is muted, which must not keep back what an agent wants from its sender.
  const rooms = [{ id: roomId, kind: "GROUP", title: "Team", muted: true }];
  const handle = createRoomRunNotices(context, async () => ({ messages: [], rooms }));
  const update = (change: object = {}, seconds = 20) =>
    handle({
      ...event("group_chat", "GROUPCHAT_EXECUTION_UPDATED", seconds, {
        sourceMessageId,
        actorId,
        state: "waiting_input",
        ...change,
      }),
      aggregateId: roomId,
    });
  update();
  await expectShown("body", ["The agent asks for your permission\nrm *old*"]);
  expect(shown[0]).toMatchObject({ title: "Team", target: { type: "GROUP_CHAT", id: roomId } });
  // Another actor's run is no concern of this user and stays silent.
  update({ actorId: uuid() });
  // It was answered on another computer while this one slept.
  update();
  // The run goes on, so the waiting before it is over, and the update at second 5 lies before
  // startedAt. The one after that waits anew. Its execution lists no permission, so the text
  // points to the computer where the question was asked.
  update({ state: "running" });
  update({}, 5);
  update();
  const elsewhere = "Answer the agent\nWaiting for you on the computer where you asked";
  await expectShown("body", [expect.any(String), elsewhere]);
  // Two failures of the same run, the first marked unasked, lead to one notice between them.
  update({ state: "failed", unasked: true });
  update({ state: "failed" });
  await expectShown("body", [expect.any(String), elsewhere, "No answer came"]);
});

test("inbox news is announced once, and a reported read wins over a load under way", async () => {
  const item = (title: string, seconds: number, id: string = uuid()) =>
    ({
      id,
      sourceEventId: uuid(),
      kind: "MENTION",
      title,
      body: "",
      occurredAt: at(seconds),
    }) as InboxNotification;
  const items = [item("waiting at the start", 20)];
  // Replaced near the end, so that a report can arrive in the middle of a load:
  // listNotificationsPage calls it before building its answer.
  let duringLoad = () => {};
  const listNotificationsPage = () => (duringLoad(), { items: [...items], unreadCount: items.length });
  const { context, expectShown } = setUp({ inbox: { listNotificationsPage } });
  const counts: number[] = [];
  const unread = watchUnread(context, {
    onCount: (count) => counts.push(count),
    onItems() {},
    onReminders() {},
  });
  // Second 20 lies after startedAt, and still this item isn't announced: what the first load finds
  // counts as known.
  await unread.refresh();
  // Both items raise the count from 1 to 3, but only the second is shown, without its asterisks.
  // The refresh after that finds nothing new.
  items.push(item("refused by the host", 30, "no uuid"), item("**news**", 30));
  await unread.refresh();
  await unread.refresh();
  await expectShown("title", ["news"]);

  // Somebody has changed four tasks, and handed over another.
  const change = (
    title: string,
    targetId: string,
    kind: InboxNotification["kind"] = "SUBSCRIPTION",
    targetType = "WORK_ITEM",
  ) => items.push({ ...item(title, 40), kind, targetType, targetId, context: { desktopEligible: true } });
  // Of four followed tasks three are announced and the fourth is left out. The assignment isn't
  // held back by that limit.
  for (const id of ["1", "2", "3", "4"]) change(id, id);
  change("5", "5", "ASSIGNMENT");
  await unread.refresh();
  await expectShown("title", ["news", "1", "2", "3", "5"]);
  // Its news stands first. What somebody had asked there before isn't lost behind it.
  change("2 is blocked", "2");
  change("2 is at work", "2");
  change("Which price?", "2");
  // The body sets this item apart from "2 is at work", which has the same task, kind and time.
  // With it the question is told beside "2 is blocked", while the other is dropped.
  items.push({ ...(items.pop() as InboxNotification), body: "In euros" });
  await unread.refresh();
  const ofTasks = ["news", "1", "2", "3", "5", "2 is blocked", "Which price?"];
  await expectShown("title", ofTasks);
  // Somebody has submitted a folder of documents.
  for (const id of ["a", "b", "c", "d", "e"]) change(id, id, "ASSIGNMENT", "KNOWLEDGE_DOCUMENT");
  // Five assignments of documents are cut to three, though the single assignment of a task came
  // through beside three others.
  await unread.refresh();
  await expectShown("title", [...ofTasks, "a", "b", "c"]);
  // An automation has worked all night.
  for (const title of ["At six", "At five"]) change(title, "report", "SUBSCRIPTION", "AUTOMATION");
  // Both have the target "report", so the first in the list speaks for the two.
  await unread.refresh();
  await expectShown("title", [...ofTasks, "a", "b", "c", "At six"]);

  const report = (detail: object) => void dispatchEvent(new CustomEvent(NOTIFICATION_READ_EVENT, { detail }));
  // Must be ignored, as it names another workspace; otherwise a 9 would appear in counts.
  report({ workspaceId: "another", unreadCount: 9 });
  // The load that is under way still answers with 18 items. If it won over the report, counts
  // would end in 18 and not in 0.
  duringLoad = () => report({ workspaceId, unreadCount: 0 });
  await unread.refresh();
  expect(counts).toEqual([1, 3, 3, 8, 11, 16, 18, 0]);
});

test("a due reminder stands in the window, unless the system has just shown it", async () => {
  let due = Date.now();
  const reminder = (title: string): InboxNotification => ({
    id: uuid(),
    sourceEventId: uuid(),
    kind: "SUBSCRIPTION",
    targetType: "TODAY_REMINDER",
    targetId: uuid(),
    title,
    body: "",
    // What came in the same millisecond as the first ones isn't news.
    occurredAt: new Date((due += 1)).toISOString(),
    context: { desktopEligible: true },
    completed: true,
    read: false,
    archived: false,
  });
  const items = [reminder("came while the window was closed")];
  let state = "denied";
  const { context, shown } = setUp({
    inbox: { listNotificationsPage: () => ({ items: [...items], unreadCount: items.length }) },
    shell: { notificationPermission: () => ({ state }) },
  } as never);
  let standing: string[] = [];
  const unread = watchUnread(context, {
    onCount() {},
    onItems() {},
    // Replaces the list on each call, so standing holds what belongs in the window at present.
    onReminders: (reminders) => (standing = reminders.map(({ title }) => title)),
  });
  await unread.refresh();
  expect(standing).toEqual(["came while the window was closed"]);

  items.splice(0, 1, reminder("not allowed to be shown"));
  await unread.refresh();
  expect(standing).toEqual(["not allowed to be shown"]);

  // Once the system has shown the reminder, the window's list has to come out empty, or the user
  // would be told twice.
  state = "granted";
  items.splice(0, 1, reminder("shown"));
  await unread.refresh();
  expect(shown.map(({ title }) => title)).toEqual(["shown"]);
  expect(standing).toEqual([]);
});

test("a reminder comes at its time though its user is in another workspace", async () => {
  // Only the interval functions are faked. Date runs on, so the reminders below carry the real
  // time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const reminder = (title: string) => ({
    id: uuid(),
    kind: "SUBSCRIPTION",
    targetType: "TODAY_REMINDER",
    targetId: uuid(),
    title,
    body: "",
    occurredAt: new Date().toISOString(),
  });
  let state = "granted";
  const items = [reminder("came while the application was closed")];
  const { context, shown, expectShown } = setUp({
    inbox: {
      listNotificationsPage: () => ({ items: [...items], unreadCount: items.length }),
      // Its user wants to hear of no followed tasks, and there of nothing outside the window.
      getPreferences: () => ({ enabledChannels: byNotificationKind(() => []) }),
      getNoticeSettings: () => ({ nativeNotifications: false }),
    } as never,
    shell: { notificationPermission: () => ({ state }) } as never,
  });
  const standing: string[] = [];
  // Adds to a log instead of replacing it, so a reminder that is handed over twice is seen twice.
  const stand = (untold: readonly { title: string }[]) => standing.push(...untold.map(({ title }) => title));
  const elsewhere = { shownWorkspaceId: uuid(), name: "Shop" };
  watchRemindersElsewhere({ ...context, elsewhere }, stand);
  await expectShown("title", ["came while the application was closed"]);
  items.push(reminder("Call Ann"));
  // One minute has to be enough for the next look at the list.
  await vi.advanceTimersByTimeAsync(60_000);
  await expectShown("title", ["came while the application was closed", "Call Ann"]);
  expect(shown[1]).toMatchObject({ categoryLabel: "Shop", workspaceSlug: "acme" });
  expect(standing).toEqual([]);

  // Those that the system may not show stand in the window.
  state = "denied";
  items.push(reminder("Take the bread out"));
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(standing).toEqual(["Take the bread out"]));

  // After a change of workspace, nothing is told again.
  watchRemindersElsewhere({ ...context, elsewhere, startedAt: Date.now() + 1 }, stand);
  // The new watcher's startedAt lies after all three reminders. It may hand nothing to the window
  // either, which the last check of standing would reveal as a third "Take the bread out".
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown).toHaveLength(2);

  // After the next start, neither is what the system has shown.
  vi.resetModules();
  // A module loaded afresh has none of the old one's variables, and startedAt is second 10 again,
  // so all three reminders would look new. Only the bread returns, so what the system has shown
  // must be remembered outside the module.
  const nextStart = await import("./reminders.ts");
  nextStart.watchRemindersElsewhere({ ...context, elsewhere }, stand);
  await vi.waitFor(() => expect(standing).toEqual(["Take the bread out", "Take the bread out"]));
});

test("whoever is in another workspace hears of agents, flows and colleagues that need them in the one before", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  // The control plane's clock is behind.
  const item = (title: string, second: number, more: object = {}) => ({
    id: uuid(),
    kind: "EXECUTION",
    targetType: "WORK_ITEM",
    title,
    body: "",
    occurredAt: new Date(second * 1000).toISOString(),
    ...more,
  });
  // Seconds 1 to 7, used in this test, all lie before startedAt at second 10. Comparing times with
  // the start would silence everything, so news has to be judged against the first load.
  const items = [item("seen there", 1)];
  const listNotificationsPage = vi.fn<() => object>(() => ({ items: [...items], unreadCount: items.length }));
  const { context, shown, expectShown } = setUp({ inbox: { listNotificationsPage } as never });
  watchInboxElsewhere({ ...context, elsewhere: { shownWorkspaceId: uuid(), name: "Shop" } });
  // The first answer holds a copy with "seen there" alone, so whatever is added from here on is
  // news.
  await vi.waitFor(() => expect(listNotificationsPage).toHaveBeenCalledOnce());
  // Three of these six are told. Both SUBSCRIPTION items stay silent, even the one marked
  // desktopEligible. The order isn't that of time: those told have the seconds 6, 2 and 3.
  items.unshift(
    item("Ada asks", 3, { asks: "ANSWER" }),
    item("a flow is done", 6),
    item("a task is in review", 5, { kind: "SUBSCRIPTION", context: { desktopEligible: true } }),
    item("@Ann", 2, { kind: "MENTION" }),
    item("a followed task", 2, { kind: "SUBSCRIPTION" }),
    item("a conversation, which is told of by itself", 2, { context: { type: "WORKBENCH_SESSION" } }),
  );
  await vi.advanceTimersByTimeAsync(30_000);
  // What matters most comes last, and stands on top.
  await expectShown("title", ["a flow is done", "@Ann", "Ada asks"]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown).toHaveLength(3);
  expect(shown[2]).toMatchObject({ categoryLabel: "Shop", workspaceSlug: "acme" });
  items.unshift(item("Bo hands over a task", 7, { kind: "ASSIGNMENT" }));
  await vi.advanceTimersByTimeAsync(30_000);
  await vi.waitFor(() => expect(shown[3]?.title).toBe("Bo hands over a task"));
});

test("whoever is in another workspace hears of colleagues who write to them in the one before", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const chat = (title: string, content: string) =>
    ({ id: uuid(), channel: "GROUP", title, content, textKind: "literal", newsId: uuid() }) as const;
  // Reassigned later instead of changed in place, so a list already handed out stays as it was.
  // The fake reads the variable on each call.
  let chats = [chat("Bo", "seen there")];
  const listUnread = vi.fn<() => object>(() => chats);
  const { context, expectShown, shown } = setUp({ groupChats: { listUnread } as never });
  // The name is 84 characters long, and the notices must still get through to the host.
  const name = "Institute of Applied ".repeat(4);
  watchChatsElsewhere({ ...context, elsewhere: { shownWorkspaceId: uuid(), name } });
  await vi.waitFor(() => expect(listUnread).toHaveBeenCalledOnce());
  chats = [...chats, chat("Cai", "May I say *500*?"), chat("Release", "@Ann, is it out?")];
  await vi.advanceTimersByTimeAsync(30_000);
  await expectShown("body", ["May I say *500*?", "@Ann, is it out?"]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown).toHaveLength(2);
  // Just before its user goes on to a third workspace.
  chats = [...chats, chat("Bo", "Are you there?")];
  // Bo's message is already in this watcher's first load and is told all the same, while Cai and
  // Release aren't repeated. The new watcher therefore has to go on from what the one before it
  // knew.
  watchChatsElsewhere({ ...context, elsewhere: { shownWorkspaceId: uuid(), name } });
  await expectShown("title", ["Cai", "Release", "Bo"]);
  // While the application is closed.
  chats = [...chats, chat("Dee", "The customer waits")];
  vi.resetModules();
  // The fresh module tells Dee's message and none of the older ones, whereas the very first
  // watcher stayed silent about its first load. The record of what is known must outlast the
  // module.
  const nextStart = await import("./elsewhere.ts");
  nextStart.watchChatsElsewhere({ ...context, elsewhere: { shownWorkspaceId: uuid(), name } });
  await expectShown("title", ["Cai", "Release", "Bo", "Dee"]);
});
