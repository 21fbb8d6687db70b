import {
  notificationRoute,
  notificationSessionId,
  notificationTargetRoute,
} from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { useHasPage } from "../routes/useHasPage.ts";
import { useNavigation } from "../shell/context.ts";

export function useNotificationRoute(): (item: InboxNotification) => string | undefined {
  const hasPage = useHasPage();
  return (item) => {
    const route = notificationRoute(item);
    return route && hasPage(route) ? route : undefined;
  };
}

/** A notification without a page of its own opens in the centre. */
export function useOpenNotification(): (item: InboxNotification) => void {
  const { navigate, navigateWorkbenchSession } = useNavigation();
  const routeOf = useNotificationRoute();
  return (item) => {
    const sessionId = notificationSessionId(item);
    if (sessionId) void navigateWorkbenchSession(sessionId);
    else void navigate(routeOf(item) ?? notificationTargetRoute("INBOX_ITEM", item.id));
  };
}
