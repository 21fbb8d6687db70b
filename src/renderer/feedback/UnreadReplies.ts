/*
 * Keeps the feedback badge in step with unread replies: a refresher reads the feedback history,
 * and its result ends up on the badge as 0 or 1. Reads start on mount, on window focus and on a
 * timer. A module-level signal lets other code set the same state directly, without waiting for
 * the next read.
 */
import { createSignal, onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { createUnreadReplyRefresher } from "@corvane/product-ui/workMessages/unreadReplyRefresher.ts";
import { useEffect } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";

const REFRESH_INTERVAL_MS = 5 * 60_000;

const unreadReplies = createSignal<boolean>();

/** For the feedback page, which knows sooner. */
export const reportUnreadReply = unreadReplies.emit;

/** Marks the feedback button while a reply is unread. */
export function UnreadReplies(): undefined {
  const { feedback } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { setBadge } = useShell();
  useEffect(() => {
    const { refresh, setUnread, stop } = createUnreadReplyRefresher(
      () => feedback.history(workspaceId, 1, 10),
      (unread) => setBadge("feedback", Number(unread)),
    );
    // A hidden window skips its turn; the focus listener below catches up when the user returns.
    const timer = setInterval(() => document.hidden || void refresh(), REFRESH_INTERVAL_MS);
    const stops = [stop, unreadReplies.subscribe(setUnread), onWindowEvent("focus")(() => void refresh())];
    void refresh();
    return () => {
      clearInterval(timer);
      for (const each of stops) each();
    };
  }, [feedback, workspaceId, setBadge]);
}
