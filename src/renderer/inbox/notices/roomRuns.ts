/*
 * Turns execution updates of group chats into notices for the member whose agent waits for an
 * answer or has failed. The returned handler sorts events at once, without waiting, and notes the
 * newest event of each source message. An event that concerns the member then goes to a slower
 * step that reads the room, the request, the preferences and the text helper side by side. That
 * step compares its event with the note again, so news that was overtaken during the reads stays
 * silent.
 */
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { literalLine } from "@corvane/client-sdk/text/literalText.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import type { GroupChatView } from "../workMessages.ts";
import { loadChatNoticePreferences, showChatNotice } from "./chatNotice.ts";
import { ignore, isBeingRead, loadNotificationTexts, type NoticeContext } from "./context.ts";

/** Returns the handler of the workspace's events that tells members of agents in rooms that wait for them or have failed. */
export function createRoomRunNotices(
  context: NoticeContext,
  loadRoom: (roomId: string) => Promise<GroupChatView>,
): (event: EventEnvelopeV1) => void {
  const { bridge, workspaceId, actorId, startedAt, signal, current } = context;
  /** The last news of each message that agents work on. After a sleep, what has been answered meanwhile comes as well. */
  const latest = new Map<string | undefined, string>();

  /** What the agent wants, as far as this computer knows it. */
  async function readRequest(roomId: string, sourceMessageId: string) {
    const { executions = [] } = (await bridge.groupChats.execution(workspaceId, roomId, {
      action: "list",
    })) as { readonly executions?: readonly MessageExecutionView[] };
    const run = executions.find((each) => isSameId(each.sourceMessageId, sourceMessageId));
    const [permission] = run?.permissions ?? [];
    // A permission comes before an open question: with both present, only the permission is told,
    // and only the first of the list.
    if (permission) {
      const { card, toolCall } = permission;
      return { isPermission: true, text: card?.question ?? toolCall.title };
    }
    const open = workbenchClarificationRounds(run?.history ?? []).findLast(
      ({ answerText }) => answerText === undefined,
    );
    // Used only if no unanswered question is found: a run without a session then gets a general
    // sentence. If no run matches the message, the text stays empty.
    const isElsewhere = run !== undefined && !run.session;
    return {
      isPermission: false,
      text: open?.question ?? (isElsewhere ? current().t("groupChat.execution.askingElsewhere") : ""),
    };
  }

  async function announce(event: EventEnvelopeV1, awaitedId: string | undefined) {
    const { aggregateId: roomId, eventId } = event;
    const [{ rooms }, request, preferences, { notificationDisplayText }] = await Promise.all([
      loadRoom(roomId),
      awaitedId === undefined ? undefined : readRequest(roomId, awaitedId),
      loadChatNoticePreferences(context, "EXECUTION"),
      loadNotificationTexts(),
    ]);
    // The reads take time. If the message went from `waiting_input` to another state meanwhile,
    // the map holds the later event's ID and this one is dropped.
    if (signal.aborted || latest.get(payloadString(event, "sourceMessageId")) !== eventId) return;
    const { t } = current();
    const asking = request?.isPermission
      ? "desktop.workbench.permission.title"
      : "groupChat.execution.answerAgent";
    const heading = t(request ? asking : "groupChat.execution.failed");
    const text = request?.text ?? "";
    await showChatNotice(
      context,
      {
        kind: "EXECUTION",
        notificationId: eventId,
        categoryLabel: t("settings.notifications.executionCategory"),
        heading,
        title: rooms.find(({ id }) => isSameId(id, roomId))?.title ?? "",
        body: request?.isPermission ? literalLine(text) : notificationDisplayText(text),
        channel: "GROUP",
        roomId,
      },
      preferences,
    );
  }

  return (event) => {
    if (event.eventType !== "GROUPCHAT_EXECUTION_UPDATED") return;
    // Noted before any filter, so that a state which isn't announced itself still silences an
    // older request or failure of the same message.
    latest.set(payloadString(event, "sourceMessageId"), event.eventId);
    const state = payloadString(event, "state");
    const isWaiting = state === "waiting_input";
    // Nobody waits for an answer that they haven't asked for.
    const isFailure = state === "failed" && event.payload?.["unasked"] !== true;
    const isOwn =
      (isWaiting || isFailure) &&
      isSameId(payloadString(event, "actorId"), actorId) &&
      Date.parse(event.occurredAt) > startedAt;
    // The empty string keeps a waiting event without a source message apart from a failure, for
    // which `announce` gets undefined and reads no request.
    if (isOwn && !isBeingRead(context, { type: "GROUP_CHAT", id: event.aggregateId }))
      announce(event, isWaiting ? (payloadString(event, "sourceMessageId") ?? "") : undefined).catch(ignore);
  };
}
