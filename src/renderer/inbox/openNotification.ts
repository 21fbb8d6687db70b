/*
 * Decides where a click on an inbox notification leads and whether it leads anywhere. Both
 * exported hooks rest on the same two lookups: one for a chat, one for a route whose page this
 * window has. Opening tries a workbench session first, then a chat, then a page. An unread item is
 * marked as read whichever way is taken, and the new count goes to the window.
 */
import {
  notificationRoute,
  notificationSessionId,
  notificationTargetRoute,
} from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { requestHomeConversation } from "@corvane/product-ui/todayHome/conversationRequests.ts";
import { requestProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { openCompanionChat } from "../digitalCompanion/chat/openChat.ts";
import { useHasPage } from "../routes/useHasPage.ts";
import { useNavigation } from "../shell/context.ts";
import { ignore } from "./notices/context.ts";
import { announceUnreadCount } from "./windowEvents.ts";

/**
 * Only these target types have a chat: GROUP_CHAT with the target id "r1" becomes the channel
 * "GROUP" and the room "r1".
 */
const CHANNELS: Readonly<Record<string, "GROUP" | "DIRECT">> = { GROUP_CHAT: "GROUP", DIRECT_CHAT: "DIRECT" };

/** The chat that a notification is about. It opens beside the page. */
function chatOf({ targetType, targetId }: InboxNotification) {
  const channel = CHANNELS[targetType];
  return channel && targetId ? { channel, roomId: targetId } : undefined;
}

function useNotificationRoute(): (item: InboxNotification) => string | undefined {
  const hasPage = useHasPage();
  return (item) => {
    // A route to a page that the registry lacks counts as no route, so openPage falls back to the
    // inbox item instead.
    const route = notificationRoute(item);
    return route && hasPage(route) ? route : undefined;
  };
}

/** Whether there is more to see of it than what it says. */
export function useCanOpenNotification(): (item: InboxNotification) => boolean {
  const routeOf = useNotificationRoute();
  return (item) => chatOf(item) !== undefined || routeOf(item) !== undefined;
}

/** A notification that is about nothing else opens in the centre. */
export function useOpenNotification(): (item: InboxNotification) => void {
  const bridge = useBridge();
  const { inbox } = bridge;
  const { id: workspaceId } = useWorkspace();
  const { navigate, navigateWorkbenchSession } = useNavigation();
  const routeOf = useNotificationRoute();
  async function openPage(item: InboxNotification): Promise<void> {
    // A failure to open the companion's chat counts as false, so the click still ends on a page.
    const isElsewhere =
      item.targetType === "TODAY_COMPANION" &&
      (await openCompanionChat(bridge, workspaceId, item.context?.["sessionId"]).catch(() => false));
    if (isElsewhere) return;
    await navigate(routeOf(item) ?? notificationTargetRoute("INBOX_ITEM", item.id));
    if (item.targetType === "TODAY_COMPANION") requestHomeConversation();
  }
  return (item) => {
    const sessionId = notificationSessionId(item);
    const chat = chatOf(item);
    if (sessionId) void navigateWorkbenchSession(sessionId);
    else if (chat) requestProductWorkMessageOpen(chat);
    else void openPage(item);
    // Doesn't wait for the opening above, so a slow or failed navigation leaves the item marked as
    // read all the same.
    if (!item.read) announceUnreadCount(workspaceId, inbox.markRead(workspaceId, [item.id])).catch(ignore);
  };
}
