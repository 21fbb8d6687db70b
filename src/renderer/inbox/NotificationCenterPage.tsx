/*
 * Connects the notification center to the desktop bridge, once as a full page and once as the
 * panel in the popover. Both get the same actions, which load pages, watch for changes and change
 * items, and both open an item through the same hook. The page also takes its selection from the
 * route.
 */
import { workbenchNotificationChanged } from "@corvane/client-sdk/realtime/events.ts";
import {
  ProductNotificationCenter,
  ProductNotificationPanel,
} from "@corvane/product-ui/inbox/ProductNotificationCenter.tsx";
import type { NotificationActions } from "@corvane/product-ui/inbox/useNotificationCenter.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { withLocalNames } from "./localNames.ts";
import { useCanOpenNotification, useOpenNotification } from "./openNotification.ts";
import { announceUnreadCount } from "./windowEvents.ts";

function useNotificationActions(): NotificationActions {
  const bridge = useBridge();
  const { inbox } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  return {
    async loadPage(query) {
      const page = await inbox.listNotificationsPage(query);
      // Other fields of the page pass through unchanged; only the items are replaced by their
      // locally named versions.
      return { ...page, items: await withLocalNames(bridge, id, page.items) };
    },
    onChanged: onWorkspaceEvents(id, (event) => workbenchNotificationChanged(event, id, actorId)),
    // The action is also the name of the inbox method, so a new action needs a method of the same
    // name. The pending result is handed on for the unread count.
    change: (action, itemId) => announceUnreadCount(id, inbox[action]([itemId])),
    changeAll: (action) => announceUnreadCount(id, inbox[action]()),
  };
}

export function NotificationCenterPage() {
  const { query, visit } = useRoute();
  return (
    <ProductNotificationCenter
      actions={useNotificationActions()}
      selectedId={query.get("selected") ?? undefined}
      visit={visit}
      canOpen={useCanOpenNotification()}
      onOpen={useOpenNotification()}
    />
  );
}

export function NotificationCenterPanel({ onClose }: { readonly onClose: () => void }) {
  const { navigate } = useNavigation();
  const open = useOpenNotification();
  return (
    <ProductNotificationPanel
      actions={useNotificationActions()}
      onOpen={(item) => {
        // The popover is closed here, since opening an item does not close it by itself.
        onClose();
        open(item);
      }}
      onExpand={() => {
        onClose();
        void navigate("/notifications");
      }}
    />
  );
}
