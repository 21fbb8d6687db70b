import { workItemDetailPath } from "@corvane/product-ui/workItems/lists/context.ts";
import { EmbeddedPage } from "../../routes/TabPage.tsx";
import { withRouteState } from "../../routes/useRouteState.ts";

interface WorkItemPaneProps {
  readonly workItemId: string;
  readonly commentId?: string | undefined;
  readonly hash?: string;
  /** Where deleting the item leads. */
  readonly returnHref: string;
  readonly onOpenRelated: (workItemId: string) => void;
  readonly onClose?: () => void;
}

/** An item's page inside a list's. */
export function WorkItemPane({ workItemId, commentId, hash = "", returnHref }: WorkItemPaneProps) {
  const route = withRouteState(workItemDetailPath(workItemId), { commentId, returnHref }) + hash;
  return <EmbeddedPage key={workItemId} route={route} bare />;
}
