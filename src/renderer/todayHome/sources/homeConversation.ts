/*
 * Turns a stored workbench session into its entry on the home page: homeConversation copies or
 * formats the session's own fields and lets workbenchHomePreview choose the text to show.
 */
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { workbenchUserMessagePreview } from "@corvane/client-sdk/workbench/titles.ts";
import type { HomeConversationEntry } from "@corvane/product-ui/todayHome/types.ts";
import { workbenchNotificationSessionTitle } from "../../inbox/notices/workbench.ts";

/** The last thing that the user sent, also while it still waits for the running turn to end. */
export function workbenchHomePreview({
  history,
  queuedMessages,
  prompt,
}: StoredWorkbenchSession): string | undefined {
  const queued = queuedMessages?.at(-1);
  const sent = history.findLast((entry) => entry.kind === "user-message");
  // On equal times the queued message wins. The session's prompt steps in when neither exists, but
  // not for a sent message that is blank, since ?? lets an empty string through.
  const isQueuedLatest = queued && (!sent || queued.createdAt >= sent.at);
  return workbenchUserMessagePreview(isQueuedLatest ? queued.prompt : (sent?.text ?? prompt));
}

export function homeConversation(session: StoredWorkbenchSession): HomeConversationEntry {
  const preview = workbenchHomePreview(session);
  // Without a preview the key is left out, not set to undefined.
  return {
    ...(preview !== undefined && { preview }),
    id: session.id,
    title: workbenchNotificationSessionTitle(session),
    state: session.state,
    updatedAt: new Date(session.updatedAt).toISOString(),
  };
}
