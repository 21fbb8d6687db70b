/*
 * Connects the shared feedback component to the account, workspace and shell, and passes the
 * bridge's feedback calls on as its actions. Unread replies are reported to the module behind the
 * badge.
 */
import { routePath, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { ProductFeedback } from "@corvane/product-ui/feedback/ProductFeedback.tsx";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { PageLoading } from "../routes/registry.tsx";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";
import { reportUnreadReply } from "./UnreadReplies.ts";

export function FeedbackPage() {
  const { feedback } = useWorkspaceBridge();
  const { actorId, displayName } = useAccount();
  const { id: workspaceId, name, slug } = useWorkspace();
  const { applicationInfo } = useShell();
  const { feedbackOrigin } = useShellState();
  const { navigatePrimaryRoute } = useNavigation();
  // The version and system fields below are read from this, so the form waits until it is there.
  if (!applicationInfo) return <PageLoading />;
  // The origin serves twice: as the path sent along with the feedback, in place of the feedback
  // page's own, and as the route to return to on closing.
  return (
    <ProductFeedback
      draftScope={`feedback:${actorId}:${workspaceId}`}
      environment={{
        submitterName: displayName,
        organizationName: name,
        clientVersion: applicationInfo.version,
        systemVersion: `${applicationInfo.os} ${applicationInfo.systemVersion}`,
        currentPath: workspaceHref(slug, routePath(feedbackOrigin)),
      }}
      actions={feedback}
      onUnreadReplyChange={reportUnreadReply}
      onClose={() => void navigatePrimaryRoute(feedbackOrigin)}
    />
  );
}
