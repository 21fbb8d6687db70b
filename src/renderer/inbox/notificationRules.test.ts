/*
 * Checks the rules that decide which news becomes a system notification and what it opens. Small
 * helpers build items and events, and the tests feed them to the imported rules and compare the
 * results. The cases concentrate on edges: equal times, repeated events, differing letter case,
 * muted rooms and a preview that contains the same item.
 */
import {
  taskCompletionAttentionFromEvent,
  taskCompletionAttentionInvalidationFromEvent,
} from "@corvane/client-sdk/inbox/taskCompletion.ts";
import {
  byNotificationKind,
  type InboxNotification,
  type NotificationChannel,
} from "@corvane/client-sdk/inbox/types.ts";
import { realtimeEvent, testId } from "@corvane/client-sdk/realtime/testing/events.ts";
import { isNotificationTargetVisible } from "@corvane/product-ui/inbox/attention.ts";
import { expect, test } from "vitest";
import {
  inboxNotificationTarget,
  InboxSystemNotificationState,
  shouldShowInboxSystemNotification,
} from "./systemNotifications.ts";
import { desktopGroupMessageEventReference, desktopWorkMessageFromGroupData } from "./workMessages.ts";

/**
 * The time alone makes the ID, the source event and the date, so two calls with the same time
 * describe the same item unless `fields` says otherwise.
 */
const item = (fields: Partial<InboxNotification> = {}, time = 0): InboxNotification => ({
  id: `id ${time}`,
  sourceEventId: `event ${time}`,
  kind: "MENTION",
  title: "",
  body: "",
  targetType: "",
  completed: false,
  read: false,
  archived: false,
  occurredAt: new Date(time).toISOString(),
  ...fields,
});

test("only what arrives after the first snapshot is announced, and once", () => {
  const state = new InboxSystemNotificationState(10);
  // The first snapshot only sets the baseline: 20 is later than the start at 10 and still isn't
  // announced.
  expect(state.observe([item({}, 20)])).toEqual([]);
  // Of these only 30 is news: 20 was in the first snapshot, 15 is older than that, and 40 is
  // already read.
  expect(state.observe([item({}, 15), item({}, 20), item({}, 30), item({ read: true }, 40)])).toEqual([
    item({}, 30),
  ]);
  // 40 has been seen as read, so turning unread doesn't make it news. The item at 50 has a new ID
  // but repeats the source event of 30.
  expect(state.observe([item({}, 40), item({ sourceEventId: "event 30" }, 50)])).toEqual([]);
});

const eligible = { context: { desktopEligible: true } };

test.each<[Partial<InboxNotification>, NotificationChannel, boolean, boolean]>([
  [{}, "IN_APP", false, true],
  [{}, "IN_APP", true, false],
  [{}, "EMAIL", false, false],
  [{ kind: "INTEGRATION" }, "IN_APP", true, true],
  [{ kind: "ASSIGNMENT" }, "DESKTOP", false, false],
  [{ kind: "INVITATION", targetType: "WORK_ITEM" }, "DESKTOP", false, false],
  [{ kind: "INVITATION", targetType: "KNOWLEDGE_DOCUMENT" }, "DESKTOP", false, true],
  [{ kind: "SUBSCRIPTION", ...eligible }, "IN_APP", false, false],
  [{ kind: "SUBSCRIPTION", ...eligible }, "DESKTOP", false, true],
  // Also where its user wants to hear of no followed tasks.
  [{ kind: "SUBSCRIPTION", targetType: "TODAY_REMINDER", ...eligible }, "EMAIL", true, true],
  [
    { kind: "EXECUTION", context: { type: "TASK_COMPLETION", desktopEligible: false } },
    "DESKTOP",
    false,
    false,
  ],
  [
    { kind: "EXECUTION", context: { type: "WORKBENCH_SESSION", desktopEligible: false } },
    "DESKTOP",
    false,
    false,
  ],
])("%j on %s, foreground %s: shown %s", (fields, channel, foreground, shown) => {
  // The same channel is set for each kind, so a row's result doesn't depend on how other kinds are
  // set.
  const preferences = { enabledChannels: byNotificationKind(() => [channel]), version: 1 };
  expect(shouldShowInboxSystemNotification(item(fields), preferences, foreground)).toBe(shown);
});

test("a mention in a document opens its inbox item, since the host would refuse the document", () => {
  expect(inboxNotificationTarget(item({ targetType: "KNOWLEDGE_DOCUMENT", targetId: "d" })).type).toBe(
    "INBOX_ITEM",
  );
});

test("a group message is news when it is later than the start, from somebody else and not muted", () => {
  const payload = { workspaceId: "W", messageId: testId(1) };
  const event = realtimeEvent({ aggregateType: "group_chat", eventType: "GroupChat_Message_Added", payload });
  const time = Date.parse(event.occurredAt);
  // An event at exactly the start time isn't later, so it gives nothing; a start one millisecond
  // earlier lets it through. `W` and `w` count as the same workspace.
  expect(desktopGroupMessageEventReference(event, "w", time)).toBeUndefined();
  const reference = desktopGroupMessageEventReference(event, "w", time - 1);
  const body = (senderId: string, muted: boolean) =>
    reference &&
    desktopWorkMessageFromGroupData(
      reference,
      {
        messages: [{ id: testId(1), senderId, content: "Hi", mentions: [] }],
        rooms: [{ id: event.aggregateId, kind: "GROUP", title: "Room", muted }],
      },
      "ann",
      "en-US",
    )?.body;
  // `ANN` is the member `ann` in other letters, so that message counts as their own.
  expect([body("bob", false), body("ANN", false), body("bob", true)]).toEqual(["Hi", undefined, undefined]);
});

test("a completion's type folds case, and its invalidation's doesn't", () => {
  const payload = { workItemId: testId(1), completionEventId: testId(2) };
  const event = (eventType: string) =>
    realtimeEvent({ aggregateType: "task_completion_notification", targetUserId: "ann", eventType, payload });
  expect(taskCompletionAttentionFromEvent(event("task_completion_notification"), "ANN")?.workItemId).toBe(
    testId(1),
  );
  const invalidated = (type: string) =>
    taskCompletionAttentionInvalidationFromEvent(event(type), "ann")?.eventId;
  // With the same payload, the upper-case type is accepted and the lower-case one ignored, unlike
  // the completion above, whose lower-case type passes.
  expect(invalidated("TASK_COMPLETION_NOTIFICATION_INVALIDATED")).toBe(testId(2));
  expect(invalidated("task_completion_notification_invalidated")).toBeUndefined();
});

test("a work item inside a notification's preview doesn't count as shown", () => {
  const isShown = (preview: boolean) => {
    // Both runs hold the same item and workspace; only the preview flag of the element around them
    // differs.
    document.body.innerHTML = `<div data-notification-preview="${preview}">
      <p data-notification-work-item="i" data-notification-workspace="w"></p></div>`;
    return isNotificationTargetVisible(item({ targetType: "WORK_ITEM", targetId: "i" }), "w");
  };
  expect([isShown(false), isShown(true)]).toEqual([true, false]);
});
