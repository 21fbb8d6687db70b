/*
 * Shows a notice when a task is finished for the user while the window has no focus. An event
 * first updates the memory of withdrawn completions and of the latest execution per work item, and
 * only then is it examined as a completion. The notice itself waits for two reads and consults
 * that memory once more afterwards.
 */
import {
  taskCompletionAttentionFromEvent,
  taskCompletionAttentionInvalidationFromEvent,
  taskCompletionSupersedingExecutionFromEvent,
} from "@corvane/client-sdk/inbox/taskCompletion.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { ignore, isNoticeEnabled, showNotice, type NoticeContext } from "./context.ts";

/** The work item that a route shows, in lower case. */
export function workItemIdOfRoute(route: string | undefined): string | undefined {
  const { pathname, searchParams } = parseRoute(route ?? "/");
  // Lists name the open item in the query, its own page names it in the path: `/inbox?workItem=A1`
  // and `/issues/A1` both give `a1`, while `/` gives undefined.
  const isList = /^\/(?:inbox$|my-issues$|projects\/)/.test(pathname);
  const id = isList ? searchParams.get("workItem") : /^\/issues\/([^/]+)/.exec(pathname)?.[1];
  return id?.toLowerCase();
}

/** Returns the handler of the workspace's events that announces tasks finished for the user. */
export function createTaskCompletionNotices(context: NoticeContext): (event: EventEnvelopeV1) => void {
  const { bridge, workspaceId, actorId, startedAt, current } = context;
  const invalidated = new Set<string>();
  const latestExecutions = new Map<string, number>();

  async function announce(eventId: string, workItemId: string, time: number): Promise<void> {
    const [enabled, item] = await Promise.all([
      isNoticeEnabled(context, "EXECUTION"),
      bridge.workItems.get(workspaceId, workItemId),
    ]);
    // Both reads leave time for a withdrawal or a newer run. A completion at 1000 is dropped once
    // an execution at 1001 is known, but an execution at exactly 1000 lets it pass.
    if (!enabled || invalidated.has(eventId) || time < (latestExecutions.get(workItemId) ?? 0)) return;
    const { t } = current();
    await showNotice(context, {
      notificationId: eventId,
      kind: "EXECUTION",
      categoryLabel: t("settings.notifications.executionCategory"),
      title: `${item.identifier} · ${t("taskCompletion.nativeTitle")}`,
      body: item.title,
      target: { type: "WORK_ITEM", id: workItemId },
    });
  }

  return (event) => {
    const execution = taskCompletionSupersedingExecutionFromEvent(event, workspaceId);
    // Only a later time replaces the stored one, so events that arrive out of order can't bring
    // back a completion that was overtaken.
    if (execution && execution.occurredAt > (latestExecutions.get(execution.workItemId) ?? 0)) {
      latestExecutions.set(execution.workItemId, execution.occurredAt);
    }
    const invalidation = taskCompletionAttentionInvalidationFromEvent(event, actorId);
    if (invalidation) invalidated.add(invalidation.eventId);
    const completion = taskCompletionAttentionFromEvent(event, actorId);
    if (!completion || document.hasFocus()) return;
    const time = Date.parse(completion.occurredAt);
    if (time > startedAt && workItemIdOfRoute(current().activeRoute) !== completion.workItemId) {
      announce(completion.eventId, completion.workItemId, time).catch(ignore);
    }
  };
}
