import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { workItemDetailPath } from "@corvane/product-ui/workItems/lists/context.ts";
import { WORK_LISTS } from "@corvane/product-ui/workItems/lists/workSource.ts";
import { useDeferredValue, type ReactNode } from "react";
import { PageLoading } from "../../routes/registry.tsx";
import { withRouteState } from "../../routes/useRouteState.ts";
import { WORK_INBOX } from "./useInboxActions.ts";

// "My work" is the first page of a tab, and its list need not wait for this.
const DetailPage = lazyScreen(
  async () => (await import("../detail/DesktopWorkItemDetailPage.tsx")).DesktopWorkItemDetailPage,
  ({ preview }) => preview ?? <PageLoading />,
);

interface WorkItemPaneProps {
  readonly workItemId: string;
  readonly commentId?: string | undefined;
  readonly hash?: string;
  /** Where deleting the item leads. */
  readonly returnHref: string;
  readonly onOpenRelated: (workItemId: string) => void;
  readonly onClose?: () => void;
  /** Shown while the item loads. */
  readonly preview?: ReactNode;
}

/** An item's page inside a list's. */
export function WorkItemPane({
  workItemId,
  commentId,
  hash = "",
  onOpenRelated,
  ...rest
}: WorkItemPaneProps) {
  // The list's selection moves first, and a held key skips the items in between.
  const route = useDeferredValue(withRouteState(workItemDetailPath(workItemId), { commentId }) + hash);
  const invalidate = useInvalidate();
  const reloadLists = () => invalidate([WORK_LISTS], [WORK_INBOX]);
  return (
    <DetailPage
      {...rest}
      embedded
      route={route}
      onOpenWorkItemDetail={onOpenRelated}
      onWorkItemsChanged={reloadLists}
      onExecutionAttentionChange={reloadLists}
    />
  );
}
