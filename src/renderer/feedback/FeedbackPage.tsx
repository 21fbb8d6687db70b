import { routePath, workspaceHref } from "@corvane/client-sdk/navigation/routes.ts";
import { ProductFeedback } from "@corvane/product-ui/feedback/ProductFeedback.tsx";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { PageLoading } from "../routes/registry.tsx";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";
import { reportUnreadReply } from "./UnreadReplies.ts";

export function FeedbackPage() {
  const { feedback } = useBridge();
  const { displayName } = useAccount();
  const { id, name, slug } = useWorkspace();
  const { applicationInfo } = useShell();
  const { feedbackOrigin } = useShellState();
  const { navigatePrimaryRoute } = useNavigation();
  if (!applicationInfo) return <PageLoading />;
  return (
    <ProductFeedback
      environment={{
        submitterName: displayName,
        organizationName: name,
        clientVersion: applicationInfo.version,
        systemVersion: `${applicationInfo.os} ${applicationInfo.systemVersion}`,
        currentPath: workspaceHref(slug, routePath(feedbackOrigin)),
      }}
      actions={{
        submit: (input) => feedback.submit(id, input),
        loadHistory: (page, pageSize) => feedback.history(id, page, pageSize),
        loadAttachment: (feedbackId, fileId) => feedback.attachment(id, feedbackId, fileId),
        comment: (feedbackId, content, files) => feedback.comment(id, feedbackId, content, files),
        close: (feedbackId) => feedback.close(id, feedbackId),
        markReplyRead: (feedbackId) => feedback.markReplyRead(id, feedbackId),
      }}
      onUnreadReplyChange={reportUnreadReply}
      onClose={() => void navigatePrimaryRoute(feedbackOrigin)}
    />
  );
}
