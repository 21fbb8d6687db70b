/*
 * Works in the background without drawing anything. The recent chats are added up for the badge,
 * which the drawer's button reads as well, and the outboxes of rooms and workers are set going
 * again.
 */
import { unreadByTab } from "@corvane/product-ui/chats/drawer/recentChats.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useEffect } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useShell } from "../shell/context.ts";
import { outboxesOf } from "./outboxes.ts";
import { useRecentChats } from "./useRecentChats.ts";
import { useRoomChanges } from "./useRoomChanges.ts";

/** Counts unread messages beside the page's entry, and sends what was written before the last restart. */
export function UnreadMessages(): undefined {
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const { setBadge } = useShell();
  const recent = useRecentChats(true).data;
  useRoomChanges();
  // The counts come separately for each tab: 3 unread in rooms and 2 from workers make a badge of
  // 5.
  const unread = Object.values(unreadByTab(recent)).reduce((sum, count) => sum + count, 0);
  useEffect(() => {
    setBadge("groupChat", unread);
  }, [setBadge, unread]);
  useEffect(() => {
    const { rooms, workers } = outboxesOf(bridge, actorId, workspaceId);
    const resume = () => {
      rooms.resume();
      workers.resume();
    };
    // Runs at once for what was left over, then again whenever the connection returns.
    resume();
    return onWindowEvent("online")(resume);
  }, [bridge, actorId, workspaceId]);
}
