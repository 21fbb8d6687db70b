import { workbenchNotificationChanged } from "@corvane/client-sdk/realtime/events.ts";
import {
  ProductNotificationCenter,
  ProductNotificationPanel,
} from "@corvane/product-ui/inbox/ProductNotificationCenter.tsx";
import type { NotificationActions } from "@corvane/product-ui/inbox/useNotificationCenter.ts";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { useNotificationRoute, useOpenNotification } from "./openNotification.ts";
import { announceUnreadCount } from "./windowEvents.ts";

function useNotificationActions(): NotificationActions {
  const { inbox } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  return {
    loadPage: inbox.listNotificationsPage,
    onChanged: onWorkspaceEvents(id, (event) => workbenchNotificationChanged(event, id, actorId)),
    change: (action, itemId) => announceUnreadCount(id, inbox[action]([itemId])),
    changeAll: (action) => announceUnreadCount(id, inbox[action]()),
  };
}

export function NotificationCenterPage() {
  const routeOf = useNotificationRoute();
  const { query, visit } = useRoute();
  return (
    <ProductNotificationCenter
      actions={useNotificationActions()}
      selectedId={query.get("selected") ?? undefined}
      visit={visit}
      canOpen={(item) => routeOf(item) !== undefined}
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
